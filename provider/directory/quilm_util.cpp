#include "provider/directory/quilm_util.h"

#include "platform/directory/objects.h"
#include "platform/directory/quilm.h"
#include "platform/kernel_control/decommission.h"
#include "platform/object_framework/base_faults.h"
#include "provider/directory/entries.h"
#include "provider/directory/object_state.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/kernel_status.h"

using Welmo::Service::Logger;

namespace PexaQuilmUtil {

namespace {

[[noreturn]] void ThrowSystemError(const std::string& reason) {
    Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(reason);
}

// Logs the reason, and throws a SystemError fault with it.
[[noreturn]] void Fail(const Logger& logger, const std::string& reason) {
    logger.Log(Welmo::LEVEL_ERROR, "%1", reason);
    ThrowSystemError(reason);
}

}  // namespace

QuilmHandles::QuilmHandles() : _logger(Logger::CreateLogger(Logger::sDefaultLogger, "QUILMUtil")) {
    const KELM_ReturnStatus opened = QUILM_Initialize(1, 0, &_directoryHandle);
    if (opened != KELM_OK) _directoryHandle = kNoHandle;
    if (opened != KELM_OK && opened != KELM_ALREADY_IN_PROGRESS) {
        _logger->Log(Welmo::LEVEL_ERROR, "Error initializing QUILM: %1", KelmStatusToString(opened));
        ThrowSystemError(std::string("The cluster's directory can't be opened: ") + KelmStatusToString(opened));
    }
    _logger->Log(Welmo::LEVEL_TRIVIA, "Initialized QUILM library.");

    if (const KELM_ReturnStatus status = PexaCompliance_Init(&_complianceHandle)) {
        _logger->Log(Welmo::LEVEL_ERROR, "Error initializing PEXA Compliance library: %1", KelmStatusToString(status));
        if (_directoryHandle != kNoHandle) QUILM_Deinitialize(_directoryHandle);
        ThrowSystemError(std::string("The cluster's compliance library can't be opened: ") +
                         KelmStatusToString(status));
    }
    _logger->Log(Welmo::LEVEL_INFO, "Initialized PEXA Compliance library.");
}

QuilmHandles::~QuilmHandles() {
    PexaCompliance_Deinit(_complianceHandle);
    if (_directoryHandle != kNoHandle) QUILM_Deinitialize(_directoryHandle);
}

QuilmHandles* QuilmHandles::GetInstance() {
    static auto& instance = *new Welmo::AtomicRef<QuilmHandles>;
    QuilmHandles* known = instance.Get();
    return known != nullptr ? known : instance.InstallIfEmpty(new QuilmHandles);
}

bool QuilmUtil::IsObjectAccessible(const PEXAUUID& object) const {
    bool accessible = false;
    if (const auto status = PexaCompliance_IsObjectAccessible(GetComplianceHandle(), &object, &accessible))
        _handles->Log().Log(Welmo::LEVEL_ERROR, "Failed to check accessibility state for object '%1': %2",
                            FormatUuidLogArg(&object), KelmStatusToString(status));
    return accessible;
}

bool QuilmUtil::IsObjectDeleted(const PEXAUUID& object, const PEXAUUID& cluster) const {
    return PEXA_IsObjectDeleted(&cluster, &object);
}

KELM_ReturnStatus QuilmUtil::WhatIfDecom(const PEXAUUID& uuid, PexaWhatIfResult& result) const {
    return PexaWhatIf_Decom(GetComplianceHandle(), &uuid, &result);
}

void QuilmUtil::WhatIfDecomDestroy(PexaWhatIfResult& result) const { PexaWhatIf_DecomDestroy(&result); }

void QuilmUtil::GetNuvkoNamesForParent(const PEXAUUID& parent, const PEXAUUID& cluster,
                                       std::vector<NamedObject>& names) const {
    constexpr uint32_t kHidden = 0x4;
    PEXAUUID foundIn;
    HeaderWalk headers(AllEntries(QUILM_TYPE_NUVKO_NAME, cluster), &foundIn);
    while (headers.Next()) {
        QuilmFullEntry entry;
        const KELM_ReturnStatus found =
            QUILM_FindFullEntryByHeaderForCluster(&*headers, 0, &exprDefaultAlloc, 1, entry.Out(), &foundIn);
        if (found == KELM_NOT_FOUND) continue;  // deleted since its header was read
        if (found != KELM_OK) Fail(_handles->Log(), "Cannot retrieve full NUVKO_NAME entry.");
        QuilmPayload<QuilmNuvkoName> name;
        if (name.Read(*entry) != KELM_OK) Fail(_handles->Log(), "Cannot unmarshal NUVKO_NAME entry.");
        if (name->ufn != nullptr && (name->flags & kHidden) == 0 && name->cid == parent &&
            !IsObjectDeleted(name->uuid, foundIn))
            names.emplace_back(PexaUuidToText(name->uuid), name->ufn);
    }
    KELM_ReturnStatus status = headers.GetStatus();
    if (status == KELM_OK) status = CheckClusterReady(cluster, KELM_OK);
    if (status == KELM_OK) return;
    if (status == KELM_SHUTTING_DOWN) return names.clear();  // the host isn't in a cluster, or has just left one
    Fail(_handles->Log(), std::string("Error reading directory entries: ") + KelmStatusToString(status));
}

}  // namespace PexaQuilmUtil
