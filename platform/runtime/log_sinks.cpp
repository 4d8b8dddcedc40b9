#include "platform/runtime/log_sinks.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <syslog.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <functional>
#include <memory>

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
    int syslogPriority;
};
constexpr LevelName kLevels[] = {{"error", LEVEL_ERROR, LOG_ERR},
                                 {"warning", LEVEL_WARNING, LOG_WARNING},
                                 {"info", LEVEL_INFO, LOG_INFO},
                                 {"verbose", LEVEL_VERBOSE, LOG_DEBUG},
                                 {"trivia", LEVEL_TRIVIA, LOG_DEBUG}};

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

/// A log file that is rotated when it is full. While it can't be rotated, for example because its folder is read-only
/// or the file system has no free inode, the file grows beyond its limit.
class LogFile {
public:
    /// `maxOldFiles` is the number of full files that are kept. Call TryOpen() before the first Write().
    LogFile(std::string path, std::size_t maxSize, std::size_t maxOldFiles)
        : _path(std::move(path)), _maxSize(maxSize), _maxOldFiles(maxOldFiles) {}
    ~LogFile() { ::close(_file); }
    LogFile(const LogFile&) = delete;
    LogFile& operator=(const LogFile&) = delete;

    /// Opens the file, unless it is already open. Returns false and sets `errno` if this fails.
    bool TryOpen() { return _file >= 0 || Open(); }

    /// Throws FileIOException if the text can't be written.
    void Write(std::string_view text) {
        struct stat file = {};
        if (!IsCurrent(file)) {
            // Another process has deleted or renamed the file.
            if (!Open() && file.st_nlink == 0) ThrowError();
            ::fstat(_file, &file);
        }
        const auto size = static_cast<std::size_t>(file.st_size);
        if (size + _lostSize > 0 && size + _lostSize + text.size() > _maxSize) Rotate();
        while (!text.empty()) {
            const ssize_t written = ::write(_file, text.data(), text.size());
            if (written < 0 && errno == EINTR) continue;
            if (written < 0) {
                _lostSize += text.size();
                ThrowError();
            }
            text.remove_prefix(static_cast<std::size_t>(written));
        }
    }

private:
    /// Sets `file` to the status of the open file. Returns false if the file no longer has its name.
    bool IsCurrent(struct stat& file) const {
        struct stat named = {};
        ::fstat(_file, &file);
        return ::stat(_path.c_str(), &named) == 0 && named.st_ino == file.st_ino && named.st_dev == file.st_dev;
    }

    /// Opens the file, and closes the one that was open before. If that fails, keeps the old one and returns false.
    bool Open() {
        std::error_code ignored;
        std::filesystem::create_directories(std::filesystem::path(_path).parent_path(), ignored);
        const int file = ::open(_path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0666);
        if (file < 0) return false;
        if (_file >= 0) ::close(_file);
        _file = file;
        _lostSize = 0;
        return true;
    }

    /// Does nothing while another process rotates the log. Doesn't wait for that process, because it may hang.
    void Rotate() {
        if (::lockf(_file, F_TLOCK, 0) != 0 && (errno == EAGAIN || errno == EACCES)) return;
        if (struct stat file = {}; IsCurrent(file)) {
            RotateLocked();
        } else {
            Open();  // another process has just rotated the log
        }
        [[maybe_unused]] const int result = ::lockf(_file, F_ULOCK, 0);
    }

    void RotateLocked() {
        if (_maxOldFiles == 0) {
            _lostSize = 0;
            [[maybe_unused]] const int result = ::ftruncate(_file, 0);
            return;
        }
        // Rename only the files before the first free name, so that failed attempts don't delete an old file each time.
        std::size_t last = 0;
        while (last < _maxOldFiles && ::access(GetPath(last).c_str(), F_OK) == 0) last++;
        for (std::size_t i = last; i > 0; i--) {
            if (::rename(GetPath(i - 1).c_str(), GetPath(i).c_str()) != 0) return;
        }
        if (!Open()) ::rename(GetPath(1).c_str(), _path.c_str());
    }

    /// Returns the path of an old file, such as "/var/log/pexamgmtd.1.log". Number 0 is the current file.
    std::string GetPath(std::size_t number) const {
        if (number == 0) return _path;
        return std::filesystem::path(_path).replace_extension(std::to_string(number) + ".log");
    }

    [[noreturn]] static void ThrowError() { throw FileIOException(std::strerror(errno)); }

    const std::string _path;
    const std::size_t _maxSize;
    const std::size_t _maxOldFiles;
    int _file = -1;
    /// The size of the text that couldn't be written to this file. It counts as part of the file. So if the disk is
    /// full, the log is rotated after some time, which deletes the oldest file and thereby makes room.
    std::size_t _lostSize = 0;
};

/// Formats messages, and passes them on to a function that writes them.
class OutputSink : public LogSink {
public:
    using Output = std::function<void(const LevelName& level, const std::string& text)>;
    explicit OutputSink(Output output) : _output(std::move(output)) {}

    void Write(const LogLine& line) override {
        const LevelName& level = FindLevel(line.level);
        const std::string text = System::DateTime(line.time).ToString() + " " + level.name + " " +
                                 ProcessInfo::Instance().identifier + "[" + std::to_string(getpid()) + "] [" +
                                 line.logger + (line.opId.empty() ? "" : " opID=" + line.opId) + "] " +
                                 Indent(line.text);
        try {
            _output(level, text);
        } catch (const std::exception& e) {  // for example if the disk is full
            std::fprintf(stderr, "%s (%s)\n", text.c_str(), e.what());
        }
    }

private:
    const Output _output;
};

/// Writes messages to a log file. If the file can't be opened, tries again before each message.
class FileSink : public OutputSink {
public:
    explicit FileSink(const std::shared_ptr<LogFile>& file)
        : OutputSink([file](const LevelName&, const std::string& text) { file->Write(text + "\n"); }), _file(file) {}

    bool IsReady() override { return _file->TryOpen(); }

private:
    const std::shared_ptr<LogFile> _file;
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
    const auto file = std::make_shared<LogFile>(System::RealPath(path), ReadSize(section, "maxFileSize", 524288),
                                                ReadSize(section, "maxFileNum", 5) - 1);
    if (!file->TryOpen()) {
        std::fprintf(stderr, "Can't open the log file %s: %s\n", path.c_str(), std::strerror(errno));
    }
    Service::AddSink(new FileSink(file));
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
        ::openlog(info.identifier.c_str(), 0, LOG_USER);
        AddSink(new OutputSink([](const LevelName& level, const std::string& text) {
            ::syslog(level.syslogPriority, "%s", text.c_str());
        }));
    }
    if (section->GetBool("outputToConsole", false)) {
        AddSink(new OutputSink([](const LevelName&, const std::string& text) {
            std::fprintf(stdout, "%s\n", text.c_str());
            std::fflush(stdout);
        }));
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
