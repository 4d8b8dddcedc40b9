// The host's storage-configuration engine: claims, formats, takes back, removes and unmounts disk groups, and tells
// what there is.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "platform/base_types/disks.h"
#include "platform/base_types/faults.h"
#include "platform/base_types/pexa_configuration.h"
#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/object.h"
#include "platform/runtime/optional.h"
#include "provider/backend/disk_records.h"
#include "provider/backend/disk_results.h"
#include "types/kor/pexa/host/configuration.h"

namespace Pexasvc {

struct EncryptionUpdateSpec;  // encryption.h

using DiskMappings = Ardel::DataArray<Kor::Pexa::Host::DiskMapping>;
using DiskMapResults = Ardel::DataArray<Kor::Pexa::Host::DiskMapResult>;
using DiskResults = Ardel::DataArray<Kor::Pexa::Host::DiskResultEx>;

/// A request to mount the disk groups that are unmounted.
struct ClaimUnmountedDGReq {
    int32_t doWait = 0;  // the caller's; not read here
    // Afterwards the groups are to be under the configured KEK; then what belonged to the old one is forgotten.
    bool encPostCheck = false;
    bool keyChanged = false;
    bool deepRekey = false;  // the data keys' generation changed too; not read here
    std::string oldKeyId;
    std::vector<std::string> oldKmsIds;
};

/// A network interface and what it carries. "Upstream" is the group of the cluster's leader, "downstream" that of all.
/// An interface for which nothing is given has these values.
struct PexaNicConfig {
    std::string kelmnicName{};
    std::string upstreamIpV4Address = "224.1.2.3";
    std::string downstreamIpV4Address = "224.2.3.4";
    std::string upstreamIpV6Address = "FF19:0:0:0:0:1:2:3";
    std::string downstreamIpV6Address = "FF19:0:0:0:0:2:3:4";
    int32_t upstreamPort = 12345;
    int32_t downstreamPort = 23451;
    bool pexaTraffic = true;
    bool witnessTraffic = false;
    bool pexaExternalTraffic = false;
};

/// Whether an interface carries this kind of traffic: "pexa", "witness" or "pexaExternal". Null for any other word.
bool PexaNicConfig::* FindTraffic(const std::string& type);

/// The cluster that this host uses as a client: its default datastore tells. Throws PexaCtlException.
std::string GetServerCluster(const KelmCtl::Pexa::PexaInfo& info);

/// One item of an operation that may be stopped.
struct OperationItem {
    std::string task{};  // as SOAP text; empty for none
    uint32_t count = 1;  // of the operation's items
    uint32_t index = 0;
    /// Called when the turn has come, right before the change, with the disk whose data is moved, by storage uuid: of a
    /// group its cache disk; empty for one that the kernel doesn't know. Throws once the operation was stopped. Returns
    /// why the disk must stay as it is; empty when nothing is against it.
    std::function<std::string(const std::string& disk)> begin{};
    /// Called when the kernel has done or refused it.
    std::function<void()> end{};
};

/// There is one in the process. Its operations may be called from any thread, without a lock that the host agent or a
/// progress report could need: most of them ask the host agent, and report to the task before they return.
///
/// Changes of the host's disks run one at a time. An operation that waits longer than 240 s for its turn fails with
/// Kor::Fault::Timedout; one on several mappings takes turns with others between them.
///
/// `task` is the reference of the task that gets the progress, as SOAP text; empty for none. `mode` is "NoAction",
/// "EnsureObjectAccessibility" or "EvacuateAllData". A lost disk is named "pexa:" + its storage uuid.
class PexaManagerImpl : public Welmo::ObjectImpl {
public:
    explicit PexaManagerImpl(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& info) : _info(info) {}

    // Disks are claimed: add_disks.cpp

    /// Takes back groups whose cache disk is given and has returned. Then forms disk groups of those of the disks that
    /// are eligible, or adds them to groups that have room. Every mapping is tried; then throws the fault of those that
    /// failed, and InsufficientDisks when no group has returned and nothing can be formed of the eligible ones.
    void AddDisks(HostDisks* disks, const std::string& task, Welmo::Ref<DiskMapResults>& results);
    /// The same with the given mappings as they are.
    void InitializeDisks(DiskMappings* mappings, const Welmo::Optional<uint8_t>& formatMode, const std::string& task,
                         Welmo::Ref<DiskMapResults>& results);
    /// Adds all eligible disks. Having none is no failure.
    void AddEligibleDisks(const std::string& task);

    // A disk group that is rebuilt is taken apart for a while. Its disks are free then, but for nobody else:
    // rebuilt_groups.cpp

    /// From now on nobody may claim these disks, until they are released as often.
    void ReserveDisks(const std::vector<std::string>& disks);
    void ReleaseDisks(const std::vector<std::string>& disks);
    bool IsReserved(const std::string& disk) const;
    /// Throws a fault that names the first of these disks that is reserved.
    void CheckNotReserved(const std::vector<std::string>& disks) const;
    /// Forms a group of these disks, the cache disk first, that were one before, reserved or not. If some are missing
    /// or in use, it is formed of the others only when they may be left out. Returns its disks: none when it isn't
    /// formed, as without the cache disk or all others.
    std::vector<std::string> FormGroupAgain(const std::vector<std::string>& disks, uint8_t formatMode,
                                            bool mayLeaveOut);

    // Disks go. What the kernel refuses, and what doesn't exist, is returned as the item's fault and isn't thrown:
    // remove_disks.cpp

    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> RemoveDisks(const std::string& disk, const std::string& mode,
                                                             const OperationItem& item);
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> RemoveDiskMapping(Kor::Pexa::Host::DiskMapping* mapping,
                                                                   const std::string& mode, const std::string& reason,
                                                                   const OperationItem& item);
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> UnmountDiskMapping(Kor::Pexa::Host::DiskMapping* mapping,
                                                                    const std::string& mode, const std::string& reason,
                                                                    const OperationItem& item);

    /// Unmounts each mapping without moving data. Every one is tried; then throws the fault of those that failed.
    void UnmountDiskMappings(DiskMappings* mappings, const std::string& task, Welmo::Ref<DiskMapResults>& results);

    // The storage pool. What the kernel refuses is returned, as above: storage_pool.cpp

    using PoolDisks = KelmCtl::Pexa::PexaInfo::PoolDisks;
    /// Disks of the pool that have returned are mounted again, with their data; then new disks join, all or none.
    /// Throws PexaCtlException. Returned disks that wait too long for their turn, and a name that the host doesn't
    /// know, keep no other disk back: afterwards throws Timedout or PexaDiskFault, or for several failures one
    /// PexaFault. Calls the function whenever disks were added, whatever becomes of the others.
    void AddStoragePoolDisks(const PoolDisks& disks, const std::string& task, const std::function<void()>& uponAdded);
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> RemoveStoragePoolDisks(const std::string& uuid,
                                                                        const std::string& mode,
                                                                        const OperationItem& item);
    /// With force no data is moved.
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> UnmountStoragePoolDisks(const std::string& uuid,
                                                                         const std::string& mode, bool force,
                                                                         const std::string& reason,
                                                                         const OperationItem& item);
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> UnmountStoragePoolDisksByName(const std::string& name,
                                                                               const std::string& mode, bool force,
                                                                               const std::string& reason,
                                                                               const OperationItem& item);

    // What there is: pexa_manager.cpp, storage_info.cpp, host_config.cpp

    /// The present state of the disks of these names, or of all when there are none. Without host disks, or when a
    /// present disk is missing among them, the host agent is asked, and they become its answer. Throws PexaCtlException
    /// and the faults of the host agent.
    void QueryDisksForPexa(const std::vector<std::string>& names, Welmo::Ref<HostDisks>& hostDisks,
                           Welmo::Ref<DiskResults>& results);
    /// The host's disk groups. Asks the host agent when no host disks are given. A group whose cache disk isn't among
    /// them is left out; other disks have a placeholder. When something could not be read, or there is no host disk at
    /// all, needCacheRefresh becomes true: the answer is incomplete, and not to be kept.
    void GetStorageInfo(HostDisks* hostDisks, Welmo::Ref<Kor::Pexa::Host::ConfigInfo::StorageInfo>& storageInfo,
                        bool& needCacheRefresh);
    /// Fills in the cluster, the network and the fault domain; creates the object when there is none. False: a part
    /// could not be read, and stays as it is.
    bool GetConfigInfoEx(Welmo::Ref<Kor::Pexa::Host::ConfigInfoEx>& configInfo);

    // The kernel network interfaces that carry the product's traffic, of the types that FindTraffic knows:
    // network_interfaces.cpp

    /// Appends those there are. With refresh the kernel looks at them anew first.
    void GetNicConfigs(std::vector<PexaNicConfig>& records, bool refresh) const;
    /// Makes the kernel's interfaces those of the list. False: they were already. Throws DuplicatePexaNetworkInterface,
    /// and SystemError for what the kernel refuses; a malformed address changes nothing.
    bool UpdateNetwork(const std::vector<std::shared_ptr<PexaNicConfig>>& configs);
    /// False: the interface carries that traffic already. These two throw PexaCtlException, also for an unknown type.
    /// Without dedicated interfaces, "pexaExternal" adds the product's own traffic.
    bool AddKelmnic(const std::string& name, const std::string& trafficType);
    /// False: it doesn't carry it.
    bool RemoveKelmnic(const std::string& name, const std::string& trafficType);

    // Encryption. These throw PexaCtlException: encryption.cpp

    /// All of it; every field is set. With refresh the kernel looks at itself anew first.
    [[nodiscard]] EncryptionUpdateSpec GetEncryptionInfo(bool refresh) const;
    /// For disk groups. Turning encryption on, or changing keys, is complete with the claim that is returned.
    /// A failure leaves the keys that were in force, and turning off is refused while it would lose a group.
    [[nodiscard]] ClaimUnmountedDGReq UpdateEncryption(const EncryptionUpdateSpec& wanted);

    // What was left undone: pexa_manager.cpp, encryption.cpp

    /// Mounts the disk groups that are unmounted though nobody unmounted them on purpose. True: nothing is left to
    /// mount. False: try again later.
    bool ClaimUnmountedDiskgroup();
    /// Does what the request asks for besides. False: something failed, or a disk group isn't under the new key yet:
    /// try again later. Waits some seconds for other changes of the disks. Throws nothing.
    bool RunEncryptionPostCheck(const ClaimUnmountedDGReq& request);

private:
    using ItemChange = std::function<Welmo::Ref<Ardel::MethodFault>(const HostCtl::Pexa::SequentialProgressStep&)>;
    /// Changes a disk, or the group of this cache disk, when its turn has come, unless the check returns a fault. What
    /// the kernel refuses is logged, and the item's fault.
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> ChangeItem(
        const OperationItem& item, const std::string& disk, const char* failure, const ItemChange& change,
        const std::function<Welmo::Ref<Ardel::MethodFault>()>& check = {});

    struct DiskInventory {
        DiskRecordList disks;
        DiskGroupList groups;
    };

    /// The disks that the host agent reports, and all disk groups; a cache disk that it doesn't report has no name.
    DiskInventory ReadInventory(const HostDisks& hostDisks);
    /// Tries every mapping, as a step of the progress from the first one on, then throws the fault of those that
    /// failed. Of free disks it claims only these, when they are given: the others were in a group that was removed
    /// since the mappings were made.
    Welmo::Ref<DiskMapResults> InitializeDiskMappings(const DiskMappings& mappings, uint8_t formatMode,
                                                      const HostCtl::Pexa::EqualSequentialProgress& progress,
                                                      uint32_t first, const HostDisks& hostDisks,
                                                      const std::vector<std::string>* claimable = nullptr);
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> InitializeDiskMapping(
        const Kor::Pexa::Host::DiskMapping& mapping, uint8_t formatMode,
        const HostCtl::Pexa::EqualSequentialProgress& progress, uint32_t index,
        const std::vector<std::string>* claimable);
    void RestampDiskGroup(const std::string& cacheDisk, const std::vector<std::string>& capacityDisks,
                          const HostCtl::Pexa::RestampProgressInfo& progress) REQUIRES(_changeLock);

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _info;
    /// Held by whoever changes the host's disks, from the decision to its end. The host agent is never asked meanwhile.
    Welmo::System::MutexValue _changeLock;
    /// Held while encryption takes up other key servers, and by whoever forgets old ones. Comes after _changeLock.
    Welmo::System::MutexValue _keyServersLock;
    mutable Welmo::System::MutexValue _reservedLock;
    std::multiset<std::string> _reserved GUARDED_BY(_reservedLock);
};

/// Creates the process's engine over the kernel's information object; false when there is none. A second call ends the
/// process.
bool InitPexaPluginMgr(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& info);
/// Null before InitPexaPluginMgr.
const Welmo::Ref<PexaManagerImpl>& GetPexaManagerImpl();

}  // namespace Pexasvc
