#include "provider/directory/subscription_manager.h"

#include <atomic>
#include <deque>
#include <optional>

#include "platform/kernel_control/host_roles.h"
#include "platform/runtime/log.h"
#include "platform/runtime/thread.h"
#include "provider/directory/entries.h"
#include "provider/util/deferred_work.h"
#include "provider/util/kernel_status.h"

using Welmo::Service::Logger;

namespace {

struct PendingQuilmSubscription {
    uint8_t entryType;
    QuilmClusterCallback callback;
    void* context;
    PEXAUUID owner;
    bool anyOwner;
    bool skipNodeType1Or2;
    bool skipClientClusters;
    int32_t enabledCount;  // number of clusters with this subscription; only used in the directory's callbacks
};

// The directory keeps pointers to these records, so they must not be moved or removed.
std::deque<PendingQuilmSubscription>& Pending() {
    static auto& pending = *new std::deque<PendingQuilmSubscription>;
    return pending;
}

Logger& Log() {
    static const auto& logger = *new Welmo::Ref<Logger>(Logger::CreateLogger(Logger::sDefaultLogger, "SubscrMgr"));
    return *logger;
}

QuilmQuery MakeQuery(uint8_t entryType, const PEXAUUID* owner, const PEXAUUID* uuid, const PEXAUUID& cluster) {
    constexpr uint8_t kSubscription = 0x28;
    QuilmQuery query{};
    if (owner != nullptr) {
        query = uuid != nullptr ? OwnEntry(entryType, *uuid) : OwnEntries(entryType);
        query.owner = *owner;
    } else {
        query = uuid != nullptr ? EntryOf(entryType, *uuid) : AllEntries(entryType);
    }
    query.cluster = cluster;
    return WithFlags(query, kSubscription);
}

KELM_ReturnStatus PendingQuilmSubscriptionCallback(void* cookie, const QUILMEntryHeader* entry, uint32_t entryType,
                                                   PEXAUUID cluster, KELM_ReturnStatus status) {
    auto& record = *static_cast<PendingQuilmSubscription*>(cookie);
    const auto report = [&](const char* text) {
        Log().Log(Welmo::LEVEL_VERBOSE, text, QuilmEntryTypeToString(record.entryType), FormatUuidLogArg(&cluster),
                  record.enabledCount);
    };
    Welmo::System::RunGuarded("SubscrMgr", [&] {
        if (status == KELM_IS_ENABLED) {
            ++record.enabledCount;
            report("ENABLED quilm subscription '%1' for cluster '%2': %3");
        } else if (status == KELM_IS_DISABLED) {
            --record.enabledCount;
            report("DISABLED quilm subscription '%1' for cluster '%2': %3");
        }
        record.callback(record.context, entry, entryType, cluster, status);
    });
    return KELM_OK;
}

/// Returns whether the subscription is wanted in this cluster, or no value if the directory returns an error.
std::optional<bool> IsWanted(const PendingQuilmSubscription& record, const PEXAUUID& cluster) {
    if (record.skipNodeType1Or2) {
        uint32_t nodeType = 0;
        if (const auto status = QUILM_GetPexaNodeType(&cluster, &nodeType)) {
            Log().Log(Welmo::LEVEL_ERROR, "Failed to get QUILM node type for cluster '%1': %2",
                      FormatUuidLogArg(&cluster), KelmStatusToString(status));
            return std::nullopt;
        }
        if (nodeType == KelmCtl::Pexa::WITNESS || nodeType == KelmCtl::Pexa::METADATA_NODE) return false;
    }
    if (record.skipClientClusters) {
        bool isClient = false;
        if (const auto status = QUILM_IsClientNode(&cluster, &isClient)) {
            Log().Log(Welmo::LEVEL_ERROR, "QUILM_IsClientNode %1 fails with %2", FormatUuidLogArg(&cluster),
                      KelmStatusToString(status));
            return std::nullopt;
        }
        if (isClient) {
            Log().Log(Welmo::LEVEL_VERBOSE, "Skip installing subscription %1 on client cluster %2",
                      QuilmEntryTypeToString(record.entryType), FormatUuidLogArg(&cluster));
            return false;
        }
    }
    return true;
}

/// Installs the subscription in the cluster, unless it isn't wanted there. Returns false on failure.
bool InstallPendingQuilmSubscription(PendingQuilmSubscription& record, const PEXAUUID& cluster) {
    const std::optional<bool> isWanted = IsWanted(record, cluster);
    if (!isWanted) return false;
    if (!*isWanted) return true;
    const KELM_ReturnStatus status =
        SubscribeQuilmForCluster(record.entryType, PendingQuilmSubscriptionCallback, &record,
                                 record.anyOwner ? nullptr : &record.owner, nullptr, cluster);
    return status == KELM_OK || status == KELM_EXISTS;
}

template <class Work>
void RetryLater(const Work& work) {
    Welmo::System::RunGuarded("SubscrMgr", [&] {  // scheduling fails during shutdown
        Welmo::Ref<Welmo::System::ScheduledItem> item;
        Pexa::PyPexaCommonUtil::ScheduleTimerWrapper(work, 30s, item);
    });
}

void OnQuilmClusterStatus(void*, uint32_t status, PEXAUUID cluster);

/// Tries again to install the subscriptions in a cluster. Gives up if the host has left the cluster, or if the cluster
/// isn't ready. When the cluster becomes ready, the directory calls OnQuilmClusterStatus().
void RetryInstallation(const PEXAUUID& cluster) {
    uint32_t word = 0;
    const KELM_ReturnStatus status = QUILM_GetStatusForCluster(&cluster, &word);
    if (status == KELM_OK) {
        OnQuilmClusterStatus(nullptr, word, cluster);
    } else if (status != KELM_NOT_FOUND && status != KELM_SHUTTING_DOWN) {
        RetryLater([cluster] { RetryInstallation(cluster); });
    }
}

void OnQuilmClusterStatus(void*, uint32_t status, PEXAUUID cluster) {
    if ((status & kQuilmClusterReady) != kQuilmClusterReady) return;
    bool isComplete = false;
    Welmo::System::RunGuarded("SubscrMgr", [&] {
        int failures = 0;
        for (PendingQuilmSubscription& record : Pending()) {
            if (!InstallPendingQuilmSubscription(record, cluster)) ++failures;
        }
        isComplete = failures == 0;
    });
    if (!isComplete) RetryLater([cluster] { RetryInstallation(cluster); });
}

}  // namespace

std::string ToLogText(const FormatUuidLogArg& argument) { return PexaUuidToText(*argument.uuid); }

KELM_ReturnStatus SubscribeQuilmForCluster(uint8_t entryType, QuilmClusterCallback callback, void* context,
                                           const PEXAUUID* owner, const PEXAUUID* uuid, const PEXAUUID& cluster) {
    const QuilmQuery query = MakeQuery(entryType, owner, uuid, cluster);
    const KELM_ReturnStatus status = QUILM_SubscribeForCluster(&query, callback, context);
    if (status != KELM_OK && status != KELM_EXISTS)
        Log().Log(Welmo::LEVEL_ERROR, "Failed to subscribe to quilm for %1 %2: %3", QuilmEntryTypeToString(entryType),
                  FormatUuidLogArg(&cluster), KelmStatusToString(status));
    return status;
}

void UnsubscribeQuilmForCluster(uint8_t entryType, QuilmClusterCallback callback, void* context, const PEXAUUID* owner,
                                const PEXAUUID* uuid, const PEXAUUID& cluster) {
    const QuilmQuery query = MakeQuery(entryType, owner, uuid, cluster);
    QUILM_UnsubscribeForCluster(&query, callback, context);
}

void AddPendingQuilmSubscription(uint8_t entryType, QuilmClusterCallback callback, void* context, const PEXAUUID* owner,
                                 bool skipNodeType1Or2, bool skipClientClusters) {
    Pending().push_back({entryType, callback, context, owner != nullptr ? *owner : PEXAUUID{}, owner == nullptr,
                         skipNodeType1Or2, skipClientClusters, 0});
}

void RegisterQuilmStatusCallback() {
    static std::atomic<bool> registered{false};
    if (registered) {
        Log().Log(Welmo::LEVEL_VERBOSE, "Already registered quilm status callback.");
        return;
    }
    const KELM_ReturnStatus status = QUILM_RegisterStatusCallbackForCluster(OnQuilmClusterStatus, nullptr, 0, 0);
    if (status == KELM_OK) {
        registered = true;
        Log().Log(Welmo::LEVEL_VERBOSE, "Registered quilm status callback.");
    } else if (status == KELM_EXISTS) {
        Log().Log(Welmo::LEVEL_VERBOSE, "Quilm status callback already exists.");
    } else {
        Log().Log(Welmo::LEVEL_WARNING, "Failed to register quilm status callback: %1", KelmStatusToString(status));
        RetryLater(&RegisterQuilmStatusCallback);
    }
}
