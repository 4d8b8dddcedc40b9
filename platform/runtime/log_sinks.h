// Where the log goes: files, syslog, the console, or a test's memory.
#pragma once

#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "platform/runtime/config.h"
#include "platform/runtime/log.h"

namespace Welmo::Service {

/// Opens the sinks that the section asks for ("directory", "name", "level", "outputToFiles", "outputToSyslog",
/// "outputToConsole", "maxFileSize" in bytes, "maxFileNum" with the current one). Without a section, warnings go to
/// standard error. A file that can't be opened is no reason not to start: the reason goes to standard error.
void StartConfiguredLog(const ConfigNode* section);

}  // namespace Welmo::Service

namespace Welmo::Test {

/// Keeps every line written while it lives.
class LogCapture : public LogSink {
public:
    LogCapture() { Service::AddSink(this); }
    ~LogCapture() override { Service::RemoveSink(this); }
    LogCapture(const LogCapture&) = delete;
    LogCapture& operator=(const LogCapture&) = delete;

    void Write(const LogLine& line) override;

    std::vector<LogLine> Lines() const;
    /// The first line that contains the text; its text is empty when there is none.
    LogLine Find(std::string_view text) const;
    /// How many lines contain it.
    int Count(std::string_view text) const;
    void Clear();

private:
    mutable std::mutex _lock;
    std::vector<LogLine> _lines;
};

}  // namespace Welmo::Test
