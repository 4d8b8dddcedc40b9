// Reads and writes the directory entries that record the decommissioning of hosts and disks.
#pragma once

#include "platform/directory/decommission_phase.h"
#include "platform/directory/quilm.h"
#include "platform/interpreter_bridge/op_id.h"
#include "platform/runtime/log.h"
#include "provider/directory/entries.h"
#include "provider/directory/entry_subscription.h"
#include "provider/directory/pending_call.h"
#include "provider/directory/quilm_util.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using DecommissionRecord = QuilmPayload<QuilmDecomStateEntry>;

/// Reads this host's decommissioning entry in one cluster, and the entry's record. A zero `cluster` means the host's
/// first cluster. Returns KELM_NOT_FOUND if there is no entry.
KELM_ReturnStatus GetDecomStateEntryForCluster(const PEXAUUID& cluster, QuilmFullEntry& entry,
                                               DecommissionRecord& record);

/// Calls `visit` with the header and the record of each entry that the query selects, until `visit` returns false. Logs
/// and skips entries that can't be read. Returns KELM_OK, or the status with which the walk failed.
template <class Visit>
KELM_ReturnStatus VisitDecommissionEntries(const QuilmQuery& query, const Welmo::Service::Logger& logger,
                                           const Visit& visit) {
    const PexaQuilmUtil::QuilmUtil directory;
    EntryWalk entries(query);
    while (entries.Next()) {
        DecommissionRecord record;
        if (const KELM_ReturnStatus status = record.Read(*entries)) {
            logger.Log(Welmo::LEVEL_ERROR, "Failed to unmarshal QUILM decommission state entry: %1",
                       KelmStatusToString(status));
            continue;
        }
        if (!visit(*entries, *record)) return KELM_OK;
    }
    return entries.GetStatus();
}

/// Stores the calling thread's operation id in the record. Logs failures, and throws no exceptions.
void RecordOpId(QuilmDecomStateEntry& record, const Welmo::Service::Logger& logger);

/// Writes the decommissioning record of this host, or of one of its disks, to the directory of the host's first
/// cluster. Waits for the result in the same way as QuilmUpdateEntry(). Logs failures, and throws no exceptions.
KELM_ReturnStatus PublishDecomStateEntry(uint8_t entryType, const PEXAUUID& uuid, QuilmDecomStateEntry record,
                                         const Welmo::Ref<QUILMContext>& context,
                                         const Welmo::Ref<Welmo::Service::Logger>& logger);

/// Sets the calling thread's operation id, which appears in its log lines, until the returned object is destroyed. The
/// id consists of `name` and the id of the operation that wrote the event's entry. If that id is unknown, does the same
/// as OpIdOnStack::ForEvent().
PyCppArdel::OpIdOnStack GetDecomEntryOpIds(const EntryEvent& event, const char* name);

}  // namespace Hostsvc
