/*
 * Turns log calls into lines of text and hands them to the registered sinks. A logger fills in the
 * arguments, shortens the text, adds the time and the calling thread's "opID", and then writes to
 * all ready sinks under one lock. If no sink is ready, or if a sink logs while it writes, the line
 * goes to a fallback that prints only warnings and errors. Loggers without a level of their own
 * use that of their nearest ancestor with one.
 */
#include "platform/runtime/log.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdio>
#include <map>
#include <mutex>
#include <vector>

#include "platform/runtime/clock.h"
#include "platform/runtime/on_exit.h"

namespace Welmo {

std::string ToLogText(const char* text) { return text != nullptr ? text : "<null>"; }
std::string ToLogText(std::string_view text) { return std::string(text); }
std::string ToLogText(const std::string& text) { return text; }
std::string ToLogText(bool value) { return value ? "true" : "false"; }
std::string ToLogText(long long value) { return std::to_string(value); }
std::string ToLogText(unsigned long long value) { return std::to_string(value); }
std::string ToLogText(double value) {
    char buffer[64];
    // to_chars() writes no terminating zero, so the string must end at the pointer that it
    // returns.
    return {buffer, std::to_chars(buffer, buffer + sizeof(buffer), value).ptr};
}
std::string ToLogText(const void* address) {
    if (address == nullptr) return "<null>";
    char buffer[32];
    std::snprintf(buffer, sizeof(buffer), "%p", address);
    return buffer;
}
std::string ToLogText(const std::exception& exception) { return exception.what(); }
std::string ToLogText(const Object* object) { return object != nullptr ? object->ToString() : "<null>"; }

std::string FormatText(std::string_view text, const LogDetail::Argument* arguments, std::size_t count) {
    std::string line;
    line.reserve(text.size() + 16 * count);
    for (std::size_t i = 0; i < text.size(); i++) {
        // With two arguments, "%2" gives index 1 and is replaced, while "%3" gives 2 and stays as
        // it is. "%0" gives -1, which wraps to a huge index and stays too.
        const std::size_t index =
            text[i] == '%' && i + 1 < text.size() ? static_cast<std::size_t>(text[i + 1] - '1') : count;
        if (index < count && index < 9) {
            // The inserted text isn't scanned again, so a "%1" inside an argument stays unchanged.
            line += arguments[index].render(arguments[index].value);
            i++;
        } else {
            line += text[i];
        }
    }
    return line;
}

namespace Service {

namespace {

/// Writes warnings and errors to standard error while no other sink is registered and ready.
class FallbackSink : public LogSink {
public:
    void Write(const LogLine& line) override {
        if (line.level <= LEVEL_WARNING) std::fprintf(stderr, "%s: %s\n", line.logger.c_str(), line.text.c_str());
    }
};

struct Sinks {
    static Sinks& Instance() {
        // Never deleted, so that threads can still log while the process destroys its static
        // objects.
        static Sinks* const sinks = new Sinks;
        return *sinks;
    }
    std::recursive_mutex lock;  // recursive, because a sink may log a message while it writes another
    std::vector<LogSink*> list;
    FallbackSink fallback;
    // Guarded by `lock`. Because only the thread that holds the lock can see it set, true means
    // that a sink is logging from within its own Write().
    bool writing = false;
};

/// True if the thread is ending and its log context was already destroyed. Its later messages have no context.
thread_local bool tContextIsGone = false;

std::map<std::string, std::string>* GetContext() {
    struct Context {
        ~Context() { tContextIsGone = true; }
        std::map<std::string, std::string> values;
    };
    // Test this before touching `context`, which must not be used after its destructor has run.
    // The flag itself has no destructor and stays readable.
    if (tContextIsGone) return nullptr;
    thread_local Context context;
    return &context.values;
}

// Keeps a sink's exception away from the code that logs, so that the remaining sinks still get the
// line.
void WriteToSink(LogSink& sink, const LogLine& line) {
    try {
        sink.Write(line);
    } catch (const std::exception& e) {
        std::fprintf(stderr, "%s: %s (not logged: %s)\n", line.logger.c_str(), line.text.c_str(), e.what());
    }
}

// Showing an argument can throw, for example in an object's ToString(). The message is then logged
// with its placeholders unfilled.
std::string FillLine(std::string_view text, const LogDetail::Argument* arguments, std::size_t count) {
    try {
        return FormatText(text, arguments, count);
    } catch (const std::exception& e) {
        return std::string(text) + " (an argument can't be shown: " + e.what() + ")";
    }
}

/// Removes the end of an overlong message, so that a client can't fill the log with the contents of its requests.
std::string Shorten(std::string text) {
    constexpr std::size_t kMaxSize = 64 << 10;
    if (text.size() <= kMaxSize) return text;
    // If a character of three bytes starts at 65,535, the byte at 65,536 continues it, so `end`
    // moves back to 65,535 and the whole character goes. The note about the removed bytes comes on
    // top of the limit.
    std::size_t end = kMaxSize;
    while (end > 0 && (text[end] & 0xC0) == 0x80) end--;  // keep UTF-8 characters whole
    const std::size_t removed = text.size() - end;
    text.resize(end);
    return text + "... (" + std::to_string(removed) + " more bytes)";
}

}  // namespace

struct Logger::State {
    std::string name;
    Ref<Logger> parent;
    std::atomic<int> level{-1};  // -1 means that the parent's level is used
};

Logger::Logger(Logger* parent, std::string name) : _state(new State{std::move(name), parent}) {}
Logger::~Logger() = default;

Logger* const Logger::sDefaultLogger = [] {
    auto* logger = new Logger(nullptr, "Default");
    logger->IncRef();  // never destroyed, because threads log until the process has ended
    logger->SetLevel(LEVEL_INFO);
    return logger;
}();

Ref<Logger> Logger::CreateLogger(Logger* parent, const std::string& name) {
    return Ref<Logger>(new Logger(parent != nullptr ? parent : sDefaultLogger, name));
}

int Logger::GetLevel() const {
    for (const Logger* logger = this; logger != nullptr; logger = logger->_state->parent.Get()) {
        const int level = logger->_state->level.load(std::memory_order_relaxed);
        if (level >= 0) return level;
    }
    // Reached only if neither this logger nor any ancestor has a level.
    return LEVEL_INFO;
}

// A negative level makes the logger use its parent's level again.
void Logger::SetLevel(int level) { _state->level = level; }
const std::string& Logger::GetName() const { return _state->name; }

void Logger::Write(int level, std::string_view text, const LogDetail::Argument* arguments, std::size_t count) const {
    // Build the line before taking the lock: a slow ToString() then doesn't block other threads,
    // and what it logs itself can still reach the sinks.
    const LogLine line{Clock::UtcMicros(), level, _state->name, Shorten(FillLine(text, arguments, count)),
                       GetLogContext("opID")};
    Sinks& sinks = Sinks::Instance();
    std::lock_guard guard(sinks.lock);
    // Passing a nested message to the sinks could make them log again without end.
    if (sinks.writing) {
        sinks.fallback.Write(line);
        return;
    }
    sinks.writing = true;
    // Declared after `guard`, so it is destroyed first and resets the flag while the lock is still
    // held.
    const OnExit written([&sinks] { sinks.writing = false; });
    bool isWritten = false;
    for (LogSink* sink : sinks.list) {
        if (!sink->IsReady()) continue;
        WriteToSink(*sink, line);
        // Also set if the sink threw, because WriteToSink() has then already printed the line.
        isWritten = true;
    }
    if (!isWritten) sinks.fallback.Write(line);
}

Ref<Logger> CreateLogger(const std::string& name) { return Logger::CreateLogger(Logger::sDefaultLogger, name); }

std::string SetLogContext(const std::string& key, const std::string& value) {
    auto* const context = GetContext();
    // Returns the previous value, so that the caller can restore it later. A new key starts out
    // empty.
    return context != nullptr ? std::exchange((*context)[key], value) : "";
}

std::string GetLogContext(const std::string& key) {
    const auto* const context = GetContext();
    if (context == nullptr) return "";
    const auto found = context->find(key);
    return found != context->end() ? found->second : "";
}

void SetUsingLogFastPath(bool) {}

// The list doesn't own its sinks, so a sink must stay alive until it is removed.
void AddSink(LogSink* sink) {
    std::lock_guard guard(Sinks::Instance().lock);
    Sinks::Instance().list.push_back(sink);
}

void RemoveSink(LogSink* sink) {
    // Waits until a line that another thread is writing is finished. After that, no other thread
    // uses the sink.
    std::lock_guard guard(Sinks::Instance().lock);
    std::erase(Sinks::Instance().list, sink);
}

}  // namespace Service

void BaseLogFunc(int level, const char* text) {
    // Pass the text as an argument, so that percent signs in it aren't taken for placeholders.
    Service::Logger::sDefaultLogger->Log(static_cast<LogLevel>(level), "%1", text);
}

}  // namespace Welmo
