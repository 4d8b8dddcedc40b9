// Computes the progress of an object conversion, in which the cluster's hosts re-encrypt their objects with another
// data key, and decides what to do next. The functions have no side effects, except on their parameters. All times are
// in seconds.
#pragma once

#include <cstdint>
#include <map>
#include <optional>

#include "platform/directory/payload_records.h"

namespace Hostsvc {

/// The progress of one host.
struct HostConversion {
    std::optional<QuilmHostEncrStateEntry> counts;  // unset until the host has published its progress
    std::int64_t lastChange = 0;                    // time of the last progress, or when the host was first seen
    std::int64_t finishedSince = 0;                 // since when the host has been finished, if it is

    bool IsFinished() const { return counts && counts->nObjToProcess == 0; }
};
using HostConversions = std::map<PEXAUUID, HostConversion>;

/// Stores the progress that a host has published. Returns true if it has changed.
bool UpdateHostProgress(HostConversions& hosts, const PEXAUUID& host, const QuilmHostEncrStateEntry& counts,
                        std::int64_t now);

struct ConversionTimes {
    std::int64_t start = 0;
    std::optional<std::int64_t> quietSince{};  // since when all hosts have been finished; unset if one isn't
};

/// All hosts must stay finished for this number of seconds before the result is checked. The period starts again if a
/// host has more objects to convert, if a new host joins, or if events of the directory were lost. It continues if a
/// finished host only updates its counts.
inline constexpr std::int64_t kQuiescePeriod = 300;

/// Time limits of a conversion. A limit of 0 means that there is none.
struct ConversionLimits {
    std::int64_t total = 0;     // duration of the whole conversion
    std::int64_t noUpdate = 0;  // how long an unfinished host may go without progress
};

struct ConversionStep {
    enum class Action {
        Wait,
        CheckObjects,  // all hosts have been finished for 5 minutes
        End,           // a time limit was exceeded
    };
    Action action = Action::Wait;
    std::optional<std::int64_t> quietSince{};  // to be passed in ConversionTimes on the next call
    int percent = 0;
    std::uint64_t bytesDone = 0;
    std::uint64_t bytesLeft = 0;
    bool hasFailures = false;              // a finished host could not convert all its objects
    std::optional<PEXAUUID> silentHost{};  // the host that exceeded `noUpdate`
    std::int64_t silence = 0;              // seconds since that host's last progress
};
/// Returns the overall progress of the conversion and the next action.
ConversionStep DecideConversionStep(const HostConversions& hosts, const ConversionTimes& times,
                                    const ConversionLimits& limits, std::int64_t now);

}  // namespace Hostsvc
