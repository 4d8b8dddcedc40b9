#include "platform/simulated_host/saved_state.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <boost/json.hpp>
#include <cerrno>
#include <filesystem>
#include <system_error>

#include "platform/runtime/files.h"
#include "platform/simulated_host/fields.h"

namespace SimulatedHost {

using Welmo::System::File;
using Welmo::System::RealPath;

namespace {

/// Creates an empty file that only the current user can read, because the state contains keys.
void CreatePrivateFile(const std::string& path) {
    File(path).Delete();
    const int file = open(RealPath(path).c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (file >= 0) close(file);
}

}  // namespace

void StateFile::Fail(const std::string& action, const std::string& reason) const {
    throw HostCtl::Lib::Pexa::PexaCtlException("The state file of the simulated host, " + _path + ", " + action + ": " +
                                               reason);
}

Host StateFile::Load() const {
    // API clients can send names that aren't UTF-8. Save() writes them unchanged.
    boost::json::parse_options options;
    options.allow_invalid_utf8 = true;
    try {
        Host state;
        ReadFields(boost::json::parse(Welmo::System::ReadFile(_path), {}, options), state);
        CheckState(state);
        return state;
    } catch (const Welmo::FileIONotFoundException&) {
        return MakeDefaultHost();
    } catch (const boost::system::system_error& e) {
        Fail("is damaged", e.code().message());
    } catch (const std::exception& e) {
        Fail("can't be used", e.what());
    }
}

void StateFile::Save(Host& state) const {
    const std::string newPath = _path + ".new";
    try {
        CreatePrivateFile(newPath);
        auto writer = Welmo::System::SystemFactory::CreateFileWriter(newPath);
        writer->Write(boost::json::serialize(WriteFields(state)));
        writer->Close();
        Welmo::System::ReplaceFile(newPath, _path);
    } catch (const std::exception& e) {
        Fail("can't be saved", e.what());
    }
}

bool StateFile::Lock() {
    if (IsLocked()) return true;
    const std::string path = _path + ".lock";  // a separate file, because Save() replaces the state file
    try {
        Welmo::System::CreateFolderOf(path);
    } catch (const std::exception& e) {
        Fail("can't be locked", e.what());
    }
    int file = open(RealPath(path).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (file >= 0 && flock(file, LOCK_EX | LOCK_NB) == 0) {
        _lock = file;
        return true;
    }
    const int error = errno;
    if (file >= 0) close(file);
    if (error == EWOULDBLOCK) return false;
    Fail("can't be locked", std::generic_category().message(error));
}

void StateFile::Unlock() {
    if (IsLocked()) close(_lock);
    _lock = -1;
}

}  // namespace SimulatedHost
