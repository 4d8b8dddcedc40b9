// Functions and classes for the host's files. Tests and demos can keep these files below another folder.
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

/// Puts this folder in front of all paths that begin with /etc/orvanta, /var/log, /var/run or /bvfs/volumes. Other
/// paths are unchanged. Before the first call, the environment variable PEXA_ROOT is used. Of the functions in this
/// file, only RealPath() returns paths with this folder. All other arguments, results and messages contain paths
/// without it.
void SetRootPrefix(const std::string& folder);
/// Returns the path under which a file of the host is really stored, with the folder that SetRootPrefix() has set.
std::string RealPath(const std::string& path);

class File : public ObjectImpl {
public:
    explicit File(std::string path) : _path(std::move(path)) {}
    const std::string& GetPath() const { return _path; }
    bool Exists() const;
    bool IsDirectory() const;
    /// Deletes the file. Does nothing if it doesn't exist. Throws FileIOException if the file can't be deleted.
    void Delete() const;
    /// Creates the folder, and also its missing parent folders if `withParents` is true. Returns false if the folder
    /// doesn't exist after that.
    bool CreateDirectory(bool withParents) const;

private:
    const std::string _path;
};

/// Writes a file. If a call fails, it throws FileIONotFoundException for a missing file or folder, and FileIOException
/// for all other errors. The message contains the path and the reason.
class FileWriter : public ObjectImpl {
public:
    virtual void Write(std::string_view bytes) = 0;
    /// Returns after everything that was written so far has reached the disk. Some file systems don't support that. On
    /// these, returns at once.
    virtual void Flush() = 0;
    /// Flushes the file and closes it. It is closed even if flushing fails. Without this call, the destructor closes
    /// the file and ignores errors.
    virtual void Close() = 0;
};

/// Reads a file. Throws the same exceptions as FileWriter.
class FileReader : public ObjectImpl {
public:
    /// Returns at most `count` bytes, or an empty string at the end of the file.
    virtual std::string Read(std::size_t count) = 0;
};

namespace SystemFactory {
inline Ref<File> CreateFile(const std::string& path) { return Ref<File>(new File(path)); }
/// Creates a file, or empties an existing one. If `flag` is 1 and the file already exists, throws
/// FileIOExistsException.
Ref<FileWriter> CreateFileWriter(const std::string& path, int flag = 0);
Ref<FileReader> CreateFileReader(const std::string& path);
}  // namespace SystemFactory

/// Creates the folder that will contain this file, with its parent folders. Throws FileIOException if that fails.
void CreateFolderOf(const std::string& path);
/// Renames the file `newPath` to `path`, replacing any existing file. Close the new file first. Throws FileIOException
/// if the file can't be renamed.
void ReplaceFile(const std::string& newPath, const std::string& path);

/// Reads all remaining bytes.
std::string ReadAll(FileReader& reader);
/// Returns the contents of the file. Throws FileIONotFoundException if it doesn't exist, and FileIOException if it
/// can't be read.
std::string ReadFile(const std::string& path);
/// Returns the target of a symbolic link, or no value if the path isn't one.
std::optional<std::string> ReadLink(const std::string& path);
/// Returns the path without ".", "..", repeated slashes and symbolic links. The file doesn't have to exist.
std::string GetCanonicalPath(const std::string& path);

}  // namespace Welmo::System

namespace Welmo {
/// Returns a writer that buffers up to `size` bytes before passing them on to `writer`. Call Flush() or Close() at the
/// end, or the buffered bytes are lost. If Close() can't write them, it throws, and `writer` stays open until
/// destroyed.
Ref<System::FileWriter> CreateBufferedWriter(System::FileWriter* writer, std::size_t size = 4096);
}  // namespace Welmo
