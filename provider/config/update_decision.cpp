#include "provider/config/update_decision.h"

#include <algorithm>

#include "types/kor/pexa/host/configuration.h"
#include "types/kor/pexa/lifecycle.h"

namespace Hostsvc {

namespace {

void DecidePersonality(const Welmo::Optional<bool>& isKrennWanted, int32_t present, UpdateDecision& decision) {
    const auto change = [&](int32_t personality) {
        decision.toBeNodePersonality = personality;
        decision.needPersonalityChange = true;
    };
    if (decision.needLeave) {
        change(PERSONALITY_NONE);
    } else if (!isKrennWanted.IsSet()) {
        if (decision.needEnable) change(PERSONALITY_DISK_GROUPS);
    } else if (isKrennWanted.GetValue()) {
        if (decision.needEnable || present == PERSONALITY_DISK_GROUPS) change(PERSONALITY_KRENN);
    } else if (decision.needEnable || present == PERSONALITY_KRENN) {
        change(PERSONALITY_DISK_GROUPS);
    }
}

/// Returns true if a request with enabled=true changes the architecture of a witness that is already enabled. Returns
/// false if the request adds the witness to other clusters instead.
bool ChangesWitnessArchitecture(const Welmo::Optional<bool>& isKrennWanted, const CurrentRole& present,
                                const std::vector<ClusterTarget>& targets) {
    const bool isKrenn = present.personality == PERSONALITY_KRENN;
    if (isKrennWanted.GetValueOr(isKrenn) == isKrenn) return false;
    return targets.empty() || std::ranges::is_permutation(targets, present.clusters, {}, &ClusterTarget::clusterUuid);
}

}  // namespace

bool IsEnabledAfter(const UpdateDecision& decision, const CurrentRole& present) {
    return decision.needEnable || decision.NeedsReload() || (present.isEnabled && !decision.needLeave);
}

UpdateDecision DetermineNodePersonalityChange(const Kor::Pexa::Host::ConfigInfo& requested, const CurrentRole& present,
                                              std::vector<ClusterTarget>& targets) {
    targets.clear();
    UpdateDecision decision;
    const auto* extended = dynamic_cast<const Kor::Pexa::Host::ConfigInfoEx*>(&requested);
    const std::string cluster = requested.clusterInfo ? requested.clusterInfo->uuid.GetValueOr("") : "";
    const bool hasWitnessConfig =
        extended != nullptr && extended->witnessHostConfig && !extended->witnessHostConfig->empty();
    if (hasWitnessConfig) {
        for (const auto* config : *extended->witnessHostConfig) {
            targets.push_back({config->subClusterUuid, config->preferredFaultDomainName});
        }
        const bool isMetadataNode = present.nodeType == METADATA_NODE;
        decision.toBeNodeType =
            extended->witnessHostConfig->front()->metadataMode.GetValueOr(isMetadataNode) ? METADATA_NODE : WITNESS;
    } else if (!cluster.empty()) {
        targets.push_back({cluster, ""});
    }

    const bool isWitness = present.nodeType == WITNESS;
    if (requested.enabled.GetValueOr(false)) {
        decision.needEnable = !present.isEnabled ||
                              (isWitness && !ChangesWitnessArchitecture(requested.pexaKrennEnabled, present, targets));
    } else if (requested.enabled.IsSet()) {
        // The configuration of a host outside any cluster contains enabled=false. A client that sends this
        // configuration back doesn't ask the host to leave a cluster.
        const bool wasRead = requested.clusterInfo && cluster == present.clusterUuid;
        decision.needLeave = present.isEnabled;
        decision.completesLeaving = !present.isEnabled && !wasRead;
    }
    decision.witnessRefresh = hasWitnessConfig && isWitness && !decision.needEnable && !decision.needLeave;
    DecidePersonality(requested.pexaKrennEnabled, present.personality, decision);
    if (targets.empty() && decision.needPersonalityChange) {
        for (const std::string& uuid : present.clusters) targets.push_back({uuid, ""});
        if (targets.empty()) targets.emplace_back();
    }

    if (extended != nullptr && extended->mode.IsSet()) {
        const std::string& mode = extended->mode.GetValue();
        const bool isSame = mode == present.mode || (mode == "Mode_None" && present.mode.empty());
        decision.needSetMode = !isSame && (present.mode != "Mode_None" || !mode.empty());
        decision.toBeMode = mode;
        decision.clusterUuidChanged = !cluster.empty() && cluster != present.clusterUuid;
    }
    decision.needNotify = decision.needEnable || decision.needLeave || decision.needSetMode || requested.storageInfo ||
                          requested.networkInfo || requested.faultDomainInfo;
    return decision;
}

}  // namespace Hostsvc
