// Stores query results in files, called documents. Scripts pass them to the performance manager in this form.
#pragma once

#include <optional>
#include <string>

#include "perfquery/query_specs.h"

namespace PexaPerfQuery {

/// Writes the entities to a new file and returns its path. Creates the file in `folder`, which must exist. If `folder`
/// isn't set, uses the module's own folder, and creates it if necessary. The program that reads the document must
/// delete it. If this function throws one of the runtime's file exceptions, it leaves no file behind.
std::string WriteResultDocument(Welmo::Ref<EntityArray> entities, const std::optional<std::string>& folder);

/// Reads a document and deletes it. If the document can't be read, logs the reason, deletes the file, and returns null.
/// Throws TypeMismatchException if the document contains something other than entities.
Welmo::Ref<EntityArray> TakeResultDocument(const std::string& path);

}  // namespace PexaPerfQuery
