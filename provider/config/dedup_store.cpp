#include "provider/config/dedup_store.h"

#include "platform/kernel_control/data_efficiency.h"
#include "provider/agent_connection/task_end.h"
#include "provider/backend/disk_faults.h"

namespace Hostsvc {

using KelmCtl::Pexa::PexaUtilDataEfficiency;
using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

Ref<Ardel::MethodFault> MakeInternalError(const std::string& reason) {
    return Pexasvc::MakePexaMessageFault("orvanta.pexa.pexasystem.msg.internalerror", {{"Reason", reason}});
}

}  // namespace

void DedupStores::Create(const std::string& dedupStoreUuid, Kor::Task* task) {
    Ref<Ardel::MethodFault> fault;
    try {
        const ScopedLock guard(_lock);
        const KelmCtl::Pexa::PexaInfoCluster& cluster = _kernel->GetInfoCluster();
        if (!cluster.GetClusterInfo(true)->enabled || !cluster.IsPexaKrennEnabled(true)) {
            const char* reason = "Dedup store creation is not allowed on a not PEXAKRENN-enabled host";
            _logger->Log(Welmo::LEVEL_ERROR, reason);
            fault = MakeInternalError(reason);
        } else {
            PexaUtilDataEfficiency::CreateDedupStore(cluster.GetFirstClusterUuid(), dedupStoreUuid);
        }
    } catch (const std::exception& e) {
        fault = MakeInternalError(e.what());
    }
    try {
        if (!fault) task->SetProgress(100);
    } catch (const std::exception& e) {
        _logger->Log(Welmo::LEVEL_WARNING, "Failed to update task progress: %1", e);
    }
    Pexa::PyPexaMOProviderUtil::EndTask(*_logger, task, nullptr, fault.Get());
}

}  // namespace Hostsvc
