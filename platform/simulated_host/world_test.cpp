/*
 * Tests that World keeps its state in a file across processes, survives failed saves, rejects
 * damaged files, respects the owner's lock and reports device changes. Separate World objects on
 * the same path stand for separate processes. Reading through a fresh one shows what has really
 * reached the file, while reading through an owner shows the state in memory.
 */
#include "platform/simulated_host/world.h"
#include "platform/runtime/testing/root_folder.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>
#include <filesystem>
#include <fstream>

#include "platform/runtime/files.h"
#include "platform/simulated_host/directory/testing.h"
#include "platform/simulated_host/disks.h"

namespace SimulatedHost {
namespace {

using HostCtl::Lib::Pexa::PexaCtlException;

constexpr const char* kPath = "/etc/orvanta/simulated_host.json";

class SavedHost : public testing::Test {
protected:
    static void FormatOne(Host& state) { FormatGroup(state, "naa.ssd0", {"naa.cap0"}); }
    static void FormatTwo(Host& state) { FormatGroup(state, "naa.ssd1", {"naa.cap1"}); }
    static void Write(const std::string& text) {
        std::filesystem::create_directories(Welmo::System::RealPath("/etc/orvanta"));
        std::ofstream(Welmo::System::RealPath(kPath)) << text;
    }

    const Welmo::Test::RootFolder _root;
};

TEST_F(SavedHost, IsLoadedByTheNextProcess) {
    Host saved;
    {
        World world(kPath);
        EXPECT_EQ(*world.Read(), MakeDefaultHost());
        world.Apply(FormatOne);
        world.Apply([](Host& state) {
            state.switches["IsPexaScClientEnabled"] = true;
            PullDisk(state, "naa.cap0");
            // The bytes 0xff and 0xe9 don't form valid UTF-8 here, so this checks that a string
            // survives saving and loading byte for byte.
            state.faultDomain = "not UTF-8: \xff \xe9";
        });
        // Copied out of the block, because the comparison must use a World that is created after
        // the first one is gone.
        saved = *world.Read();
    }
    EXPECT_EQ(*World(kPath).Read(), saved);
}

TEST_F(SavedHost, SetsTheNodeUuidOfTheDirectory) {
    PEXAUUID node{};
    // Called for its side effect: it publishes the node's uuid in the directory, which the client
    // below then asks for.
    World::Get();
    Quilm::Test::OpenClient();
    EXPECT_EQ(QUILM_GetSelfUUID(&node), KELM_OK);
    EXPECT_EQ(PexaUuidToText(node), MakeDefaultHost().nodeUuid);
}

TEST_F(SavedHost, KeepsTheOldStateIfTheProcessDiesWhileSaving) {
    World(kPath).Apply(FormatOne);
    const Host before = *World(kPath).Read();
    auto dieWhileWriting = [] {
        const rlimit limit{100, 100};
        setrlimit(RLIMIT_FSIZE, &limit);  // writing more than 100 bytes kills the process
        World(kPath).Apply(FormatTwo);
    };
    // The statement runs in a child process, so neither the limit nor the signal affects the rest
    // of this test.
    EXPECT_EXIT(dieWhileWriting(), testing::KilledBySignal(SIGXFSZ), "");
    // The interrupted write went to a separate file, which is why the state file is still intact.
    EXPECT_TRUE(std::filesystem::exists(Welmo::System::RealPath(kPath) + ".new"));

    World world(kPath);
    EXPECT_EQ(*world.Read(), before);
    // The leftover file must not hinder the next save. The result is two groups: one from before
    // the crash and this one.
    world.Apply(FormatTwo);
    EXPECT_EQ(World(kPath).Read()->groups.size(), 2U);
}

TEST_F(SavedHost, RejectsChangesThatCannotBeSaved) {
    World world(kPath);
    // As the owner, this World answers Read() from memory. The first comparison at the end
    // therefore checks the state in memory, and the second checks the file.
    ASSERT_TRUE(world.Own());
    world.Apply(FormatOne);
    const Host before = *world.Read();
    // With the signal ignored, a write beyond the limit fails with an error instead of killing the
    // process.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit limit{};
    getrlimit(RLIMIT_FSIZE, &limit);
    // Lowers only the soft limit. The hard limit stays as it was, so that the old soft limit can
    // be restored below.
    const rlimit tooSmall{100, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &tooSmall);
    EXPECT_THROW(world.Apply(FormatTwo), PexaCtlException);
    setrlimit(RLIMIT_FSIZE, &limit);
    EXPECT_EQ(*world.Read(), before);
    EXPECT_EQ(*World(kPath).Read(), before);
}

TEST_F(SavedHost, RejectsDamagedStateFiles) {
    World(kPath).Apply(FormatOne);
    std::string good;
    std::getline(std::ifstream(Welmo::System::RealPath(kPath)), good);
    auto replace = [&](const std::string& what, const std::string& by) {
        std::string text = good;
        EXPECT_NE(text.find(what), std::string::npos);
        return text.replace(text.find(what), what.size(), by);
    };
    // The first four texts are empty, cut off, of a wrong type or with a misspelled key. The last
    // three keep the JSON well-formed but change a group's disks or a disk's name, so only a check
    // of the contents can reject them.
    for (const std::string& text : {
             std::string(),
             good.substr(0, good.size() / 2),
             replace("\"ssd\":true", "\"ssd\":7"),
             replace("\"ssd\":true", "\"ssdd\":true"),
             replace("\"cacheDisk\":\"naa.ssd0\"", "\"cacheDisk\":\"naa.ssd1\""),
             replace("\"capacityDisks\":[\"naa.cap0\"]", "\"capacityDisks\":[]"),
             replace("\"name\":\"naa.cap1\"", "\"name\":\"naa.cap2\""),
         }) {
        SCOPED_TRACE(text);
        Write(text);
        try {
            World world(kPath);
            ADD_FAILURE() << "The damaged file was accepted";
        } catch (const PexaCtlException& e) {
            // The message must name the file, so that a user can tell which one is damaged.
            EXPECT_NE(e.GetMessage().find(kPath), std::string::npos) << e.GetMessage();
        }
    }
}

// File locks belong to open files, so two World objects behave like two processes.
TEST_F(SavedHost, CanBeReadByAllProcessesButChangedOnlyByItsOwner) {
    World owner(kPath);
    World other(kPath);
    ASSERT_TRUE(owner.Own());
    EXPECT_FALSE(other.Own());
    owner.Apply(FormatOne);
    // The other World doesn't hold the lock, so its Read() loads what the owner has just saved.
    EXPECT_EQ(*other.Read(), *owner.Read());
    EXPECT_THROW(other.Apply(FormatTwo), PexaCtlException);
    EXPECT_EQ(owner.Read()->groups.size(), 1U);
}

TEST_F(SavedHost, CanBeChangedByAnyProcessWhileItHasNoOwner) {
    World one(kPath);
    World other(kPath);
    one.Apply(FormatOne);
    // This World loaded the file before the first group existed. Apply() must load it again, or
    // saving would drop that group and leave one instead of two.
    other.Apply(FormatTwo);
    EXPECT_EQ(one.Read()->groups.size(), 2U);
    EXPECT_TRUE(one.Own());
    EXPECT_EQ(one.Read()->groups.size(), 2U);
}

TEST_F(SavedHost, CallsTheDeviceHandlerAfterDevicesChanged) {
    World world(kPath);
    std::vector<bool> calls;
    world.SetDeviceHandler([&](bool haveDevicesChanged) {
        calls.push_back(haveDevicesChanged);
        // Shows that the change is already visible when the handler runs, and that the handler may
        // call Read().
        EXPECT_FALSE(FindDisk(*world.Read(), "naa.cap0")->present);
    });
    world.ApplyToDevices([](Host& state) { PullDisk(state, "naa.cap0"); });
    // The disk is already pulled, so the change throws and the handler isn't called.
    EXPECT_THROW(world.ApplyToDevices([](Host& state) { PullDisk(state, "naa.cap0"); }), PexaCtlException);
    // Changes a disk without adding or removing one, so the handler gets false. The three calls
    // thus leave two entries: true, then false.
    world.ApplyToDevices([](Host& state) { GetDisk(state, "naa.cap1").used = 5; });
    EXPECT_EQ(calls, (std::vector<bool>{true, false}));
}

}  // namespace
}  // namespace SimulatedHost
