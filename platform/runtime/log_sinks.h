// The destinations of the log: files, syslog, the console, or the memory of a test.
#pragma once

#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "platform/runtime/config.h"
#include "platform/runtime/log.h"

namespace Welmo::Service {

/// Starts to write the log to the destinations that are enabled in `section`. If `section` is null or enables none,
/// only warnings and errors are written, to standard error. If the log file can't be opened, the reason is written to
/// standard error once, and each message tries to open the file again.
///
/// The section's settings are "level", "outputToFiles", "outputToSyslog", "outputToConsole", "directory", "name",
/// "maxFileSize" (in bytes) and "maxFileNum" (including the current file).
void StartConfiguredLog(const ConfigNode* section);

}  // namespace Welmo::Service

namespace Welmo::Test {

/// Records all messages that are logged while this object exists.
class LogCapture : public LogSink {
public:
    LogCapture() { Service::AddSink(this); }
    ~LogCapture() override { Service::RemoveSink(this); }
    LogCapture(const LogCapture&) = delete;
    LogCapture& operator=(const LogCapture&) = delete;

    void Write(const LogLine& line) override;

    std::vector<LogLine> Lines() const;
    /// Returns the first message that contains `text`, or an empty one if there is none.
    LogLine Find(std::string_view text) const;
    /// Returns the number of messages that contain `text`.
    int Count(std::string_view text) const;
    void Clear();

private:
    mutable std::mutex _lock;
    std::vector<LogLine> _lines;
};

}  // namespace Welmo::Test
