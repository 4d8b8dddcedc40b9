// The storage backend: changes this host's disks, network interfaces and encryption settings, and reads their state.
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
#include "provider/backend/old_keys.h"
#include "types/kor/pexa/host/configuration.h"

namespace Pexasvc {

struct EncryptionUpdateSpec;  // declared in encryption.h

using DiskMappings = Ardel::DataArray<Kor::Pexa::Host::DiskMapping>;
using DiskMapResults = Ardel::DataArray<Kor::Pexa::Host::DiskMapResult>;
using DiskResults = Ardel::DataArray<Kor::Pexa::Host::DiskResultEx>;

/// A request to mount the disk groups that are unmounted.
struct ClaimUnmountedDGReq {
    int32_t doWait = 0;  // seconds that the caller waits before it mounts; not used by the backend
    // If true, the caller must call RunEncryptionPostCheck() after it has mounted the disk groups. The fields below
    // describe which keys and key servers were replaced. The check uses only `keyChanged`. The other fields are logged,
    // and help to recognize repeated requests.
    bool encPostCheck = false;
    bool keyChanged = false;
    bool deepRekey = false;  // true if the data keys were replaced, too
    std::string oldKeyId;
    std::vector<std::string> oldKmsIds;
};

/// A network interface, the types of traffic that it carries, and its multicast addresses and ports. The upstream
/// addresses are those of the cluster leader's multicast group, and the downstream addresses are those of the multicast
/// group of all hosts. An interface has the default values unless its configuration sets others.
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

/// Returns the field of PexaNicConfig for this type of traffic: "pexa", "witness" or "pexaExternal". Returns null for
/// any other type.
bool PexaNicConfig::* FindTraffic(const std::string& type);

/// A disk or disk group that an operation changes. The operation can be stopped before each of its items.
struct OperationItem {
    std::string task{};  // the reference of the operation's task, as SOAP text; empty if there is no task
    uint32_t count = 1;  // the number of items in the operation
    uint32_t index = 0;
    /// Called immediately before the kernel changes the item, when no other operation is changing disks. `disk` is the
    /// storage uuid of the disk whose data will be evacuated. For a disk group, this is the cache disk. The uuid is
    /// empty if the kernel doesn't know the disk. Returns the reason if the item must not be changed, otherwise an
    /// empty string. Throws a fault if the operation was stopped.
    std::function<std::string(const std::string& disk)> begin{};
    /// Called after the kernel has changed the item, or has refused to change it.
    std::function<void()> end{};
};

/// Changes this host's disks, network interfaces and encryption settings. The process has one instance, which all
/// threads share. Most functions call the host agent, or report progress to a task before they return. So don't hold a
/// lock that these calls may need.
///
/// Only one operation at a time changes disks. However, new disks can be added to the storage pool at any time. An
/// operation that has to wait for more than 240 s fails with Kor::Fault::Timedout. If an operation changes several disk
/// groups, other operations can run in between, except during UnmountDiskMappings().
///
/// Several functions have the same parameters: `task` is the reference of the task that gets the progress, as SOAP
/// text, or empty if there is no task. `mode` says whether data is evacuated first. It is "NoAction",
/// "EnsureObjectAccessibility" or "EvacuateAllData". Disks that the host has lost are named "pexa:" followed by their
/// storage uuid.
class PexaManagerImpl : public Welmo::ObjectImpl {
public:
    explicit PexaManagerImpl(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& info) : _info(info) {}

    // The next functions add disks to disk groups. They are implemented in add_disks.cpp.

    /// Adds disks to disk groups. First mounts existing groups whose cache disk is in `disks` and was lost or unmounted
    /// before. Then uses the other eligible disks to create new groups or to extend existing ones.
    ///
    /// Throws DuplicateDisks if two successive disks are the same. Other repetitions have no effect. Continues if a
    /// group fails, and throws the faults of all such groups at the end. If there is no group to mount, and the
    /// eligible disks can't form or extend a group, throws InsufficientDisks, or a PexaFault if the host has reached
    /// its limits.
    void AddDisks(HostDisks* disks, const std::string& task, Welmo::Ref<DiskMapResults>& results);
    /// Creates, extends or mounts one disk group for each mapping, with exactly the disks of the mapping. Continues if
    /// a group fails, and throws the faults of all such groups at the end.
    void InitializeDisks(DiskMappings* mappings, const Welmo::Optional<uint8_t>& formatMode, const std::string& task,
                         Welmo::Ref<DiskMapResults>& results);
    /// Adds all eligible disks of this host to disk groups. Does nothing if there are none.
    void AddEligibleDisks(const std::string& task);

    // During the rebuild of a disk group, the group doesn't exist for some time, and its disks are unused. The next
    // functions reserve these disks, so that no other operation can use them, and create the group again. They are
    // implemented in rebuilt_groups.cpp.

    /// Prevents other operations from using these disks. A disk that was reserved several times must be released the
    /// same number of times.
    void ReserveDisks(const std::vector<std::string>& disks);
    void ReleaseDisks(const std::vector<std::string>& disks);
    bool IsReserved(const std::string& disk) const;
    /// Throws a fault if one of the disks is reserved. The fault names the first of them.
    void CheckNotReserved(const std::vector<std::string>& disks) const;
    /// Creates a deleted disk group again. `disks` are the disks that it had, starting with the cache disk. They may be
    /// reserved. If some of them are missing or in use, creates the group without them, but only if `allowMissingDisks`
    /// is true. The cache disk and at least one capacity disk are always required. Returns the disks of the new group,
    /// or an empty list if the group wasn't created. Throws a fault if the kernel refuses.
    std::vector<std::string> RecreateDiskGroup(const std::vector<std::string>& disks, uint8_t formatMode,
                                               bool allowMissingDisks);

    // The next functions remove or unmount disks. They return a fault if the kernel refuses, or if a disk or mapping
    // doesn't exist. They are implemented in remove_disks.cpp.

    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> RemoveDisks(const std::string& disk, const std::string& mode,
                                                             const OperationItem& item);
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> RemoveDiskMapping(Kor::Pexa::Host::DiskMapping* mapping,
                                                                   const std::string& mode, const std::string& reason,
                                                                   const OperationItem& item);
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> UnmountDiskMapping(Kor::Pexa::Host::DiskMapping* mapping,
                                                                    const std::string& mode, const std::string& reason,
                                                                    const OperationItem& item);

    /// Unmounts the disk group of each mapping, without evacuating its data. Continues if a group fails, and throws the
    /// faults of all such groups at the end.
    void UnmountDiskMappings(DiskMappings* mappings, const std::string& task, Welmo::Ref<DiskMapResults>& results);

    // The next functions manage the disks of the storage pool. Those that return a fault do so if the kernel refuses
    // the change. They are implemented in storage_pool.cpp.

    using PoolDisks = KelmCtl::Pexa::PexaInfo::PoolDisks;
    /// Adds disks to the storage pool. First mounts those that already belong to the pool and have returned, with their
    /// data. Then adds the new disks, either all of them or none. Calls `onDisksAdded` after each of these steps that
    /// succeeds, even if another step fails.
    ///
    /// Throws PexaCtlException if the kernel refuses a step. Two problems don't prevent the other disks from being
    /// added, and are thrown at the end: Timedout if returned disks waited too long for another change, and
    /// PexaDiskFault if the host doesn't have one of the disks. Several problems are combined into one PexaFault.
    void AddStoragePoolDisks(const PoolDisks& disks, const std::string& task,
                             const std::function<void()>& onDisksAdded);
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> RemoveStoragePoolDisks(const std::string& uuid,
                                                                        const std::string& mode,
                                                                        const OperationItem& item);
    /// If `force` is true, the disk's data isn't evacuated.
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> UnmountStoragePoolDisks(const std::string& uuid,
                                                                         const std::string& mode, bool force,
                                                                         const std::string& reason,
                                                                         const OperationItem& item);
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> UnmountStoragePoolDisksByName(const std::string& name,
                                                                               const std::string& mode, bool force,
                                                                               const std::string& reason,
                                                                               const OperationItem& item);

    // The next functions read the state of this host. They are implemented in pexa_manager.cpp, storage_info.cpp and
    // host_config.cpp.

    /// Returns the current state of the disks with these names, or of all disks if `names` is empty. `hostDisks`
    /// contains the host agent's disks, if the caller already has them. If it is null or lacks a disk that is present,
    /// calls the host agent, and sets `hostDisks` to the response. Throws PexaCtlException, and the faults of the host
    /// agent.
    void QueryDisksForPexa(const std::vector<std::string>& names, Welmo::Ref<HostDisks>& hostDisks,
                           Welmo::Ref<DiskResults>& results);
    /// Sets `storageInfo` to the host's disk groups. Calls the host agent only if `hostDisks` is null. Skips groups
    /// whose cache disk is present but not in `hostDisks`. Other missing disks are replaced by placeholders. Sets
    /// `needCacheRefresh` to true if something could not be read, or if there are no host disks at all. In that case,
    /// `storageInfo` is incomplete and must not be cached.
    void GetStorageInfo(HostDisks* hostDisks, Welmo::Ref<Kor::Pexa::Host::ConfigInfo::StorageInfo>& storageInfo,
                        bool& needCacheRefresh);
    /// Sets the cluster, the network and the fault domain in `configInfo`. Creates the object if it is null. If one of
    /// the three can't be read, leaves it unchanged, continues with the others, and returns false.
    bool GetConfigInfoEx(Welmo::Ref<Kor::Pexa::Host::ConfigInfoEx>& configInfo);

    // The next functions configure the kernel's network interfaces for storage traffic. FindTraffic() lists the types
    // of traffic. The functions are implemented in network_interfaces.cpp.

    /// Appends the kernel's configuration of all interfaces to `records`. If `refresh` is true, first makes the kernel
    /// reread its state.
    void GetNicConfigs(std::vector<PexaNicConfig>& records, bool refresh) const;
    /// Adds, changes and removes interfaces, until the kernel has exactly those in `configs`. Returns false if nothing
    /// had to be changed. Throws DuplicatePexaNetworkInterface if an interface occurs twice, and SystemError if the
    /// kernel refuses a change. If an address is malformed, throws before anything is changed.
    bool UpdateNetwork(const std::vector<std::shared_ptr<PexaNicConfig>>& configs);
    /// Adds a type of traffic to an interface. Returns false if the interface already carries it. If the host doesn't
    /// support dedicated interfaces for "pexaExternal", adds "pexa" instead. Throws PexaCtlException if the type is
    /// unknown, or if the kernel refuses.
    bool AddKelmnic(const std::string& name, const std::string& trafficType);
    /// Removes a type of traffic from an interface. Returns false if the interface doesn't carry it. Throws
    /// PexaCtlException if the type is unknown, or if the kernel refuses.
    bool RemoveKelmnic(const std::string& name, const std::string& trafficType);

    // The next functions read and change the encryption settings. They throw PexaCtlException. They are implemented in
    // encryption.cpp.

    /// Returns the current settings. All fields have a value. If `refresh` is true, first makes the kernel reread its
    /// state.
    [[nodiscard]] EncryptionUpdateSpec GetEncryptionInfo(bool refresh) const;
    /// Changes the encryption settings of a host with disk groups. If this turns encryption on or replaces keys, the
    /// caller must then mount the disk groups, and call RunEncryptionPostCheck() with the returned request. When
    /// encryption is on, `changing` and `eraseDisksBeforeUse` become false if `wanted` has no values for them.
    ///
    /// If the change fails, the previous keys are kept. Encryption can't be turned off while this would make a disk
    /// group unreadable.
    [[nodiscard]] ClaimUnmountedDGReq UpdateEncryption(const EncryptionUpdateSpec& wanted);
    /// Clears the encryption settings of a host that has left its cluster, and removes the cluster's keys from the
    /// kernel's key cache. `isKrenn` is true if the host had a storage pool.
    void ForgetEncryption(bool isKrenn);

    // The next functions finish work that may not have been possible earlier. They are implemented in pexa_manager.cpp
    // and encryption.cpp.

    /// Mounts the disk groups that are unmounted, except those that were unmounted on purpose. Returns true if nothing
    /// is left to mount. If it returns false, the caller should try again later.
    bool ClaimUnmountedDiskgroup();
    /// Finishes a change of encryption keys: encrypts the keys of all disk groups with the new key-encryption key
    /// (KEK), and then removes all replaced KEKs and their key servers. If `areGroupsMounted` is false, keeps the key
    /// servers, because unmounted disk groups may need them. Returns false if something failed, or if a disk group may
    /// still need the old KEK. In that case, the caller should try again later. Waits up to 5 s for other changes to
    /// the disks. Throws no exceptions.
    bool RunEncryptionPostCheck(const ClaimUnmountedDGReq& request, bool areGroupsMounted);
    /// Checks whether disk groups still need replaced key servers. If they may, first encrypts the keys of all disk
    /// groups with the configured KEK, as far as this is possible now. Returns a message that names the key servers
    /// that may still be needed, or an empty string if none are. Doesn't remove any keys or key servers. If the disks
    /// are being changed, waits up to 5 s. Throws PexaCtlException.
    std::string FindNeedForOldKeyServers();

private:
    using ItemChange = std::function<Welmo::Ref<Ardel::MethodFault>(const HostCtl::Pexa::SequentialProgressStep&)>;
    /// Changes a disk, or the disk group whose cache disk is `disk`. Waits until no other change is running, and then
    /// calls `check`, the item's `begin` function and `change`. Doesn't call `change` if `check` returns a fault, or if
    /// `begin` returns a reason. If the kernel throws an exception, logs it with the message `failure`, and returns it
    /// as a fault.
    [[nodiscard]] Welmo::Ref<Ardel::MethodFault> ChangeItem(
        const OperationItem& item, const std::string& disk, const char* failure, const ItemChange& change,
        const std::function<Welmo::Ref<Ardel::MethodFault>()>& check = {});

    struct DiskInventory {
        DiskRecordList disks;
        DiskGroupList groups;
    };

    /// Returns the disks that the host agent reports, and all disk groups. If the host agent doesn't report the cache
    /// disk of a group, the name of that disk is empty.
    DiskInventory ReadInventory(const HostDisks& hostDisks);
    /// Creates, extends or mounts one disk group for each mapping. Continues if a group fails, and throws the faults of
    /// all such groups at the end. `first` is the number of the first mapping's step in `progress`.
    ///
    /// If `claimable` isn't null, it lists the only unused disks that may be used. A mapping that contains other unused
    /// disks fails: they belonged to a disk group that was removed after the mappings were created.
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

    /// Encrypts the keys of the mounted disk groups with the configured KEK. `keyChanged` is true if this KEK is new.
    /// Returns true if no disk group needs a replaced KEK anymore. Throws PexaCtlException.
    bool RewrapDiskGroups(bool keyChanged) REQUIRES(_changeLock);

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _info;
    /// Held while an operation decides how to change the host's disks, and until it has changed them. Don't call the
    /// host agent while you hold this lock.
    Welmo::System::MutexValue _changeLock;
    /// Held while the key servers are replaced, and while old key servers are removed. If you need both locks, lock
    /// _changeLock first.
    Welmo::System::MutexValue _keyServersLock;
    OldKeys _oldKeys GUARDED_BY(_keyServersLock);
    uint64_t _kekChanges GUARDED_BY(_keyServersLock) = 0;  // how often this daemon has replaced the KEK
    mutable Welmo::System::MutexValue _reservedLock;
    std::multiset<std::string> _reserved GUARDED_BY(_reservedLock);
};

/// Creates the process's only PexaManagerImpl. Returns false if `info` is null. A second call terminates the process.
bool InitPexaPluginMgr(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& info);
/// Returns null if InitPexaPluginMgr() wasn't called yet.
const Welmo::Ref<PexaManagerImpl>& GetPexaManagerImpl();

}  // namespace Pexasvc
