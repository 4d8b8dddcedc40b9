// Folds rows of the statistics databases into the API's metrics, in which a metric's values stand in one text,
// separated by commas, in the order of the sample times.
//
// Column 0 of a row is the time index: the number of sample intervals since 1970-01-01 UTC. Columns that name the
// entity follow, then the metrics.
#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <vector>

#include "perfquery/perf_db.h"
#include "types/kor/cluster/performance.h"

namespace PexaPerfQuery {

/// The metrics that the rows of one statement bring.
struct MetricColumns {
    /// All columns behind the last key column, but for one that is no metric wherever it stands.
    MetricColumns(const Row& row, int lastKeyColumn, int otherKeyColumn = -1);

    struct Column {
        int position;
        std::string label;
    };
    std::vector<Column> columns;
};

/// What all metrics of an entity have in common.
struct MetricSource {
    std::string group;  // "" and "None" for none
    int interval = 0;   // seconds
};

class EntityMetrics {
public:
    /// Adds a sample: the time, and a value to the series of each metric. A series begins with the first row that has
    /// its column.
    void AddRow(const Row& row, const std::shared_ptr<const MetricColumns>& metrics, int interval);

    /// Without a row, the result has neither sample times nor metrics.
    Welmo::Ref<Kor::Cluster::PexaPerfEntityMetricCSV> MakeApiObject(const std::string& entityId,
                                                                    const MetricSource& source) &&;

private:
    struct Series {
        std::string label;
        std::string values;
    };
    std::size_t FindSeries(const std::string& label);

    // In texts that still grow, a comma follows each value.
    std::string _sampleTimes;
    std::vector<Series> _series;
    std::shared_ptr<const MetricColumns> _metrics;  // of the last row
    std::vector<std::size_t> _seriesOfMetric;       // for each of its columns
};

}  // namespace PexaPerfQuery
