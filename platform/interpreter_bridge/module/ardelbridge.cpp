// The Python module `ardelbridge`. It gives scripts the API's types, and lets them call and serve managed objects.
#include <Python.h>
#include <dlfcn.h>

#include <filesystem>
#include <memory>

#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/op_id.h"
#include "platform/interpreter_bridge/py_errors.h"
#include "platform/interpreter_bridge/py_mo_manager.h"
#include "platform/interpreter_bridge/py_text.h"
#include "platform/interpreter_bridge/py_values.h"
#include "platform/interpreter_bridge/python_classes.h"
#include "platform/interpreter_bridge/soap_connection.h"
#include "platform/interpreter_bridge/test_controls.h"
#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/local_adapter.h"
#include "platform/object_framework/mo_ref.h"
#include "platform/object_framework/privileges.h"
#include "platform/object_framework/socket_adapter.h"
#include "platform/runtime/application.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/files.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/log_sinks.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/thread.h"

namespace {

using namespace PyCppArdel;
using Ardel::Any;
using Ardel::ManagedMethod;
using Ardel::ManagedObjectType;
using Welmo::Ref;

// The next functions call managed objects.

ManagedMethod* FindMethod(const ManagedObjectType* type, const std::string& name) {
    for (; type != nullptr; type = static_cast<const ManagedObjectType*>(type->GetParent())) {
        for (const auto* methods : {&type->Methods(), &type->Properties()}) {
            for (ManagedMethod* method : *methods) {
                if (name == method->GetWireName() || name == method->GetName() || name == GetOperationName(*method)) {
                    return method;
                }
            }
        }
    }
    return nullptr;
}

/// Returns the interface that has a method with this name. Throws NotFoundException if there is no such interface or
/// more than one.
ManagedObjectType* FindInterfaceWith(const std::string& name) {
    ManagedObjectType* found = nullptr;
    for (Ardel::Type* type : Ardel::TypeRegistry::All()) {
        if (type->GetKind() != Ardel::KIND_MANAGED_OBJECT) continue;
        auto* candidate = static_cast<ManagedObjectType*>(type);
        const ManagedMethod* method = FindMethod(candidate, name);
        if (method == nullptr || method->GetOwner() != candidate) continue;
        if (found != nullptr) {
            throw Welmo::NotFoundException("Several interfaces have a method " + name +
                                           ": pass MoRef(type, id) instead of the id");
        }
        found = candidate;
    }
    if (found == nullptr) throw Welmo::NotFoundException("No interface has a method " + name);
    return found;
}

Ref<Ardel::MoRef> GetTarget(PyObject* refOrId, const std::string& method) {
    if (!PyUnicode_Check(refOrId)) return As<Ardel::MoRef>(refOrId);
    const std::string id = GetText(refOrId);
    if (const Ref<Ardel::ManagedObject> served = MoManager::Find(id)) return Ardel::MakeMoRef(served->_GetType(), id);
    return Ardel::MakeMoRef(FindInterfaceWith(method), id);
}

/// Calls a method of a managed object. `arguments` contains the object's reference or id, the method's name, and the
/// method's arguments. If `user` is empty, the call runs as the adapter's default user. The caller must hold the
/// interpreter lock.
PyObject* Call(Ardel::StubAdapter* adapter, const std::string& user, PyObject* arguments) {
    const Py_ssize_t count = PyTuple_GET_SIZE(arguments);
    if (count < 2 || !PyUnicode_Check(PyTuple_GET_ITEM(arguments, 1))) {
        PyErr_SetString(PyExc_TypeError, "call(reference or id, method, arguments...)");
        return nullptr;
    }
    const std::string name = GetText(PyTuple_GET_ITEM(arguments, 1));
    const Ref<Ardel::MoRef> target = GetTarget(PyTuple_GET_ITEM(arguments, 0), name);
    ManagedMethod* method = target ? FindMethod(target->GetType(), name) : nullptr;
    if (method == nullptr) {
        throw Welmo::NotFoundException((target ? target->GetId() : "None") + " has no method " + name);
    }

    const auto& parameters = method->GetParameters();
    if (static_cast<std::size_t>(count - 2) > parameters.size()) {
        return PyErr_Format(PyExc_TypeError, "%s takes %zu argument%s", name.c_str(), parameters.size(),
                            parameters.size() == 1 ? "" : "s");
    }
    Ardel::ArgumentList values(parameters.size());
    for (Py_ssize_t i = 2; i < count; i++) {
        const auto position = static_cast<std::size_t>(i - 2);
        values[position] = ConvertArgument(PyTuple_GET_ITEM(arguments, i), *parameters[position], name);
    }

    Ref<Any> result;
    {
        const InterpreterUnlock unlock;
        const Ref<Ardel::RequestContext> context = Ardel::CreateRequestContext();
        if (!user.empty()) context->Set("realUser", new Ardel::Primitive<std::string>(user));
        const Ref<Ardel::ManagedObject> stub = target->GetType()->CreateStub(target.Get(), adapter, context.Get());
        dynamic_cast<Ardel::StubImpl&>(*stub)._Invoke(method, values, result);
    }
    if (!result && method->GetResult().IsArray()) return PyList_New(0);
    return PyObject_FromArdelAny(result.Get());
}

/// Returns true in a forked process. Such a process must call the daemon through the socket, like any other program,
/// because its copies of the managed objects don't work.
bool IsForked() { return Welmo::System::GetForkCount() > 0; }

PyObject* CallObject(PyObject*, PyObject* arguments) {
    return Guarded([&] {
        PyObject* target = PyTuple_GET_SIZE(arguments) > 0 ? PyTuple_GET_ITEM(arguments, 0) : Py_None;
        const bool isRef = PyObject_TypeCheck(target, reinterpret_cast<PyTypeObject*>(GetMoRefClass())) != 0;
        if (isRef && PyTuple_GET_SIZE(target) == 2) {
            target = PyTuple_GET_ITEM(target, 1);
        }
        const std::string id = PyUnicode_Check(target) ? GetText(target) : "";
        Ref<Ardel::StubAdapter> adapter;
        {
            const InterpreterUnlock unlock;
            if (!IsForked() && MoManager::Find(id)) {
                adapter = new Ardel::LocalAdapter(Ardel::GetAdapterServer(), "pexamgmtd");
            } else {
                adapter = SoapConnection::GetLocalKorServiceConnection()->GetStubAdapter();
            }
        }
        return Call(adapter.Get(), "", arguments);
    });
}

PyObject* CallerMay(PyObject*, PyObject* privilege) {
    return Guarded([&] {
        return PyBool_FromLong(Ardel::IsGrantedToCaller(PyObject_AsArdelPrimitive<std::string>(privilege)) ? 1 : 0);
    });
}

// The next functions serve managed objects.

bool sServesObjects = false;  // true after a script has called serve(); guarded by the interpreter lock

PyObject* Serve(PyObject*, PyObject* arguments) {
    return Guarded([&]() -> PyObject* {
        const char* id = nullptr;
        PyObject* interface = nullptr;
        PyObject* object = nullptr;
        if (PyArg_ParseTuple(arguments, "sOO:serve", &id, &interface, &object) == 0) return nullptr;
        PyMoManager::Instance()->Serve(id, GetInterface(interface), object);
        sServesObjects = true;
        Py_RETURN_NONE;
    });
}

/// Makes this process listen on the daemon's socket, unless it does so already. Call this without the interpreter lock.
void Listen() {
    static Welmo::System::MutexValue lock;
    static bool isListening = false;
    const Welmo::System::ScopedLock guard(lock);
    if (isListening) return;
    Welmo::System::CreateFolderOf(kDaemonSocket);  // the folder is deleted whenever the host restarts
    Ardel::GetAdapterServer()->Listen(kDaemonSocket);
    isListening = true;
}

Welmo::Service::Application& GetApplication() {
    if (Welmo::Service::Application* application = Welmo::Service::GetApp()) return *application;
    throw Welmo::NotInitializedException("Only a daemon can call run() and stop()");
}

PyObject* Run(PyObject*, PyObject*) {
    return Guarded([] {
        {
            const InterpreterUnlock unlock;
            Welmo::Service::Application& application = GetApplication();
            Listen();
            application.WaitForStop();
        }
        Py_RETURN_NONE;
    });
}

PyObject* Stop(PyObject*, PyObject*) {
    return Guarded([] {
        GetApplication().RequestStop();
        Py_RETURN_NONE;
    });
}

PyObject* Log(PyObject*, PyObject* text) {
    return Guarded([&] {
        Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_INFO, "%1",
                                                    PyObject_AsArdelPrimitive<std::string>(text));
        Py_RETURN_NONE;
    });
}

// The next functions create a client that calls a daemon through its socket.

struct Client {
    static constexpr const char* kName = "ardelbridge.client";

    const Ref<Ardel::StubAdapter> adapter;
    const std::string user;
};

PyObject* CallClient(PyObject* capsule, PyObject* arguments) {
    return Guarded([&] {
        const auto* client = static_cast<Client*>(PyCapsule_GetPointer(capsule, Client::kName));
        return Call(client->adapter.Get(), client->user, arguments);
    });
}

PyObject* Connect(PyObject*, PyObject* arguments, PyObject* keywords) {
    return Guarded([&]() -> PyObject* {
        static const char* names[] = {"socket", "user", nullptr};
        const char* socket = nullptr;
        const char* user = "";
        if (PyArg_ParseTupleAndKeywords(arguments, keywords, "s|s:connect", const_cast<char**>(names), &socket,
                                        &user) == 0) {
            return nullptr;
        }
        const Ref<Ardel::SocketAdapter> adapter(new Ardel::SocketAdapter(socket));
        {
            const bool isOwnSocket = !IsForked() && socket == std::string_view(kDaemonSocket) &&
                                     (sServesObjects || SoapConnection::HasLocalAgent());
            const InterpreterUnlock unlock;
            if (isOwnSocket) Listen();  // test scripts connect to their own process without calling run()
            adapter->Connect();
        }
        static PyMethodDef call = {"call", CallClient, METH_VARARGS, "call(reference or id, method, arguments...)"};
        auto client = std::make_unique<Client>(Client{Ref<Ardel::StubAdapter>(adapter), user});
        const PyRef capsule(CheckPy(PyCapsule_New(client.get(), Client::kName, [](PyObject* object) {
            delete static_cast<Client*>(PyCapsule_GetPointer(object, Client::kName));
        })));
        [[maybe_unused]] const Client* const owned = client.release();
        const PyRef function(CheckPy(PyCFunction_New(&call, capsule.Get())));
        const PyRef module(CheckPy(PyImport_ImportModule("types")));
        const PyRef namespaceClass(CheckPy(PyObject_GetAttrString(module.Get(), "SimpleNamespace")));
        const PyRef noArguments(CheckPy(PyTuple_New(0)));
        const PyRef members(CheckPy(Py_BuildValue("{sO}", "call", function.Get())));
        return CheckPy(PyObject_Call(namespaceClass.Get(), noArguments.Get(), members.Get()));
    });
}

// The next functions are for tests.

PyObject* AdvanceTime(PyObject*, PyObject* seconds) {
    return Guarded([&]() -> PyObject* {
        const double value = PyFloat_AsDouble(seconds);
        if (PyErr_Occurred() != nullptr) return nullptr;
        if (!Welmo::Test::SimulatedClock::IsInstalled()) {
            throw Welmo::InvalidStateException("Only a process with a simulated clock can call advance_time()");
        }
        {
            const InterpreterUnlock unlock;
            Welmo::Test::SimulatedClock::Advance(static_cast<int64_t>(value * 1e6));
        }
        Py_RETURN_NONE;
    });
}

/// Records all log lines for tests. Null without a simulated clock, because long-running daemons would run out of
/// memory.
Welmo::Test::LogCapture* sLog = nullptr;

PyObject* GetLogLines(PyObject*, PyObject*) {
    return Guarded([] {
        if (sLog == nullptr)
            throw Welmo::InvalidStateException("Only a process with a simulated clock can call log_lines()");
        const PyRef lines(CheckPy(PyList_New(0)));
        for (const Welmo::LogLine& line : sLog->Lines()) {
            const PyRef text(CheckPy(MakeText(line.text)));
            if (PyList_Append(lines.Get(), text.Get()) < 0) CheckPy(nullptr);
        }
        return Py_NewRef(lines.Get());
    });
}

PyObject* GetRealPath(PyObject*, PyObject* path) {
    return Guarded([&] { return MakeText(Welmo::System::RealPath(PyObject_AsArdelPrimitive<std::string>(path))); });
}

PyObject* RunControl(PyObject*, PyObject* arguments, PyObject* keywords) {
    return Guarded([&]() -> PyObject* {
        const char* name = nullptr;
        if (PyArg_ParseTuple(arguments, "s:control", &name) == 0) return nullptr;
        ControlArguments values;
        PyObject* key = nullptr;
        PyObject* value = nullptr;
        for (Py_ssize_t i = 0; keywords != nullptr && PyDict_Next(keywords, &i, &key, &value) != 0;) {
            values[GetText(key)] = PyObject_AsArdelAny(value);
        }
        Ref<Any> result;
        {
            const InterpreterUnlock unlock;
            result = CallControl(name, values);
        }
        return PyObject_FromArdelAny(result.Get());
    });
}

/// Loads the libraries that contain the API's types. They are in the same folder as this module. The module can't link
/// them, because they belong to higher layers.
void LoadTypeLibraries() {
    Dl_info self = {};
    dladdr(reinterpret_cast<void*>(&LoadTypeLibraries), &self);
    const std::filesystem::path folder = std::filesystem::path(self.dli_fname).parent_path();
    for (const char* name : {"libpexamgmt-types.so", "libquayd-types.so"}) {
        const std::filesystem::path library = folder / name;
        if (std::filesystem::exists(library) && dlopen(library.c_str(), RTLD_NOW | RTLD_GLOBAL) == nullptr) {
            throw Welmo::NotFoundException(dlerror());
        }
    }
    Ardel::InitializeStaticTypes();
}

PyCFunction WithKeywords(PyCFunctionWithKeywords function) {
    return reinterpret_cast<PyCFunction>(reinterpret_cast<void (*)()>(function));
}

}  // namespace

PyMODINIT_FUNC PyInit_ardelbridge() {
    static PyMethodDef functions[] = {
        {"serve", Serve, METH_VARARGS, "serve(id, interface, object): serves the Python object as a managed object."},
        {"call", CallObject, METH_VARARGS,
         "call(reference or id, method, arguments...): calls a managed object of this process or of the host agent."},
        {"caller_may", CallerMay, METH_O,
         "caller_may(privilege): returns whether the client whose call is being handled has this privilege."},
        {"connect", WithKeywords(Connect), METH_VARARGS | METH_KEYWORDS,
         "connect(socket, user=\"\"): connects to a daemon. The result has a function call(), which works like "
         "ardelbridge.call()."},
        {"run", Run, METH_NOARGS,
         "run(): serves clients on the daemon's socket until stop() is called or a signal stops the daemon."},
        {"stop", Stop, METH_NOARGS, "stop(): makes run() return."},
        {"log", Log, METH_O, "log(text): writes a line into the daemon's log."},
        {"advance_time", AdvanceTime, METH_O, "advance_time(seconds): advances the simulated clock."},
        {"log_lines", GetLogLines, METH_NOARGS,
         "log_lines(): returns everything that was logged so far. Needs a simulated clock."},
        {"real_path", GetRealPath, METH_O,
         "real_path(path): returns where a file of the host is on this machine's disk."},
        {"control", WithKeywords(RunControl), METH_VARARGS | METH_KEYWORDS,
         "control(name, **arguments): controls the simulated host."},
        {nullptr, nullptr, 0, nullptr}};
    static PyModuleDef definition = {PyModuleDef_HEAD_INIT,
                                     "ardelbridge",
                                     "The management API for scripts: its types, and calls of managed objects.",
                                     -1,
                                     functions,
                                     nullptr,
                                     nullptr,
                                     nullptr,
                                     nullptr};
    return Guarded([]() -> PyObject* {
        if (!PyCppArdelLib_Init()) throw Welmo::NotInitializedException("The interpreter bridge did not start");
        LoadTypeLibraries();
        if (Welmo::Test::SimulatedClock::IsInstalled() && sLog == nullptr) sLog = new Welmo::Test::LogCapture;
        PyRef module(CheckPy(PyModule_Create(&definition)));
        if (PyModule_AddObjectRef(module.Get(), "types", GetTypes()) < 0 ||
            PyModule_AddObjectRef(module.Get(), "MoRef", GetMoRefClass()) < 0) {
            return nullptr;
        }
        return module.Release();
    });
}
