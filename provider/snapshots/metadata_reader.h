// Copies one metadata file of a virtual machine whose snapshot is being replicated to this host.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/runtime/files.h"
#include "platform/runtime/log.h"
#include "platform/snapshot_transport/transport.h"

namespace PexaService {

/// The result of replicating a snapshot or reading a file.
enum class SyncStatus : uint32_t { Success = 0, Cancelled = 1, Failed = 2 };

/// Copies a metadata file in chunks. Each step runs in the transport library's callback for the previous step. Writes
/// the file in pieces of 1 to 2 MB, so that a large file doesn't fill the memory.
class MetadataReader : public std::enable_shared_from_this<MetadataReader> {
public:
    /// Called when the reader has ended. `fileName` is the file's name at its source, without folders.
    using Completion = std::function<void(SyncStatus status, const std::string& fileName)>;

    /// Creates a reader that copies one file of the virtual machine `entity` to `newFile`, and creates the folder of
    /// `newFile` if necessary. The key types select the file. `name` identifies the reader in the log.
    MetadataReader(DpSyncData* data, const DpUuid& entity, DpKeyType pathKeyType, DpKeyType contentKeyType,
                   std::string name, std::string newFile, const Welmo::Ref<Welmo::Service::Logger>& logger);

    /// Starts reading. `completion` is called exactly once, usually on another thread.
    void Start(const Completion& completion);
    /// Stops the reader as soon as the current read has ended.
    void Cancel() { _isCanceled = true; }

private:
    static void OnSize(void* context, DpStatus status, DpSyncData* data, uint32_t keyType, uint64_t index,
                       uint64_t size);
    static void OnRead(void* context, DpStatus status, DpSyncData* data, uint64_t offset, uint64_t size);

    /// Calls `step`. If it throws an exception, the reader fails.
    template <class Function>
    void Run(const Function& step);
    void RequestSize(DpKeyType keyType);
    void BeginPath(DpStatus status, uint64_t size);
    void BeginContent(DpStatus status, uint64_t size);
    void ReadNext();
    void HandleBytes(DpStatus status, uint64_t offset, uint64_t size);
    void WriteOut();
    void EndItem();
    void Finish(SyncStatus status);

    bool IsReadingPath() const { return _keyType == _pathKeyType; }

    DpSyncData* const _data;
    const DpUuid _entity;
    const DpKeyType _pathKeyType;
    const DpKeyType _contentKeyType;
    const std::string _name;
    const std::string _newFile;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    std::atomic<bool> _isCanceled{false};

    // Only the current step uses the following members, so they need no lock.
    Completion _completion;
    DpKeyType _keyType;  // either _pathKeyType or _contentKeyType
    uint64_t _totalSize = 0;
    uint64_t _bytesRead = 0;
    std::vector<char> _buffer;  // the last chunk that was read
    std::string _path;
    std::string _unwritten;
    Welmo::Ref<Welmo::System::FileWriter> _writer;
};

}  // namespace PexaService
