/*
 * Checks that a file writer tolerates file systems that can't sync but reports real I/O errors.
 * The test program has its own fsync(), which fails with an error that the test picks, and the
 * test counts how many of Flush() and Close() throw.
 */
#include "platform/runtime/files.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

#include "platform/runtime/testing/root_folder.h"

namespace {
int fsyncError = 0;
}

// Replaces the system's function in this test program. Fails with `fsyncError` unless that is 0.
extern "C" int fsync(int file) {
    // Ask the kernel directly, because a call of fsync() would end up in this function again.
    if (fsyncError == 0) return static_cast<int>(syscall(SYS_fsync, file));
    errno = fsyncError;
    return -1;
}

namespace Welmo::System {
namespace {

TEST(FileWriter, WorksOnFileSystemsWithoutFsync) {
    const Welmo::Test::RootFolder root;
    const std::string path = root.GetPath() + "/file";
    const auto write = [&](int error) {
        fsyncError = error;
        const Ref<FileWriter> writer = SystemFactory::CreateFileWriter(path);
        writer->Write("text");
        int failures = 0;
        for (const auto finish : {&FileWriter::Flush, &FileWriter::Close}) {
            try {
                (writer.Get()->*finish)();
            } catch (const FileIOException&) {
                ++failures;
            }
        }
        EXPECT_EQ(ReadFile(path), "text");
        return failures;
    };
    for (const int error : {EINVAL, ENOTSUP, ENOSYS}) EXPECT_EQ(write(error), 0) << std::strerror(error);
    // Flush() and Close() must each throw, which makes 2.
    for (const int error : {EIO, ENOSPC}) EXPECT_EQ(write(error), 2) << std::strerror(error);
}

}  // namespace
}  // namespace Welmo::System
