#include "platform/object_framework/adapter_server.h"

#include <cxxabi.h>

#include <atomic>
#include <vector>

#include "platform/object_framework/activation.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/call_text.h"
#include "platform/object_framework/data_object.h"
#include "platform/object_framework/null_items.h"
#include "platform/object_framework/privileges.h"
#include "platform/object_framework/socket_channel.h"
#include "platform/object_framework/socket_server.h"
#include "platform/runtime/application.h"
#include "platform/runtime/locks.h"

namespace Ardel {

using Welmo::Ref;
using Welmo::System::ScopedLock;

struct AdapterServer::State {
    Welmo::System::MutexValue lock;
    /// Contains all routers that were ever set, because calls may still be using an earlier one.
    std::vector<std::unique_ptr<const Router>> routers GUARDED_BY(lock);
    std::atomic<const Router*> router{nullptr};
    std::vector<std::unique_ptr<SocketServer>> sockets GUARDED_BY(lock);
};

namespace {

Welmo::Service::Application* GetApplication() {
    if (Welmo::Service::Application* application = Welmo::Service::GetApp()) return application;
    throw Welmo::NotInitializedException("The application is not initialized");
}

ManagedMethod* FindMethod(const ManagedObjectType* type, std::string_view wireName) {
    for (; type != nullptr; type = static_cast<const ManagedObjectType*>(type->GetParent())) {
        if (ManagedMethod* method = type->GetWsdlMethod(wireName)) return method;
    }
    return nullptr;
}

/// Checks the arguments against the method's parameters, and throws InvalidArgument for the first one that doesn't
/// match. Extends `arguments` to one item for each parameter. Afterward, only optional arguments are null, and no array
/// contains a null item.
void CheckArguments(const ManagedMethod& method, ArgumentList& arguments) {
    const auto& parameters = method.GetParameters();
    if (arguments.size() > parameters.size()) ThrowInvalidArgument("arguments");
    arguments.resize(parameters.size());
    for (std::size_t i = 0; i < arguments.size(); i++) {
        const PropertyInfo& parameter = *parameters[i];
        Ref<Any>& argument = arguments[i];
        // Callers may pass null instead of an empty array.
        if (!argument && parameter.IsArray() && !parameter.IsOptional()) {
            argument = CreateArrayOf(*FindType(*parameter.type));
        }
        const bool fits =
            argument ? IsValueOf(*argument, parameter) && !HasNullItem(*argument) : parameter.IsOptional();
        if (!fits) ThrowInvalidArgument(parameter.name);
    }
}

/// Throws AccessDenied unless the user has the privileges that the method and its parameters require. The privilege of
/// an optional parameter is required only if the caller passes the parameter, or if the method itself requires no
/// privilege.
void CheckPrivileges(const ManagedMethod& method, const CallRequest& call, const std::string& user) {
    const char* const own = method.GetPrivilege();
    CheckPrivilege(user, own);
    const auto& parameters = method.GetParameters();
    for (std::size_t i = 0; i < parameters.size(); i++) {
        const PropertyInfo& parameter = *parameters[i];
        const bool isNeeded = own == nullptr || !parameter.IsOptional() || call.HasArgument(i);
        if (isNeeded && parameter.privilege != nullptr) CheckPrivilege(user, parameter.privilege);
    }
}

struct PreparedCall {
    Ref<ManagedObject> object;
    ManagedMethod* method;
    Ref<RequestContext> context;
    ArgumentList arguments;
};

/// Finds the object and the method of a request, and checks the user's privileges and the arguments. Creates the
/// arguments only after checking the privileges, so that an unauthorized request takes little memory.
PreparedCall PrepareCall(std::string request, const std::string& user) {
    CallRequest call(std::move(request));
    const Ref<Welmo::Object> found = GetApplication()->Find(call.GetObjectId());
    auto* object = dynamic_cast<ManagedObject*>(found.Get());
    if (object == nullptr) ThrowManagedObjectNotFound(call.GetObjectId());
    ManagedMethod* method = FindMethod(object->_GetType(), call.GetMethod());
    if (method == nullptr) {
        ThrowFaultWithMsg<Fault::NotSupported>(call.GetObjectId() + " has no method " + call.GetMethod());
    }
    const std::string realUser = call.GetUser(user);
    CheckPrivileges(*method, call, realUser);
    PreparedCall prepared{Ref<ManagedObject>(object), method, call.ReadContext(), call.ReadArguments()};
    prepared.context->Set(kRealUser, new Primitive<std::string>(realUser));
    CheckArguments(*method, prepared.arguments);
    return prepared;
}

/// Converts the current exception into a fault. Call this only in a catch block.
Ref<MethodFault> DescribeFailure() {
    try {
        throw;
    } catch (const MethodFault::Exception& e) {
        return Ref<MethodFault>(e.GetFault());
    } catch (const std::exception& e) {
        return MakeSystemError(e.what());
    } catch (const abi::__forced_unwind&) {
        throw;
    } catch (...) {
        return MakeSystemError("Unknown error");
    }
}

}  // namespace

AdapterServer::AdapterServer() : _state(std::make_unique<State>()) {}
AdapterServer::~AdapterServer() { Stop(); }

void AdapterServer::Register(ManagedObject* object) { GetApplication()->Register(object->_GetRef()->GetId(), object); }

void AdapterServer::Unregister(ManagedObject* object) {
    const Ref<ManagedObject> held(object);
    GetApplication()->Unregister(object->_GetRef()->GetId(), object);
    object->_Unregistered();
}

void AdapterServer::SetRouter(Router router) {
    ScopedLock guard(_state->lock);
    _state->router = router ? _state->routers.emplace_back(new Router(std::move(router))).get() : nullptr;
}

void AdapterServer::Listen(const std::string& socket) {
    auto server = std::make_unique<SocketServer>(socket, [this, user = GetProcessUser()](std::string request) {
        return HandleRequest(std::move(request), user);
    });
    ScopedLock guard(_state->lock);
    _state->sockets.push_back(std::move(server));
}

void AdapterServer::Stop() {
    ScopedLock guard(_state->lock);
    const auto sockets = std::move(_state->sockets);
    guard.Unlock();
}

Ref<Any> AdapterServer::Call(std::string request, const std::string& user) {
    PreparedCall call = PrepareCall(std::move(request), user);
    const Activation activation(call.context.Get());
    const Router* router = _state->router;
    Ref<Any> result;
    if (router != nullptr && (*router)(call.object.Get(), call.method, call.arguments, result)) return result;
    const auto invoke = call.method->GetOwner()->GetRecord().invokeMethod;
    if (invoke == nullptr) ThrowNotSupported(call.method->GetWireName());
    invoke(call.object.Get(), call.method->GetIndex(), call.arguments, result);
    return result;
}

std::string AdapterServer::HandleRequest(std::string request, const std::string& user) {
    std::string response;
    try {
        response = WriteResult(Call(std::move(request), user).Get());
    } catch (...) {
        const Ref<MethodFault> fault = DescribeFailure();
        try {
            response = WriteFault(fault.Get());
        } catch (const std::exception& e) {
            response = WriteFault(MakeSystemError(e.what()).Get());
        }
    }
    if (response.size() <= kMaxMessageSize) return response;
    return WriteFault(MakeSystemError("The result exceeds the maximum message size").Get());
}

AdapterServer* GetAdapterServer() {
    static auto* const server = new AdapterServer;
    return server;
}

}  // namespace Ardel
