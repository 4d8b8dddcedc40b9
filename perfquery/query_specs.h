// Runs the statistics queries of a script.
#pragma once

#include <string>
#include <vector>

#include "perfquery/entity_metrics.h"

namespace PexaPerfQuery {

struct SqlSource {
    std::string database;
    std::string sql;
};

/// A query for the metrics of one entity, or of all entities of a type if the id is a wildcard such as "host:*". The
/// results of all `sources` are combined.
struct QuerySpecEntry {
    std::string entityId;
    MetricInfo metrics;
    std::vector<SqlSource> sources;
};

using EntityArray = Ardel::DataArray<Kor::Cluster::PexaPerfEntityMetricCSV>;

/// Runs the queries, and returns the entities in the order of `entries`. If nothing is found for an entry, the result
/// contains an entity that has only the entry's id. Skips databases that can't be opened. Throws QueryError if a
/// statement fails.
Welmo::Ref<EntityArray> RunQuerySpecs(const std::vector<QuerySpecEntry>& entries);

}  // namespace PexaPerfQuery
