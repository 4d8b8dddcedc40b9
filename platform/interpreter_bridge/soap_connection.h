// The connection of this process to the host agent.
#pragma once

#include <string>

#include "platform/interpreter_bridge/property_collector_service.h"
#include "platform/object_framework/managed_object.h"

namespace PyCppArdel {

class SoapConnection : public Welmo::ObjectImpl {
public:
    /// The one connection of this process: to the agent that runs in it, otherwise to the management daemon's socket,
    /// which serves the same objects. Lives as long as the process. Throws ConnectionException when neither answers;
    /// the next call tries again.
    static SoapConnection* GetLocalKorServiceConnection();

    /// Set by a host agent that runs in this process, before anybody asks for the connection.
    static void SetLocalAgent(Ardel::StubAdapter* adapter);
    static bool HasLocalAgent();

    virtual Ardel::StubAdapter* GetStubAdapter() = 0;
    /// Final: later calls through the adapter throw ConnectionException.
    virtual void Disconnect() = 0;
    virtual bool IsClosed() const = 0;

    Welmo::Ref<PropertyCollectorService> GetPropertyCollectorService();
};

/// The socket on which a management daemon listens.
inline constexpr const char* kDaemonSocket = "/var/run/orvanta/pexamgmtd.sock";

}  // namespace PyCppArdel
