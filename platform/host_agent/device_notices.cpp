#include "platform/host_agent/device_notices.h"

#include "platform/object_framework/local_adapter.h"
#include "platform/runtime/application.h"
#include "platform/runtime/log.h"

namespace HostAgent {

using Welmo::Ref;
using Welmo::Service::Logger;
using Welmo::System::ScopedLock;

void DeviceNotices::Announce() {
    constexpr int64_t kDelay = 1'000'000;
    try {
        const ScopedLock guard(_lock);
        if (_item) return;
        const std::function<void(Welmo::System::ScheduledItem*)> send = [self = Ref<DeviceNotices>(this)](auto*) {
            self->Send();
        };
        Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer(send, kDelay, _item);
    } catch (const std::exception& e) {  // the thread pool is shutting down
        Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "Failed to schedule the search for changed devices: %1", e);
    }
}

void DeviceNotices::Send() {
    {
        const ScopedLock guard(_lock);
        _item = nullptr;
    }
    const Ref<Welmo::Object> served = Welmo::Service::GetApp()->Find("pexaSystemEx");
    auto* const system = dynamic_cast<Ardel::ManagedObject*>(served.Get());
    Ardel::ManagedMethod* const refresh =
        system != nullptr ? system->_GetType()->GetWsdlMethod("RefreshPexaSystem") : nullptr;
    if (refresh == nullptr) return;
    try {
        const Ref<Ardel::StubAdapter> adapter(new Ardel::LocalAdapter(Ardel::GetAdapterServer(), "pexamgmtd"));
        adapter->Invoke(system->_GetRef(), refresh, {}, nullptr);
    } catch (const std::exception& e) {
        Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "Failed to make the storage look for changed devices: %1", e);
    }
}

void DeviceNotices::Stop() {
    Ref<Welmo::System::ScheduledItem> item;
    {
        const ScopedLock guard(_lock);
        item.Swap(_item);
    }
    if (item) item->Cancel();
}

}  // namespace HostAgent
