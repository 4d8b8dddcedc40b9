// The query specifications as scripts write them:
//     {"host:*": {"sqlList": [(database, statement), ..], "group": "performance", "interval": "300"}, ..}
#pragma once

#include <Python.h>

#include <vector>

#include "perfquery/query_specs.h"

namespace PexaPerfQuery {

/// In the order of the dictionary. Called with the interpreter lock held. Throws QueryError, with a line in the log
/// that says where, for anything of another form; keys that nobody knows are passed over.
std::vector<QuerySpecEntry> ReadQuerySpecs(PyObject* specifications);

}  // namespace PexaPerfQuery
