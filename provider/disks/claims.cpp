#include "provider/disks/claims.h"

#include "platform/base_types/faults.h"
#include "platform/runtime/on_exit.h"

namespace Hostsvc {

using Welmo::Ref;

namespace {

constexpr int32_t kSecondsAfterEvent = 100;  // long, because several disks often return at about the same time

std::string ListIds(const std::vector<std::string>& ids) {
    std::string text;
    for (const std::string& id : ids) text += id + " ";
    return text;
}

bool IsSameRequest(const Claims::DiskGroupRequest& one, const Claims::DiskGroupRequest& other) {
    return one.encPostCheck == other.encPostCheck && one.keyChanged == other.keyChanged &&
           one.deepRekey == other.deepRekey && one.oldKeyId == other.oldKeyId;
}

void LogStep(const Welmo::Service::Logger& logger, ClaimStep step, const Claims::DiskGroupRequest& request) {
    if (step == ClaimStep::Scheduled) {
        logger.Log(Welmo::LEVEL_INFO,
                   "ScheduleClaimUnmountedDisksReq, doWait: %1, encPostCheck: %2, keyChanged: %3, deepRekey: %4, "
                   "oldKeyId: %5, oldKmsIds: %6",
                   request.doWait, request.encPostCheck, request.keyChanged, request.deepRekey, request.oldKeyId,
                   ListIds(request.oldKmsIds));
    } else if (step == ClaimStep::Done) {
        logger.Log(Welmo::LEVEL_INFO,
                   "ClaimUnmountedDiskGroup request done, doWait: %1, encPostCheck: %2, keyChanged: %3, deepRekey: %4, "
                   "oldKeyId: %5",
                   request.doWait, request.encPostCheck, request.keyChanged, request.deepRekey, request.oldKeyId);
    }
}

void LogStep(const Welmo::Service::Logger& logger, ClaimStep step, const Claims::PoolRequest& request) {
    static constexpr const char* kTexts[] = {"ScheduleClaimUnmountedSpDisksReq, doWait: %1",
                                             "No need to reschedule storagepool disk claim.",
                                             "ClaimUnmountedSpDisk request done, doWait: %1",
                                             "ClaimUnmountedSpDisk request not done, change wait time to %1"};
    logger.Log(Welmo::LEVEL_INFO, kTexts[static_cast<int>(step)], request.doWait);
}

}  // namespace

Claims::Claims(const Ref<KelmCtl::Pexa::PexaInfo>& kernel, const Ref<Pexasvc::PexaManagerImpl>& backend,
               const Ref<HostState>& state, const Ref<DatastoreRefresh>& datastoreRefresh, KeyLoader loadKeys,
               const Ref<Welmo::Service::Logger>& logger)
    : _kernel(kernel),
      _backend(backend),
      _state(state),
      _datastoreRefresh(datastoreRefresh),
      _loadKeys(std::move(loadKeys)),
      _logger(logger),
      _diskGroups({&IsSameRequest, [](const DiskGroupRequest& request) { return request.encPostCheck; },
                   [this](const DiskGroupRequest& request) {
                       const bool isMounted = Claim([&] { return _backend->ClaimUnmountedDiskgroup(); },
                                                    "Mount diskgroup failed with exception %1 ",
                                                    "Caught welmo exception when claim unmounted disk group: %1");
                       // Run the post check even if some groups can't be mounted yet. It encrypts the keys of the
                       // mounted groups with the new key-encryption key (KEK), and must do so before the old KEK is
                       // deleted from the key servers.
                       return (!request.encPostCheck || _backend->RunEncryptionPostCheck(request, isMounted)) &&
                              isMounted;
                   },
                   [this](ClaimStep step, const DiskGroupRequest& request) { LogStep(*_logger, step, request); }}),
      _poolDisks({[](const PoolRequest&, const PoolRequest&) { return true; }, [](const PoolRequest&) { return false; },
                  [this](const PoolRequest& request) {
                      return Claim(
                          [&] {
                              PoolRequest copy = request;
                              return _kernel->GetInfoDisk().ClaimUnmountedSpDisk(copy);
                          },
                          "Mount storage pool disk failed with exception %1 ",
                          "Caught welmo exception when claiming unmounted storagepool disk: %1");
                  },
                  [this](ClaimStep step, const PoolRequest& request) { LogStep(*_logger, step, request); }}) {}

void Claims::StartLocked() {
    if (!_state->IsPexaEnabledCachedLocked()) return;
    if (_kernel->GetInfoCluster().IsPexaKrennEnabled(true)) {
        _logger->Log(Welmo::LEVEL_INFO, "Claim unmounted storagepool disks.");
        // An earlier daemon may have exited after encryption was enabled, but before all disks were encrypted.
        ScheduleUnmountUnencryptedSpDisks();
        ClaimUnmountedStoragePoolDisk({});
    } else {
        // An earlier daemon may have exited between a key change and its post check, so request the post check now.
        DiskGroupRequest request;
        request.encPostCheck = _kernel->GetInfoEncrypt().IsEncryptionEnabled();
        ClaimUnmountedDiskGroup(request);
    }
}

void Claims::RefreshLocked() {
    if (!_state->IsPexaEnabledCachedLocked()) return;
    Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper([self = Ref<Claims>(this)] { self->HandleStorageEvent(); });
}

void Claims::Stop() {
    _unmount.Stop();
    _retryUnmount.Stop();
    _retryEvent.Stop();
    _diskGroups.Stop();
    _poolDisks.Stop();
}

bool Claims::Claim(const std::function<bool()>& mount, const char* kernelFailure, const char* failure) {
    try {
        if (!_loadKeys()) return false;
        const bool isComplete = mount();
        _state->InvalidateStorageInfoCache();  // some disks may have been mounted, even if others can't be
        _datastoreRefresh->Queue();
        return isComplete;
    } catch (const HostCtl::Lib::HostCtlException& e) {
        _logger->Log(Welmo::LEVEL_ERROR, kernelFailure, e);
    } catch (const Kor::Fault::Timedout::Exception& e) {  // another change to the disks is taking too long
        _logger->Log(Welmo::LEVEL_WARNING, failure, e);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, failure, e);
    }
    return false;
}

void Claims::ClaimUnmountedDiskGroup(const DiskGroupRequest& request) {
    _logger->Log(Welmo::LEVEL_INFO,
                 "ClaimUnmountedDiskGroup request: doWait: %1, encPostCheck: %2, keyChanged: %3, deepRekey: %4, "
                 "oldKeyId: %5, oldKmsIds: %6",
                 request.doWait, request.encPostCheck, request.keyChanged, request.deepRekey, request.oldKeyId,
                 ListIds(request.oldKmsIds));
    _diskGroups.Add(request, Ref<Claims>(this));
}

void Claims::ClaimUnmountedStoragePoolDisk(const PoolRequest& request) {
    _logger->Log(Welmo::LEVEL_INFO, "ClaimUnmountedStoragePoolDisk request: doWait: %1.", request.doWait);
    _poolDisks.Add(request, Ref<Claims>(this));
}

void Claims::HandleStorageEvent() {
    try {
        _state->InvalidateStorageInfoCache();
        if (_kernel->GetInfoCluster().IsPexaKrennEnabled(true)) {
            ClaimUnmountedStoragePoolDisk({.doWait = kSecondsAfterEvent});
        } else {
            DiskGroupRequest request;
            request.doWait = kSecondsAfterEvent;
            ClaimUnmountedDiskGroup(request);
        }
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Failed to handle a storage event: %1", e);
        _retryEvent.Request([self = Ref<Claims>(this)] { self->HandleStorageEvent(); });
    }
}

void Claims::ScheduleUnmountUnencryptedSpDisks() {
    _unmount.Request([self = Ref<Claims>(this)] { self->UnmountUnencryptedSpDisks(); });
}

void Claims::UnmountUnencryptedSpDisks() {
    try {
        const KelmCtl::Pexa::PexaInfoEncrypt& encryption = _kernel->GetInfoEncrypt();
        if (!encryption.IsEncryptionEnabled() || encryption.GetDekId().empty()) return;
        if (_loadKeys()) {
            const Welmo::OnExit mountAgain([this] { ClaimUnmountedStoragePoolDisk({}); });
            return _kernel->UnmountUnencryptedSpDisks();
        }
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_ERROR, "Unmount unencrypted disks failed with exception %1 ", e);
    }
    _retryUnmount.Request([self = Ref<Claims>(this)] { self->UnmountUnencryptedSpDisks(); });
}

}  // namespace Hostsvc
