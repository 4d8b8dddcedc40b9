// Keeps the policies of the datastores' own objects in step with the cluster's shape.
#pragma once

#include <map>
#include <optional>
#include <string>

#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// By node uuid: the fault domains of the nodes in service. Without a name, a node is one of its own.
struct NodeFaultDomain {
    std::string id{};
    std::string name{};
};
using NodeFaultDomains = std::map<std::string, NodeFaultDomain>;

/// How much an object that everybody needs can bear to lose, as a policy: as much as the cluster can, and no less than
/// `defaultFailures`.
std::string MakeMetadataObjectPolicy(const NodeFaultDomains& nodes, uint32_t defaultFailures);
/// The same with two sites and a witness: one site, and as much as the smaller one can.
std::string MakeStretchedMetadataObjectPolicy(const NodeFaultDomains& nodes);

/// Runs 5 s after somebody asked for it; who asks meanwhile is served by the same run. It waits until the cluster's
/// directory is ready. Where the cluster can't be read whole, nothing is changed.
class MetadataObjects : public Component {
public:
    MetadataObjects(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    /// The cluster's shape may have changed. With `checkWitness`, because all hosts hear of it: then one does the work,
    /// the cluster's first witness in service, and without one nobody. May block, unless it is called without.
    void TriggerMetadataObjectReconfigure(bool checkWitness);
    void Stop() override { _work.Stop(); }

private:
    /// By datastore uuid.
    using Objects = std::map<std::string, std::vector<PEXAUUID>>;

    bool IsLiveWitness() const;
    void ReconfigureMetadataObject();
    Objects FindMetadataObjects(const std::string& cluster) const;
    /// False: it can't be read whole.
    bool CollectNodeFaultDomains(NodeFaultDomains& nodes) const;
    /// 0 without a default policy; none when nobody can tell.
    std::optional<uint32_t> GetDatastoreDefaultHft(const std::string& datastore) const;
    void SetMetadataObjectsPolicy(const std::vector<PEXAUUID>& objects, const std::string& policy) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    DelayedWork _work{5};
    Welmo::System::MutexValue _turn;  // held by the work
};

}  // namespace Hostsvc
