// The short text that high availability keeps with each machine. It stands on the object that the machine's files are
// in, as "machine;text", and the cluster's directory publishes it.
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

/// For what isn't logged on a caller's behalf. The first one stays; null changes nothing.
void SetLogger(Welmo::Service::Logger* logger);
/// The default logger until there is one.
const Welmo::Service::Logger& GetLogger();

/// The fault may be null. Without metadata, the result has none.
Welmo::Ref<Kor::Vm::MetadataManager::VmMetadataResult> MakeResult(const std::string& vmId,
                                                                  const Welmo::Optional<std::string>& metadata,
                                                                  Ardel::MethodFault* fault);

/// A machine's id and its metadata, which are kept as one text: "id;metadata". The id ends with its file's ".zelt", and
/// may have semicolons before that. All is the id when there is no semicolon.
std::pair<std::string, std::string> SplitAtSemicolon(const std::string& text);

/// Whether a machine's text counts: its object can be reached, or is just being taken over by another node.
bool IsMachineAccessible(const PEXAUUID& object);

using MetadataVisitor =
    std::function<void(const PEXAUUID& object, const std::string& vmId, const std::string& metadata)>;
/// Visits the texts of all machines whose objects can be reached. A damaged one is logged and passed over. Returns what
/// the walk failed with, or KELM_OK; it fails too while the directory isn't ready.
KELM_ReturnStatus VisitMetadata(const Welmo::Service::Logger& logger, const char* operation,
                                const MetadataVisitor& visit);

}  // namespace Pexa::PyQuilmUtil
