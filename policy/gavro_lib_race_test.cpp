/*
 * One thread replaces the policies until the callback has counted ten calls, while the other keeps
 * setting and clearing that callback.
 */
#include <gtest/gtest.h>

#include <atomic>

#include "platform/runtime/testing/root_folder.h"
#include "platform/runtime/thread.h"
#include "policy/gavro_lib.h"

namespace TekuGavro {
namespace {

TEST(GavroLibRace, CallbackCanBeReplacedDuringWrites) {
    const Welmo::Test::RootFolder root;
    std::atomic<bool> written = false;
    std::atomic<int> calls = 0;
    {
        const Welmo::System::Thread writer("writer", [&] {
            while (calls < 10) GavroLib::AddPolicyInfo({});
            written = true;
        });
        while (!written) {
            // The captured string gives the callback memory of its own, which a call after its
            // destruction would read.
            GavroLib::RegisterAddPolicyCallback([&calls, text = std::string(100, 'x')] { calls += text[99] == 'x'; });
            GavroLib::ClearAddPolicyCallback();
        }
    }
}

}  // namespace
}  // namespace TekuGavro
