/*
 * Copies the files of a sync with parallel readers. RunSync() creates the readers and
 * StartReaders() starts as many as are allowed. Each one that ends comes back through
 * ReaderDone(), which puts its file in place and then either makes room for the next reader or
 * reports the result. Their shared state is guarded by _lock, but readers are started without
 * holding it. The object must be owned by a std::shared_ptr, because the callbacks of started
 * readers keep it alive.
 */
#include "provider/snapshots/sync_op.h"

#include <utility>

#include "platform/runtime/on_exit.h"

namespace PexaService {

using Welmo::System::ScopedLock;

SyncOp::SyncOp(std::string snapId, DpSyncData* data, const DpTransportSyncSpec* spec,
               const Welmo::Ref<Welmo::Service::Logger>& logger)
    : _snapId(std::move(snapId)), _data(data), _spec(spec), _logger(logger) {
    _logger->Log(Welmo::LEVEL_VERBOSE, "Added sync operation");
}

void SyncOp::RunSync(const Done& done) {
    _logger->Log(Welmo::LEVEL_INFO, "Starting delta sync operation for snapId %1", _snapId);
    {
        // Stored first, because the failures below also report through ReaderDone(), which takes
        // the callback from here.
        const ScopedLock guard(_lock);
        _done = done;
    }
    Readers readers;
    try {
        const char* target = DpTransport_GetMetadataItem(_spec->metadata, "targetPath");
        if (target != nullptr) _folder = std::string(target) + "/" + _snapId + "/";
        readers = MakeReaders();
        // A missing target matters only if there are files to copy. Without files, the branch
        // below reports the failure with its additional failSync entry.
        if (!readers.empty() && target == nullptr) throw Welmo::Exception("The sync has no target folder");
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Delta sync operation for snapId %1 failed: %2", _snapId, e);
        return ReaderDone(SyncStatus::Failed, "", "");
    }
    {
        const ScopedLock guard(_lock);
        // All readers are listed before the first one starts. Otherwise an early one could end,
        // find _readers empty and report the result too soon.
        _readers = readers;
        if (readers.empty()) _result["failSync"] = "";
        for (const auto& [name, reader] : readers) _waiting.push_back(name);
    }
    if (readers.empty()) {
        _logger->Log(Welmo::LEVEL_ERROR, "No metadata readers found, delta sync operation failed.");
        return ReaderDone(SyncStatus::Failed, "", "");
    }
    StartReaders();
}

void SyncOp::StartReaders() {
    constexpr size_t kMaxReaders = 64;
    {
        const ScopedLock guard(_lock);
        // ReaderDone() calls this method too, even from the loop below. Such a nested call returns
        // here, and the loop itself picks up the free place.
        if (std::exchange(_isStartingReaders, true)) return;
    }
    for (;;) {
        std::string name;
        std::shared_ptr<MetadataReader> reader;
        {
            const ScopedLock guard(_lock);
            // Checks for work and updates the flag under one lock, so a reader that ends meanwhile
            // is either noticed here or starts the next one itself. With 200 readers and 136
            // waiting, 64 are running and the loop stops. When one ends, 199 - 136 = 63 lets
            // another start.
            _isStartingReaders = !_waiting.empty() && _readers.size() - _waiting.size() < kMaxReaders;
            if (!_isStartingReaders) return;
            name = _waiting.back();
            _waiting.pop_back();
            if (!_isCanceled) reader = _readers.at(name);
        }
        if (!reader) {
            // After a cancellation, a waiting reader must still be removed from _readers, or the
            // sync would never report its end.
            ReaderDone(SyncStatus::Cancelled, "", name);
            continue;
        }
        reader->Start([self = shared_from_this(), name](SyncStatus status, const std::string& fileName) {
            self->ReaderDone(status, fileName, name);
        });
    }
}

SyncOp::Readers SyncOp::MakeReaders() const {
    struct Kind {
        const char* found;
        const char* suffix;
        DpKeyType path;
        DpKeyType content;
    };
    Readers readers;
    for (size_t i = 0; i < _spec->entityCount; ++i) {
        const DpUuid& entity = _spec->entities[i];
        char uuid[kDpUuidTextSize];
        DpUuid_ToString(&entity, uuid, sizeof(uuid));
        for (const Kind& kind : {Kind{"Got %1 zelt metadata file.", "-zeltReader", DP_ZELT_PATH, DP_ZELT},
                                 Kind{"Got %1 nvram metadata file", "-nvramReader", DP_NVRAM_PATH, DP_NVRAM}}) {
            const uint64_t count = DpTransport_GetPeFileMetadataCount(_data, &entity, kind.path);
            _logger->Log(Welmo::LEVEL_VERBOSE, kind.found, count);
            if (count == 0) continue;
            const std::string name = std::string(uuid) + kind.suffix;
            readers[name] = std::make_shared<MetadataReader>(_data, entity, kind.path, kind.content, name,
                                                             _folder + "." + name, _logger);
        }
    }
    return readers;
}

void SyncOp::Cancel() {
    const ScopedLock guard(_lock);
    _isCanceled = true;
    // This call must not wait for the reader to end, because the reader's callback needs the lock
    // held here.
    for (const auto& [name, reader] : _readers) reader->Cancel();
}

void SyncOp::ReaderDone(SyncStatus readerStatus, const std::string& fileName, const std::string& readerName) {
    Done done;
    SyncStatus status{};
    SyncResult result;
    bool isLast = false;
    {
        const ScopedLock guard(_lock);
        const std::string newFile = _folder + "." + readerName;
        // A cancellation replaces an earlier failure and skips the copy. A failure otherwise
        // stays, since a later success doesn't reset the status.
        if (_isCanceled) {
            _status = SyncStatus::Cancelled;
        } else if (readerStatus != SyncStatus::Success || !CopyMetadataFile(fileName, newFile)) {
            _status = SyncStatus::Failed;
        }
        const Welmo::OnExit cleanUp([&] {
            // Runs before the lock is released, and so before the result is reported. With an
            // empty reader name, the path would be the target folder itself.
            if (!readerName.empty()) Welmo::System::File(newFile).Delete();
        });
        _readers.erase(readerName);
        isLast = _readers.empty();
        if (isLast) {
            _logger->Log(Welmo::LEVEL_VERBOSE, "All readers are completed.");
            _result[_snapId] = _status == SyncStatus::Failed ? "failSync" : "successSync";
            done.swap(_done);
            status = _status;
            result = _result;
        }
    }
    if (!isLast) return StartReaders();
    if (done) done(status, result);
}

bool SyncOp::CopyMetadataFile(const std::string& fileName, const std::string& newFile) {
    _logger->Log(Welmo::LEVEL_VERBOSE, "Copying metadata file under folder %1", _folder);
    try {
        if (fileName.empty() || fileName == "." || fileName == "..") {
            throw Welmo::Exception("Invalid file name \"" + fileName + "\"");
        }
        // The set starts empty for each sync, so a file from an earlier sync can be replaced, but
        // a/vm.zelt and b/vm.zelt of two machines conflict.
        if (!_fileNames.insert(fileName).second) {
            throw Welmo::Exception("The sync has two files named " + fileName);
        }
        Welmo::System::ReplaceFile(newFile, _folder + fileName);
        _logger->Log(Welmo::LEVEL_VERBOSE, "Copying done for %1", _folder + fileName);
        return true;
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Copying metadata file failed with exception %1", e);
        return false;
    }
}

}  // namespace PexaService
