// Reads the metadata that the high-availability service stores for each virtual machine. The metadata is a short text.
// It is stored as "id;metadata" with the object that contains the machine's files, and published in the cluster's
// directory.
#pragma once

#include <functional>
#include <string>
#include <utility>

#include "platform/base_types/virtual_machines.h"
#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/pexa_uuid.h"
#include "platform/object_framework/array.h"
#include "platform/object_framework/faults.h"
#include "platform/runtime/log.h"

namespace Pexa::PyQuilmUtil {

using VmMetadataInputs = Ardel::DataArray<Kor::Vm::MetadataManager::VmMetadataInput>;
using VmMetadataResults = Ardel::DataArray<Kor::Vm::MetadataManager::VmMetadataResult>;

/// Sets the logger that GetLogger() returns. Does nothing if a logger is already set, or if `logger` is null.
void SetLogger(Welmo::Service::Logger* logger);
/// Returns the logger for messages that don't belong to a caller's request. This is the default logger until
/// SetLogger() is called.
const Welmo::Service::Logger& GetLogger();

/// Creates the result for one virtual machine. `fault` may be null.
Welmo::Ref<Kor::Vm::MetadataManager::VmMetadataResult> MakeResult(const std::string& vmId,
                                                                  const Welmo::Optional<std::string>& metadata,
                                                                  Ardel::MethodFault* fault);

/// Splits a stored text, "id;metadata", into the virtual machine's id and its metadata. The id is the path of a ".zelt"
/// file, and may contain semicolons before this ending. If the text contains no semicolon, all of it is the id.
std::pair<std::string, std::string> SplitAtSemicolon(const std::string& text);

/// Returns true if the object of a virtual machine is accessible, or is being taken over by another node.
bool IsMachineAccessible(const PEXAUUID& object);

using MetadataVisitor =
    std::function<void(const PEXAUUID& object, const std::string& vmId, const std::string& metadata)>;
/// Calls `visit` for the metadata of each virtual machine whose object is accessible. Logs and skips damaged metadata.
/// `operation` is the name of the calling function, for the log.
///
/// Returns KELM_SHUTTING_DOWN if the host is in no cluster, and another error if the directory can't be read or is
/// still loading.
KELM_ReturnStatus VisitMetadata(const Welmo::Service::Logger& logger, const char* operation,
                                const MetadataVisitor& visit);

}  // namespace Pexa::PyQuilmUtil
