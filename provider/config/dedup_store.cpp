#include "provider/config/dedup_store.h"

#include "platform/base_types/faults.h"
#include "platform/kernel_control/data_efficiency.h"
#include "platform/object_framework/values.h"
#include "provider/agent_connection/task_end.h"

namespace Hostsvc {

using KelmCtl::Pexa::PexaUtilDataEfficiency;
using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

Ref<Ardel::MethodFault> MakeInternalError(const std::string& reason) {
    const Ref<Ardel::KeyAnyValue> argument(new Ardel::KeyAnyValue);
    argument->key = "Reason";
    argument->value = new Ardel::Primitive<std::string>(reason);
    const Ref<Ardel::LocalizableMessage> message(new Ardel::LocalizableMessage);
    message->key = "orvanta.pexa.pexasystem.msg.internalerror";
    message->GetArguments()->push_back(argument);
    const Ref<Kor::Fault::PexaFault> fault(new Kor::Fault::PexaFault);
    fault->GetFaultMessages()->push_back(message);
    return fault;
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
