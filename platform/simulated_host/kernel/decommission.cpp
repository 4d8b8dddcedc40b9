/*
 * Implements the decommissioning helpers of the kernel control interface on the simulated host.
 * Some search, write or delete decommission entries in the cluster directory, others convert
 * operation ids and audit reports or answer questions about versions and features. A witness first
 * has its request marked as done in the caller's entry by WitnessUpdateDecomState();
 * UpdateDecomEntryForClusters() can then publish that same entry to its clusters. Changes to the
 * host go through World::Apply(), and each call passes a gate before it does its work.
 */
#include "platform/kernel_control/decommission.h"

#include <charconv>

#include "platform/directory/decommission_phase.h"
#include "platform/directory/payload_codec.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/kernel_control/hooks.h"
#include "platform/kernel_control/uuids.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/entries.h"
#include "platform/simulated_host/evacuation.h"
#include "platform/simulated_host/kernel/operation.h"
#include "platform/simulated_host/status_gate.h"

namespace KelmCtl::Pexa {

using SimulatedHost::Host;
using SimulatedHost::World;

namespace {

using Schema = PayloadSchema<QuilmDecomStateEntry>;

/// Reads the numbers in the payload of a DISK_DECOM_STATE entry. Returns false if the payload isn't valid.
bool ReadNumbers(const std::vector<uint8_t>& payload, QuilmDecomStateEntry& record) {
    record = {};
    if (ReadPayload(payload, record) != KELM_OK) return false;
    // Frees the text and the lists that were allocated while reading. The members that pointed to
    // them are cleared below, so the caller gets plain numbers and has nothing to release.
    ExprMsh_DeallocStructure(&exprDefaultAlloc, Schema::kFields, &record);
    record.affObjList = record.decomEntityUuids = {};
    record.auditReport = nullptr;
    return true;
}

}  // namespace

bool PexaUtil::FindDiskDecommEntryWithoutUuid(QuilmDecomStateEntry& entry, bool) {
    EnterGate("PexaUtil.FindDiskDecommEntryWithoutUuid");
    QuilmQuery query{};
    query.owner = kThisHostUuid;
    query.type = QUILM_TYPE_DISK_DECOM_STATE;
    query.flags = QuilmQuery::kAnyUuid;
    Quilm::Entry found;
    bool isFound = false;
    // The first lookup starts the search and later ones continue it. Any status other than KELM_OK
    // ends the loop.
    for (bool next = false; Quilm::Directory::Get().Find(query, next, nullptr, found) == KELM_OK; next = true) {
        QuilmDecomStateEntry record;
        if (!ReadNumbers(found.payload, record)) continue;
        // Prefer a disk whose evacuation is still active to one whose evacuation has ended.
        const bool isActive =
            record.decomState != DECOM_NONE && record.decomState != DECOM_FAILED && record.decomState != DECOM_DONE;
        // The first readable entry serves as a fallback until an active one turns up. With phases
        // 5 and then 10, the result is 10; with two ended evacuations, it is the first. The
        // caller's entry stays unchanged if nothing is found.
        if (!isFound || isActive) entry = record;
        isFound = true;
        if (isActive) break;
    }
    return isFound;
}

void PexaUtil::DeleteDiskDecomEntry(const std::string& disk) {
    EnterGate("PexaUtil.DeleteDiskDecomEntry", disk);
    // Brings the uuid into the directory's text form. Text that isn't a uuid throws here, before
    // the state is touched, even if the host has no cluster.
    const std::string uuid = PexaUuidToText(StringToPexaUuid(disk));
    World::Get().Apply([&](Host& state) {
        if (SimulatedHost::GetOwnCluster(state) == nullptr) return;
        SimulatedHost::DeleteOwnEntry(state, QUILM_TYPE_DISK_DECOM_STATE, uuid);
    });
}

void PexaUtil::RecordOpIdOnDecommission(QuilmDecomStateEntry& record) {
    EnterGate("PexaUtil.RecordOpIdOnDecommission");
    const std::string text = HostCtl::Pexa::PexaInfo::getOpIdCallback();
    uint32_t number = 0;
    const char* end = text.data() + text.size();
    const auto [read, error] = std::from_chars(text.data(), end, number, 16);
    // The whole text must be one hexadecimal number of at most 32 bits. Reading "12-ab" stops at
    // the dash, so the id becomes 0 and not 0x12.
    record.opId = error == std::errc() && read == end ? number : 0;
}

bool PexaUtil::ParseAuditReport(const std::string& report, uint32_t& newHosts, uint32_t& newHostsGb,
                                uint32_t& existingHostsGb, std::string& detail) {
    EnterGate("PexaUtil.ParseAuditReport");
    SimulatedHost::EvacuationPlan refused;
    // The caller's variables keep their values if the report can't be read.
    if (!SimulatedHost::ReadAuditReport(report, refused)) return false;
    // The missing space is reported either for new hosts or for the existing ones, never for both:
    // 500 GB with one missing host gives 1, 500 and 0, without a missing host 0, 0 and 500.
    const bool needsHosts = refused.missingHosts != 0;
    newHosts = refused.missingHosts;
    newHostsGb = needsHosts ? refused.missingGb : 0;
    existingHostsGb = needsHosts ? 0 : refused.missingGb;
    detail = refused.blockedBy.empty() ? "" : report;
    return true;
}

void PexaUtil::UpdateDecomEntryForClusters(const QUILMEntryHeader& entry, const std::vector<std::string>& clusters) {
    EnterGate("PexaUtil.UpdateDecomEntryForClusters", clusters);
    const std::vector<uint8_t> payload(entry.Payload(), entry.Payload() + entry.payloadLength);
    World::Get().Apply([&](Host& state) {
        // Copying the header doesn't copy the payload that follows it in memory, which is why the
        // payload is passed on separately.
        QUILMEntryHeader header = entry;
        header.flags |= QUILMEntryHeader::kHealthy;
        for (PEXAUUID* uuid : {&header.uuid, &header.owner}) {
            // The placeholder for this host means nothing to other cluster members, so the
            // directory gets the node's real uuid.
            if (*uuid == kThisHostUuid) *uuid = StringToPexaUuid(state.nodeUuid);
        }
        for (const std::string& cluster : clusters) {
            // Throws for a cluster that the host isn't in. Because this happens inside Apply(),
            // entries already written for earlier clusters are dropped as well.
            const std::string known = SimulatedHost::RequireOwnCluster(state, cluster).uuid;
            SimulatedHost::WriteEntry(state, StringToPexaUuid(known), header, payload, true);
        }
    });
}

KELM_ReturnStatus PexaUtil::WitnessUpdateDecomState(QuilmDecomStateEntry& record, QUILMEntryHeader& entry) {
    if (const auto status = EnterForStatus("PexaUtil.WitnessUpdateDecomState")) return status;
    // Repeating the call after a success changes nothing and succeeds again.
    if (record.decomState == DECOM_DONE) return KELM_OK;
    if (record.decomState != DECOM_REQUESTED) return KELM_BAD_PARAM;
    QuilmDecomStateEntry done = record;
    done.decomState = DECOM_DONE;
    uint32_t length = entry.payloadLength;  // the payload's length doesn't depend on the state
    // Overwrites the payload in place, right behind the header, so the entry must be followed by
    // payloadLength writable bytes. The record changes only if this succeeds, which keeps both in
    // step.
    const KELM_ReturnStatus status =
        ExprMsh_MshSingleStructure(Schema::kFields, Schema::kName, &done, &length, &entry + 1);
    if (status == KELM_OK) record = done;
    return status;
}

uint32_t PexaUtil::GetMaxDiskVersionInCluster() {
    EnterGate("PexaUtil.GetMaxDiskVersionInCluster");
    return World::Get().Read()->maxDiskVersion;
}

uint32_t PexaUtil::GetPexaFormatVersionForCluster() {
    EnterGate("PexaUtil.GetPexaFormatVersionForCluster");
    return World::Get().Read()->formatVersion;
}

bool PexaUtil::IsPexaFeatureEnabled(KernelFeature feature) {
    const std::string number = std::to_string(feature);
    EnterGate("PexaUtil.IsPexaFeatureEnabled", number);
    const World::Snapshot host = World::Get().Read();
    const auto found = host->switches.find("feature" + number);
    // A feature counts as enabled unless its switch is stored as false. Feature 12, for example,
    // is looked up as "feature12".
    return found == host->switches.end() || found->second;
}

// The simulated kernel has nothing to do when a host enters maintenance mode.
void PexaUtil::OnPexaHostEnterMaintenanceMode(size_t) { EnterGate("PexaUtil.OnPexaHostEnterMaintenanceMode"); }

}  // namespace KelmCtl::Pexa
