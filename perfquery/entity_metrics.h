// Converts rows of the statistics databases into the metric objects of the API. Such an object contains all values of a
// metric in one string, separated by commas and ordered by time.
//
// Column 0 of each row is its time index: the number of sample intervals since 1970-01-01 00:00 UTC. The next columns
// contain the id of the row's entity, such as a host. The metrics follow.
#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <vector>

#include "perfquery/perf_db.h"
#include "types/kor/cluster/performance.h"

namespace PexaPerfQuery {

/// The columns of a query's result that contain metrics.
struct MetricColumns {
    /// Selects all columns after `lastKeyColumn`, except `otherKeyColumn`. The columns that it omits contain the time
    /// and the id of the entity.
    MetricColumns(const Row& row, int lastKeyColumn, int otherKeyColumn = -1);

    struct Column {
        int position;
        std::string label;
    };
    std::vector<Column> columns;
};

/// Properties that all metrics of an entity share.
struct MetricInfo {
    std::string group;  // empty or "None" if the metrics belong to no group
    int interval = 0;   // in seconds
};

class EntityMetrics {
public:
    /// Adds one sample: its time, and a value for each of the row's metrics. `interval` is the sample interval in
    /// seconds. The value of a NULL metric is "None". A metric of earlier rows that has no column in this row gets no
    /// value, so it can have fewer values than there are sample times.
    void AddRow(const Row& row, const std::shared_ptr<const MetricColumns>& metrics, int interval);

    /// Creates the API object from the added rows, and moves their data into it. If there were no rows, the object has
    /// neither sample times nor metrics.
    Welmo::Ref<Kor::Cluster::PexaPerfEntityMetricCSV> MakeApiObject(const std::string& entityId,
                                                                    const MetricInfo& info) &&;

private:
    struct Series {
        std::string label;
        std::string values;
    };
    std::size_t FindSeries(const std::string& label);

    // Until MakeApiObject() is called, each value in these strings is followed by a comma.
    std::string _sampleTimes;
    std::vector<Series> _series;
    std::shared_ptr<const MetricColumns> _metrics;  // the metrics of the last added row
    std::vector<std::size_t> _seriesOfMetric;       // the position in _series for each column of _metrics
};

}  // namespace PexaPerfQuery
