// Tests that this host's settings can be changed and read back, that invalid settings are rejected, and what happens if
// a call to the storage kernel fails during a change.
#include <gmock/gmock.h>

#include "platform/object_framework/text.h"
#include "platform/simulated_host/clusters.h"
#include "provider/config/dedup_change.h"
#include "provider/config/feature_settings.h"
#include "provider/config/read_config.h"
#include "provider/testing/settings.h"
#include "types/kor/cluster/fault_domains.h"
#include "types/kor/pexa/lifecycle.h"
#include "types/kor/pexa/remote_clusters.h"

namespace Hostsvc {
namespace {

using HostCtl::Lib::Pexa::PexaCtlException;
using Kor::Pexa::DataEfficiencyConfigEx;
using Kor::Pexa::Host::ConfigInfo;
using Kor::Pexa::Host::ConfigInfoEx;
using Kor::Pexa::Host::RemotePexaServerClusterConfig;
using SimulatedHost::Host;
using SimulatedHost::World;
using Welmo::CallGate;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

// The state file of the simulated host. Tests read it directly to check what was written, without
// going through the provider's components.
constexpr const char* kPath = "/etc/orvanta/simulated_host.json";
// The fixture joins kOwn. The tests use kOther as the cluster whose datastore is mounted, and
// kThird as the one that replaces it in the test of failures.
const std::string kOwn = "0c000000-0000-0000-0000-000000000001";
const std::string kOther = "0c000000-0000-0000-0000-000000000002";
const std::string kThird = "0c000000-0000-0000-0000-000000000003";

/// The components of the provider that change and read this host's settings.
struct SettingsHost {
    // The order follows the dependencies: the datastore settings need `refresh`, which needs the
    // host state. `snapshotTransport` stays null, so a configuration passed to Apply() must not
    // enable the snapshot service.
    explicit SettingsHost(const Ref<Pexasvc::PexaManagerImpl>& backend) {
        parts.state = new HostState(lock, logger, kernel, backend);
        refresh = new DatastoreRefresh(parts.state, queue, logger, 30);
        parts.settings.features = new FeatureSettings(kernel, parts.state, logger);
        parts.settings.datastores = new DatastoreSettings(kernel, parts.state, refresh, logger);
        parts.settings.unicastPeers = new UnicastPeers(kernel, new UnicastAgents(kernel, logger), logger);
        parts.settings.siteAffinities = new SiteAffinities(kernel, logger);
        parts.settings.transitEncryption = new TransitEncryption(kernel, logger);
        parts.readEncryption = [] { return Ref(new Kor::Pexa::Host::EncryptionInfo); };
        // The reader keeps its own copy of `parts`, so it is created last. A component that is
        // assigned to `parts` later wouldn't reach it.
        reader = new ConfigReader(lock, kernel, backend, parts, logger);
    }

    /// Applies all settings in the configuration, like an update of a host that belongs to a cluster.
    void Apply(const ConfigInfoEx& config) const {
        // The updates of deduplication and of the server clusters require this lock. If a step
        // throws, the guard releases the lock, and the steps after it don't run. The tests of
        // failed updates depend on this order.
        const ProviderGuard guard(lock);
        const Settings& settings = parts.settings;
        settings.UpdateFeatures(config, false);
        if (config.dataEfficiencyInfo) {
            // A result of false would mean that the host isn't in a cluster with storage pools yet
            // and that nothing was changed, so the test would go on with settings that were never
            // applied.
            EXPECT_TRUE(settings.features->UpdateDataEfficiencyConfigEx(*config.dataEfficiencyInfo));
        }
        settings.UpdateServerClusters(config, false);
        if (config.clientUnicastConfig) {
            settings.unicastPeers->UpdateClientClusterUnicastConfig(*config.clientUnicastConfig);
        }
        settings.UpdateRemoteTransitEncryption(config);
        if (config.dataInTransitEncryptionInfo) {
            settings.transitEncryption->UpdateDataInTransitEncryptionInfo(kOwn, *config.dataInTransitEncryptionInfo);
        }
    }
    // Reads without a refresh, so cached values may be used. A test that wants fresh values
    // creates another SettingsHost. GetConfig() takes the provider lock itself, so don't call this
    // while holding it.
    Ref<ConfigInfoEx> Read() const {
        Ref<ConfigInfo> config;
        reader->GetConfig(config, false, true);
        return dynamic_cast<ConfigInfoEx*>(config.Get());
    }

    // These members have initializers and are declared before `parts`, so they are ready when the
    // constructor's body builds the components from them.
    const Ref<Welmo::Service::Logger> logger = Welmo::Service::Logger::sDefaultLogger;
    const Ref<Welmo::System::LockableObject> lock = Welmo::System::SystemFactory::CreateLockable();
    const Ref<KelmCtl::Pexa::PexaInfo> kernel = KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo();
    const Ref<ThrottledNotifyQueue> queue{new ThrottledNotifyQueue(logger)};
    ConfigReader::Parts parts;
    Ref<DatastoreRefresh> refresh;
    Ref<ConfigReader> reader;
};

/// A host with a storage pool, in the cluster kOwn. Its storage kernel has all features that these tests need.
class SettingsTest : public Pexasvc::BackendTest {
protected:
    // The member `settings` is constructed before this body runs. Its components therefore exist
    // before the host joins the cluster, and have to notice the change when they are used.
    SettingsTest() {
        ChangeHost([](Host& state) {
            SimulatedHost::JoinCluster(state, kOwn, SimulatedHost::DATA_NODE, "", 2);
            // Without these switches, updates and reads silently skip the matching parts. With
            // IsPexaWevraDITVornelEnabled off, for example, `remoteDITInfos` would be ignored, and
            // the comparisons would fail.
            for (const char* name : {"IsPexaWevraDITVornelEnabled", "IsPexaDedicatedNicVornelEnabled",
                                     "IsPexa2GlobalDedupVornelEnabled", "IsPexaSnapServiceVornelEnabled"}) {
                state.switches[name] = true;
            }
        });
    }
    ~SettingsTest() override {
        // Injected failures are removed first, so that they can't hit the shutdown. The queue and
        // the refresh are stopped while the members they use still exist, because this body runs
        // before `settings` is destroyed.
        CallGate::Reset();
        settings.queue->Stop();
        settings.refresh->Stop();
        SimulatedClock::Settle();
    }

    template <class T>
    static std::string Text(const Ref<T>& object) {
        // Unset fields are left out, so two texts are equal only if the same fields are set and
        // their values print alike. The tests use this to compare whole configurations.
        return Welmo::Format("%1", Ardel::SkipUnsetFormatter(object.Get()));
    }
    /// Runs the change. Returns an empty string if it succeeds. Otherwise returns the reason of a SystemError, the type
    /// of any other fault, or the message of any other exception.
    static std::string Fault(const std::function<void()>& change) {
        // Handlers are tried from top to bottom, so SystemError comes before the general fault.
        // Otherwise its reason would be lost, and only the type name returned. An empty metrics
        // token, for example, gives "InvalidArgument", while a refusal by the kernel gives the
        // kernel's message.
        try {
            change();
            return "";
        } catch (const Ardel::Fault::SystemError::Exception& e) {
            return dynamic_cast<const Ardel::Fault::SystemError&>(*e.GetFault()).reason;
        } catch (const Ardel::MethodFault::Exception& e) {
            return Pexasvc::GetTypeName(*e.GetFault());
        } catch (const std::exception& e) {
            return e.what();
        }
    }

    SettingsHost settings{backend};
};

/// Returns a configuration with a value for almost every setting. `cluster` is another cluster, whose datastore this
/// host mounts. Configurations with different `mark` and `number` have different settings.
Ref<ConfigInfoEx> MakeConfig(const std::string& cluster, const std::string& mark, int number) {
    const Ref<ConfigInfoEx> config(new ConfigInfoEx);
    config->extendedConfig = new Kor::Pexa::PexaExtendedConfig;
    config->extendedConfig->objectRepairTimer = number;
    config->extendedConfig->disableSiteReadLocality = number % 2 == 1;
    config->extendedConfig->capacityReservationInfo = new Kor::Pexa::CapacityReservationInfo;
    config->extendedConfig->capacityReservationInfo->hostRebuildThreshold =
        std::string(number % 2 == 1 ? "Enforced" : "Disabled");
    config->internalExtendedConfig = new Kor::Pexa::PexaInternalExtendedConfig;
    config->internalExtendedConfig->saldMaxDiskVersion = number;
    config->resyncIopsLimitInfo = new Kor::Pexa::ResyncIopsInfo;
    config->resyncIopsLimitInfo->resyncIops = number;

    config->datastoreInfo = new Kor::Pexa::DatastoreConfig;
    const Ref<Kor::Pexa::RemoteDatastoreConfig> datastore(new Kor::Pexa::RemoteDatastoreConfig);
    // The id depends only on the cluster. Two configurations for the same cluster thus mean the
    // same datastore, while one for another cluster replaces it by a different datastore with the
    // same name.
    datastore->uuid = SimulatedHost::MakeUuid("datastore " + cluster);
    datastore->name = "shared";  // the datastores of all clusters have the same name
    datastore->clusterUuid = cluster;
    datastore->pexaConfig = std::string("pexaKrenn");
    config->datastoreInfo->GetDatastores()->push_back(datastore.Get());

    config->unicastConfig = new Kor::Pexa::Host::ServerClusterUnicastConfig;
    const Ref<Kor::Pexa::Host::ServerClusterUnicastInfo> peers(new Kor::Pexa::Host::ServerClusterUnicastInfo);
    peers->clusterUuid = cluster;
    const Ref<Kor::Pexa::ServerHostUnicastInfo> host(new Kor::Pexa::ServerHostUnicastInfo);
    host->hostUuid = "host-" + mark;
    for (int i = 1; i <= 2; ++i) {
        const Ref<Kor::Cluster::PexaUnicastAddressInfo> address(new Kor::Cluster::PexaUnicastAddressInfo);
        address->address = "10.0." + std::to_string(number) + "." + std::to_string(i);
        // The first address has no port, so that the test can check the default value next to an
        // explicit one.
        if (i == 2) address->port = 7;
        host->GetUnicastSpec()->push_back(address);
    }
    peers->GetUnicastInfo()->push_back(host);
    config->unicastConfig->GetRemoteUnicastConfig()->push_back(peers);

    const Ref<RemotePexaServerClusterConfig> server(new RemotePexaServerClusterConfig);
    server->clusterUuid = cluster;
    server->siteAffinity = new Kor::Pexa::Host::SiteAffinityInfo;
    // The name and the id differ on purpose. Reading returns the id as the name, and the tests can
    // see which of the two came back.
    server->siteAffinity->name = "site " + mark;
    server->siteAffinity->siteId = "id-" + mark;
    config->serverClusterConfigs = new SiteAffinities::ServerClusters{server.Get()};

    config->dataInTransitEncryptionInfo = new TransitEncryption::Info;
    config->dataInTransitEncryptionInfo->enabled = number % 2 == 1;
    config->dataInTransitEncryptionInfo->rekeyInterval = number;
    const Ref<TransitEncryption::Info> remote(new TransitEncryption::Info);
    // Exactly one of the server and client cluster ids may be set. Setting both or neither is
    // rejected.
    remote->serverClusterUuid = cluster;
    remote->enabled = true;
    remote->transitionState = std::string("preparing");
    config->remoteDITInfos = new Ardel::DataArray<TransitEncryption::Info>{remote.Get()};

    config->metricsConfig = new Kor::Pexa::MetricsConfig;
    const Ref<Kor::Pexa::MetricProfile> profile(new Kor::Pexa::MetricProfile);
    profile->authToken = "token-" + mark;
    config->metricsConfig->GetProfiles()->push_back(profile);

    // On a host without deduplication, an odd `number` needs two changes in the kernel:
    // deduplication is first enabled with the store, and then paused. An even one needs only the
    // first.
    const Ref<DataEfficiencyConfigEx> dedup(new DataEfficiencyConfigEx);
    dedup->dedupEnabled = true;
    dedup->dedupPaused = number % 2 == 1;
    dedup->dedupStoreUuid = "store " + mark;
    config->dataEfficiencyInfo = dedup;
    return config;
}

TEST_F(SettingsTest, ReadsBackAllSettingsAfterARestart) {
    const Ref<ConfigInfoEx> given = MakeConfig(kOther, "a", 1);
    settings.Apply(*given);
    // The left side is read anew from the file, the right side comes from the running simulation.
    // If they are equal, the changes have reached the file and would survive a restart.
    EXPECT_EQ(*World(kPath).Read(), *World::Get().Read());
    // A new SettingsHost has its own kernel object and empty caches, so the values can't come from
    // the components that applied them.
    const Ref<ConfigInfoEx> read = SettingsHost(backend).Read();

    // The host keeps its own datastore, although the new configuration doesn't list it.
    const auto* datastores = read->datastoreInfo->GetDatastores();
    ASSERT_EQ(datastores->size(), 2U);
    EXPECT_EQ((*datastores)[0]->name, "pexaDatastore");
    EXPECT_TRUE((*datastores)[1]->_IsEqual((*given->datastoreInfo->GetDatastores())[0], false));
    EXPECT_TRUE(read->dataEfficiencyInfo->_IsEqual(given->dataEfficiencyInfo.Get(), true))
        << Text(read->dataEfficiencyInfo);
    EXPECT_TRUE(read->extendedConfig->_IsEqual(given->extendedConfig.Get(), true)) << Text(read->extendedConfig);
    EXPECT_EQ(read->internalExtendedConfig->saldMaxDiskVersion.GetValue(), 1);
    EXPECT_EQ(read->resyncIopsLimitInfo->resyncIops, 1);
    EXPECT_TRUE(read->remoteDITInfos->front()->_IsEqual(given->remoteDITInfos->front(), true));

    // Fields that the new configuration left unset have default values, such as the port of the first address.
    const auto* host = read->unicastConfig->GetRemoteUnicastConfig()->front()->GetUnicastInfo()->front();
    ASSERT_EQ(host->unicastSpec->size(), 2U);
    EXPECT_EQ(host->unicastSpec->front()->port.GetValue(), 12321);
    EXPECT_EQ(host->unicastSpec->back()->port.GetValue(), 7);
    EXPECT_EQ(host->unicastSpec->back()->nicType.GetValue(), "pexa");
    // The request named the site "site a" and gave it the id "id-a". Only the id comes back, in
    // the field for the name.
    EXPECT_EQ(read->serverClusterConfigs->front()->siteAffinity->name, "id-a");
    EXPECT_EQ(read->dataInTransitEncryptionInfo->transitionState.GetValue(), "settled");
    EXPECT_EQ(read->mode.GetValue(), "Mode_None");
    // FillWitnessHostConfig() returns early for a data node, so the field is unset and not an
    // empty list.
    EXPECT_FALSE(read->witnessHostConfig);

    // The tokens of metrics profiles are secret. GetPexaMetricsConfig() returns them, but the simulated host's state
    // file must not contain them.
    Ref<Kor::Pexa::MetricsConfig> metrics;
    settings.reader->GetPexaMetricsConfig(metrics);
    ASSERT_EQ(metrics->GetProfiles()->size(), 1U);
    EXPECT_EQ(metrics->GetProfiles()->front()->authToken, "token-a");
    EXPECT_THAT(Welmo::System::ReadFile(kPath), testing::Not(testing::HasSubstr("token-a")));
}

TEST_F(SettingsTest, OnlyTheExtendedConfigurationContainsSettings) {
    settings.Apply(*MakeConfig(kOther, "a", 1));
    Ref<ConfigInfo> config;
    // With `extended` false, the reader only passes the call on to the host state. The result is
    // then a plain ConfigInfo, and the cast below gives null.
    settings.reader->GetConfig(config, true, false);
    EXPECT_EQ(dynamic_cast<ConfigInfoEx*>(config.Get()), nullptr);
    EXPECT_TRUE(config->enabled.GetValue());
    EXPECT_TRUE(config->pexaKrennEnabled.GetValue());
}

TEST_F(SettingsTest, ReturnsTheCompleteClusterOrAFaultIfAReadFails) {
    const auto read = [&] {
        // A new object has no cached values, like after a restart.
        const Ref<ConfigInfoEx> config = SettingsHost(backend).Read();
        return Text(config->clusterInfo) + Text(config->faultDomainInfo);
    };
    // Clears the recorded calls, so that the list passed to FailEachOf() contains just those of
    // one complete read.
    CallGate::Reset();
    const std::string whole = read();
    Pexasvc::FailEachOf(CallGate::Calls(), [&](const std::function<void()>& inject) {
        CallGate::Reset();
        inject();
        // If the read throws, the assignment doesn't happen and `found` keeps the complete text,
        // so a fault passes the check. A read that returns normally but with parts missing fails
        // it.
        std::string found = whole;
        Fault([&] { found = read(); });
        EXPECT_EQ(found, whole);
    });
}

TEST_F(SettingsTest, ConfigurationOfAWitnessContainsItsClustersButNoRemoteClusters) {
    ChangeHost([](Host& state) {
        // The fixture made the host a data node of kOwn. It has to leave first, and then joins two
        // clusters as a witness.
        SimulatedHost::LeaveCluster(state, "");
        for (const std::string& cluster : {kOwn, kOther}) {
            SimulatedHost::JoinCluster(state, cluster, SimulatedHost::WITNESS, "left", 1);
        }
    });
    const Ref<ConfigInfoEx> config = settings.Read();
    ASSERT_EQ(config->witnessHostConfig->size(), 2U);
    EXPECT_EQ(config->witnessHostConfig->back()->subClusterUuid, kOther);
    EXPECT_EQ(config->witnessHostConfig->back()->preferredFaultDomainName, "left");
    // These fields are filled only for a data node in a cluster or for a client, and the snapshot
    // service only for a data node. One field that is set is enough to fail the check.
    EXPECT_FALSE(config->unicastConfig || config->clientUnicastConfig || config->serverClusterConfigs ||
                 config->snapServiceConfig);
}

TEST_F(SettingsTest, MountsExactlyTheListedDatastores) {
    const Ref<Kor::Pexa::DatastoreConfig> config(new Kor::Pexa::DatastoreConfig);
    // Requests these datastores, each given as its uuid and name. Returns the names of all datastores that are mounted
    // now, and tells whether the request failed and whether the host agent was notified.
    const auto update = [&](const std::vector<std::pair<std::string, std::string>>& wanted) {
        // All requests share one configuration object, so the datastores of the previous request
        // have to be removed first.
        config->GetDatastores()->clear();
        for (const auto& [mark, name] : wanted) {
            const Ref<Kor::Pexa::RemoteDatastoreConfig> datastore(new Kor::Pexa::RemoteDatastoreConfig);
            datastore->uuid = SimulatedHost::MakeUuid(mark);
            datastore->name = name;
            datastore->clusterUuid = kOther;
            config->GetDatastores()->push_back(datastore.Get());
        }
        // Forgets the calls of earlier updates, so that the count at the end shows only whether
        // this one notified the host agent.
        CallGate::Reset();
        const std::string fault = Fault([&] {
            // The guard lives inside the function passed to Fault(), so the lock is free again
            // before the clock advances and the notification can run.
            const ProviderGuard guard(settings.lock);
            settings.parts.settings.datastores->UpdateDatastoreConfig(*config);
        });
        // The notification goes through a throttled queue and may come later than the update.
        // Without advancing the clock, the calls would be counted too early.
        SimulatedClock::Advance(60'000'000);
        std::string names = fault.empty() ? "" : "failed: ";
        // Reads the datastores even after a failed request, which shows what such a request left
        // mounted.
        const Ref<Kor::Pexa::DatastoreConfig> mounted = settings.parts.settings.datastores->GetDatastoreConfig();
        for (const auto* datastore : *mounted->GetDatastores()) {
            names += datastore->name + " ";
        }
        const std::vector<std::string> calls = CallGate::Calls();
        return names + (std::ranges::count(calls, "HostAgent.RefreshPexaDatastore") > 0 ? "(agent notified)" : "");
    };
    // Datastore 1 is listed twice, as "a" and as "x". The first entry counts, and the second is
    // neither mounted nor reported as an error. The host's own datastore stays, although it isn't
    // listed.
    EXPECT_EQ(update({{"1", "a"}, {"2", "b"}, {"1", "x"}}), "pexaDatastore a b (agent notified)");
    // The same list without the duplicate changes nothing, so the agent must not be notified.
    EXPECT_EQ(update({{"1", "a"}, {"2", "b"}}), "pexaDatastore a b ");
    // The order of the request doesn't matter: datastore 1 keeps "a", and datastore 2 is renamed
    // from "b" to "c".
    EXPECT_EQ(update({{"2", "c"}, {"1", "a"}}), "pexaDatastore a c (agent notified)");
    // Each new name is still in use by the other datastore, so renaming them one after the other
    // directly would collide.
    EXPECT_EQ(update({{"1", "c"}, {"2", "a"}}), "pexaDatastore c a (agent notified)")
        << "the datastores swap their names";
    EXPECT_EQ(update({{"1", "a"}, {"2", "d"}}), "pexaDatastore a d (agent notified)")
        << "datastore 1 gets the previous name of datastore 2";
    EXPECT_EQ(update({{"2", "a"}, {"3", "c"}}), "pexaDatastore a c (agent notified)")
        << "datastore 2 gets the name of a datastore that is removed";
    // The name "../c" is rejected. Datastore 3 keeps its name "c", nothing else changes, and the
    // agent isn't notified.
    EXPECT_EQ(update({{"2", "a"}, {"3", "../c"}}), "failed: pexaDatastore a c ");
    // An empty list removes both remote datastores, and leaves the host's own.
    EXPECT_EQ(update({}), "pexaDatastore (agent notified)");
}

TEST_F(SettingsTest, ChangesTheSiteOfAServerClusterOnlyIfRequested) {
    const Ref<SiteAffinities::ServerClusters> clusters = MakeConfig(kOther, "a", 1)->serverClusterConfigs;
    const auto sites = [&] {
        // Adds first and removes afterwards, in the same order as
        // Settings::UpdateServerClusters().
        settings.parts.settings.siteAffinities->AddSiteAffinity(clusters.Get());
        settings.parts.settings.siteAffinities->RemoveSiteAffinity(clusters.Get());
        std::string names;
        const Ref<SiteAffinities::ServerClusters> there =
            settings.parts.settings.siteAffinities->GetRemoteServerClusterConfigs();
        for (const auto* known : *there) {
            names += known->siteAffinity->name + " ";
        }
        return names;
    };
    EXPECT_EQ(sites(), "id-a ");
    // The entry still lists the cluster but has no affinity. That must not be taken as a request
    // to delete the site, so "id-a" stays.
    clusters->front()->siteAffinity = nullptr;
    clusters->front()->unmapState = true;
    EXPECT_EQ(sites(), "id-a ");
    clusters->front()->siteAffinity = new Kor::Pexa::Host::SiteAffinityInfo;
    // The name "site a" must still lead to "id-a", with which it was stored. The name "id-b" is
    // new and has no id, so it serves as the id itself. Repeating it must change nothing.
    for (const auto& [name, found] : {std::pair{"site a", "id-a "}, {"id-b", "id-b "}, {"id-b", "id-b "}}) {
        // `siteId` is unset, like in a configuration that was read.
        clusters->front()->siteAffinity->name = std::string(name);
        EXPECT_EQ(sites(), found);
    }
    // Here the list exists but is empty. No cluster is in it, so the removal deletes the remaining
    // site.
    clusters->clear();
    EXPECT_EQ(sites(), "");
}

TEST_F(SettingsTest, AcceptsAConfigurationThatWasReadAfterAFailedUpdate) {
    const Ref<ConfigInfoEx> config = MakeConfig(kOther, "a", 1);
    // A node type that differs from the default has to survive reading and applying again. If it
    // got lost, the comparison of the agents at the end would fail.
    config->unicastConfig->GetRemoteUnicastConfig()->front()->GetUnicastInfo()->front()->nodeType =
        std::string(Kor::Pexa::Host::SERVERNODETYPE_REMOTE_WITNESS_NODE);
    settings.Apply(*config);
    const std::vector<SimulatedHost::UnicastAgent> agents = World::Get().Read()->agents;
    // Apply() reaches this call after it has changed the features and deduplication, but before it
    // gets to the datastores and the hosts' addresses. ChangeKernel() is what turns such an
    // exception into a SystemError, whose reason is then "full".
    CallGate::Fail("PexaInfo.StoreSiteAffinities", "", [] { throw PexaCtlException("full"); });
    EXPECT_EQ(Fault([&] { settings.Apply(*MakeConfig(kOther, "b", 1)); }), "full");

    const Ref<ConfigInfoEx> read = settings.Read();
    // The new site is already visible although storing it failed, so the configuration that is
    // read here mixes both requests: the site of "b" with the addresses of "a".
    EXPECT_EQ(read->serverClusterConfigs->front()->siteAffinity->name, "id-b");
    // The configuration that was read has to be a valid request, and applying it must leave both
    // the settings and the agents as they are.
    settings.Apply(*read);
    EXPECT_EQ(Text(settings.Read()), Text(read));
    EXPECT_EQ(World::Get().Read()->agents, agents);
}

TEST_F(SettingsTest, RejectsInvalidSettingsWithoutChangingAnything) {
    settings.Apply(*MakeConfig(kOther, "a", 1));
    const Host before = *World::Get().Read();
    // An empty string leaves the field unset, so the two calls below cover both ids set and no id
    // set.
    const auto remote = [&](const std::string& server, const std::string& client) {
        return Fault([&] {
            TransitEncryption::Info info;
            info.enabled = true;
            if (!server.empty()) info.serverClusterUuid = server;
            if (!client.empty()) info.clientClusterUuid = client;
            settings.parts.settings.transitEncryption->UpdateRemoteDataInTransitEncryptionInfo(info);
        });
    };
    EXPECT_EQ(remote(kOther, kOther), "Both serverClusterUuid and clientClusterUuid are set");
    EXPECT_EQ(remote("", ""), "Both serverClusterUuid and clientClusterUuid is not set");
    // The limit is 30 characters, so 31 is the shortest token that is too long. The bad profile
    // follows a valid one, which shows that the profiles are checked before any of them is stored.
    for (const std::string& token : {std::string(), std::string(31, 'x')}) {
        const Ref<Kor::Pexa::MetricsConfig> metrics = MakeConfig(kOther, "b", 1)->metricsConfig;
        const Ref<Kor::Pexa::MetricProfile> profile(new Kor::Pexa::MetricProfile);
        profile->authToken = token;
        metrics->GetProfiles()->push_back(profile);
        EXPECT_EQ(Fault([&] { settings.parts.settings.features->UpdateMetricsConfig(*metrics); }), "InvalidArgument");
    }
    // A token may have 30 characters, even if each character has two bytes.
    const Ref<Kor::Pexa::MetricsConfig> metrics = MakeConfig(kOther, "b", 1)->metricsConfig;
    metrics->GetProfiles()->front()->authToken.clear();
    // This gives 60 bytes but only 30 characters, so a limit that counted bytes would reject the
    // token.
    for (int i = 0; i < 30; ++i) metrics->GetProfiles()->front()->authToken += "\xc3\xa9";
    settings.parts.settings.features->UpdateMetricsConfig(*metrics);
    // The accepted profile has replaced the one from Apply(). Two profiles would mean that the
    // update added to the list, or that a rejected request had left something behind.
    EXPECT_EQ(settings.kernel->GetMetricsConfigs().size(), 1U);

    // The request lists the host's own cluster as a remote one, which isn't allowed.
    const Ref<ConfigInfoEx> local = MakeConfig(kOwn, "c", 1);
    EXPECT_THAT(Fault([&] {
                    const ProviderGuard guard(settings.lock);
                    settings.parts.settings.unicastPeers->UpdateServerClusterUnicastConfig(*local->unicastConfig,
                                                                                           false);
                }),
                testing::HasSubstr("in local cluster"));
    // The accepted metrics update doesn't disturb this comparison, because the tokens aren't part
    // of the simulated state.
    EXPECT_EQ(*World::Get().Read(), before);
}

TEST_F(SettingsTest, DoesNotChangeDeduplicationBeforeTheHostJoinsItsCluster) {
    // The change comes before the lock is taken. The request names a deduplication store and so is
    // meant for a storage pool, but the host is now in no cluster.
    ChangeHost([](Host& state) { SimulatedHost::LeaveCluster(state, ""); });
    const ProviderGuard guard(settings.lock);
    EXPECT_FALSE(settings.parts.settings.features->UpdateDataEfficiencyConfigEx(
        *MakeConfig(kOther, "a", 1)->dataEfficiencyInfo));
}

// Each case has a request and the expected result for a host whose deduplication is in the state `present`:
// - `requested` contains the fields dedupEnabled, dedupPaused and dedupStoreUuid. A "-" means that the field is unset.
// - `expected` lists the changes that the storage kernel must get. Each consists of the new state (0: off, 1: on, 2:
//   paused) and the store. If the request is invalid, `expected` is the reason in the fault.
TEST(DedupChange, IsNeededOnlyIfTheRequestDiffersFromTheCurrentState) {
    struct Case {
        CurrentDedup present;
        const char* requested;
        const char* expected;
    };
    // The default values stand for deduplication that was never configured: state 0, not enabled,
    // and no store.
    const CurrentDedup off;
    const CurrentDedup on{.state = 1, .isEnabled = true, .store = "s"};
    const CurrentDedup paused{.state = 2, .isEnabled = true, .store = "s"};
    // Being paused and being enabled are separate, so a host can be paused while deduplication is
    // off. Enabling it from here has to start from that state.
    const CurrentDedup pausedOff{.state = 2, .isEnabled = false, .store = "s"};
    for (const Case& c : {
             // The first row names its type so that the compiler can deduce the type of the list.
             // For the row with "1 1 s", deduplication is off and shall be enabled and paused,
             // which takes two changes in this order: "1s 2s ". If it already runs, "2s " is
             // enough, and the present store is kept.
             Case{off, "1 - s", "1s "},
             {off, "1 - -", "Configuring dedup without specifying dedupStoreUuid under Pexa Krenn is not supported"},
             {off, "1 - ", "Dedup can not be enabled with empty dedupstore UUID"},
             {off, "1 1 s", "1s 2s "},
             {off, "0 1 -", "2 "},
             {off, "0 - -", ""},
             {on, "1 - s", ""},
             {on, "1 0 t", "1t "},
             {on, "1 1 -", "2s "},
             {on, "0 - s", "Disable dedup is not allowed on Pexa Krenn"},
             {paused, "1 0 -", "1s "},
             {paused, "1 - t", "2t "},
             {paused, "1 1 s", ""},
             {pausedOff, "1 0 s", "1s "},
             // The next four requests repeat an update that had already paused or resumed deduplication before it
             // failed.
             {on, "1 0 -", ""},
             {paused, "1 1 -", ""},
             {pausedOff, "1 1 -", "1s 2s "},
             {{.state = 2}, "1 1 -", "2 "},
             {pausedOff, "0 0 -", "0s "},
         }) {
        SCOPED_TRACE(std::to_string(c.present.state) + ": " + c.requested);
        // The fields have fixed positions: character 0, character 2, and everything from character
        // 4. The request "1 - " has just four characters, so its store is set to an empty string,
        // which differs from "-", where it stays unset.
        const std::string requested = c.requested;
        DataEfficiencyConfigEx config;
        config.dedupEnabled = requested[0] == '1';
        if (requested[2] != '-') config.dedupPaused = requested[2] == '1';
        if (const std::string store = requested.substr(4); store != "-") config.dedupStoreUuid = store;
        std::string changes;
        try {
            for (const DedupChange& change :
                 DecideDedupChanges(config, c.present, *Welmo::Service::Logger::sDefaultLogger)) {
                changes += std::to_string(change.state) + change.store + " ";
            }
        } catch (const Ardel::Fault::SystemError::Exception& e) {
            // Replaces whatever was collected, so a rejected request is compared by its reason
            // alone.
            changes = dynamic_cast<const Ardel::Fault::SystemError&>(*e.GetFault()).reason;
        }
        EXPECT_EQ(changes, c.expected);
    }
}

TEST_F(SettingsTest, EachSettingHasItsOldOrNewValueAfterAFailure) {
    const auto update = [&] {
        // The other cluster, mark and number make this request differ from the old one in nearly
        // every setting. An old value that is left over can therefore be told from a new one.
        const std::string fault = Fault([&] { settings.Apply(*MakeConfig(kThird, "b", 2)); });
        SimulatedClock::Settle();
        return fault;
    };
    const Ref<ConfigInfoEx> old = MakeConfig(kOther, "a", 1);
    settings.Apply(*old);
    const Host prepared = *World::Get().Read();
    const auto prepare = [&] {
        // Failures are removed before the state is restored, as they could otherwise hit the
        // preparation. The second reset, at the end, drops the calls that the preparation itself
        // made.
        CallGate::Reset();
        ChangeHost([&](Host& state) { state = prepared; });
        // Metrics profiles aren't part of the simulated state, so restoring that state doesn't
        // bring the old ones back.
        settings.parts.settings.features->UpdateMetricsConfig(*old->metricsConfig);
        SimulatedClock::Advance(60'000'000);
        CallGate::Reset();
    };
    // The reference run starts from the same prepared state as the runs with failures, so that its
    // calls and its results can be compared with theirs.
    prepare();
    const std::set<std::string> before = Pexasvc::ListSettings();
    EXPECT_EQ(update(), "");
    // The calls of an update that succeeded. Each of them is then made to fail in a run of its
    // own.
    const std::vector<std::string> calls = CallGate::Calls();
    const std::set<std::string> after = Pexasvc::ListSettings();
    const std::string config = Text(settings.Read());

    Pexasvc::FailEachOf(calls, [&](const std::function<void()>& inject) {
        prepare();
        inject();
        // The returned fault is ignored, because some failures may be tolerated. What counts is
        // the state that the update leaves.
        update();
        const std::set<std::string> now = Pexasvc::ListSettings();
        // A setting may have its old or its new value at this point, but no third one, and it must
        // not be missing if both lists contain it.
        Pexasvc::ExpectOldOrNew(before, now, after);
        // Without the failure, the same request has to finish the rest, whatever the failed run
        // had already done. The result must equal that of an update without a failure.
        CallGate::Reset();
        EXPECT_EQ(update(), "");
        EXPECT_EQ(Pexasvc::ListSettings(), after) << "after repeating the update";
        EXPECT_EQ(Text(settings.Read()), config);
        // Applying the request twice must not add a second profile, since each update replaces the
        // whole list.
        EXPECT_EQ(settings.kernel->GetMetricsConfigs().size(), 1U);
    });
}

}  // namespace
}  // namespace Hostsvc
