// Faults: the errors that callers of a method get. A fault is a data object, and C++ code throws it in an exception.
#pragma once

#include "platform/object_framework/data_object.h"
#include "platform/runtime/exception.h"

namespace Ardel {

class MethodFault;

/// The base class of MethodFault, and thus of all faults. It isn't a type of the API.
class FaultBase : public DynamicData {
public:
    /// The base class of the exceptions that contain a fault. Copies of an exception share the fault, so the code that
    /// catches it gets the same object that was thrown.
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

    /// Returns the HTTP status code that belongs to the fault.
    virtual int GetResponseCode() const;
    /// Throws an exception that contains this fault. The exception's class is the class `Exception` inside the fault's
    /// class.
    [[noreturn]] virtual void ThrowInternal() = 0;
    [[noreturn]] void Raise();
    /// Returns a new exception that contains this fault. The caller must delete it.
    virtual Exception* CreateException() = 0;

protected:
    FaultBase() = default;
    FaultBase(const FaultBase&) = default;
};

[[noreturn]] void ThrowRuntimeFault(const std::string& message);

}  // namespace Ardel

/// Declares the functions and the exception that every fault class needs. The exception classes derive from each other
/// like the fault classes. The third argument may declare more constructors for the exception.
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
