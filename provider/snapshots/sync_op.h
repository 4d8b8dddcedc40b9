// One snapshot's delta sync: brings its machines' metadata files to this host.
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

/// Each file appears whole, in place of one that an earlier sync has brought, or not at all.
class SyncOp : public std::enable_shared_from_this<SyncOp> {
public:
    using Done = std::function<void(SyncStatus status, const SyncResult& result)>;

    SyncOp(std::string snapId, DpSyncData* data, const DpTransportSyncSpec* spec,
           const Welmo::Ref<Welmo::Service::Logger>& logger);

    /// Reads the files, many side by side. `done` is called once, without a lock held, whatever happens.
    void RunSync(const Done& done);
    void Cancel();
    DpSyncData* GetData() const { return _data; }

private:
    using Readers = std::unordered_map<std::string, std::shared_ptr<MetadataReader>>;

    Readers MakeReaders() const;
    /// As many as may run at once, since each holds what it has read of its file.
    void StartReaders();
    /// An empty name stands for no reader.
    void ReaderDone(SyncStatus readerStatus, const std::string& fileName, const std::string& readerName);
    bool CopyMetadataFile(const std::string& fileName, const std::string& newFile) REQUIRES(_lock);

    const std::string _snapId;
    DpSyncData* const _data;
    const DpTransportSyncSpec* const _spec;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    std::string _folder;  // for the files; set before there are readers
    Welmo::System::MutexValue _lock;
    Readers _readers GUARDED_BY(_lock);                   // that haven't ended
    std::vector<std::string> _waiting GUARDED_BY(_lock);  // those that haven't begun either, by name
    bool _isStarting GUARDED_BY(_lock) = false;           // somebody starts readers until no more may run
    std::set<std::string> _fileNames GUARDED_BY(_lock);   // that this sync has written
    SyncResult _result GUARDED_BY(_lock);
    Done _done GUARDED_BY(_lock);
    SyncStatus _status GUARDED_BY(_lock) = SyncStatus::Success;
    bool _isCanceled GUARDED_BY(_lock) = false;
};

}  // namespace PexaService
