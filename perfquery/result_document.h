// Results of queries as files, in which they pass between scripts and the performance manager.
#pragma once

#include <optional>
#include <string>

#include "perfquery/query_specs.h"

namespace PexaPerfQuery {

/// Writes the entities to a new file in the folder, or in the module's own one, which is made when it is missing, and
/// returns its path. Whoever takes the document deletes it. Throws the runtime's file errors; then no file is left.
std::string WriteResultDocument(Welmo::Ref<EntityArray> entities, const std::optional<std::string>& folder);

/// Reads a document and deletes it, also when it can't be read: then the log says so, and the result is null. Throws
/// the type-mismatch exception for a document that holds anything but entities.
Welmo::Ref<EntityArray> TakeResultDocument(const std::string& path);

}  // namespace PexaPerfQuery
