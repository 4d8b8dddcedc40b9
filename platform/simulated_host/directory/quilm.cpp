#include "platform/directory/quilm.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "platform/kernel_control/host_roles.h"
#include "platform/runtime/thread_pool.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/status_gate.h"

using Quilm::Directory;
using Quilm::Entry;

namespace {

std::atomic<int> openHandles{0};

// Passes the call gate, where tests can make a call fail. Returns the status that a test has set, KELM_NOT_INITIALIZED
// if the client isn't open, or KELM_OK.
KELM_ReturnStatus Enter(const char* call, std::string_view subject = {}) {
    const KELM_ReturnStatus status = EnterCFunction(call, subject);
    return status == KELM_OK && openHandles == 0 ? KELM_NOT_INITIALIZED : status;
}

// Does the same for a call about entries of one type. Tests can select the calls for this type.
KELM_ReturnStatus Enter(const char* call, uint8_t type) { return Enter(call, QuilmEntryTypeToString(type)); }

/// Passes the call gate for a query in the host's first cluster. Returns KELM_BAD_PARAM if the query names a cluster,
/// because that requires a call for clusters.
KELM_ReturnStatus EnterFirstCluster(const char* call, const QuilmQuery& query) {
    const KELM_ReturnStatus status = Enter(call, query.type);
    const bool isClusterNamed = !query.cluster.IsZero() || (query.flags & QuilmQuery::kAnyCluster) != 0;
    return status == KELM_OK && isClusterNamed ? KELM_BAD_PARAM : status;
}

/// Keeps a pointer to the cookie of an update whose completion callback a test has suppressed. Only the callback would
/// have freed the cookie, so the leak sanitizer would otherwise report it.
void HoldForever(void* cookie) {
    static std::mutex lock;
    static auto* const held = new std::vector<void*>;
    const std::lock_guard guard(lock);
    held->push_back(cookie);
}

/// Identifies the result of a step of a walk: a hash of the header that was copied to the caller's buffer, or 0 for a
/// full entry. Each step stores its mark at the end of QuilmQuery::position, and the next step compares it. This finds
/// callers that use different functions for the same walk, or that don't pass the last result in their buffer.
using StepMark = uint16_t;

StepMark MarkOf(const void* buffer) {
    const std::string_view header(static_cast<const char*>(buffer), sizeof(QUILMEntryHeader));
    return static_cast<StepMark>(std::hash<std::string_view>{}(header) | 1);
}

/// Finds the next entry of a walk. Returns KELM_BAD_PARAM if `last` isn't the mark of the last step.
KELM_ReturnStatus Step(QuilmQuery& query, int next, StepMark last, Entry& found) {
    StepMark mark = 0;
    std::memcpy(&mark, query.position + Directory::kPositionSize, sizeof mark);
    if (next != 0 && mark != last) return KELM_BAD_PARAM;
    return Directory::Get().Find(query, next != 0, nullptr, found);
}

void SetMark(QuilmQuery& query, StepMark mark) {
    static_assert(Directory::kPositionSize + sizeof mark == sizeof query.position);
    std::memcpy(query.position + Directory::kPositionSize, &mark, sizeof mark);
}

KELM_ReturnStatus CopyOut(const Entry& found, void* buffer, uint32_t length, PEXAUUID* cluster) {
    constexpr uint32_t kHeader = sizeof found.header;
    std::memcpy(buffer, &found.header, kHeader);
    const size_t rest = std::min<size_t>(found.payload.size(), length - kHeader);
    if (rest > 0) std::memcpy(static_cast<uint8_t*>(buffer) + kHeader, found.payload.data(), rest);
    if (cluster != nullptr) *cluster = found.cluster;
    return KELM_OK;
}

KELM_ReturnStatus FindEntry(QuilmQuery* query, int next, void* buffer, uint32_t length, PEXAUUID* cluster) {
    if (length < sizeof(QUILMEntryHeader)) return KELM_BUFFER_TOO_SMALL;
    Entry found;
    if (const KELM_ReturnStatus status = Step(*query, next, MarkOf(buffer), found)) return status;
    CopyOut(found, buffer, length, cluster);
    SetMark(*query, MarkOf(buffer));
    return KELM_OK;
}

KELM_ReturnStatus AllocateFull(const Entry& found, const ExprAllocator* allocator, QUILMEntryHeader** entry) {
    const size_t length = sizeof found.header + found.payload.size();
    void* block = allocator->alloc(allocator->context, length);
    if (block == nullptr) return KELM_NO_MEMORY;
    *entry = static_cast<QUILMEntryHeader*>(block);
    return CopyOut(found, block, static_cast<uint32_t>(length), nullptr);
}

KELM_ReturnStatus FindFull(QuilmQuery* query, int next, const ExprAllocator* allocator, QUILMEntryHeader** entry) {
    Entry found;
    if (const KELM_ReturnStatus status = Step(*query, next, 0, found)) return status;
    SetMark(*query, 0);
    return AllocateFull(found, allocator, entry);
}

KELM_ReturnStatus FindFull(const QUILMEntryHeader* header, const ExprAllocator* allocator, QUILMEntryHeader** entry,
                           const PEXAUUID* cluster) {
    Entry found;
    const KELM_ReturnStatus status = Directory::Get().FindByHeader(*header, cluster, found);
    return status != KELM_OK ? status : AllocateFull(found, allocator, entry);
}

}  // namespace

KELM_ReturnStatus QUILM_Initialize(int, int, uint32_t* handle) {
    static std::atomic<uint32_t> last{0};
    const KELM_ReturnStatus status = EnterCFunction("QUILM_Initialize");
    // KELM_ALREADY_IN_PROGRESS means that other code of this process has opened the client.
    if (status == KELM_OK || status == KELM_ALREADY_IN_PROGRESS) ++openHandles;
    if (status == KELM_OK) *handle = ++last;
    return status;
}

KELM_ReturnStatus QUILM_Deinitialize(uint32_t handle) {
    const KELM_ReturnStatus status = Enter("QUILM_Deinitialize", std::to_string(handle));
    if (status == KELM_OK) --openHandles;
    return status;
}

KELM_ReturnStatus QUILM_FindEntry(QuilmQuery* query, int next, void* buffer, uint32_t length) {
    if (const auto status = EnterFirstCluster("QUILM_FindEntry", *query)) return status;
    return FindEntry(query, next, buffer, length, nullptr);
}

KELM_ReturnStatus QUILM_FindEntryForCluster(QuilmQuery* query, int next, void* buffer, uint32_t length,
                                            PEXAUUID* cluster) {
    if (const auto status = Enter("QUILM_FindEntryForCluster", query->type)) return status;
    return FindEntry(query, next, buffer, length, cluster);
}

KELM_ReturnStatus QUILM_FindFullEntryByQuery(QuilmQuery* query, int next, const ExprAllocator* allocator,
                                             QUILMEntryHeader** entry) {
    if (const auto status = EnterFirstCluster("QUILM_FindFullEntryByQuery", *query)) return status;
    return FindFull(query, next, allocator, entry);
}

KELM_ReturnStatus QUILM_FindFullEntryByQueryForCluster(QuilmQuery* query, int next, const ExprAllocator* allocator,
                                                       QUILMEntryHeader** entry, const PEXAUUID*) {
    if (const auto status = Enter("QUILM_FindFullEntryByQueryForCluster", query->type)) return status;
    return FindFull(query, next, allocator, entry);
}

KELM_ReturnStatus QUILM_FindFullEntryByHeader(const QUILMEntryHeader* header, int, const ExprAllocator* allocator, int,
                                              QUILMEntryHeader** entry) {
    if (const auto status = Enter("QUILM_FindFullEntryByHeader", header->Type())) return status;
    return FindFull(header, allocator, entry, nullptr);
}

KELM_ReturnStatus QUILM_FindFullEntryByHeaderForCluster(const QUILMEntryHeader* header, int,
                                                        const ExprAllocator* allocator, int, QUILMEntryHeader** entry,
                                                        const PEXAUUID* cluster) {
    if (const auto status = Enter("QUILM_FindFullEntryByHeaderForCluster", header->Type())) return status;
    return FindFull(header, allocator, entry, cluster);
}

KELM_ReturnStatus QUILM_ForEachEntry(const QuilmQuery* query, QuilmWalkCallback callback, void* context, int, int,
                                     int) {
    if (const auto status = EnterFirstCluster("QUILM_ForEachEntry", *query)) return status;
    std::vector<QUILMEntryHeader> found;
    KELM_ReturnStatus status = Directory::Get().List(*query, found);
    const auto visit = [&](const QUILMEntryHeader& entry) noexcept { return callback(context, &entry); };
    for (size_t i = 0; i < found.size() && status == KELM_OK; ++i) status = visit(found[i]);
    return status;
}

KELM_ReturnStatus QUILM_Subscribe(const QuilmQuery* query, QuilmCallback callback, void* cookie) {
    if (const auto status = Enter("QUILM_Subscribe", query->type)) return status;
    return Directory::Get().Subscribe(*query, {callback, cookie});
}

KELM_ReturnStatus QUILM_SubscribeForCluster(const QuilmQuery* query, QuilmClusterCallback callback, void* cookie) {
    if (const auto status = Enter("QUILM_SubscribeForCluster", query->type)) return status;
    return Directory::Get().Subscribe(*query, {callback, cookie});
}

KELM_ReturnStatus QUILM_Unsubscribe(const QuilmQuery* query, QuilmCallback callback, void* cookie) {
    if (const auto status = Enter("QUILM_Unsubscribe", query->type)) return status;
    return Directory::Get().Unsubscribe(*query, {callback, cookie});
}

KELM_ReturnStatus QUILM_UnsubscribeForCluster(const QuilmQuery* query, QuilmClusterCallback callback, void* cookie) {
    if (const auto status = Enter("QUILM_UnsubscribeForCluster", query->type)) return status;
    return Directory::Get().Unsubscribe(*query, {callback, cookie});
}

KELM_ReturnStatus QUILM_UpdateEntry(const QUILMEntryHeader* entry, QuilmCallback completion, void* cookie) {
    if (const auto status = Enter("QUILM_UpdateEntry", entry->Type())) return status;
    if (completion == nullptr) return Directory::Get().Update(*entry, nullptr);
    const auto complete = [=](KELM_ReturnStatus outcome) {
        return [=] { completion(cookie, entry, entry->Type(), outcome); };
    };
    if (const auto refused = Enter("QUILM_UpdateEntry.completion", entry->Type())) {
        return Directory::Get().Push(complete(refused));  // the update fails after this function has returned
    }
    const bool isAnswered = Enter("QUILM_UpdateEntry.answer", entry->Type()) == KELM_OK;
    if (!isAnswered) HoldForever(cookie);
    return Directory::Get().Update(*entry, isAnswered ? Quilm::Subscriptions::Call(complete(KELM_OK)) : nullptr);
}

KELM_ReturnStatus QUILM_DeleteEntry(const QUILMEntryHeader* header, int, int) {
    if (const auto status = Enter("QUILM_DeleteEntry", header->Type())) return status;
    return Directory::Get().Delete(*header, {});
}

KELM_ReturnStatus QUILM_DeleteEntryForCluster(const QUILMEntryHeader* header, int, int, const PEXAUUID* cluster) {
    if (const auto status = Enter("QUILM_DeleteEntryForCluster", header->Type())) return status;
    return Directory::Get().Delete(*header, cluster != nullptr ? *cluster : PEXAUUID{});
}

KELM_ReturnStatus QUILM_WaitForEntry(const QuilmQuery* query, uint32_t seconds) {
    if (const auto status = EnterFirstCluster("QUILM_WaitForEntry", *query)) return status;
    // This queue runs all callbacks of the directory, so waiting here would block them all.
    if (Welmo::System::WorkQueue::Current() == Directory::kQueueName) return KELM_WOULD_BLOCK;
    return Directory::Get().WaitForEntry(*query, int64_t{seconds} * 1'000'000);
}

KELM_ReturnStatus QUILM_GetStatusForCluster(const PEXAUUID* cluster, uint32_t* status) {
    if (const auto failure = Enter("QUILM_GetStatusForCluster")) return failure;
    return Directory::Get().GetStatus(*cluster, *status);
}

KELM_ReturnStatus QUILM_RegisterStatusCallbackForCluster(QuilmStatusCallback callback, void* cookie, int, int) {
    if (const auto status = Enter("QUILM_RegisterStatusCallbackForCluster")) return status;
    return Directory::Get().RegisterStatusCallback(callback, cookie);
}

KELM_ReturnStatus QUILM_GetSelfUUID(PEXAUUID* uuid) {
    if (const auto status = Enter("QUILM_GetSelfUUID")) return status;
    return Directory::Get().GetNodeUuid(*uuid);
}

KELM_ReturnStatus QUILM_GetPexaNodeType(const PEXAUUID* cluster, uint32_t* type) {
    if (const auto status = Enter("QUILM_GetPexaNodeType")) return status;
    return Directory::Get().GetNodeType(*cluster, *type);
}

KELM_ReturnStatus QUILM_IsClientNode(const PEXAUUID* cluster, bool* isClient) {
    if (const auto failure = Enter("QUILM_IsClientNode")) return failure;
    uint32_t type = 0;
    const KELM_ReturnStatus status = Directory::Get().GetNodeType(*cluster, type);
    if (status == KELM_OK) *isClient = type == KelmCtl::Pexa::CLIENT_NODE;
    return status;
}
