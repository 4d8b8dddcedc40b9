// The log. Lines are texts with numbered placeholders ("%1 is called %2 times"), rendered only when they are written.
#pragma once

#include <cstdint>
#include <exception>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>

#include "platform/runtime/exception.h"
#include "platform/runtime/object.h"

namespace Welmo {

/// Levels: 3 error, 4 warning, 5 info, 6 verbose, 7 trivia.
enum LogLevel : int { LEVEL_ERROR = 3, LEVEL_WARNING = 4, LEVEL_INFO = 5, LEVEL_VERBOSE = 6, LEVEL_TRIVIA = 7 };

/// How a value stands in a log line. Other types add an overload beside their declaration.
std::string ToLogText(const char* text);
std::string ToLogText(std::string_view text);
std::string ToLogText(const std::string& text);
std::string ToLogText(bool value);
std::string ToLogText(long long value);
std::string ToLogText(unsigned long long value);
std::string ToLogText(double value);
std::string ToLogText(const void* address);
std::string ToLogText(const std::exception& exception);
/// "<null>" without an object.
std::string ToLogText(const Object* object);

struct LogLine {
    std::int64_t time;  // UTC microseconds
    int level;
    std::string logger;
    std::string text;
    std::string opId;
};

/// Receives every line that is written, one at a time.
class LogSink {
public:
    virtual ~LogSink() = default;
    virtual void Write(const LogLine& line) = 0;
    virtual void Flush() {}
};

namespace LogDetail {

/// An argument whose text is made only when a line needs it.
struct Argument {
    const void* value;
    std::string (*render)(const void* value);
};

template <class T>
std::string Render(const void* value) {
    const T& typed = *static_cast<const T*>(value);
    if constexpr (std::is_null_pointer_v<T>) {
        return "<null>";
    } else if constexpr (std::is_array_v<T>) {
        return ToLogText(static_cast<const char*>(typed));
    } else if constexpr (std::is_integral_v<T> && std::is_signed_v<T>) {
        return ToLogText(static_cast<long long>(typed));
    } else if constexpr (std::is_integral_v<T> && !std::is_same_v<T, bool>) {
        return ToLogText(static_cast<unsigned long long>(typed));
    } else if constexpr (std::is_floating_point_v<T>) {
        return ToLogText(static_cast<double>(typed));
    } else if constexpr (requires { typed.Get()->ToString(); }) {
        return typed.Get() != nullptr ? typed->ToString() : "<null>";
    } else if constexpr (requires { typed->ToString(); }) {
        return typed != nullptr ? typed->ToString() : "<null>";
    } else {
        return ToLogText(typed);
    }
}

}  // namespace LogDetail

namespace Service {

class Logger : public ObjectImpl {
public:
    /// A child, which follows its parent's level until it is given one.
    static Ref<Logger> CreateLogger(Logger* parent, const std::string& name);
    /// Never null.
    static Logger* const sDefaultLogger;

    int GetLevel() const;
    void SetLevel(int level);
    /// A line of a level is written when the logger's level is at least that.
    bool IsEnabled(int level) const { return level <= GetLevel(); }
    const std::string& GetName() const;

    /// "%1" to "%9" stand for the arguments. One without an argument, and any other "%", stay as they are.
    /// An argument that can't be shown is no failure of the caller's: the line says so.
    template <class... Arguments>
    void Log(LogLevel level, std::string_view text, const Arguments&... arguments) const {
        if (!IsEnabled(level)) return;
        const LogDetail::Argument list[] = {{static_cast<const void*>(&arguments), &LogDetail::Render<Arguments>}...,
                                            {nullptr, nullptr}};
        Write(level, text, list, sizeof...(arguments));
    }

private:
    struct State;
    Logger(Logger* parent, std::string name);
    ~Logger() override;
    void Write(int level, std::string_view text, const LogDetail::Argument* arguments, std::size_t count) const;

    const std::unique_ptr<State> _state;
};

/// A child of the default logger; null when there is no log to write to.
Ref<Logger> CreateLogger(const std::string& name);

/// Sets a value of the calling thread's log context and returns the one before. "opID" is printed in every line.
std::string SetLogContext(const std::string& key, const std::string& value);
/// Empty when it was not set.
std::string GetLogContext(const std::string& key);
/// What each line calls the process; its name otherwise. Set it before InitApp.
void SetLoggerIdentifier(const std::string& text);
/// Accepted without effect.
void SetUsingLogFastPath(bool use);
/// Sinks are borrowed: remove one before it goes.
void AddSink(LogSink* sink);
void RemoveSink(LogSink* sink);
void FlushLog();

}  // namespace Service

/// Writes a ready line to the default logger. For libraries that log through a plain function.
void BaseLogFunc(int level, const char* text);

/// The text with its placeholders filled, as the log does it.
std::string FormatText(std::string_view text, const LogDetail::Argument* arguments, std::size_t count);
template <class... Arguments>
std::string Format(std::string_view text, const Arguments&... arguments) {
    const LogDetail::Argument list[] = {{static_cast<const void*>(&arguments), &LogDetail::Render<Arguments>}...,
                                        {nullptr, nullptr}};
    return FormatText(text, list, sizeof...(arguments));
}

}  // namespace Welmo
