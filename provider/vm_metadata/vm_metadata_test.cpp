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
const std::string kObject1 = "0e000000-0000-0000-0000-000000000001";
const std::string kObject2 = "0e000000-0000-0000-0000-000000000002";
const std::string kMissingObject = "0e000000-0000-0000-0000-000000000003";
constexpr int64_t kTimedOut = 110 << 16 | 4;

std::string VmId(const std::string& object) { return "[pexaDatastore] " + object + "/vm.zelt"; }

/// Creates a host with two virtual machines. The files of the first are in kObject1 on the disk cap0, and those of the
/// second are in kObject2 on cap1.
class VmMetadataTest : public testing::Test {
protected:
    VmMetadataTest() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        Ardel::InitializeStaticTypes();
        Change([](Host& state) {
            JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1);
            FormatGroup(state, "naa.ssd0", {"naa.cap0", "naa.cap1"});
            AddObject(state, {.uuid = kObject1}, "naa.cap0");
            AddObject(state, {.uuid = kObject2}, "naa.cap1");
        });
    }

    static void Change(const World::Change& change) { World::Get().Apply(change); }

    /// Writes an entry for the object to the cluster's directory, with this host as its owner.
    static void Write(uint8_t type, const std::string& object, const std::vector<uint8_t>& payload) {
        using SimulatedHost::ToUuid;
        const PEXAUUID owner = ToUuid(World::Get().Read()->nodeUuid);
        Quilm::Directory::Get().WriteEntry(ToUuid(kCluster), Quilm::Test::Header(type, ToUuid(object), owner), payload);
    }

    /// Joins the results into one text. A result appears as its metadata, such as "prio=1", as the name of its fault,
    /// or as "-" if it has neither.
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

TEST_F(VmMetadataTest, WritesReadsAndRemovesMetadata) {
    const std::string byUrl = "[] /bvfs/volumes/pexa:0c00000000000000-0000000000000001/" + kObject2 + "/a;b.zelt";
    EXPECT_EQ(Update({{VmId(kObject1), "prio=1"}, {byUrl, "x;y"}}), "-, -");
    EXPECT_EQ(
        Retrieve({VmId(kObject1), VmId(kMissingObject), VmId(kObject2), "vm", "[other] " + kObject1 + "/vm.zelt"}),
        "prio=1, NotFound, x;y, InvalidArgument, InvalidDatastore");
    EXPECT_EQ(RetrieveAll(), "prio=1, x;y");
    EXPECT_EQ(RetrieveAllMetadata(GetLogger(), "")->back()->vmMetadata->vmId, byUrl);
    const std::string twice = "[pexaDatastore] " + kObject2 + "/a.zelt;b.zelt";
    EXPECT_EQ(Update({{twice, "x;y"}}), "-");
    EXPECT_EQ(Retrieve({twice, byUrl.substr(0, byUrl.rfind('/')) + "/a.zelt;b.zelt"}), "x;y, x;y");

    // An update that contains no metadata removes the stored metadata, just like the operation "remove".
    EXPECT_EQ(Update({{VmId(kObject1), "prio=1", "remove"}, {byUrl}}), "-, -");
    EXPECT_EQ(Retrieve({VmId(kObject1), VmId(kObject2)}), "NotFound, NotFound");
    EXPECT_EQ(Update({}), "nothing");
    EXPECT_EQ(Clear(), "nothing");
}

TEST_F(VmMetadataTest, ReportsWhyAnUpdateFailed) {
    EXPECT_EQ(Update({{VmId(kObject1), "prio=1"}}), "-");
    EXPECT_EQ(Update({{VmId(kObject1), "prio=2"}, {VmId(kMissingObject), "prio=1"}, {VmId(kObject2), "x"}}),
              "- then throws NotFound");
    EXPECT_EQ(RetrieveAll(), "prio=2");
    EXPECT_EQ(Update({{VmId("vm1"), "x"}}), " then throws InvalidArgument");
    EXPECT_EQ(Update({{VmId(kObject1), "x", "replace"}}), " then throws InvalidArgument");
    EXPECT_EQ(Update({{"[../volumes/pexaDatastore] " + kObject1 + "/vm.zelt", "x"}}), " then throws InvalidDatastore");
    for (const auto& [answer, fault] :
         std::initializer_list<std::pair<int64_t, const char*>>{{kTimedOut, "Timedout"},
                                                                {9, "Timedout"},
                                                                {2 << 16 | 4, "NotFound"},
                                                                {2 << 16 | 7, "VmMetadataOpFailedRetry"}}) {
        CallGate::Fail("ObjLib_ListSetExtParams.object", kObject1, answer);
        EXPECT_EQ(Update({{VmId(kObject1), "x"}, {VmId(kObject2), "y"}}), std::string(fault) + ", -");
    }
    // If there is not enough memory for the new metadata, the old metadata must be kept.
    for (const char* call : {"DDBCreate", "DDBSet", "ObjLib_ListSetExtParams"}) {
        CallGate::Fail(call, "", 9);
        EXPECT_EQ(Update({{VmId(kObject1), "x"}}), " then throws SystemError") << call;
    }
    EXPECT_EQ(RetrieveAll(), "prio=2, y");
}

TEST_F(VmMetadataTest, KeepsMetadataWhileItsObjectIsInaccessible) {
    EXPECT_EQ(Update({{VmId(kObject1), "prio=1"}, {VmId(kObject2), "prio=2"}}), "-, -");
    Change([](Host& state) { PullDisk(state, "naa.cap0"); });
    EXPECT_EQ(Retrieve({VmId(kObject1), VmId(kObject2)}), "VmMetadataInaccessibleFault, prio=2");
    EXPECT_EQ(RetrieveAll(), "prio=2");
    EXPECT_EQ(Update({{VmId(kObject1), "x"}}), " then throws CannotAccessFile");
    EXPECT_EQ(Clear(), "-");
    Change([](Host& state) { ReturnDisk(state, "naa.cap0"), MountDisks(state); });
    EXPECT_EQ(RetrieveAll(), "prio=1");

    PexaConfigurationPolicyState state{};
    state.statePresent = 1;
    for (const uint32_t lost : {0x20U, 0x40U}) {  // all paths are down, or the devices are permanently lost
        state.state = 7 | lost;
        Write(QUILM_TYPE_CONFIG_STATUS, kObject1, MakePayload(state));
        EXPECT_EQ(Update({{VmId(kObject1), "x"}}), " then throws CannotAccessFile");
    }
}

TEST_F(VmMetadataTest, ReturnsMetadataWhileAnotherNodeTakesOverTheObject) {
    EXPECT_EQ(Update({{VmId(kObject1), "prio=1"}, {VmId(kObject2), "prio=2"}}), "-, -");
    Change([](Host& state) {
        state.moveSeconds = 3600;
        AddNode(state, kCluster, {.name = "b", .disks = 1, .gb = 1000});
        MoveObject(state, SimulatedHost::GetObject(state, kObject1), "b");
    });
    EXPECT_EQ(Retrieve({VmId(kObject1)}), "prio=1");
    EXPECT_EQ(RetrieveAll(), "prio=1, prio=2");
    EXPECT_EQ(Clear(), "-, -");
}

TEST_F(VmMetadataTest, ReportsMissingMetadataAsInaccessibleWhileTheDirectoryLoads) {
    EXPECT_EQ(Update({{VmId(kObject1), "prio=1"}}), "-");
    PEXAUUID cluster{};
    PexaUuidFromText(kCluster, cluster);
    Quilm::Directory::Get().SetClusterReady(cluster, false);
    EXPECT_EQ(Retrieve({VmId(kObject1), VmId(kObject2)}), "prio=1, VmMetadataInaccessibleFault");
    EXPECT_EQ(RetrieveAll(), "throws SystemError");
    EXPECT_EQ(Clear(), "throws SystemError");
    Quilm::Directory::Get().SetClusterReady(cluster, true);
    EXPECT_EQ(Retrieve({VmId(kObject1), VmId(kObject2)}), "prio=1, NotFound");
}

TEST_F(VmMetadataTest, SkipsDamagedMetadata) {
    EXPECT_EQ(Update({{VmId(kObject1), "prio=1"}, {VmId(kObject2), "prio=2"}}), "-, -");
    Write(QUILM_TYPE_HA_METADATA, kObject1, {1, 2, 3});
    EXPECT_EQ(RetrieveAll(), "prio=2");
    EXPECT_EQ(Retrieve({VmId(kObject1), VmId(kObject2)}), "SystemError, prio=2");
    EXPECT_EQ(Clear(), "-");
}

TEST_F(VmMetadataTest, ClearReportsWhatItCouldNotRemove) {
    EXPECT_EQ(Update({{VmId(kObject1), "prio=1"}, {VmId(kObject2), "prio=2"}}), "-, -");
    for (const char* call : {"ObjLib_ListSetExtParams", "QUILM_FindFullEntryByQuery"}) {
        CallGate::Fail(call, "", 9);
        EXPECT_EQ(Clear(), "throws SystemError") << call;
    }
    CallGate::Fail("ObjLib_ListSetExtParams.object", kObject1, kTimedOut);
    EXPECT_EQ(Clear(), "Timedout, -");
    EXPECT_EQ(RetrieveAll(), "prio=1");
    EXPECT_EQ(Clear(), "-");
    EXPECT_EQ(RetrieveAll(), "");
}

TEST_F(VmMetadataTest, ListsMetadataByDatastore) {
    const std::string other = "0d000000-0000-0000-0000-000000000001";
    Change([&](Host& state) { AddDatastore(state, {.uuid = other, .name = "ds2", .cluster = kCluster}); });
    EXPECT_EQ(Update({{VmId(kObject1), "prio=1"}, {"[ds2] " + kObject2 + "/vm.zelt", "prio=2"}}), "-, -");
    EXPECT_EQ(RetrieveAll("/bvfs/volumes/pexa:0d00000000000000-0000000000000001/"), "prio=2");
    EXPECT_EQ(RetrieveAll("/bvfs/volumes/pexa:0c00000000000000-0000000000000001"), "prio=1");
    EXPECT_EQ(RetrieveAll("/bvfs/volumes/pexa:0c"), "");
    EXPECT_EQ(RetrieveAll("/bvfs/volumes/ds2/"), "throws InvalidArgument");
    CallGate::Fail("QUILM_FindFullEntryByQuery", "HA_METADATA", 9, 1);
    EXPECT_EQ(RetrieveAll(), "throws SystemError");
    CallGate::Fail("QUILM_FindFullEntryByQuery", "HA_METADATA", 9);
    EXPECT_EQ(Retrieve({VmId(kObject1)}), "throws SystemError");
}

TEST(SplitAtSemicolon, SeparatesTheMachineIdFromItsMetadata) {
    using Parts = std::pair<std::string, std::string>;
    EXPECT_EQ(SplitAtSemicolon("[ds] a/a.zelt;prio=1;x"), Parts("[ds] a/a.zelt", "prio=1;x"));
    EXPECT_EQ(SplitAtSemicolon("[ds] a/a;b.zelt;prio=1"), Parts("[ds] a/a;b.zelt", "prio=1"));
    EXPECT_EQ(SplitAtSemicolon("a;b"), Parts("a", "b"));
    EXPECT_EQ(SplitAtSemicolon(";"), Parts("", ""));
    EXPECT_EQ(SplitAtSemicolon("abc"), Parts("abc", ""));
}

}  // namespace
}  // namespace Pexa::PyQuilmUtil
