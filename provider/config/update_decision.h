// What a requested configuration means for this host's part in its clusters.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/base_types/pexa_configuration.h"
#include "platform/kernel_control/host_roles.h"

namespace Hostsvc {

using enum KelmCtl::Pexa::NodeType;
using enum KelmCtl::Pexa::Personality;

/// A cluster that the host is to join or to leave; an empty uuid stands for a new one.
struct ClusterTarget {
    std::string clusterUuid;
    std::string preferredFaultDomainName;
};

struct UpdateDecision {
    bool needEnable = false;
    int32_t toBeNodeType = DATA_NODE;
    bool needLeave = false;
    bool leavesAgain = false;  // it has left, and does what the first request may have left undone
    bool needNotify = false;
    bool witnessRefresh = false;
    bool needSetMode = false;
    bool clusterUuidChanged = false;
    int32_t toBeNodePersonality = PERSONALITY_NONE;
    bool needPersonalityChange = false;
    std::string toBeMode = "Mode_None";

    /// An enabled host gets another architecture: it leaves its cluster, and joins it again.
    bool NeedsReload() const { return needPersonalityChange && !needLeave && !needEnable; }
    bool IsLeaving() const { return needLeave || leavesAgain; }
};

/// What the host is now.
struct PresentRole {
    bool isEnabled;
    int32_t nodeType;
    int32_t personality;
    std::string mode;
    std::string clusterUuid;              // the first cluster's, or for a client the one that it uses
    std::vector<std::string> clusters{};  // that the host is in; a witness may be in several
};

/// Pure.
UpdateDecision DetermineNodePersonalityChange(const Kor::Pexa::Host::ConfigInfo& requested, const PresentRole& present,
                                              std::vector<ClusterTarget>& targets);
/// Whether the host is in a cluster when the update has succeeded. Pure.
bool IsEnabledAfter(const UpdateDecision& decision, const PresentRole& present);

}  // namespace Hostsvc
