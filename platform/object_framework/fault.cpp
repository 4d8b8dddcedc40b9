/*
 * Builds the exceptions that carry faults, and offers short functions that create a fault, fill it
 * and throw it. These hold the new fault in a Ref and call Raise(), which lets the fault's own
 * class choose the exception type. The exception takes another reference, so the fault survives
 * when the Ref is released during unwinding. MakeSystemError() differs: it returns the fault and
 * leaves the throwing to its caller.
 */
#include "platform/object_framework/fault.h"

#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/managed_object_impl.h"
#include "platform/runtime/exception.h"

namespace Ardel {

// The message needs the fault's type name, so the fault must not be null.
FaultBase::Exception::Exception(MethodFault* fault)
    : Welmo::Exception(std::string("Fault cause: ") + fault->_GetTypeInfo().name + "\n"), _fault(fault) {}
FaultBase::Exception::Exception(const Exception&) = default;
FaultBase::Exception::~Exception() = default;

int FaultBase::GetResponseCode() const { return Welmo::Http::ResponseCode::InternalServerError; }

void FaultBase::Raise() {
    ThrowInternal();
    Welmo::Panic("NOT_REACHED %s:%d \n", __FILE__, __LINE__);
}

void ThrowRuntimeFault(const std::string& message) {
    Welmo::Ref<RuntimeFault> fault(new RuntimeFault);
    fault->message = message;
    fault->Raise();
}

// Uses the fault's type name as the key and the text as the message. Each call appends, so earlier
// messages stay.
void AddFaultMessage(MethodFault& fault, const std::string& text) {
    Welmo::Ref<LocalizableMessage> message(new LocalizableMessage);
    message->key = fault._GetTypeInfo().name;
    message->message = text;
    fault.GetFaultMessages()->push_back(message);
}

void ThrowInvalidArgument(const std::string& parameter, const std::string& reason) {
    Welmo::Ref<Fault::InvalidArgument> fault(new Fault::InvalidArgument);
    fault->invalidProperty = parameter;
    if (!reason.empty()) AddFaultMessage(*fault, reason);
    fault->Raise();
}

void ThrowAccessDenied(const std::string& privilege) {
    Welmo::Ref<Fault::AccessDenied> fault(new Fault::AccessDenied);
    fault->privilege = privilege;
    fault->Raise();
}

void ThrowManagedObjectNotFound(const std::string& id) {
    Welmo::Ref<Fault::ManagedObjectNotFound> fault(new Fault::ManagedObjectNotFound);
    fault->object = MakeMoRef(nullptr, id);
    fault->Raise();
}

void ThrowNotImplemented() { Welmo::Ref<Fault::NotImplemented>(new Fault::NotImplemented)->Raise(); }

void ThrowNotSupported() { Welmo::Ref<Fault::NotSupported>(new Fault::NotSupported)->Raise(); }

void ThrowNotSupported(const std::string& operation) {
    Welmo::Ref<Fault::NotSupported> fault(new Fault::NotSupported);
    AddFaultMessage(*fault, operation + " is not supported");
    fault->Raise();
}

Welmo::Ref<MethodFault> MakeSystemError(const std::string& reason) {
    Welmo::Ref<Fault::SystemError> fault(new Fault::SystemError);
    fault->reason = reason;
    return fault;
}

}  // namespace Ardel
