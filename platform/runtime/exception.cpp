#include "platform/runtime/exception.h"

#include <cxxabi.h>

#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "platform/runtime/log.h"
#include "platform/runtime/object.h"
#include "platform/runtime/on_exit.h"

namespace Welmo {

namespace {

std::string FormatPrintf(const char* format, va_list arguments) {
    va_list copy;
    va_copy(copy, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, copy);
    va_end(copy);
    std::string text(length > 0 ? static_cast<std::size_t>(length) : 0, '\0');
    if (length > 0) std::vsnprintf(text.data(), text.size() + 1, format, arguments);
    while (!text.empty() && text.back() == '\n') text.pop_back();
    return text;
}

void ReplaceAll(std::string& text, const std::string& from, const std::string& to) {
    for (std::size_t at = text.find(from); at != std::string::npos; at = text.find(from, at + to.size())) {
        text.replace(at, from.size(), to);
    }
}

}  // namespace

std::string GetReadableName(const std::type_info& type) {
    int status = 0;
    char* demangled = abi::__cxa_demangle(type.name(), nullptr, nullptr, &status);
    std::string name = status == 0 ? demangled : type.name();
    std::free(demangled);
    ReplaceAll(name, "std::__cxx11::basic_string<char, std::char_traits<char>, std::allocator<char> >", "std::string");
    ReplaceAll(name, "std::vector<unsigned char, std::allocator<unsigned char> >", "std::vector<unsigned char>");
    ReplaceAll(name, " >", ">");
    return name;
}

std::string ObjectImpl::ToString() const {
    char address[32];
    std::snprintf(address, sizeof(address), "%p", static_cast<const void*>(this));
    return GetReadableName(typeid(*this)) + ":" + address;
}

std::string Throwable::Dump() const {
    const std::string where = Where();
    return GetReadableName(typeid(*this)) + ": " + what() + (where.empty() ? "" : " at " + where);
}

TypeMismatchException::TypeMismatchException(const std::string& expected, const std::string& actual)
    : Exception("Type Mismatch: expected: " + expected + ", found: " + actual) {}

void ThrowTypeMismatchException(const std::type_info& expected, const std::type_info& actual) {
    throw TypeMismatchException(GetReadableName(expected), GetReadableName(actual));
}

void ThrowTypeMismatchException(const std::string& expected, const std::string& actual) {
    throw TypeMismatchException(expected, actual);
}

void Panic(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const std::string text = FormatPrintf(format, arguments);
    va_end(arguments);
    std::fprintf(stderr, "PANIC: %s\n", text.c_str());
    BaseLogFunc(LEVEL_ERROR, ("PANIC: " + text).c_str());
    std::abort();
}

void Warning(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const std::string text = FormatPrintf(format, arguments);
    va_end(arguments);
    BaseLogFunc(LEVEL_WARNING, text.c_str());
}

void LogCleanUpFailure() noexcept {
    try {
        throw;
    } catch (const std::exception& e) {
        Service::Logger::sDefaultLogger->Log(LEVEL_WARNING, "Cleaning up failed: %1", e);
    } catch (...) {
        Service::Logger::sDefaultLogger->Log(LEVEL_WARNING, "Cleaning up failed: unknown type of exception");
    }
}

}  // namespace Welmo
