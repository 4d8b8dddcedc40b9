#include "platform/runtime/log_sinks.h"

#include <fcntl.h>
#include <spdlog/sinks/basic_file_sink.h>
#include <spdlog/sinks/rotating_file_sink.h>
#include <spdlog/sinks/stdout_sinks.h>
#include <spdlog/sinks/syslog_sink.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <mutex>

#include "platform/runtime/application.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/files.h"
#include "platform/runtime/string_util.h"

namespace Welmo {

namespace {

/// The name and version of the process. They are set before the application starts, and only read after that.
struct ProcessInfo {
    static ProcessInfo& Instance() {
        static auto* const info = new ProcessInfo;
        return *info;
    }
    std::string identifier;
    std::string product;
};

struct LevelName {
    const char* name;
    int level;
    spdlog::level::level_enum sinkLevel;
};
constexpr LevelName kLevels[] = {{"error", LEVEL_ERROR, spdlog::level::err},
                                 {"warning", LEVEL_WARNING, spdlog::level::warn},
                                 {"info", LEVEL_INFO, spdlog::level::info},
                                 {"verbose", LEVEL_VERBOSE, spdlog::level::debug},
                                 {"trivia", LEVEL_TRIVIA, spdlog::level::trace}};

const LevelName& FindLevel(int level) {
    for (const LevelName& known : kLevels) {
        if (level <= known.level) return known;
    }
    return kLevels[std::size(kLevels) - 1];
}

/// Indents all lines after the first, so that a message can't contain a line that looks like another message.
std::string Indent(const std::string& text) {
    std::string indented;
    for (const char c : text) {
        indented += c;
        if (c == '\n') indented += "    ";
    }
    return indented;
}

/// A log file that is rotated when it is full. If its folder isn't writable, the file grows without a limit: spdlog
/// couldn't rename it, and would delete its contents.
class LogFile : public spdlog::sinks::base_sink<std::mutex> {
public:
    LogFile(std::string path, std::size_t maxSize, std::size_t maxFiles)
        : _path(std::move(path)),
          _folder(std::filesystem::path(_path).parent_path()),
          _rotating(new spdlog::sinks::rotating_file_sink_st(_path, maxSize, maxFiles)) {
        _rotating->set_pattern("%v");
    }

private:
    void sink_it_(const spdlog::details::log_msg& message) override {
        if (!_appending && ::faccessat(AT_FDCWD, _folder.c_str(), W_OK, AT_EACCESS) != 0) {
            _appending = std::make_unique<spdlog::sinks::basic_file_sink_st>(_path);
            _appending->set_pattern("%v");
        }
        GetSink().log(message);
    }
    void flush_() override { GetSink().flush(); }
    spdlog::sinks::sink& GetSink() const { return _appending ? *_appending : *_rotating; }

    const std::string _path;
    const std::string _folder;
    const std::unique_ptr<spdlog::sinks::sink> _rotating;
    std::unique_ptr<spdlog::sinks::sink> _appending;
};

/// Formats a message, and passes it on to a sink of spdlog.
class OutputSink : public LogSink {
public:
    explicit OutputSink(std::shared_ptr<spdlog::sinks::sink> sink) : _sink(std::move(sink)) {
        _sink->set_pattern("%v");
    }

    void Write(const LogLine& line) override {
        const LevelName& level = FindLevel(line.level);
        const std::string text = System::DateTime(line.time).ToString() + " " + level.name + " " +
                                 ProcessInfo::Instance().identifier + "[" + std::to_string(getpid()) + "] [" +
                                 line.logger + (line.opId.empty() ? "" : " opID=" + line.opId) + "] " +
                                 Indent(line.text);
        const spdlog::details::log_msg message("", level.sinkLevel, text);
        try {
            _sink->log(message);
            _sink->flush();                  // flush each message, because the last ones before a crash matter most
        } catch (const std::exception& e) {  // for example if the disk is full
            std::fprintf(stderr, "%s (%s)\n", text.c_str(), e.what());
        }
    }
    void Flush() override { _sink->flush(); }

private:
    const std::shared_ptr<spdlog::sinks::sink> _sink;
};

int ReadLevel(const Service::ConfigNode& section) {
    const std::string text = section.GetString("level");
    for (const LevelName& known : kLevels) {
        if (text == known.name) return known.level;
    }
    try {
        return text.empty() ? LEVEL_INFO : static_cast<int>(StringUtil::ParseInt(text));
    } catch (const Exception&) {
        std::string names;
        for (const LevelName& known : kLevels) names += std::string(names.empty() ? "" : ", ") + known.name;
        Service::Logger::sDefaultLogger->Log(
            LEVEL_WARNING,
            "The setting log/level is \"%1\", but must be one of these: %2. The level \"info\" is used instead.", text,
            names);
        return LEVEL_INFO;
    }
}

/// Returns the default if the setting is missing or isn't a number above 0.
std::size_t ReadSize(const Service::ConfigNode& section, const std::string& key, std::size_t defaultValue) {
    const std::int64_t value = section.GetInt(key, static_cast<std::int64_t>(defaultValue));
    return value > 0 ? static_cast<std::size_t>(value) : defaultValue;
}

void OpenFile(const Service::ConfigNode& section) {
    const std::string folder = section.GetString("directory", "/var/log/");
    const std::string path = folder + (folder.ends_with('/') ? "" : "/") + section.GetString("name", "log") + ".log";
    try {
        // spdlog doesn't count the current file, but the setting does.
        Service::AddSink(new OutputSink(std::make_shared<LogFile>(
            System::RealPath(path), ReadSize(section, "maxFileSize", 524288), ReadSize(section, "maxFileNum", 5) - 1)));
    } catch (const std::exception& e) {
        std::fprintf(stderr, "Can't open the log file %s: %s\n", path.c_str(), e.what());
    }
}

}  // namespace

namespace Service {

void SetLoggerIdentifier(const std::string& text) { ProcessInfo::Instance().identifier = text; }

void SetAppInfo(const std::string& name, const std::string& version, const std::string& build, int) {
    ProcessInfo& info = ProcessInfo::Instance();
    if (info.identifier.empty()) info.identifier = name;
    info.product = name + " " + version + (build.empty() ? "" : " build " + build);
}

void StartConfiguredLog(const ConfigNode* section) {
    if (section == nullptr) return;
    Logger::sDefaultLogger->SetLevel(ReadLevel(*section));
    // The sinks are never deleted, because threads may log until the process has ended.
    const ProcessInfo& info = ProcessInfo::Instance();
    if (section->GetBool("outputToFiles", false)) OpenFile(*section);
    if (section->GetBool("outputToSyslog", false)) {
        AddSink(new OutputSink(std::make_shared<spdlog::sinks::syslog_sink_mt>(info.identifier, 0, LOG_USER, true)));
    }
    if (section->GetBool("outputToConsole", false)) {
        AddSink(new OutputSink(std::make_shared<spdlog::sinks::stdout_sink_mt>()));
    }
    if (!info.product.empty()) Logger::sDefaultLogger->Log(LEVEL_INFO, "%1 starts", info.product);
}

}  // namespace Service

namespace Test {

void LogCapture::Write(const LogLine& line) {
    std::lock_guard guard(_lock);
    _lines.push_back(line);
}

std::vector<LogLine> LogCapture::Lines() const {
    std::lock_guard guard(_lock);
    return _lines;
}

LogLine LogCapture::Find(std::string_view text) const {
    for (const LogLine& line : Lines()) {
        if (line.text.find(text) != std::string::npos) return line;
    }
    return {};
}

int LogCapture::Count(std::string_view text) const {
    int count = 0;
    for (const LogLine& line : Lines()) count += line.text.find(text) != std::string::npos ? 1 : 0;
    return count;
}

void LogCapture::Clear() {
    std::lock_guard guard(_lock);
    _lines.clear();
}

}  // namespace Test
}  // namespace Welmo
