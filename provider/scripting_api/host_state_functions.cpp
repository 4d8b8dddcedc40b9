#include <atomic>

#include "platform/interpreter_bridge/op_id.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/functions.h"
#include "provider/scripting_api/idle_monitor.h"
#include "provider/scripting_api/module_state.h"
#include "provider/util/deferred_work.h"

namespace PyPexa {

namespace {

/// The number of requests since the current refresh was scheduled. It is 0 if no refresh is scheduled or running.
std::atomic<int> sRefreshRequests{0};

void RefreshProvider() {
    const PyCppArdel::OpIdOnStack opId("refresh", "");
    const Module& module = GetModule();
    try {
        const Hostsvc::ProviderGuard guard(module.provider);
        module.provider->Refresh();
    } catch (const HostCtl::Lib::Pexa::PexaCtlException& e) {
        module.logger->Log(Welmo::LEVEL_ERROR, "PexaSystemKelmProvider refresh failed with PexaCtlException: %1", e);
    } catch (const std::exception& e) {
        module.logger->Log(Welmo::LEVEL_ERROR, "PexaSystemKelmProvider refresh failed with exception: %1", e);
    }
}

/// Refreshes the provider, and repeats this if new requests have arrived meanwhile. All requests that arrive during a
/// refresh share the next one.
void RefreshProviderLoop() {
    while (true) {
        RefreshProvider();
        int served = 1;
        if (sRefreshRequests.compare_exchange_strong(served, 0)) return;
        sRefreshRequests = 1;
    }
}

}  // namespace

void RequestRefresh() {
    if (sRefreshRequests++ > 0) return;
    try {
        Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper(&RefreshProviderLoop);
    } catch (...) {
        sRefreshRequests = 0;
        throw;
    }
}

PyObject* PyRefreshPexaSystem(PyObject*) {
    static CallCounter counter{"PyRefreshPexaSystem"};
    {
        const PyCppArdel::InterpreterUnlock unlock;
        counter.Count();
        RequestRefresh();
        ScheduleYorxMonitor();
    }
    Py_RETURN_NONE;
}

}  // namespace PyPexa
