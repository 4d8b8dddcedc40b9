// The storage kernel's information object: the way to everything that the kernel knows and does on this host.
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

/// May be used by several threads at once. Failures and modes are those of PexaInfoDisk.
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

    /// Reads the kernel's state anew.
    void Refresh() const;

    /// Formats the disks: a new group, or more capacity disks for the mounted group of this cache disk.
    void FormatDiskGroup(const std::string& cacheDisk, const std::vector<std::string>& capacityDisks,
                         const HostCtl::Pexa::SequentialProgressStep& step, uint8_t formatMode) const;
    /// The group stays unmounted until it is taken back. The flag has no effect.
    void UnmountDiskGroup(const std::string& cacheDisk, const std::string& mode,
                          const HostCtl::Pexa::SequentialProgressStep& step, const std::string& reason,
                          bool flag) const;
    /// The same at once, without moving data.
    void UnmountDiskGroupByCacheName(const std::string& cacheDisk, bool flag) const;
    /// The newest format version for the group's disks.
    void UpgradeDiskMappingFormat(const std::string& cacheDisk) const;
    /// Removes a lost capacity disk, or the whole group when the uuid is its cache disk's.
    void RemoveByUuid(const std::string& uuid, const HostCtl::Pexa::SequentialProgressStep& step,
                      const std::string& mode, const std::string& reason) const;
    // The storage pool. Flags without a name have no effect.

    using PoolDisks = std::vector<std::pair<std::string, HostCtl::Pexa::DiskType>>;
    /// Claims free disks, all or none. Where new disks are to be erased first, it asks for that with the function of
    /// SetWipeStoragePoolDisksCallback, on this thread, and then claims none unless all were.
    void AddStoragePoolDisks(const PoolDisks& disks, const HostCtl::Pexa::SequentialProgressStep& step) const;
    /// These two mount disks of the pool that have returned, with their data.
    void AddLostStoragePoolDisks(const std::vector<std::string>& uuids,
                                 const HostCtl::Pexa::SequentialProgressStep& step, bool flag, bool flag2) const;
    void ReaddStoragePoolDisks(const PoolDisks& disks, const HostCtl::Pexa::SequentialProgressStep& step, bool flag,
                               bool flag2) const;
    /// Also a lost one.
    void RemoveStoragePoolDisk(const std::string& uuid, const std::string& mode,
                               const HostCtl::Pexa::SequentialProgressStep& step, bool flag) const;
    /// The disk stays unmounted until it is added again. With force no data is moved.
    void UnmountStoragePoolDisk(const std::string& uuid, const std::string& mode,
                                const HostCtl::Pexa::SequentialProgressStep& step, bool flag, bool force,
                                const std::string& reason) const;
    void UnmountStoragePoolDiskByName(const std::string& name, const std::string& mode,
                                      const HostCtl::Pexa::SequentialProgressStep& step, bool flag, bool force,
                                      const std::string& reason) const;
    /// The next claim takes them back.
    void UnmountUnencryptedSpDisks() const;

    /// Disks are unmounted that were not unmounted on purpose.
    bool IsAutoMountRequired() const;

    /// Of the objects that this host owns; none outside a cluster.
    void GetObjectUuids(std::vector<std::string>& uuids) const;
    /// Of one object, whoever owns it.
    void GetObjectStats(const std::string& uuid, HostCtl::Pexa::PexaIoCounters& counters) const;
    /// Of this host as a client of its cluster.
    void GetClientRoleStats(HostCtl::Pexa::PexaIoCounters& counters) const;

    // Membership. Each change of the daemon's own services calls serviceControlCallback, which is not waited for.

    /// This host becomes the cluster's last node; an unknown cluster is made, and the first one starts the services.
    /// The personality counts for a host without one: 1 disk groups, 2 Krenn. The flags have no effect.
    void JoinCluster(const PEXAUUID& cluster, bool flag, uint32_t nodeType, const std::string& preferredFaultDomain,
                     uint32_t personality, bool flag2, bool flag3, bool flag4) const;
    /// After the last one the services are stopped.
    void LeaveCluster(const PEXAUUID& cluster, bool flag) const;
    /// The first cluster.
    void LeaveCluster(bool flag) const;
    void ControlServices(HostCtl::Pexa::ServiceControlAction action) const;
    /// The host only uses the cluster, in "Mode_Compute".
    void JoinAsComputeClient(const std::string& cluster, bool flag) const;
    void ClearComputeMode() const;
    /// 0 data node, 1 witness, 2 metadata node.
    uint32_t GetNodeType() const;

    /// Of this cluster, or of all for an empty one.
    void ListUnicastAgents(std::vector<HostCtl::Pexa::UnicastAgentRecord>& agents, bool flag,
                           const std::string& cluster) const;
    void RemoveUnicastAgent(const std::string& node, const HostCtl::Pexa::PexaIpAddress& address, uint32_t port,
                            uint32_t type, bool flag, const std::string& cluster, bool flag2) const;

    // What is kept as it was set.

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

/// The way to the kernel for whoever has no information object.
Welmo::Ref<KelmCtl::Pexa::PexaInfo> GetPexaPlugin();

}  // namespace HostCtl::PexaPluginFactory
