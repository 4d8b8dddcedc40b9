#include "provider/wipe/wipe_records.h"

#include "platform/runtime/clock.h"

namespace Hostsvc {

using Welmo::System::ScopedLock;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

namespace {

std::string GetNow() { return Welmo::System::GetUtcDateTime().ToString(); }

// These two functions return the completion times of wipes that haven't finished. The time also says whether the wipe
// is confirmed, because the stored record has no other field for that. Earlier releases ignore the time until the wipe
// has finished.
std::string GetConfirmedTime() { return Welmo::System::DateTime(0).ToString(); }
std::string GetUnconfirmedTime() { return Welmo::System::DateTime(1'000'000).ToString(); }

}  // namespace

WipeDiskInfoCache& WipeDiskInfoCache::GetInstance() {
    // Never destroyed, because threads may still use it while the process exits.
    static auto& instance = *new WipeDiskInfoCache;
    return instance;
}

void WipeDiskInfoCache::Restore(bool isRepeated) {
    std::map<std::string, Record> stored;
    PexaUtil::RestoreWipeDiskInfosFromSettingStore(stored);
    const ScopedLock guard(_lock);
    if (isRepeated) _records.clear();
    _records.merge(stored);
    _isRestored = true;
}

bool WipeDiskInfoCache::IsRestored() const {
    const ScopedLock guard(_lock);
    return _isRestored;
}

WipeDiskInfoCache::Record WipeDiskInfoCache::AddOrUpdateWipeDiskInfo(const std::string& disk, bool isSanitize) {
    const Record record(new Info{.diskName = disk,
                                 .startTime = GetNow(),
                                 .completionTime = isSanitize ? GetUnconfirmedTime() : GetConfirmedTime(),
                                 .isSanitize = isSanitize});
    PexaUtil::AddOrUpdateWipeDiskInfoToSettingStore(*record);
    const ScopedLock guard(_lock);
    _records[disk] = record;
    return record;
}

void WipeDiskInfoCache::Confirm(const Record& record) {
    Info confirmed = Get(record);
    if (IsConfirmed(confirmed)) return;
    confirmed.completionTime = GetConfirmedTime();
    PexaUtil::AddOrUpdateWipeDiskInfoToSettingStore(confirmed);
    const ScopedLock guard(_lock);
    *record = confirmed;
}

bool WipeDiskInfoCache::IsConfirmed(const Info& info) { return info.completionTime == GetConfirmedTime(); }

void WipeDiskInfoCache::End(const Record& record, State state) {
    Info ended = Get(record);
    ended.SetWipeStateAndTime(state, GetNow());
    const ScopedLock guard(_lock);
    *record = ended;
}

void WipeDiskInfoCache::SetProgress(const Record& record, uint8_t percentage, int64_t estimatedTime) {
    const ScopedLock guard(_lock);
    record->percentage = percentage;
    record->estimatedTime = estimatedTime;
}

WipeDiskInfoCache::Info WipeDiskInfoCache::Get(const Record& record) const {
    const ScopedLock guard(_lock);
    return *record;
}

std::optional<WipeDiskInfoCache::Info> WipeDiskInfoCache::Find(const std::string& disk) const {
    const ScopedLock guard(_lock);
    const auto found = _records.find(disk);
    return found != _records.end() ? std::optional(*found->second) : std::nullopt;
}

size_t WipeDiskInfoCache::GetCount() const {
    const ScopedLock guard(_lock);
    return _records.size();
}

std::vector<WipeDiskInfoCache::Record> WipeDiskInfoCache::ListWiping() const {
    std::vector<Record> wiping;
    const ScopedLock guard(_lock);
    for (const auto& [disk, record] : _records) {
        if (record->state == State::Wiping) wiping.push_back(record);
    }
    return wiping;
}

}  // namespace Hostsvc
