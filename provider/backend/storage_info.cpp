/*
 * Builds the description of the host's disk groups that API callers get, with each cache disk
 * mapped to its capacity disks. GetStorageInfo collects the kernel's group records first, and asks
 * the host agent for its disks only if there are groups and the caller passed no list. One
 * GroupDescriber then handles all groups of the request and remembers whether anything could not
 * be read. That memory becomes needCacheRefresh, which tells the caller to try again later. If the
 * kernel or the agent reports an error that is caught here, the caller still gets a result, but
 * without any mappings.
 */
#include <algorithm>

#include "platform/kernel_control/pexa_util.h"
#include "provider/backend/backend_log.h"
#include "provider/backend/disk_names.h"
#include "provider/backend/pexa_manager.h"

namespace Pexasvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::DiskGroupRecord;
using KelmCtl::Pexa::PexaInfo;
using Kor::Host::ScsiDisk;
using Kor::Host::ScsiLun;
using Kor::Pexa::Host::ConfigInfo;
using Kor::Pexa::Host::DiskMapInfo;
using Kor::Pexa::Host::DiskMapping;
using Welmo::Ref;

namespace {

using Luns = KelmCtl::Pexa::PexaInfoDisk::Luns;

/// Describes disk groups to API callers, by combining the kernel's records of the groups with the disks that the host
/// agent reports. Leaves `hostDisks` unchanged.
class GroupDescriber {
public:
    GroupDescriber(const PexaInfo& info, const Luns& luns, const HostDisks& hostDisks)
        : _info(info), _luns(luns), _hostDisks(hostDisks) {}

    /// Returns null if the host agent doesn't report the group's cache disk, or if the group has no capacity disk.
    Ref<DiskMapInfo> Describe(const DiskGroupRecord& group) {
        const std::string& name = group.cacheDiskName;
        // A record without a name can't be looked up at the host agent, so the disk is described
        // from its UUID alone. If the UUID is empty too, the group is dropped.
        const Ref<ScsiDisk> cacheDisk = name.empty() ? DescribeLost(group.cacheDiskUuid, true) : DescribePresent(name);
        if (!cacheDisk) {
            Log().Log(Welmo::LEVEL_WARNING, "SSD disk object is not found from input disk array: %1", name);
            return nullptr;
        }
        cacheDisk->pexaDiskInfo = MakeDiskInfo(group.cacheDiskUuid, group.formatVersion);
        Ref<DiskMapping> mapping(new DiskMapping);
        mapping->ssd = cacheDisk;
        for (const DiskGroupRecord::CapacityEntry& entry : group.capacityDisks) {
            const Ref<ScsiDisk> disk = DescribeCapacityDisk(entry, name);
            // A capacity disk is skipped if neither its name nor its UUID leads to a description.
            // The group survives as long as one other capacity disk remains.
            if (!disk) continue;
            disk->pexaDiskInfo = MakeDiskInfo(entry.pexaUuid, group.formatVersion);
            mapping->GetNonSsd()->push_back(disk);
        }
        if (mapping->GetNonSsd()->empty()) {
            Log().Log(Welmo::LEVEL_WARNING, "Error marshaling disk maping for SSD: %1",
                      GetCanonicalName(cacheDisk.Get()));
            return nullptr;
        }
        Ref<DiskMapInfo> info(new DiskMapInfo);
        info->mapping = mapping;
        // Without a name the kernel can't be asked, so the group counts as mounted and the lost
        // cache disk keeps the state that MakeAbsentScsiDisk gave it.
        info->isMounted = name.empty() || IsMounted(name);
        if (!info->isMounted) SetOperationalState(*cacheDisk, ScsiLun::STATE_OFF);
        return info;
    }

    /// Returns true if something could not be read, or if the host agent reported no disks at all.
    bool IsIncomplete() const { return _isIncomplete; }

private:
    Ref<ScsiDisk> DescribePresent(const std::string& name) {
        if (const ScsiDisk* disk = FindScsiDiskByName(name, _hostDisks)) return TrimScsiDiskCopy(*disk);
        // One missing disk doesn't make the result incomplete, but an empty list does. If the
        // agent reports five disks and h1 isn't among them, the flag stays as it was; if it
        // reports none, a refresh is needed.
        if (_hostDisks.empty()) _isIncomplete = true;
        return nullptr;
    }

    static Ref<ScsiDisk> DescribeLost(const std::string& uuid, bool isSsd) {
        return uuid.empty() ? nullptr : MakeAbsentScsiDisk(uuid, isSsd);
    }

    // Falls back to the UUID if the record has no name, and also if the agent doesn't know the
    // name. A cache disk gets no such second chance: if it has a name that the agent doesn't know,
    // Describe gives up the group.
    Ref<ScsiDisk> DescribeCapacityDisk(const DiskGroupRecord::CapacityEntry& entry, const std::string& cacheDisk) {
        Ref<ScsiDisk> disk = entry.name.empty() ? nullptr : DescribePresent(entry.name);
        if (!disk) return DescribeLost(entry.pexaUuid, false);
        if (IsMounted(entry.name, cacheDisk)) {
            // The kernel has the disk mounted, so an "off" from the agent is replaced. Other
            // states in the list stay, so that a reported problem isn't hidden.
            std::ranges::replace(*disk->GetOperationalState(), ScsiLun::STATE_OFF, ScsiLun::STATE_OK);
        } else {
            SetOperationalState(*disk, ScsiLun::STATE_OFF);
        }
        return disk;
    }

    /// Returns true if the disk is mounted, or if the kernel can't read its state.
    bool IsMounted(const std::string& name, const std::string& cacheDisk = "") {
        try {
            return _info.GetInfoDisk().IsPexaDiskMounted(_luns, name, cacheDisk);
        } catch (const PexaCtlException& e) {
            Log().Log(Welmo::LEVEL_WARNING, "Error when querying disks for PEXA: %1", e);
            _isIncomplete = true;
            // A failed query must not make a working disk look switched off, so it counts as
            // mounted and the flag asks for a refresh instead.
            return true;
        }
    }

    // The describer only borrows these three objects, so it must not outlive them.
    const PexaInfo& _info;
    const Luns& _luns;
    const HostDisks& _hostDisks;
    // Once set, it stays set for all later groups of the same request.
    bool _isIncomplete = false;
};

}  // namespace

void PexaManagerImpl::GetStorageInfo(HostDisks* hostDisks, Ref<ConfigInfo::StorageInfo>& storageInfo,
                                     bool& needCacheRefresh) {
    Luns luns;
    DiskGroupList groups;
    Ref<HostDisks> disks(hostDisks);
    needCacheRefresh = false;
    try {
        luns = KelmCtl::Pexa::PexaUtil::GetPexaDisks(1, false);
        // A host without PEXA disks needs no refresh of _info. The groups stay empty, and so does
        // the result.
        if (!luns.empty()) {
            _info->Refresh();
            _info->GetInfoDisk().ListDiskMappings(luns, groups, false);
        }
        if (!groups.empty() && !disks) {
            Log().Log(Welmo::LEVEL_WARNING, "Get disks from Quayd. Note it should not be called with lock held");
            disks = Util::GetDisksFromQuayd();
        }
    } catch (const PexaCtlException& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Error retrieving storage info: %1", e);
        groups.clear();
        needCacheRefresh = true;
    } catch (const Ardel::MethodFault::Exception& e) {
        Log().Log(Welmo::LEVEL_ERROR, "GetDisksFromQuayd error %1", e.GetFault());
        // The groups may already be listed when the agent fails, while `disks` is still null.
        // Clearing them keeps the code below from dereferencing it.
        groups.clear();
        needCacheRefresh = true;
    }

    Ref<ConfigInfo::StorageInfo> info(new ConfigInfo::StorageInfo);
    info->autoClaim = false;
    Ardel::DataArray<DiskMapping>& mappings = *info->GetDiskMapping();
    Ardel::DataArray<DiskMapInfo>& mapInfos = *info->GetDiskMapInfo();
    if (!groups.empty()) {
        GroupDescriber describer(*_info, luns, *disks);
        for (const DiskGroupRecord& group : groups) {
            const Ref<DiskMapInfo> mapInfo = describer.Describe(group);
            if (!mapInfo) continue;
            // Both arrays refer to the same DiskMapping object, and their entries have the same
            // order.
            mappings.push_back(mapInfo->mapping);
            mapInfos.push_back(mapInfo);
        }
        // This overwrites nothing: both handlers above clear the groups, so the flag is still
        // false here.
        needCacheRefresh = describer.IsIncomplete();
    }
    // The groups must be checked before `disks`, which can be null if there are no groups.
    if (needCacheRefresh && !groups.empty() && disks->empty()) {
        Log().Log(Welmo::LEVEL_WARNING,
                  "GetStorageInfo: Number of disk mappings on host %1 but number of disks retrieved from the quayd is "
                  "0. Rescheduling PEXA cache refresh.",
                  groups.size());
    } else if (needCacheRefresh) {
        Log().Log(Welmo::LEVEL_WARNING, "The storage information is incomplete. Rescheduling PEXA cache refresh.");
    }
    storageInfo = info;
}

}  // namespace Pexasvc
