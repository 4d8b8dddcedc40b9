// Brings all objects of the cluster under the data key that it has now.
#pragma once

#include "platform/base_types/tasks.h"
#include "platform/kernel_control/pexa_info.h"
#include "provider/encryption/conversion_entries.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// One conversion, with this host as its arbitrator: the kernels of all hosts do the work and say in the directory how
/// far they are. Guarded by the turn of ObjectConversions.
struct ObjectConversionTask : Welmo::ObjectImpl {
    ObjectConversionTask(const std::string& clusterUuid, const DataKeyId& givenKey, std::int64_t timeout,
                         const Welmo::Ref<Welmo::Service::Logger>& logger)
        : key(givenKey), limits{.total = timeout}, entries(clusterUuid, logger) {}

    const DataKeyId key;
    ConversionLimits limits;
    ConversionEntries entries;
    ConversionTimes times;
    HostConversions hosts;
    Welmo::Ref<Kor::Task> task;  // that shows the progress and gets the end
};

/// Conducts one conversion at a time. It has ended as soon as it isn't the current one any more, and then nothing acts
/// on its behalf but the writing of its last state, which the next one may replace.
class ObjectConversions : public Component {
public:
    ObjectConversions(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                      const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel,
                      const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _providerLock(providerLock), _kernel(kernel), _logger(logger) {}
    void Stop() override;

    /// Returns when the conversion is under way; its end is the task's. One under the present key that goes on already
    /// gets this task instead of its old one, or is taken over from another host. One under another key throws a
    /// PexaFault, unless nobody conducts it any more. 0 seconds mean no time-out.
    void ConvertObjectsForEncryption(int timeoutSeconds, Kor::Task* task);
    /// One is under way here.
    bool HasCurrentTask() const;
    /// Ends it, if there is one. May be called with the provider lock held.
    void AbortCurrentTask();

private:
    using Conversion = Welmo::Ref<ObjectConversionTask>;

    /// How a conversion ends.
    struct Outcome {
        std::optional<ConversionState> state;  // none: the entry is another host's now
        const char* fault;                     // its key; null for success
    };
    /// What a task is still to be told, when no lock is held.
    struct Ending {
        Welmo::Ref<Kor::Task> task;  // null: nothing
        const char* fault = nullptr;
    };
    /// A client's task, and whether it was cancelled before its turn came.
    struct Request;

    static const Outcome kSucceeded, kFailed, kAborted, kReplaced;

    void BeginLocked(const std::string& clusterUuid, const DataKeyId& key, int timeoutSeconds, Kor::Task* task)
        REQUIRES(_turn);
    /// Throws when another host is at work on another key.
    void CheckNoOther(const ConversionEntries& entries, const DataKeyId& key) const;
    [[noreturn]] void ThrowOngoing(const DataKeyId& ongoing, const DataKeyId& key) const;
    void Cancel(Request& request);

    /// One pass over the conversion under way, and then again every 10 s.
    void ScheduleProgressUpdate();
    /// Ends the conversion, when all hosts have been finished for long enough.
    void CheckObjects(const Conversion& conversion, bool haveHostsSucceeded);
    ConversionStep DecideStepLocked() const REQUIRES(_turn);

    /// Reads what the directory says now, which may end the conversion.
    void Follow();
    Ending FollowLocked() REQUIRES(_turn);
    std::optional<Outcome> ReadDirectoryLocked() REQUIRES(_turn);

    Ending EndLocked(const Outcome& outcome) REQUIRES(_turn);
    void PublishLastStateLocked(const Conversion& conversion, ConversionState state, int triesLeft) REQUIRES(_turn);
    void Tell(const Ending& ending) const;
    void ShowProgress(Kor::Task* task, int percent) const;

    const Welmo::Ref<Welmo::System::LockableObject> _providerLock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    DelayedWork _nextPass{10s};
    DelayedWork _followSoon{0s};
    DelayedWork _publishAgain{10s};
    /// Held around whatever changes a conversion or writes its entry, but not around calls to the host agent. Comes
    /// after the provider lock.
    mutable Welmo::System::MutexValue _turn;
    Conversion _current GUARDED_BY(_turn);
    bool _isStopped GUARDED_BY(_turn) = false;
};

}  // namespace Hostsvc
