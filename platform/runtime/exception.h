// The base classes of all exceptions, and functions to report errors.
#pragma once

#include <exception>
#include <string>
#include <typeinfo>

namespace Welmo {

class Throwable : public std::exception {
public:
    explicit Throwable(std::string message) : _message(std::move(message)) {}

    const char* what() const noexcept override { return _message.c_str(); }
    /// Returns the place in the code that threw the exception, or an empty string if it is unknown.
    virtual std::string Where() const { return {}; }
    /// Returns the class, the message and the place of the exception, for the log.
    virtual std::string Dump() const;
    /// Returns a copy of the same class, which the caller must delete.
    virtual Throwable* Clone() const = 0;
    /// Throws a copy of this exception, with the same class.
    [[noreturn]] virtual void Throw() const = 0;

private:
    std::string _message;
};

/// Implements the pure virtual functions of Throwable in an exception class.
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
    /// The arguments describe the expected and the actual type, for example "Ardel::Array<std::string>" or "a list of
    /// str".
    TypeMismatchException(const std::string& expected, const std::string& actual);
    WELMO_EXCEPTION(TypeMismatchException)
};

[[noreturn]] void ThrowTypeMismatchException(const std::type_info& expected, const std::type_info& actual);
[[noreturn]] void ThrowTypeMismatchException(const std::string& expected, const std::string& actual);

/// Returns the demangled name of the type, with short names for standard types such as std::string.
std::string GetReadableName(const std::type_info& type);

/// Writes the message to standard error and to the log, and aborts the process.
[[noreturn]] void Panic(const char* format, ...) __attribute__((format(printf, 1, 2)));
/// Logs the message as a warning.
void Warning(const char* format, ...) __attribute__((format(printf, 1, 2)));

namespace Http {
enum ResponseCode : int { InternalServerError = 500 };
}

}  // namespace Welmo

namespace HostCtl::Lib {

/// The base class of the exceptions that the configuration store and the storage kernel's functions throw.
WELMO_SIMPLE_EXCEPTION(HostCtlException, Welmo::Exception);

}  // namespace HostCtl::Lib
