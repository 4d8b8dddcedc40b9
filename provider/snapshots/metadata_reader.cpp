#include "provider/snapshots/metadata_reader.h"

#include <algorithm>
#include <filesystem>
#include <utility>

namespace PexaService {

namespace SystemFactory = Welmo::System::SystemFactory;

namespace {

constexpr uint64_t kCollectionIndex = 0;
constexpr uint64_t kChunkCount = 10;
constexpr uint64_t kMaxChunk = 1 << 20;
constexpr uint64_t kMaxPathLength = 4096;

}  // namespace

MetadataReader::MetadataReader(DpSyncData* data, const DpUuid& entity, DpKeyType pathKeyType, DpKeyType contentKeyType,
                               std::string name, std::string newFile, const Welmo::Ref<Welmo::Service::Logger>& logger)
    : _data(data),
      _entity(entity),
      _pathKeyType(pathKeyType),
      _contentKeyType(contentKeyType),
      _name(std::move(name)),
      _newFile(std::move(newFile)),
      _logger(logger),
      _keyType(pathKeyType) {
    _logger->Log(Welmo::LEVEL_VERBOSE, "Created metadata reader %1", _name);
}

template <class Function>
void MetadataReader::Run(const Function& step) {
    try {
        step();
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Metadata reader %1 failed: %2", _name, e);
        Finish(SyncStatus::Failed);
    }
}

void MetadataReader::Start(const Completion& completion) {
    _completion = completion;
    Run([&] { RequestSize(_pathKeyType); });
}

void MetadataReader::RequestSize(DpKeyType keyType) {
    _keyType = keyType;
    DpTransport_GetPeFileMetadataSize(_data, &_entity, keyType, kCollectionIndex, &OnSize, this);
}

void MetadataReader::OnSize(void* context, DpStatus status, DpSyncData*, uint32_t, uint64_t, uint64_t size) {
    const auto self = static_cast<MetadataReader*>(context)->shared_from_this();
    self->Run([&] { self->IsReadingPath() ? self->BeginPath(status, size) : self->BeginContent(status, size); });
}

void MetadataReader::OnRead(void* context, DpStatus status, DpSyncData*, uint64_t offset, uint64_t size) {
    const auto self = static_cast<MetadataReader*>(context)->shared_from_this();
    self->Run([&] { self->HandleBytes(status, offset, size); });
}

void MetadataReader::BeginPath(DpStatus status, uint64_t size) {
    if (status != DP_OK || size > kMaxPathLength) {
        _logger->Log(Welmo::LEVEL_ERROR,
                     "Failed to read the path size of the metadata file of key type %1 and collection index %2. "
                     "Error: '%3'",
                     uint32_t{_keyType}, kCollectionIndex, status != DP_OK ? std::to_string(status) : "too long");
        return Finish(SyncStatus::Failed);
    }
    _logger->Log(Welmo::LEVEL_VERBOSE,
                 "Path size of the metadata file of key type %1 and collection index %2 is %3 bytes",
                 uint32_t{_keyType}, kCollectionIndex, size);
    _totalSize = size;
    _buffer.resize(size);
    ReadNext();
}

void MetadataReader::BeginContent(DpStatus status, uint64_t size) {
    if (status != DP_OK) {
        _logger->Log(Welmo::LEVEL_VERBOSE, "Failed to get metadata file size, status: %1", int32_t{status});
        return Finish(SyncStatus::Failed);
    }
    _totalSize = size;
    _bytesRead = 0;
    _buffer.resize(std::min(size / kChunkCount + (size % kChunkCount != 0 ? 1 : 0), kMaxChunk));
    ReadNext();
}

void MetadataReader::ReadNext() {
    if (_isCanceled) return Finish(SyncStatus::Cancelled);
    const uint64_t size = std::min(_totalSize - _bytesRead, _buffer.size());
    if (size == 0) return EndItem();
    _logger->Log(Welmo::LEVEL_VERBOSE, "Next chunk size = %1 and total bytes read = %2", size, _bytesRead);
    DpTransport_ReadPeFileMetadata(_data, &_entity, _keyType, kCollectionIndex, _bytesRead, _buffer.data(), size,
                                   &OnRead, this);
}

void MetadataReader::HandleBytes(DpStatus status, uint64_t offset, uint64_t size) {
    const uint64_t asked = std::min(_totalSize - _bytesRead, _buffer.size());
    const bool isValid = (status == DP_OK || status == DP_END_OF_DATA) && size != 0 && size <= asked;
    if (!isValid && IsReadingPath()) {
        _logger->Log(Welmo::LEVEL_ERROR,
                     "Error reading the path of metadata file of key type %1 and collection index %2. Error: '%3'",
                     uint32_t{_keyType}, kCollectionIndex, int32_t{status});
    } else if (!isValid) {
        _logger->Log(Welmo::LEVEL_ERROR,
                     "Read failed for metadata file '%1', read offset %2, size %3 bytes. Error: '%4'", _path, offset,
                     size, int32_t{status});
    }
    if (!isValid) return Finish(SyncStatus::Failed);

    const std::string_view bytes(_buffer.data(), size);
    if (IsReadingPath()) {
        _path += bytes;
    } else {
        _logger->Log(Welmo::LEVEL_VERBOSE, "Read completed for metadata file '%1', read offset %2, size %3 bytes",
                     _path, offset, size);
        _unwritten += bytes;
        if (_unwritten.size() >= kMaxChunk) WriteOut();
    }
    _bytesRead += size;
    ReadNext();
}

void MetadataReader::WriteOut() {
    if (!_writer) {
        const std::string folder = std::filesystem::path(_newFile).parent_path();
        if (!SystemFactory::CreateFile(folder)->CreateDirectory(true)) {
            throw Welmo::FileIOException("Failed to create the folder " + folder);
        }
        _writer = SystemFactory::CreateFileWriter(_newFile);
    }
    _writer->Write(_unwritten);
    _unwritten.clear();
}

void MetadataReader::EndItem() {
    if (!IsReadingPath()) {
        WriteOut();
        _writer->Close();
        return Finish(SyncStatus::Success);
    }
    _path = _path.c_str();  // some sources include the terminating zero byte in the path
    _logger->Log(Welmo::LEVEL_VERBOSE, "Path of metadata file of key type %1 and collection index %2 is '%3'",
                 uint32_t{_keyType}, kCollectionIndex, _path);
    RequestSize(_contentKeyType);
}

void MetadataReader::Finish(SyncStatus status) {
    _writer = nullptr;
    if (const Completion completion = std::exchange(_completion, nullptr)) {
        completion(status, _path.substr(_path.rfind('/') + 1));
    }
}

}  // namespace PexaService
