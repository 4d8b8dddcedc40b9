// Failures of the storage kernel.
#pragma once

#include <string>
#include <utility>

#include "platform/runtime/exception.h"

namespace HostCtl::Lib::Pexa {

/// A call to the storage kernel failed.
WELMO_SIMPLE_EXCEPTION(PexaCtlException, HostCtlException);

/// It failed because of one disk.
class PexaStorageException : public PexaCtlException {
public:
    PexaStorageException(const std::string& message, std::string diskName)
        : PexaCtlException(message), _diskName(std::move(diskName)) {}
    WELMO_EXCEPTION(PexaStorageException)

    const std::string& GetDiskName() const { return _diskName; }

private:
    std::string _diskName;
};

WELMO_SIMPLE_EXCEPTION(PexaExceptionHasPartition, PexaStorageException);
WELMO_SIMPLE_EXCEPTION(PexaExceptionLastRemainingHDD, PexaStorageException);
WELMO_SIMPLE_EXCEPTION(PexaExceptionRescanError, PexaStorageException);
WELMO_SIMPLE_EXCEPTION(PexaExceptionRemoveMappingAutoModeEnabled, PexaStorageException);
WELMO_SIMPLE_EXCEPTION(PexaExceptionRemoveDiskAutoModeEnabled, PexaStorageException);
WELMO_SIMPLE_EXCEPTION(PexaExceptionIncompatibleDiskMapping, PexaStorageException);

}  // namespace HostCtl::Lib::Pexa
