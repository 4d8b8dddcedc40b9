// The errors of the runtime, and the root of all others.
#pragma once

#include <exception>
#include <string>
#include <typeinfo>

namespace Welmo {

class Throwable : public std::exception {
public:
    explicit Throwable(std::string message) : _message(std::move(message)) {}

    const char* what() const noexcept override { return _message.c_str(); }
    /// Where it was thrown, when that is known.
    virtual std::string Where() const { return {}; }
    /// The class, the message and the place, for the log.
    virtual std::string Dump() const;
    /// A new copy of the same class; the caller owns it.
    virtual Throwable* Clone() const = 0;
    /// Throws a copy of the same class.
    [[noreturn]] virtual void Throw() const = 0;

private:
    std::string _message;
};

/// Gives an exception class what Throwable asks for.
#define WELMO_EXCEPTION(Class)                                 \
    Class* Clone() const override { return new Class(*this); } \
    [[noreturn]] void Throw() const override { throw Class(*this); }

class Exception : public Throwable {
public:
    using Throwable::Throwable;
    WELMO_EXCEPTION(Exception)

    std::string GetMessage() const { return what(); }
};

#define WELMO_SIMPLE_EXCEPTION(Class, Base) \
    class Class : public Base {             \
    public:                                 \
        using Parent = Base;                \
        using Parent::Parent;               \
        WELMO_EXCEPTION(Class)              \
    }

WELMO_SIMPLE_EXCEPTION(NotFoundException, Exception);
WELMO_SIMPLE_EXCEPTION(NotInitializedException, Exception);
WELMO_SIMPLE_EXCEPTION(InvalidStateException, Exception);
WELMO_SIMPLE_EXCEPTION(ConnectionException, Exception);
WELMO_SIMPLE_EXCEPTION(FileIOException, Exception);
WELMO_SIMPLE_EXCEPTION(FileIONotFoundException, FileIOException);

class TypeMismatchException : public Exception {
public:
    /// Both as readable C++ names ("Ardel::Array<std::string>").
    TypeMismatchException(const std::string& expected, const std::string& actual);
    WELMO_EXCEPTION(TypeMismatchException)
};

[[noreturn]] void ThrowTypeMismatchException(const std::type_info& expected, const std::type_info& actual);
[[noreturn]] void ThrowTypeMismatchException(const std::string& expected, const std::string& actual);

/// The class's name as one writes it.
std::string GetReadableName(const std::type_info& type);

/// Writes the line, flushes the log and aborts the process.
[[noreturn]] void Panic(const char* format, ...) __attribute__((format(printf, 1, 2)));
/// Logs the line at level 4.
void Warning(const char* format, ...) __attribute__((format(printf, 1, 2)));

namespace Http {
enum ResponseCode : int { InternalServerError = 500 };
}

}  // namespace Welmo

namespace HostCtl::Lib {

/// What the host's own control libraries raise: the configuration store and the kernel control.
WELMO_SIMPLE_EXCEPTION(HostCtlException, Welmo::Exception);

}  // namespace HostCtl::Lib
