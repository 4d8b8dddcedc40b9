// How far the cluster's hosts have brought their objects under another data key, and what follows from that. Functions
// without side effects. Times are in seconds.
#pragma once

#include <cstdint>
#include <map>
#include <optional>

#include "platform/directory/payload_records.h"

namespace Hostsvc {

/// What one host says of its part.
struct HostConversion {
    std::optional<QuilmHostEncrStateEntry> counts;  // none: it has said nothing yet
    std::int64_t lastChange = 0;                    // or when it was first seen

    bool IsFinished() const { return counts && counts->nObjToProcess == 0; }
};
using HostConversions = std::map<PEXAUUID, HostConversion>;

/// Takes over what a host says now. True: that is new.
bool FollowHost(HostConversions& hosts, const PEXAUUID& host, const QuilmHostEncrStateEntry& counts, std::int64_t now);

struct ConversionTimes {
    std::int64_t start = 0;
    std::optional<std::int64_t> quietSince{};  // all hosts had finished, and still have
};

/// 0 means no limit.
struct ConversionLimits {
    std::int64_t total = 0;     // for all of it
    std::int64_t noUpdate = 0;  // for a host that has more to do, without any news of it
};

struct ConversionStep {
    enum class Action {
        Wait,
        CheckObjects,  // all hosts have been finished for some minutes
        End,           // it takes too long
    };
    Action action = Action::Wait;
    std::optional<std::int64_t> quietSince{};  // for the next step
    int percent = 0;
    std::uint64_t bytesDone = 0;
    std::uint64_t bytesLeft = 0;
    bool hasFailures = false;              // a finished host couldn't convert all
    std::optional<PEXAUUID> silentHost{};  // that ends it,
    std::int64_t silence = 0;              // after so long
};
/// What the conversion has come to.
ConversionStep DecideConversionStep(const HostConversions& hosts, const ConversionTimes& times,
                                    const ConversionLimits& limits, std::int64_t now);

}  // namespace Hostsvc
