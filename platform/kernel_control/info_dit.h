// Encryption of the traffic between hosts.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace KelmCtl::Pexa {

/// How far a cluster has come with switching its encryption: 0 "settled", 1 "preparing", 2 "prepared".
std::string TransitStateToString(uint8_t state);

/// What holds for the traffic with another cluster: one that this host uses (a server cluster) or serves.
struct PexaRemoteDitSubclusterInfo {
    std::string clusterUuid;
    bool enabled = false;
    uint8_t transitionState = 0;
    uint64_t rekeyInterval = 0;
    bool isServerCluster = false;
};

/// Kept by cluster, as it was set. Flags without a name have no effect. All throw PexaCtlException, also for a state
/// that there isn't.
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
