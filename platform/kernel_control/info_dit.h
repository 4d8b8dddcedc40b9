// Configures the encryption of traffic between hosts (data in transit, DIT).
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace KelmCtl::Pexa {

/// Returns the name of a transition state: "settled" for 0, "preparing" for 1, and "prepared" for 2. A cluster goes
/// through these states while traffic encryption is being turned on or off.
std::string TransitStateToString(uint8_t state);

/// The encryption settings for traffic with another cluster. If `isServerCluster` is true, this host uses that
/// cluster's storage. Otherwise, that cluster uses this host's storage.
struct PexaRemoteDitSubclusterInfo {
    std::string clusterUuid;
    bool enabled = false;
    uint8_t transitionState = 0;
    uint64_t rekeyInterval = 0;
    bool isServerCluster = false;
};

/// Reads and changes the encryption settings for traffic. Each cluster has its own settings. The methods with "Remote"
/// in their names are for traffic with other clusters. The others are for traffic within the host's own clusters.
///
/// All methods throw PexaCtlException on failure, for example if `state` is unknown. The `flag` parameters have no
/// effect.
class PexaInfoDit {
public:
    void SetInTransitEncryptionState(const std::string& clusterUuid, bool enabled, const std::string& state,
                                     bool flag) const;
    void SetInTransitEncryptionRekeyInterval(const std::string& clusterUuid, int32_t interval) const;
    std::string GetInTransitEncryptionState(const std::string& clusterUuid, bool flag) const;
    bool IsInTransitEncryptionEnabled(const std::string& clusterUuid, bool flag) const;
    int32_t GetInTransitEncryptionRekeyInterval(const std::string& clusterUuid, bool flag) const;

    void SetRemoteDITState(const std::string& clusterUuid, bool enabled, const std::string& state,
                           bool isServerCluster) const;
    void SetRemoteDITRekeyInterval(const std::string& clusterUuid, int32_t interval, bool isServerCluster) const;
    void GetRemoteDITInfos(std::vector<PexaRemoteDitSubclusterInfo>& infos, bool flag) const;
};

}  // namespace KelmCtl::Pexa
