// Files of the host, and the folder under which a test or a demonstration keeps them.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/runtime/exception.h"
#include "platform/runtime/object.h"

namespace Welmo {
WELMO_SIMPLE_EXCEPTION(FileIOExistsException, FileIOException);
}

namespace Welmo::System {

/// Moves /etc/orvanta, /var/log, /var/run and /bvfs/volumes below this folder, and nothing else. Until it is called,
/// the variable PEXA_ROOT says so. Paths that callers see and the log shows stay without the prefix.
void SetRootPrefix(const std::string& folder);
/// Where a path of the host lies on disk.
std::string RealPath(const std::string& path);

class File : public ObjectImpl {
public:
    explicit File(std::string path) : _path(std::move(path)) {}
    const std::string& GetPath() const { return _path; }
    bool Exists() const;
    bool IsDirectory() const;
    /// Throws FileIOException when it fails; deleting what isn't there is no failure.
    void Delete() const;
    /// With its parents when the flag is set. False when it can't be made; a folder that exists is fine.
    bool CreateDirectory(bool withParents) const;

private:
    const std::string _path;
};

/// Errors are FileIOException with the path and the reason, a missing folder or file FileIONotFoundException.
class FileWriter : public ObjectImpl {
public:
    virtual void Write(std::string_view bytes) = 0;
    /// Everything written so far is on disk afterwards.
    virtual void Flush() = 0;
    /// Flushes too, and closes in any case. A writer that is dropped closes without a word.
    virtual void Close() = 0;
};

class FileReader : public ObjectImpl {
public:
    /// At most that many bytes; empty at the end.
    virtual std::string Read(std::size_t count) = 0;
};

namespace SystemFactory {
inline Ref<File> CreateFile(const std::string& path) { return Ref<File>(new File(path)); }
/// Flag 1: throws FileIOExistsException when the file exists already. Otherwise the file is emptied first.
Ref<FileWriter> CreateFileWriter(const std::string& path, int flag = 0);
Ref<FileReader> CreateFileReader(const std::string& path);
}  // namespace SystemFactory

/// Makes the folder of that file where it is missing, with its parents. Throws FileIOException.
void CreateFolderOf(const std::string& path);
/// Gives a closed file its final name, in place of an older file of that name. Throws FileIOException.
void ReplaceFile(const std::string& newPath, const std::string& path);

/// All that the reader has left.
std::string ReadAll(FileReader& reader);
/// The whole file.
std::string ReadFile(const std::string& path);
/// The target of a link; none when the path is no link.
std::optional<std::string> ReadLink(const std::string& path);
/// Without ".", "..", doubled slashes and links. The file may be missing.
std::string GetCanonicalPath(const std::string& path);

}  // namespace Welmo::System

namespace Welmo {
/// Gathers small writes. What is neither flushed nor closed is lost.
Ref<System::FileWriter> CreateBufferedWriter(System::FileWriter* writer, std::size_t size = 4096);
}  // namespace Welmo
