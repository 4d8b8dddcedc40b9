// Manages the storage product's datastores that this host mounts.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace HostCtl::Pexa {

class PexaDatastore {
public:
    /// `personality` is the architecture of the cluster that serves the datastore: 1 for disk groups, 2 for a storage
    /// pool (Krenn). It is 0 if the host's own cluster serves the datastore.
    PexaDatastore(std::string uuid, std::string name, std::string clusterUuid, bool isDefault, uint32_t personality)
        : _uuid(std::move(uuid)),
          _name(std::move(name)),
          _clusterUuid(std::move(clusterUuid)),
          _isDefault(isDefault),
          _personality(personality) {}

    const std::string& GetUuid() const { return _uuid; }
    const std::string& GetName() const { return _name; }
    const std::string& GetClusterUuid() const { return _clusterUuid; }
    bool IsDefault() const { return _isDefault; }
    uint32_t GetClusterPersonality() const { return _personality; }
    /// Returns true if the datastore is served by a cluster other than the host's own.
    bool IsRemote(const std::string& ownClusterUuid) const {
        return !_clusterUuid.empty() && _clusterUuid != ownClusterUuid;
    }

private:
    std::string _uuid;
    std::string _name;
    std::string _clusterUuid;
    bool _isDefault;
    uint32_t _personality;
};

}  // namespace HostCtl::Pexa

namespace KelmCtl::Pexa {

/// Returns the container ids of the datastores that this host mounts. A container id is "pexa:" followed by two groups
/// of 16 hexadecimal digits. Throws PexaCtlException on failure.
namespace PexaUtil {
std::vector<std::string> GetPexaContainerIds();
}

/// Lists, mounts and removes datastores. All methods throw PexaCtlException on failure.
class PexaInfoDatastore {
public:
    /// Returns all mounted datastores, beginning with the default datastore of each cluster. Default datastores can't
    /// be removed.
    std::vector<HostCtl::Pexa::PexaDatastore> GetPexaDatastores() const;
    /// Mounts the datastore. This makes the host a client of the cluster that serves it. An empty cluster uuid in
    /// `datastore` means the host's own cluster.
    void AddPexaDatastore(const HostCtl::Pexa::PexaDatastore& datastore) const;
    void RenamePexaDatastore(const std::string& uuid, const std::string& name) const;
    void RemovePexaDatastore(const std::string& uuid) const;
    /// Removes all datastores except the default ones. The flag has no effect.
    void ClearDatastoreConfig(bool flag) const;

    uint64_t CalcLocalDatastoreCapability() const;
    void SetDatastoreCapabilityForCluster(const std::string& clusterUuid, uint64_t capability) const;
    /// Makes the kernel update the host's datastore capability. The simulated kernel has nothing to update.
    void RefreshLocalDatastoreCapability(bool isMaster) const;
};

}  // namespace KelmCtl::Pexa
