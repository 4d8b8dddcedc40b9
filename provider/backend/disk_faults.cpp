/*
 * Builds the faults for failed disk operations and joins several of them into one. A kernel
 * exception first gets a fault type from MapStorageException(), then MapPexaCtlExceptionToFault()
 * adds a message with the disk and the reason. AccumulateDiskOpFault() later collects the messages
 * of such faults, and DescribeFault() supplies one where a fault has none. The functions share no
 * state; the caller holds the collected fault between calls.
 */
#include "provider/backend/disk_faults.h"

#include "platform/kernel_control/records.h"
#include "platform/object_framework/base_faults.h"
#include "provider/backend/backend_log.h"
#include "provider/backend/disk_names.h"

namespace Pexasvc {

using Ardel::LocalizableMessage;
using Ardel::MethodFault;
using HostCtl::Pexa::PexaDiskRecord;
using Kor::Fault::PexaDiskFault;
using Kor::Fault::PexaFault;
using Welmo::Ref;
namespace Kernel = HostCtl::Lib::Pexa;

Ref<LocalizableMessage> MakePexaMessage(const std::string& key, const MessageArguments& arguments) {
    Ref<LocalizableMessage> message(new LocalizableMessage);
    message->key = key;
    for (const auto& [name, value] : arguments) {
        // Lets callers pass arguments unconditionally. A DiskTooSmall fault for h2 has no reason,
        // so its message gets the argument disk=h2 alone.
        if (value.empty()) continue;
        Ref<Ardel::KeyAnyValue> argument(new Ardel::KeyAnyValue);
        argument->key = name;
        argument->value = new Ardel::Primitive<std::string>(value);
        message->GetArguments()->push_back(argument);
    }
    return message;
}

namespace {

/// Creates a message whose key is the type of the fault. The disk and the reason are its arguments.
Ref<LocalizableMessage> DescribeFault(const MethodFault& fault, const std::string& disk, const std::string& reason) {
    return MakePexaMessage(fault._GetTypeInfo().name, {{"disk", disk}, {"reason", reason}});
}

// Recovers the disk and the reason from the fields of the fault, for faults that come without
// messages. A type that matches none of the casts gives a message with just the type as its key.
Ref<LocalizableMessage> DescribeFault(const MethodFault& fault) {
    std::string disk;
    std::string reason;
    if (const auto* diskFault = dynamic_cast<const PexaDiskFault*>(&fault)) disk = diskFault->device.GetValueOr("");
    if (const auto* systemError = dynamic_cast<const Ardel::Fault::SystemError*>(&fault)) reason = systemError->reason;
    if (const auto* invalid = dynamic_cast<const Ardel::Fault::InvalidArgument*>(&fault)) {
        // The invalid property takes the place of the reason, so a fault from CheckDiskName() is
        // described with the rejected disk name.
        reason = invalid->invalidProperty.GetValueOr("");
    }
    return DescribeFault(fault, disk, reason);
}

void AppendMessages(const MethodFault& fault, Ardel::DataArray<LocalizableMessage>& messages) {
    // A missing array and an empty one are treated alike, so each fault that is joined leaves at
    // least one message.
    if (!fault.faultMessages || fault.faultMessages->empty()) {
        messages.push_back(DescribeFault(fault));
        return;
    }
    for (LocalizableMessage* message : *fault.faultMessages) messages.push_back(message);
}

// Selects the fault type by the dynamic type of the exception and falls back to a SystemError. The
// result has no message about the disk yet; the caller adds it.
Ref<MethodFault> MapStorageException(const Kernel::PexaStorageException& exception) {
    const std::string& disk = exception.GetDiskName();
    const std::string message = exception.GetMessage();
    if (dynamic_cast<const Kernel::PexaExceptionHasPartition*>(&exception) != nullptr) {
        return MakeDiskFault<Kor::Fault::DiskHasPartitions>(disk);
    }
    if (dynamic_cast<const Kernel::PexaExceptionLastRemainingHDD*>(&exception) != nullptr) {
        return MakeDiskFault<Kor::Fault::DiskIsLastRemainingNonSSD>(disk);
    }
    if (dynamic_cast<const Kernel::PexaExceptionIncompatibleDiskMapping*>(&exception) != nullptr) {
        return MakeDiskFault<Kor::Fault::PexaIncompatibleDiskMapping>(disk);
    }
    // For these three exceptions, API callers expect the kernel's message in the field `device`, not the disk's name.
    if (dynamic_cast<const Kernel::PexaExceptionRescanError*>(&exception) != nullptr ||
        dynamic_cast<const Kernel::PexaExceptionRemoveMappingAutoModeEnabled*>(&exception) != nullptr ||
        dynamic_cast<const Kernel::PexaExceptionRemoveDiskAutoModeEnabled*>(&exception) != nullptr) {
        // The disk's name is then found only in the message that the caller adds. For the message
        // "refused" and the disk h1, `device` is "refused" and the arguments are disk=h1 and
        // reason=refused.
        return MakeDiskFault<PexaDiskFault>(message);
    }
    return Ardel::MakeSystemError(message);
}

}  // namespace

Ref<MethodFault> MapPexaCtlExceptionToFault(const Kernel::PexaCtlException& exception) {
    const auto* storageException = dynamic_cast<const Kernel::PexaStorageException*>(&exception);
    // Without a storage exception there is no disk to name. The reason is kept in the SystemError,
    // from which DescribeFault() can read it if the fault is joined with others.
    if (storageException == nullptr) return Ardel::MakeSystemError(exception.GetMessage());
    Ref<MethodFault> fault = MapStorageException(*storageException);
    // Both values come from the exception, because the fault may hold just one of them:
    // DiskHasPartitions has the disk but not the reason, and a SystemError has the reason but not
    // the disk.
    fault->GetFaultMessages()->push_back(
        DescribeFault(*fault, storageException->GetDiskName(), exception.GetMessage()));
    return fault;
}

void AccumulateDiskOpFault(MethodFault* fault, Ref<MethodFault>& collected) {
    if (fault == nullptr) return;
    if (!collected) {
        // Stores the same object, not a copy, so its type and fields survive as long as it remains
        // the single fault.
        collected = fault;
        return;
    }
    // A new fault is needed because `collected` may be an object that the caller still uses.
    // Joining again stays flat: a PexaFault with two messages and a third fault with one give a
    // PexaFault with three messages.
    Ref<MethodFault> joined(new PexaFault);
    AppendMessages(*collected, *joined->GetFaultMessages());
    AppendMessages(*fault, *joined->GetFaultMessages());
    collected = joined;
}

Ref<MethodFault> MakeDiskReasonFault(const std::string& disk, const std::string& reason) {
    Ref<MethodFault> fault = MakeDiskFault<PexaDiskFault>(disk);
    // The reason has to go into a message, since `device` holds the disk's name.
    fault->GetFaultMessages()->push_back(DescribeFault(*fault, disk, reason));
    return fault;
}

Ref<MethodFault> MakeUnknownDiskFault(const std::string& disk) {
    return MakeDiskReasonFault(disk, "Disk " + disk + " is unknown on this host");
}

Ref<MethodFault> CheckDiskName(const std::string& name) {
    // Names without the prefix pass, as do prefixed names with a uuid. The name "pexa:" alone is
    // rejected.
    if (!HasPexaDiskPrefix(name) || !ExtractPexaDiskUuid(name).empty()) return nullptr;
    Log().Log(Welmo::LEVEL_ERROR, "Disk name without a storage uuid: %1", name);
    Ref<Ardel::Fault::InvalidArgument> fault(new Ardel::Fault::InvalidArgument);
    fault->invalidProperty = name;
    return fault;
}

Ref<MethodFault> MakeDiskMappingNotFound(const std::string& mapping) {
    Ref<MethodFault> fault(new Ardel::Fault::InvalidArgument);
    // Because this message exists, AppendMessages() passes it on instead of describing the fault
    // by its type.
    fault->GetFaultMessages()->push_back(
        MakePexaMessage("kor.quayd.pexaDiskOperation.diskMappingNotFound", {{"diskMap", mapping}}));
    return fault;
}

void ThrowDuplicateDisk(const std::string& disk) {
    Log().Log(Welmo::LEVEL_ERROR, "Error checking disk uniqueness, duplicate disks found in mappings: %1", disk);
    const Ref<MethodFault> fault = MakeDiskFault<Kor::Fault::DuplicateDisks>(disk);
    // Raise() must not return, because this function is declared [[noreturn]].
    fault->Raise();
}

Ref<MethodFault> MakePexaMessageFault(const std::string& key, const MessageArguments& arguments) {
    Ref<MethodFault> fault(new PexaFault);
    fault->GetFaultMessages()->push_back(MakePexaMessage(key, arguments));
    return fault;
}

// Reasons with a fault type of their own store the disk in `device`. The others become a PexaFault
// that is identified by its message key.
Ref<MethodFault> DiskReasonToFault(const std::string& disk, int reason) {
    switch (reason) {
        case PexaDiskRecord::NON_LOCAL:
            return MakeDiskFault<Kor::Fault::DiskIsNonLocal>(disk);
        case PexaDiskRecord::HAS_PARTITIONS:
        case 4:  // the kernel's second code for disks with partitions
            return MakeDiskFault<Kor::Fault::DiskHasPartitions>(disk);
        case PexaDiskRecord::USB:
            return MakeDiskFault<Kor::Fault::DiskIsUSB>(disk);
        case PexaDiskRecord::TOO_SMALL:
            return MakeDiskFault<Kor::Fault::DiskTooSmall>(disk);
        case PexaDiskRecord::SECTORS_4K:
            return MakePexaMessageFault("kor.hosts.pexaDiskOperation.diskIs4K");
        case PexaDiskRecord::IN_USE_BY_DISK_GROUP:
            return MakePexaMessageFault("kor.quayd.pexaDiskOperation.inUseByDG");
        case PexaDiskRecord::IN_USE_BY_STORAGE_POOL:
            return MakePexaMessageFault("kor.quayd.pexaDiskOperation.inUseByStoragePool");
        case PexaDiskRecord::NOT_SSD:
            return MakePexaMessageFault("kor.quayd.pexaDiskOperation.nonSsd");
        // Callers must check for null before they use the result.
        default:
            return nullptr;
    }
}

}  // namespace Pexasvc
