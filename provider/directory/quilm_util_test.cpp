#include "provider/directory/quilm_util.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/object_framework/base_faults.h"
#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/log_sinks.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/thread.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/directory/testing.h"

using namespace Quilm::Test;
using PexaQuilmUtil::QuilmUtil;
using testing::ElementsAre;
using testing::Pair;
using Welmo::CallGate;

namespace {

// Returns the reason in the SystemError fault that the function throws.
template <class Function>
std::string ReasonOf(Function function) {
    try {
        function();
    } catch (const Ardel::Fault::SystemError::Exception& e) {
        return dynamic_cast<Ardel::Fault::SystemError&>(*e.GetFault()).reason;
    }
    return "nothing thrown";
}

class QuilmUtilTest : public testing::Test {
protected:
    QuilmUtilTest() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        directory.SetNodeUuid(kThisNode);
        directory.JoinCluster(kCluster);
    }

    Quilm::Directory& directory = Quilm::Directory::Get();
    Welmo::Test::LogCapture log;
    Welmo::Test::SimulatedClock clock;
};

TEST_F(QuilmUtilTest, ClosesItsHandlesAfterAFailureAndTriesAgain) {
    constexpr const char* kCompliance = "The cluster's compliance library can't be opened: Failure";
    CallGate::Fail("QUILM_Initialize", "", KELM_FAILURE);
    EXPECT_EQ(ReasonOf([] { QuilmUtil(); }), "The cluster's directory can't be opened: Failure");
    CallGate::Fail("PexaCompliance_Init", "", KELM_FAILURE);
    EXPECT_EQ(ReasonOf([] { QuilmUtil(); }), kCompliance);
    // Other code is just opening the directory client. This isn't an error, and the handle must not be closed here.
    CallGate::Fail("QUILM_Initialize", "", KELM_ALREADY_IN_PROGRESS);
    CallGate::Fail("PexaCompliance_Init", "", KELM_FAILURE);
    EXPECT_EQ(ReasonOf([] { QuilmUtil(); }), kCompliance);
    EXPECT_EQ(log.Count("Error initializing QUILM: Failure"), 1);
    EXPECT_EQ(log.Count("Error initializing PEXA Compliance library: Failure"), 2);

    const QuilmUtil first, second;
    EXPECT_NE(first.GetComplianceHandle(), 0u);
    EXPECT_EQ(first.GetComplianceHandle(), second.GetComplianceHandle());
    EXPECT_THAT(CallGate::Calls(),
                ElementsAre("QUILM_Initialize", "QUILM_Initialize", "PexaCompliance_Init", "QUILM_Deinitialize 1",
                            "QUILM_Initialize", "PexaCompliance_Init", "QUILM_Initialize", "PexaCompliance_Init"));
}

TEST_F(QuilmUtilTest, ClosesDuplicateHandlesOfConcurrentThreads) {
    CallGate::Hold("PexaCompliance_Init");
    uint64_t handles[2];
    {
        const auto open = [](uint64_t& handle) { return [&handle] { handle = QuilmUtil().GetComplianceHandle(); }; };
        const Welmo::System::Thread one("one", open(handles[0])), two("two", open(handles[1]));
        Welmo::Test::SimulatedClock::Settle();
        CallGate::Release("PexaCompliance_Init");
    }
    EXPECT_EQ(handles[0], handles[1]);
    EXPECT_EQ(QuilmUtil().GetComplianceHandle(), handles[0]);
    const std::string closedHandle = std::to_string(3 - handles[0]);
    EXPECT_THAT(CallGate::Calls(),
                ElementsAre("QUILM_Initialize", "PexaCompliance_Init", "QUILM_Initialize", "PexaCompliance_Init",
                            "PexaCompliance_Deinit " + closedHandle, "QUILM_Deinitialize " + closedHandle));
}

TEST_F(QuilmUtilTest, ListsTheNamedObjectsBelowAParent) {
    const PEXAUUID parent = Uuid(100);
    const auto write = [&](uint64_t object, const char* name, const PEXAUUID& container, uint32_t flags = 0) {
        QuilmNuvkoName record{};
        record.ufn = const_cast<char*>(name);
        record.uuid = Uuid(object);
        record.cid = container;
        record.flags = flags;
        directory.WriteEntry(kCluster, Header(QUILM_TYPE_NUVKO_NAME, Uuid(object)), MakePayload(record));
        if (object != 5) directory.WriteEntry(kCluster, Header(QUILM_TYPE_DOBM_OBJECT, Uuid(object)));
    };
    const QuilmUtil util;
    std::vector<QuilmUtil::NamedObject> names;
    util.GetNuvkoNamesForParent(parent, kCluster, names);
    EXPECT_TRUE(names.empty());

    write(1, "vm-a", parent);
    write(2, nullptr, parent);
    write(3, "hidden", parent, 4);
    write(4, "elsewhere", Uuid(200));
    write(5, "deleted", parent);
    write(6, "vm-b", parent, 3);
    util.GetNuvkoNamesForParent(parent, kCluster, names);
    EXPECT_THAT(names, ElementsAre(Pair(PexaUuidToText(Uuid(1)), "vm-a"), Pair(PexaUuidToText(Uuid(6)), "vm-b")));
    EXPECT_FALSE(util.IsObjectDeleted(Uuid(1), kCluster));
    EXPECT_TRUE(util.IsObjectDeleted(Uuid(5), kCluster));

    names.clear();
    CallGate::Fail("QUILM_FindFullEntryByHeaderForCluster", "", KELM_NOT_FOUND);
    util.GetNuvkoNamesForParent(parent, kCluster, names);
    EXPECT_THAT(names, ElementsAre(Pair(PexaUuidToText(Uuid(6)), "vm-b")))
        << "the first object was deleted during the walk";

    directory.WriteEntry(kCluster, Header(QUILM_TYPE_NUVKO_NAME, Uuid(7)), {1, 2, 3});
    const auto list = [&] { util.GetNuvkoNamesForParent(parent, kCluster, names); };
    EXPECT_EQ(ReasonOf(list), "Cannot unmarshal NUVKO_NAME entry.");
    EXPECT_EQ(log.Count("Cannot unmarshal NUVKO_NAME entry."), 1);
    CallGate::Fail("QUILM_FindEntryForCluster", "NUVKO_NAME", KELM_FAILURE);
    EXPECT_EQ(ReasonOf(list), "Error reading directory entries: Failure");
}

TEST_F(QuilmUtilTest, ReportsFailuresOfTheComplianceLibrary) {
    const QuilmUtil util;
    EXPECT_FALSE(util.IsObjectAccessible(Uuid(1)));
    EXPECT_EQ(log.Count("Failed to check accessibility state for object '" + PexaUuidToText(Uuid(1)) + "': Not found"),
              1);
    PexaWhatIfResult result{};
    EXPECT_EQ(util.WhatIfDecom(Uuid(1), result), KELM_NOT_FOUND);
    util.WhatIfDecomDestroy(result);
}

}  // namespace
