// Starts and stops the Python module PyPexaMOProvider, which gives scripts access to the host's storage.
#include <Python.h>

#include <optional>
#include <string>

#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/py_errors.h"
#include "platform/interpreter_bridge/py_mo_manager.h"
#include "platform/interpreter_bridge/py_text.h"
#include "platform/kernel_control/object_library.h"
#include "platform/kernel_control/pexa_util.h"
#include "platform/runtime/application.h"
#include "platform/runtime/on_exit.h"
#include "policy/gavro_lib.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/agent_connection/task_monitor.h"
#include "provider/managed_objects/disk_management.h"
#include "provider/managed_objects/internal_system.h"
#include "provider/managed_objects/object_system.h"
#include "provider/managed_objects/system.h"
#include "provider/monitors/object_states.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/dispatcher.h"
#include "provider/scripting_api/idle_monitor.h"
#include "provider/scripting_api/module_state.h"
#include "provider/scripting_api/script_callbacks.h"
#include "provider/scripting_api/service_control.h"
#include "provider/util/deferred_work.h"
#include "provider/vm_metadata/metadata.h"
#include "types/kor/host/task_interfaces.h"

/// The build number, which appears in the first line of the log.
extern "C" const int gBuildNumberNumeric = 1;

namespace PyPexa {

namespace Service = Welmo::Service;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;
using PyCppArdel::CheckPy;
using PyCppArdel::PyRef;
using Welmo::Ref;

Module& GetModule() {
    static auto* const module = new Module;
    return *module;
}

namespace {

constexpr const char* kDaemonScript = "pexaperfsvc.py";
constexpr const char* kConfigFile = "/etc/orvanta/pexa/pexamgmt-config.xml";

// These two variables are set when the module is imported, and used when the interpreter ends.
bool sOwnsApplication = false;
bool sIsObjectLibraryOpen = false;

/// Starts the application, with its configuration and log, for a script outside the daemon.
void StartApplication() {
    const Ref<Service::Config> config = Service::CreateScratchConfig();
    Service::ConfigNode& root = *config->GetRoot();
    root.Set("log/directory", "/var/log/");
    root.Set("log/outputToFiles", true);
    root.Set("log/compressOnRoll", true);
    root.Set("log/outputToSyslog", false);
    root.Set("log/outputToConsole", false);
    root.Set("log/maxFileSize", 524288);
    root.Set("log/maxFileNum", 5);
    root.Set("welmo/loadPlugins", false);
    root.Set("welmo/crashhandling/enforceOwnPanic", false);
    const Ref<Service::Config> file = Service::CreateXmlFileConfig(kConfigFile);
    file->Load();
    root.Merge(file->GetRoot(), true);
    root.Set("log/name", "pexamgmt-tools");  // a separate file, because only the daemon may rotate its log
    Service::SetAppInfo("PyPexaMOProvider", "0.1", std::to_string(gBuildNumberNumeric), 0);
    Service::InitApp(config.Get());
    sOwnsApplication = true;
    Welmo::System::InstallErrorHandlers();
}

void EndApplication() {
    if (!sOwnsApplication) return;
    PexaMgmt::QuaydConnection::DisconnectInstance();
    Service::GetApp()->Shutdown();
}

/// Returns the file name of the script that the interpreter runs, or an empty string if there is none.
std::string GetMainScript() {
    const PyRef name(CheckPy(PyUnicode_FromString("__main__")));
    const PyRef main(PyImport_GetModule(name.Get()));
    const PyRef file(main ? PyModule_GetFilenameObject(main.Get()) : nullptr);
    PyErr_Clear();
    return file ? PyCppArdel::GetText(file.Get()) : "";
}

/// Handles the method PexaCancelTask of the task tracker: cancels the task that the client names.
bool InterceptPexaCancelTask(Ardel::MoRef*, Ardel::ManagedMethod*, std::vector<Ref<Ardel::Any>>& arguments,
                             Ref<Ardel::Any>&) {
    auto* task = Ardel::NarrowAnyTo<Ardel::MoRef>(arguments.at(0).Get());
    if (task == nullptr) Welmo::ThrowTypeMismatchException(typeid(Ardel::MoRef), typeid(nullptr));
    PexaMgmt::QuaydConnection::GetInstance()->CreateStub<Kor::Task>(task)->Cancel();
    GetModule().logger->Log(Welmo::LEVEL_VERBOSE, "task %1 canceled.", task->ToString());
    return true;
}

void CreateProvider() {
    Module& module = GetModule();
    if (module.provider) return;
    int accessUpdateTime = 60;
    int datastoreRefreshInterval = 30;
    if (const Service::ConfigNode* section =
            Service::GetApp()->GetConfig()->GetRoot()->GetSection("PyPexaMOProvider")) {
        accessUpdateTime = static_cast<int>(section->GetInt("pexaSystem/pexaAccessUpdateTime", accessUpdateTime));
        datastoreRefreshInterval =
            static_cast<int>(section->GetInt("pexaSystem/pexaRefreshPexaDatastoreInterval", datastoreRefreshInterval));
        module.logger->Log(Welmo::LEVEL_INFO, "Loaded config, pexaAccessUpdateTime:%1", accessUpdateTime);
        module.logger->Log(Welmo::LEVEL_INFO, "Loaded config, pexaRefreshPexaDatastoreInterval:%1",
                           datastoreRefreshInterval);
    }
    Hostsvc::CreatePexaSystemKelmProvider(module.logger.Get(), accessUpdateTime, datastoreRefreshInterval,
                                          module.isInDaemon, &Pexa::PyPexaMOProviderUtil::ServiceControlCallback,
                                          &FindPhonehomeCallback, module.provider);
    if (module.isInDaemon) {
        Pexa::PyPexaCommonUtil::ScheduleWorkItemWrapper([provider = module.provider] { provider->Initialize(); });
    }
}

/// Wraps a handler so that the idle monitor counts its calls. Calls that C++ code handles therefore keep the daemon
/// running, just like calls that scripts handle.
PyCppArdel::PyMoManager::Interceptor Counted(const PyCppArdel::PyMoManager::Interceptor& handler) {
    return [handler](Ardel::MoRef* ref, Ardel::ManagedMethod* method, Ardel::ArgumentList& arguments,
                     Ref<Ardel::Any>& result) {
        const ActiveCall call(method->GetName());
        CountCallForYorxMonitor(method->GetName());
        return handler(ref, method, arguments, result);
    };
}

/// Serves a managed object. `object` handles the methods that its class lists in `kServed`, and scripts handle all
/// others.
template <class Served>
Ref<Served> Serve(Served* object) {
    const Ref<Served> served(object);
    const auto handler = [served](Ardel::MoRef*, Ardel::ManagedMethod* method, Ardel::ArgumentList& arguments,
                                  Ref<Ardel::Any>& result) {
        method->GetOwner()->GetRecord().invokeMethod(served.Get(), method->GetIndex(), arguments, result);
        return true;
    };
    auto* const manager = PyCppArdel::PyMoManager::Instance();
    for (const char* name : Served::kServed) {
        manager->RegisterOverride(object, name);
        manager->RegisterInterceptor(object->_GetRef()->GetId(), object->_GetType()->GetWsdlMethod(name),
                                     Counted(handler));
    }
    return served;
}

void ServeManagedObjects() {
    Module& module = GetModule();
    if (Service::GetApp()->GetConfig()->GetRoot()->GetBool("PexaInternalSystem/cppImpl", false)) {
        Serve(new Hostsvc::PexaInternalSystemImpl("ha-pexa-internal-system"));
    }
    module.systemEx = Serve(new Hostsvc::PexaSystemExImpl("pexaSystemEx", module.provider));
    Serve(new Hostsvc::PexaSystemImpl("pexaSystem"));
    Serve(
        new Hostsvc::PexaDiskManagementSystemImpl("ha-pexa-disk-management-system", module.provider, module.diskTasks));
    Serve(new Hostsvc::PexaObjectSystemImpl("pexa-object-system"));
}

/// Starts everything that only the daemon needs: the monitor for the state of objects, the managed objects, and the
/// callback for new storage policies.
void StartDaemonParts() {
    Module& module = GetModule();
    PexaObjectStateMonitor* objects = PexaObjectStateMonitor::GetInstance();
    // Run the callback on its own queue, so that a hanging script can't delay the monitor's notifications to the host
    // agent.
    const auto callbacks = Service::GetApp()->GetThreadPool()->GetWorkQueue({"ObjStatusCallback"});
    objects->SetObjStatusCallback([callbacks](const auto&) { callbacks->Post(&CallPyObjStatusCallback); });
    objects->Init();
    module.diskTasks = Service::GetApp()->GetThreadPool()->GetWorkQueue({"DiskTask", 16, 1});
    ServeManagedObjects();
    PyCppArdel::PyMoManager::Instance()->RegisterInterceptor(
        "ha-pexa-task-tracker", Ardel::GetMoType<Kor::Host::PexaTaskTracker>()->GetWsdlMethod("PexaCancelTask"),
        Counted(&InterceptPexaCancelTask));
    TekuGavro::GavroLib::RegisterAddPolicyCallback(
        [provider = module.provider] { provider->TriggerMetadataObjectReconfigure(true); });
}

PyObject* PyPexaMOProviderAtExit(PyObject*, PyObject*);

void RegisterExitFunction() {
    static PyMethodDef definition = {"PyPexaMOProviderAtExit", PyPexaMOProviderAtExit, METH_NOARGS, nullptr};
    const PyRef function(PyCFunction_New(&definition, nullptr));
    const PyRef atexit(PyImport_ImportModule("atexit"));
    const PyRef registered(atexit ? PyObject_CallMethod(atexit.Get(), "register", "O", function.Get()) : nullptr);
    if (registered) return;
    PyErr_Clear();
    GetModule().logger->Log(Welmo::LEVEL_ERROR, "Failed to register cleanup function for PyPexaMOProvider!");
}

void Start(PyObject* pyModule) {
    if (!Service::IsAppInitialized()) StartApplication();
    Module& module = GetModule();
    if (!module.logger) {
        Service::SetUsingLogFastPath(true);
        module.logger = Service::Logger::CreateLogger(Service::Logger::sDefaultLogger, "PexaSystem");
    }
    const Service::Logger& logger = *module.logger;
    const std::string mainScript = GetMainScript();
    module.isInDaemon = mainScript.find(kDaemonScript) != std::string::npos;
    if (!mainScript.empty()) logger.Log(Welmo::LEVEL_INFO, "__main__ is from %1", mainScript);

    if (!PexaUtil::InitLibLogger(&Welmo::BaseLogFunc, Welmo::LEVEL_INFO)) {
        logger.Log(Welmo::LEVEL_WARNING, "Log facility for library initialization failed!");
    }
    const Service::ConfigNode& config = *Service::GetApp()->GetConfig()->GetRoot();
    bool ignoresManagerStatistics = false;
    Pexa::PyPexaMOProviderUtil::InitTaskMonitor();
    if (module.isInDaemon) {
        ignoresManagerStatistics = config.GetBool("PexaInternalSystem/getStats/ignoreDobmCompmgrsStats", true);
        sIsObjectLibraryOpen = sIsObjectLibraryOpen || ObjLib_Init() == 0;
        if (!sIsObjectLibraryOpen) logger.Log(Welmo::LEVEL_ERROR, "Failed to initialize objlib!");
    } else {
        Ardel::InitializeStaticTypes();
        if (!PyCppArdelLib_Init()) logger.Log(Welmo::LEVEL_ERROR, "Failed to initialize PyCppArdel library!");
    }
    PyModule_AddIntConstant(pyModule, "PIS_IGNORE_DOBM_COMPMGRS_STATS", ignoresManagerStatistics ? 1 : 0);

    CreateProvider();
    Pexa::PyQuilmUtil::SetLogger(module.logger.Get());
    if (module.isInDaemon) StartDaemonParts();
    module.active.Accept();
    ScheduleYorxMonitor();
    RegisterExitFunction();
}

/// Stops the module when the interpreter ends. Calls in progress can continue, because they hold references to
/// everything that they use.
PyObject* PyPexaMOProviderAtExit(PyObject*, PyObject*) {
    return PyCppArdel::Guarded([] {
        {
            const PyCppArdel::InterpreterUnlock unlock;
            const Welmo::OnExit end(&EndApplication);
            EndYorxMonitor();
            GetModule().provider->Stop();
            TekuGavro::GavroLib::ClearAddPolicyCallback();
            if (std::exchange(sIsObjectLibraryOpen, false)) ObjLib_Exit();
        }
        Py_RETURN_NONE;
    });
}

}  // namespace

}  // namespace PyPexa

PyMODINIT_FUNC PyInit_PyPexaMOProvider() {
    using namespace PyPexa;
    static PyModuleDef definition = {
        PyModuleDef_HEAD_INIT, "PyPexaMOProvider", nullptr, -1, GetFunctionTable(), nullptr, nullptr, nullptr, nullptr};
    PyRef module(PyModule_Create(&definition));
    if (!module) return nullptr;
    const Welmo::OnExit restore(
        [outer = Service::SetLogContext("opID", "Main")] { Service::SetLogContext("opID", outer); });
    std::string failure;
    try {
        Start(module.Get());
        return module.Release();
    } catch (const HostCtl::Lib::Pexa::PexaCtlException& e) {
        failure = std::string("PexaCtlException: ") + e.what();
    } catch (const std::exception& e) {
        failure = e.what();
    }
    PyErr_SetString(PyExc_RuntimeError, failure.c_str());
    return nullptr;
}
