/*
 * Reads the virtual machines' metadata from the cluster's directory and passes each usable record
 * to a visitor, split into id and metadata. Also creates the result objects for single machines,
 * and keeps the logger for messages outside a request.
 */
#include "provider/vm_metadata/metadata.h"

#include "platform/directory/quilm.h"
#include "provider/directory/entries.h"
#include "provider/directory/entry_subscription.h"
#include "provider/directory/object_state.h"
#include "provider/directory/quilm_util.h"
#include "provider/util/kernel_status.h"

namespace Pexa::PyQuilmUtil {

using Kor::Vm::MetadataManager::VmMetadata;
using Kor::Vm::MetadataManager::VmMetadataResult;
using Welmo::Ref;
using Welmo::Service::Logger;

namespace {

Welmo::AtomicRef<Logger>& GetInstalledLogger() {
    // Never deleted, so the logger can still be used while static objects are destroyed at exit.
    static auto& logger = *new Welmo::AtomicRef<Logger>;
    return logger;
}

}  // namespace

void SetLogger(Logger* logger) {
    if (logger != nullptr) GetInstalledLogger().InstallIfEmpty(logger);
}

// The reference stays usable because an installed logger is never replaced.
const Logger& GetLogger() {
    const Logger* logger = GetInstalledLogger().Get();
    return logger != nullptr ? *logger : *Logger::sDefaultLogger;
}

Ref<VmMetadataResult> MakeResult(const std::string& vmId, const Welmo::Optional<std::string>& metadata,
                                 Ardel::MethodFault* fault) {
    Ref<VmMetadataResult> result(new VmMetadataResult);
    result->vmMetadata = new VmMetadata;
    result->vmMetadata->vmId = vmId;
    result->vmMetadata->metadata = metadata;
    result->error = fault;
    return result;
}

std::pair<std::string, std::string> SplitAtSemicolon(const std::string& text) {
    constexpr std::string_view kFileEnd = ".zelt";
    // Looks for the file ending first, so that semicolons in the path don't split it. In
    // "a;b.zelt;x", the ending is found at 3, so `end` is 8 and the parts are "a;b.zelt" and "x".
    // Without the ending, the first semicolon counts.
    const size_t file = text.find(std::string(kFileEnd) + ";");
    const size_t end = file != std::string::npos ? file + kFileEnd.size() : text.find(';');
    if (end == std::string::npos) return {text, ""};
    return {text.substr(0, end), text.substr(end + 1)};
}

bool IsMachineAccessible(const PEXAUUID& object) {
    // While another node is taking over the object, only the second check succeeds. This happens after a host failure,
    // when the high-availability service needs the metadata to restart the virtual machines on other hosts.
    return PexaQuilmUtil::QuilmUtil().IsObjectAccessible(object) ||
           GetObjectPolicyState(object, GetLogger()).CanBeReached();
}

KELM_ReturnStatus VisitMetadata(const Logger& logger, const char* operation, const MetadataVisitor& visit) {
    const PexaQuilmUtil::QuilmUtil directory;
    EntryWalk machines(AllEntries(QUILM_TYPE_HA_METADATA));
    while (machines.Next()) {
        if (!IsMachineAccessible(machines->uuid)) continue;
        QuilmPayload<QuilmHAMetadata> record;
        // A status other than 0 is an error. It costs only this record, and the walk goes on.
        if (const KELM_ReturnStatus status = record.Read(*machines)) {
            logger.Log(Welmo::LEVEL_ERROR, "MDMgr : %1: Error unmarshaling HA metadata: %2", operation,
                       KelmStatusToString(status) + (" of object " + PexaUuidToText(machines->uuid)));
            continue;
        }
        if (record->haMetadata == nullptr) continue;
        const auto [vmId, metadata] = SplitAtSemicolon(record->haMetadata);
        visit(machines->uuid, vmId, metadata);
    }
    // Next() also returns false after an error, so the status tells whether the walk was complete.
    const KELM_ReturnStatus status = machines.GetStatus();
    // The directory may still be loading even if the walk succeeded. Callers must therefore check
    // the returned status before they act on what `visit` collected.
    if (status == KELM_OK) return CheckClusterReady({});
    // Being in no cluster is a normal state, so it isn't logged as an error.
    if (status != KELM_SHUTTING_DOWN) {
        logger.Log(Welmo::LEVEL_ERROR, "MDMgr : %1: Error retrieving HA metadata: %2", operation,
                   KelmStatusToString(status));
    }
    return status;
}

}  // namespace Pexa::PyQuilmUtil
