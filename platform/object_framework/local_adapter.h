#pragma once

#include <string>

#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/managed_object.h"

namespace Ardel {

/// Calls objects that the same process serves, in the calling thread. Arguments and results cross as text all the same,
/// so both sides share nothing.
class LocalAdapter : public StubAdapter {
public:
    /// Calls whose context names no user are this user's.
    LocalAdapter(AdapterServer* server, std::string user);

    Welmo::Ref<Any> Invoke(MoRef* ref, ManagedMethod* method, const ArgumentList& arguments,
                           RequestContext* context) override;

private:
    AdapterServer* const _server;
    const std::string _user;
};

}  // namespace Ardel
