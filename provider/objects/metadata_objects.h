// Keeps the policies of the datastores' own objects in step with the cluster's shape.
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

/// Runs 5 s after somebody asked for it; who asks meanwhile is served by the same run. What can't be read or changed
/// then is tried again, every 5 s for five minutes, not counting those in which the cluster's directory isn't ready: an
/// object may be without an owner. Where the cluster can't be read whole, nothing is changed.
class MetadataObjects : public Component {
public:
    MetadataObjects(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    /// The cluster's shape may have changed. With `checkWitness`, because all hosts hear of it: then one does the work,
    /// the cluster's first witness in service, and without one nobody.
    void TriggerMetadataObjectReconfigure(bool checkWitness);
    void Stop() override { _work.Stop(); }

private:
    /// By datastore uuid.
    using Objects = std::map<std::string, std::vector<PEXAUUID>>;

    void Schedule();
    void Run();
    /// Throws PexaCtlException when nobody can tell.
    bool IsLiveWitness() const;
    /// False: it has to be tried again.
    bool ReconfigureMetadataObject(bool isOurs) const;
    /// False: not all that there are.
    bool FindMetadataObjects(const std::string& cluster, Objects& objects) const;
    /// False: it can't be read whole.
    bool CollectNodeFaultDomains(NodeFaultDomains& nodes) const;
    /// 0 without a default policy; none when nobody can tell.
    std::optional<uint32_t> GetDatastoreDefaultHft(const std::string& datastore) const;
    /// False: one of them has to be tried again.
    bool SetMetadataObjectsPolicy(const std::vector<PEXAUUID>& objects, const std::string& policy) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    DelayedWork _work{5s};
    std::atomic<bool> _isOurs{false};  // asked for by this host itself: it needs no witness
    std::atomic<int> _retries{0};      // that are left
    Welmo::System::MutexValue _turn;   // held by the work
};

}  // namespace Hostsvc
