// This host's entry in the directory, by which the cluster learns that the host is to go out of service, and the host
// how far that is.
#pragma once

#include "platform/kernel_control/pexa_info.h"
#include "provider/decommission/states.h"
#include "provider/directory/decommission_entry.h"

namespace Hostsvc {

/// One thread writes at a time. Nothing here takes a lock that others need; a write may take 30 s.
class NodeEntry : public Welmo::ObjectImpl {
public:
    NodeEntry(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    /// Writes the record into this cluster, or into all that the host is a node of for an empty uuid: a data node has
    /// one, a witness may have several.
    KELM_ReturnStatus Publish(QuilmDecomStateEntry record, const std::string& cluster) const;
    /// Asks the kernel to stop what the record says is under way: gracefully, where all of the cluster know how.
    KELM_ReturnStatus PublishCancel(const QuilmDecomStateEntry& record) const;

    /// Reads the entry of the host's first cluster. On a witness, to whom the kernel tells nothing, it moves on first.
    KELM_ReturnStatus Follow(QuilmFullEntry& entry, DecommissionRecord& record) const;

    /// The name of another host that is alive and whose cancel the kernel still carries out; empty for none, and when
    /// the entries can't be read.
    std::string FindForeignCancel() const;

    bool IsWitness() const;
    /// Nobody waits for a write any more.
    void Stop() { _context->Stop(); }

private:
    /// Its uuid when the directory doesn't know its name.
    static std::string GetHostName(const PEXAUUID& node);
    KELM_ReturnStatus WitnessProcessNodeDecomUpdate(QuilmFullEntry& entry, DecommissionRecord& record) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const Welmo::Ref<QUILMContext> _context{new QUILMContext};
};

}  // namespace Hostsvc
