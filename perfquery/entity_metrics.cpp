/*
 * Turns query rows into comma-separated text: one string for the sample times and one for each
 * metric label. A MetricColumns object picks the metric columns of a result. AddRow() uses it to
 * append a row's time and values, after FindSeries() has mapped the columns to series by label.
 * MakeApiObject() then removes the trailing commas and moves the strings into the API object, so
 * it must come last. Nothing here sorts the rows, so the caller must add them in time order.
 */
#include "perfquery/entity_metrics.h"

#include <algorithm>
#include <chrono>
#include <cstdint>

#include "perfquery/environment.h"

namespace PexaPerfQuery {

using Welmo::Ref;

namespace {

/// Returns a sample's time as text, for example "1970-01-01 00:25:00" for the time index 5 and an interval of 300 s.
/// Returns an empty string if the time isn't between the years 0 and 9999.
std::string FormatSampleTime(std::int64_t timeIndex, int interval) {
    using namespace std::chrono;
    constexpr sys_seconds kFirst = sys_days(year(0) / January / 1);
    constexpr sys_seconds kEnd = sys_days(year(10000) / January / 1);

    std::int64_t count = 0;
    if (__builtin_mul_overflow(timeIndex, interval, &count)) return "";
    const sys_seconds time{seconds(count)};
    // The digits are written backwards from fixed positions without a bounds check, so the year
    // must be positive or 0 and have at most four digits.
    if (time < kFirst || time >= kEnd) return "";

    const sys_days day = floor<days>(time);
    const year_month_day date(day);
    const hh_mm_ss clock(time - day);
    std::string text = "0000-00-00 00:00:00";
    // Writes the digits of `number` before the position `end`.
    const auto write = [&text](std::size_t end, auto number) {
        // Adds each digit to a "0" that is already in the text. The month 7 changes only the
        // second character of its field, which gives "07", and the number 0 changes nothing.
        for (auto rest = static_cast<unsigned>(number); rest > 0; rest /= 10)
            text[--end] += static_cast<char>(rest % 10);
    };
    write(4, static_cast<int>(date.year()));
    write(7, static_cast<unsigned>(date.month()));
    write(10, static_cast<unsigned>(date.day()));
    write(13, clock.hours().count());
    write(16, clock.minutes().count());
    write(19, clock.seconds().count());
    return text;
}

}  // namespace

MetricColumns::MetricColumns(const Row& row, int lastKeyColumn, int otherKeyColumn) {
    // Skips column 0 even if `lastKeyColumn` is negative. With 6 columns, `lastKeyColumn` 1 and
    // `otherKeyColumn` 3, this selects the columns 2, 4 and 5.
    for (int i = std::max(lastKeyColumn, 0) + 1; i < row.GetColumnCount(); i++) {
        if (i != otherKeyColumn) columns.push_back({i, row.GetName(i)});
    }
}

void EntityMetrics::AddRow(const Row& row, const std::shared_ptr<const MetricColumns>& metrics, int interval) {
    // Compares addresses, not labels, so rows that share one MetricColumns object need the label
    // search only once. Because `_metrics` keeps that object alive, a new one can't have the same
    // address.
    if (_metrics != metrics) {
        _metrics = metrics;
        _seriesOfMetric.clear();
        for (const auto& column : metrics->columns) _seriesOfMetric.push_back(FindSeries(column.label));
    }
    // A NULL time leaves an empty entry, but the comma still counts the sample.
    if (!row.IsNull(0)) _sampleTimes += FormatSampleTime(row.GetInteger(0), interval);
    _sampleTimes += ',';
    for (std::size_t i = 0; i < _seriesOfMetric.size(); i++) {
        std::string& values = _series[_seriesOfMetric[i]].values;
        if (!row.AppendText(metrics->columns[i].position, values)) values += "None";
        values += ',';
    }
}

std::size_t EntityMetrics::FindSeries(const std::string& label) {
    const auto found = std::ranges::find(_series, label, &Series::label);
    if (found != _series.end()) return static_cast<std::size_t>(found - _series.begin());
    _series.push_back({label, ""});
    return _series.size() - 1;
}

Ref<Kor::Cluster::PexaPerfEntityMetricCSV> EntityMetrics::MakeApiObject(const std::string& entityId,
                                                                        const MetricInfo& info) && {
    Ref<Kor::Cluster::PexaPerfEntityMetricCSV> entity(new Kor::Cluster::PexaPerfEntityMetricCSV);
    entity->entityRefId = entityId;
    if (_sampleTimes.empty()) return entity;
    _sampleTimes.pop_back();
    entity->sampleInfo.SetValue(std::move(_sampleTimes));
    auto* const metrics = entity->GetValue();
    for (Series& series : _series) {
        const Ref<Kor::Cluster::PexaPerfMetricSeriesCSV> metric(new Kor::Cluster::PexaPerfMetricSeriesCSV);
        metric->metricId = new Kor::Cluster::PexaPerfMetricId;
        metric->metricId->label = std::move(series.label);
        metric->metricId->metricsCollectInterval = info.interval;
        if (!info.group.empty() && info.group != "None") {
            Log().Log(Welmo::LEVEL_VERBOSE, "Set group %1 for : %2", info.group, metric->metricId->label);
            metric->metricId->group = info.group;
        }
        // AddRow() appends a value and a comma to each series that it creates, so the last
        // character is a comma: "1,None,7," becomes "1,None,7".
        series.values.pop_back();
        metric->values.SetValue(std::move(series.values));
        metrics->push_back(metric);
    }
    return entity;
}

}  // namespace PexaPerfQuery
