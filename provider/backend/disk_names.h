// How callers name a disk: by its canonical name, or, when the host has lost it, by "pexa:" and its storage uuid.
#pragma once

#include <string>

#include "platform/base_types/disks.h"

namespace Pexasvc {

/// Whether the name begins with "pexa:".
bool HasPexaDiskPrefix(const std::string& name);
std::string MakePexaDiskName(const std::string& storageUuid);
/// The storage uuid: the 36 characters after the prefix. Empty when the name has another form.
std::string ExtractPexaDiskUuid(const std::string& name);

/// Empty for no disk, or one without a canonical name.
std::string GetCanonicalName(const Kor::Host::ScsiDisk* disk);
/// Null when there is none.
Kor::Host::ScsiDisk* FindScsiDiskByName(const std::string& name,
                                        const Ardel::DataArray<Kor::Host::ScsiDisk>& hostDisks);

}  // namespace Pexasvc
