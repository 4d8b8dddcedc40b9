/*
 * Groups query rows by entity: a row's identifying columns are joined into a key, and its values
 * go to the map entry with that key. The entity type selects the columns. GetRowHandler() finds
 * their positions once, in the first row, and returns a function that calls ReadKey() for each
 * row. That function works on the object's own map, key buffer and counter, so two rows must not
 * be handled at the same time. MoveTo() comes last and empties the map.
 */
#include "perfquery/wildcard_entities.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "perfquery/environment.h"
#include "platform/kernel_control/pexa_info.h"

namespace PexaPerfQuery {

namespace {

struct NamedColumn {
    const char* name;
    const char* reason;  // the text that is logged if the column is missing
    // A NotInKey column must be in the result, but its value doesn't become part of the id and may
    // be NULL. A NULL in an InKey column skips the row, while a NULL in a ClientCluster column is
    // replaced by this host's own cluster.
    enum { InKey, NotInKey, ClientCluster } role = InKey;
};

constexpr NamedColumn kNode = {"nodeId", "No nodeId from query result"};
constexpr NamedColumn kHost = {"hostUuid", "No hostUuid from query result", NamedColumn::NotInKey};
constexpr NamedColumn kServerCluster = {"serverClusterUuid", "No serverClusterUuid from query result"};
constexpr NamedColumn kServerClusterAsNode = {"serverClusterUuid", "No nodeId from query result"};
constexpr NamedColumn kComputeCluster = {"computeClusterUuid", "No computeCluserUuid from query result"};
constexpr NamedColumn kClientCluster = {"pexaEnabledClientClusterUuid", "No pexaEnabledClusterUuid from query result",
                                        NamedColumn::ClientCluster};

struct EntityType {
    std::string_view name;
    std::vector<NamedColumn> columns;  // in the order in which they form the entity's id
};

/// Returns the columns whose values identify an entity of this type.
const std::vector<NamedColumn>& FindKeyColumns(std::string_view entityType) {
    static const auto& types = *new std::vector<EntityType>{
        {"cluster-remotedobmclient:", {kServerClusterAsNode}},
        {"host-remotedobmclient:", {kServerCluster, kClientCluster, kNode}},
        {"computeHost-remotedobmclient:", {kServerCluster, kComputeCluster, kNode}},
        {"remote-quilm:", {kServerCluster, kNode}},
        {"remote-quilm-workloadstats:", {kServerCluster, kNode}},
        {"remote-quilm-update-latency:", {kServerCluster, kNode}},
        {"krenn-disk-resync-eta:", {kHost, kNode}},
    };
    static const auto& allOthers = *new std::vector<NamedColumn>{kNode};
    // The whole name must match, including the colon. For example, "host:" isn't in the list, so
    // its entities are identified by nodeId alone.
    const auto found = std::ranges::find(types, entityType, &EntityType::name);
    return found != types.end() ? found->columns : allOthers;
}

}  // namespace

WildcardEntities::WildcardEntities(std::string entityType, MetricInfo info)
    : _entityType(std::move(entityType)), _info(std::move(info)) {}

const std::string& WildcardEntities::GetOwnCluster() {
    if (!_ownCluster) {
        // Assigned only after the kernel has answered. If the call throws, the value stays unset,
        // and the next row that needs it tries again.
        _ownCluster = KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo()->GetInfoCluster().GetFirstClusterUuid();
    }
    return *_ownCluster;
}

RowHandler WildcardEntities::GetRowHandler(const Row& row) {
    const std::vector<NamedColumn>& named = FindKeyColumns(_entityType);
    // Check the last column first, because it usually identifies the node. If several columns are missing, only the
    // first failure is logged.
    row.FindColumn(named.back().name, named.back().reason);
    std::vector<KeyColumn> keyColumns;
    int last = -1;
    int clientCluster = -1;
    for (const NamedColumn& column : named) {
        const int position = row.FindColumn(column.name, column.reason);
        const bool isClientCluster = column.role == NamedColumn::ClientCluster;
        if (isClientCluster) {
            clientCluster = position;
        } else {
            // A result can have its columns in another order than the list, so the highest
            // position counts. With serverClusterUuid at 0, the client cluster at 1 and nodeId at
            // 2, last becomes 2 and clientCluster 1.
            last = std::max(last, position);
        }
        if (column.role != NamedColumn::NotInKey) keyColumns.push_back({position, isClientCluster});
    }
    const auto metrics = std::make_shared<MetricColumns>(row, last, clientCluster);
    return [this, keyColumns, metrics](const Row& each) {
        if (ReadKey(each, keyColumns)) {
            _entities[_key].AddRow(each, metrics, _info.interval);
        } else {
            _rowsWithoutEntity++;
        }
    };
}

// For example, the values s1, NULL and n1 for "host-remotedobmclient:" give "s1|c1|n1" if this
// host's cluster is c1. After a return of false, _key holds only part of an id and must not be
// used.
bool WildcardEntities::ReadKey(const Row& row, const std::vector<KeyColumn>& columns) {
    _key.clear();
    const char* separator = "";
    for (const KeyColumn& column : columns) {
        _key += std::exchange(separator, "|");
        if (row.AppendText(column.column, _key)) continue;
        if (!column.isClientCluster) return false;
        _key += GetOwnCluster();
    }
    return true;
}

void WildcardEntities::MoveTo(Ardel::DataArray<Kor::Cluster::PexaPerfEntityMetricCSV>& result) {
    for (auto& [key, metrics] : _entities) result.push_back(std::move(metrics).MakeApiObject(_entityType + key, _info));
    _entities.clear();
    if (_rowsWithoutEntity > 0) {
        Log().Log(Welmo::LEVEL_WARNING, "Skipped %1 rows for %2* that have no entity id", _rowsWithoutEntity,
                  _entityType);
    }
}

}  // namespace PexaPerfQuery
