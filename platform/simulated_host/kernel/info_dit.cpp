/*
 * Stores and reports the settings for in-transit encryption, both for the host's own cluster and
 * for remote ones. All records share one list in the host's settings and are identified by cluster
 * uuid and peer kind. Setters go through Change, which finds or creates the record, edits it and
 * deletes it again if it holds nothing but defaults. Getters for the own cluster go through
 * ReadOwn, and GetRemoteDITInfos lists the rest.
 */
#include "platform/kernel_control/info_dit.h"

#include <algorithm>
#include <array>

#include "platform/simulated_host/kernel/operation.h"

namespace KelmCtl::Pexa {

using HostCtl::Lib::Pexa::PexaCtlException;
using SimulatedHost::Host;
using SimulatedHost::TransitEncryption;
using SimulatedHost::TransitPeer;
using SimulatedHost::World;

namespace {

// The position in this array is the stored state code, so the order must not change: "settled" is
// 0, "preparing" is 1 and "prepared" is 2.
constexpr std::array kStates = {"settled", "preparing", "prepared"};

uint32_t ReadState(const std::string& text) {
    // Compares the text exactly, including case, so "Prepared" is refused.
    const auto found = std::ranges::find(kStates, text);
    if (found == kStates.end()) throw PexaCtlException("Unknown state of in-transit encryption: \"" + text + "\"");
    return static_cast<uint32_t>(found - kStates.begin());
}

TransitPeer GetPeer(bool isServerCluster) {
    // The peer kind is part of the key, so one cluster uuid can have separate records as a server
    // and as a client cluster.
    return isServerCluster ? SimulatedHost::SERVER_CLUSTER : SimulatedHost::CLIENT_CLUSTER;
}

auto IsFor(const std::string& cluster, TransitPeer peer) {
    // Holds a reference to `cluster`, so the predicate must not outlive that string. The callers
    // here use it up within the same statement.
    return [&cluster, peer](const TransitEncryption& known) { return known.cluster == cluster && known.peer == peer; };
}

void Change(const std::string& cluster, TransitPeer peer, const std::function<void(TransitEncryption&)>& change) {
    World::Get().Apply([&](Host& state) {
        std::vector<TransitEncryption>& all = state.settings.transitEncryption;
        const auto known = std::ranges::find_if(all, IsFor(cluster, peer));
        // Both branches yield a reference to an element of the list, so `change` edits the stored
        // record and not a copy. `known` must not be used after this line, as emplace_back can
        // move the elements.
        change(known != all.end() ? *known : all.emplace_back(TransitEncryption{.cluster = cluster, .peer = peer}));
        // A record with default values means the same as no record, so it is deleted.
        std::erase(all, TransitEncryption{.cluster = cluster, .peer = peer});
    });
}

void SetState(const std::string& cluster, TransitPeer peer, bool enabled, const std::string& state) {
    // Translated before Change is called, so an unknown text throws before any record is created
    // or edited.
    const uint32_t code = ReadState(state);
    Change(cluster, peer, [&](TransitEncryption& encryption) {
        // The rekey interval is left as it is. Setting a record back to disabled and "settled"
        // therefore deletes it only if its interval is the default, too.
        encryption.enabled = enabled;
        encryption.state = code;
    });
}

/// Returns the settings for traffic within the host's own cluster. Returns the default (disabled and "settled") if
/// nothing was set.
TransitEncryption ReadOwn(const std::string& cluster) {
    const World::Snapshot host = World::Get().Read();
    const std::vector<TransitEncryption>& all = host->settings.transitEncryption;
    const auto known = std::ranges::find_if(all, IsFor(cluster, SimulatedHost::OWN_CLUSTER));
    // Returns a copy, because the snapshot ends with this function. The default has no cluster
    // name, so callers should read just the settings from it.
    return known != all.end() ? *known : TransitEncryption{};
}

}  // namespace

std::string TransitStateToString(uint8_t state) {
    // Accepts any code: 2 gives "prepared", while 3 is past the end of the array and gives the
    // fallback text.
    return state < kStates.size() ? kStates[state] : "EncryptionTransitionState_Unknown";
}

void PexaInfoDit::SetInTransitEncryptionState(const std::string& clusterUuid, bool enabled, const std::string& state,
                                              bool) const {
    EnterGate("PexaInfoDit.SetInTransitEncryptionState", clusterUuid);
    SetState(clusterUuid, SimulatedHost::OWN_CLUSTER, enabled, state);
}

void PexaInfoDit::SetInTransitEncryptionRekeyInterval(const std::string& clusterUuid, int32_t interval) const {
    EnterGate("PexaInfoDit.SetInTransitEncryptionRekeyInterval", clusterUuid);
    Change(clusterUuid, SimulatedHost::OWN_CLUSTER, [&](auto& encryption) { encryption.rekeyInterval = interval; });
}

std::string PexaInfoDit::GetInTransitEncryptionState(const std::string& clusterUuid, bool) const {
    EnterGate("PexaInfoDit.GetInTransitEncryptionState", clusterUuid);
    // Unlike TransitStateToString, `at` throws for a code outside the array. SetState stores only
    // codes that ReadState found there.
    return kStates.at(ReadOwn(clusterUuid).state);
}

bool PexaInfoDit::IsInTransitEncryptionEnabled(const std::string& clusterUuid, bool) const {
    EnterGate("PexaInfoDit.IsInTransitEncryptionEnabled", clusterUuid);
    return ReadOwn(clusterUuid).enabled;
}

int32_t PexaInfoDit::GetInTransitEncryptionRekeyInterval(const std::string& clusterUuid, bool) const {
    EnterGate("PexaInfoDit.GetInTransitEncryptionRekeyInterval", clusterUuid);
    return ReadOwn(clusterUuid).rekeyInterval;
}

void PexaInfoDit::SetRemoteDITState(const std::string& clusterUuid, bool enabled, const std::string& state,
                                    bool isServerCluster) const {
    EnterGate("PexaInfoDit.SetRemoteDITState", clusterUuid);
    SetState(clusterUuid, GetPeer(isServerCluster), enabled, state);
}

void PexaInfoDit::SetRemoteDITRekeyInterval(const std::string& clusterUuid, int32_t interval,
                                            bool isServerCluster) const {
    EnterGate("PexaInfoDit.SetRemoteDITRekeyInterval", clusterUuid);
    Change(clusterUuid, GetPeer(isServerCluster), [&](auto& encryption) { encryption.rekeyInterval = interval; });
}

void PexaInfoDit::GetRemoteDITInfos(std::vector<PexaRemoteDitSubclusterInfo>& infos, bool) const {
    EnterGate("PexaInfoDit.GetRemoteDITInfos");
    // Cleared after the gate, so the result holds just the records of this call.
    infos.clear();
    const World::Snapshot host = World::Get().Read();
    for (const TransitEncryption& known : host->settings.transitEncryption) {
        // Records of the own cluster share the list but are reported by the getters above.
        if (known.peer == SimulatedHost::OWN_CLUSTER) continue;
        infos.push_back({.clusterUuid = known.cluster,
                         .enabled = known.enabled,
                         .transitionState = static_cast<uint8_t>(known.state),
                         .rekeyInterval = static_cast<uint64_t>(known.rekeyInterval),
                         .isServerCluster = known.peer == SimulatedHost::SERVER_CLUSTER});
    }
}

}  // namespace KelmCtl::Pexa
