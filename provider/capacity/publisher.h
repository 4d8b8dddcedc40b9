// Decides when a capacity record is written to the directory, and writes it.
#pragma once

#include <optional>
#include <string>

#include "platform/runtime/locks.h"
#include "platform/runtime/log.h"
#include "provider/capacity/capacity_records.h"

namespace PexaCapacity {

/// The kernel options that say how much a change must be to be published.
struct PublisherSettings {
    const char* timeoutOption;
    const char* thresholdOption;
    const char* absoluteValueOption;
};

/// A record is written when the last one is older than the time-out, or when a field has changed by more than the
/// threshold (percent) or the absolute value (kilobytes). One write runs at a time, on the pool; of the records that
/// come meanwhile the newest is written next.
template <class Record>
class CapacityPublisher : public Welmo::ObjectImpl {
public:
    CapacityPublisher(const PublisherSettings& settings, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _logger(logger), _settings(settings) {}

    /// Throws HostCtlException when an option can't be read.
    void CheckAndPublishQuilmCapacityEntry(const PEXAUUID& cluster, bool force);
    /// Forgets what was published: the next check publishes.
    void Reset();

    uint32_t GetPublishCount() const;
    /// Seconds since 1970; 0 for never.
    int64_t GetLastPublishTime() const;
    /// A change of one value that is large enough, by threshold and absolute value.
    bool IsLargeChange(uint64_t last, uint64_t now) const;

protected:
    /// What would be published now. Called with the publisher's lock held, so that no older record replaces a newer
    /// one.
    virtual Record GetQuilmCapacityEntry() const = 0;
    /// Throws when it fails.
    virtual void QuilmUpdateCapacityEntry(const PEXAUUID& cluster, const Record& record) = 0;
    /// The last write has failed. Called on the pool.
    virtual void UponPublishFailure() = 0;

    const Welmo::Ref<Welmo::Service::Logger> _logger;

private:
    struct Pending {
        PEXAUUID cluster;
        Record record;
    };

    bool IsTimeOver() const;
    void PublishQuilmCapacityEntry();
    /// Takes what waits; nothing ends the work.
    std::optional<Pending> TakePending();
    /// What the entry will say when all that is under way has been written.
    const Record& GetLatest() const REQUIRES(_lock);

    const PublisherSettings _settings;
    mutable Welmo::System::MutexValue _lock;
    std::optional<Pending> _pending GUARDED_BY(_lock);
    std::optional<Record> _writing GUARDED_BY(_lock);  // forgotten by a reset
    Record _lastPublished GUARDED_BY(_lock){};
    int64_t _lastPublishTime GUARDED_BY(_lock) = 0;
    uint32_t _publishCount GUARDED_BY(_lock) = 0;
    bool _isPublishing GUARDED_BY(_lock) = false;
};

}  // namespace PexaCapacity
