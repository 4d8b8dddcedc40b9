#include "platform/runtime/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <mutex>

#include "platform/runtime/exception.h"

namespace Welmo::System {

namespace {

struct Prefix {
    static Prefix& Instance() {
        static Prefix* const prefix = new Prefix;
        return *prefix;
    }
    Prefix() {
        if (const char* folder = std::getenv("PEXA_ROOT")) Set(folder);
    }
    void Set(const std::string& folder) {
        // Don't simplify the path, because "link/.." means the parent of the link's target.
        path = folder.empty() ? "" : std::filesystem::absolute(folder).string();
        while (path.ends_with('/')) path.pop_back();
    }
    std::mutex lock;
    std::string path;
};

constexpr std::string_view kMovedTrees[] = {"/etc/orvanta", "/var/log", "/var/run", "/bvfs/volumes"};

[[noreturn]] void ThrowFileError(const char* action, const std::string& path, int error) {
    const std::string text = std::string("Can't ") + action + " " + path + ": " + std::strerror(error);
    if (error == ENOENT || error == ENOTDIR) throw FileIONotFoundException(text);
    if (error == EEXIST) throw FileIOExistsException(text);
    throw FileIOException(text);
}

/// Waits until the file's data has reached the disk. Returns an error code, or 0 on success. If the file system doesn't
/// support this, returns 0 at once.
int SyncFile(int file) {
    if (fsync(file) == 0 || errno == EINVAL || errno == ENOTSUP || errno == ENOSYS) return 0;
    return errno;
}

class FileDescriptor {
public:
    FileDescriptor(const std::string& path, int flags, const char* action)
        : _descriptor(open(RealPath(path).c_str(), flags | O_CLOEXEC, 0666)) {
        if (_descriptor < 0) ThrowFileError(action, path, errno);
    }
    ~FileDescriptor() { Close(); }
    FileDescriptor(const FileDescriptor&) = delete;
    FileDescriptor& operator=(const FileDescriptor&) = delete;

    int Get() const { return _descriptor; }
    int Close() {
        const int result = _descriptor >= 0 ? close(_descriptor) : 0;
        _descriptor = -1;
        return result;
    }

private:
    int _descriptor;
};

class PlainWriter : public FileWriter {
public:
    PlainWriter(const std::string& path, bool onlyNew)
        : _path(path), _file(path, O_WRONLY | O_CREAT | (onlyNew ? O_EXCL : O_TRUNC), "write") {}

    void Write(std::string_view bytes) override {
        while (!bytes.empty()) {
            const ssize_t written = write(_file.Get(), bytes.data(), bytes.size());
            if (written < 0 && errno == EINTR) continue;
            if (written < 0) ThrowFileError("write", _path, errno);
            bytes.remove_prefix(static_cast<std::size_t>(written));
        }
    }
    void Flush() override {
        if (const int error = SyncFile(_file.Get()); error != 0) ThrowFileError("write", _path, error);
    }
    void Close() override {
        if (_file.Get() < 0) return;
        // Remember the error of fsync() here, because the system reports it only once. A second call would succeed,
        // although data was lost.
        const int flushError = SyncFile(_file.Get());
        const int closeError = _file.Close() != 0 ? errno : 0;
        if (flushError != 0 || closeError != 0) {
            ThrowFileError("write", _path, flushError != 0 ? flushError : closeError);
        }
    }

private:
    const std::string _path;
    FileDescriptor _file;
};

class PlainReader : public FileReader {
public:
    explicit PlainReader(const std::string& path) : _path(path), _file(path, O_RDONLY, "read") {}

    std::string Read(std::size_t count) override {
        std::string bytes(count, '\0');
        ssize_t size = 0;
        do {
            size = read(_file.Get(), bytes.data(), count);
        } while (size < 0 && errno == EINTR);
        if (size < 0) ThrowFileError("read", _path, errno);
        bytes.resize(static_cast<std::size_t>(size));
        return bytes;
    }

private:
    const std::string _path;
    FileDescriptor _file;
};

class BufferedWriter : public FileWriter {
public:
    BufferedWriter(FileWriter* writer, std::size_t size) : _writer(writer), _size(size) { _buffer.reserve(size); }

    void Write(std::string_view bytes) override {
        if (_buffer.size() + bytes.size() > _size) Drain();
        if (bytes.size() > _size) {
            _writer->Write(bytes);
        } else {
            _buffer += bytes;
        }
    }
    void Flush() override {
        Drain();
        _writer->Flush();
    }
    void Close() override {
        Drain();
        _writer->Close();
    }

private:
    void Drain() {
        if (_buffer.empty()) return;
        _writer->Write(_buffer);
        _buffer.clear();
    }

    const Ref<FileWriter> _writer;
    const std::size_t _size;
    std::string _buffer;
};

}  // namespace

void SetRootPrefix(const std::string& folder) {
    std::lock_guard guard(Prefix::Instance().lock);
    Prefix::Instance().Set(folder);
}

std::string RealPath(const std::string& path) {
    for (const std::string_view tree : kMovedTrees) {
        if (path.starts_with(tree) && (path.size() == tree.size() || path[tree.size()] == '/')) {
            std::lock_guard guard(Prefix::Instance().lock);
            return Prefix::Instance().path + path;
        }
    }
    return path;
}

bool File::Exists() const {
    std::error_code error;
    return std::filesystem::exists(RealPath(_path), error);
}

bool File::IsDirectory() const {
    std::error_code error;
    return std::filesystem::is_directory(RealPath(_path), error);
}

void File::Delete() const {
    if (unlink(RealPath(_path).c_str()) != 0 && errno != ENOENT) ThrowFileError("delete", _path, errno);
}

bool File::CreateDirectory(bool withParents) const {
    std::error_code error;
    const std::string path = RealPath(_path);
    withParents ? std::filesystem::create_directories(path, error) : std::filesystem::create_directory(path, error);
    return IsDirectory();
}

void CreateFolderOf(const std::string& path) {
    const std::string folder = std::filesystem::path(path).parent_path();
    std::error_code error;
    std::filesystem::create_directories(RealPath(folder), error);
    if (error) ThrowFileError("create", folder, error.value());
}

Ref<FileWriter> SystemFactory::CreateFileWriter(const std::string& path, int flag) {
    return Ref<FileWriter>(new PlainWriter(path, flag == 1));
}

Ref<FileReader> SystemFactory::CreateFileReader(const std::string& path) {
    return Ref<FileReader>(new PlainReader(path));
}

void ReplaceFile(const std::string& newPath, const std::string& path) {
    const std::filesystem::path real = RealPath(path);
    if (rename(RealPath(newPath).c_str(), real.c_str()) != 0) ThrowFileError("replace", path, errno);
    // The rename has already succeeded, so ignore errors when the folder is written to disk.
    const int folder = open(real.parent_path().c_str(), O_RDONLY | O_CLOEXEC);
    if (folder >= 0) {
        fsync(folder);
        close(folder);
    }
}

std::string ReadAll(FileReader& reader) {
    constexpr std::size_t kStep = 65536;
    std::string all;
    for (std::string part = reader.Read(kStep); !part.empty(); part = reader.Read(kStep)) all += part;
    return all;
}

std::string ReadFile(const std::string& path) {
    PlainReader reader(path);
    return ReadAll(reader);
}

std::optional<std::string> ReadLink(const std::string& path) {
    std::error_code error;
    const std::filesystem::path target = std::filesystem::read_symlink(RealPath(path), error);
    if (error) return std::nullopt;
    return target.string();
}

std::string GetCanonicalPath(const std::string& path) {
    const std::string real = RealPath(path);
    const std::string prefix = real.substr(0, real.size() - path.size());
    std::error_code error;
    std::string canonical = std::filesystem::weakly_canonical(real, error).string();
    if (error) return path;
    const std::string canonicalPrefix = prefix.empty() ? "" : std::filesystem::weakly_canonical(prefix, error).string();
    if (!canonicalPrefix.empty() && canonical.starts_with(canonicalPrefix + "/")) {
        canonical.erase(0, canonicalPrefix.size());
    }
    return canonical;
}

}  // namespace Welmo::System

Welmo::Ref<Welmo::System::FileWriter> Welmo::CreateBufferedWriter(System::FileWriter* writer, std::size_t size) {
    return {new System::BufferedWriter(writer, size)};
}
