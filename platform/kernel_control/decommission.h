// The storage kernel's functions for decommissioning hosts and disks, which means evacuating their data before they are
// taken out of use.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "platform/directory/entry.h"
#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_records.h"

/// The predicted result of decommissioning a host or disk in one evacuation mode.
struct PexaWhatIfSection {
    uint8_t outcome;            // 1: it would succeed; 0: it would fail, and only the next two fields are set
    uint64_t extraSpaceNeeded;  // bytes of free space that the cluster lacks
    uint8_t failedForObjects;   // 1 if it would fail because objects are already inaccessible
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

extern "C" {

/// Predicts for each evacuation mode what would happen to data if this host or one of its disks were decommissioned.
/// `uuid` identifies the host, one of its disks, or a single object to check. The caller must zero `result` before the
/// call, and free it with PexaWhatIf_DecomDestroy(). Returns KELM_NOT_FOUND if the uuid is unknown.
KELM_ReturnStatus PexaWhatIf_Decom(uint64_t handle, const PEXAUUID* uuid, PexaWhatIfResult* result);
/// Frees the lists of objects in the result.
void PexaWhatIf_DecomDestroy(PexaWhatIfResult* result);

}  // extern "C"

// All functions in this namespace throw PexaCtlException on failure, except those that return a status.
namespace KelmCtl::Pexa::PexaUtil {

/// Finds the decommissioning record of one of this host's disks. Prefers a disk whose evacuation is still in progress.
/// Copies only the record's numbers to `entry`, so the caller has nothing to free. Returns false and leaves `entry`
/// unchanged if there is no such record.
bool FindDiskDecommEntryWithoutUuid(QuilmDecomStateEntry& entry, bool flag);
/// Deletes the decommissioning record of the disk with this storage uuid. Does nothing if there is none.
void DeleteDiskDecomEntry(const std::string& disk);

/// Stores the calling thread's operation id in the record. Stores 0 if the id isn't a hexadecimal number.
void RecordOpIdOnDecommission(QuilmDecomStateEntry& record);
/// Parses the report that explains why a host's data could not be evacuated. If the cluster lacks hosts or space, the
/// results say either how many new hosts it needs, and how many GB these must have, or how many GB its existing hosts
/// need. The other results are 0. If the report gives another reason, `detail` explains it. Returns false if the text
/// isn't such a report.
bool ParseAuditReport(const std::string& report, uint32_t& newHosts, uint32_t& newHostsGb, uint32_t& existingHostsGb,
                      std::string& detail);

/// Writes the full entry (the header and its payload) to the directory of each of these clusters. This host must be a
/// node of all of them.
void UpdateDecomEntryForClusters(const QUILMEntryHeader& entry, const std::vector<std::string>& clusters);
/// Marks a requested decommissioning of a witness as done, because a witness holds no data to evacuate. Changes both
/// `record` and `entry`, a full directory entry whose payload is the same record. Returns KELM_OK if the caller should
/// write the entry to the directory.
KELM_ReturnStatus WitnessUpdateDecomState(QuilmDecomStateEntry& record, QUILMEntryHeader& entry);

uint32_t GetMaxDiskVersionInCluster();
uint32_t GetPexaFormatVersionForCluster();

/// Features that some versions of the kernel lack. The values are the kernel's own numbers for them.
enum KernelFeature : int {
    FEATURE_RESYNC_LIMIT = 15,
    FEATURE_GRACEFUL_CANCEL = 16,  // the kernel can cancel the decommissioning of a host gracefully
    FEATURE_WHAT_IF = 17,          // the kernel can predict what a decommissioning would do
    FEATURE_METRICS = 34,
};
bool IsPexaFeatureEnabled(KernelFeature feature);

/// Notifies the kernel that a host has entered maintenance mode. `members` is the number of hosts in its cluster.
void OnPexaHostEnterMaintenanceMode(size_t members);

}  // namespace KelmCtl::Pexa::PexaUtil
