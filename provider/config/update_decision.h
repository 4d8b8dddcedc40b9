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
    /// True if the host is asked to leave although it is in no cluster. In that case, the settings of its former
    /// cluster are deleted, because an earlier update may have failed before it deleted all of them.
    bool completesLeaving = false;
    bool needNotify = false;
    bool witnessRefresh = false;
    bool needSetMode = false;
    bool clusterUuidChanged = false;
    int32_t toBeNodePersonality = PERSONALITY_NONE;
    bool needPersonalityChange = false;
    std::string toBeMode = "Mode_None";

    /// Returns true if a host in a cluster changes its architecture. To do so, the host leaves its cluster and rejoins
    /// it.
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

/// Compares the requested configuration with the host's current role, and returns the necessary changes. Sets `targets`
/// to the clusters that the host will join or leave. Has no side effects.
UpdateDecision DetermineNodePersonalityChange(const Kor::Pexa::Host::ConfigInfo& requested, const CurrentRole& present,
                                              std::vector<ClusterTarget>& targets);
/// Returns true if the host will be in a cluster after a successful update. Has no side effects.
bool IsEnabledAfter(const UpdateDecision& decision, const CurrentRole& present);

}  // namespace Hostsvc
