/*
 * Turns the raw figures of a decommissioning into localizable messages. Each message starts in
 * MakeDecommissionMessage(), which puts the key under a common prefix, and then gets its arguments
 * by name, in the order of the calls. Progress takes two steps: GetEvacuationProgress() converts
 * and limits the record's counters, and MakeProgressMessage() puts the results, except the
 * percentage, into a message.
 */
#include "provider/decommission/progress.h"

#include <algorithm>

namespace Hostsvc {

using Ardel::LocalizableMessage;
using Ardel::MethodFault;
using Welmo::Ref;

namespace {

// `T` determines the type of the stored Primitive, so callers cast unsigned numbers to int first
// to store them as Primitive<int>.
template <class T>
void AddArgument(LocalizableMessage& message, const char* name, const T& value) {
    const Ref<Ardel::KeyAnyValue> argument(new Ardel::KeyAnyValue);
    argument->key = name;
    argument->value = new Ardel::Primitive<T>(value);
    message.GetArguments()->push_back(argument);
}

}  // namespace

Ref<LocalizableMessage> MakeDecommissionMessage(const std::string& key) {
    const Ref<LocalizableMessage> message(new LocalizableMessage);
    message->key = "kor.quayd.pexaDecommissioning." + key;
    return message;
}

Ref<LocalizableMessage> MakeBadParamMessage(const std::string& expected, const std::string& current) {
    Ref<LocalizableMessage> message = MakeDecommissionMessage("badParam");
    AddArgument(*message, "expected", expected);
    AddArgument(*message, "current", current);
    return message;
}

EvacuationProgress GetEvacuationProgress(const QuilmDecomStateEntry& record) {
    constexpr int kMegabyteBits = 20;
    constexpr std::uint32_t kMaxPercent = 99;
    // If clients write data during the evacuation, more bytes can remain than there were at its start.
    const std::uint64_t moved =
        record.totalBytesToSync - std::min(record.bytesToSyncRemaining, record.totalBytesToSync);
    // The shift divides by 1,048,576 and rounds down. With 3,145,728 bytes in total and 1,048,576
    // remaining, 2 of 3 MB have moved. With 5,000,000 remaining, std::min() limits the subtrahend
    // to the total, so the result is 0 instead of an unsigned underflow.
    return {static_cast<int>(record.numObjectsEvacuated), static_cast<int>(record.totalObjectstoEvacuate),
            static_cast<long>(moved >> kMegabyteBits), static_cast<long>(record.totalBytesToSync >> kMegabyteBits),
            static_cast<int>(std::min(record.progress, kMaxPercent))};
}

Ref<LocalizableMessage> MakeProgressMessage(const EvacuationProgress& progress) {
    Ref<LocalizableMessage> message = MakeDecommissionMessage("progress");
    AddArgument(*message, "numObjectsEvacuated", progress.objects);
    AddArgument(*message, "totalObjectsToEvacuate", progress.totalObjects);
    AddArgument(*message, "bytesEvacuated", progress.megabytes);
    AddArgument(*message, "totalBytesToSync", progress.totalMegabytes);
    return message;
}

Ref<LocalizableMessage> MakePrecheckFaultMessage(uint32_t newHosts, uint32_t newHostsGb, uint32_t existingHostsGb,
                                                 const std::string& detail) {
    // The text counts only at the very start of `detail`, and whatever follows it becomes the uuid
    // argument unchecked. Changing this text would turn such refusals into internal failures.
    const std::string kNotAllowed = "Decommission is not allowed with object ";
    if (detail.starts_with(kNotAllowed)) {
        Ref<LocalizableMessage> message = MakeDecommissionMessage("precheck.notAllowed");
        AddArgument(*message, "uuid", detail.substr(kNotAllowed.size()));
        return message;
    }
    if (!detail.empty()) return MakeDecommissionMessage("precheck.internalFailure");
    // Without new hosts, the message is about the existing hosts, even if they need 0 GB.
    Ref<LocalizableMessage> message = MakeDecommissionMessage(newHosts == 0          ? "precheck.existingHosts"
                                                              : existingHostsGb != 0 ? "precheck.existingAndNewHosts"
                                                                                     : "precheck.newHosts");
    // These two conditions must match the choice of the key above, so that each message gets the
    // arguments that belong to it. For 2 new hosts with 5 GB and 7 GB on existing hosts, the
    // arguments are 7, 2 and 5.
    if (newHosts == 0 || existingHostsGb != 0) {
        AddArgument(*message, "capacityNeededByExistingNodeInGB", static_cast<int>(existingHostsGb));
    }
    if (newHosts != 0) {
        AddArgument(*message, "numOfNewNode", static_cast<int>(newHosts));
        AddArgument(*message, "capacityNeededByNewNodeInGB", static_cast<int>(newHostsGb));
    }
    return message;
}

// Changes the cause in place: its own messages are replaced, which is also visible through the
// original fault. Only one level is unwrapped, so a cause of the cause stays nested.
Ref<MethodFault> PromoteFaultCause(const Ref<MethodFault>& fault) {
    if (!fault->faultCause) return fault;
    Ref<MethodFault> cause = fault->faultCause;
    cause->faultMessages = fault->GetFaultMessages();
    return cause;
}

}  // namespace Hostsvc
