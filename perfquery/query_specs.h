// What a script asks for, and its answer.
#pragma once

#include <string>
#include <vector>

#include "perfquery/entity_metrics.h"

namespace PexaPerfQuery {

struct SqlSource {
    std::string database;
    std::string sql;
};

/// The statements that together give the metrics of one entity, or of all entities of a type ("host:*").
struct QuerySpecEntry {
    std::string entityId;
    MetricSource metrics;
    std::vector<SqlSource> sources;
};

using EntityArray = Ardel::DataArray<Kor::Cluster::PexaPerfEntityMetricCSV>;

/// The entities in the order of the entries. One that nothing is found for is there with its id alone. A database that
/// can't be opened is passed over; throws QueryError for a statement that fails.
Welmo::Ref<EntityArray> RunQuerySpecs(const std::vector<QuerySpecEntry>& entries);

}  // namespace PexaPerfQuery
