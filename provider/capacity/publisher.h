#pragma once

#include <optional>
#include <string>

#include "platform/runtime/locks.h"
#include "platform/runtime/log.h"
#include "provider/capacity/capacity_records.h"

namespace PexaCapacity {

/// The names of the kernel options that determine when a capacity record must be written again.
struct PublisherSettings {
    const char* timeoutOption;
    const char* thresholdOption;
    const char* absoluteValueOption;
};

/// Writes capacity records to the cluster directory. CheckAndPublishQuilmCapacityEntry() writes a new record if the
/// last one is older than a timeout (in seconds), or if a number has changed by more than a threshold (in percent) or
/// an absolute value (in KiB).
///
/// Records are written on the application's thread pool, one at a time. If new records arrive during a write, only the
/// newest of them is written next.
template <class Record>
class CapacityPublisher : public Welmo::ObjectImpl {
public:
    CapacityPublisher(const PublisherSettings& settings, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _logger(logger), _settings(settings) {}

    /// Schedules a write of the current record if the record has changed enough, if the last written record is too old,
    /// or if `force` is true. Throws HostCtlException if a kernel option can't be read.
    void CheckAndPublishQuilmCapacityEntry(const PEXAUUID& cluster, bool force);
    /// Discards the waiting record, and forgets the last written one. Therefore, the next check always writes a record.
    void Reset();

    uint32_t GetPublishCount() const;
    /// Returns when the last write started, in seconds since 1970. Returns 0 if there was none since the last Reset().
    int64_t GetLastPublishTime() const;
    /// Returns true if the change of a value exceeds the configured percentage, or the configured absolute amount.
    bool IsLargeChange(uint64_t last, uint64_t now) const;

protected:
    /// Returns the record to publish now. This function is called while the publisher's lock is held, so that an older
    /// record can't replace a newer one.
    virtual Record GetQuilmCapacityEntry() const = 0;
    /// Writes a record to the cluster directory. Throws an exception on failure.
    virtual void QuilmUpdateCapacityEntry(const PEXAUUID& cluster, const Record& record) = 0;
    /// Called on the thread pool if a write has failed and no newer record is waiting.
    virtual void UponPublishFailure() = 0;

    const Welmo::Ref<Welmo::Service::Logger> _logger;

private:
    struct Pending {
        PEXAUUID cluster;
        Record record;
    };

    bool IsTimeoutOver() const;
    void PublishQuilmCapacityEntry();
    /// Returns the next record to write. If there is none, returns null and records that the publisher is idle.
    std::optional<Pending> TakePending();
    /// Returns the record that the directory will contain after all scheduled writes.
    const Record& GetLatest() const REQUIRES(_lock);

    const PublisherSettings _settings;
    mutable Welmo::System::MutexValue _lock;
    std::optional<Pending> _pending GUARDED_BY(_lock);
    std::optional<Record> _writing GUARDED_BY(_lock);  // the record that is being written, if any; Reset() clears it
    Record _lastPublished GUARDED_BY(_lock){};
    int64_t _lastPublishTime GUARDED_BY(_lock) = 0;
    uint32_t _publishCount GUARDED_BY(_lock) = 0;
    bool _isPublishing GUARDED_BY(_lock) = false;
};

}  // namespace PexaCapacity
