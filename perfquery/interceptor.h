// Lets a script handle the statistics queries of API clients that ask for all entities of a type.
#pragma once

#include "platform/interpreter_bridge/interpreter_lock.h"

namespace PexaPerfQuery {

/// Registers a Python function for queries that contain an entity such as "host:*". The performance manager calls it
/// with the query specifications and the cluster, instead of handling these queries itself. The function returns the
/// paths of result documents, or None. The client gets the entities of all these documents, which are then deleted.
///
/// A new function replaces the previous one. If `callable` is None, wildcard queries fail.
void InterceptQueryPexaPerf(const PyCppArdel::PyCallable& callable);

}  // namespace PexaPerfQuery
