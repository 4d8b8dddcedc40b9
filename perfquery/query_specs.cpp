#include "perfquery/query_specs.h"

#include "perfquery/environment.h"
#include "perfquery/perf_db.h"
#include "perfquery/wildcard_entities.h"

namespace PexaPerfQuery {

using Welmo::Ref;

namespace {

Ref<Kor::Cluster::PexaPerfEntityMetricCSV> ExecPlainQuery(const QuerySpecEntry& entry) {
    EntityMetrics metrics;
    for (const SqlSource& source : entry.sources) {
        const PerfDb database = OpenPerfDb(source.database);
        if (!database) {
            Log().Log(Welmo::LEVEL_VERBOSE, "Failed to open %1", source.database);
            continue;
        }
        const auto report = [&](int code) {
            if (code == SQLITE_OK) Log().Log(Welmo::LEVEL_VERBOSE, "Performed query successfully");
            Log().Log(Welmo::LEVEL_VERBOSE, "Exec query %1 with return code %2", source.sql, code);
        };
        const auto getHandler = [&](const Row& first) -> RowHandler {
            // The metrics begin after the nodeId column. The values in this column aren't needed, because the query
            // already names the entity.
            const int node = first.FindColumn("nodeId", "No nodeId from query result");
            return [&, columns = std::make_shared<MetricColumns>(first, node)](const Row& row) {
                metrics.AddRow(row, columns, entry.metrics.interval);
            };
        };
        ExecQuery(database.get(), source.sql, getHandler, report);
    }
    return std::move(metrics).MakeApiObject(entry.entityId, entry.metrics);
}

void ExecWildcardQuery(const QuerySpecEntry& entry, EntityArray& result) {
    const std::string entityType = entry.entityId.substr(0, entry.entityId.find(':') + 1);
    WildcardEntities entities(entityType, entry.metrics);
    for (const SqlSource& source : entry.sources) {
        const PerfDb database = OpenPerfDb(source.database);
        if (!database) {
            Log().Log(Welmo::LEVEL_VERBOSE, "Failed to open %1, skip it", source.database);
            continue;
        }
        if (entityType.empty()) {
            Log().Log(Welmo::LEVEL_ERROR, "Invalid entityId: %1", entry.entityId);
            throw QueryError("", -1);
        }
        const auto report = [&](int code) {
            const std::size_t count = entities.GetCount();
            if (code == SQLITE_OK) {
                Log().Log(Welmo::LEVEL_VERBOSE, "Performed wildcard query successfully, got %1 objects", count);
            }
            Log().Log(Welmo::LEVEL_VERBOSE, "Processed wildcard query: %1 with code %2, get %3 objects", source.sql,
                      code, count);
        };
        const auto getHandler = [&](const Row& row) { return entities.GetRowHandler(row); };
        ExecQuery(database.get(), source.sql, getHandler, report);
    }
    const std::size_t before = result.size();
    entities.MoveTo(result);
    if (result.size() > before) return;
    Log().Log(Welmo::LEVEL_INFO, "Add empty results for: %1", entry.entityId);
    const Ref<Kor::Cluster::PexaPerfEntityMetricCSV> emptyEntity(new Kor::Cluster::PexaPerfEntityMetricCSV);
    emptyEntity->entityRefId = entry.entityId;
    emptyEntity->sampleInfo.SetValue("");
    emptyEntity->GetValue();  // creates an empty list of metrics
    result.push_back(emptyEntity);
}

}  // namespace

Ref<EntityArray> RunQuerySpecs(const std::vector<QuerySpecEntry>& entries) {
    Ref<EntityArray> result(new EntityArray);
    for (const QuerySpecEntry& entry : entries) {
        Log().Log(Welmo::LEVEL_INFO, "Ready to process: %1", entry.entityId);
        if (entry.entityId.find('*') == std::string::npos) {
            result->push_back(ExecPlainQuery(entry));
        } else {
            ExecWildcardQuery(entry, *result);
        }
    }
    Log().Log(Welmo::LEVEL_INFO, "Processed: %1 query spec successfully", entries.size());
    return result;
}

}  // namespace PexaPerfQuery
