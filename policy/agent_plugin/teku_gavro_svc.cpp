// The host agent's plug-in for storage policies. It serves the managed object "hostGavro".
#include "platform/config_store/setting_store.h"
#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/py_errors.h"
#include "platform/object_framework/adapter_server.h"
#include "platform/runtime/exception.h"
#include "policy/agent_plugin/host_gavro.h"
#include "policy/agent_plugin/svc_plugin.h"

namespace {

using TekuSettingStore::SettingStore;
using Welmo::Ref;

class TekuGavroSvc : public PexaMgmt::SvcPlugin {
public:
    TekuGavroSvc() : SvcPlugin("TekuGavroSvc", {9, 0, 2}) {}

protected:
    void OnInit() override {
        RequireModule("HostGavro");
        MarkForBoot("gavro_policies");
        MarkForBoot("gavro_datastores");
        _hostGavro = new HostGavroImpl("hostGavro", GetLogger());
        Ardel::GetAdapterServer()->Register(_hostGavro.Get());
    }

    bool OnStop() override {
        if (_hostGavro) Ardel::GetAdapterServer()->Unregister(_hostGavro.Get());
        _hostGavro = nullptr;
        return true;
    }

private:
    /// Throws NotInitializedException, and logs the reason, if the Python module can't be imported.
    void RequireModule(const char* name) {
        const PyCppArdel::PyCallScope scope;
        if (!scope) {
            GetLogger()->Log(Welmo::LEVEL_ERROR, "Failed to import '%1': %2", name,
                             "the Python interpreter isn't running");
        } else if (!PyCppArdel::PyRef(PyImport_ImportModule(name))) {
            GetLogger()->Log(Welmo::LEVEL_ERROR, "Failed to import '%1': %2", name,
                             PyCppArdel::PyErrFormatter(false, true));
        } else {
            return;
        }
        throw Welmo::NotInitializedException("Not initialized");
    }

    /// Marks all stored objects with this key as needed while the host boots, because the host uses its storage
    /// policies before the host agent starts.
    void MarkForBoot(const char* key) {
        try {
            for (const auto& object : SettingStore::GetDesiredUserConfigInstances({key, "storage", "teku"}, 0)) {
                SettingStore::SetBootStatus(object->GetSettingStoreObjectId(), true);
            }
            GetLogger()->Log(Welmo::LEVEL_VERBOSE, "Set boot status for config store key '%1'", key);
        } catch (const std::exception& e) {
            GetLogger()->Log(Welmo::LEVEL_WARNING, "Failed to set boot status for config store key '%1': %2", key, e);
        }
    }

    Ref<HostGavroImpl> _hostGavro;
};

}  // namespace

extern "C" __attribute__((visibility("default"))) void TekuGavroSvcPluginEntry(void*, void*,
                                                                               Welmo::Service::Plugin** plugin) {
    const Ref<TekuGavroSvc> made(new TekuGavroSvc);
    made->IncRef();
    *plugin = made.Get();
}
