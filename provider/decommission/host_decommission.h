// Takes this host out of the cluster's service, with its data as the mode says, and back.
#pragma once

#include "provider/agent_connection/task_progress.h"
#include "provider/decommission/node_entry.h"
#include "provider/decommission/request.h"
#include "provider/host_state/cluster_status.h"
#include "provider/host_state/datastore_refresh.h"
#include "provider/host_state/host_state.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// The persisted configuration says whether the host is in service, and changes only when an operation succeeds. The
/// host's entry in the directory follows: after a refresh, a join, and each operation that failed, it is brought in
/// line, again every 10 s until it is. In between, others may take a host that is in service out of it, but not put one
/// back that is in maintenance.
///
/// One operation runs at a time, on the thread of its caller, who holds no lock. It writes the entry and waits for what
/// the kernel makes of it, woken by the directory's events. No lock that others need is held while it writes, waits or
/// asks.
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
        std::size_t members;  // of the cluster
    };
    /// The mode that the specification names, or else the one for the request's cluster. Throws InvalidArgument for a
    /// mode that this host can't have.
    Choice ChooseMode(const Kor::Host::MaintenanceSpec* specification, const DecommissionRequest& request);

    /// Returns when the host is in the new state, Decommissioned or NotDecommissioned. Failures are faults, and leave
    /// it in the one that it had; so does the reason for which a request to take it out of service is stopped. Nothing
    /// stops the way back. While another operation runs, which goes on undisturbed, this one ends with the
    /// concurrent-decommission fault.
    void SetHostDecommissionState(HostDecommissionState newState, HostDecommissionMode mode,
                                  const Welmo::Ref<DecommissionRequest>& request);
    void CancelDecomOp(const Welmo::Ref<DecommissionRequest>& request);
    /// No operation has begun since this one.
    bool WasLast(const DecommissionRequest& request) const;

    /// The two for callers who insist on the present state: for another they throw InvalidArgument.
    void EvacuateNode(const Kor::Host::MaintenanceSpec* specification, int timeoutSeconds, Kor::Task* task);
    void RecommissionNode(Kor::Task* task);

    /// An event of any host's entry. When it may have been this host's, and the host is in maintenance, it is brought
    /// in line again: somebody else may have removed or reset it. May be called on the directory's queue.
    void PostNodeDecommEntryUpdate(const EntryEvent& event);
    /// Brings the entry in line, soon. May be called under any lock.
    void RestoreDecommissionState();

private:
    class Turn;

    /// How long an entry hasn't changed.
    struct Silence {
        void Follow(const QUILMEntryHeader& entry);
        std::int64_t GetSeconds() const;
        /// Nobody works on it any more.
        bool IsTooLong() const;

        std::uint64_t revision = 0;
        std::int64_t since = 0;
    };

    void Decommission(HostDecommissionMode mode, DecommissionRequest& request);
    void Recommission();
    /// Throws when the data was to be moved within a cluster that the host has left.
    static void CheckCluster(HostDecommissionMode mode, const DecommissionRequest& request);
    void CheckStopped(DecommissionRequest& request) const;
    /// What the host's entry says after them.
    HostDecommissionInfo WaitForCancels(DecommissionRequest& request);
    /// True: the host is out of service already in this mode. Else it is on the way.
    bool Begin(HostDecommissionMode mode, const HostDecommissionInfo& present, DecommissionRequest& request);
    /// The host is out of service, or somebody else has begun to take it out in another mode.
    HostDecommissionInfo AwaitEnd(HostDecommissionMode mode, DecommissionRequest& request, Silence& silence);
    void UpdateDecomTaskProgress(const DecommissionRequest& request, const QuilmDecomStateEntry& record,
                                 const Silence& silence) const;
    /// After an operation that failed. Without a silence it hadn't begun.
    void CleanUp(const Silence& silence);

    /// As after a start: unless the host is set not to.
    void RestoreUnlessDisabled();
    void FollowOwnEntry();
    void Restore();
    void RestoreLater();
    /// Until the kernel has carried it out; if it never does, the entry is brought in line. What others begin then is
    /// theirs.
    void FollowCancel();
    // False: the entry has to be looked at again.
    bool RestoreInAll(const HostDecommissionInfo& info);
    bool RestoreIn(const std::string& cluster, const HostDecommissionInfo& info);
    /// The kernel still carries out a cancel of this host, or should.
    bool IsKernelCanceling(const QUILMEntryHeader& entry, const QuilmDecomStateEntry& record);

    /// For the two that promote a fault's cause.
    void SetAndPromote(HostDecommissionState newState, HostDecommissionMode mode,
                       const Welmo::Ref<DecommissionRequest>& request);
    void CheckHostDecommissionState(HostDecommissionState expected) const;
    /// Also what others have begun or done.
    HostDecommissionState GetHostDecommissionState() const;
    /// Returns false while the host's entry may be left from an earlier stay in the cluster or from an earlier daemon.
    /// It is reliable once it has been brought in line.
    bool IsEntryReliable() const;
    void SetEntryReliable(bool isReliable);
    /// In the words that the host's entry has for it.
    HostDecommissionInfo GetHostDecommissionConfig() const;
    void SetHostDecommissionConfig(const HostDecommissionInfo& info) const;

    void Wake();
    std::uint64_t CountEvents() const;
    /// Returns once there were more events than these, or after this time.
    void WaitForEvent(std::uint64_t known, std::int64_t micros);

    const Welmo::Ref<Welmo::System::LockableObject> _providerLock;
    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<HostState> _state;
    const Welmo::Ref<ClusterQueries> _cluster;
    const Welmo::Ref<TaskProgress> _progress;
    const Welmo::Ref<DatastoreRefresh> _datastoreRefresh;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const Welmo::Ref<NodeEntry> _entry;
    DelayedWork _followOwnEntry{1s};  // somebody who insists on another state costs no more than that
    DelayedWork _restoreSoon{0s};
    DelayedWork _restoreAgain{10s};
    DelayedWork _followCancel{10s};
    mutable Welmo::System::MutexValue _restoring;  // held while the entry is brought in line; comes before _lock
    mutable Welmo::System::MutexValue _lock;
    const Welmo::Ref<Welmo::System::ConditionVariable> _woken = Welmo::System::SystemFactory::CreateConditionVariable();
    std::uint64_t _events GUARDED_BY(_lock) = 0;
    std::uint64_t _turns GUARDED_BY(_lock) = 0;       // operations so far
    bool _isBusy GUARDED_BY(_lock) = false;           // one is under way,
    bool _isRestoreMissed GUARDED_BY(_lock) = false;  // and somebody asked to bring the entry in line
    bool _isStopped GUARDED_BY(_lock) = false;
    bool _isEntryReliable GUARDED_BY(_lock) = false;
    Silence _cancel GUARDED_BY(_lock);
};

}  // namespace Hostsvc
