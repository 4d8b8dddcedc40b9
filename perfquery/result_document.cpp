#include "perfquery/result_document.h"

#include <random>

#include "perfquery/environment.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/soap_reader.h"
#include "platform/object_framework/soap_writer.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/files.h"
#include "platform/runtime/on_exit.h"
#include "types/versions.h"

namespace PexaPerfQuery {

namespace SystemFactory = Welmo::System::SystemFactory;
using Welmo::Ref;
using Welmo::System::File;
using Welmo::System::FileWriter;

namespace {

constexpr const char* kLogFolder = "/var/run/log";
constexpr const char* kFolder = "/var/run/log/pexaperfquery";
constexpr int kVersion = 15;  // any API version will do, because documents contain the properties of all versions

/// Creates the folder for documents. If a file has the folder's name, deletes it first. Returns false and logs the
/// reason if the folder can't be created.
bool InitPerfQueryDirectory() {
    Log().Log(Welmo::LEVEL_VERBOSE, "Init PexaPerfQuery directory");
    try {
        const Ref<File> folder = SystemFactory::CreateFile(kFolder);
        if (folder->Exists() && !folder->IsDirectory()) folder->Delete();
        if (folder->CreateDirectory(true)) return true;
        Log().Log(Welmo::LEVEL_ERROR, "Failed to create directory: %1, the canonical path of TEKU log path %2: %3",
                  kFolder, kLogFolder, Welmo::System::GetCanonicalPath(kLogFolder));
    } catch (const Welmo::Exception& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Failed to init pexaperfquery directory: %1", e);
    }
    return false;
}

struct Document {
    std::string path;
    Ref<FileWriter> file;
};

/// Creates a file whose name contains the current time in seconds and a random number from 1 to 1000. If this name is
/// already used, tries the other numbers, and then the following seconds.
Document CreateDocument(const std::string& folder) {
    constexpr int kNumbers = 1000;
    const std::int64_t now = Welmo::Clock::UtcMicros() / 1'000'000;
    const int first = static_cast<int>(std::random_device()() % kNumbers);
    for (int tried = 0;; tried++) {
        const std::string path = folder + "/pexaperfquery-" + std::to_string(now + tried / kNumbers) + "-" +
                                 std::to_string((first + tried) % kNumbers + 1);
        try {
            return {path, SystemFactory::CreateFileWriter(path, 1)};
        } catch (const Welmo::FileIOExistsException&) {
            continue;
        }
    }
}

Document CreateDocumentInOwnFolder() {
    Log().Log(Welmo::LEVEL_WARNING, "No temp folder specified, use %1", kFolder);
    try {
        return CreateDocument(kFolder);
    } catch (const Welmo::FileIONotFoundException& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Exception when CreateFileWriter: %1", e);
        if (!InitPerfQueryDirectory()) throw;
        return CreateDocument(kFolder);
    }
}

}  // namespace

std::string WriteResultDocument(Ref<EntityArray> entities, const std::optional<std::string>& folder) {
    const Document document = folder ? CreateDocument(*folder) : CreateDocumentInOwnFolder();
    Welmo::OnExit removal([&] { SystemFactory::CreateFile(document.path)->Delete(); });
    const Ref<FileWriter> writer = Welmo::CreateBufferedWriter(document.file.Get());
    Ardel::SerializeObjectToSoap(entities.Get(), writer.Get(), Pexa::officialVersions[kVersion]);
    writer->Close();
    removal.Dismiss();
    Log().Log(Welmo::LEVEL_INFO, "Wrote soap string to %1", document.path);

    const std::size_t count = entities->size();
    entities = nullptr;
    Log().Log(Welmo::LEVEL_INFO, "Deleted ardl obj with %1 entries", count);
    return document.path;
}

Ref<EntityArray> TakeResultDocument(const std::string& path) {
    Ref<Ardel::Any> value;
    try {
        value = Ardel::DeserializeSoapToObject(SystemFactory::CreateFileReader(path).Get());
    } catch (const Ardel::MethodFault::Exception& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Failed to deserialize from file: %1: %2", path, e.GetFault());
    } catch (const Welmo::Exception& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Failed to deserialize from file: %1", e);
    }
    try {
        SystemFactory::CreateFile(path)->Delete();
    } catch (const Welmo::Exception& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Failed to delete file %1: %2", path, e);
    }
    return Ref<EntityArray>(Ardel::NarrowAnyTo<EntityArray>(value.Get()));
}

}  // namespace PexaPerfQuery
