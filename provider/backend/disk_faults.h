// Faults of disk operations: what the kernel refused, why a disk can't be used, and several failures in one.
#pragma once

#include <initializer_list>
#include <string>
#include <utility>

#include "platform/base_types/faults.h"
#include "platform/kernel_control/exceptions.h"

namespace Pexasvc {

/// What the kernel refused, as callers of the API see it. When it failed because of a disk, the fault has a message
/// that names the disk and the reason.
Welmo::Ref<Ardel::MethodFault> MapPexaCtlExceptionToFault(const HostCtl::Lib::Pexa::PexaCtlException& exception);

/// Adds one item's fault to those of the items before it. The first stays itself; from the second on there is a
/// PexaFault with the messages of all, in order. A fault without messages gets one there: its type as key, the disk and
/// the reason as arguments. Null adds nothing.
void AccumulateDiskOpFault(Ardel::MethodFault* fault, Welmo::Ref<Ardel::MethodFault>& collected);

/// A fault that names its disk.
template <class Fault>
Welmo::Ref<Ardel::MethodFault> MakeDiskFault(const std::string& disk) {
    Welmo::Ref<Fault> fault(new Fault);
    fault->device = disk;
    return fault;
}

/// Why nothing was done to this disk, in words.
Welmo::Ref<Ardel::MethodFault> MakeDiskReasonFault(const std::string& disk, const std::string& reason);
/// For a disk that this host hasn't.
Welmo::Ref<Ardel::MethodFault> MakeUnknownDiskFault(const std::string& disk);
/// InvalidArgument for a "pexa:" name without a storage uuid behind it, null for any other.
[[nodiscard]] Welmo::Ref<Ardel::MethodFault> CheckDiskName(const std::string& name);
/// InvalidArgument for a disk mapping that no disk group has. Takes the mapping in words.
Welmo::Ref<Ardel::MethodFault> MakeDiskMappingNotFound(const std::string& mapping);
/// Logs it and throws DuplicateDisks.
[[noreturn]] void ThrowDuplicateDisk(const std::string& disk);

using MessageArguments = std::initializer_list<std::pair<const char*, std::string>>;

/// Arguments without a value are left out, here and below.
Welmo::Ref<Ardel::LocalizableMessage> MakePexaMessage(const std::string& key, const MessageArguments& arguments = {});
/// A PexaFault with one message of this key.
Welmo::Ref<Ardel::MethodFault> MakePexaMessageFault(const std::string& key, const MessageArguments& arguments = {});

/// Why a disk can't be used, as the kernel's record gives it. Null when there is nothing to say.
Welmo::Ref<Ardel::MethodFault> DiskReasonToFault(const std::string& disk, int reason);

}  // namespace Pexasvc
