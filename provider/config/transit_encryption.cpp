/*
 * Passes encryption settings between Info objects and the kernel. One pair of methods handles the
 * clusters that this host belongs to, and the other pair handles remote clusters, which first need
 * the kernel's feature switch. Both update methods run inside ChangeKernel() and send the state
 * before the rekey interval, so if the second call fails, the first change stays in place. No
 * settings are cached here: a read returns what the kernel reports at that moment.
 */
#include "provider/config/transit_encryption.h"

#include <algorithm>
#include <tuple>

#include "platform/kernel_control/switches.h"
#include "provider/config/kernel_change.h"
#include "provider/directory/first_cluster.h"

namespace Hostsvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using KelmCtl::Pexa::PexaInfoDit;
using KelmCtl::Pexa::PexaRemoteDitSubclusterInfo;
using Kor::Pexa::Host::ENCRYPTIONTRANSITIONSTATE_SETTLED;
using Welmo::Ref;

namespace {

// The remote update calls this within ChangeKernel(), but the remote read calls it directly, so
// there the PexaCtlException goes straight to the caller.
void RequireRemoteEncryption() {
    if (!KelmCtl::Pexa::PexaUtil::IsPexaWevraDITVornelEnabled()) {
        throw PexaCtlException("VORNEL PEXA_Wevra_DIT is not enabled");
    }
}

/// Returns the uuid of the other cluster. The second value is true if this host uses that cluster's storage, and false
/// if that cluster uses this host's storage. Throws PexaCtlException unless exactly one of the two uuids is set.
std::pair<std::string, bool> GetRemoteCluster(const TransitEncryption::Info& info) {
    const bool isServer = info.serverClusterUuid.IsSet();
    if (isServer && info.clientClusterUuid.IsSet()) {
        throw PexaCtlException("Both serverClusterUuid and clientClusterUuid are set");
    }
    // A uuid that is set but empty counts as missing, so it is rejected here and doesn't reach the
    // kernel.
    const std::string uuid = (isServer ? info.serverClusterUuid : info.clientClusterUuid).GetValueOr("");
    if (uuid.empty()) throw PexaCtlException("Both serverClusterUuid and clientClusterUuid is not set");
    return {uuid, isServer};
}

}  // namespace

void TransitEncryption::UpdateDataInTransitEncryptionInfo(const std::string& clusterUuid, const Info& info) {
    ChangeKernel(*_logger, "Failed to update DataInTransitEncryptionInfo: %1", [&] {
        const PexaInfoDit& kernel = _kernel->GetInfoDit();
        // A transitionState without `enabled` is ignored. If `enabled` is true and there is no
        // state, the kernel gets true and ENCRYPTIONTRANSITIONSTATE_SETTLED.
        if (info.enabled.IsSet()) {
            const std::string state = info.transitionState.GetValueOr(ENCRYPTIONTRANSITIONSTATE_SETTLED);
            _logger->Log(Welmo::LEVEL_VERBOSE, "Update dit for cluster %1: enabled %2, state %3", clusterUuid,
                         info.enabled.GetValue(), state);
            kernel.SetInTransitEncryptionState(clusterUuid, info.enabled.GetValue(), state, false);
        }
        // Independent of `enabled`, so a caller can change the interval alone. An Info with
        // neither field set changes nothing.
        if (info.rekeyInterval.IsSet()) {
            _logger->Log(Welmo::LEVEL_VERBOSE, "Update dit for cluster %1: interval %2", clusterUuid,
                         info.rekeyInterval.GetValue());
            kernel.SetInTransitEncryptionRekeyInterval(clusterUuid, info.rekeyInterval.GetValue());
        }
    });
}

Ref<TransitEncryption::Info> TransitEncryption::GetDataInTransitEncryptionInfo() const {
    const Ref<Info> info(new Info);
    const std::string cluster = GetOwnClusterUuid(_kernel->GetInfoCluster());
    if (cluster.empty()) return info;
    const PexaInfoDit& kernel = _kernel->GetInfoDit();
    // Returns the three values as one tuple so that a single comparison covers them. Their order
    // must match the std::tie() below, or the values land in the wrong fields.
    const auto read = [&](const std::string& uuid) {
        return std::tuple(kernel.GetInTransitEncryptionState(uuid, true),
                          kernel.IsInTransitEncryptionEnabled(uuid, true),
                          kernel.GetInTransitEncryptionRekeyInterval(uuid, true));
    };
    const auto first = read(cluster);
    // A witness can be in several clusters with different settings. Return none of them in this case: if a client sent
    // them back in an update, they would replace the settings of all clusters.
    const auto differs = [&](const std::string& other) { return other != cluster && read(other) != first; };
    // For example, if the host is in clusters A and B with intervals 60 and 120, read(B) differs
    // from read(A), and the Info stays empty. If both have equal settings, A's are returned.
    if (std::ranges::any_of(_kernel->GetInfoCluster().GetPexaClusterUuidList(), differs)) return info;
    std::tie(info->transitionState, info->enabled, info->rekeyInterval) = first;
    return info;
}

void TransitEncryption::UpdateRemoteDataInTransitEncryptionInfo(const Info& info) {
    ChangeKernel(*_logger, "Failed to update remote DataInTransitEncryptionInfo: %1", [&] {
        // These checks run inside the callback so that their exceptions take the same path as a
        // refused kernel change.
        RequireRemoteEncryption();
        const auto [cluster, isServer] = GetRemoteCluster(info);
        const PexaInfoDit& kernel = _kernel->GetInfoDit();
        if (info.enabled.IsSet()) {
            const std::string state = info.transitionState.GetValueOr(ENCRYPTIONTRANSITIONSTATE_SETTLED);
            _logger->Log(Welmo::LEVEL_VERBOSE,
                         "Update remote DIT for remote cluster %1: enabled %2, state %3, isServerCluster %4", cluster,
                         info.enabled.GetValue(), state, isServer);
            kernel.SetRemoteDITState(cluster, info.enabled.GetValue(), state, isServer);
        }
        if (info.rekeyInterval.IsSet()) {
            _logger->Log(Welmo::LEVEL_VERBOSE,
                         "Update remote DIT for remote cluster %1: interval %2, isServerCluster %3", cluster,
                         info.rekeyInterval.GetValue(), isServer);
            kernel.SetRemoteDITRekeyInterval(cluster, info.rekeyInterval.GetValue(), isServer);
        }
    });
}

Ref<Ardel::DataArray<TransitEncryption::Info>> TransitEncryption::GetRemoteDataInTransitEncryptionInfos() const {
    RequireRemoteEncryption();
    std::vector<PexaRemoteDitSubclusterInfo> records;
    _kernel->GetInfoDit().GetRemoteDITInfos(records, true);
    const Ref<Ardel::DataArray<Info>> infos(new Ardel::DataArray<Info>);
    for (const PexaRemoteDitSubclusterInfo& record : records) {
        // An entry gets exactly one of the two uuids, depending on the record's direction.
        // GetRemoteCluster() demands this when a client sends the entry back in an update.
        const Ref<Info> info(new Info);
        (record.isServerCluster ? info->serverClusterUuid : info->clientClusterUuid) = record.clusterUuid;
        info->transitionState = KelmCtl::Pexa::TransitStateToString(record.transitionState);
        info->enabled = record.enabled;
        info->rekeyInterval = static_cast<int>(record.rekeyInterval);
        infos->push_back(info);
    }
    return infos;
}

}  // namespace Hostsvc
