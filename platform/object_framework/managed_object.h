// Managed objects, whose methods can be called from other processes, and the stubs through which clients call them.
#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "platform/object_framework/any.h"
#include "platform/object_framework/mo_ref.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/object.h"
#include "platform/runtime/thread_pool.h"

namespace Ardel {

/// The base class of all interfaces. An object may inherit it several times, so interfaces derive from it virtually.
class ManagedObject : public virtual Welmo::Object {
public:
    virtual ManagedObjectType* _GetType() const = 0;
    virtual MoRef* _GetRef() = 0;
    /// Called after the object was unregistered from its server.
    virtual void _Unregistered() = 0;
    static const TypeInfo& _GetStaticTypeInfo() { return gArdlManagedObjectTypeInfo; }
};

/// Additional values that are sent with a call, such as "operationID" and "realUser".
class RequestContext : public Welmo::ObjectImpl {
public:
    virtual void Set(const std::string& key, Any* value) = 0;
    /// Returns null if there is no value with this key.
    virtual Welmo::Ref<Any> Get(const std::string& key) const = 0;
    virtual std::vector<std::pair<std::string, Welmo::Ref<Any>>> GetAll() const = 0;
};
Welmo::Ref<RequestContext> CreateRequestContext();

/// Sends calls to the server of an object, and returns their results.
class StubAdapter : public Welmo::ObjectImpl {
public:
    /// Calls a method. Returns its result, or null if it returns nothing. Throws the method's fault if the call fails,
    /// or ConnectionException if there is no connection to the server.
    virtual Welmo::Ref<Any> Invoke(MoRef* ref, ManagedMethod* method, const ArgumentList& arguments,
                                   RequestContext* context) = 0;
};

/// A function that is called at the end of an asynchronous call. Its arguments are the scheduled call, the exception if
/// the call failed (otherwise null), and the result (null if there is none).
using Completion = std::function<void(Welmo::System::ScheduledItem*, Welmo::Exception*, Any*)>;

/// The base class of all client stubs. A stub represents an object that is served elsewhere, and sends calls to it.
class StubImpl : public Welmo::ObjectImpl, public virtual ManagedObject {
public:
    StubImpl(MoRef* ref, StubAdapter* adapter, RequestContext* context);

    MoRef* _GetRef() override { return _ref.Get(); }
    void _Unregistered() override {}

    /// Calls a method and waits for its result. Throws the same exceptions as StubAdapter::Invoke().
    virtual void _Invoke(ManagedMethod* method, const ArgumentList& arguments, Welmo::Ref<Any>& result);
    virtual void _Invoke_Task(ManagedMethod* method, const ArgumentList& arguments, Welmo::Ref<Any>& result);
    void _Invoke_Task(ManagedMethod* method, const ArgumentList& arguments);
    /// Calls a method on a thread of the application's pool. The same thread then calls `completion`, unless the call
    /// was canceled or the pool was shut down before the method could start. `item` receives the scheduled call.
    virtual void _StartInvoke(ManagedMethod* method, const ArgumentList& arguments, const Completion& completion,
                              Welmo::Ref<Welmo::System::ScheduledItem>& item);
    virtual void _StartInvoke_Task(ManagedMethod* method, const ArgumentList& arguments, const Completion& completion,
                                   Welmo::Ref<Welmo::System::ScheduledItem>& item);

    virtual StubAdapter* _GetStubAdapter() const { return _adapter.Get(); }
    /// Returns the context that is sent with all calls. The pointer is valid until the next _SetRequestContext().
    virtual RequestContext* _GetRequestContext() const { return _context.Get(); }
    virtual void _SetRequestContext(RequestContext* context) { _context = context; }

private:
    const Welmo::Ref<MoRef> _ref;
    const Welmo::Ref<StubAdapter> _adapter;
    Welmo::Ref<RequestContext> _context;
};

}  // namespace Ardel
