// Runs a delta sync, which copies the metadata files of a snapshot's virtual machines to this host.
#pragma once

#include <functional>
#include <memory>
#include <set>
#include <string>
#include <unordered_map>

#include "platform/runtime/locks.h"
#include "provider/snapshots/metadata_reader.h"

namespace PexaService {

using SyncResult = std::unordered_map<std::string, std::string>;

/// The delta sync of one snapshot. Each file is written under a temporary name. When it is complete, it gets its final
/// name, and replaces the file from an earlier sync.
class SyncOp : public std::enable_shared_from_this<SyncOp> {
public:
    using Done = std::function<void(SyncStatus status, const SyncResult& result)>;

    SyncOp(std::string snapId, DpSyncData* data, const DpTransportSyncSpec* spec,
           const Welmo::Ref<Welmo::Service::Logger>& logger);

    /// Starts copying the files, several at a time. `done` is called exactly once, even after a failure, and without a
    /// lock held.
    void RunSync(const Done& done);
    void Cancel();
    DpSyncData* GetData() const { return _data; }

private:
    using Readers = std::unordered_map<std::string, std::shared_ptr<MetadataReader>>;

    Readers MakeReaders() const;
    /// Starts waiting readers until 64 are running. Their number is limited because each one keeps a part of its file
    /// in memory.
    void StartReaders();
    /// Handles the end of a reader. An empty `readerName` means that the sync has failed before it started any readers.
    void ReaderDone(SyncStatus readerStatus, const std::string& fileName, const std::string& readerName);
    bool CopyMetadataFile(const std::string& fileName, const std::string& newFile) REQUIRES(_lock);

    const std::string _snapId;
    DpSyncData* const _data;
    const DpTransportSyncSpec* const _spec;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    std::string _folder;  // target folder, set before any reader is created
    Welmo::System::MutexValue _lock;
    Readers _readers GUARDED_BY(_lock);                   // readers that haven't ended
    std::vector<std::string> _waiting GUARDED_BY(_lock);  // names of the readers that haven't started
    bool _isStartingReaders GUARDED_BY(_lock) = false;    // a thread is in StartReaders()
    std::set<std::string> _fileNames GUARDED_BY(_lock);   // files that this sync has written
    SyncResult _result GUARDED_BY(_lock);
    Done _done GUARDED_BY(_lock);
    SyncStatus _status GUARDED_BY(_lock) = SyncStatus::Success;
    bool _isCanceled GUARDED_BY(_lock) = false;
};

}  // namespace PexaService
