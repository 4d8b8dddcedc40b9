#include <gtest/gtest.h>

#include <functional>

#include "platform/base_types/faults.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/datastores.h"
#include "platform/simulated_host/directory/testing.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/objects.h"
#include "platform/simulated_host/world.h"
#include "provider/vm_metadata/change.h"
#include "provider/vm_metadata/query.h"

namespace Pexa::PyQuilmUtil {
namespace {

using Kor::Vm::MetadataManager::VmMetadata;
using Kor::Vm::MetadataManager::VmMetadataInput;
using SimulatedHost::Host;
using SimulatedHost::World;
using Welmo::CallGate;
using Welmo::Ref;

const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
const std::string kU = "0e000000-0000-0000-0000-000000000001";
const std::string kV = "0e000000-0000-0000-0000-000000000002";
const std::string kDeleted = "0e000000-0000-0000-0000-000000000003";
constexpr int64_t kTimedOut = 110 << 16 | 4;

std::string VmId(const std::string& object) { return "[pexaDatastore] " + object + "/vm.zelt"; }

/// Two machines on this host, U on its disk cap0, V on cap1.
class VmMetadataTest : public testing::Test {
protected:
    VmMetadataTest() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        Ardel::InitializeStaticTypes();
        Change([](Host& state) {
            JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1);
            FormatGroup(state, "naa.ssd0", {"naa.cap0", "naa.cap1"});
            AddObject(state, {.uuid = kU}, "naa.cap0");
            AddObject(state, {.uuid = kV}, "naa.cap1");
        });
    }

    static void Change(const World::Change& change) { World::Get().Apply(change); }

    /// This host's entry for the object.
    static void Write(uint8_t type, const std::string& object, const std::vector<uint8_t>& payload) {
        using SimulatedHost::ToUuid;
        const PEXAUUID owner = ToUuid(World::Get().Read()->nodeUuid);
        Quilm::Directory::Get().WriteEntry(ToUuid(kCluster), Quilm::Test::Header(type, ToUuid(object), owner), payload);
    }

    /// "prio=1" of a machine, a fault's name, or "-" for neither.
    static std::string Describe(const VmMetadataResults& results) {
        std::string text;
        for (const auto* result : results) {
            if (!text.empty()) text += ", ";
            text += result->error ? NameOf(*result->error) : result->vmMetadata->metadata.GetValueOr("-");
        }
        return text;
    }
    static std::string NameOf(const Ardel::MethodFault& fault) {
        const std::string name = fault._GetTypeInfo().name;
        return name.substr(name.rfind('.') + 1);
    }
    static std::string Try(const std::function<Ref<VmMetadataResults>()>& operation) {
        try {
            const Ref<VmMetadataResults> results = operation();
            return results ? Describe(*results) : "nothing";
        } catch (const Ardel::MethodFault::Exception& e) {
            return "throws " + NameOf(*e.GetFault());
        }
    }
    struct Input {
        std::string vmId;
        const char* metadata = nullptr;
        std::string operation = Kor::Vm::MetadataManager::VMMETADATAOP_UPDATE;
    };
    static std::string Update(const std::vector<Input>& machines) {
        VmMetadataInputs inputs;
        for (const Input& machine : machines) {
            const Ref<VmMetadataInput> input(new VmMetadataInput);
            input->operation = machine.operation;
            input->vmMetadata = new VmMetadata;
            input->vmMetadata->vmId = machine.vmId;
            if (machine.metadata != nullptr) input->vmMetadata->metadata = std::string(machine.metadata);
            inputs.push_back(input);
        }
        Ref<VmMetadataResults> results;
        const std::string outcome = Try([&] {
            UpdateMetadata(GetLogger(), 1000, inputs, results);
            return results;
        });
        return results && outcome.starts_with("throws") ? Describe(*results) + " then " + outcome : outcome;
    }
    static std::string Clear() {
        return Try([] {
            Ref<VmMetadataResults> results;
            ClearMetadata(GetLogger(), 1000, results);
            return results;
        });
    }
    static std::string Retrieve(const std::vector<std::string>& vmIds) {
        return Try([&] {
            Ardel::Array<std::string> ids;
            ids.assign(vmIds.begin(), vmIds.end());
            return RetrieveMetadata(GetLogger(), ids);
        });
    }
    static std::string RetrieveAll(const std::string& url = "") {
        return Try([&] { return RetrieveAllMetadata(GetLogger(), url); });
    }

    const Welmo::Test::RootFolder root;
};

TEST_F(VmMetadataTest, IsWrittenReadAndRemoved) {
    const std::string byUrl = "[] /bvfs/volumes/pexa:0c00000000000000-0000000000000001/" + kV + "/a;b.zelt";
    EXPECT_EQ(Update({{VmId(kU), "prio=1"}, {byUrl, "x;y"}}), "-, -");
    EXPECT_EQ(Retrieve({VmId(kU), VmId(kDeleted), VmId(kV), "vm", "[other] " + kU + "/vm.zelt"}),
              "prio=1, NotFound, x;y, InvalidArgument, InvalidDatastore");
    EXPECT_EQ(RetrieveAll(), "prio=1, x;y");
    EXPECT_EQ(RetrieveAllMetadata(GetLogger(), "")->back()->vmMetadata->vmId, byUrl);
    const std::string twice = "[pexaDatastore] " + kV + "/a.zelt;b.zelt";
    EXPECT_EQ(Update({{twice, "x;y"}}), "-");
    EXPECT_EQ(Retrieve({twice, byUrl.substr(0, byUrl.rfind('/')) + "/a.zelt;b.zelt"}), "x;y, x;y");

    // Without metadata an update removes too.
    EXPECT_EQ(Update({{VmId(kU), "prio=1", "remove"}, {byUrl}}), "-, -");
    EXPECT_EQ(Retrieve({VmId(kU), VmId(kV)}), "NotFound, NotFound");
    EXPECT_EQ(Update({}), "nothing");
    EXPECT_EQ(Clear(), "nothing");
}

TEST_F(VmMetadataTest, AMachineThatCantBeChangedSaysWhy) {
    EXPECT_EQ(Update({{VmId(kU), "prio=1"}}), "-");
    EXPECT_EQ(Update({{VmId(kU), "prio=2"}, {VmId(kDeleted), "prio=1"}, {VmId(kV), "x"}}), "- then throws NotFound");
    EXPECT_EQ(RetrieveAll(), "prio=2");
    EXPECT_EQ(Update({{VmId("vm1"), "x"}}), " then throws InvalidArgument");
    EXPECT_EQ(Update({{VmId(kU), "x", "replace"}}), " then throws InvalidArgument");
    EXPECT_EQ(Update({{"[../volumes/pexaDatastore] " + kU + "/vm.zelt", "x"}}), " then throws InvalidDatastore");
    for (const auto& [answer, fault] :
         std::initializer_list<std::pair<int64_t, const char*>>{{kTimedOut, "Timedout"},
                                                                {9, "Timedout"},
                                                                {2 << 16 | 4, "NotFound"},
                                                                {2 << 16 | 7, "VmMetadataOpFailedRetry"}}) {
        CallGate::Fail("ObjLib_ListSetExtParams.object", kU, answer);
        EXPECT_EQ(Update({{VmId(kU), "x"}, {VmId(kV), "y"}}), std::string(fault) + ", -");
    }
    // Without memory for the new text, the old one isn't taken for removed.
    for (const char* call : {"DDBCreate", "DDBSet", "ObjLib_ListSetExtParams"}) {
        CallGate::Fail(call, "", 9);
        EXPECT_EQ(Update({{VmId(kU), "x"}}), " then throws SystemError") << call;
    }
    EXPECT_EQ(RetrieveAll(), "prio=2, y");
}

TEST_F(VmMetadataTest, StaysWhileItsObjectCantBeReached) {
    EXPECT_EQ(Update({{VmId(kU), "prio=1"}, {VmId(kV), "prio=2"}}), "-, -");
    Change([](Host& state) { PullDisk(state, "naa.cap0"); });
    EXPECT_EQ(Retrieve({VmId(kU), VmId(kV)}), "VmMetadataInaccessibleFault, prio=2");
    EXPECT_EQ(RetrieveAll(), "prio=2");
    EXPECT_EQ(Update({{VmId(kU), "x"}}), " then throws CannotAccessFile");
    EXPECT_EQ(Clear(), "-");
    Change([](Host& state) { ReturnDisk(state, "naa.cap0"), MountDisks(state); });
    EXPECT_EQ(RetrieveAll(), "prio=1");

    PexaConfigurationPolicyState state{};
    state.statePresent = 1;
    for (const uint32_t lost : {0x20U, 0x40U}) {  // all paths are down, or the devices are gone
        state.state = 7 | lost;
        Write(QUILM_TYPE_CONFIG_STATUS, kU, MakePayload(state));
        EXPECT_EQ(Update({{VmId(kU), "x"}}), " then throws CannotAccessFile");
    }
}

TEST_F(VmMetadataTest, CountsWhileAnotherNodeTakesItsObjectOver) {
    EXPECT_EQ(Update({{VmId(kU), "prio=1"}, {VmId(kV), "prio=2"}}), "-, -");
    Change([](Host& state) {
        state.moveSeconds = 3600;
        AddNode(state, kCluster, {.name = "b", .disks = 1, .gb = 1000});
        MoveObject(state, SimulatedHost::GetObject(state, kU), "b");
    });
    EXPECT_EQ(Retrieve({VmId(kU)}), "prio=1");
    EXPECT_EQ(RetrieveAll(), "prio=1, prio=2");
    EXPECT_EQ(Clear(), "-, -");
}

TEST_F(VmMetadataTest, IsNotSaidToBeMissingWhileTheDirectoryComesUp) {
    EXPECT_EQ(Update({{VmId(kU), "prio=1"}}), "-");
    PEXAUUID cluster{};
    PexaUuidFromText(kCluster, cluster);
    Quilm::Directory::Get().SetClusterReady(cluster, false);
    EXPECT_EQ(Retrieve({VmId(kU), VmId(kV)}), "prio=1, VmMetadataInaccessibleFault");
    EXPECT_EQ(RetrieveAll(), "throws SystemError");
    EXPECT_EQ(Clear(), "throws SystemError");
    Quilm::Directory::Get().SetClusterReady(cluster, true);
    EXPECT_EQ(Retrieve({VmId(kU), VmId(kV)}), "prio=1, NotFound");
}

TEST_F(VmMetadataTest, ADamagedOneHidesNoOther) {
    EXPECT_EQ(Update({{VmId(kU), "prio=1"}, {VmId(kV), "prio=2"}}), "-, -");
    Write(QUILM_TYPE_HA_METADATA, kU, {1, 2, 3});
    EXPECT_EQ(RetrieveAll(), "prio=2");
    EXPECT_EQ(Retrieve({VmId(kU), VmId(kV)}), "SystemError, prio=2");
    EXPECT_EQ(Clear(), "-");
}

TEST_F(VmMetadataTest, ClearingSaysWhatStays) {
    EXPECT_EQ(Update({{VmId(kU), "prio=1"}, {VmId(kV), "prio=2"}}), "-, -");
    for (const char* call : {"ObjLib_ListSetExtParams", "QUILM_FindFullEntryByQuery"}) {
        CallGate::Fail(call, "", 9);
        EXPECT_EQ(Clear(), "throws SystemError") << call;
    }
    CallGate::Fail("ObjLib_ListSetExtParams.object", kU, kTimedOut);
    EXPECT_EQ(Clear(), "Timedout, -");
    EXPECT_EQ(RetrieveAll(), "prio=1");
    EXPECT_EQ(Clear(), "-");
    EXPECT_EQ(RetrieveAll(), "");
}

TEST_F(VmMetadataTest, IsListedByDatastore) {
    const std::string other = "0d000000-0000-0000-0000-000000000001";
    Change([&](Host& state) { AddDatastore(state, {.uuid = other, .name = "ds2", .cluster = kCluster}); });
    EXPECT_EQ(Update({{VmId(kU), "prio=1"}, {"[ds2] " + kV + "/vm.zelt", "prio=2"}}), "-, -");
    EXPECT_EQ(RetrieveAll("/bvfs/volumes/pexa:0d00000000000000-0000000000000001/"), "prio=2");
    EXPECT_EQ(RetrieveAll("/bvfs/volumes/pexa:0c00000000000000-0000000000000001"), "prio=1");
    EXPECT_EQ(RetrieveAll("/bvfs/volumes/pexa:0c"), "");
    EXPECT_EQ(RetrieveAll("/bvfs/volumes/ds2/"), "throws InvalidArgument");
    CallGate::Fail("QUILM_FindFullEntryByQuery", "HA_METADATA", 9, 1);
    EXPECT_EQ(RetrieveAll(), "throws SystemError");
    CallGate::Fail("QUILM_FindFullEntryByQuery", "HA_METADATA", 9);
    EXPECT_EQ(Retrieve({VmId(kU)}), "throws SystemError");
}

TEST(SplitAtSemicolon, SplitsAfterTheId) {
    using Parts = std::pair<std::string, std::string>;
    EXPECT_EQ(SplitAtSemicolon("[ds] a/a.zelt;prio=1;x"), Parts("[ds] a/a.zelt", "prio=1;x"));
    EXPECT_EQ(SplitAtSemicolon("[ds] a/a;b.zelt;prio=1"), Parts("[ds] a/a;b.zelt", "prio=1"));
    EXPECT_EQ(SplitAtSemicolon("a;b"), Parts("a", "b"));
    EXPECT_EQ(SplitAtSemicolon(";"), Parts("", ""));
    EXPECT_EQ(SplitAtSemicolon("abc"), Parts("abc", ""));
}

}  // namespace
}  // namespace Pexa::PyQuilmUtil
