#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/object_framework/managed_object.h"

namespace Ardel {

/// Serves the managed objects of this process, to clients in the process itself and on Unix sockets.
///
/// For each call, the server
/// - finds the object and its method,
/// - checks that the user has the privileges that the method and its parameters require,
/// - checks the arguments against the method's declaration,
/// - calls the method, which can get the call's context from GetCurrentActivation().
///
/// If the method throws an exception, the caller gets a fault.
///
/// The section "security/users" of the configuration has an entry for each user. The entry lists the user's privileges,
/// separated by spaces; "*" means all privileges. Without this section, the users "root" and "pexamgmtd" have all
/// privileges. The user who runs the server always has all privileges.
class AdapterServer {
public:
    AdapterServer();
    ~AdapterServer();
    AdapterServer(const AdapterServer&) = delete;
    AdapterServer& operator=(const AdapterServer&) = delete;

    /// Makes the object available under its id, and keeps a reference to it until it is unregistered. If several
    /// objects have the same id, clients reach the newest one.
    void Register(ManagedObject* object);
    void Unregister(ManagedObject* object);

    /// A function that may handle a call instead of the object. It returns false if the object should handle the call.
    /// It runs on the thread that handles the call.
    using Router = std::function<bool(ManagedObject* object, ManagedMethod* method, ArgumentList& arguments,
                                      Welmo::Ref<Any>& result)>;
    void SetRouter(Router router);

    /// Accepts clients on this Unix socket. Only root and the server's own user can open it. Throws ConnectionException
    /// if the server can't listen there, for example because another process does.
    void Listen(const std::string& socket);
    /// Stops listening and closes all connections. Waits up to 10 s for calls that are in progress.
    void Stop();

    /// Carries out a call and returns the text of the response. `request` is the text of the call. `user` is used if
    /// the call's context doesn't name a user. Never throws: if the call fails, the response contains a fault.
    std::string HandleRequest(std::string request, const std::string& user);

private:
    Welmo::Ref<Any> Call(std::string request, const std::string& user);

    struct State;
    const std::unique_ptr<State> _state;
};

/// Returns the server of this process. It exists until the process ends.
AdapterServer* GetAdapterServer();

}  // namespace Ardel
