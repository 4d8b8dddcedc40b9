// Creates the faults that API callers get when operations on disks fail.
#pragma once

#include <initializer_list>
#include <string>
#include <utility>

#include "platform/base_types/faults.h"
#include "platform/kernel_control/exceptions.h"

namespace Pexasvc {

/// Converts an exception of the storage kernel to the fault that API callers get. If the exception is about a disk, the
/// fault has a message with the disk's name and the reason.
Welmo::Ref<Ardel::MethodFault> MapPexaCtlExceptionToFault(const HostCtl::Lib::Pexa::PexaCtlException& exception);

/// Adds the fault of one item to `collected`, which contains the faults of all items so far. Does nothing if `fault` is
/// null. The first fault is stored unchanged. If there are several faults, `collected` becomes a PexaFault with the
/// messages of all of them, in their order. For a fault without messages, creates a message from its type, its disk and
/// its reason.
void AccumulateDiskOpFault(Ardel::MethodFault* fault, Welmo::Ref<Ardel::MethodFault>& collected);

/// Creates a fault of this type for the disk with this name.
template <class Fault>
Welmo::Ref<Ardel::MethodFault> MakeDiskFault(const std::string& disk) {
    Welmo::Ref<Fault> fault(new Fault);
    fault->device = disk;
    return fault;
}

/// Creates a PexaDiskFault for a disk that an operation left unchanged. `reason` is a sentence that explains why.
Welmo::Ref<Ardel::MethodFault> MakeDiskReasonFault(const std::string& disk, const std::string& reason);
/// Creates the fault for a disk that doesn't exist on this host.
Welmo::Ref<Ardel::MethodFault> MakeUnknownDiskFault(const std::string& disk);
/// Returns an InvalidArgument fault if the name begins with "pexa:", but no storage uuid follows. Otherwise returns
/// null.
[[nodiscard]] Welmo::Ref<Ardel::MethodFault> CheckDiskName(const std::string& name);
/// Creates the InvalidArgument fault for a disk mapping that doesn't match any disk group. `mapping` is the text that
/// DescribeDiskMapping() returns for it.
Welmo::Ref<Ardel::MethodFault> MakeDiskMappingNotFound(const std::string& mapping);
/// Logs that the disk occurs twice in a request, and throws a DuplicateDisks fault.
[[noreturn]] void ThrowDuplicateDisk(const std::string& disk);

using MessageArguments = std::initializer_list<std::pair<const char*, std::string>>;

/// Creates a message with this key. Omits arguments whose value is empty.
Welmo::Ref<Ardel::LocalizableMessage> MakePexaMessage(const std::string& key, const MessageArguments& arguments = {});
/// Creates a PexaFault with a single message. The parameters are those of MakePexaMessage().
Welmo::Ref<Ardel::MethodFault> MakePexaMessageFault(const std::string& key, const MessageArguments& arguments = {});

/// Converts the `reason` of a PexaDiskRecord, which says why the disk can't be used, to a fault. Returns null if there
/// is no fault for this reason.
Welmo::Ref<Ardel::MethodFault> DiskReasonToFault(const std::string& disk, int reason);

}  // namespace Pexasvc
