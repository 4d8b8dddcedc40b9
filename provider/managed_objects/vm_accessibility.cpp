// Checks whether the files of virtual machines are accessible.
#include <map>
#include <optional>
#include <string_view>

#include "platform/base_types/faults.h"
#include "platform/base_types/hosts.h"
#include "platform/directory/container_id.h"
#include "platform/object_framework/base_faults.h"
#include "provider/directory/entries.h"
#include "provider/directory/object_state.h"
#include "provider/directory/quilm_util.h"
#include "provider/directory/vm_path.h"
#include "provider/managed_objects/container.h"
#include "provider/managed_objects/system_ex.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using PexaQuilmUtil::kVolumes;
using Welmo::Ref;

namespace {

/// The location of a file: the container id of its datastore, and the folder that contains the file.
struct Place {
    std::string container;
    std::string folder;
};

/// Splits a path such as "/bvfs/volumes/pexa:.../folder/file". Returns nothing if the path has another form.
std::optional<Place> SplitVolumePath(std::string_view path) {
    if (!path.starts_with(kVolumes) || !path.substr(kVolumes.size()).starts_with(kContainerPrefix)) return {};
    path.remove_prefix(kVolumes.size());
    const size_t container = path.find('/');
    if (container == path.npos) return {};
    const size_t folder = path.find('/', container + 1);
    if (folder == path.npos || folder == container + 1) return {};
    return Place{std::string(path.substr(0, container)),
                 std::string(path.substr(container + 1, folder - container - 1))};
}

/// Splits a path in one of three forms: "[datastore] folder/file", "[] /bvfs/volumes/pexa:.../folder/file", or the same
/// without "[]". Returns nothing if the path has another form or the datastore isn't known.
std::optional<Place> SplitPath(std::string_view path) {
    if (!path.starts_with('[')) return SplitVolumePath(path);
    const size_t nameEnd = path.find(']');
    if (nameEnd == path.npos) return {};
    const std::string name(path.substr(1, nameEnd - 1));
    path.remove_prefix(nameEnd + 1);
    path.remove_prefix(std::min(path.find_first_not_of(' '), path.size()));
    if (name.empty()) return SplitVolumePath(path);
    const size_t folder = path.find('/');
    if (folder == path.npos) return {};
    std::string container = PexaQuilmUtil::FindDatastore(name);
    if (container.starts_with(kVolumes)) container.erase(0, kVolumes.size());
    if (!container.starts_with(kContainerPrefix)) return {};
    return Place{container, std::string(path.substr(0, folder))};
}

/// Checks whether files are accessible. Looks up each datastore only once.
class AccessibilityQuery {
public:
    explicit AccessibilityQuery(const Welmo::Service::Logger& logger) : _logger(logger) {}

    /// Returns true if the storage object that contains the file is accessible. Throws a fault if the path is invalid
    /// or the object's state can't be read.
    bool IsAccessible(const std::string& path) {
        const std::optional<Place> place = SplitPath(path);
        if (!place) {
            const Ref<Kor::Fault::InvalidDatastorePath> fault(new Kor::Fault::InvalidDatastorePath);
            fault->datastorePath = path;
            fault->Raise();
        }
        auto cluster = _clusters.find(place->container);
        if (cluster == _clusters.end()) {
            const DatastoreContainer found = FindContainer(place->container, place->container, _logger);
            cluster = _clusters.emplace(place->container, found.cluster).first;
        }
        PEXAUUID object;
        if (!ScanPexaUuid(place->folder, object)) Ardel::ThrowInvalidArgument(place->folder);
        const PexaQuilmUtil::QuilmUtil directory;
        QuilmFullEntry entry;
        KELM_ReturnStatus status = FindConfigStatus(object, cluster->second, entry);
        if (status == KELM_ALREADY_IN_PROGRESS) return true;  // another node is currently taking over the object
        QuilmPayload<PexaConfigurationPolicyState> record;
        if (status == KELM_OK) {
            if (!entry->IsHealthy()) return false;
            status = record.Read(*entry);
        }
        if (status != KELM_OK) Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(KelmStatusToString(status));
        return ObjectPolicyState::FromWord(record->state).isAccessible;
    }

private:
    const Welmo::Service::Logger& _logger;
    std::map<std::string, PEXAUUID> _clusters;  // the cluster of each datastore, by container id
};

}  // namespace

void PexaSystemExImpl::QueryVmsAccessibility(Names* paths, Ref<FileAccessibility>& results) {
    if (paths == nullptr || paths->empty()) return;
    results = new FileAccessibility;
    AccessibilityQuery query(*_logger);
    for (const std::string& path : *paths) {
        const Ref<Kor::Host::DatastoreSystemVmFileAccessibilityResult> result(
            new Kor::Host::DatastoreSystemVmFileAccessibilityResult);
        result->path = path;
        result->accessible = false;
        try {
            result->accessible = query.IsAccessible(path);
        } catch (const Ardel::MethodFault::Exception& e) {
            _logger->Log(Welmo::LEVEL_WARNING, "Failed to check vm accessibility for '%1'.\n%2", path, e);
            result->fault = e.GetFault();
        }
        results->push_back(result);
    }
}

}  // namespace Hostsvc
