// A temporary folder for the files of a test.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>
#include <system_error>

#include "platform/runtime/files.h"

namespace Welmo::Test {

/// Creates a temporary folder, and uses it with System::SetRootPrefix(), so that all files of the host are stored below
/// it. Deletes the folder with all its contents at the end.
class RootFolder {
public:
    RootFolder() { System::SetRootPrefix(_path); }
    ~RootFolder() {
        // Try several times, because threads that are just ending may still create files in the folder.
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
