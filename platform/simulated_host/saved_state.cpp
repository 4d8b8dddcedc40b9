#include "platform/simulated_host/saved_state.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <boost/json.hpp>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <system_error>

#include "platform/runtime/files.h"
#include "platform/runtime/on_exit.h"
#include "platform/simulated_host/fields.h"

namespace SimulatedHost {
namespace {

[[noreturn]] void ThrowErrno() { throw std::system_error(errno, std::generic_category()); }

int Open(const std::string& path, int flags) {
    int file = open(path.c_str(), flags | O_CLOEXEC, 0600);
    if (file < 0) ThrowErrno();
    return file;
}

std::string ReadFile(int file) {
    std::string text;
    char buffer[4096];
    while (ssize_t count = read(file, buffer, sizeof buffer)) {
        if (count > 0) {
            text.append(buffer, static_cast<size_t>(count));
        } else if (errno != EINTR) {
            ThrowErrno();
        }
    }
    return text;
}

void WriteFile(int file, std::string_view text) {
    while (!text.empty()) {
        ssize_t count = write(file, text.data(), text.size());
        if (count >= 0) {
            text.remove_prefix(static_cast<size_t>(count));
        } else if (errno != EINTR) {
            ThrowErrno();
        }
    }
    if (fsync(file) != 0) ThrowErrno();
}

}  // namespace

void StateFile::Fail(const std::string& action, const std::string& reason) const {
    throw HostCtl::Lib::Pexa::PexaCtlException("The simulated host's state " + _path + " " + action + ": " + reason);
}

HostState StateFile::Load() const {
    try {
        int file = open(Welmo::System::RealPath(_path).c_str(), O_RDONLY | O_CLOEXEC);
        if (file < 0 && errno == ENOENT) return MakeDefaultHost();
        if (file < 0) ThrowErrno();
        Welmo::OnExit closing([&] { close(file); });
        HostState state;
        ReadFields(boost::json::parse(ReadFile(file)), state);
        CheckState(state);
        return state;
    } catch (const boost::system::system_error& e) {
        Fail("is damaged", e.code().message());
    } catch (const std::exception& e) {
        Fail("can't be used", e.what());
    }
}

void StateFile::Save(HostState& state) const {
    const std::string path = Welmo::System::RealPath(_path);
    const std::string newPath = path + ".new";
    try {
        int file = Open(newPath, O_WRONLY | O_CREAT | O_TRUNC);
        Welmo::OnExit closing([&] { close(file); });
        WriteFile(file, boost::json::serialize(WriteFields(state)));
        if (rename(newPath.c_str(), path.c_str()) != 0) ThrowErrno();
    } catch (const std::exception& e) {
        unlink(newPath.c_str());
        Fail("can't be saved", e.what());
    }
    // The new state counts from here on, so a folder that can't be flushed is no failure any more.
    int folder = open(std::filesystem::path(path).parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder >= 0) {
        fsync(folder);
        close(folder);
    }
}

bool StateFile::Lock() {
    if (IsLocked()) return true;
    try {
        // A file of its own, because saving replaces the state's.
        const std::string path = Welmo::System::RealPath(_path + ".lock");
        std::filesystem::create_directories(std::filesystem::path(path).parent_path());
        int file = Open(path, O_RDWR | O_CREAT);
        if (flock(file, LOCK_EX | LOCK_NB) == 0) {
            _lock = file;
            return true;
        }
        int error = errno;
        close(file);
        if (error == EWOULDBLOCK) return false;
        throw std::system_error(error, std::generic_category());
    } catch (const std::exception& e) {
        Fail("can't be locked", e.what());
    }
}

void StateFile::Unlock() {
    if (IsLocked()) close(_lock);
    _lock = -1;
}

}  // namespace SimulatedHost
