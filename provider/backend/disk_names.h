// The names of disks in API calls. A disk that the host has lost has no canonical name, so its name is "pexa:" followed
// by its storage uuid.
#pragma once

#include <string>

#include "platform/base_types/disks.h"

namespace Pexasvc {

/// Returns true if the name begins with "pexa:", which means that the host has lost the disk.
bool HasPexaDiskPrefix(const std::string& name);
std::string MakePexaDiskName(const std::string& storageUuid);
/// Returns the storage uuid from the name of a lost disk: the 36 characters after "pexa:". Returns an empty string if
/// the name has another form.
std::string ExtractPexaDiskUuid(const std::string& name);

/// Returns an empty string if `disk` is null or has no canonical name.
std::string GetCanonicalName(const Kor::Host::ScsiDisk* disk);
/// Returns the disk with this canonical name, or null if there is none.
Kor::Host::ScsiDisk* FindScsiDiskByName(const std::string& name,
                                        const Ardel::DataArray<Kor::Host::ScsiDisk>& hostDisks);

}  // namespace Pexasvc
