#pragma once

#include <string>

#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/managed_object.h"

namespace Ardel {

/// Calls objects that this process serves, on the calling thread. Arguments and results are still converted to text and
/// back, so the caller and the object never share data.
class LocalAdapter : public StubAdapter {
public:
    /// `user` is the caller of all calls whose context doesn't name a user.
    LocalAdapter(AdapterServer* server, std::string user);

    Welmo::Ref<Any> Invoke(MoRef* ref, ManagedMethod* method, const ArgumentList& arguments,
                           RequestContext* context) override;

private:
    AdapterServer* const _server;
    const std::string _user;
};

}  // namespace Ardel
