// Fetches one metadata file of a machine whose snapshot is replicated to this host.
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

/// How a sync, or the reading of a file, has ended.
enum class SyncStatus : uint32_t { Success = 0, Cancelled = 1, Failed = 2 };

/// Writes a large file as its bytes come, so that the size that the other side names costs no memory, and a small one
/// at its end: there may be thousands of readers, but not of open files. Each step runs in the transport's callback for
/// the one before.
class MetadataReader : public std::enable_shared_from_this<MetadataReader> {
public:
    /// The name that the other side has for the file, without folders.
    using Completion = std::function<void(SyncStatus status, const std::string& fileName)>;

    /// The bytes go to `newFile`; its folder is made.
    MetadataReader(DpSyncData* data, const DpUuid& entity, DpKeyType pathKeyType, DpKeyType contentKeyType,
                   std::string name, std::string newFile, const Welmo::Ref<Welmo::Service::Logger>& logger);

    /// The completion is called once, mostly on another thread.
    void Start(const Completion& completion);
    /// It ends with the next bytes.
    void Cancel() { _isCanceled = true; }

private:
    static void OnSize(void* context, DpStatus status, DpSyncData* data, uint32_t keyType, uint64_t index,
                       uint64_t size);
    static void OnRead(void* context, DpStatus status, DpSyncData* data, uint64_t offset, uint64_t size);

    /// What it throws ends the reading.
    template <class Function>
    void Run(const Function& step);
    void AskSize(DpKeyType keyType);
    void BeginPath(DpStatus status, uint64_t size);
    void BeginContent(DpStatus status, uint64_t size);
    void ReadNext();
    void TakeBytes(DpStatus status, uint64_t offset, uint64_t size);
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

    // Of the present step.
    Completion _completion;
    DpKeyType _keyType;  // the path's or the content's
    uint64_t _totalSize = 0;
    uint64_t _bytesRead = 0;
    std::vector<char> _buffer;  // a chunk
    std::string _path;
    std::string _unwritten;
    Welmo::Ref<Welmo::System::FileWriter> _writer;
};

}  // namespace PexaService
