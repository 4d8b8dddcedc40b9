#include "provider/directory/decommission_entry.h"

#include <cstdio>

#include "platform/kernel_control/decommission.h"

namespace Hostsvc {

using Welmo::Ref;

KELM_ReturnStatus GetDecomStateEntryForCluster(const PEXAUUID& cluster, QuilmFullEntry& entry,
                                               DecommissionRecord& record) {
    const PexaQuilmUtil::QuilmUtil directory;
    QuilmQuery query = OwnEntry(QUILM_TYPE_NODE_DECOM_STATE, kThisHostUuid, cluster);
    const KELM_ReturnStatus status = FindFullEntry(query, 0, entry);
    return status == KELM_OK ? record.Read(*entry) : status;
}

void RecordOpId(QuilmDecomStateEntry& record, const Welmo::Service::Logger& logger) {
    try {
        KelmCtl::Pexa::PexaUtil::RecordOpIdOnDecommission(record);
    } catch (const std::exception& e) {  // the id is only used in the log, so the record is written without it
        logger.Log(Welmo::LEVEL_WARNING, "Failed to record the operation id: %1", e);
    }
}

KELM_ReturnStatus PublishDecomStateEntry(uint8_t entryType, const PEXAUUID& uuid, QuilmDecomStateEntry record,
                                         const Ref<QUILMContext>& context, const Ref<Welmo::Service::Logger>& logger) {
    KELM_ReturnStatus status = KELM_FAILURE;
    RecordOpId(record, *logger);
    try {
        QUILMEntryHeader header{};
        header.uuid = uuid;
        header.owner = kThisHostUuid;
        header.typeByte = entryType;
        status = QuilmUpdateEntry(header, MakePayload(record), context, logger);
    } catch (const std::exception& e) {
        logger->Log(Welmo::LEVEL_ERROR, "Failed to update QUILM decommission state entry: %1", e);
    }
    if (status != KELM_OK) {
        logger->Log(Welmo::LEVEL_ERROR, "Failed to update decommission state entry in QUILM: %1.",
                    KelmStatusToString(status));
    }
    return status;
}

PyCppArdel::OpIdOnStack GetDecomEntryOpIds(const EntryEvent& event, const char* name) {
    char number[9] = "";
    QuilmFullEntry entry;
    DecommissionRecord record;
    if (event.entry != nullptr &&
        QUILM_FindFullEntryByHeaderForCluster(event.entry, 0, &exprDefaultAlloc, 1, entry.Out(), &event.cluster) ==
            KELM_OK &&
        record.Read(*entry) == KELM_OK && record->opId != 0) {
        std::snprintf(number, sizeof number, "%x", record->opId);
        return {name, number};
    }
    return PyCppArdel::OpIdOnStack::ForEvent(name);
}

}  // namespace Hostsvc
