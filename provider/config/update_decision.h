// Decides how a configuration update changes this host's membership in clusters.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/base_types/pexa_configuration.h"
#include "platform/kernel_control/host_roles.h"

namespace Hostsvc {

using enum KelmCtl::Pexa::NodeType;
using enum KelmCtl::Pexa::Personality;

/// A cluster that the host will join or leave. An empty uuid means a new cluster.
struct ClusterTarget {
    std::string clusterUuid;
    std::string preferredFaultDomainName;
};

struct UpdateDecision {
    bool needEnable = false;
    int32_t toBeNodeType = DATA_NODE;
    bool needLeave = false;
    /// True if the host is in no cluster and is asked to leave again. The settings of its last cluster are then
    /// deleted, in case an earlier update failed before it had deleted all of them.
    bool completesLeaving = false;
    bool needNotify = false;
    bool witnessRefresh = false;
    bool needSetMode = false;
    bool clusterUuidChanged = false;
    int32_t toBeNodePersonality = PERSONALITY_NONE;
    bool needPersonalityChange = false;
    std::string toBeMode = "Mode_None";

    /// Returns true if a host in a cluster changes its architecture. For this, it leaves its cluster and joins it
    /// again.
    bool NeedsReload() const { return needPersonalityChange && !needLeave && !needEnable; }
    bool IsLeaving() const { return needLeave || completesLeaving; }
};

/// The host's role before the update.
struct CurrentRole {
    bool isEnabled;
    int32_t nodeType;
    int32_t personality;
    std::string mode;
    std::string clusterUuid;              // the host's first cluster, or the cluster that a client uses
    std::vector<std::string> clusters{};  // all clusters of this host; only a witness can be in several
};

/// Compares the requested configuration with the host's present role, and returns the necessary changes. Sets `targets`
/// to the clusters that the host will join or leave. Has no side effects.
UpdateDecision DetermineNodePersonalityChange(const Kor::Pexa::Host::ConfigInfo& requested, const CurrentRole& present,
                                              std::vector<ClusterTarget>& targets);
/// Returns true if the host will be in a cluster after a successful update. Has no side effects.
bool IsEnabledAfter(const UpdateDecision& decision, const CurrentRole& present);

}  // namespace Hostsvc
