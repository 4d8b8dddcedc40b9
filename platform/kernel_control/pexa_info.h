#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/directory/pexa_uuid.h"
#include "platform/kernel_control/data_efficiency.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/kernel_control/hooks.h"
#include "platform/kernel_control/info_cluster.h"
#include "platform/kernel_control/info_datastore.h"
#include "platform/kernel_control/info_disk.h"
#include "platform/kernel_control/info_dit.h"
#include "platform/kernel_control/info_encrypt.h"
#include "platform/kernel_control/info_network.h"
#include "platform/kernel_control/info_settings.h"
#include "platform/kernel_control/io_counters.h"
#include "platform/kernel_control/progress.h"
#include "platform/runtime/object.h"

namespace KelmCtl::Pexa {

/// The main interface to the storage kernel. It manages this host's disks and cluster membership, and gives access to
/// the interfaces for all other subjects. Threads may share an instance. Errors and the `mode` parameters are the same
/// as in PexaInfoDisk.
class PexaInfo : public PexaInfoBase, public PexaInfoSettings, public Welmo::ObjectImpl {
public:
    const PexaInfoDisk& GetInfoDisk() const { return _disk; }
    const PexaInfoCluster& GetInfoCluster() const { return _cluster; }
    const PexaInfoEncrypt& GetInfoEncrypt() const { return _encrypt; }
    const PexaInfoNetwork& GetInfoNetwork() const { return _network; }
    const PexaInfoFaultDomain& GetInfoFaultDomain() const { return _faultDomain; }
    const PexaInfoDatastore& GetInfoDatastore() const { return _datastore; }
    const PexaInfoDit& GetInfoDit() const { return _dit; }
    const PexaInfoDataEfficiency& GetInfoDataEfficiency() const { return _dataEfficiency; }
    const PexaInfoSettingStore& GetInfoSettingStore() const { return _settingStore; }

    /// Makes the kernel reload its state.
    void Refresh() const;

    /// Formats the capacity disks and adds them to the mounted disk group of this cache disk. Creates the group if it
    /// doesn't exist.
    void FormatDiskGroup(const std::string& cacheDisk, const std::vector<std::string>& capacityDisks,
                         const HostCtl::Pexa::SequentialProgressStep& step, uint8_t formatMode) const;
    /// Unmounts a disk group. It stays unmounted until one of PexaInfoDisk's restamp functions mounts it again. The
    /// flag has no effect.
    void UnmountDiskGroup(const std::string& cacheDisk, const std::string& mode,
                          const HostCtl::Pexa::SequentialProgressStep& step, const std::string& reason,
                          bool flag) const;
    /// Unmounts a disk group immediately, without evacuating its data. The flag has no effect.
    void UnmountDiskGroupByCacheName(const std::string& cacheDisk, bool flag) const;
    /// Converts the group's disks to the newest format version.
    void UpgradeDiskMappingFormat(const std::string& cacheDisk) const;
    /// Removes the lost capacity disk with this storage uuid from its group. If the uuid is that of a cache disk,
    /// removes the whole group.
    void RemoveByUuid(const std::string& uuid, const HostCtl::Pexa::SequentialProgressStep& step,
                      const std::string& mode, const std::string& reason) const;

    // The next functions manage the disks of the storage pool. The parameters `flag` and `flag2` have no effect.

    using PoolDisks = std::vector<std::pair<std::string, HostCtl::Pexa::DiskType>>;
    /// Adds unused disks to the storage pool, either all or none. If the host must erase disks before using them, first
    /// calls the function that was set by SetWipeStoragePoolDisksCallback(), on this thread. Adds no disk if one of
    /// them could not be erased.
    void AddStoragePoolDisks(const PoolDisks& disks, const HostCtl::Pexa::SequentialProgressStep& step) const;
    /// These two functions remount disks of the storage pool that were lost or unmounted. The disks keep their data.
    void AddLostStoragePoolDisks(const std::vector<std::string>& uuids,
                                 const HostCtl::Pexa::SequentialProgressStep& step, bool flag, bool flag2) const;
    void ReaddStoragePoolDisks(const PoolDisks& disks, const HostCtl::Pexa::SequentialProgressStep& step, bool flag,
                               bool flag2) const;
    /// Removes a disk from the storage pool, even if the disk is lost.
    void RemoveStoragePoolDisk(const std::string& uuid, const std::string& mode,
                               const HostCtl::Pexa::SequentialProgressStep& step, bool flag) const;
    /// Unmounts a disk of the pool until it is added again. If `force` is true, the disk's data isn't evacuated.
    void UnmountStoragePoolDisk(const std::string& uuid, const std::string& mode,
                                const HostCtl::Pexa::SequentialProgressStep& step, bool flag, bool force,
                                const std::string& reason) const;
    void UnmountStoragePoolDiskByName(const std::string& name, const std::string& mode,
                                      const HostCtl::Pexa::SequentialProgressStep& step, bool flag, bool force,
                                      const std::string& reason) const;
    /// Unmounts the disks of the pool that aren't encrypted. The next call of ClaimUnmountedSpDisk() mounts them again.
    void UnmountUnencryptedSpDisks() const;

    /// Returns true if a disk of a disk group is present but not mounted, and wasn't unmounted on purpose. Ignores the
    /// disks of the storage pool.
    bool IsAutoMountRequired() const;

    /// Returns the uuids of the objects that this host owns. The list is empty if the host is in no cluster.
    void GetObjectUuids(std::vector<std::string>& uuids) const;
    /// Reads the I/O counters of an object, no matter which host owns it.
    void GetObjectStats(const std::string& uuid, HostCtl::Pexa::PexaIoCounters& counters) const;
    /// Reads the I/O counters of this host as a client of its cluster.
    void GetClientRoleStats(HostCtl::Pexa::PexaIoCounters& counters) const;

    // The next functions manage the cluster membership. If JoinCluster() or LeaveCluster() starts or stops the
    // management daemon's services, the kernel calls serviceControlCallback on another thread. The function doesn't
    // wait for this call.

    /// Adds this host to the cluster as its last node. Creates the cluster if it doesn't exist. Starts the services if
    /// the host was in no cluster. The personality is used only if the host doesn't have one yet: 1 for disk groups, 2
    /// for a storage pool (Krenn). The flags have no effect.
    void JoinCluster(const PEXAUUID& cluster, bool flag, uint32_t nodeType, const std::string& preferredFaultDomain,
                     uint32_t personality, bool flag2, bool flag3, bool flag4) const;
    /// Removes this host from the cluster. If it was the host's only cluster, stops the services.
    void LeaveCluster(const PEXAUUID& cluster, bool flag) const;
    /// Removes this host from its first cluster.
    void LeaveCluster(bool flag) const;
    /// Starts or stops the services: calls serviceControlCallback, and waits until it returns.
    void ControlServices(HostCtl::Pexa::ServiceControlAction action) const;
    /// Makes this host a client of the cluster: it uses the cluster's storage, but isn't one of its nodes. Sets the
    /// host's mode to "Mode_Compute".
    void JoinAsComputeClient(const std::string& cluster, bool flag) const;
    void ClearComputeMode() const;
    /// Returns the host's role: 0 for a data node, 1 for a witness, 2 for a metadata node.
    uint32_t GetNodeType() const;

    /// Returns the hosts of other clusters that this host communicates with (unicast agents). If `cluster` isn't empty,
    /// returns only the hosts of that cluster.
    void ListUnicastAgents(std::vector<HostCtl::Pexa::UnicastAgentRecord>& agents, bool flag,
                           const std::string& cluster) const;
    void RemoveUnicastAgent(const std::string& node, const HostCtl::Pexa::PexaIpAddress& address, uint32_t port,
                            uint32_t type, bool flag, const std::string& cluster, bool flag2) const;

    // The next functions read and change settings that the kernel only stores.

    bool IsStretchedClient() const;
    void SetStretchedClient(bool isClient) const;
    bool GetTivfs() const;
    void SetTivfs(bool isEnabled) const;
    void SetConfigGeneration(const HostCtl::Pexa::PexaConfigGeneration& generation, bool flag) const;
    void RefreshKelmnic(const std::string& name) const;

private:
    PexaInfoDisk _disk;
    PexaInfoCluster _cluster;
    PexaInfoEncrypt _encrypt;
    PexaInfoNetwork _network;
    PexaInfoFaultDomain _faultDomain;
    PexaInfoDatastore _datastore;
    PexaInfoDit _dit;
    PexaInfoDataEfficiency _dataEfficiency;
    PexaInfoSettingStore _settingStore;
};

class PexaPluginImpl {
public:
    Welmo::Ref<PexaInfo> GetPexaInfo() const;
};

}  // namespace KelmCtl::Pexa

namespace HostCtl::PexaPluginFactory {

/// Returns a new PexaInfo, for callers that don't have one.
Welmo::Ref<KelmCtl::Pexa::PexaInfo> GetPexaPlugin();

}  // namespace HostCtl::PexaPluginFactory
