// Faults: data objects that a method returns instead of its result, and the exceptions that carry them.
#pragma once

#include "platform/object_framework/data_object.h"
#include "platform/runtime/exception.h"

namespace Ardel {

class MethodFault;

/// What every fault can do. MethodFault is the first registered type above it.
class FaultBase : public DynamicData {
public:
    /// Carries a fault, which it shares and never copies: what the catcher sees is the object that was thrown.
    class Exception : public Welmo::Exception {
    public:
        MethodFault* GetFault() const { return _fault.Get(); }
        ~Exception() override;

    protected:
        explicit Exception(MethodFault* fault);
        Exception(const Exception&);

    private:
        Welmo::Ref<MethodFault> _fault;
    };

    /// The HTTP code that goes with the fault.
    virtual int GetResponseCode() const;
    /// Throws this fault as the exception of its class.
    [[noreturn]] virtual void ThrowInternal() = 0;
    [[noreturn]] void Raise();
    /// A new exception that holds this fault; the caller owns it.
    virtual Exception* CreateException() = 0;

protected:
    FaultBase() = default;
    FaultBase(const FaultBase&) = default;
};

/// Raises Ardel::RuntimeFault with this message.
[[noreturn]] void ThrowRuntimeFault(const std::string& message);

}  // namespace Ardel

/// Declares what every fault class has. The exceptions form the same tree as the faults.
/// Further constructors of the exception may follow.
#define ARDEL_FAULT(Class, Base, ...)             \
    ARDEL_DATA_OBJECT(Class)                      \
    class Exception : public Base::Exception {    \
    public:                                       \
        Exception();                              \
        explicit Exception(Class* fault);         \
        Exception(const Exception&);              \
        ~Exception() override;                    \
        Exception* Clone() const override;        \
        [[noreturn]] void Throw() const override; \
        __VA_ARGS__                               \
    };                                            \
    [[noreturn]] void ThrowInternal() override;   \
    Exception* CreateException() override;

#define ARDEL_DEFINE_FAULT(Class, Base, record)                                        \
    ARDEL_DEFINE_DATA_OBJECT(Class, Base, record)                                      \
    Class::Exception::Exception() : Exception(new Class) {}                            \
    Class::Exception::Exception(Class* fault) : Base::Exception(fault) {}              \
    Class::Exception::Exception(const Exception&) = default;                           \
    Class::Exception::~Exception() = default;                                          \
    Class::Exception* Class::Exception::Clone() const { return new Exception(*this); } \
    void Class::Exception::Throw() const { throw Exception(*this); }                   \
    void Class::ThrowInternal() { throw Exception(this); }                             \
    Class::Exception* Class::CreateException() { return new Exception(this); }
