// Implements the methods for the high-availability service: they store metadata about virtual machines, and watch
// objects.
#include "platform/directory/container_id.h"
#include "provider/managed_objects/container.h"
#include "provider/managed_objects/system_ex.h"
#include "provider/monitors/object_states.h"
#include "provider/vm_metadata/change.h"
#include "provider/vm_metadata/query.h"

namespace Hostsvc {

using Welmo::Ref;

namespace {

using MonitorCall = void (PexaObjectStateMonitor::*)(const PEXAUUID& cluster, const PEXAUUID& object);

/// Calls a method of the object monitor for each object. Logs and skips invalid uuids.
void CallForEach(const Ardel::Array<std::string>* objects, const Welmo::Optional<std::string>& datastore,
                 MonitorCall call, const char* failure, const Welmo::Service::Logger& logger) {
    PEXAUUID cluster{};
    if (const std::string id = datastore.GetValueOr(""); !id.empty()) {
        cluster = FindContainer(kContainerPrefix + id, kContainerPrefix + id, logger).cluster;
    }
    if (objects == nullptr) return;
    for (const std::string& text : *objects) {
        if (PEXAUUID object; ScanPexaUuid(text, object)) {
            (PexaObjectStateMonitor::GetInstance()->*call)(cluster, object);
        } else {
            logger.Log(Welmo::LEVEL_WARNING, failure, text, "it isn't a uuid");
        }
    }
}

}  // namespace

void PexaSystemExImpl::QueryVmMetadata(Names* vmIds, const OptionalText& datastoreUrl,
                                       Ref<VmMetadataResults>& results) {
    results = vmIds != nullptr && !vmIds->empty()
                  ? Pexa::PyQuilmUtil::RetrieveMetadata(*_logger, *vmIds)
                  : Pexa::PyQuilmUtil::RetrieveAllMetadata(*_logger, datastoreUrl.GetValueOr(""));
}

void PexaSystemExImpl::UpdateVmMetadata(VmMetadataInputs* inputs, int timeout, Ref<VmMetadataResults>& results) {
    if (inputs != nullptr) Pexa::PyQuilmUtil::UpdateMetadata(*_logger, timeout, *inputs, results);
}

void PexaSystemExImpl::ClearVmMetadata(int timeout, Ref<VmMetadataResults>& results) {
    Pexa::PyQuilmUtil::ClearMetadata(*_logger, timeout, results);
}

void PexaSystemExImpl::VmMonitorWatchObjects(Names* objects, const OptionalText& datastore) {
    CallForEach(objects, datastore, &PexaObjectStateMonitor::WatchObject, "Failed to watch object '%1': %2", *_logger);
}

void PexaSystemExImpl::VmMonitorUnwatchObjects(Names* objects, const OptionalText& datastore) {
    CallForEach(objects, datastore, &PexaObjectStateMonitor::UnwatchObject, "Failed to unwatch object '%1': %2",
                *_logger);
}

}  // namespace Hostsvc
