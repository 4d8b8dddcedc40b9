/*
 * Checks how kernel exceptions become faults and how the faults of several disks are joined.
 * Describe() and DescribeMessages() flatten a fault into text, so that one string comparison
 * covers its type, its fields, and the order and arguments of its messages.
 */
#include "provider/backend/disk_faults.h"

#include <gtest/gtest.h>

#include "platform/object_framework/base_faults.h"
#include "provider/testing/host.h"

namespace Pexasvc {
namespace {

using Ardel::MethodFault;
using Welmo::Ref;
using namespace HostCtl::Lib::Pexa;  // NOLINT(google-build-using-namespace): the table names all of its exceptions

/// Returns the type of the fault with its disk or reason, for example "DiskHasPartitions [h1]".
std::string Describe(const MethodFault& fault) {
    // Stays empty for other fault types, so a joined fault is shown as "PexaFault []".
    std::string detail;
    if (const auto* disk = dynamic_cast<const Kor::Fault::PexaDiskFault*>(&fault)) detail = disk->device.GetValueOr("");
    if (const auto* error = dynamic_cast<const Ardel::Fault::SystemError*>(&fault)) detail = error->reason;
    return GetTypeName(fault) + " [" + detail + "]";
}

/// Returns the keys and arguments of all messages, for example "kor.fault.DiskHasPartitions disk=h1 reason=refused;
/// ...".
std::string DescribeMessages(const MethodFault& fault) {
    std::string text;
    if (!fault.faultMessages) return text;
    for (const Ardel::LocalizableMessage* message : *fault.faultMessages) {
        text += (text.empty() ? "" : "; ") + message->key;
        // A message that was created without arguments may have no array.
        if (!message->arguments) continue;
        for (const Ardel::KeyAnyValue* argument : *message->arguments) {
            text += " " + argument->key + "=" +
                    Ardel::NarrowAnyTo<Ardel::Primitive<std::string>>(argument->value.Get())->GetValue();
        }
    }
    return text;
}

// The exceptions with a disk all use the message "refused" and the disk h1, so the text in
// brackets shows which of the two ended up in the fault's field.
TEST(MapPexaCtlExceptionToFault, MapsEachExceptionToItsFault) {
    struct Case {
        Ref<MethodFault> fault;
        const char* expected;
    };
    for (const Case& c : {
             Case{MapPexaCtlExceptionToFault(PexaCtlException("refused")), "SystemError [refused]"},
             Case{MapPexaCtlExceptionToFault(PexaStorageException("refused", "h1")), "SystemError [refused]"},
             Case{MapPexaCtlExceptionToFault(PexaExceptionHasPartition("refused", "h1")), "DiskHasPartitions [h1]"},
             Case{MapPexaCtlExceptionToFault(PexaExceptionLastRemainingHDD("refused", "h1")),
                  "DiskIsLastRemainingNonSSD [h1]"},
             Case{MapPexaCtlExceptionToFault(PexaExceptionRescanError("refused", "h1")), "PexaDiskFault [refused]"},
             Case{MapPexaCtlExceptionToFault(PexaExceptionRemoveMappingAutoModeEnabled("refused", "h1")),
                  "PexaDiskFault [refused]"},
             Case{MapPexaCtlExceptionToFault(PexaExceptionRemoveDiskAutoModeEnabled("refused", "h1")),
                  "PexaDiskFault [refused]"},
             Case{MapPexaCtlExceptionToFault(PexaExceptionIncompatibleDiskMapping("refused", "h1")),
                  "PexaIncompatibleDiskMapping [h1]"},
         }) {
        // Names the table row in the output if the expectation fails.
        SCOPED_TRACE(c.expected);
        EXPECT_EQ(Describe(*c.fault), c.expected);
    }
    // A SystemError has no field for the disk, so the message is where its name must appear.
    EXPECT_EQ(DescribeMessages(*MapPexaCtlExceptionToFault(PexaStorageException("refused", "h1"))),
              "ardl.fault.SystemError disk=h1 reason=refused");
}

// Feeds one collected fault step by step: null, a fault with a message, two without messages, and
// one with a message of its own.
TEST(AccumulateDiskOpFault, CombinesAllMessagesInOrder) {
    Ref<MethodFault> collected;
    AccumulateDiskOpFault(nullptr, collected);
    EXPECT_FALSE(collected);

    const Ref<MethodFault> first = MapPexaCtlExceptionToFault(PexaExceptionHasPartition("refused", "h1"));
    AccumulateDiskOpFault(first.Get(), collected);
    // The first fault must be stored as it is, not wrapped in a PexaFault.
    EXPECT_EQ(collected, first);

    // From here on, faults are joined. This one has no messages, so its text is made from its type
    // and disk. The temporary fault may be destroyed after the call, because `collected` is a new
    // PexaFault by then.
    AccumulateDiskOpFault(MakeDiskFault<Kor::Fault::DiskTooSmall>("h2").Get(), collected);
    AccumulateDiskOpFault(Ardel::MakeSystemError("broken").Get(), collected);
    // Has a message already, so its key is expected below instead of the type InvalidArgument.
    AccumulateDiskOpFault(MakeDiskMappingNotFound("SSD: s1, Disks: h3").Get(), collected);
    EXPECT_EQ(Describe(*collected), "PexaFault []");
    EXPECT_EQ(DescribeMessages(*collected),
              "kor.fault.DiskHasPartitions disk=h1 reason=refused; "
              "kor.fault.DiskTooSmall disk=h2; "
              "ardl.fault.SystemError reason=broken; "
              "kor.quayd.pexaDiskOperation.diskMappingNotFound diskMap=SSD: s1, Disks: h3");
    // Joining must not add messages to the first fault, which was itself stored in `collected` for
    // a while. It still has the one message from its exception.
    EXPECT_EQ(first->faultMessages->size(), 1U);
}

}  // namespace
}  // namespace Pexasvc
