// Re-encrypts all objects of the cluster with the current data key, or decrypts them if there is none.
#pragma once

#include <atomic>

#include "platform/base_types/tasks.h"
#include "platform/kernel_control/pexa_info.h"
#include "provider/encryption/conversion_entries.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// A conversion that this host coordinates as the arbitrator. The kernels of all hosts convert the objects and publish
/// their progress in the cluster's directory. Guarded by the lock of ObjectConversions.
struct ObjectConversionTask : Welmo::ObjectImpl {
    ObjectConversionTask(const std::string& clusterUuid, const DataKeyId& givenKey, std::int64_t timeout,
                         const Welmo::Ref<Welmo::Service::Logger>& logger)
        : key(givenKey), limits{.total = timeout}, entries(clusterUuid, logger) {}

    const DataKeyId key;
    ConversionLimits limits;
    ConversionEntries entries;
    ConversionTimes times;
    HostConversions hosts;
    Welmo::Ref<Kor::Task> task;  // the client's task, which shows the progress and the result
};

/// Coordinates object conversions, one at a time. When a conversion ends, `_current` is cleared, and the conversion's
/// final state is written to the cluster's directory. If this fails, it is retried every 10 s, up to 10 times. A new
/// conversion cancels the retries.
class ObjectConversions : public Component {
public:
    ObjectConversions(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                      const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel,
                      const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _providerLock(providerLock), _kernel(kernel), _logger(logger) {}
    void Stop() override;

    /// Starts converting all objects to the current data key, and returns when the conversion is in progress. `task`
    /// shows the progress and the result. If this host is already coordinating a conversion to the same key, that
    /// conversion continues with `task`, and its previous task fails. If another host is coordinating it, this host
    /// takes over. Throws a PexaFault if a conversion to another key is in progress, unless the host that coordinates
    /// it has died or abandoned it. Throws SystemError if this host is in no cluster, and PexaCtlException if the
    /// directory or the kernel fails. A `timeoutSeconds` of 0 means no timeout. Don't hold a lock during this call.
    void ConvertObjectsForEncryption(int timeoutSeconds, Kor::Task* task);
    /// Returns true if this host is coordinating a conversion.
    bool HasCurrentTask() const;
    /// Aborts the current conversion, if there is one. May be called with the provider lock held.
    void AbortCurrentTask();

private:
    using Conversion = Welmo::Ref<ObjectConversionTask>;

    /// The result of a conversion.
    struct Outcome {
        std::optional<ConversionState> state;  // unset if the directory entry belongs to another host now
        const char* fault;                     // key of the fault's message, null for success
    };
    /// A task that must be completed after the lock is released.
    struct Ending {
        Welmo::Ref<Kor::Task> task;  // null if there is nothing to complete
        const char* fault = nullptr;
    };
    /// A client's task, and whether it was canceled before the conversion started.
    struct Request;

    static const Outcome kSucceeded, kFailed, kAborted, kReplaced;

    void BeginLocked(const std::string& clusterUuid, const DataKeyId& key, int timeoutSeconds, Kor::Task* task)
        REQUIRES(_lock);
    /// Throws a PexaFault if another host is running a conversion to another key.
    void CheckNoOther(const ConversionEntries& entries, const DataKeyId& key) const;
    [[noreturn]] void ThrowOngoing(const DataKeyId& ongoing, const DataKeyId& key) const;
    void Cancel(Request& request);

    /// Updates the current conversion and its task's progress, and repeats this every 10 s.
    void ScheduleProgressUpdate();
    /// Ends the conversion if all hosts have been finished for 5 minutes. It succeeds if `haveHostsSucceeded` is true
    /// and the directory shows that all objects were converted.
    void CheckObjects(const Conversion& conversion, bool haveHostsSucceeded);
    ConversionStep DecideStepLocked() const REQUIRES(_lock);

    /// Updates the current conversion from the cluster's directory. This ends the conversion if another host has taken
    /// it over, if this host has left the cluster, or if the directory can't tell whether a new node is a witness.
    void UpdateFromDirectory();
    Ending UpdateLocked() REQUIRES(_lock);
    std::optional<Outcome> ReadDirectoryLocked() REQUIRES(_lock);

    Ending EndLocked(const Outcome& outcome) REQUIRES(_lock);
    void PublishLastStateLocked(const Conversion& conversion, ConversionState state, int triesLeft) REQUIRES(_lock);
    void CompleteTask(const Ending& ending) const;
    void ShowProgress(Kor::Task* task, int percent) const;

    const Welmo::Ref<Welmo::System::LockableObject> _providerLock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    DelayedWork _nextPass{10s};
    DelayedWork _updateSoon{0s};
    DelayedWork _publishAgain{10s};
    std::atomic<bool> _areEventsLost{false};  // set by the directory's callbacks, which must not wait for the lock
    /// Guards the current conversion, and is held while its directory entry is being written. Not held during calls to
    /// the host agent. Lock order: the provider lock is acquired before this one.
    mutable Welmo::System::MutexValue _lock;
    Conversion _current GUARDED_BY(_lock);
    bool _isStopped GUARDED_BY(_lock) = false;
};

}  // namespace Hostsvc
