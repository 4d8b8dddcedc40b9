// Serves this process's managed objects, to callers in it and over a socket.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "platform/object_framework/managed_object.h"

namespace Ardel {

/// A call finds its object and method, has its user's privileges checked against what the method and its parameters ask
/// for, then its arguments against the method's descriptors, and runs with its context as the thread's activation.
/// Whatever the object throws reaches the caller as a fault.
///
/// Users and what they may do stand in the configuration, section "security/users": one entry for each, whose value
/// lists privileges, "*" for all. Without that section, "root" and "pexamgmtd" may do everything. The server's own user
/// always may.
class AdapterServer {
public:
    AdapterServer();
    ~AdapterServer();
    AdapterServer(const AdapterServer&) = delete;
    AdapterServer& operator=(const AdapterServer&) = delete;

    /// Serves the object under its id, and holds it until it is unregistered. Of several objects with one id, the
    /// newest is served.
    void Register(ManagedObject* object);
    void Unregister(ManagedObject* object);

    /// Answers a call in place of the object's own dispatcher; false leaves it to that one. Runs in the thread of the
    /// call.
    using Router = std::function<bool(ManagedObject* object, ManagedMethod* method, ArgumentList& arguments,
                                      Welmo::Ref<Any>& result)>;
    void SetRouter(Router router);

    /// Serves callers on this Unix socket, which only the server's own user and root can open. Raises
    /// ConnectionException when that is not possible, for example because another process serves it.
    void Listen(const std::string& socket);
    /// Stops listening and ends all connections. Calls under way get 10 s to finish.
    void Stop();

    /// Carries out the call that the request's text holds, and returns the answer's text. The user counts for a context
    /// that names none. Never throws.
    std::string Answer(std::string request, const std::string& user);

private:
    Welmo::Ref<Any> Call(std::string request, const std::string& user);

    struct State;
    const std::unique_ptr<State> _state;
};

/// The one of this process, which lives as long as it.
AdapterServer* GetAdapterServer();

}  // namespace Ardel
