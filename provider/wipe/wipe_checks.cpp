#include "provider/wipe/wipe_checks.h"

#include <algorithm>

#include "provider/backend/disk_faults.h"
#include "provider/wipe/wipe_records.h"

namespace Hostsvc {

using namespace HostCtl::Storage::Lun;
using HostCtl::Pexa::PexaDiskRecord;

void ThrowWipeDiskFault(const Welmo::Service::Logger& logger, const std::string& disk, const std::string& key) {
    const std::string wholeKey = kWipeKeyPrefix + key;
    logger.Log(Welmo::LEVEL_ERROR, "%1 diskName %2 key %3", "ThrowWipeDiskFault", disk, wholeKey);
    Pexasvc::MakePexaMessageFault(wholeKey, {{"disk", disk}})->Raise();
}

bool IsErased(const std::string& disk) {
    LunSanitizeProgress progress;
    return KelmCtl::Storage::DiskLunApi::GetSanitizeProgress(disk, progress) == SANITIZE_SUCCESS;
}

WipeChecks::WipeChecks(const KelmCtl::Pexa::PexaInfo& kernel, const std::vector<std::string>& disks) : _kernel(kernel) {
    if (!disks.empty()) kernel.GetInfoDisk().QueryDisks(disks, _records, false);
}

const WipeChecks::Rule* WipeChecks::FindObstacle(const std::string& disk, Purpose purpose) {
    using Record = const PexaDiskRecord*;
    using Disk = const std::string&;
    static constexpr Rule kNotFound{"precheck.notFound", ShownState::Fault,
                                    [](WipeChecks&, Disk, Record r) { return r == nullptr; }};
    static constexpr Rule kInUse{"precheck.inUseByPexa", ShownState::None,
                                 [](WipeChecks&, Disk, Record r) { return r->state == PexaDiskRecord::IN_USE; }};
    static constexpr Rule kInPool{"precheck.inUseByStoragePool", ShownState::None,
                                  [](WipeChecks&, Disk, Record r) { return r->state2 == PexaDiskRecord::IN_USE; }};
    static constexpr Rule kInPoolOfKrennHost{
        "precheck.inUseByStoragePool", ShownState::None, [](WipeChecks& c, Disk, Record r) {
            return c._kernel.GetInfoCluster().IsPexaKrennEnabled(true) && r->state2 == PexaDiskRecord::IN_USE;
        }};
    static constexpr Rule kSupportUnknown{
        "precheck.internalError", ShownState::Fault, [](WipeChecks& c, Disk disk, Record) {
            return KelmCtl::Storage::DiskLunApi::GetSanitizeSupport(disk, c._support) != SANITIZE_SUCCESS;
        }};
    static constexpr Rule kNoSupport{"precheck.notSupportSanitize", ShownState::None,
                                     [](WipeChecks& c, Disk, Record) { return c._support == NOT_SUPPORTED; }};
    static constexpr Rule kWiping{"precheck.wiping", ShownState::Recorded, [](WipeChecks&, Disk disk, Record) {
                                      const auto info = WipeDiskInfoCache::GetInstance().Find(disk);
                                      return info && info->state == HostCtl::Pexa::WipeDiskState::Wiping;
                                  }};
    static constexpr Rule kIneligible{
        "precheck.ineligibleForPexa", ShownState::Recorded, [](WipeChecks&, Disk, Record r) {
            return r->state == PexaDiskRecord::INELIGIBLE && r->state2 == PexaDiskRecord::INELIGIBLE;
        }};
    static constexpr Rule kIneligibleForPool{
        "precheck.ineligibleForStoragePool", ShownState::None,
        [](WipeChecks&, Disk, Record r) { return r->state2 == PexaDiskRecord::INELIGIBLE; }};

    static const std::vector<Rule> kRules[] = {
        {kNotFound, kInUse, kInPoolOfKrennHost, kSupportUnknown, kNoSupport, kWiping, kIneligible},
        {kNotFound, kInUse, kInPool, kIneligibleForPool, kWiping, kSupportUnknown},
        {kNotFound, kInUse, kInPool, kSupportUnknown, kNoSupport, kWiping, kIneligible},
    };
    const auto record = std::ranges::find(_records, disk, &PexaDiskRecord::name);
    for (const Rule& rule : kRules[static_cast<int>(purpose)]) {
        if (rule.isBroken(*this, disk, record != _records.end() ? &*record : nullptr)) return &rule;
    }
    return nullptr;
}

}  // namespace Hostsvc
