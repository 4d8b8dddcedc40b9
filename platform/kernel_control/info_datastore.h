// The datastores of the storage product that this host mounts.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace HostCtl::Pexa {

class PexaDatastore {
public:
    /// The personality is 1 for disk groups, 2 for Krenn, and 0 when the cluster is the host's own.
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
    /// Another cluster than the host's own serves it.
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

/// The container ids of the datastores that this host mounts: "pexa:" and two groups of 16 digits. Throws
/// PexaCtlException.
namespace PexaUtil {
std::vector<std::string> GetPexaContainerIds();
}

/// All operations throw PexaCtlException.
class PexaInfoDatastore {
public:
    /// The default one of each cluster comes first, and can't be removed.
    std::vector<HostCtl::Pexa::PexaDatastore> GetPexaDatastores() const;
    /// Makes this host a client of the datastore's cluster; an empty one is the host's own.
    void AddPexaDatastore(const HostCtl::Pexa::PexaDatastore& datastore) const;
    void RenamePexaDatastore(const std::string& uuid, const std::string& name) const;
    void RemovePexaDatastore(const std::string& uuid) const;
    /// Removes all but the default datastores. The flag has no effect.
    void ClearDatastoreConfig(bool flag) const;

    uint64_t CalcLocalDatastoreCapability() const;
    void SetDatastoreCapabilityForCluster(const std::string& clusterUuid, uint64_t capability) const;
    /// The simulated kernel has nothing to refresh.
    void RefreshLocalDatastoreCapability(bool isMaster) const;
};

}  // namespace KelmCtl::Pexa
