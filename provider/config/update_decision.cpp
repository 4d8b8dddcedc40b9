#include "provider/config/update_decision.h"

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

}  // namespace

UpdateDecision DetermineNodePersonalityChange(const Kor::Pexa::Host::ConfigInfo& requested, const PresentRole& present,
                                              std::vector<ClusterTarget>& targets) {
    targets.clear();
    UpdateDecision decision;
    const bool isWitness = present.nodeType == WITNESS;
    if (requested.enabled.IsSet()) {
        const bool isEnabled = requested.enabled.GetValue();
        const bool isKrenn = present.personality == PERSONALITY_KRENN;
        const bool isReloaded = requested.pexaKrennEnabled.GetValueOr(isKrenn) != isKrenn;
        decision.needEnable = isEnabled && ((isWitness && !isReloaded) || !present.isEnabled);
        decision.needLeave = !isEnabled && (isWitness || present.isEnabled);
    }
    DecidePersonality(requested.pexaKrennEnabled, present.personality, decision);

    const auto* extended = dynamic_cast<const Kor::Pexa::Host::ConfigInfoEx*>(&requested);
    const bool hasWitnessConfig =
        extended != nullptr && extended->witnessHostConfig && !extended->witnessHostConfig->empty();
    const bool hasClusterUuid = requested.clusterInfo && requested.clusterInfo->uuid.IsSet();
    if (hasWitnessConfig) {
        for (const auto* config : *extended->witnessHostConfig) {
            targets.push_back({config->subClusterUuid, config->preferredFaultDomainName});
        }
        decision.toBeNodeType =
            extended->witnessHostConfig->front()->metadataMode.GetValueOr(false) ? METADATA_NODE : WITNESS;
        decision.witnessRefresh = isWitness && !decision.needEnable && !decision.needLeave;
    } else if (hasClusterUuid) {
        targets.push_back({requested.clusterInfo->uuid.GetValue(), ""});
    }
    if (targets.empty()) {
        if (decision.needLeave || decision.needPersonalityChange) {
            targets.push_back({present.clusterUuid, ""});
            for (const std::string& uuid : present.furtherClusters) targets.push_back({uuid, ""});
        } else if (decision.needEnable) {
            targets.push_back({});
        }
    }

    if (extended != nullptr && extended->mode.IsSet()) {
        const std::string& mode = extended->mode.GetValue();
        const bool isSame = mode == present.mode || (mode == "Mode_None" && present.mode.empty());
        decision.needSetMode = !isSame && (present.mode != "Mode_None" || !mode.empty());
        decision.toBeMode = mode;
        if (hasClusterUuid) {
            const std::string& uuid = requested.clusterInfo->uuid.GetValue();
            decision.clusterUuidChanged = !uuid.empty() && uuid != present.clusterUuid;
        }
    }
    decision.needNotify = decision.needEnable || decision.needLeave || requested.storageInfo || requested.networkInfo ||
                          requested.faultDomainInfo;
    return decision;
}

}  // namespace Hostsvc
