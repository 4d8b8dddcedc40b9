/*
 * Builds a NotSupported fault whose message starts with the operation's name, and throws it.
 */
#include "provider/util/not_built.h"

#include "platform/object_framework/faults.h"
#include "platform/object_framework/values.h"

void ThrowNotBuilt(const std::string& operation) {
    const Welmo::Ref<Ardel::LocalizableMessage> message(new Ardel::LocalizableMessage);
    message->key = "orvanta.pexa.util.msg.notSupported";
    message->message = operation + " is not supported by this version";
    const Welmo::Ref<Ardel::Fault::NotSupported> fault(new Ardel::Fault::NotSupported);
    fault->GetFaultMessages()->push_back(message);
    // This must throw, because the function is declared [[noreturn]] and has nothing to return to.
    fault->Raise();
}
