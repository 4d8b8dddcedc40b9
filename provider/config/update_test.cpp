// Tests how configuration updates are checked, and how the host's mode affects them. The tests in
// host_system/update_test.cpp run whole updates.
#include "provider/config/update.h"

#include "platform/simulated_host/clusters.h"
#include "provider/config/validate.h"
#include "provider/testing/host.h"
#include "types/kor/pexa/cluster_configuration.h"
#include "types/kor/pexa/lifecycle.h"

namespace Hostsvc {
namespace {

using Kor::Pexa::Host::ConfigInfo;
using Kor::Pexa::Host::ConfigInfoEx;
using SimulatedHost::Host;
using Welmo::Ref;

const std::string kOwn = "0c000000-0000-0000-0000-000000000001";
const std::string kOther = "0c000000-0000-0000-0000-000000000002";

/// Returns the fault's type, property and message, such as "InvalidArgument config.mode: Why", or an empty string if
/// nothing is thrown.
std::string DescribeFault(const std::function<void()>& operation) {
    try {
        operation();
        return "";
    } catch (const Ardel::MethodFault::Exception& e) {
        std::string text = Pexasvc::GetTypeName(*e.GetFault());
        const auto* argument = dynamic_cast<const Ardel::Fault::InvalidArgument*>(e.GetFault());
        const auto* duplicate = dynamic_cast<const Kor::Fault::DuplicatePexaNetworkInterface*>(e.GetFault());
        if (argument != nullptr) text += " " + argument->invalidProperty.GetValueOr("");
        if (duplicate != nullptr) text += " " + duplicate->device;
        if (const auto& messages = e.GetFault()->faultMessages) {
            text += ": " + messages->front()->message.GetValueOr(messages->front()->key);
        }
        return text;
    }
}

TEST(UpdateAction, WaitsOrFailsIfTheHostsModeConflictsWithTheRequest) {
    constexpr const char* kAnyMode = "-";
    struct {
        const char* mode;       // the host's mode before the update
        const char* requested;  // the requested mode
        bool isEnabled, needEnable, clusterUuidChanged;
        // Expected action or fault, before and after the update has waited for the host to leave its mode.
        const char* atFirst;
        const char* afterWaiting;
    } const cases[] = {
        {"Mode_None", kAnyMode, false, true, false, "host", "host"},
        {"", kAnyMode, true, false, true, "host", "host"},
        // The request is meant for another cluster.
        {"Mode_Storage", "Mode_Storage", true, false, true, "host", "host"},
        {"Mode_Storage", kAnyMode, false, true, false, "wait", "host"},
        {"Mode_Storage", kAnyMode, true, true, false, "host", "host"},  // a witness joins another cluster
        {"Mode_Storage", "Mode_None", false, true, true, "host", "host"},
        {"Mode_Storage", "Mode_Compute", false, false, true, "client", "client"},
        {"Mode_Compute", kAnyMode, false, false, false, "client", "client"},
        {"Mode_Compute", "Mode_Compute", false, false, true, "wait",
         "CannotChangePexaClusterUuid: This host is a client of cluster 0c000000-0000-0000-0000-000000000001. Set its "
         "mode to Mode_None before it becomes a client of another cluster."},
        {"Mode_Compute", kAnyMode, false, true, false, "wait",
         "InvalidArgument Cannot enable Pexa on host when Pexa client is enabled"},
        {"Mode_Compute", "Mode_None", false, false, false, "client", "client"},
        {"Mode_Compute", "Mode_None", false, false, true, "client", "client"},
        // Repeat the request that made the host a client.
        {"Mode_Compute", "Mode_Compute", false, true, false, "client", "client"},
        {"Mode_None", "Mode_Compute", false, false, true, "client", "client"},
        {"Mode_None", "Mode_Compute", true, false, false,
         "InvalidArgument Cannot enable Pexa client on host when Pexa is enabled",
         "InvalidArgument Cannot enable Pexa client on host when Pexa is enabled"},
    };
    for (const auto& row : cases) {
        UpdateDecision decision;
        decision.needEnable = row.needEnable;
        decision.clusterUuidChanged = row.clusterUuidChanged;
        const std::string requested = row.requested;
        decision.needSetMode = requested != kAnyMode && requested != row.mode;
        if (requested != kAnyMode) decision.toBeMode = requested;
        const CurrentRole present{.isEnabled = row.isEnabled,
                                  .nodeType = DATA_NODE,
                                  .personality = PERSONALITY_NONE,
                                  .mode = row.mode,
                                  .clusterUuid = kOwn};
        const auto choose = [&](bool hasWaited) {
            std::string action;
            const std::string fault = DescribeFault([&] {
                constexpr const char* kNames[] = {"wait", "client", "host"};
                action = kNames[static_cast<int>(
                    ChooseUpdateAction(decision, present, hasWaited, *Welmo::Service::Logger::sDefaultLogger))];
            });
            return fault.empty() ? action : fault;
        };
        SCOPED_TRACE(std::string(row.mode) + " to " + row.requested);
        EXPECT_EQ(choose(false), row.atFirst);
        EXPECT_EQ(choose(true), row.afterWaiting);
    }
}

/// Creates a host with all kernel features, and a disk group of the cache disk s1 and the capacity disk h1.
class ValidationTest : public Pexasvc::BackendTest {
protected:
    ValidationTest() {
        SetHost({"s1", "h1"}, {{"s1", {"h1"}}});
        ChangeHost([](Host& state) { state.switches["IsPexaDedicatedNicVornelEnabled"] = true; });
    }

    enum Role { NO_CLUSTER, DATA, WITNESS_NODE };

    std::string Validate(Role role, const std::string& mode, const std::function<void(ConfigInfoEx&)>& fill) const {
        const CurrentRole present{.isEnabled = role != NO_CLUSTER,
                                  .nodeType = role == WITNESS_NODE ? WITNESS : DATA_NODE,
                                  .personality = role == NO_CLUSTER ? PERSONALITY_NONE : PERSONALITY_DISK_GROUPS,
                                  .mode = mode,
                                  .clusterUuid = role == NO_CLUSTER && mode != "Mode_Compute" ? "" : kOwn,
                                  .clusters = std::vector<std::string>(role == NO_CLUSTER ? 0 : 1, kOwn)};
        const Ref<ConfigInfoEx> requested(new ConfigInfoEx);
        fill(*requested);
        return DescribeFault([&] {
            std::vector<ClusterTarget> targets;
            const UpdateDecision decision = DetermineNodePersonalityChange(*requested, present, targets);
            ValidateConfigInfo(*requested, present, targets, decision, *kernel,
                               *Welmo::Service::Logger::sDefaultLogger);
        });
    }

    const Ref<KelmCtl::Pexa::PexaInfo> kernel = KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo();
};

void SetCluster(ConfigInfo& config, const std::string& uuid) {
    config.clusterInfo = new ConfigInfo::ClusterInfo;
    config.clusterInfo->uuid = uuid;
}

void AddPort(ConfigInfo& config, const std::string& device, const std::vector<std::string>& traffic = {}) {
    if (!config.networkInfo) config.networkInfo = new ConfigInfo::NetworkInfo;
    const Ref<Kor::Pexa::Host::PortConfigEx> port(new Kor::Pexa::Host::PortConfigEx);
    port->device = device;
    for (const std::string& type : traffic) port->GetTrafficTypes()->push_back(type);
    config.networkInfo->GetPort()->push_back(port);
}

void SetFaultDomain(ConfigInfo& config, int characters) {
    config.faultDomainInfo = new ConfigInfo::FaultDomainInfo;
    for (int i = 0; i < characters; ++i) config.faultDomainInfo->name += "\xc3\xa9";
}

void AddWitnessConfig(ConfigInfoEx& config) {
    const Ref<Kor::Pexa::WitnessHostConfig> cluster(new Kor::Pexa::WitnessHostConfig);
    cluster->subClusterUuid = kOther;
    config.GetWitnessHostConfig()->push_back(cluster);
}

Kor::Pexa::Host::EncryptionInfo& FillEncryption(ConfigInfoEx& config) {
    config.encryptionInfo = new Kor::Pexa::Host::EncryptionInfo;
    return *config.encryptionInfo;
}

void SetEncryption(ConfigInfoEx& config, bool isOn) { FillEncryption(config).enabled = isOn; }

void SetClientNetwork(ConfigInfoEx& config, bool isOn, const char* mode = nullptr) {
    config.deconvergedNetConfig = new Kor::Pexa::PexaDeconvergedNetConfig;
    config.deconvergedNetConfig->enabled = isOn;
    if (mode != nullptr) config.mode = std::string(mode);
}

TEST_F(ValidationTest, RejectsInvalidRequests) {
    constexpr const char* kOtherCluster =
        "CannotChangePexaClusterUuid: This host is in cluster 0c000000-0000-0000-0000-000000000001, but the update "
        "names cluster 0c000000-0000-0000-0000-000000000002. Name the host's own cluster, or remove the host from "
        "it first.";
    const struct {
        Role role;
        const char* mode;
        std::function<void(ConfigInfoEx&)> fill;
        const char* fault;
    } cases[] = {
        {DATA, "Mode_None", [](auto& config) { SetCluster(config, kOwn); }, ""},
        {DATA, "Mode_None", [](auto& config) { SetCluster(config, kOther); }, ""},
        {DATA, "Mode_None",
         [](auto& config) {
             SetCluster(config, kOther);
             config.enabled = false;
         },
         kOtherCluster},
        {DATA, "Mode_None",
         [](auto& config) {
             SetCluster(config, kOther);
             config.pexaKrennEnabled = true;
         },
         kOtherCluster},
        {DATA, "Mode_None",
         [](auto& config) {
             SetCluster(config, kOther);
             SetEncryption(config, true);
         },
         kOtherCluster},
        {WITNESS_NODE, "Mode_None", [](auto& config) { SetCluster(config, kOther); }, ""},
        {DATA, "Mode_None",
         [](auto& config) {
             SetCluster(config, kOwn);
             config.clusterInfo->nodeUuid = std::string();
         },
         "CannotChangePexaNodeUuid: A host's node uuid can't be changed. Leave clusterInfo.nodeUuid unset."},
        {NO_CLUSTER, "Mode_None",
         [](auto& config) {
             for (const char* name : {"kelm1", "kelm2"}) AddPort(config, name);
         },
         ""},
        {NO_CLUSTER, "Mode_None",
         [](auto& config) {
             for (const char* name : {"kelm1", "kelm2", "kelm1"}) AddPort(config, name);
         },
         "DuplicatePexaNetworkInterface kelm1"},
        {NO_CLUSTER, "Mode_None", [](auto& config) { AddPort(config, "kelm1", {"witness", "pexa", "pexaExternal"}); },
         ""},
        {NO_CLUSTER, "Mode_None", [](auto& config) { AddPort(config, "kelm1", {"witness", "PEXA"}); },
         "InvalidArgument networkInfo.port.trafficTypes: PEXA: Error validating network info: unknown traffic type "
         "for interface kelm1"},
        {NO_CLUSTER, "Mode_None",
         [](auto& config) {
             config.storageInfo = new ConfigInfo::StorageInfo;
             config.storageInfo->GetDiskMapping()->push_back(Pexasvc::Mapping("s1", {"h1"}));
         },
         "InvalidArgument storageInfo.diskMapping: Error validating storage info: 'diskMapping' may not be set"},
        {DATA, "Mode_None", [](auto& config) { SetFaultDomain(config, 256); }, ""},
        {DATA, "Mode_None", [](auto& config) { SetFaultDomain(config, 257); },
         "InvalidArgument faultDomainInfo.name: Error validating faultdomain info: length of 'name' should not exceed "
         "256"},

        {NO_CLUSTER, "Mode_None", AddWitnessConfig, ""},
        {DATA, "Mode_None", AddWitnessConfig, "NotSupported: witnessHostConfig on a data node is not supported"},
        {NO_CLUSTER, "Mode_None",
         [](auto& config) {
             AddWitnessConfig(config);
             config.datastoreInfo = new Kor::Pexa::DatastoreConfig;
         },
         "NotSupported: datastoreInfo on a witness is not supported"},
        {WITNESS_NODE, "Mode_None", [](auto& config) { config.encryptionInfo = new Kor::Pexa::Host::EncryptionInfo; },
         "NotSupported: encryptionInfo on a witness is not supported"},

        {DATA, "Mode_None", [](auto& config) { SetEncryption(config, true); }, ""},
        {NO_CLUSTER, "Mode_None", [](auto& config) { SetEncryption(config, true); }, "SystemError"},
        {NO_CLUSTER, "Mode_None", [](auto& config) { SetEncryption(config, false); }, ""},
        {NO_CLUSTER, "Mode_None", [](auto& config) { FillEncryption(config).kekId = std::string("k1"); },
         "SystemError"},
        {NO_CLUSTER, "Mode_None", [](auto& config) { FillEncryption(config).dekId = std::string("d1"); },
         "SystemError"},
        {NO_CLUSTER, "Mode_None", [](auto& config) { FillEncryption(config).eraseDisksBeforeUse = true; },
         "SystemError"},
        {NO_CLUSTER, "Mode_None", [](auto& config) { FillEncryption(config).syncing = false; }, ""},
        {NO_CLUSTER, "Mode_None",
         [](auto& config) {
             SetEncryption(config, true);
             config.enabled = true;
         },
         ""},
        {NO_CLUSTER, "Mode_None",
         [](auto& config) {  // the host becomes a client, which has no disks to encrypt
             SetEncryption(config, true);
             config.enabled = true;
             SetCluster(config, kOther);
             config.mode = std::string("Mode_Compute");
         },
         "SystemError"},
        {NO_CLUSTER, "Mode_Compute",
         [](auto& config) {  // the host joins a cluster when it has left client mode
             SetEncryption(config, true);
             config.enabled = true;
         },
         ""},

        {NO_CLUSTER, "Mode_None", [](auto& config) { config.mode = std::string("Mode_Unknown"); },
         "NotSupported: mode Mode_Unknown is not supported"},
        {NO_CLUSTER, "Mode_None", [](auto& config) { config.mode = std::string("Mode_Other"); },
         "NotSupported: mode Mode_Other is not supported"},
        {NO_CLUSTER, "Mode_None", [](auto& config) { config.mode = std::string("Mode_Compute"); },
         "InvalidArgument clusterInfo.uuid: Pexa client cluster uuid is empty"},
        {NO_CLUSTER, "Mode_None",
         [](auto& config) {
             SetCluster(config, kOther);
             config.mode = std::string("Mode_Compute");
         },
         ""},

        {DATA, "Mode_None", [](auto& config) { SetClientNetwork(config, false, "Mode_Storage"); }, ""},
        {DATA, "Mode_None", [](auto& config) { SetClientNetwork(config, true, "Mode_Storage"); }, ""},
        {DATA, "Mode_Storage", [](auto& config) { SetClientNetwork(config, true, "Mode_None"); },
         "PexaFault: orvanta.pexa.clustermgmt.reconfig.msg.deconvergednetnotsupported"},

        // The host's disks form a disk group, which the requested architecture doesn't support.
        {DATA, "Mode_None", [](auto& config) { config.pexaKrennEnabled = true; }, "SystemError"},
    };
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        EXPECT_EQ(Validate(cases[i].role, cases[i].mode, cases[i].fill), cases[i].fault) << "case " << i;
    }
}

TEST_F(ValidationTest, RejectsDisablingTheClientNetworkInStorageMode) {
    ChangeHost([](Host& state) { state.settings.deconvergedNetwork = true; });
    const auto turnOff = [&](const std::string& present, const char* requested) {
        return Validate(DATA, present, [&](auto& config) { SetClientNetwork(config, false, requested); });
    };
    EXPECT_EQ(turnOff("Mode_Storage", nullptr), "SystemError");
    EXPECT_EQ(turnOff("Mode_Storage", "Mode_Storage"), "SystemError");
    EXPECT_EQ(turnOff("Mode_Storage", "Mode_None"), "");
    EXPECT_EQ(turnOff("Mode_None", nullptr), "");
}

}  // namespace
}  // namespace Hostsvc
