#include "platform/runtime/log_sinks.h"

#include <spdlog/sinks/rotating_file_sink.h>
#include <spdlog/sinks/stdout_sinks.h>
#include <spdlog/sinks/syslog_sink.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <memory>

#include "platform/runtime/application.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/files.h"
#include "platform/runtime/string_util.h"

namespace Welmo {

namespace {

std::string& Identifier() {
    static std::string* const identifier = new std::string;
    return *identifier;
}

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

/// A line through one of the library's sinks, in our form.
class OutputSink : public LogSink {
public:
    explicit OutputSink(std::shared_ptr<spdlog::sinks::sink> sink) : _sink(std::move(sink)) {
        _sink->set_pattern("%v");
    }

    void Write(const LogLine& line) override {
        const LevelName& level = FindLevel(line.level);
        std::string text = System::DateTime(line.time).ToString() + " " + level.name + " " + Identifier() + "[" +
                           std::to_string(getpid()) + "] [" + line.logger +
                           (line.opId.empty() ? "" : " opID=" + line.opId) + "] " + line.text;
        spdlog::details::log_msg message("", level.sinkLevel, text);
        try {
            _sink->log(message);
            if (line.level <= LEVEL_WARNING) _sink->flush();
        } catch (const std::exception& e) {  // a full disk: the line still reaches somebody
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
    return static_cast<int>(section.GetInt("level", LEVEL_INFO));
}

}  // namespace

namespace Service {

void SetLoggerIdentifier(const std::string& text) { Identifier() = text; }

void SetAppInfo(const std::string& name, const std::string&, const std::string&, int) {
    if (Identifier().empty()) Identifier() = name;
}

void StartConfiguredLog(const ConfigNode* section) {
    if (section == nullptr) return;
    Logger::sDefaultLogger->SetLevel(ReadLevel(*section));
    // The sinks live as long as the process: late threads still write.
    if (section->GetBool("outputToFiles", false)) {
        const std::string folder = section->GetString("directory", "/var/log/");
        const std::string path =
            folder + (folder.ends_with('/') ? "" : "/") + section->GetString("name", "log") + ".log";
        try {
            AddSink(new OutputSink(std::make_shared<spdlog::sinks::rotating_file_sink_mt>(
                System::RealPath(path), static_cast<std::size_t>(section->GetInt("maxFileSize", 524288)),
                static_cast<std::size_t>(section->GetInt("maxFileNum", 5)))));
        } catch (const std::exception& e) {
            std::fprintf(stderr, "No log in %s: %s\n", path.c_str(), e.what());
        }
    }
    if (section->GetBool("outputToSyslog", false)) {
        AddSink(new OutputSink(std::make_shared<spdlog::sinks::syslog_sink_mt>(Identifier(), 0, LOG_USER, true)));
    }
    if (section->GetBool("outputToConsole", false)) {
        AddSink(new OutputSink(std::make_shared<spdlog::sinks::stdout_sink_mt>()));
    }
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
