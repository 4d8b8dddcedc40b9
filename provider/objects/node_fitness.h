// Publishes how many of this host's objects depend on other fault domains, because most of their up-to-date data is
// there.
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

/// Returns true if the object has components both inside and outside `faultDomain`, and more up-to-date components
/// outside than inside.
bool DependsOnOtherFaultDomains(const PexaDobmNode& root, const PEXAUUID& faultDomain);

/// In a stretched cluster, watches the objects that this host owns. 2 s after a change, evaluates all changed objects
/// together and publishes the new count. Retries if an object can't be read or the count can't be published. Publishes
/// nothing until it has read all objects once. An object whose layout is damaged keeps its previous result.
class NodeFitness : public Component {
public:
    NodeFitness(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    /// Handles a change of the directory entry of an object that this host owns. Called on the directory's queue.
    void PostLocalObjectUpdate(const EntryEvent& event);
    void Stop() override { _work.Stop(); }

private:
    struct Changes {
        std::set<PEXAUUID> objects{};
        bool isAll = false;  // any object may have changed
    };

    void Schedule();
    void ComputeObjectAvailabilityScores();
    /// Evaluates all objects of this host. If they can't be read, returns an error and keeps the previous results.
    KELM_ReturnStatus ScanLocalObjects(const PEXAUUID& faultDomain) REQUIRES(_workLock);
    /// Evaluates these objects. Returns those that could not be read and have to be evaluated again.
    std::set<PEXAUUID> Evaluate(const std::set<PEXAUUID>& objects, const PEXAUUID& faultDomain) REQUIRES(_workLock);
    KELM_ReturnStatus UpdateNodeFitness() const REQUIRES(_workLock);

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    DelayedWork _work{2s};
    Welmo::System::MutexValue _workLock;  // held while objects are being evaluated
    std::set<PEXAUUID> _dependentObjects GUARDED_BY(_workLock);
    Welmo::System::MutexValue _lock;
    Changes _changes GUARDED_BY(_lock);
};

}  // namespace Hostsvc
