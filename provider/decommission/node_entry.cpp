/*
 * Publishes this host's decommissioning requests in the cluster directory and reads back how far
 * they have got. A data node and a witness take different paths, because on a witness nobody but
 * this code moves a requested decommissioning forward. PublishCancel() builds a new record and
 * sends it through Publish(). ReadProgress() starts with Read() and, on a witness whose request is
 * still pending, computes the next state itself and writes it to the directory. Callers get status
 * codes, and FindCancelingHost() only gives a name to show.
 */
#include "provider/decommission/node_entry.h"

#include <algorithm>

#include "platform/kernel_control/decommission.h"
#include "platform/kernel_control/host_roles.h"
#include "provider/directory/object_state.h"

namespace Hostsvc {

namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

bool NodeEntry::IsWitness() const { return _kernel->GetNodeType() == KelmCtl::Pexa::WITNESS; }

// `record` is a copy, so the changes made here before it is written don't reach the caller's
// record.
KELM_ReturnStatus NodeEntry::Publish(QuilmDecomStateEntry record, const std::string& cluster) const {
    try {
        if (!IsWitness()) {
            return PublishDecomStateEntry(QUILM_TYPE_NODE_DECOM_STATE, kThisHostUuid, record, _context, _logger);
        }
        RecordOpId(record, *_logger);
        const std::vector<uint8_t> payload = MakePayload(record);
        // The buffer consists of 64-bit words, so that the header at its start is aligned, and the
        // size is rounded up to whole words. If header and payload take 101 bytes, (101 + 7) / 8
        // gives 13 words, or 104 bytes. The words start as zero, so header fields that aren't set
        // below are zero too.
        std::vector<uint64_t> entry((sizeof(QUILMEntryHeader) + payload.size() + 7) / 8);
        auto& header = *reinterpret_cast<QUILMEntryHeader*>(entry.data());
        header.uuid = header.owner = kThisHostUuid;
        header.typeByte = QUILM_TYPE_NODE_DECOM_STATE;
        header.payloadLength = static_cast<uint32_t>(payload.size());
        std::ranges::copy(payload, reinterpret_cast<uint8_t*>(&header + 1));
        // A witness can belong to several clusters, so without a named cluster the same entry goes
        // to each cluster in the kernel's list.
        PexaUtil::UpdateDecomEntryForClusters(
            header, cluster.empty() ? _kernel->GetInfoCluster().GetPexaClusterUuidList() : std::vector{cluster});
        return KELM_OK;
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to update QUILM decommission state entry: %1", e);
        return KELM_FAILURE;
    }
}

KELM_ReturnStatus NodeEntry::PublishCancel(const QuilmDecomStateEntry& record) const {
    constexpr uint32_t kMaxVersionWithoutCancel = 6;
    constexpr uint32_t kPhaseWithoutCancel = 7;
    bool isGraceful = false;
    try {
        // The kernel doesn't process the entries of witnesses. If a witness requested a graceful cancel, the other
        // hosts would wait in vain for it to finish.
        isGraceful = !IsWitness() && record.decomState != kPhaseWithoutCancel &&
                     PexaUtil::GetMaxDiskVersionInCluster() > kMaxVersionWithoutCancel &&
                     PexaUtil::IsPexaFeatureEnabled(PexaUtil::FEATURE_GRACEFUL_CANCEL);
    } catch (const std::exception& e) {
        // A failed check doesn't prevent the cancellation: `isGraceful` is still false, so the
        // entry is reset instead.
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to check whether the cluster supports graceful cancels: %1", e);
    }
    QuilmDecomStateEntry cancel{};
    if (isGraceful) {
        // The graceful request keeps the job type and the other fields of the running
        // decommissioning, and changes only its phase. Without a graceful cancel, the record stays
        // zeroed, and phase 0 means that the host is in service.
        cancel = record;
        cancel.decomState = DECOM_CANCEL_REQUESTED;
    }
    return Publish(cancel, "");
}

KELM_ReturnStatus NodeEntry::Read(QuilmFullEntry& entry, DecommissionRecord& record) {
    const KELM_ReturnStatus status = GetDecomStateEntryForCluster({}, entry, record);
    // Only a missing entry needs a closer look. Success and other errors are final.
    if (status != KELM_NOT_FOUND) return status;
    // A directory that isn't ready can't prove that the entry is missing, so its status is
    // returned instead of KELM_NOT_FOUND.
    if (const KELM_ReturnStatus ready = CheckClusterReady({})) return ready;
    // The directory may have finished loading only after the first attempt.
    return GetDecomStateEntryForCluster({}, entry, record);
}

KELM_ReturnStatus NodeEntry::ReadProgress(QuilmFullEntry& entry, DecommissionRecord& record) const {
    const KELM_ReturnStatus status = Read(entry, record);
    if (status != KELM_OK) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to find decom state entry: %1", KelmStatusToString(status));
        return status;
    }
    // Only the requested phase is processed, so polling again after the witness has reached a
    // later phase just returns what was read.
    return record->decomState == DECOM_REQUESTED && IsWitness() ? WitnessProcessNodeDecomUpdate(entry, record) : status;
}

KELM_ReturnStatus NodeEntry::WitnessProcessNodeDecomUpdate(QuilmFullEntry& entry, DecommissionRecord& record) const {
    try {
        const KELM_ReturnStatus status = PexaUtil::WitnessUpdateDecomState(*record, *entry);
        // A failure is written too if it moved the record to DECOM_FAILED, so that later reads see
        // the failed phase. After other errors, the directory keeps its entry. In both cases the
        // caller gets the status of the update, not of the write.
        if (status == KELM_OK || record->decomState == DECOM_FAILED) {
            PexaUtil::UpdateDecomEntryForClusters(*entry, _kernel->GetInfoCluster().GetPexaClusterUuidList());
        }
        return status;
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to process node decommission in witness host withhost exception: %1",
                     e);
        return KELM_FAILURE;
    }
}

std::string NodeEntry::GetHostName(const PEXAUUID& node) {
    QuilmQuery query = OwnEntries(QUILM_TYPE_HOSTNAME);
    query.owner = node;
    QuilmPayload<QuilmHostnameEntry> record;
    // The status is checked first, because `record` may be dereferenced only after a successful
    // read.
    const bool isKnown = ReadEntry(query, record) == KELM_OK && record->hostname != nullptr;
    return isKnown ? record->hostname : PexaUuidToText(node);
}

std::string NodeEntry::FindCancelingHost() const {
    const PexaQuilmUtil::QuilmUtil directory;
    PEXAUUID self{};
    // Without its own uuid, this host couldn't tell its own cancellation from that of another
    // host, so it reports none.
    if (QUILM_GetSelfUUID(&self) != KELM_OK) return "";
    PEXAUUID owner{};
    const KELM_ReturnStatus status = VisitDecommissionEntries(
        AllEntries(QUILM_TYPE_NODE_DECOM_STATE), *_logger,
        [&](const QUILMEntryHeader& entry, const QuilmDecomStateEntry& record) {
            // Ignore hosts that aren't alive, because their entries no longer change.
            const bool isOngoing = IsCanceling(record.decomState) && entry.IsHealthy() && entry.owner != self;
            if (isOngoing) owner = entry.owner;
            return !isOngoing;
        });
    // An error is only logged. If a canceling host was found before the error occurred, its name
    // is still returned.
    if (status != KELM_OK) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to read other hosts' decommission state: %1",
                     KelmStatusToString(status));
    }
    return owner.IsZero() ? "" : GetHostName(owner);
}

}  // namespace Hostsvc
