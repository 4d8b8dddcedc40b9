#include <gmock/gmock.h>

#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/pexa_info.h"
#include "platform/kernel_control/pexa_util.h"
#include "platform/kernel_control/uuids.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/files.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/testing.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/world.h"

namespace KelmCtl::Pexa {
namespace {

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::PexaDatastore;
using HostCtl::Pexa::PexaMetricsConfig;
using SimulatedHost::Host;
using SimulatedHost::World;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

constexpr const char* kPath = "/etc/orvanta/simulated_host.json";
const std::string kOwn = "0c000000-0000-0000-0000-000000000001";
const std::string kOther = "0c000000-0000-0000-0000-000000000002";
const std::string kDatastore = "0d000000-0000-0000-0000-00000000000a";

class KernelSettings : public testing::Test {
protected:
    KernelSettings() { Quilm::Test::OpenClient(); }
    ~KernelSettings() override {
        EXPECT_EQ(*World(kPath).Read(), *World::Get().Read()) << "the state changed when it was loaded again";
    }

    static void Change(const World::Change& change) { World::Get().Apply(change); }
    static void Join(const std::string& cluster) {
        Change([&](Host& state) { SimulatedHost::JoinCluster(state, cluster, SimulatedHost::DATA_NODE, "", 2); });
    }
    static bool IsReady(const std::string& cluster) {
        uint32_t status = 0;
        const PEXAUUID uuid = PexaUtil::StringToPexaUuid(cluster);
        return QUILM_GetStatusForCluster(&uuid, &status) == KELM_OK && (status & 1) != 0;
    }
    /// Returns the names of all datastores, with "*" after the name of a default datastore. Also checks that each
    /// datastore has its link below /bvfs/volumes.
    std::vector<std::string> Datastores() const {
        std::vector<std::string> names;
        for (const PexaDatastore& known : datastores.GetPexaDatastores()) {
            names.push_back(known.GetName() + (known.IsDefault() ? "*" : ""));
            std::string id = "pexa:" + known.GetUuid();
            std::erase(id, '-');
            id.insert(21, "-");
            EXPECT_EQ(Welmo::System::ReadLink("/bvfs/volumes/" + known.GetName()), id);
        }
        return names;
    }

    const Welmo::Test::RootFolder root;
    Welmo::Test::SimulatedClock clock;
    Welmo::Ref<PexaInfo> info = PexaPluginImpl().GetPexaInfo();
    const PexaInfoDatastore& datastores = info->GetInfoDatastore();
};

TEST_F(KernelSettings, StoresEachSettingSeparately) {
    int64_t number = 0;
    const auto next = [&]<class T>(T standard) -> T {
        if constexpr (std::is_same_v<T, bool>) return !standard;
        return static_cast<T>(++number);
    };
#define SETTING(name, member, type, standard)     \
    EXPECT_EQ(info->Get##name(), type{standard}); \
    info->Set##name(next(type{standard}));
#include "platform/kernel_control/settings.def"
#undef SETTING
    number = 0;
#define SETTING(name, member, type, standard) EXPECT_EQ(info->Get##name(), next(type{standard})) << #name;
#include "platform/kernel_control/settings.def"
#undef SETTING
    EXPECT_TRUE(PexaUtil::IsSnapServiceConfiguredTelvi());
}

TEST_F(KernelSettings, AddingADatastoreAlsoAddsItsClusterAndLink) {
    Join(kOwn);
    EXPECT_THAT(Datastores(), ElementsAre("pexaDatastore*"));
    datastores.AddPexaDatastore({kDatastore, "remote", kOther, false, 2});
    EXPECT_THAT(Datastores(), ElementsAre("pexaDatastore*", "remote"));
    EXPECT_TRUE(IsReady(kOther));
    EXPECT_FALSE(datastores.GetPexaDatastores()[0].IsRemote(kOwn));
    EXPECT_TRUE(datastores.GetPexaDatastores()[1].IsRemote(kOwn));
    PEXAUUID cluster{};
    const PEXAUUID container = PexaUtil::StringToPexaUuid(kDatastore);
    EXPECT_EQ(PEXA_GetClusterIdForContainerId(&container, &cluster), KELM_OK);
    EXPECT_EQ(PexaUuidToText(cluster), kOther);

    datastores.RenamePexaDatastore(kOwn, "mine");
    datastores.RenamePexaDatastore(kDatastore, "pexaDatastore");
    EXPECT_THAT(Datastores(), ElementsAre("mine*", "pexaDatastore"));
    EXPECT_EQ(Welmo::System::ReadLink("/bvfs/volumes/remote"), std::nullopt);

    // A cluster stays known until its last address is removed, so that its addresses can be removed after its
    // datastore.
    const auto address = HostCtl::Pexa::PexaIpAddress::Ipv4("10.0.0.1");
    const auto addAddress = [&](const std::string& cluster) {
        info->GetInfoNetwork().AddUnicastAgent("b", 3, true, address, 1, false, "", "", "", cluster, "");
    };
    addAddress(kOther);
    datastores.ClearDatastoreConfig(true);
    EXPECT_THAT(Datastores(), ElementsAre("mine*"));
    EXPECT_TRUE(IsReady(kOther));
    info->RemoveUnicastAgent("b", address, 1, 3, false, kOther, false);
    EXPECT_FALSE(IsReady(kOther));
    EXPECT_EQ(World::Get().Read()->clusters.size(), 1U);
    addAddress("0C000000-0000-0000-0000-000000000002");
    EXPECT_TRUE(IsReady(kOther)) << "an address can be replaced";
}

TEST_F(KernelSettings, LeavingClientModeAlsoUnmountsARenamedDatastore) {
    info->JoinAsComputeClient(kOther, false);
    EXPECT_EQ(info->GetInfoCluster().GetFirstClusterUuid(), kOther);
    EXPECT_EQ(PexaUtil::GetNodeUuid(), World::Get().Read()->nodeUuid);
    datastores.RenamePexaDatastore(kOther, "renamed");
    EXPECT_THAT(Datastores(), ElementsAre("renamed*"));
    info->ClearComputeMode();
    EXPECT_THAT(Datastores(), IsEmpty());
    EXPECT_FALSE(IsReady(kOther));
    EXPECT_EQ(info->GetInfoCluster().GetFirstClusterUuid(), "");
    EXPECT_THROW(PexaUtil::GetNodeUuid(), PexaCtlException);
}

TEST_F(KernelSettings, RejectsInvalidDatastores) {
    EXPECT_THROW(datastores.AddPexaDatastore({kDatastore, "local", "", false, 0}), PexaCtlException)
        << "the host is in no cluster";
    Join(kOwn);
    datastores.AddPexaDatastore({kDatastore, "remote", kOther, false, 1});
    const Host before = *World::Get().Read();
    for (const char* name : {"", ".", "..", "../x", "a/b", "pexa:1", "pexaDatastore"}) {
        SCOPED_TRACE(name);
        EXPECT_THROW(datastores.RenamePexaDatastore(kDatastore, name), PexaCtlException);
        EXPECT_THROW(datastores.AddPexaDatastore({kOther, name, kOther, false, 1}), PexaCtlException);
    }
    EXPECT_THROW(datastores.AddPexaDatastore({"x", "new", kOther, false, 1}), PexaCtlException);
    EXPECT_THROW(datastores.AddPexaDatastore({kOther, "new", "x", false, 1}), PexaCtlException);
    EXPECT_THROW(datastores.AddPexaDatastore({kDatastore, "new", kOther, false, 1}), PexaCtlException);
    EXPECT_THROW(datastores.RemovePexaDatastore(kOwn), PexaCtlException);
    EXPECT_THROW(datastores.RemovePexaDatastore(kOther), PexaCtlException);
    EXPECT_EQ(*World::Get().Read(), before);
}

TEST_F(KernelSettings, NeverWritesMetricsTokensToFiles) {
    const PexaMetricsConfig first("token-1", "", 0);
    info->SetMetricsConfig(first);
    info->SetMetricsConfig({"token-2", "", 0});
    info->SetMetricsConfig({"token-1", "", 7});  // replaces the first configuration, which has the same token
    const std::vector<PexaMetricsConfig> configs = info->GetMetricsConfigs();
    ASSERT_EQ(configs.size(), 2U);
    EXPECT_EQ(configs[0].GetAuthToken(), "token-1");
    EXPECT_EQ(configs[0].GetInstanceId(), first.GetInstanceId());
    EXPECT_NE(configs[0], first);
    EXPECT_NE(configs[0].GetInstanceId(), configs[1].GetInstanceId());
    info->DeleteMetricsConfig(first.GetInstanceId());
    EXPECT_EQ(info->GetMetricsConfigs().size(), 1U);

    info->SetUnmap(true);  // saves the host's state to the file
    EXPECT_THAT(Welmo::System::ReadFile(kPath), Not(HasSubstr("token-")));
    EXPECT_THAT(Welmo::CallGate::Calls(), testing::Each(Not(HasSubstr("token-"))));
}

TEST_F(KernelSettings, StoresSiteAffinitiesInThreeIndependentPlaces) {
    info->StoreSiteAffinities({{kOwn, {"east", "e"}}, {kOther, {"east", "e"}}});
    info->StoreSiteAffinities({{kOther, {"west", "w"}}});
    info->SetAffinitizedSite(kOther, "w");
    PexaUtil::SetClientHostAffinitizedSiteToTelvi(kOther, "w");
    SiteAffinityMap stored;
    info->GetStoredSiteAffinities(stored);
    EXPECT_EQ(stored, (SiteAffinityMap{{kOwn, {"east", "e"}}, {kOther, {"west", "w"}}}));
    info->RemoveStoredSiteAffinities({kOther});
    info->GetStoredSiteAffinities(stored);
    EXPECT_EQ(stored.size(), 1U);
    EXPECT_EQ(info->GetAffinitizedSite(kOther), "w");
    info->RemoveAffinitizedSites({kOther});
    EXPECT_EQ(info->GetAffinitizedSite(kOther), "");
    std::vector<std::string> clusters;
    PexaUtil::GetServerClusterUuidsFromTelvi(clusters);
    EXPECT_THAT(clusters, ElementsAre(kOther));
    PexaUtil::RemoveClientHostAffinitizedSiteInfoFromTelvi(kOther);
    PexaUtil::GetServerClusterUuidsFromTelvi(clusters);
    EXPECT_THAT(clusters, IsEmpty());
}

TEST_F(KernelSettings, StoresTransitEncryptionByClusterAndRole) {
    const PexaInfoDit& dit = info->GetInfoDit();
    EXPECT_EQ(dit.GetInTransitEncryptionState(kOwn, true), "settled");
    dit.SetInTransitEncryptionState(kOwn, true, "preparing", false);
    dit.SetInTransitEncryptionRekeyInterval(kOwn, 60);
    dit.SetRemoteDITState(kOther, true, "prepared", true);
    dit.SetRemoteDITRekeyInterval(kOther, 7, false);
    dit.SetRemoteDITRekeyInterval(kOwn, 8, false);
    EXPECT_THROW(dit.SetRemoteDITState(kOther, false, "soon", true), PexaCtlException);
    EXPECT_EQ(dit.GetInTransitEncryptionState(kOwn, true), "preparing");
    EXPECT_TRUE(dit.IsInTransitEncryptionEnabled(kOwn, true));
    EXPECT_EQ(dit.GetInTransitEncryptionRekeyInterval(kOwn, true), 60);
    EXPECT_FALSE(dit.IsInTransitEncryptionEnabled(kOther, true));

    const auto remote = [&] {
        std::vector<PexaRemoteDitSubclusterInfo> infos;
        dit.GetRemoteDITInfos(infos, true);
        std::vector<std::string> texts;
        texts.reserve(infos.size());
        for (const auto& known : infos) {
            texts.push_back((known.isServerCluster ? "server " : "client ") + std::to_string(known.enabled) + " " +
                            TransitStateToString(known.transitionState) + " " + std::to_string(known.rekeyInterval));
        }
        return texts;
    };
    EXPECT_THAT(remote(), ElementsAre("server 1 prepared 0", "client 0 settled 7", "client 0 settled 8"));
    info->GetInfoSettingStore().RemoveClientClustersFromSettingStore({kOwn});
    EXPECT_THAT(remote(), ElementsAre("server 1 prepared 0", "client 0 settled 8"));
}

TEST_F(KernelSettings, ResetsDeduplicationWhenTheHostChangesItsCluster) {
    const PexaInfoDataEfficiency& dedup = info->GetInfoDataEfficiency();
    Join(kOwn);
    dedup.SetKrennDedupState(2, "store");
    EXPECT_FALSE(dedup.IsDedupEnabled(true));
    dedup.SetKrennDedupState(1, "store");
    dedup.SetKrennDedupState(2, "store");
    dedup.SetKrennDedupState(2, "store");
    EXPECT_TRUE(dedup.IsDedupEnabled(true)) << "deduplication was on before it was paused";
    EXPECT_EQ(dedup.GetKrennGlobalDedupState(true), 2U);
    EXPECT_EQ(PexaUtilDataEfficiency::GetDefaultDedupStoreUuid(), "store");

    Change([](Host& state) { SimulatedHost::LeaveCluster(state, ""); });
    Join(kOther);
    EXPECT_EQ(dedup.GetKrennGlobalDedupState(true), 0U);
    EXPECT_EQ(dedup.GetKrennDefaultDedupStoreUuid(true), "");
}

TEST_F(KernelSettings, RejectsAnArchitectureThatClaimedDisksDontSupport) {
    Change([](Host& state) { SimulatedHost::FormatGroup(state, "naa.ssd0", {"naa.cap0"}); });
    info->ValidateChange(false, 2, false, false);
    info->ValidateChange(true, 0, true, false);
    info->ValidateChange(true, 1, false, true);
    EXPECT_THROW(info->ValidateChange(true, 2, false, true), PexaCtlException);
    info->SetMode("Mode_Storage");
    EXPECT_EQ(info->GetInfoCluster().GetModeConfig(), "Mode_Storage");
    EXPECT_THROW(info->SetMode("Mode_Compute"), PexaCtlException);
}

TEST_F(KernelSettings, PublishesTheEncryptionStateInTheDirectory) {
    uint32_t generation = 0;
    uint32_t state = 0;
    std::string dekId;
    PEXAUUID arbitrator{};
    const auto query = [&] {
        return PexaUtil::QueryQuilmClusterEncrStateEntry(kOwn, generation, state, dekId, arbitrator);
    };
    std::string key = "d1";
    const PEXAUUID self = PexaUtil::StringToPexaUuid(World::Get().Read()->nodeUuid);
    const QuilmClusterEncrStateEntry record{.genNum = 2, .dekId = key.data(), .state = 1, .arbiHost = self};
    EXPECT_THROW(PexaUtil::PublishQuilmClusterEncrStateEntry(kOwn, record), PexaCtlException);
    Join(kOwn);
    EXPECT_EQ(query(), KELM_NOT_FOUND);
    PexaUtil::PublishQuilmClusterEncrStateEntry(kOwn, record);
    EXPECT_EQ(query(), KELM_OK);
    EXPECT_EQ(std::tuple(generation, state, dekId, arbitrator), std::tuple(2U, 1U, "d1", self));
    PexaUtil::DeleteQuilmClusterEncrStateEntry(kOwn);
    PexaUtil::DeleteQuilmClusterEncrStateEntry(kOwn);
    EXPECT_EQ(query(), KELM_NOT_FOUND);

    Change([](Host& host) { SimulatedHost::AddNode(host, kOwn, {.name = "w", .type = SimulatedHost::WITNESS}); });
    const PEXAUUID cluster = PexaUtil::StringToPexaUuid(kOwn);
    const PEXAUUID witness = PexaUtil::StringToPexaUuid(SimulatedHost::MakeUuid("node w"));
    for (const PEXAUUID& node : {self, witness}) {
        bool isWitness = node == self;
        QUILMEntryHeader header{};
        header.uuid = node;
        EXPECT_EQ(PexaUtil::QueryQuilmNodeEntryForWitnessCheck(header, cluster, isWitness), KELM_OK);
        EXPECT_EQ(isWitness, node == witness);
    }
}

}  // namespace
}  // namespace KelmCtl::Pexa
