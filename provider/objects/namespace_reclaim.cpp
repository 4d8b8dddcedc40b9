#include "provider/objects/namespace_reclaim.h"

#include <algorithm>
#include <utility>

#include "platform/kernel_control/namespaces.h"
#include "platform/kernel_control/switches.h"
#include "platform/kernel_control/uuids.h"
#include "platform/runtime/on_exit.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Pexa::PexaDatastore;
using Welmo::Ref;
using Welmo::System::ScopedLock;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

namespace {

constexpr size_t kMaxNamespaces = 10;
constexpr uint32_t kSmallFigure = 5;  // up to this figure, reclaiming isn't worthwhile
constexpr uint32_t kReclaimRate = 10'485'760;

}  // namespace

NamespaceReclaimWorker::NamespaceReclaimWorker(const std::string& datastore, const Ref<Welmo::Service::Logger>& logger)
    : _containerId(PexaUtil::PexaFmtUuidToNuvkoFmtStr(PexaUtil::StringToPexaUuid(datastore)).substr(5)),
      _logger(logger) {}

void NamespaceReclaimWorker::PollAndReclaimNamespaces() {
    try {
        std::vector<std::string> mounted;
        if (const KELM_ReturnStatus status = PexaUtil::GetMountedNamespaces(_containerId, mounted)) {
            _logger->Log(Welmo::LEVEL_INFO, "Failed to list the namespaces of datastore %1: %2", _containerId,
                         KelmStatusToString(status));
            return;
        }
        const std::vector<NamespaceItem> current = FormCurrentReclaimList(mounted);
        if (std::exchange(_isFirstPoll, false)) {
            for (const std::string& name : mounted) _autoUnmapped[name] = false;
        }
        const auto old = _autoUnmapped;
        for (const auto& [name, isOn] : old) {
            if (std::ranges::count(current, name, &NamespaceItem::name) != 0) continue;
            // Try only once for a namespace that isn't mounted: if it was deleted, every attempt fails.
            if (std::ranges::count(mounted, name) == 0) _autoUnmapped.erase(name);
            DisableNamespaceAutoUnmap(name, isOn);
        }
        for (const NamespaceItem& item : current) {
            if (const auto known = old.find(item.name); known == old.end() || !known->second) {
                EnableNamespaceAutoUnmap(item.name);
            }
        }
    } catch (const PexaCtlException& e) {
        LogException(e);
    }
}

void NamespaceReclaimWorker::LogException(const PexaCtlException& e) const {
    _logger->Log(Welmo::LEVEL_ERROR, "%1 on datastore %2 failed with %3", "PollAndReclaimNamespaces", _containerId,
                 e.what());
}

std::vector<NamespaceReclaimWorker::NamespaceItem> NamespaceReclaimWorker::FormCurrentReclaimList(
    const std::vector<std::string>& mounted) const {
    std::vector<NamespaceItem> list;
    for (const std::string& name : mounted) {
        uint64_t amount = 0;
        uint32_t figure = 0;
        if (PexaUtil::QueryReclaimableSpace(_containerId, name, amount, figure) != KELM_OK) {
            _logger->Log(Welmo::LEVEL_INFO, "%1 Failed to query reclaimable space for namespace %2",
                         "FormCurrentReclaimList", name);
        } else if (figure > kSmallFigure) {
            const auto smaller =
                std::ranges::upper_bound(list, amount, std::ranges::greater(), &NamespaceItem::reclaimable);
            list.insert(smaller, {name, amount});
            if (list.size() > kMaxNamespaces) list.pop_back();
        }
    }

    std::string text;
    for (const auto& [name, reclaimable] : list) {
        text += (text.empty() ? "" : ",") + name + ":" + std::to_string(reclaimable);
    }
    _logger->Log(Welmo::LEVEL_INFO, "%1 auto-reclaim enabled namespaces %2", "FormCurrentReclaimList",
                 text.empty() ? "empty" : text);
    return list;
}

void NamespaceReclaimWorker::EnableNamespaceAutoUnmap(const std::string& name) {
    bool& isOn = _autoUnmapped[name];
    isOn = false;  // if the call throws, it is unknown whether automatic unmapping is on
    isOn = PexaUtil::EnableNamespaceAutoUnmap(_containerId, name, kReclaimRate) == KELM_OK;
    if (isOn) return;
    _logger->Log(Welmo::LEVEL_INFO, "%1 failed to enable auto-unmap on namespace %2 with bandwidth %3",
                 "PollAndReclaimNamespaces", name, kReclaimRate);
}

void NamespaceReclaimWorker::DisableNamespaceAutoUnmap(const std::string& name, bool isOn) {
    try {
        if (PexaUtil::DisableNamespaceAutoUnmap(_containerId, name) == KELM_OK) {
            _autoUnmapped.erase(name);
        } else if (isOn) {
            _logger->Log(Welmo::LEVEL_INFO, "%1 failed to disable auto-unmap on namespace %2",
                         "PollAndReclaimNamespaces", name);
        }
    } catch (const PexaCtlException& e) {
        if (isOn) LogException(e);
    }
}

void NamespaceReclaimController::RefreshLocked() {
    if (PexaUtil::IsPexaNSUnmapFssEnabled()) ScheduleNamespaceReclaim();
}

void NamespaceReclaimController::ScheduleNamespaceReclaim() {
    _next.Request([self = Ref<NamespaceReclaimController>(this)] {
        const Welmo::OnExit again([&] { self->ScheduleNamespaceReclaim(); });
        self->PollAndReclaimDatastores();
    });
}

void NamespaceReclaimController::PollAndReclaimDatastores() {
    const ScopedLock workGuard(_workLock);
    try {
        if (!_state->IsPexaEnabled()) return;
        const std::string cluster = _kernel->GetInfoCluster().GetFirstClusterUuid();
        const std::vector<PexaDatastore> datastores = _kernel->GetInfoDatastore().GetPexaDatastores();
        for (const PexaDatastore& datastore : datastores) {
            const std::string& uuid = datastore.GetUuid();
            if (datastore.IsRemote(cluster) || _workers.contains(uuid)) continue;
            _workers.try_emplace(uuid, uuid, _logger);
            _logger->Log(Welmo::LEVEL_INFO, "%1 Added datastore %2", "AddWorkerLocked", uuid);
        }
        std::erase_if(_workers, [&](const auto& worker) {
            if (std::ranges::count(datastores, worker.first, &PexaDatastore::GetUuid) != 0) return false;
            _logger->Log(Welmo::LEVEL_INFO, "%1 Removed datastore %2", "RemoveWorkerLocked", worker.first);
            return true;
        });
        for (auto& [uuid, worker] : _workers) worker.PollAndReclaimNamespaces();
    } catch (const PexaCtlException& e) {
        _logger->Log(Welmo::LEVEL_INFO, "%1 failed %2", "PollAndReclaimDatastores", e.what());
    }
}

}  // namespace Hostsvc
