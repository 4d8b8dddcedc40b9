#include "provider/config/datastores.h"

#include <algorithm>

#include "provider/config/kernel_change.h"
#include "provider/config/update_decision.h"
#include "provider/directory/first_cluster.h"
#include "types/kor/pexa/remote_clusters.h"

namespace Hostsvc {

using HostCtl::Pexa::PexaDatastore;
using Kor::Pexa::DatastoreSpec;
using Kor::Pexa::RemoteDatastoreConfig;
using Welmo::Ref;

namespace {

auto Find(const std::vector<PexaDatastore>& datastores, const PexaDatastore& datastore) {
    return std::ranges::find(datastores, datastore.GetUuid(), &PexaDatastore::GetUuid);
}

PexaDatastore ToKernel(const DatastoreSpec& spec) {
    const auto* remote = dynamic_cast<const RemoteDatastoreConfig*>(&spec);
    if (remote == nullptr) return {spec.uuid, spec.name, "", false, PERSONALITY_NONE};
    const bool isKrenn = remote->pexaConfig.GetValueOr("") == Kor::Pexa::PEXACONFIGTYPE_PEXAKRENN;
    const uint32_t personality = isKrenn ? PERSONALITY_KRENN : PERSONALITY_DISK_GROUPS;
    return {spec.uuid, spec.name, remote->clusterUuid, false, personality};
}

Ref<DatastoreSpec> FromKernel(const PexaDatastore& datastore, const std::string& ownCluster) {
    Ref<DatastoreSpec> spec;
    if (datastore.IsRemote(ownCluster)) {
        const Ref<RemoteDatastoreConfig> remote(new RemoteDatastoreConfig);
        remote->clusterUuid = datastore.GetClusterUuid();
        remote->pexaConfig = std::string(datastore.GetClusterPersonality() == PERSONALITY_DISK_GROUPS
                                             ? Kor::Pexa::PEXACONFIGTYPE_PEXA
                                             : Kor::Pexa::PEXACONFIGTYPE_PEXAKRENN);
        spec = remote;
    } else {
        spec = new DatastoreSpec;
    }
    spec->uuid = datastore.GetUuid();
    spec->name = datastore.GetName();
    return spec;
}

}  // namespace

void DatastoreSettings::UpdateDatastoreConfig(Kor::Pexa::DatastoreConfig& config) {
    _logger->Log(Welmo::LEVEL_INFO, "Update datastore config");
    std::vector<PexaDatastore> wanted;
    for (const DatastoreSpec* spec : *config.GetDatastores()) {
        const PexaDatastore datastore = ToKernel(*spec);
        if (Find(wanted, datastore) == wanted.end()) wanted.push_back(datastore);
    }
    bool isChanged = false;
    ChangeKernel(*_logger, "Error updating PEXA datastore: %1", [&] { isChanged = MountOnly(wanted); });
    if (!isChanged) return;
    _logger->Log(Welmo::LEVEL_INFO, "Posting update for datastore configuration");
    _refresh->Queue();
    _state->InvalidateStorageInfoCacheLocked();
}

bool DatastoreSettings::MountOnly(const std::vector<PexaDatastore>& wanted) const {
    const KelmCtl::Pexa::PexaInfoDatastore& kernel = _kernel->GetInfoDatastore();
    const std::vector<PexaDatastore> present = kernel.GetPexaDatastores();
    bool isChanged = false;
    // Remove unwanted datastores first, because another datastore may get the name of a removed one.
    for (const PexaDatastore& known : present) {
        if (known.IsDefault() || Find(wanted, known) != wanted.end()) continue;
        _logger->Log(Welmo::LEVEL_INFO, "Removing existing datastore %1 (%2)", known.GetUuid(), known.GetName());
        kernel.RemovePexaDatastore(known.GetUuid());
        isChanged = true;
    }
    const auto rename = [&](const PexaDatastore& known, const std::string& name) {
        _logger->Log(Welmo::LEVEL_INFO, "Change existing datastore %1 (%2->%3)", known.GetUuid(), known.GetName(),
                     name);
        kernel.RenamePexaDatastore(known.GetUuid(), name);
        isChanged = true;
    };
    for (auto known = present.begin(); known != present.end(); ++known) {
        const auto next = Find(wanted, *known);
        if (next == wanted.end()) continue;
        if (next->GetName() == known->GetName()) {
            _logger->Log(Welmo::LEVEL_INFO, "No change to existing datastore %1 (%2)", known->GetUuid(),
                         known->GetName());
            continue;
        }
        // If another datastore still has the new name and will be renamed later, rename it to its uuid for now.
        const auto holder = std::find_if(
            known, present.end(), [&](const PexaDatastore& other) { return other.GetName() == next->GetName(); });
        if (holder != present.end()) {
            const auto change = Find(wanted, *holder);
            if (change != wanted.end() && change->GetName() != holder->GetName()) rename(*holder, holder->GetUuid());
        }
        rename(*known, next->GetName());
    }
    for (const PexaDatastore& added : wanted) {
        if (Find(present, added) != present.end()) continue;
        _logger->Log(Welmo::LEVEL_INFO, "Adding datastore %1 (%2)", added.GetUuid(), added.GetName());
        kernel.AddPexaDatastore(added);
        _logger->Log(Welmo::LEVEL_INFO, "Done adding datastore %1 (%2)", added.GetUuid(), added.GetName());
        isChanged = true;
    }
    return isChanged;
}

std::vector<PexaDatastore> DatastoreSettings::UnmountAndLeave(const std::function<void()>& leave) {
    const KelmCtl::Pexa::PexaInfoDatastore& kernel = _kernel->GetInfoDatastore();
    std::vector<PexaDatastore> mounted = kernel.GetPexaDatastores();
    try {
        kernel.ClearDatastoreConfig(true);
        leave();
        return mounted;
    } catch (...) {
        MountAgain(mounted);
        throw;
    }
}

void DatastoreSettings::MountAgain(const std::vector<PexaDatastore>& datastores) const {
    const KelmCtl::Pexa::PexaInfoDatastore& kernel = _kernel->GetInfoDatastore();
    std::vector<PexaDatastore> present;
    try {
        const KelmCtl::Pexa::PexaInfoCluster& cluster = _kernel->GetInfoCluster();
        if (!cluster.GetClusterInfo(true)->enabled && !cluster.IsComputeMode()) return;
        present = kernel.GetPexaDatastores();
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to read which datastores are still mounted: %1", e);
    }
    for (const PexaDatastore& datastore : datastores) {
        if (datastore.IsDefault() || Find(present, datastore) != present.end()) continue;
        try {
            kernel.AddPexaDatastore(datastore);
            _logger->Log(Welmo::LEVEL_INFO, "Mounted datastore %1 (%2) again", datastore.GetUuid(),
                         datastore.GetName());
        } catch (const std::exception& e) {
            _logger->Log(Welmo::LEVEL_ERROR, "Failed to mount datastore %1 (%2) again: %3", datastore.GetUuid(),
                         datastore.GetName(), e);
        }
    }
}

Ref<Kor::Pexa::DatastoreConfig> DatastoreSettings::GetDatastoreConfig() const {
    const Ref<Kor::Pexa::DatastoreConfig> config(new Kor::Pexa::DatastoreConfig);
    const std::string ownCluster = GetOwnClusterUuid(_kernel->GetInfoCluster());
    for (const PexaDatastore& datastore : _kernel->GetInfoDatastore().GetPexaDatastores()) {
        config->GetDatastores()->push_back(FromKernel(datastore, ownCluster));
    }
    return config;
}

}  // namespace Hostsvc
