/*
 * Checks how the states of storage objects are derived from directory entries, above all that an
 * object is reported as deleted only if this is certain. The tests write entries to a simulated
 * directory and read them back through the real functions. CallGate makes single directory calls
 * fail, or runs code in the middle of a lookup, which reproduces races between two steps of
 * FindConfigStatus() without a second thread.
 */
#include "provider/directory/object_state.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/directory/testing.h"

using namespace Quilm::Test;
using Welmo::CallGate;

namespace {

// Provides a host whose kernel and directory know kCluster, and an open directory client. The
// tests work with one object, Uuid(1), which has no entries at first.
class ObjectStateTest : public testing::Test {
protected:
    ObjectStateTest() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        JoinKernelCluster();
        OpenClient();
        CallGate::Reset();  // starts recording calls
    }

    // Replaces the object's CONFIG_STATUS entry. Clearing the header's flags makes IsHealthy()
    // return false, as if the owner had failed.
    void Write(uint32_t state, bool isHealthy = true) {
        PexaConfigurationPolicyState record{};
        record.state = state;
        record.statePresent = 1;
        QUILMEntryHeader header = status;
        if (!isHealthy) header.flags = 0;
        directory.WriteEntry(kCluster, header, MakePayload(record));
    }
    /// Returns the object's state, for example "compliant accessible", or "-" if it is unknown.
    static std::string Describe() {
        const ObjectPolicyState state = GetObjectPolicyState(Uuid(1), *Welmo::Service::Logger::sDefaultLogger);
        std::string text;
        if (state.isDeleted) text += " deleted";
        if (state.isCompliant) text += " compliant";
        if (state.isAccessible) text += " accessible";
        if (state.isApd) text += " apd";
        if (state.isPdl) text += " pdl";
        // Each word was added with a space before it, so the first character is cut off.
        return text.empty() ? "-" : text.substr(1);
    }

    const Welmo::Test::RootFolder root;
    Quilm::Directory& directory = Quilm::Directory::Get();
    const QUILMEntryHeader status = Header(QUILM_TYPE_CONFIG_STATUS, Uuid(1));
    const QUILMEntryHeader candidate = Header(QUILM_TYPE_DOBM_OWNER_CANDIDATE, Uuid(1), kOtherNode);
};

TEST_F(ObjectStateTest, DecodesTheStateOfTheConfigStatusEntry) {
    struct Case {
        uint32_t word;
        const char* state;
    };
    // 0x87 and 0x10007 contain bits that are ignored. 0x3 lacks 0x4, so it is accessible but not
    // compliant. 0x5 lacks 0x2, one of the two bits needed for access, so it is neither.
    for (const Case& c : {
             Case{0x7, "compliant accessible"},
             {0x87, "compliant accessible"},
             {0x10007, "compliant accessible"},
             {0x3, "accessible"},
             {0x27, "accessible apd"},
             {0x47, "accessible pdl"},
             {0x5, "-"},
             {0x20, "apd"},
         }) {
        SCOPED_TRACE(c.word);
        Write(c.word);
        EXPECT_EQ(Describe(), c.state);
    }
    Write(0x7, false);
    EXPECT_EQ(Describe(), "-") << "the owner is not healthy";
    directory.WriteEntry(kCluster, status, {1, 2, 3});
    EXPECT_EQ(Describe(), "-") << "the entry is damaged";
}

TEST_F(ObjectStateTest, IsntDeletedDuringAnOwnerTransfer) {
    // Nothing has been written yet and the directory is ready, so the missing entry proves the
    // deletion.
    EXPECT_EQ(Describe(), "deleted apd pdl");
    // Starts as true, so that the test notices if the function leaves the variable unchanged.
    bool isTransferring = true;
    EXPECT_EQ(IsObjectOwnerTransferring(Uuid(1), isTransferring), KELM_OK);
    EXPECT_FALSE(isTransferring);
    directory.WriteEntry(kCluster, candidate);
    EXPECT_EQ(Describe(), "compliant accessible");
    EXPECT_EQ(IsObjectOwnerTransferring(Uuid(1), isTransferring), KELM_OK);
    EXPECT_TRUE(isTransferring);

    // The owner transfer ends between the lookup of the CONFIG_STATUS entry and the lookup of the new owner.
    CallGate::Fail("QUILM_FindEntryForCluster", "DOBM_OWNER_CANDIDATE", [&] {
        // Runs before the candidate is looked up, when the first lookup of CONFIG_STATUS has
        // already missed. Both lookups of the first attempt therefore find nothing, and only the
        // second attempt sees 0x3.
        Write(0x3);
        directory.RemoveEntry(kCluster, candidate);
    });
    EXPECT_EQ(Describe(), "accessible");
}

TEST_F(ObjectStateTest, IsntDeletedWhileTheDirectoryStartsOrFinishesLoading) {
    // The final 1 lets the first lookup pass, so the directory stops being ready during the second
    // one. The readiness check of the first attempt has succeeded by then, and only the repeated
    // check prevents the result "deleted".
    CallGate::Fail("QUILM_FindFullEntryByQuery", "", [&] { directory.SetClusterReady(kCluster, false); }, 1);
    EXPECT_EQ(Describe(), "-") << "the directory has restarted during the last lookup";
    // Runs at the first readiness check, after both lookups have missed. The second attempt must
    // find the new entry, whatever that check returned.
    CallGate::Fail("QUILM_GetStatusForCluster", "", [&] {
        Write(0x3);
        directory.SetClusterReady(kCluster, true);
    });
    EXPECT_EQ(Describe(), "accessible") << "the directory has just finished loading";
}

TEST_F(ObjectStateTest, IsUnknownAfterAFailedLookup) {
    // The object has no entry, so FindConfigStatus() gets as far as each of these calls. The last
    // one fails only in the first attempt, which shows that this failure isn't forgotten when the
    // second attempt finds nothing.
    for (const char* call : {"QUILM_FindFullEntryByQuery", "QUILM_FindEntryForCluster", "QUILM_GetStatusForCluster"}) {
        SCOPED_TRACE(call);
        CallGate::Fail(call, "", KELM_TIMEOUT);
        EXPECT_EQ(Describe(), "-");
    }
    directory.SetClusterReady(kCluster, false);
    EXPECT_EQ(Describe(), "-");
    directory.LeaveCluster(kCluster);
    EXPECT_EQ(Describe(), "-");
    QuilmFullEntry entry;
    directory.JoinCluster(kOtherCluster);
    EXPECT_EQ(FindConfigStatus(Uuid(1), kCluster, entry), KELM_NOT_READY) << "the host has left that cluster";
    // Here the directory knows the cluster and is ready, so the same missing entry is a definite
    // answer.
    EXPECT_EQ(FindConfigStatus(Uuid(1), kOtherCluster, entry), KELM_NOT_FOUND);
}

TEST_F(ObjectStateTest, FirstClusterIsntReadyUntilTheDirectoryKnowsIt) {
    EXPECT_EQ(CheckClusterReady({}), KELM_OK);
    directory.SetClusterReady(kCluster, false);
    EXPECT_EQ(CheckClusterReady({}), KELM_NOT_READY);
    // Changes only what the directory knows. The kernel still names kCluster as the host's
    // cluster, which separates the two expectations below: a given cluster uses `ifUnknown`, a
    // zero one ignores it.
    directory.LeaveCluster(kCluster);
    directory.JoinCluster(kOtherCluster);
    EXPECT_EQ(CheckClusterReady(kCluster, KELM_OK), KELM_OK) << "the caller chooses the result for an unknown cluster";
    EXPECT_EQ(CheckClusterReady({}, KELM_OK), KELM_NOT_READY) << "the directory doesn't know the host's cluster yet";
    CallGate::Fail("PexaInfoCluster.GetFirstClusterUuid", "", KELM_FAILURE);
    EXPECT_EQ(CheckClusterReady({}), KELM_FAILURE);
}

// Does without the fixture, which would join a cluster and open the directory client. Both results
// come from FindFirstCluster(), before CheckClusterReady() creates a QuilmUtil.
TEST(CheckClusterReady, DoesntCallTheDirectoryIfTheHostHasNoCluster) {
    const Welmo::Test::RootFolder root;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    CallGate::Reset();
    EXPECT_EQ(CheckClusterReady({}), KELM_SHUTTING_DOWN);
    SimulatedHost::World::Get().Apply([](SimulatedHost::Host& state) { state.mode = "Mode_Compute"; });
    EXPECT_EQ(CheckClusterReady({}), KELM_NOT_READY) << "the kernel doesn't know the uuid of a client's cluster yet";
    EXPECT_THAT(CallGate::Calls(), testing::Each(testing::Not(testing::StartsWith("QUILM_"))));
}

}  // namespace
