#include "platform/simulated_host/controls.h"
#include "platform/runtime/testing/root_folder.h"

#include <gmock/gmock.h>

#include "platform/base_types/disks.h"
#include "platform/directory/quilm.h"
#include "platform/host_agent/inventory.h"
#include "platform/interpreter_bridge/test_controls.h"
#include "platform/object_framework/fault.h"
#include "platform/runtime/call_gate.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/world.h"

namespace SimulatedHost {
namespace {

using Ardel::Primitive;
using HostCtl::Lib::Pexa::PexaExceptionHasPartition;
using Kor::Host::ScsiDisk;
using PyCppArdel::CallControl;
using Welmo::CallGate;

Ardel::Any* Text(const char* value) { return new Primitive<std::string>(value); }
Ardel::Any* Number(long value) { return new Primitive<long>(value); }
Ardel::Any* True() { return Primitive<bool>::Factory::sTrue; }

class Controls : public testing::Test {
protected:
    Controls() { HostAgent::GetHostInventory(); }

    static Host Read() { return *World::Get().Read(); }

    const Welmo::Test::RootFolder _root;
};

TEST_F(Controls, PulledDisksAreHiddenFromTheHostAgent) {
    HostAgent::Inventory& inventory = HostAgent::GetHostInventory();
    int changes = 0;
    inventory.SetChangeHandler([&](bool) { changes++; });
    CallControl("addDisk", {{"name", Text("naa.new")}, {"gb", Number(8)}, {"ssd", True()}, {"sector4k", True()}});
    CallControl("pullDisk", {{"name", Text("naa.ssd0")}});
    EXPECT_EQ(changes, 2);

    const auto luns = inventory.Luns();
    ASSERT_EQ(luns->size(), 6U);
    const auto* first = dynamic_cast<ScsiDisk*>((*luns)[0]);
    const auto* last = dynamic_cast<ScsiDisk*>((*luns)[5]);
    ASSERT_TRUE(first != nullptr && last != nullptr);
    EXPECT_EQ(first->canonicalName.GetValue(), "naa.ssd1");
    EXPECT_EQ(first->capacity->blockSize * first->capacity->blockCount, 400'000'000'000);
    EXPECT_EQ(last->canonicalName.GetValue(), "naa.new");
    EXPECT_TRUE(last->ssd);
    EXPECT_EQ(last->capacity->blockSize, 4096);
    EXPECT_EQ(last->capacity->blockCount, 8'000'000'000 / 4096);

    CallControl("returnDisk", {{"name", Text("naa.ssd0")}});
    EXPECT_EQ(inventory.Luns()->size(), 7U);
}

TEST_F(Controls, ChangeSettings) {
    CallControl("set", {{"name", Text("evacuationSeconds")}, {"value", Number(100)}});
    CallControl("set", {{"name", Text("mode")}, {"value", Text("Mode_Storage")}});
    CallControl("set", {{"name", Text("IsPexaScClientEnabled")}, {"value", True()}});
    CallControl("set", {{"name", Text("feature16")}, {"value", Ardel::Primitive<bool>::Factory::sFalse}});
    CallControl("set", {{"name", Text("PEXA.DefaultHostDecommissionMode")}, {"value", Text("noAction")}});
    CallControl("setDisk", {{"name", Text("naa.cap0")}, {"field", Text("partitions")}, {"value", True()}});
    CallControl("keyServer", {{"cluster", Text("kms-a")}, {"reachable", Ardel::Primitive<bool>::Factory::sFalse}});
    const Host state = Read();
    EXPECT_EQ(state.evacuationSeconds, 100);
    EXPECT_FALSE(state.keyServers.at("kms-a"));
    EXPECT_EQ(state.mode, "Mode_Storage");
    EXPECT_TRUE(state.switches.at("IsPexaScClientEnabled"));
    EXPECT_FALSE(state.switches.at("feature16"));
    EXPECT_EQ(HostAgent::GetHostInventory().Options().at("PEXA.DefaultHostDecommissionMode"), "noAction");
    EXPECT_TRUE(FindDisk(state, "naa.cap0")->partitions);
}

TEST_F(Controls, ListAndWriteDirectoryEntries) {
    const std::string cluster = "c1000000-0000-0000-0000-000000000001";
    World::Get().Apply([&](Host& state) { JoinCluster(state, cluster, DATA_NODE, "", 1); });
    CallControl("addNode", {{"cluster", Text(cluster.c_str())}, {"name", Text("host-b")}, {"gb", Number(8)}});
    const auto list = [](const char* type) {
        const auto texts = CallControl("entries", {{"type", Text(type)}});
        return std::vector<std::string>(dynamic_cast<const Ardel::Array<std::string>&>(*texts));
    };
    ASSERT_EQ(list("HOSTNAME").size(), 2U);
    EXPECT_THAT(list("HOSTNAME")[1], testing::HasSubstr(R"("hostname":"host-b")"));

    const auto put = [&](const char* field, int value) {
        CallControl("putEntry", {{"type", Text("NODE_FITNESS")},
                                 {"uuid", Text(cluster.c_str())},
                                 {"owner", Text(cluster.c_str())},
                                 {field, Number(value)}});
    };
    put("fitness", 7);
    EXPECT_THAT(list("NODE_FITNESS")[0], testing::HasSubstr(R"({"fitness":7,)"));
    EXPECT_THROW(put("unknown", 7), Welmo::Exception);
    CallControl("deleteEntry",
                {{"type", Text("NODE_FITNESS")}, {"uuid", Text(cluster.c_str())}, {"owner", Text(cluster.c_str())}});
    EXPECT_TRUE(list("NODE_FITNESS").empty());
}

TEST_F(Controls, CreateAndChangeObjects) {
    const char* uuid = "01000000-0000-0000-0000-000000000001";
    World::Get().Apply([](Host& state) {
        JoinCluster(state, "c1000000-0000-0000-0000-000000000001", DATA_NODE, "", 1);
        AddNode(state, state.clusters[0].uuid, {.name = "b", .disks = 1, .gb = 8});
        AddNode(state, state.clusters[0].uuid, {.name = "d"});
    });
    CallControl("addObject", {{"uuid", Text(uuid)}, {"class", Number(11)}, {"owner", Text("b")}});
    CallControl("setObject", {{"uuid", Text(uuid)}, {"field", Text("haMetadata")}, {"value", Text("vm;prio=1")}});
    CallControl("setObject", {{"uuid", Text(uuid)}, {"field", Text("owner")}, {"value", Text("d")}});
    CallControl("setCopy",
                {{"uuid", Text(uuid)}, {"on", Text("b")}, {"field", Text("status")}, {"value", Text("queued")}});
    const Object object = Read().objects.at(0);
    EXPECT_EQ(object.objectClass, 11);
    EXPECT_EQ(object.haMetadata, "vm;prio=1");
    EXPECT_EQ(object.owner, MakeUuid("node b"));
    EXPECT_EQ(object.nextOwner, MakeUuid("node d"));
    EXPECT_EQ(object.copies.at(0).status, "queued");

    const auto refuses = [&](const char* control, const PyCppArdel::ControlArguments& arguments) {
        EXPECT_THROW(CallControl(control, arguments), Welmo::Exception) << control;
        EXPECT_EQ(Read().objects.at(0), object);
    };
    refuses("addObject", {{"uuid", Text(uuid)}});
    refuses("addObject", {{"uuid", Text("U")}});
    refuses("setObject", {{"uuid", Text(uuid)}, {"field", Text("owner")}, {"value", Text("e")}});
    refuses("setObject", {{"uuid", Text(uuid)}, {"field", Text("uuid")}, {"value", Text(uuid)}});
    refuses("setCopy",
            {{"uuid", Text(uuid)}, {"on", Text("b")}, {"field", Text("reason")}, {"value", Text("unknown")}});
    CallControl("removeObject", {{"uuid", Text(uuid)}});
    EXPECT_TRUE(Read().objects.empty());
}

TEST_F(Controls, RejectInvalidArguments) {
    const Host before = Read();
    struct Case {
        const char* control;
        PyCppArdel::ControlArguments arguments;
    };
    for (const Case& c : {
             Case{"addDisk", {{"name", Text("naa.cap0")}, {"gb", Number(8)}}},
             Case{"addDisk", {{"name", Text("naa.new")}}},
             Case{"addDisk", {{"name", Text("naa.new")}, {"gb", Number(8)}, {"sdd", True()}}},
             Case{"setDisk", {{"name", Text("naa.none")}, {"field", Text("usb")}, {"value", True()}}},
             Case{"setDisk", {{"name", Text("naa.cap0")}, {"field", Text("usb")}, {"value", Text("yes")}}},
             Case{"setDisk", {{"name", Text("naa.cap0")}, {"field", Text("mounted")}, {"value", True()}}},
             Case{"addNode", {{"cluster", Text("nowhere")}, {"name", Text("host-b")}}},
             Case{"set", {{"name", Text("nodeUuid")}, {"value", Text("0a000000-0000-0000-0000-000000000002")}}},
             Case{"pullDisk", {{"disk", Text("naa.cap0")}}},
             Case{"returnDisk", {{"name", Text("naa.cap0")}}},
             Case{"set", {{"name", Text("IsPexaUnknown")}, {"value", True()}}},
             Case{"set", {{"name", Text("feature")}, {"value", True()}}},
             Case{"fail", {{"call", Text("PexaInfo.Refresh")}, {"what", Text("Nothing")}}},
             Case{"unknownControl", {}},
         }) {
        EXPECT_THROW(CallControl(c.control, c.arguments), Welmo::Exception) << c.control;
    }
    EXPECT_EQ(Read(), before);
}

TEST_F(Controls, RefuseToRenameADiskOfADiskGroup) {
    const std::string cluster = "c1000000-0000-0000-0000-000000000001";
    World::Get().Apply([&](Host& state) {
        JoinCluster(state, cluster, DATA_NODE, "", 1);
        FormatGroup(state, "naa.ssd0", {"naa.cap0"});
    });
    // Each later change compares this written entry with the generated ones, which include the group's disks.
    CallControl("putEntry", {{"type", Text("NODE_FITNESS")},
                             {"uuid", Text(cluster.c_str())},
                             {"owner", Text(cluster.c_str())},
                             {"fitness", Number(7)}});
    const Host before = Read();
    EXPECT_THROW(
        CallControl("setDisk", {{"name", Text("naa.cap0")}, {"field", Text("name")}, {"value", Text("naa.new")}}),
        Welmo::Exception);
    EXPECT_EQ(Read(), before);
}

TEST_F(Controls, MakeCallsFail) {
    CallControl("fail", {{"call", Text("Call")}, {"what", Text("PexaExceptionHasPartition")}, {"skip", Number(1)}});
    CallControl("fail", {{"call", Text("Other")}, {"disk", Text("h1")}, {"what", Text("kor.fault.Timedout")}});
    CallGate::Enter("Call", "h1");
    try {
        CallGate::Enter("Call", "h2");
        FAIL();
    } catch (const PexaExceptionHasPartition& e) {
        EXPECT_EQ(e.GetDiskName(), "h2");
    }
    CallGate::Enter("Call", "h3");
    CallGate::Enter("Other", "h2");
    EXPECT_THROW(CallGate::Enter("Other", "h1"), Ardel::FaultBase::Exception);

    const auto calls = CallControl("calls", {});
    EXPECT_THAT(dynamic_cast<const Ardel::Array<std::string>&>(*calls),
                testing::ElementsAre("Call h1", "Call h2", "Call h3", "Other h2", "Other h1"));
}

}  // namespace
}  // namespace SimulatedHost
