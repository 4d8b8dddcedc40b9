#include "provider/backend/disk_names.h"

namespace Pexasvc {

namespace {

constexpr std::string_view kPrefix = "pexa:";
constexpr size_t kUuidLength = 36;

}  // namespace

bool HasPexaDiskPrefix(const std::string& name) { return name.starts_with(kPrefix); }

std::string MakePexaDiskName(const std::string& storageUuid) { return std::string(kPrefix) + storageUuid; }

std::string ExtractPexaDiskUuid(const std::string& name) {
    return HasPexaDiskPrefix(name) && name.size() == kPrefix.size() + kUuidLength ? name.substr(kPrefix.size()) : "";
}

std::string GetCanonicalName(const Kor::Host::ScsiDisk* disk) {
    return disk != nullptr ? disk->canonicalName.GetValueOr("") : "";
}

Kor::Host::ScsiDisk* FindScsiDiskByName(const std::string& name,
                                        const Ardel::DataArray<Kor::Host::ScsiDisk>& hostDisks) {
    for (Kor::Host::ScsiDisk* disk : hostDisks) {
        if (disk != nullptr && disk->canonicalName.IsSet() && disk->canonicalName.GetValue() == name) return disk;
    }
    return nullptr;
}

}  // namespace Pexasvc
