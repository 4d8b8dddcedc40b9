#include "provider/agent_connection/task_end.h"

#include "platform/object_framework/base_faults.h"
#include "platform/runtime/clock.h"
#include "platform/task_service/task_service.h"

namespace Pexa::PyPexaMOProviderUtil {

namespace {
constexpr int kRetries = 10;
constexpr std::int64_t kRetryMicros = 1'000'000;
}  // namespace

void EndTask(const Welmo::Service::Logger& logger, Kor::Task* task, Ardel::Any* result, Ardel::MethodFault* fault) {
    for (int retries = 0; retries <= kRetries; retries++) {
        if (retries > 0 && !Welmo::Clock::Sleep(kRetryMicros)) return;  // the process ends
        try {
            fault != nullptr ? task->SetState(PexaTaskSvcLib::TASK_ERROR, nullptr, fault)
                             : task->SetState(PexaTaskSvcLib::TASK_SUCCESS, result, nullptr);
            return;
        } catch (const Ardel::Fault::ManagedObjectNotFound::Exception& e) {
            logger.Log(Welmo::LEVEL_WARNING, "Failed to set task state: %1", e);
            return;
        } catch (const std::exception& e) {
            logger.Log(Welmo::LEVEL_WARNING, "Failed to set task state: %1", e);
        }
    }
}

}  // namespace Pexa::PyPexaMOProviderUtil
