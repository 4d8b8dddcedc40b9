// The entities that the rows of a wildcard query name, "host:*".
#pragma once

#include <map>
#include <optional>
#include <string>

#include "perfquery/entity_metrics.h"

namespace PexaPerfQuery {

/// Gives each row to the entity that it names. By which columns it does so depends on the type of entity.
class WildcardEntities {
public:
    /// The entity type ends with ":".
    WildcardEntities(std::string entityType, MetricSource source);

    /// For the rows of one statement, which all have the columns of this one; it lives no longer than this object. A
    /// row with NULL in a column that names the entity is left out; only a client's cluster may be NULL: that is this
    /// host's own. Throws QueryError when such a column is missing; the handler throws what the storage kernel throws
    /// when it is asked for that cluster.
    RowHandler Begin(const Row& row);
    std::size_t GetCount() const { return _entities.size(); }

    /// Appends the entities, sorted by their ids, and logs how many rows were left out. Empties this object.
    void MoveTo(Ardel::DataArray<Kor::Cluster::PexaPerfEntityMetricCSV>& result);

private:
    struct KeyColumn {
        int column;
        bool isClientCluster;
    };
    /// Makes the key of the row's entity. False when the row names none.
    bool ReadKey(const Row& row, const std::vector<KeyColumn>& columns);
    const std::string& GetOwnCluster();

    const std::string _entityType;
    const MetricSource _source;
    std::map<std::string, EntityMetrics> _entities;
    std::string _key;  // of the current row's entity
    std::optional<std::string> _ownCluster;
    int _rowsWithoutEntity = 0;
};

}  // namespace PexaPerfQuery
