#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>

#include "platform/runtime/files.h"
#include "platform/runtime/thread.h"
#include "policy/gavro_lib.h"

namespace TekuGavro {
namespace {

TEST(GavroLibRace, CallbackMayChangeWhileOthersWrite) {
    const std::string root = testing::TempDir() + "gavro_lib_race." + std::to_string(getpid());
    Welmo::System::SetRootPrefix(root);
    std::atomic<bool> written = false;
    std::atomic<int> calls = 0;
    {
        const Welmo::System::Thread writer("writer", [&] {
            while (calls < 10) GavroLib::AddPolicyInfo({});
            written = true;
        });
        while (!written) {
            GavroLib::RegisterAddPolicyCallback([&calls, text = std::string(100, 'x')] { calls += text[99] == 'x'; });
            GavroLib::ClearAddPolicyCallback();
        }
    }
    std::filesystem::remove_all(root);
}

}  // namespace
}  // namespace TekuGavro
