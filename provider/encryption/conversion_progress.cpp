/*
 * Turns the counts that hosts publish into the next step of a conversion. UpdateHostProgress()
 * records when hosts progressed and finished, and DecideConversionStep() compares these times with
 * the limits and the quiet period. The caller must pass the returned `quietSince` to the next
 * call, or the quiet period starts anew.
 */
#include "provider/encryption/conversion_progress.h"

#include <algorithm>
#include <tuple>

namespace Hostsvc {

namespace {

constexpr int kAlmostDone = 99;

auto AsTuple(const QuilmHostEncrStateEntry& counts) {
    return std::tie(counts.nObjProcessed, counts.nObjToProcess, counts.nBytesProcessed, counts.nBytesToProcess,
                    counts.nObjFailed, counts.errorCode);
}

}  // namespace

bool UpdateHostProgress(HostConversions& hosts, const PEXAUUID& host, const QuilmHostEncrStateEntry& counts,
                        std::int64_t now) {
    HostConversion& known = hosts[host];
    if (known.counts && AsTuple(*known.counts) == AsTuple(counts)) return false;
    // A host that finished at 100 and publishes other counts at 200, still with nothing to
    // process, keeps 100. This way it doesn't restart the quiet period.
    const bool staysFinished = known.IsFinished() && counts.nObjToProcess == 0;
    known = {.counts = counts, .lastChange = now, .finishedSince = staysFinished ? known.finishedSince : now};
    return true;
}

ConversionStep DecideConversionStep(const HostConversions& hosts, const ConversionTimes& times,
                                    const ConversionLimits& limits, std::int64_t now) {
    using enum ConversionStep::Action;
    ConversionStep step;
    std::int64_t finishedSince = times.start;
    bool isFinished = !hosts.empty();
    for (const auto& [uuid, host] : hosts) {
        if (host.counts) {
            step.bytesDone += host.counts->nBytesProcessed;
            step.bytesLeft += host.counts->nBytesToProcess;
        }
        if (host.IsFinished()) {
            finishedSince = std::max(finishedSince, host.finishedSince);
            step.hasFailures = step.hasFailures || host.counts->nObjFailed != 0;
            continue;
        }
        isFinished = false;
        const std::int64_t silence = now - host.lastChange;
        if (limits.noUpdate == 0 || silence < limits.noUpdate) continue;
        return {.action = End, .silentHost = uuid, .silence = silence};
    }
    // This limit must be exceeded, while the one for silence already applies when it is reached.
    if (limits.total != 0 && now - times.start > limits.total) return {.action = End};

    const std::uint64_t bytes = step.bytesDone + step.bytesLeft;
    if (isFinished) {
        step.percent = kAlmostDone;
        // If `quietSince` is 1000 but a host finished at 1100, the period restarts at `now`. If
        // that is 1100, the objects are checked at 1400 at the earliest.
        step.quietSince = times.quietSince && *times.quietSince >= finishedSince ? times.quietSince : now;
        if (now - *step.quietSince >= kQuiescePeriod) step.action = CheckObjects;
    } else if (bytes != 0) {
        // With 300 bytes done and 100 left, this gives 75.
        step.percent = std::min(static_cast<int>(step.bytesDone * 100 / bytes), kAlmostDone);
    }
    return step;
}

}  // namespace Hostsvc
