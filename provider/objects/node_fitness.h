// Tells the cluster how many of this host's objects lean towards other fault domains.
#pragma once

#include <set>

#include "platform/directory/entry.h"
#include "platform/directory/object_configuration.h"
#include "platform/kernel_control/pexa_info.h"
#include "platform/runtime/log.h"
#include "provider/directory/entry_subscription.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"

namespace Hostsvc {

/// An object that has components on both sides, and more of them up to date outside this fault domain than in it.
bool DependsOnFaultDomain(const PexaDobmNode& root, const PEXAUUID& faultDomain);

/// Follows the objects that this host owns: what has changed is looked at 2 s later, together, and the count published
/// each time. What can't be read or published comes again; an object whose layout is damaged counts as it did before.
class NodeFitness : public Component {
public:
    NodeFitness(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    /// An event of such an object's entry, on the directory's queue.
    void PostLocalObjectUpdate(const EntryEvent& event);
    void Stop() override { _work.Stop(); }

private:
    struct Changes {
        std::set<PEXAUUID> objects{};
        bool isAll = false;  // nobody knows which
    };

    void Schedule();
    void ComputeObjectAvailabilityScores();
    /// The first two give back what is to be looked at again.
    Changes ScanLocalObjects(const PEXAUUID& faultDomain) REQUIRES(_turn);
    Changes Evaluate(const std::set<PEXAUUID>& objects, const PEXAUUID& faultDomain) REQUIRES(_turn);
    KELM_ReturnStatus UpdateNodeFitness() const REQUIRES(_turn);

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    DelayedWork _work{2s};
    Welmo::System::MutexValue _turn;  // held by the work
    std::set<PEXAUUID> _leaning GUARDED_BY(_turn);
    Welmo::System::MutexValue _lock;
    Changes _changes GUARDED_BY(_lock);
};

}  // namespace Hostsvc
