#include "platform/snapshot_transport/transport.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <memory>

#include "platform/directory/pexa_uuid.h"
#include "platform/runtime/application.h"
#include "platform/runtime/locks.h"
#include "platform/simulated_host/snapshot_transport.h"
#include "platform/simulated_host/status_gate.h"

using SimulatedHost::FinishedSync;
using SimulatedHost::IncomingSync;
using SimulatedHost::MetadataFile;
using SimulatedHost::ProtectedMachine;
using Welmo::System::MutexValue;
using Welmo::System::ScopedLock;

struct DpTransport {
    DpTransportCallbacks callbacks;
    void* context;
};

struct DpMetadata {
    std::map<std::string, std::string> items{};
};

struct DpSyncData {
    IncomingSync sync;
    DpTransport consumer;
    std::vector<DpUuid> machines{};
    DpMetadata metadata{};
    DpTransportSyncSpec spec{};
    void* consumerData = nullptr;
    bool isStarted = false;           // the consumer's callback syncStart has returned
    std::vector<uint32_t> cancels{};  // cancel requests that arrived before syncStart returned
};

namespace {

using Sync = std::shared_ptr<DpSyncData>;

struct Library {
    MutexValue lock;
    std::vector<std::unique_ptr<DpTransport>> consumers GUARDED_BY(lock);
    std::vector<Sync> running GUARDED_BY(lock);
    std::vector<FinishedSync> finished GUARDED_BY(lock);

    static Library& Get() {
        static auto* const library = new Library;
        return *library;
    }
    /// Returns null if the sync has ended.
    Sync Find(const DpSyncData* data) {
        const ScopedLock guard(lock);
        const auto found = std::ranges::find(running, data, &Sync::get);
        return found != running.end() ? *found : nullptr;
    }
};

void Post(std::function<void()> callback) {
    Welmo::Service::GetApp()->GetThreadPool()->GetWorkQueue({"transport", 16, 4})->Post(std::move(callback));
}

DpUuid ReadUuid(const std::string& text) {
    PEXAUUID uuid{};
    if (!PexaUuidFromText(text, uuid)) throw Welmo::Exception("Invalid uuid: " + text);
    DpUuid result;
    std::memcpy(result.bytes, &uuid, sizeof(result.bytes));
    return result;
}

void Cancel(const Sync& sync, uint32_t cancelType) {
    Post([sync, cancelType] {
        if (Library::Get().Find(sync.get())) {
            sync->consumer.callbacks.syncCancel(sync->consumer.context, sync.get(), cancelType);
        }
    });
}

std::vector<const MetadataFile*> ListFiles(const DpSyncData& data, const DpUuid& machine, uint32_t keyType) {
    const DpKeyType kind = keyType == DP_ZELT || keyType == DP_ZELT_PATH ? DP_ZELT : DP_NVRAM;
    std::vector<const MetadataFile*> files;
    for (size_t i = 0; i < data.machines.size(); ++i) {
        if (data.machines[i] != machine) continue;
        for (const MetadataFile& file : data.sync.machines[i].files) {
            if (file.kind == kind) files.push_back(&file);
        }
    }
    return files;
}

/// Returns the contents or the path of a metadata file, depending on `keyType`. Returns null if there is no such file.
/// Sets `announced` to the size to report to the consumer. Tests can make this size wrong.
const std::string* FindText(const DpSyncData& data, const DpUuid& machine, uint32_t keyType, uint64_t index,
                            uint64_t& announced) {
    const std::vector<const MetadataFile*> files = ListFiles(data, machine, keyType);
    if (index >= files.size()) return nullptr;
    const bool isPath = keyType == DP_ZELT_PATH || keyType == DP_NVRAM_PATH;
    const std::string& text = isPath ? files[index]->path : files[index]->bytes;
    announced = isPath || files[index]->announced == 0 ? text.size() : files[index]->announced;
    return &text;
}

}  // namespace

void DpUuid_ToString(const DpUuid* uuid, char* text, size_t size) {
    if (size == 0) return;
    PEXAUUID same{};
    std::memcpy(&same, uuid->bytes, sizeof(uuid->bytes));
    const size_t length = PexaUuidToText(same).copy(text, size - 1);
    text[length] = '\0';
}

DpStatus DpTransport_Create(const DpTransportCallbacks* callbacks, const char* name, void* context, uint32_t, uint32_t,
                            uint32_t, DpTransport** handle) {
    if (const auto status = EnterCFunction("DpTransport_Create", name)) return static_cast<DpStatus>(status);
    Library& library = Library::Get();
    const ScopedLock guard(library.lock);
    library.consumers.push_back(std::make_unique<DpTransport>(*callbacks, context));
    *handle = library.consumers.back().get();
    return DP_OK;
}

DpUuid DpTransport_GetSyncSnapshotId(DpSyncData* data) {
    EnterCFunction("DpTransport_GetSyncSnapshotId", data->sync.snapshot);
    return ReadUuid(data->sync.snapshot);
}

void DpTransport_SetSyncConsumerData(DpSyncData* data, void* consumerData) {
    EnterCFunction("DpTransport_SetSyncConsumerData", data->sync.snapshot);
    const ScopedLock guard(Library::Get().lock);
    data->consumerData = consumerData;
}

void* DpTransport_GetSyncConsumerData(DpSyncData* data) {
    EnterCFunction("DpTransport_GetSyncConsumerData", data->sync.snapshot);
    const ScopedLock guard(Library::Get().lock);
    return data->consumerData;
}

void DpTransport_SyncComplete(DpSyncData* data, uint32_t status, DpMetadata* metadata) {
    const std::unique_ptr<DpMetadata> given(metadata);
    EnterCFunction("DpTransport_SyncComplete", data->sync.snapshot);
    Library& library = Library::Get();
    const Sync sync = library.Find(data);
    const ScopedLock guard(library.lock);
    if (std::erase(library.running, sync) == 0) return;
    library.finished.push_back({sync->sync.snapshot, status, given ? given->items : DpMetadata{}.items});
}

DpMetadata* DpTransport_CreateMetadata() {
    return EnterCFunction("DpTransport_CreateMetadata") == 0 ? new DpMetadata : nullptr;
}

void DpTransport_AddMetadataItem(DpMetadata* metadata, const char* key, const char* value) {
    if (EnterCFunction("DpTransport_AddMetadataItem", key) == 0) metadata->items[key] = value;
}

const char* DpTransport_GetMetadataItem(const DpMetadata* metadata, const char* key) {
    if (EnterCFunction("DpTransport_GetMetadataItem", key) != 0) return nullptr;
    const auto found = metadata->items.find(key);
    return found != metadata->items.end() ? found->second.c_str() : nullptr;
}

uint64_t DpTransport_GetPeFileMetadataCount(DpSyncData* data, const DpUuid* entity, uint32_t keyType) {
    EnterCFunction("DpTransport_GetPeFileMetadataCount", data->sync.snapshot);
    return ListFiles(*data, *entity, keyType).size();
}

void DpTransport_GetPeFileMetadataSize(DpSyncData* data, const DpUuid* entity, uint32_t keyType,
                                       uint64_t collectionIndex, DpSizeCallback callback, void* context) {
    const auto failure =
        static_cast<DpStatus>(EnterCFunction("DpTransport_GetPeFileMetadataSize", data->sync.snapshot));
    Post([=, machine = *entity, sync = Library::Get().Find(data)] {
        uint64_t size = 0;
        DpStatus status = failure;
        if (status == DP_OK && FindText(*sync, machine, keyType, collectionIndex, size) == nullptr) {
            status = DP_NOT_FOUND;
        }
        callback(context, status, data, keyType, collectionIndex, size);
    });
}

void DpTransport_ReadPeFileMetadata(DpSyncData* data, const DpUuid* entity, uint32_t keyType, uint64_t collectionIndex,
                                    uint64_t offset, void* buffer, uint64_t length, DpReadCallback callback,
                                    void* context) {
    const auto failure = static_cast<DpStatus>(EnterCFunction("DpTransport_ReadPeFileMetadata", data->sync.snapshot));
    Post([=, machine = *entity, sync = Library::Get().Find(data)] {
        if (failure != DP_OK) return callback(context, failure, data, offset, 0);
        uint64_t announced = 0;
        const std::string* text = FindText(*sync, machine, keyType, collectionIndex, announced);
        if (text == nullptr || offset > text->size()) return callback(context, DP_NOT_FOUND, data, offset, 0);
        const uint64_t maxLength =
            sync->sync.maxBytesPerRead != 0 ? std::min(sync->sync.maxBytesPerRead, length) : length;
        const uint64_t size = text->copy(static_cast<char*>(buffer), maxLength, offset);
        const bool isEnd = offset + size == text->size();
        callback(context, isEnd ? DP_END_OF_DATA : DP_OK, data, offset, size + sync->sync.surplusBytes);
    });
}

void SimulatedHost::StartSync(const IncomingSync& incoming) {
    ReadUuid(incoming.snapshot);
    Library& library = Library::Get();
    std::vector<Sync> syncs;
    {
        const ScopedLock guard(library.lock);
        for (const std::unique_ptr<DpTransport>& consumer : library.consumers) {
            const auto sync = std::make_shared<DpSyncData>(incoming, *consumer);
            for (const ProtectedMachine& machine : incoming.machines) sync->machines.push_back(ReadUuid(machine.uuid));
            if (!incoming.target.empty()) sync->metadata.items["targetPath"] = incoming.target;
            sync->spec = {incoming.type, sync->machines.data(), sync->machines.size(), &sync->metadata};
            syncs.push_back(sync);
        }
        library.running.insert(library.running.end(), syncs.begin(), syncs.end());
    }
    for (const Sync& sync : syncs) {
        Post([sync] {
            sync->consumer.callbacks.syncStart(sync->consumer.context, sync.get(), sync->spec);
            std::vector<uint32_t> cancels;
            {
                const ScopedLock guard(Library::Get().lock);
                sync->isStarted = true;
                cancels.swap(sync->cancels);
            }
            for (const uint32_t cancelType : cancels) Cancel(sync, cancelType);
        });
    }
}

void SimulatedHost::CancelSync(const std::string& snapshot, uint32_t cancelType) {
    Library& library = Library::Get();
    std::vector<Sync> syncs;
    {
        const ScopedLock guard(library.lock);
        for (const Sync& sync : library.running) {
            if (sync->sync.snapshot != snapshot) continue;
            if (sync->isStarted) {
                syncs.push_back(sync);
            } else {
                sync->cancels.push_back(cancelType);
            }
        }
    }
    for (const Sync& sync : syncs) Cancel(sync, cancelType);
}

std::vector<FinishedSync> SimulatedHost::ListFinishedSyncs() {
    Library& library = Library::Get();
    const ScopedLock guard(library.lock);
    return library.finished;
}
