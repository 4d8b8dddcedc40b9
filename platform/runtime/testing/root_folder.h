// A new folder under which a test keeps the host's files.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>
#include <system_error>

#include "platform/runtime/files.h"

namespace Welmo::Test {

/// Is the root prefix from its beginning on, and gone with everything in it at its end.
class RootFolder {
public:
    RootFolder() { System::SetRootPrefix(_path); }
    ~RootFolder() {
        // Work that is just ending may still write here.
        std::error_code error;
        int triesLeft = 1000;
        do {
            std::filesystem::remove_all(_path, error);
        } while (error && --triesLeft > 0);
    }
    RootFolder(const RootFolder&) = delete;
    RootFolder& operator=(const RootFolder&) = delete;

    const std::string& GetPath() const { return _path; }

private:
    static std::string Make() {
        std::string name = std::filesystem::temp_directory_path() / "pexa-test.XXXXXX";
        return mkdtemp(name.data());
    }

    const std::string _path = Make();
};

}  // namespace Welmo::Test
