#include "provider/backend/key_servers.h"

#include <algorithm>
#include <set>
#include <tuple>

#include "platform/runtime/on_exit.h"
#include "provider/backend/backend_log.h"
#include "provider/backend/disk_records.h"
#include "provider/backend/log_failure.h"
#include "provider/util/text.h"

namespace Pexasvc {

using HostCtl::Pexa::KmsInfo;
using Hostsvc::JoinNames;
using KelmCtl::Pexa::PexaInfoEncrypt;

namespace {

/// Returns the ids of the clusters that these key servers belong to.
std::vector<std::string> ListClusters(const std::vector<KmsInfo>& servers) {
    std::set<std::string> clusters;
    for (const KmsInfo& server : servers) clusters.insert(server.keyProviderId);
    return {clusters.begin(), clusters.end()};
}

/// Returns those of the key servers that belong to the cluster with this id.
std::vector<KmsInfo> SelectCluster(std::vector<KmsInfo> servers, const std::string& cluster) {
    std::erase_if(servers, [&](const KmsInfo& server) { return server.keyProviderId != cluster; });
    return servers;
}

/// Copies the secret settings of the current key servers to the same servers in a request, if they are missing there.
/// Clients that aren't allowed to read these settings can't send them back.
void KeepSettings(std::vector<KmsInfo>& servers, const std::vector<KmsInfo>& current) {
    const auto identify = [](const KmsInfo& server) {
        return std::tie(server.keyProviderId, server.name, server.address, server.port);
    };
    for (KmsInfo& server : servers) {
        const auto known = std::ranges::find(current, identify(server), identify);
        if (!server.settings && known != current.end()) server.settings = known->settings;
    }
}

/// Passes the request's key servers, their certificates and the client key to the kernel. If the request contains key
/// servers, returns the ids of all other key-server clusters that the host still knows.
std::vector<std::string> UpdateKeyServers(const PexaInfoEncrypt& kernel, const EncryptionUpdateSpec& wanted,
                                          bool replace) {
    if (wanted.clientCert.IsSet() && wanted.clientKey.IsSet()) {
        LogFailure(Log(), "Error updating client key and cert: %1", [&] {
            kernel.UpdateKmsClientKeyAndCert(wanted.clientKey.GetValue(), wanted.clientCert.GetValue(), replace);
        });
    }
    if (wanted.kmsServerCerts.IsSet()) {
        LogFailure(Log(), "Failed to update KMS certs: %1",
                   [&] { kernel.UpdateKmsServerCerts(wanted.kmsServerCerts.GetValue(), replace); });
    }
    if (!wanted.kmsList.IsSet()) return {};
    return LogFailure(Log(), "Error updating KMS: %1", [&] {
        std::vector<KmsInfo> servers = wanted.kmsList.GetValue();
        KeepSettings(servers, kernel.GetKmsInfo(true));
        return kernel.UpdateKms(servers, replace);
    });
}

}  // namespace

std::vector<std::string> ChangeKeyServers(const PexaInfoEncrypt& kernel, const EncryptionUpdateSpec& wanted,
                                          bool replace, const std::vector<std::string>& old,
                                          const std::function<void()>& change) {
    const std::vector<KmsInfo> servers = kernel.GetKmsInfo(true);
    // While encryption is being turned off, no cluster is configured, but disk groups may need all known ones.
    const std::string configured = kernel.GetKmsClusterId();
    const std::vector<std::string> current = configured.empty() ? ListClusters(servers) : std::vector{configured};
    const std::vector<std::string> certs = kernel.GetKmsServerCerts();
    std::string clientKey;
    std::string clientCert;
    kernel.GetKmsClientKeyAndCert(clientKey, clientCert);
    Welmo::OnExit restore([&] {
        // Restore the certificates, the client key and the servers at the end of this scope, even if one of these steps
        // fails.
        const Welmo::OnExit restoreCerts([&] { kernel.UpdateKmsServerCerts(certs, false); });
        const Welmo::OnExit restoreClient([&] { kernel.UpdateKmsClientKeyAndCert(clientKey, clientCert, false); });
        const Welmo::OnExit restoreServers([&] {
            for (const std::string& cluster : current) {
                const std::vector<KmsInfo> former = SelectCluster(servers, cluster);
                if (!former.empty()) kernel.UpdateKms(former, false);
            }
        });
        std::vector<std::string> added = ListClusters(kernel.GetKmsInfo(true));
        std::erase_if(added, [&](const std::string& cluster) {
            return !SelectCluster(servers, cluster).empty() || std::ranges::count(old, cluster) != 0;
        });
        if (!added.empty()) kernel.ClearOldEncryptionConfig(added);
    });
    std::vector<std::string> others = UpdateKeyServers(kernel, wanted, replace);
    change();
    restore.Dismiss();
    return others;
}

std::vector<KmsInfo> ReadKeyServers(const PexaInfoEncrypt& kernel) {
    return SelectCluster(kernel.GetKmsInfo(true), kernel.GetKmsClusterId());
}

std::vector<std::string> ListOldKeyServers(const PexaInfoEncrypt& kernel) {
    std::vector<std::string> clusters = ListClusters(kernel.GetKmsInfo(true));
    std::erase(clusters, kernel.GetKmsClusterId());
    return clusters;
}

std::string FindObstacleToNewKeyServers(const KelmCtl::Pexa::PexaInfo& info, const std::vector<std::string>& current,
                                        const std::string& cluster) {
    if (current.empty() || std::ranges::count(current, cluster) != 0 || ReadDiskGroups(info).empty()) return "";
    return "Disk groups that are still encrypted need the key servers of " + JoinNames(current) +
           " until encryption is turned off, not those of " + cluster;
}

}  // namespace Pexasvc
