/*
 * Runs both checks against a simulated directory in which the tests write status, policy and
 * configuration entries for a single object. The fixture joins the cluster first and then
 * activates the call gate, which lets a test fail a directory query or change an entry between two
 * queries. Time is simulated as well, so the waits for an unhealthy owner can be measured exactly.
 */
#include "provider/encryption/object_check.h"

#include <gtest/gtest.h>

#include "platform/directory/object_configuration.h"
#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/config.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/directory/testing.h"

using namespace Quilm::Test;
using Welmo::CallGate;

namespace Hostsvc {
namespace {

// With a state of 0, which lacks these bits, the object counts as inaccessible.
constexpr std::uint32_t kServing = 0x3;
constexpr std::uint32_t kOdd = 0x100;  // lowest bit of the data key's generation number
constexpr std::uint32_t kCompliant = 0x200;
constexpr std::uint32_t kEncrypted = 0x400;

class ObjectCheckTest : public testing::Test {
protected:
    ObjectCheckTest() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        JoinKernelCluster();
        CallGate::Reset();  // activates the call gate, which can make calls fail
    }

    void WriteStatus(std::uint32_t state, std::uint32_t deleteState = 0, bool isHealthy = true) {
        PexaConfigurationPolicyState record{};
        record.state = state;
        record.deleteState = deleteState;
        record.statePresent = record.deleteStatePresent = 1;
        QUILMEntryHeader header = status;
        // Clearing the flags makes the owner count as unhealthy. The rest of the header stays the
        // same, so the write replaces the object's entry instead of adding another.
        if (!isHealthy) header.flags = 0;
        directory.WriteEntry(kCluster, header, MakePayload(record));
    }
    // Takes the name by value, because the record needs a pointer to writable characters. The
    // string lives until the payload has been made from it.
    void WriteProfile(std::string name) {
        PexaConfigurationPolicy record{};
        record.gavroProfileName = name.data();
        record.gavroProfileNamePresent = 1;
        directory.WriteEntry(kCluster, Header(QUILM_TYPE_POLICY, Uuid(1)), MakePayload(record));
    }
    void WriteConfiguration(std::uint32_t flags) {
        PexaDobmNode root{};
        root.configFlags = flags;
        directory.WriteEntry(kCluster, Header(QUILM_TYPE_DOBM_OBJECT, Uuid(1)), MakeConfigurationPayload({root}));
    }
    static bool Check(const std::string& dekId, std::uint32_t generation) {
        // The key is a temporary that lives until the call returns. That is long enough, although
        // the check keeps only a reference to it.
        return AreObjectsEncCompliant(PexaUuidToText(kCluster), {dekId, generation},
                                      *Welmo::Service::Logger::sDefaultLogger);
    }

    // Members are constructed in this order, before the constructor's body runs, so the folder and
    // the clock exist before the application starts. They are also destroyed last.
    const Welmo::Test::RootFolder root;
    const Welmo::Test::SimulatedClock clock;
    Quilm::Directory& directory = Quilm::Directory::Get();
    const QUILMEntryHeader status = Header(QUILM_TYPE_CONFIG_STATUS, Uuid(1), kOtherNode);
};

TEST_F(ObjectCheckTest, ComparesTheEncryptionStateOfObjectsWithTheKey) {
    EXPECT_TRUE(Check("d1", 1)) << "there is no object";
    struct Case {
        std::uint32_t state;
        const char* dekId;
        std::uint32_t generation;
        bool isInOrder;
    };
    // Generation 3 passes with the odd bit just as 1 does, because only the lowest bit is
    // compared, while 2 fails. The next two rows each lack one of the other bits. The last two
    // have no key, so an unencrypted object passes and an encrypted one fails.
    for (const Case& c : {
             Case{kCompliant | kEncrypted | kOdd, "d1", 1, true},
             Case{kCompliant | kEncrypted, "d1", 2, true},
             Case{kCompliant | kEncrypted | kOdd, "d1", 3, true},
             Case{kCompliant | kEncrypted | kOdd, "d1", 2, false},
             Case{kEncrypted | kOdd, "d1", 1, false},
             Case{kCompliant | kOdd, "d1", 1, false},
             Case{kCompliant | kOdd, "", 1, true},
             Case{kCompliant | kEncrypted | kOdd, "", 1, false},
         }) {
        SCOPED_TRACE(testing::Message() << std::hex << c.state << " " << c.dekId << " " << c.generation);
        WriteStatus(kServing | c.state);
        EXPECT_EQ(Check(c.dekId, c.generation), c.isInOrder);
    }
    // Three bytes are too few for a status record, so decoding fails.
    directory.WriteEntry(kCluster, status, {1, 2, 3});
    EXPECT_FALSE(Check("d1", 1)) << "the entry is damaged";
}

TEST_F(ObjectCheckTest, ChecksOnlyTheObjectsOfItsCluster) {
    directory.JoinCluster(kOtherCluster);
    const auto check = [](const PEXAUUID& cluster) {
        return AreObjectsEncCompliant(PexaUuidToText(cluster), {"d1", 1}, *Welmo::Service::Logger::sDefaultLogger);
    };
    // The damaged entry is in one cluster at a time. Only the check of that cluster may fail,
    // which shows that the walk doesn't stray into the other one.
    for (const PEXAUUID& cluster : {kCluster, kOtherCluster}) {
        directory.WriteEntry(cluster, status, {1, 2, 3});  // a damaged entry makes the check fail
        EXPECT_EQ(check(kCluster), cluster != kCluster);
        EXPECT_EQ(check(kOtherCluster), cluster != kOtherCluster);
        directory.RemoveEntry(cluster, status);
    }
}

// The check fails if an object can't be reached, because it may not have been converted. It skips only objects of the
// file service, objects with the "ignore" flag, and objects that are being deleted.
TEST_F(ObjectCheckTest, FailsForUnreachableObjectsUnlessTheyAreInternalOrDeleted) {
    // The outcome must not depend on the owner's health. In the second round, each check first
    // waits in vain for the owner.
    for (const bool isHealthy : {true, false}) {
        SCOPED_TRACE(isHealthy);
        // There is neither a policy nor a configuration, but the status entry still exists, so the
        // object doesn't count as cleaned up.
        WriteStatus(0, 0, isHealthy);
        EXPECT_FALSE(Check("d1", 1));
        WriteConfiguration(0);
        EXPECT_FALSE(Check("d1", 1));
        WriteConfiguration(DOBM_CONFIG_FLAG_IGNORE_FOR_DISK_DECOM);
        EXPECT_TRUE(Check("d1", 1));
        // The ignore flag is still set, but a policy now exists and takes precedence. Its profile
        // isn't that of the file service, so the object is no longer skipped.
        WriteProfile("Gold");
        EXPECT_FALSE(Check("d1", 1));
        WriteProfile("QUENN_Profile_DO_NOT_MODIFY");
        EXPECT_TRUE(Check("d1", 1));
        // The second round has to start without these entries. Otherwise its first check would
        // find the file service's profile and pass.
        for (const std::uint8_t type : {QUILM_TYPE_POLICY, QUILM_TYPE_DOBM_OBJECT}) {
            directory.RemoveEntry(kCluster, Header(type, Uuid(1)));
        }
    }
    WriteStatus(0, 1);
    EXPECT_TRUE(Check("d1", 1)) << "it is being deleted";
}

TEST_F(ObjectCheckTest, WaitsForAnUnhealthyOwnerToRecover) {
    const std::uint32_t converted = kServing | kCompliant | kEncrypted | kOdd;
    for (const char* what : {"comes back", "is gone", "stays away"}) {
        SCOPED_TRACE(what);
        WriteStatus(converted, 0, false);
        const std::string text = what;
        // The first three calls succeed: one is made by the walk over all objects, and two while waiting for the owner.
        CallGate::Fail(
            "QUILM_FindFullEntryByQueryForCluster", "CONFIG_STATUS",
            [&] {
                if (text == "comes back") WriteStatus(converted);
                if (text == "is gone") directory.RemoveEntry(kCluster, status);
            },
            3);
        const std::int64_t start = Welmo::Clock::MonotonicMicros();
        // If the entry is gone, the wait ends with success, and the check goes on with the entry
        // from the walk, whose bits match the key.
        EXPECT_EQ(Check("d1", 1), text != "stays away");
        // The change happens during the third try, after two pauses of 1 s, so the check takes 2
        // s. If the owner stays away, all five tries are followed by a pause.
        EXPECT_EQ((Welmo::Clock::MonotonicMicros() - start) / 1'000'000, text == "stays away" ? 5 : 2);
    }
}

// If the old key were deleted too early, the objects that are encrypted with it would become unreadable.
TEST_F(ObjectCheckTest, FindsObjectsThatMayNeedTheOldKey) {
    // The present key has generation 2, so its bit is 0. An object with the odd bit still has the
    // previous key.
    const auto find = [](const char* dekId) { return FindNeedForOldKey({dekId, 2}, "d1"); };
    const std::string object = "Object " + PexaUuidToText(Uuid(1));
    const std::string need = " still needs the data key d1";
    EXPECT_EQ(find("d2"), "");
    struct Case {
        std::uint32_t state, deleteState;
        const char* dekId;
        bool isNeeded;
    };
    // Access isn't examined here: an encrypted object that isn't serving needs the old key unless
    // it is being deleted. With an empty present key, even a compliant object with the matching
    // bit needs it, but an unencrypted one doesn't.
    for (const Case& c : {
             Case{kServing | kEncrypted | kCompliant, 0, "d2", false},
             Case{kServing | kEncrypted, 0, "d2", true},
             // The object's generation bit is that of the previous key, so its owner doesn't know "d2" yet.
             Case{kServing | kEncrypted | kCompliant | kOdd, 0, "d2", true},
             Case{kEncrypted, 0, "d2", true},
             Case{kEncrypted, 1, "d2", false},
             Case{kServing, 0, "d2", false},
             Case{kServing | kEncrypted | kCompliant, 0, "", true},
             Case{kServing | kCompliant, 0, "", false},
         }) {
        SCOPED_TRACE(testing::Message() << std::hex << c.state << " " << c.deleteState << " " << c.dekId);
        WriteStatus(c.state, c.deleteState);
        EXPECT_EQ(find(c.dekId), c.isNeeded ? object + need : "");
    }

    // An unencrypted object needs no key, so the message expected next can come only from the
    // failed query.
    WriteStatus(kServing | kCompliant);
    CallGate::Fail("QUILM_FindFullEntryByQuery", "CONFIG_STATUS", static_cast<std::int64_t>(KELM_TIMEOUT));
    EXPECT_NE(find(""), "");
    const QUILMEntryHeader candidate = Header(QUILM_TYPE_DOBM_OWNER_CANDIDATE, Uuid(1), kOtherNode);
    // The object's status is still harmless. The takeover alone must be enough to keep the old
    // key.
    directory.WriteEntry(kCluster, candidate);
    EXPECT_EQ(find(""), object + " is being taken over by another host, and may still need the data key d1");
    // Between the first and the second search, another host finishes a takeover and publishes the object's state.
    CallGate::Fail("QUILM_FindFullEntryByQuery", "CONFIG_STATUS", [&] { WriteStatus(kServing | kEncrypted); }, 1);
    directory.RemoveEntry(kCluster, candidate);
    // The first search for status entries runs unchanged, and the write happens at the second one.
    // A single pass would have missed the object.
    EXPECT_EQ(find(""), object + need);
    WriteStatus(kServing);
    EXPECT_EQ(find(""), "");
    // The entries are as harmless as before, but a directory that isn't ready can't prove that the
    // key is unused.
    directory.SetClusterReady(kCluster, false);
    EXPECT_NE(find(""), "");
}

}  // namespace
}  // namespace Hostsvc
