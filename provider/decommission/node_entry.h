#pragma once

#include "platform/kernel_control/pexa_info.h"
#include "provider/decommission/states.h"
#include "provider/directory/decommission_entry.h"

namespace Hostsvc {

/// This host's decommissioning entry in the cluster directory. The host writes its requests to this entry, and the
/// kernel reports its progress there.
///
/// Only one thread at a time may write the entry. Writing can take up to 60 s, but holds no lock that other components
/// need.
class NodeEntry : public Welmo::ObjectImpl {
public:
    NodeEntry(const Welmo::Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Welmo::Ref<Welmo::Service::Logger>& logger)
        : _kernel(kernel), _logger(logger) {}

    /// Writes the record to this host's entry in the given cluster. An empty `cluster` means all clusters of the host:
    /// a data node belongs to one, and a witness can belong to several.
    KELM_ReturnStatus Publish(QuilmDecomStateEntry record, const std::string& cluster) const;
    /// Cancels the decommissioning that the record describes. Requests a graceful cancel from the kernel if the cluster
    /// supports this, and otherwise resets the entry.
    KELM_ReturnStatus PublishCancel(const QuilmDecomStateEntry& record) const;

    /// Reads this host's entry in its first cluster. Returns KELM_NOT_FOUND only if there is no entry, and
    /// KELM_NOT_READY if there may be one that the cluster's directory hasn't loaded yet.
    static KELM_ReturnStatus Read(QuilmFullEntry& entry, DecommissionRecord& record);
    /// Does the same as Read(). On a witness, also completes a requested decommissioning, because the kernel doesn't
    /// process the entries of witnesses.
    KELM_ReturnStatus ReadProgress(QuilmFullEntry& entry, DecommissionRecord& record) const;

    /// Returns the name of another host whose decommissioning the kernel is still canceling. Returns an empty string if
    /// there is none, or if the entries can't be read. Ignores hosts that aren't alive.
    std::string FindCancelingHost() const;

    bool IsWitness() const;
    /// Makes the current write and all later ones fail immediately. Call this on shutdown, because the directory may no
    /// longer respond.
    void Stop() { _context->Stop(); }

private:
    /// Returns the host's name, or its uuid if the directory doesn't contain the name.
    static std::string GetHostName(const PEXAUUID& node);
    KELM_ReturnStatus WitnessProcessNodeDecomUpdate(QuilmFullEntry& entry, DecommissionRecord& record) const;

    const Welmo::Ref<KelmCtl::Pexa::PexaInfo> _kernel;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    const Welmo::Ref<QUILMContext> _context{new QUILMContext};
};

}  // namespace Hostsvc
