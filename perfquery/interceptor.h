// Answers the performance manager's queries for wildcard entities.
#pragma once

#include "platform/interpreter_bridge/interpreter_lock.h"

namespace PexaPerfQuery {

/// From now on a query of the performance manager that holds an entity "<type>:*" goes to the callable, with the query
/// specifications and the cluster. It returns the paths of result documents, or None; their entities together are the
/// answer, and the documents are deleted. Other queries reach the manager's own method. Replaces an earlier callable;
/// with None, wildcard queries fail.
void InterceptQueryPexaPerf(const PyCppArdel::PyCallable& callable);

}  // namespace PexaPerfQuery
