// What a requested configuration means for this host's part in its clusters.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/base_types/pexa_configuration.h"

namespace Hostsvc {

/// A host's architecture.
enum Personality : int32_t { PERSONALITY_NONE = 0, PERSONALITY_DISK_GROUPS = 1, PERSONALITY_KRENN = 2 };

/// A cluster that the host is to join or to leave; an empty uuid stands for a new one.
struct ClusterTarget {
    std::string clusterUuid;
    std::string preferredFaultDomainName;
};

struct UpdateDecision {
    bool needEnable = false;
    int32_t toBeNodeType = 0;  // 0 data node, 1 witness, 2 metadata node
    bool needLeave = false;
    bool needNotify = false;
    bool witnessRefresh = false;
    bool needSetMode = false;
    bool clusterUuidChanged = false;
    int32_t toBeNodePersonality = PERSONALITY_NONE;
    bool needPersonalityChange = false;
    std::string toBeMode = "Mode_None";
};

/// What the host is now.
struct PresentRole {
    bool isEnabled;
    uint32_t nodeType;
    int32_t personality;
    std::string mode;
    std::string clusterUuid;        // the first cluster's
    std::string cachedClusterUuid;  // as the configuration has it
};

/// Pure.
UpdateDecision DetermineNodePersonalityChange(const Kor::Pexa::Host::ConfigInfo& requested, const PresentRole& present,
                                              std::vector<ClusterTarget>& targets);

}  // namespace Hostsvc
