// Collects the results of queries for all entities of a type, such as "host:*".
#pragma once

#include <map>
#include <optional>
#include <string>

#include "perfquery/entity_metrics.h"

namespace PexaPerfQuery {

/// Groups the rows of a query by the entity to which they belong. The type of the entities determines which columns
/// identify them.
class WildcardEntities {
public:
    /// `entityType` ends with a colon, for example "host:".
    WildcardEntities(std::string entityType, MetricInfo info);

    /// Returns a function that the caller must call with each row of a statement's result. It adds the row's values to
    /// the entity to which the row belongs. `row` is the first of these rows. The function must not be called after
    /// this object is destroyed.
    ///
    /// The function skips rows with NULL in a column that identifies the entity. Only the client cluster may be NULL,
    /// which means this host's own cluster. If the storage kernel can't return that cluster, the function throws the
    /// kernel's exception.
    ///
    /// Throws QueryError if a column that identifies the entity is missing.
    RowHandler GetRowHandler(const Row& row);
    std::size_t GetCount() const { return _entities.size(); }

    /// Appends the entities to `result`, sorted by their ids, and logs how many rows were skipped. Afterward, this
    /// object contains no entities.
    void MoveTo(Ardel::DataArray<Kor::Cluster::PexaPerfEntityMetricCSV>& result);

private:
    struct KeyColumn {
        int column;
        bool isClientCluster;
    };
    /// Sets _key to the id of the row's entity, without its type. Returns false if a part of the id is NULL.
    bool ReadKey(const Row& row, const std::vector<KeyColumn>& columns);
    const std::string& GetOwnCluster();

    const std::string _entityType;
    const MetricInfo _info;
    std::map<std::string, EntityMetrics> _entities;
    std::string _key;  // the id of the current row's entity, without its type
    std::optional<std::string> _ownCluster;
    int _rowsWithoutEntity = 0;
};

}  // namespace PexaPerfQuery
