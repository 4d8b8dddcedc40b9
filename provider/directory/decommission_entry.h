// The directory's records of hosts and disks that are taken out of service.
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

/// This host's entry in one cluster, and its record; a zero uuid means the first one. KELM_NOT_FOUND: there is none.
KELM_ReturnStatus GetDecomStateEntryForCluster(const PEXAUUID& cluster, QuilmFullEntry& entry,
                                               DecommissionRecord& record);

/// Visits the records that the query selects, with their entries' headers, until one answers false. An entry that can't
/// be read is logged and passed over. Returns what the walk failed with, or KELM_OK.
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

/// Puts the calling thread's operation id into the record. Throws nothing.
void RecordOpId(QuilmDecomStateEntry& record, const Welmo::Service::Logger& logger);

/// Writes this host's record, or that of one of its disks, into its first cluster, and waits as QuilmUpdateEntry does.
/// Failures are logged; nothing is thrown.
KELM_ReturnStatus PublishDecomStateEntry(uint8_t entryType, const PEXAUUID& uuid, QuilmDecomStateEntry record,
                                         const Welmo::Ref<QUILMContext>& context,
                                         const Welmo::Ref<Welmo::Service::Logger>& logger);

/// The work for an event of such an entry runs under the event's name and the number of the operation that wrote it.
PyCppArdel::OpIdOnStack GetDecomEntryOpIds(const EntryEvent& event, const char* name);

}  // namespace Hostsvc
