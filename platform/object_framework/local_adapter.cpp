#include "platform/object_framework/local_adapter.h"

#include "platform/object_framework/call_text.h"

namespace Ardel {

LocalAdapter::LocalAdapter(AdapterServer* server, std::string user) : _server(server), _user(std::move(user)) {}

Welmo::Ref<Any> LocalAdapter::Invoke(MoRef* ref, ManagedMethod* method, const ArgumentList& arguments,
                                     RequestContext* context) {
    return ReadResponse(_server->HandleRequest(WriteCall(*ref, *method, arguments, context), _user));
}

}  // namespace Ardel
