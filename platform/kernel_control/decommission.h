// Hosts and disks that are taken out of service, as the storage kernel carries it out.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/directory/entry.h"
#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_records.h"

/// What one way of taking something out of service would do.
struct PexaWhatIfSection {
    uint8_t outcome;            // 0: it would fail, and only the next two fields count; 1: it would succeed
    uint64_t extraSpaceNeeded;  // bytes that the cluster lacks
    uint8_t failedForObjects;   // 1: because objects are inaccessible already
    uint64_t bytesToSync;
    PEXAUUID* inaccessibleObjects;
    uint32_t unused0;
    uint32_t inaccessibleCount;
    PEXAUUID* incompliantObjects;
    uint32_t unused1;
    uint32_t incompliantCount;
};
static_assert(sizeof(PexaWhatIfSection) == 64 && offsetof(PexaWhatIfSection, extraSpaceNeeded) == 8 &&
              offsetof(PexaWhatIfSection, failedForObjects) == 16 && offsetof(PexaWhatIfSection, bytesToSync) == 24 &&
              offsetof(PexaWhatIfSection, inaccessibleObjects) == 32 &&
              offsetof(PexaWhatIfSection, inaccessibleCount) == 44 &&
              offsetof(PexaWhatIfSection, incompliantObjects) == 48 &&
              offsetof(PexaWhatIfSection, incompliantCount) == 60);

struct PexaWhatIfResult {
    PexaWhatIfSection noAction;
    PexaWhatIfSection ensureAccessibility;
    PexaWhatIfSection evacuateAllData;
};
static_assert(sizeof(PexaWhatIfResult) == 192);

/// What would happen to the data of this host, of one of its disks, or to one object, if the host or the disk were
/// taken out of service. The result comes in zeroed. KELM_NOT_FOUND: the uuid is none of these.
KELM_ReturnStatus PexaWhatIf_Decom(uint64_t handle, const PEXAUUID* uuid, PexaWhatIfResult* result);
/// Frees the lists of objects.
void PexaWhatIf_DecomDestroy(PexaWhatIfResult* result);

// All throw PexaCtlException, except those that answer a status.
namespace KelmCtl::Pexa::PexaUtil {

/// The record of a disk of this host that is being taken out of service: its numbers only, so there is nothing to free.
/// False: there is none, and the record is untouched.
bool FindDiskDecommEntryWithoutUuid(QuilmDecomStateEntry& entry, bool flag);
/// Of the disk with this storage uuid; nothing when there is none.
void DeleteDiskDecomEntry(const std::string& disk);

/// Notes the calling thread's operation id in the record, as a hexadecimal number, or 0 if it is none.
void RecordOpIdOnDecommission(QuilmDecomStateEntry& record);
/// Reads why a host could not be taken out of service: what the cluster lacks on new hosts and on those it has, or an
/// explanation in words. False: the text is something else.
bool ParseAuditReport(const std::string& report, uint32_t& newHosts, uint32_t& newHostsGb, uint32_t& existingHostsGb,
                      std::string& detail);

/// Writes a full entry into each of these clusters, which this host is a node of.
void UpdateDecomEntryForClusters(const QUILMEntryHeader& entry, const std::vector<std::string>& clusters);
/// On a witness, which holds no data, a requested decommission is complete at once: the record and the full entry,
/// whose payload it is, say so afterwards. 0: they are to be written.
KELM_ReturnStatus WitnessUpdateDecomState(QuilmDecomStateEntry& record, QUILMEntryHeader& entry);

uint32_t GetMaxDiskVersionInCluster();
uint32_t GetPexaFormatVersionForCluster();

/// What some kernels lack, by the number that the kernel knows it by.
enum KernelFeature : int {
    FEATURE_RESYNC_LIMIT = 15,
    FEATURE_GRACEFUL_CANCEL = 16,  // of a host's decommission
    FEATURE_WHAT_IF = 17,          // what a decommission would come to
    FEATURE_METRICS = 34,
};
bool IsPexaFeatureEnabled(KernelFeature feature);

/// A host of a cluster with so many members has gone into maintenance.
void OnPexaHostEnterMaintenanceMode(size_t members);

}  // namespace KelmCtl::Pexa::PexaUtil
