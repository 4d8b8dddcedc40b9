#pragma once

#include "provider/agent_connection/task_progress.h"
#include "provider/decommission/node_entry.h"
#include "provider/decommission/request.h"
#include "provider/host_state/cluster_status.h"
#include "provider/host_state/datastore_refresh.h"
#include "provider/host_state/host_state.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// Decommissions and recommissions this host. A decommissioned host is in maintenance mode, and its data was evacuated
/// as far as the decommission mode requires.
///
/// The host's state is stored in two places:
///
/// - The persisted configuration changes only when an operation succeeds.
/// - The host's entry in the cluster directory shows the state to the kernel and to other hosts.
///
/// Restoring the entry means overwriting it with the persisted state. This happens after each refresh, after the host
/// has joined a cluster, and after an operation has failed. It is repeated every 10 s if it fails, and while the
/// cluster's directory is loading.
///
/// Other clients can also decommission the host by writing the entry. This lasts until the entry is restored. They
/// can't recommission the host, because the entry of a host in maintenance mode is restored after each change.
///
/// Only one operation runs at a time. It runs on the caller's thread, and the caller must not hold any lock. The
/// operation writes a request to the entry, and then waits for directory events until the kernel has carried out the
/// request. While it waits, it holds no lock that other components need.
class HostDecommission : public Component {
public:
    HostDecommission(const Welmo::Ref<Welmo::System::LockableObject>& providerLock,
                     const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<HostState>& state,
                     const Welmo::Ref<ClusterQueries>& cluster, const Welmo::Ref<TaskProgress>& progress,
                     const Welmo::Ref<DatastoreRefresh>& datastoreRefresh,
                     const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _providerLock(providerLock),
          _kernel(kernel),
          _state(state),
          _cluster(cluster),
          _progress(progress),
          _datastoreRefresh(datastoreRefresh),
          _logger(logger),
          _entry(new NodeEntry(kernel, logger)) {}

    void RefreshLocked() override;
    void Stop() override;

    struct Choice {
        HostDecommissionMode mode;
        std::size_t members;  // the number of hosts in the cluster
    };
    /// Returns the mode that `specification` names. If it is null or names no mode, returns NoAction for a witness or
    /// the only host of a cluster, and otherwise the default mode that is set in the host agent. Throws InvalidArgument
    /// if the named mode is unknown, or if it evacuates data although this host is a witness.
    Choice ChooseMode(const Kor::Host::MaintenanceSpec* specification, const DecommissionRequest& request);

    /// Changes the host's state to `newState`, which must be Decommissioned or NotDecommissioned. Returns when the
    /// change is complete. If it fails, throws a fault, and the host keeps its old state.
    ///
    /// If a request to decommission the host is stopped, this function throws the reason. Requests to recommission the
    /// host can't be stopped. If another operation is already running, throws a PexaFault with the message
    /// "kor.quayd.pexaDecommissioning.concurrentDecom", and doesn't disturb that operation.
    void SetHostDecommissionState(HostDecommissionState newState, HostDecommissionMode mode,
                                  const Welmo::Ref<DecommissionRequest>& request);
    /// Stops a request to decommission the host. SetHostDecommissionState() then throws RequestCanceled. Has no effect
    /// if the host is already decommissioned.
    void CancelDecomOp(const Welmo::Ref<DecommissionRequest>& request);
    /// Returns true if no other operation has started since this request's operation.
    bool IsLatest(const DecommissionRequest& request) const;

    /// Decommissions the host. `cluster` is the cluster to which this host belonged when the request arrived. Throws
    /// Timedout if the operation takes longer than `timeoutSeconds`; 0 means no timeout. Throws InvalidArgument unless
    /// the host's state is NotDecommissioned.
    void EvacuateNode(const Kor::Host::MaintenanceSpec* specification, const RequestCluster& cluster,
                      int timeoutSeconds, Kor::Task* task);
    /// Recommissions the host. Throws InvalidArgument unless the host's state is Decommissioned.
    void RecommissionNode(Kor::Task* task);

    /// Handles a change to the decommissioning entry of any host. If this host is in maintenance mode and its own entry
    /// may have changed, schedules a restore, because another client may have deleted or reset the entry. Can be called
    /// on the directory's queue.
    void PostNodeDecommEntryUpdate(const EntryEvent& event);
    /// Schedules a restore of this host's entry. Can be called while holding any lock.
    void RestoreDecommissionState();

private:
    class OperationScope;

    /// Measures how long a directory entry has been unchanged, to detect that the kernel has stopped working on it.
    struct StallDetector {
        /// Reads the entry's revision, and restarts the measurement if the revision has changed.
        void Observe(const QUILMEntryHeader& entry);
        std::int64_t GetUnchangedSeconds() const;
        /// Returns true if the entry hasn't changed for more than 30 minutes.
        bool IsStalled() const;

        std::uint64_t revision = 0;
        /// The time of the last change, in microseconds of the monotonic clock. 0 means that the measurement hasn't
        /// started.
        std::int64_t lastChange = 0;
    };

    void Decommission(HostDecommissionMode mode, DecommissionRequest& request);
    void Recommission();
    /// Throws a fault if the mode evacuates data, but the host has left the cluster to which it belonged when the
    /// request arrived.
    static void CheckCluster(HostDecommissionMode mode, const DecommissionRequest& request);
    /// Throws the reason if the request was canceled or has timed out.
    void CheckStopped(DecommissionRequest& request) const;
    /// Waits while the kernel is still canceling an earlier decommissioning of this host or of another host in the
    /// cluster. Then returns the state in this host's entry. Throws Timedout after 30 minutes.
    HostDecommissionInfo WaitForCancels(DecommissionRequest& request);
    /// Returns true if the host is already decommissioned in this mode. Otherwise, requests the decommissioning by
    /// writing the host's entry, and returns false. Writes nothing if another client has already requested the same
    /// mode. `current` is the state in the host's entry.
    bool Begin(HostDecommissionMode mode, const HostDecommissionInfo& current, DecommissionRequest& request);
    /// Waits until the host is decommissioned, and returns the state in its entry. Also returns if another client has
    /// requested a different mode, so the caller must check the mode.
    HostDecommissionInfo AwaitEnd(HostDecommissionMode mode, DecommissionRequest& request,
                                  StallDetector& stallDetector);
    void UpdateDecomTaskProgress(const DecommissionRequest& request, const QuilmDecomStateEntry& record,
                                 const StallDetector& stallDetector) const;
    /// Cancels or resets what a failed operation has written to the host's entry. `stallDetector` is the one that the
    /// operation passed to AwaitEnd(), or an unused one if the operation failed before that.
    void CleanUp(const StallDetector& stallDetector);

    /// Calls RestoreDecommissionState(), unless the kernel's switch IsAutoRestoreDecomStateDisabled is on.
    void RestoreUnlessDisabled();
    /// Restores the host's entry after 1 s if the host is in maintenance mode at that time.
    void ScheduleEntryCheck();
    /// Restores the host's entry. If an operation is running, does this after the operation has ended. If it fails, or
    /// the directory is still loading, does it again after 10 s.
    void Restore();
    /// Schedules a call to Restore() in 10 s.
    void RestoreLater();
    /// Checks every 10 s whether the kernel is still canceling this host's decommissioning. After a successful cancel,
    /// leaves the entry alone, because it may already contain another client's request. Restores the entry if the
    /// kernel makes no progress for 30 minutes, or if the entry can't be read.
    void ScheduleCancelCheck();
    /// Calls RestoreInCluster() for each of this host's clusters. Returns false if any of these calls does.
    bool RestoreInAllClusters(const HostDecommissionInfo& info);
    /// Writes `info` to this host's entry in one cluster, unless the entry already contains it. While the kernel is
    /// canceling a decommissioning, calls ScheduleCancelCheck() instead. Returns false if the write failed. If the
    /// cluster's directory is still loading, also calls RestoreLater(), and returns true even if the write failed.
    bool RestoreInCluster(const std::string& cluster, const HostDecommissionInfo& info);
    /// Returns true while the kernel is canceling this host's decommissioning. Returns false if the kernel hasn't
    /// changed the entry for more than 30 minutes. Always returns false on a witness, because the kernel doesn't
    /// process the entries of witnesses.
    bool IsKernelCanceling(const QUILMEntryHeader& entry, const QuilmDecomStateEntry& record);

    /// Calls SetHostDecommissionState(). If this throws a fault that has a cause, throws the cause instead.
    void SetAndPromote(HostDecommissionState newState, HostDecommissionMode mode,
                       const Welmo::Ref<DecommissionRequest>& request);
    /// Throws InvalidArgument unless the host is in the expected state.
    void CheckHostDecommissionState(HostDecommissionState expected) const;
    /// Returns the state in the host's entry, which also shows what other clients have requested. If the entry says
    /// that the host isn't decommissioned, returns the state in the persisted configuration.
    HostDecommissionState GetHostDecommissionState() const;
    /// Returns false if the host's entry may be outdated, because it was written by an earlier daemon, or before the
    /// host left its cluster and joined it again. The entry becomes reliable when it is restored.
    bool IsEntryReliable() const;
    void SetEntryReliable(bool isReliable);
    /// Returns the persisted state. It has the same form as the state that ToHostDecommissionState() reads from the
    /// host's entry, so the two can be compared.
    HostDecommissionInfo GetHostDecommissionConfig() const;
    void SetHostDecommissionConfig(const HostDecommissionInfo& info) const;

    /// Wakes all threads in WaitForEvent(). Called after a directory event, and after a request was canceled.
    void Wake();
    /// Returns the number of calls to Wake() so far.
    std::uint64_t CountEvents() const;
    /// Waits until Wake() is called, but no longer than the given time. `known` is the result of CountEvents() before
    /// the caller read the host's entry. If Wake() has been called since, returns immediately, so that no event is
    /// lost. In any case, first waits until all progress reports are sent, which can take up to 10 s. Throws
    /// RequestCanceled if the daemon is shutting down.
    void WaitForEvent(std::uint64_t known, std::int64_t micros);

    const Welmo::Ref<Welmo::System::LockableObject> _providerLock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<ClusterQueries> _cluster;
    const Welmo::Ref<TaskProgress> _progress;
    const Welmo::Ref<DatastoreRefresh> _datastoreRefresh;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const Welmo::Ref<NodeEntry> _entry;
    DelayedWork _entryCheck{1s};  // limits the load if another client keeps changing the entry
    DelayedWork _restoreSoon{0s};
    DelayedWork _restoreLater{10s};
    DelayedWork _cancelCheck{10s};
    mutable Welmo::System::MutexValue _restoreLock;  // held while the entry is restored; must be locked before _lock
    mutable Welmo::System::MutexValue _lock;
    const Welmo::Ref<Welmo::System::ConditionVariable> _woken = Welmo::System::SystemFactory::CreateConditionVariable();
    std::uint64_t _events GUARDED_BY(_lock) = 0;
    std::uint64_t _operationCount GUARDED_BY(_lock) = 0;  // the number of operations that have started
    bool _isOperationRunning GUARDED_BY(_lock) = false;
    bool _isRestorePostponed GUARDED_BY(_lock) = false;  // the entry must be restored after the running operation
    bool _isStopped GUARDED_BY(_lock) = false;
    bool _isEntryReliable GUARDED_BY(_lock) = false;
    StallDetector _cancelStallDetector GUARDED_BY(_lock);
};

}  // namespace Hostsvc
