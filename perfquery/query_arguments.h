// Reads the query specifications that scripts pass to the module. They are Python dictionaries:
//     {"host:*": {"sqlList": [(database, statement), ..], "group": "performance", "interval": "300"}, ..}
#pragma once

#include <Python.h>

#include <vector>

#include "perfquery/query_specs.h"

namespace PexaPerfQuery {

/// Converts a dictionary of query specifications, and keeps their order. The caller must hold the interpreter lock.
/// Ignores unknown keys if their values are strings. If anything else is malformed, logs its position and throws
/// QueryError.
std::vector<QuerySpecEntry> ReadQuerySpecs(PyObject* specifications);

}  // namespace PexaPerfQuery
