#include "platform/simulated_host/datastores.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <set>

#include "platform/directory/container_id.h"
#include "platform/runtime/files.h"
#include "platform/runtime/log.h"
#include "platform/simulated_host/clusters.h"

namespace SimulatedHost {

using HostCtl::Lib::Pexa::PexaCtlException;

namespace {

bool HasDefaultDatastore(const Host& state, const Cluster& cluster) {
    return FindSelf(state, cluster) != nullptr ? GetNodeType(state, cluster) == DATA_NODE : cluster.client;
}

std::string MakeContainerId(const std::string& uuid) {
    std::string id = uuid;
    std::erase(id, '-');
    return id.substr(0, 16) + "-" + id.substr(16);
}

Datastore RequireDatastore(const Host& state, const std::string& uuid) {
    const std::vector<Datastore> datastores = ListDatastores(state);
    const auto found = std::ranges::find(datastores, uuid, &Datastore::uuid);
    if (found == datastores.end()) throw PexaCtlException("There is no datastore with the uuid " + uuid);
    return *found;
}

/// Throws PexaCtlException if a datastore's name is invalid or used twice. The names must be valid file names, because
/// they become names of symbolic links.
void CheckNames(const Host& state) {
    constexpr size_t kMaxNameLength = 255;
    std::set<std::string> names;
    for (const Datastore& datastore : ListDatastores(state)) {
        const std::string& name = datastore.name;
        if (name.empty() || name.size() > kMaxNameLength || name.find_first_of(std::string("/\0", 2)) != name.npos ||
            name == "." || name == ".." || name.starts_with(kContainerPrefix)) {
            throw PexaCtlException("Invalid datastore name: \"" + name + "\"");
        }
        if (!names.insert(name).second) throw PexaCtlException("Another datastore already has the name " + name);
    }
}

}  // namespace

std::vector<Datastore> ListDatastores(const Host& state) {
    std::vector<Datastore> datastores;
    std::vector<MountedDatastore> others = state.settings.datastores;
    for (const Cluster* cluster : ListClusters(state)) {
        if (!HasDefaultDatastore(state, *cluster)) continue;
        const std::string number = datastores.empty() ? "" : std::to_string(datastores.size());
        Datastore datastore{.uuid = cluster->uuid,
                            .name = "pexaDatastore" + number,
                            .cluster = cluster->uuid,
                            .containerId = MakeContainerId(cluster->uuid),
                            .isDefault = true};
        if (const auto named = std::ranges::find(others, cluster->uuid, &MountedDatastore::uuid);
            named != others.end()) {
            datastore.name = named->name;
            others.erase(named);
        }
        datastores.push_back(datastore);
    }
    for (const MountedDatastore& other : others) {
        datastores.push_back({.uuid = other.uuid,
                              .name = other.name,
                              .cluster = other.cluster,
                              .containerId = MakeContainerId(other.uuid),
                              .personality = other.personality});
    }
    return datastores;
}

void AddDatastore(Host& state, const MountedDatastore& datastore) {
    PEXAUUID uuid{};
    if (!PexaUuidFromText(datastore.uuid, uuid)) throw PexaCtlException("Invalid datastore uuid: " + datastore.uuid);
    const auto isSame = [&](const Datastore& known) { return known.uuid == datastore.uuid; };
    if (std::ranges::any_of(ListDatastores(state), isSame)) {
        throw PexaCtlException("There is already a datastore with the uuid " + datastore.uuid);
    }
    MountedDatastore& added = state.settings.datastores.emplace_back(datastore);
    added.cluster = datastore.cluster.empty() ? RequireOwnCluster(state, "").uuid
                                              : GetOrCreateCluster(state, datastore.cluster).uuid;
    CheckNames(state);
}

void RenameDatastore(Host& state, const std::string& uuid, const std::string& name) {
    const Datastore datastore = RequireDatastore(state, uuid);
    std::vector<MountedDatastore>& mounted = state.settings.datastores;
    const auto known = std::ranges::find(mounted, uuid, &MountedDatastore::uuid);
    if (known != mounted.end()) {
        known->name = name;
    } else {
        mounted.push_back({.uuid = uuid, .name = name, .cluster = datastore.cluster});
    }
    CheckNames(state);
}

void RemoveDatastore(Host& state, const std::string& uuid) {
    if (RequireDatastore(state, uuid).isDefault)
        throw PexaCtlException("The default datastore " + uuid + " can't be removed");
    std::erase_if(state.settings.datastores, [&](const MountedDatastore& datastore) { return datastore.uuid == uuid; });
    RemoveUnusedClusters(state);
}

void ClearDatastores(Host& state) {
    for (const Datastore& datastore : ListDatastores(state)) {
        if (!datastore.isDefault) RemoveDatastore(state, datastore.uuid);
    }
}

void UpdateMountLinks(const std::vector<Datastore>& datastores) {
    namespace fs = std::filesystem;
    const fs::path volumes = Welmo::System::RealPath("/bvfs/volumes");
    std::map<std::string, std::string> missing;
    for (const Datastore& datastore : datastores) missing[datastore.name] = kContainerPrefix + datastore.containerId;
    try {
        if (!missing.empty()) fs::create_directories(volumes);
        std::vector<fs::path> outdated;
        for (const fs::directory_entry& entry :
             fs::is_directory(volumes) ? fs::directory_iterator(volumes) : fs::directory_iterator()) {
            if (!entry.is_symlink()) continue;
            const auto wanted = missing.find(entry.path().filename());
            if (wanted != missing.end() && wanted->second == fs::read_symlink(entry)) {
                missing.erase(wanted);
            } else {
                outdated.push_back(entry.path());
            }
        }
        for (const fs::path& link : outdated) fs::remove(link);
        for (const auto& [name, target] : missing) fs::create_symlink(target, volumes / name);
    } catch (const fs::filesystem_error& e) {
        Welmo::Service::Logger::sDefaultLogger->Log(
            Welmo::LEVEL_WARNING, "Failed to update the links to the datastores in /bvfs/volumes: %1", e);
    }
}

}  // namespace SimulatedHost
