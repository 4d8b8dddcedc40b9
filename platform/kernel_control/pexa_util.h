#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/kernel_control/records.h"

namespace KelmCtl::Pexa {

/// What the kernel answers without its information object. Other headers add to it, by subject. All operations throw
/// PexaCtlException, except those that only look at their arguments.
namespace PexaUtil {

/// The library's own lines go to this function from now on, up to the given level. False: refused.
bool InitLibLogger(void (*log)(int level, const char* text), int level);
bool IsDiskTypeMultiTierVDisk(HostCtl::Pexa::DiskType type);

/// The present disks that the product uses. Type 1 stands for disk groups; the flag has no effect.
std::vector<std::shared_ptr<HostCtl::Pexa::PexaDiskLun>> GetPexaDisks(int type, bool flag);

/// The record of a present disk.
HostCtl::Pexa::PexaDiskRecord GetPexaDisk(const std::string& name);
/// What its group's format mode 1 has switched on.
bool IsLwbEnabledForDisk(const HostCtl::Pexa::PexaDiskRecord& record);
/// The disk's canonical name, or "pexa:" + uuid for a lost one; empty for a storage uuid that no disk has.
void FetchPexa2DiskIdentifierFromUuid(const std::string& uuid, std::string& identifier, bool flag);
HostCtl::Pexa::DiskType StringToStoragePoolDiskType(const std::string& text);
void StoragePoolDiskTypeToString(HostCtl::Pexa::DiskType type, std::string& text);

std::string GetNodeUuid();
/// 0 data node, 1 witness, 2 metadata node.
uint32_t GetNodeType();
/// 0 none, 1 disk groups, 2 Krenn.
uint8_t GetPexaPersonality();
uint32_t GetPexaMaxClusterSize();

/// How long the kernel waits for devices that this process opens.
void SetOpenDeviceTimeout(int processId, int milliseconds);
void ResetMatchInUseDiskOption();
void OnPexaSystemRefresh();

/// Asks the management daemon to stop, and returns at once.
void StopPexaMgmtDaemon();

}  // namespace PexaUtil

}  // namespace KelmCtl::Pexa
