// The connection through which this process calls the host agent.
#pragma once

#include <string>

#include "platform/interpreter_bridge/property_collector_service.h"
#include "platform/object_framework/managed_object.h"

namespace PyCppArdel {

class SoapConnection : public Welmo::ObjectImpl {
public:
    /// Returns this process's connection to the host agent. There is only one, and it is never deleted. If a host agent
    /// runs in this process, the connection calls it directly. Otherwise, the connection uses the socket of the
    /// management daemon, which serves the same objects. Throws ConnectionException if the daemon doesn't respond. The
    /// next call tries again.
    static SoapConnection* GetLocalKorServiceConnection();

    /// Sets the host agent that runs in this process. Call this before the first call of
    /// GetLocalKorServiceConnection().
    static void SetLocalAgent(Ardel::StubAdapter* adapter);
    static bool HasLocalAgent();

    virtual Ardel::StubAdapter* GetStubAdapter() = 0;
    /// Closes the connection for good. Later calls through its adapter throw ConnectionException.
    virtual void Disconnect() = 0;
    virtual bool IsClosed() const = 0;

    Welmo::Ref<PropertyCollectorService> GetPropertyCollectorService();
};

/// The Unix socket on which the management daemon listens.
inline constexpr const char* kDaemonSocket = "/var/run/orvanta/pexamgmtd.sock";

}  // namespace PyCppArdel
