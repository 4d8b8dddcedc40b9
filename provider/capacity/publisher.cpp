/*
 * Decides whether a capacity record is old enough, or differs enough from the newest known one, to
 * be written again, and writes it on the thread pool. A check leaves its record in a single
 * waiting place and starts a job only if none is running; the job takes waiting records until
 * there are none. One lock guards this state. It is released during the write itself, so checks
 * can replace the waiting record meanwhile.
 */
#include "provider/capacity/publisher.h"

#include <algorithm>

#include "platform/kernel_control/advanced_options.h"
#include "platform/runtime/clock.h"
#include "provider/util/deferred_work.h"

namespace PexaCapacity {

using Welmo::System::ScopedLock;

namespace {

uint64_t ReadOption(const char* name) {
    return static_cast<uint32_t>(KelmCtl::Adv::AdvancedOptionApi::AdvOptGetIntegerValue("PEXA", name));
}

int64_t GetSeconds() { return Welmo::Clock::UtcMicros() / 1'000'000; }

struct Limits {
    uint64_t percent;
    uint64_t absolute;  // in bytes
};

Limits ReadLimits(const PublisherSettings& settings) {
    return {ReadOption(settings.thresholdOption), ReadOption(settings.absoluteValueOption) * 1024};
}

bool IsLarge(const Limits& limits, uint64_t last, uint64_t now) {
    const uint64_t difference = std::max(last, now) - std::min(last, now);
    // Exceeding either limit suffices. Splitting `last` into hundreds and a rest keeps the product
    // from overflowing for percentages up to 100. With last = 250 and percent = 10, the limit is 2
    // * 10 + 50 * 10 / 100 = 25, so a difference of 26 is large. If `last` is 0, the relative
    // limit is 0 too.
    return difference > limits.absolute || difference > last / 100 * limits.percent + last % 100 * limits.percent / 100;
}

}  // namespace

template <class Record>
bool CapacityPublisher<Record>::IsTimeoutOver() const {
    const auto timeout = static_cast<int64_t>(ReadOption(_settings.timeoutOption));
    return GetSeconds() - GetLastPublishTime() >= timeout;
}

template <class Record>
bool CapacityPublisher<Record>::IsLargeChange(uint64_t last, uint64_t now) const {
    return IsLarge(ReadLimits(_settings), last, now);
}

template <class Record>
void CapacityPublisher<Record>::CheckAndPublishQuilmCapacityEntry(const PEXAUUID& cluster, bool force) {
    // Read the options first, because the kernel must not be called while a lock is held.
    const bool isDue = force || IsTimeoutOver();
    Limits limits{};
    if (!isDue) limits = ReadLimits(_settings);

    const ScopedLock guard(_lock);
    const Record record = GetQuilmCapacityEntry();
    if (!isDue) {
        // Compares with the newest scheduled record, not the last written one, so that a change
        // that is already waiting isn't taken for a new one.
        const Values<Record> last = GetValues(GetLatest());
        const Values<Record> now = GetValues(record);
        bool isLarge = false;
        for (size_t i = 0; i < now.size() && !isLarge; ++i) isLarge = IsLarge(limits, last[i], now[i]);
        if (!isLarge) return;
    }
    _pending = Pending{cluster, record};
    if (_isPublishing) return;
    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper(
        [self = Welmo::Ref<CapacityPublisher>(this)] { self->PublishQuilmCapacityEntry(); });
    // Set after scheduling, so that an exception there doesn't leave the publisher marked busy
    // without a job. The job can't see the old value, because TakePending() waits for the lock
    // held here.
    _isPublishing = true;
}

template <class Record>
const Record& CapacityPublisher<Record>::GetLatest() const {
    if (_pending) return _pending->record;
    return _writing ? *_writing : _lastPublished;
}

template <class Record>
std::optional<typename CapacityPublisher<Record>::Pending> CapacityPublisher<Record>::TakePending() {
    const ScopedLock guard(_lock);
    std::optional<Pending> taken;
    taken.swap(_pending);
    // Clearing the flag under the same lock that found nothing waiting leaves no gap: a later
    // check sees false and schedules a new job.
    _isPublishing = taken.has_value();
    if (taken) {
        _writing = taken->record;
        _lastPublishTime = GetSeconds();
    }
    return taken;
}

template <class Record>
void CapacityPublisher<Record>::PublishQuilmCapacityEntry() {
    bool hasFailed = false;
    while (const std::optional<Pending> next = TakePending()) {
        _logger->Log(Welmo::LEVEL_VERBOSE, "%1 uuid: %2 %3", "PublishQuilmCapacityEntry", PexaUuidToText(next->cluster),
                     ToText(next->record));
        hasFailed = true;
        try {
            QuilmUpdateCapacityEntry(next->cluster, next->record);
            hasFailed = false;
        } catch (const std::exception& e) {
            _logger->Log(Welmo::LEVEL_ERROR, "Failed to publish quilm capacity entry %1", e);
        } catch (...) {
            _logger->Log(Welmo::LEVEL_ERROR, "Failed to publish quilm capacity entry %1", "for an unknown reason");
        }
        const ScopedLock guard(_lock);
        if (!hasFailed) ++_publishCount;
        // `_writing` is empty if Reset() ran during the write. The record isn't remembered then,
        // so the reset stays in effect.
        if (!hasFailed && _writing) _lastPublished = *_writing;
        _writing.reset();
    }
    // Reflects only the last write of the loop, since a newer record that was written makes an
    // earlier failure irrelevant.
    if (hasFailed) UponPublishFailure();
}

template <class Record>
void CapacityPublisher<Record>::Reset() {
    const ScopedLock guard(_lock);
    _pending.reset();
    _writing.reset();
    _lastPublished = {};
    _lastPublishTime = 0;
}

template <class Record>
uint32_t CapacityPublisher<Record>::GetPublishCount() const {
    const ScopedLock guard(_lock);
    return _publishCount;
}

template <class Record>
int64_t CapacityPublisher<Record>::GetLastPublishTime() const {
    const ScopedLock guard(_lock);
    return _lastPublishTime;
}

template class CapacityPublisher<QuilmHostCapacity>;
template class CapacityPublisher<QuilmHostCapacitySingleTier>;
template class CapacityPublisher<QuilmClusterCapacity>;
template class CapacityPublisher<QuilmClusterCapacitySingleTier>;

}  // namespace PexaCapacity
