#include "provider/vm_metadata/query.h"

#include <vector>

#include "platform/base_types/faults.h"
#include "platform/directory/container_id.h"
#include "platform/directory/quilm.h"
#include "platform/kernel_control/info_datastore.h"
#include "platform/object_framework/base_faults.h"
#include "provider/directory/entries.h"
#include "provider/directory/object_state.h"
#include "provider/directory/quilm_util.h"
#include "provider/directory/vm_path.h"
#include "provider/util/kernel_status.h"

namespace Pexa::PyQuilmUtil {

using Ardel::Fault::SystemError;
using PexaQuilmUtil::kVolumes;
using PexaQuilmUtil::QuilmUtil;
using Welmo::Ref;
using Welmo::Service::Logger;

namespace {

/// Logs an error and returns a fault with the same text.
Ref<SystemError> MakeFault(const Logger& logger, const char* operation, const char* what, KELM_ReturnStatus status) {
    Ref<SystemError> fault(new SystemError);
    fault->reason = std::string(what) + KelmStatusToString(status);
    logger.Log(Welmo::LEVEL_ERROR, "MDMgr : %1: %2", operation, fault->reason);
    return fault;
}

/// Returns the metadata from a stored text, "id;metadata". The stored id can differ from `vmId`, because there are
/// several ways to name a datastore. Therefore, this function searches the text for the file's name, which is the same
/// in both. If the name isn't found, SplitAtSemicolon() splits the text.
std::string GetMetadata(const std::string& text, const std::string& vmId) {
    const std::string file = vmId.substr(vmId.rfind('/')) + ";";  // without the datastore and folder
    const size_t found = text.find(file);
    return found != std::string::npos ? text.substr(found + file.size()) : SplitAtSemicolon(text).second;
}

/// Returns the identifier of the datastore that is mounted at `url`. Throws InvalidArgument if `url` isn't the path of
/// one of the product's datastores.
std::string DsUrlToId(const std::string& url) {
    GetLogger().Log(Welmo::LEVEL_VERBOSE, "MDMgr : %1: Datastore URL: %2", "DsUrlToId", url);
    if (!url.starts_with(std::string(kVolumes) + kContainerPrefix))
        Ardel::ThrowInvalidArgument("Bad datastore URL: " + url);
    return url.substr(kVolumes.size(), url.find('/', kVolumes.size()) - kVolumes.size());
}

}  // namespace

Ref<VmMetadataResults> RetrieveMetadata(const Logger& logger, const Ardel::Array<std::string>& vmIds) {
    constexpr const char* kOperation = "RetrieveMetadata";
    const QuilmUtil directory;
    const std::vector<std::string> datastores = KelmCtl::Pexa::PexaUtil::GetPexaContainerIds();
    Ref<VmMetadataResults> results(new VmMetadataResults);
    for (const std::string& vmId : vmIds) {
        logger.Log(Welmo::LEVEL_VERBOSE, "MDMgr : %1: Retrieve %2 metadata", kOperation, vmId);
        PEXAUUID machine{};
        try {
            machine = directory.MapVmId(vmId, datastores);
        } catch (const Ardel::MethodFault::Exception& e) {
            results->push_back(MakeResult(vmId, {}, e.GetFault()));
            continue;
        }
        EntryWalk entry(EntryOf(QUILM_TYPE_HA_METADATA, machine));
        QuilmPayload<QuilmHAMetadata> record;
        KELM_ReturnStatus status = entry.Find();
        if (status != KELM_OK && status != KELM_NOT_FOUND && status != KELM_SHUTTING_DOWN) {
            MakeFault(logger, kOperation, "Error getting HAMD entry: ", status)->Raise();
        }
        if (status == KELM_OK) {
            status = record.Read(*entry);
            if (status != KELM_OK) {
                const auto fault = MakeFault(logger, kOperation, "Error unmarshaling HA metadata: ", status);
                results->push_back(MakeResult(vmId, {}, fault.Get()));
                continue;
            }
        }
        const bool isMissing = record->haMetadata == nullptr;
        const KELM_ReturnStatus ready = isMissing ? CheckClusterReady({}) : KELM_OK;
        if (isMissing && (ready == KELM_OK || ready == KELM_SHUTTING_DOWN)) {
            results->push_back(MakeResult(vmId, {}, new Kor::Fault::NotFound));
        } else if (isMissing || !IsMachineAccessible(machine)) {
            results->push_back(MakeResult(vmId, {}, new Kor::Fault::VmMetadataInaccessibleFault));
        } else {
            results->push_back(MakeResult(vmId, GetMetadata(record->haMetadata, vmId), nullptr));
        }
        logger.Log(Welmo::LEVEL_VERBOSE, "MDMgr : %1: Appending result: %2", kOperation, results->back());
    }
    return results;
}

Ref<VmMetadataResults> RetrieveAllMetadata(const Logger& logger, const std::string& datastoreUrl) {
    constexpr const char* kOperation = "RetrieveAllMetadata";
    logger.Log(Welmo::LEVEL_VERBOSE, "MDMgr : %1: Datastore to get HA metadata: %2", kOperation, datastoreUrl);
    std::vector<std::string> datastores;
    if (!datastoreUrl.empty()) datastores.push_back(DsUrlToId(datastoreUrl));
    const QuilmUtil directory;
    const auto isWanted = [&](const std::string& vmId) {
        if (datastores.empty()) return true;
        try {
            directory.ResolveVmPath(vmId, datastores);
            return true;
        } catch (const Ardel::MethodFault::Exception& e) {
            logger.Log(Welmo::LEVEL_VERBOSE, "MDMgr : %1: vm %2 was not found in %3: %4", kOperation, vmId,
                       datastores.front(), e);
            return false;
        }
    };
    Ref<VmMetadataResults> results(new VmMetadataResults);
    const KELM_ReturnStatus status =
        VisitMetadata(logger, kOperation, [&](const PEXAUUID&, const std::string& vmId, const std::string& metadata) {
            if (isWanted(vmId)) results->push_back(MakeResult(vmId, metadata, nullptr));
        });
    if (status == KELM_SHUTTING_DOWN) {  // the host isn't in a cluster, or has just left one
        results->clear();
    } else if (status != KELM_OK) {
        MakeFault(logger, kOperation, "Error retrieving all metadata: ", status)->Raise();
    }
    logger.Log(Welmo::LEVEL_INFO, "MDMgr : %1: Complete (%2 results)", kOperation, results->size());
    return results;
}

}  // namespace Pexa::PyQuilmUtil
