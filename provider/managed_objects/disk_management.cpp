/*
 * Serves API calls that change disks or query disks and names, and turns failures into faults with
 * messages for the client. The disk work is passed on to a provider or plugin, while the namespace
 * query walks the directory itself. Changes to a disk's format version or storage pool metadata
 * end with a rescan of the host's storage, which runs only if the change succeeded. Queries build
 * their result in a local list and hand it over at the end, so a failure leaves the caller's
 * reference unchanged.
 */
#include "provider/managed_objects/disk_management.h"

#include "platform/directory/quilm.h"
#include "platform/kernel_control/pexa_info.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/text.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/backend/disk_faults.h"
#include "provider/directory/entries.h"
#include "provider/directory/object_state.h"
#include "provider/directory/quilm_util.h"
#include "provider/util/kernel_status.h"
#include "provider/util/main_log.h"

namespace Hostsvc {

using Ardel::SkipUnsetFormatter;
using Kor::Fault::PexaFault;
using Welmo::LEVEL_ERROR;
using Welmo::Ref;

namespace {

// Overwrites the text of the fault's first message, so that the client gets the same text as the
// log. Never returns, which UpdateCapacityFlashStatusForDisks() relies on: it has no return
// statement after its call.
[[noreturn]] void ThrowDiskMgmtFault(const std::string& key, const std::string& message) {
    MainLog().Log(LEVEL_ERROR, "%1", message);
    const Ref<Ardel::MethodFault> fault = Pexasvc::MakePexaMessageFault(key);
    fault->faultMessages->front()->message = message;
    fault->Raise();
}

/// Asks the host agent to rescan the host's storage. A failure is only logged, because the disks themselves have
/// already been changed.
void RescanStorage() {
    try {
        PexaMgmt::QuaydConnection::GetInstance()->GetStorageSystem()->Rescan();
    } catch (const std::exception& e) {
        MainLog().Log(LEVEL_ERROR, "Ignoring rescan error after bumping version: %1", e);
    }
}

}  // namespace

bool PexaDiskManagementSystemImpl::UpdateCapacityFlashStatusForDisks(Names* disks, bool enabled) {
    MainLog().Log(Welmo::LEVEL_VERBOSE, "[%1] disks:%2\nenabled:%3", "UpdateCapacityFlashStatusForDisks",
                  SkipUnsetFormatter(disks), enabled);
    std::string reason;
    try {
        _provider->UpdateCapacityFlashStatusForDisks(disks, enabled);
        return true;
    } catch (const Ardel::Fault::InvalidArgument::Exception& e) {
        // For an invalid argument, the reason is the name of the rejected property, or empty if
        // the fault doesn't name one.
        reason = dynamic_cast<const Ardel::Fault::InvalidArgument&>(*e.GetFault()).invalidProperty.GetValueOr("");
    } catch (const std::exception& e) {
        reason = e.what();
    }
    ThrowDiskMgmtFault("orvanta.pexa.diskmgmt.msg.tagdiskerror", "Failed to update capacity flash status, " + reason);
}

void PexaDiskManagementSystemImpl::UpgradeFormatVersionForDiskMapping(const std::string& diskMapping) {
    try {
        HostCtl::PexaPluginFactory::GetPexaPlugin()->UpgradeDiskMappingFormat(diskMapping);
    } catch (const std::exception& e) {
        ThrowDiskMgmtFault("orvanta.pexa.diskconversion.msg.bumpupversionerror",
                           "Failed to bump up format version for diskmapping " + diskMapping + ", " + e.what());
    }
    RescanStorage();
}

void PexaDiskManagementSystemImpl::PexaQueryNamespaceUuids(Ref<Names>& uuids) {
    const PexaQuilmUtil::QuilmUtil directory;
    const Ref<Names> found(new Names);
    HeaderWalk names(AllEntries(QUILM_TYPE_DOBM_NAME));
    while (names.Next()) found->push_back(PexaUuidToText(names->uuid));
    // Next() also returns false when the walk fails, so the status tells a complete list from a
    // partial one. The readiness check runs only after a complete walk, so it can't hide the
    // walk's error. If the walk finds 3 names but the check then reports KELM_SHUTTING_DOWN, the
    // caller gets an empty list.
    KELM_ReturnStatus status = names.GetStatus();
    if (status == KELM_OK) status = CheckClusterReady({});
    if (status == KELM_SHUTTING_DOWN) {
        found->clear();  // the host isn't in a cluster, or has just left one
    } else if (status != KELM_OK) {
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(KelmStatusToString(status));
    }
    uuids = found;
}

void PexaDiskManagementSystemImpl::QueryStoragePoolDisks(Ref<PoolDiskInfos>& infos) {
    const Ref<PoolDiskInfos> found(new PoolDiskInfos);
    // A PexaFault reaches the client unchanged, because its handler comes first. Other standard
    // exceptions are wrapped in a message fault.
    try {
        _provider->QueryStoragePoolDisks(*found);
    } catch (const PexaFault::Exception&) {
        MainLog().Log(LEVEL_ERROR, "Failed to query storagepool disk info.");
        throw;
    } catch (const std::exception& e) {
        ThrowDiskMgmtFault("orvanta.pexa.diskmgmt.msg.querystoragepooldiskerror",
                           std::string("Failed to query storagepool disk info, ") + e.what());
    }
    infos = found;
}

void PexaDiskManagementSystemImpl::UpdateStoragePoolDisk(Kor::Pexa::Host::UpdateStoragePoolDiskSpec* spec) {
    MainLog().Log(Welmo::LEVEL_VERBOSE, "[%1] spec:%2", "UpdateStoragePoolDisk", SkipUnsetFormatter(spec));
    try {
        // `spec` is dereferenced without a check, so callers must pass one.
        _provider->UpdateStoragePoolDisk(*spec);
    } catch (const PexaFault::Exception&) {
        MainLog().Log(LEVEL_ERROR, "Failed to update storage pool disk's metadata");
        throw;
    } catch (const std::exception& e) {
        ThrowDiskMgmtFault("orvanta.pexa.diskmgmt.msg.updatestoragepooldiskerror",
                           std::string("Failed to update storage pool disk's metadata, ") + e.what());
    }
    RescanStorage();
}

}  // namespace Hostsvc
