// Adapts the storage policies of the datastores' metadata objects to the cluster's nodes and fault domains. These are
// the internal objects that each datastore needs, so they should tolerate as many failures as the cluster allows.
#pragma once

#include <atomic>
#include <map>
#include <optional>
#include <string>

#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// The fault domain of a node. An empty `name` means that the node is a fault domain of its own.
struct NodeFaultDomain {
    std::string id{};
    std::string name{};
};
/// The fault domains of all nodes that aren't in maintenance mode, by node uuid.
using NodeFaultDomains = std::map<std::string, NodeFaultDomain>;

/// Returns the policy for metadata objects in a cluster with one site. It tolerates as many failures as the cluster
/// allows, and at least `defaultFailures`, but never more than 3.
std::string MakeMetadataObjectPolicy(const NodeFaultDomains& nodes, uint32_t defaultFailures);
/// Returns the policy for metadata objects in a stretched cluster, which has two sites and a witness. It tolerates the
/// loss of one site and, in the remaining site, as many failures as the smaller site allows.
std::string MakeStretchedMetadataObjectPolicy(const NodeFaultDomains& nodes);

/// Updates the policies 5 s after a request. Requests that arrive during these 5 s are handled by the same update. If
/// something can't be read or changed, for example because an object has no owner at the moment, retries every 5 s for
/// 5 minutes. The time during which the cluster's directory isn't ready doesn't count. If the list of nodes can't be
/// read completely, changes nothing.
class MetadataObjects : public Component {
public:
    MetadataObjects(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    /// Requests an update because the cluster may have changed. Set `checkWitness` to true for an event that all hosts
    /// receive, so that only one of them does the work: the cluster's first witness that isn't in maintenance mode.
    /// Without such a witness, no host does it.
    void TriggerMetadataObjectReconfigure(bool checkWitness);
    void Stop() override { _work.Stop(); }

private:
    /// The metadata objects of each datastore, by the datastore's uuid.
    using Objects = std::map<std::string, std::vector<PEXAUUID>>;

    void Schedule();
    void Run();
    /// Returns true if this host is the cluster's first witness that isn't in maintenance mode. Throws PexaCtlException
    /// if the cluster's directory can't be read.
    bool IsLiveWitness() const;
    /// Updates the policies of the metadata objects in this cluster. Returns false if the update has to be retried.
    bool ReconfigureMetadataObject(const std::string& cluster) const;
    /// Returns false if some objects could not be looked up.
    bool FindMetadataObjects(const std::string& cluster, Objects& objects) const;
    /// Returns false if the cluster's directory could not be read completely.
    bool CollectNodeFaultDomains(NodeFaultDomains& nodes) const;
    /// Returns how many failures the datastore's default policy tolerates, or 0 if there is no default policy. Returns
    /// no value if the default policy could not be read.
    std::optional<uint32_t> GetDatastoreDefaultHft(const std::string& datastore) const;
    /// Returns false if the policy of an object has to be set again later.
    bool SetMetadataObjectsPolicy(const std::vector<PEXAUUID>& objects, const std::string& policy) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    DelayedWork _work{5s};
    std::atomic<bool> _isOwnRequest{false};  // this host itself made a request, so no witness is needed
    std::atomic<int> _retries{0};            // remaining retries
    Welmo::System::MutexValue _workLock;     // held while policies are being updated
};

}  // namespace Hostsvc
