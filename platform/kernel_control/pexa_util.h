#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/kernel_control/records.h"

namespace KelmCtl::Pexa {

/// Functions of the storage kernel that don't need a PexaInfo object. The functions in this file throw PexaCtlException
/// on failure, except those that only use their arguments. Other headers add more functions to this namespace.
namespace PexaUtil {

/// Sets the function that receives the library's log messages up to this level. Returns false if the library refuses
/// it.
bool InitLibLogger(void (*log)(int level, const char* text), int level);
bool IsDiskTypeMultiTierVDisk(HostCtl::Pexa::DiskType type);

/// Returns the claimed disks that are present. If `type` is 1, returns only those in disk groups. The flag has no
/// effect.
std::vector<std::shared_ptr<HostCtl::Pexa::PexaDiskLun>> GetPexaDisks(int type, bool flag);

/// Returns the record of a disk. Throws if the disk is absent or unknown.
HostCtl::Pexa::PexaDiskRecord GetPexaDisk(const std::string& name);
/// Returns true if the disk's group was formatted with format mode 1 (LWB).
bool IsLwbEnabledForDisk(const HostCtl::Pexa::PexaDiskRecord& record);
/// Finds the disk with this storage uuid. Sets `identifier` to the disk's canonical name, to "pexa:" followed by the
/// uuid if the disk is lost, or to an empty string if there is no such disk.
void FetchPexa2DiskIdentifierFromUuid(const std::string& uuid, std::string& identifier, bool flag);
HostCtl::Pexa::DiskType StringToStoragePoolDiskType(const std::string& text);
void StoragePoolDiskTypeToString(HostCtl::Pexa::DiskType type, std::string& text);

/// Returns this host's node uuid. Throws if the host isn't a client. On a node of a cluster, call QUILM_GetSelfUUID().
std::string GetNodeUuid();
/// Returns the host's role: 0 for a data node, 1 for a witness, 2 for a metadata node.
uint32_t GetNodeType();
/// Returns the host's architecture: 0 for none, 1 for disk groups, 2 for a storage pool (Krenn).
uint8_t GetPexaPersonality();
uint32_t GetPexaMaxClusterSize();

/// Sets how long the kernel waits for devices that this process opens.
void SetOpenDeviceTimeout(int processId, int milliseconds);
void ResetMatchInUseDiskOption();
void OnPexaSystemRefresh();

/// Asks the management daemon to stop, without waiting for it.
void StopPexaMgmtDaemon();

}  // namespace PexaUtil

}  // namespace KelmCtl::Pexa
