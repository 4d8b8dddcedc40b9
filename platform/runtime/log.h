// The log. Messages may contain numbered placeholders, such as "%1 is called %2 times". They are filled in only if the
// message is written.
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

/// Log levels, from the most important to the least important messages.
enum LogLevel : int { LEVEL_ERROR = 3, LEVEL_WARNING = 4, LEVEL_INFO = 5, LEVEL_VERBOSE = 6, LEVEL_TRIVIA = 7 };

/// These functions return a value as text for log messages. To log another type, declare an overload next to that type.
std::string ToLogText(const char* text);
std::string ToLogText(std::string_view text);
std::string ToLogText(const std::string& text);
std::string ToLogText(bool value);
std::string ToLogText(long long value);
std::string ToLogText(unsigned long long value);
std::string ToLogText(double value);
std::string ToLogText(const void* address);
std::string ToLogText(const std::exception& exception);
/// Returns "<null>" if `object` is null.
std::string ToLogText(const Object* object);

struct LogLine {
    std::int64_t time;  // microseconds since 1970-01-01 00:00 UTC
    int level;
    std::string logger;
    std::string text;
    std::string opId;
};

/// Receives all messages that are written to the log, for example to store them in a file. Write() is never called by
/// two threads at the same time.
class LogSink {
public:
    virtual ~LogSink() = default;
    /// Returns false if messages can't be written at the moment. In that case, Write() isn't called.
    virtual bool IsReady() { return true; }
    virtual void Write(const LogLine& line) = 0;
};

namespace LogDetail {

/// A reference to an argument of a log message, with the function that turns it into text.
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
    /// Creates a logger. It uses the level of its parent until it gets its own. A null `parent` means the default
    /// logger.
    static Ref<Logger> CreateLogger(Logger* parent, const std::string& name);
    /// The ancestor of all other loggers. Never null.
    static Logger* const sDefaultLogger;

    int GetLevel() const;
    void SetLevel(int level);
    /// Returns whether the logger writes messages of this level.
    bool IsEnabled(int level) const { return level <= GetLevel(); }
    const std::string& GetName() const;

    /// Writes a message. "%1" to "%9" are replaced by the arguments. Placeholders without an argument, and all other
    /// "%", are kept. If an argument can't be converted to text, the message says so, and no exception is thrown. The
    /// end of a message that is longer than 64 KB isn't written.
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

/// Creates a logger whose parent is the default logger. Check the result, because other implementations of the platform
/// may return null.
Ref<Logger> CreateLogger(const std::string& name);

/// Sets a value in the calling thread's log context, and returns the old value. The value of "opID" appears in every
/// line that the thread logs.
std::string SetLogContext(const std::string& key, const std::string& value);
/// Returns a value of the calling thread's log context, or an empty string if it isn't set.
std::string GetLogContext(const std::string& key);
/// Sets the name of the process in log lines. The default is the name from SetAppInfo(). Call this before InitApp().
void SetLoggerIdentifier(const std::string& text);
/// Has no effect.
void SetUsingLogFastPath(bool use);
/// Adds a receiver of log messages. The caller still owns `sink`, and must call RemoveSink() before destroying it.
void AddSink(LogSink* sink);
void RemoveSink(LogSink* sink);

}  // namespace Service

/// Writes a message without placeholders to the default logger. This is a plain function, so that libraries can take a
/// pointer to it.
void BaseLogFunc(int level, const char* text);

/// Replaces the placeholders in `text`, in the same way as Logger::Log().
std::string FormatText(std::string_view text, const LogDetail::Argument* arguments, std::size_t count);
template <class... Arguments>
std::string Format(std::string_view text, const Arguments&... arguments) {
    const LogDetail::Argument list[] = {{static_cast<const void*>(&arguments), &LogDetail::Render<Arguments>}...,
                                        {nullptr, nullptr}};
    return FormatText(text, list, sizeof...(arguments));
}

}  // namespace Welmo
