/*
 * Defines the static hooks of the info classes, which are shared by all their objects.
 */
#include "platform/kernel_control/hooks.h"

#include "platform/kernel_control/info_disk.h"

HostCtl::Pexa::Hook<void(const std::string&, uint64_t, int)> HostCtl::Pexa::PexaInfo::taskProgFun;
HostCtl::Pexa::Hook<void(HostCtl::Pexa::ServiceControlAction)> HostCtl::Pexa::PexaInfo::serviceControlCallback;
HostCtl::Pexa::Hook<std::string()> HostCtl::Pexa::PexaInfo::getOpIdCallback;
HostCtl::Pexa::Hook<void()> KelmCtl::Pexa::PexaInfoBase::syncConfigurationCallback;
HostCtl::Pexa::Hook<void(const std::string&, int, int, int)> KelmCtl::Pexa::PexaInfoDisk::diskOpProgFun;
// Assigned by SetDiskOpEnqueuer and read by RunDiskJobs, which runs the jobs on the calling thread
// while this hook is empty.
HostCtl::Pexa::Hook<void(std::function<void()>)> KelmCtl::Pexa::PexaInfoDisk::_diskOpEnqueuer;
HostCtl::Pexa::Hook<void(const KelmCtl::Pexa::PexaInfoDisk::Luns&, HostCtl::Pexa::TaskProgressCbData)>
    KelmCtl::Pexa::PexaInfoDisk::_wipeStoragePoolDisks;
