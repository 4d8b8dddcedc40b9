// Failures of the storage kernel.
#pragma once

#include <string>
#include <utility>

#include "platform/runtime/exception.h"

namespace HostCtl::Lib::Pexa {

/// A call to the storage kernel failed.
class PexaCtlException : public HostCtlException {
public:
    using HostCtlException::HostCtlException;
    PexaCtlException* Clone() const override { return new PexaCtlException(*this); }
    [[noreturn]] void Throw() const override { throw PexaCtlException(*this); }
};

/// It failed because of one disk.
class PexaStorageException : public PexaCtlException {
public:
    PexaStorageException(const std::string& message, std::string diskName)
        : PexaCtlException(message), _diskName(std::move(diskName)) {}
    const std::string& GetDiskName() const { return _diskName; }
    PexaStorageException* Clone() const override { return new PexaStorageException(*this); }
    [[noreturn]] void Throw() const override { throw PexaStorageException(*this); }

private:
    std::string _diskName;
};

#define PEXA_STORAGE_EXCEPTION(Class)                                    \
    class Class : public PexaStorageException {                          \
    public:                                                              \
        using PexaStorageException::PexaStorageException;                \
        Class* Clone() const override { return new Class(*this); }       \
        [[noreturn]] void Throw() const override { throw Class(*this); } \
    }
PEXA_STORAGE_EXCEPTION(PexaExceptionHasPartition);
PEXA_STORAGE_EXCEPTION(PexaExceptionLastRemainingHDD);
PEXA_STORAGE_EXCEPTION(PexaExceptionRescanError);
PEXA_STORAGE_EXCEPTION(PexaExceptionRemoveMappingAutoModeEnabled);
PEXA_STORAGE_EXCEPTION(PexaExceptionRemoveDiskAutoModeEnabled);
PEXA_STORAGE_EXCEPTION(PexaExceptionIncompatibleDiskMapping);
#undef PEXA_STORAGE_EXCEPTION

}  // namespace HostCtl::Lib::Pexa
