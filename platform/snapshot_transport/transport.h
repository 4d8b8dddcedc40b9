// The data-protection transport, which replicates snapshots of virtual machines from another location to this host. A
// consumer registers with it to fetch the metadata files of these machines.
#pragma once

#include <cstddef>
#include <cstdint>

struct DpUuid {
    uint8_t bytes[16];

    bool operator==(const DpUuid&) const = default;
};

constexpr size_t kDpUuidTextSize = 37;
/// Writes the uuid as 8-4-4-4-12 lowercase hexadecimal digits, followed by a zero byte. Truncates the text if `size` is
/// too small.
extern "C" void DpUuid_ToString(const DpUuid* uuid, char* text, size_t size);

/// The status of an operation. Values that aren't listed here are errors, too.
enum DpStatus : int32_t {
    DP_OK = 0,
    DP_FAILED = 1,
    DP_NOT_FOUND = 2,
    DP_END_OF_DATA = 28,  // the read reached the end of the data; the bytes that were read are valid
};

enum DpSyncType : uint32_t { DP_SYNC_FULL = 0, DP_SYNC_DELTA = 1 };

/// The metadata of a virtual machine: the contents and the path of its NVRAM file, and of its configuration file
/// (Zelt).
enum DpKeyType : uint32_t { DP_NVRAM = 0, DP_NVRAM_PATH = 1, DP_ZELT = 2, DP_ZELT_PATH = 3 };

struct DpTransport;
struct DpMetadata;  // a set of named strings
/// A snapshot that is being replicated. The pointer is valid until DpTransport_SyncComplete() is called.
struct DpSyncData;

struct DpTransportSyncSpec {
    uint32_t syncType;
    const DpUuid* entities;  // the virtual machines
    size_t entityCount;
    const DpMetadata* metadata;
};

/// The callbacks of a consumer. The transport calls them on its own threads.
struct DpTransportCallbacks {
    void (*connected)(void* context);
    // The next two callbacks may be null.
    void (*disconnected)(void* context);
    void (*idle)(void* context);

    void (*syncStart)(void* context, DpSyncData* data, const DpTransportSyncSpec& spec);
    /// Asks the consumer to cancel a sync. The consumer may already have completed the sync, but `data` stays valid
    /// until the callback returns.
    int32_t (*syncCancel)(void* context, DpSyncData* data, uint32_t cancelType);
};

extern "C" {

/// Registers a consumer, which is notified of every sync. `callbacks` and `context` must stay valid until the process
/// exits. The flags have no effect.
DpStatus DpTransport_Create(const DpTransportCallbacks* callbacks, const char* name, void* context, uint32_t flags,
                            uint32_t flags2, uint32_t flags3, DpTransport** handle);

DpUuid DpTransport_GetSyncSnapshotId(DpSyncData* data);
void DpTransport_SetSyncConsumerData(DpSyncData* data, void* consumerData);
void* DpTransport_GetSyncConsumerData(DpSyncData* data);
/// Ends a sync. `status` is 0 for success, 1 for canceled, 2 for failed. Takes ownership of `metadata`, which may be
/// null.
void DpTransport_SyncComplete(DpSyncData* data, uint32_t status, DpMetadata* metadata);

/// Returns null if there isn't enough memory.
DpMetadata* DpTransport_CreateMetadata();
void DpTransport_AddMetadataItem(DpMetadata* metadata, const char* key, const char* value);
/// Returns the value with this key, or null if there is none. The string is valid as long as the metadata.
const char* DpTransport_GetMetadataItem(const DpMetadata* metadata, const char* key);

/// Returns how many files of this type a virtual machine has.
uint64_t DpTransport_GetPeFileMetadataCount(DpSyncData* data, const DpUuid* entity, uint32_t keyType);

using DpSizeCallback = void (*)(void* context, DpStatus status, DpSyncData* data, uint32_t keyType,
                                uint64_t collectionIndex, uint64_t size);
using DpReadCallback = void (*)(void* context, DpStatus status, DpSyncData* data, uint64_t offset, uint64_t size);

// The next two functions are asynchronous. They don't call `callback` themselves: one of the transport's threads calls
// it once, with the result.

void DpTransport_GetPeFileMetadataSize(DpSyncData* data, const DpUuid* entity, uint32_t keyType,
                                       uint64_t collectionIndex, DpSizeCallback callback, void* context);
/// May read fewer bytes than `length`.
void DpTransport_ReadPeFileMetadata(DpSyncData* data, const DpUuid* entity, uint32_t keyType, uint64_t collectionIndex,
                                    uint64_t offset, void* buffer, uint64_t length, DpReadCallback callback,
                                    void* context);

}  // extern "C"
