// Managed objects, and the client stubs that stand for those served elsewhere.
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

/// The base of every interface. An interface derives from it virtually, so that a served object narrows by a cast.
class ManagedObject : public virtual Welmo::Object {
public:
    virtual ManagedObjectType* _GetType() const = 0;
    virtual MoRef* _GetRef() = 0;
    /// Called once the object is no longer served.
    virtual void _Unregistered() = 0;
    static const TypeInfo& _GetStaticTypeInfo() { return gArdlManagedObjectTypeInfo; }
};

/// What travels with a call beside its arguments: "operationID", "realUser" and the like.
class RequestContext : public Welmo::ObjectImpl {
public:
    virtual void Set(const std::string& key, Any* value) = 0;
    /// Null when there is no value of that key.
    virtual Welmo::Ref<Any> Get(const std::string& key) const = 0;
    virtual std::vector<std::pair<std::string, Welmo::Ref<Any>>> GetAll() const = 0;
};
Welmo::Ref<RequestContext> CreateRequestContext();

/// Carries calls to where an object is served.
class StubAdapter : public Welmo::ObjectImpl {
public:
    /// Returns the result, null for none. Throws the call's fault, or ConnectionException when the way is broken.
    virtual Welmo::Ref<Any> Invoke(MoRef* ref, ManagedMethod* method, const ArgumentList& arguments,
                                   RequestContext* context) = 0;
};

/// Takes the scheduled item, the exception of a failed call or null, and the returned value or null.
using Completion = std::function<void(Welmo::System::ScheduledItem*, Welmo::Exception*, Any*)>;

class StubImpl : public Welmo::ObjectImpl, public virtual ManagedObject {
public:
    StubImpl(MoRef* ref, StubAdapter* adapter, RequestContext* context);

    MoRef* _GetRef() override { return _ref.Get(); }
    void _Unregistered() override {}

    /// A call and its answer. Throws what the adapter throws.
    virtual void _Invoke(ManagedMethod* method, const ArgumentList& arguments, Welmo::Ref<Any>& result);
    virtual void _Invoke_Task(ManagedMethod* method, const ArgumentList& arguments, Welmo::Ref<Any>& result);
    void _Invoke_Task(ManagedMethod* method, const ArgumentList& arguments);
    /// The same on a thread of the pool, which then calls the completion.
    virtual void _StartInvoke(ManagedMethod* method, const ArgumentList& arguments, const Completion& completion,
                              Welmo::Ref<Welmo::System::ScheduledItem>& item);
    virtual void _StartInvoke_Task(ManagedMethod* method, const ArgumentList& arguments, const Completion& completion,
                                   Welmo::Ref<Welmo::System::ScheduledItem>& item);

    virtual StubAdapter* _GetStubAdapter() const { return _adapter.Get(); }
    /// Borrowed: valid until the next _SetRequestContext.
    virtual RequestContext* _GetRequestContext() const { return _context.Get(); }
    virtual void _SetRequestContext(RequestContext* context) { _context = context; }

private:
    const Welmo::Ref<MoRef> _ref;
    const Welmo::Ref<StubAdapter> _adapter;
    Welmo::Ref<RequestContext> _context;
};

}  // namespace Ardel
