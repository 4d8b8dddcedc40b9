// The exceptions that calls to the storage kernel throw.
#pragma once

#include <string>
#include <utility>

#include "platform/runtime/exception.h"

namespace HostCtl::Lib::Pexa {

/// Thrown when a call to the storage kernel fails.
WELMO_SIMPLE_EXCEPTION(PexaCtlException, HostCtlException);

/// Thrown when a call to the storage kernel fails because of a particular disk.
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
