// The data-protection transport: brings snapshots of virtual machines that another place replicates to this host. A
// consumer fetches the machines' metadata files with it.
#pragma once

#include <cstddef>
#include <cstdint>

struct DpUuid {
    uint8_t bytes[16];

    bool operator==(const DpUuid&) const = default;
};

constexpr size_t kDpUuidTextSize = 37;
/// 8-4-4-4-12 lowercase hexadecimal digits and a zero byte, as far as there is room.
void DpUuid_ToString(const DpUuid& uuid, char* text, size_t size);

/// Other numbers are failures too.
enum DpStatus : int32_t {
    DP_OK = 0,
    DP_FAILED = 1,
    DP_NOT_FOUND = 2,
    DP_END_OF_DATA = 28,  // a read came to the end; its bytes are good
};

enum DpSyncType : uint32_t { DP_SYNC_FULL = 0, DP_SYNC_DELTA = 1 };

/// What is kept of a machine: two kinds of files, and their paths.
enum DpKeyType : uint32_t { DP_NVRAM = 0, DP_NVRAM_PATH = 1, DP_ZELT = 2, DP_ZELT_PATH = 3 };

struct DpTransport;
struct DpMetadata;  // texts by name
/// A snapshot that is being replicated. Lives until DpTransport_SyncComplete.
struct DpSyncData;

struct DpTransportSyncSpec {
    uint32_t syncType;
    const DpUuid* entities;  // the machines
    size_t entityCount;
    const DpMetadata* metadata;
};

/// Called on the transport's own threads.
struct DpTransportCallbacks {
    void (*connected)(void* context);
    // These two may be null.
    void (*disconnected)(void* context);
    void (*idle)(void* context);

    void (*syncStart)(void* context, DpSyncData* data, const DpTransportSyncSpec& spec);
    /// May come when the sync is just over. The data is good until it returns.
    int32_t (*syncCancel)(void* context, DpSyncData* data, uint32_t cancelType);
};

/// Adds a consumer of all syncs. Table and context are used as long as the process lives. The numbers have no effect.
DpStatus DpTransport_Create(const DpTransportCallbacks& callbacks, const char* name, void* context, uint32_t flags,
                            uint32_t flags2, uint32_t flags3, DpTransport** handle);

DpUuid DpTransport_GetSyncSnapshotId(DpSyncData* data);
void DpTransport_SetSyncConsumerData(DpSyncData* data, void* consumerData);
void* DpTransport_GetSyncConsumerData(DpSyncData* data);
/// 0 success, 1 cancelled, 2 failed. Takes the metadata, which may be null.
void DpTransport_SyncComplete(DpSyncData* data, uint32_t status, DpMetadata* metadata);

/// Null when there is no memory.
DpMetadata* DpTransport_CreateMetadata();
void DpTransport_AddMetadataItem(DpMetadata* metadata, const char* key, const char* value);
/// Null: there is none. Lives as long as the metadata.
const char* DpTransport_GetMetadataItem(const DpMetadata* metadata, const char* key);

/// How many files of a kind a machine has.
uint64_t DpTransport_GetPeFileMetadataCount(DpSyncData* data, const DpUuid& entity, uint32_t keyType);

using DpSizeCallback = void (*)(void* context, DpStatus status, DpSyncData* data, uint32_t keyType,
                                uint64_t collectionIndex, uint64_t size);
using DpReadCallback = void (*)(void* context, DpStatus status, DpSyncData* data, uint64_t offset, uint64_t size);

// Both answer once, later, and never inside the call.

void DpTransport_GetPeFileMetadataSize(DpSyncData* data, const DpUuid& entity, uint32_t keyType,
                                       uint64_t collectionIndex, DpSizeCallback callback, void* context);
/// May bring fewer bytes than were asked for.
void DpTransport_ReadPeFileMetadata(DpSyncData* data, const DpUuid& entity, uint32_t keyType, uint64_t collectionIndex,
                                    uint64_t offset, void* buffer, uint64_t length, DpReadCallback callback,
                                    void* context);
