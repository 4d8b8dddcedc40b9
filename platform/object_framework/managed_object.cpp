#include "platform/object_framework/managed_object.h"

#include <map>
#include <memory>

#include "platform/runtime/application.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/log.h"

namespace Ardel {

using Welmo::Ref;
using Welmo::System::ScheduledItem;
using Welmo::System::ScopedLock;

namespace {

/// Uses a lock, because several threads may make calls with the same context.
class RequestContextImpl : public RequestContext {
public:
    void Set(const std::string& key, Any* value) override {
        ScopedLock guard(_lock);
        _values[key] = value;
    }

    Ref<Any> Get(const std::string& key) const override {
        ScopedLock guard(_lock);
        const auto found = _values.find(key);
        return found != _values.end() ? found->second : nullptr;
    }

    std::vector<std::pair<std::string, Ref<Any>>> GetAll() const override {
        ScopedLock guard(_lock);
        return {_values.begin(), _values.end()};
    }

private:
    mutable Welmo::System::MutexValue _lock;
    std::map<std::string, Ref<Any>> _values GUARDED_BY(_lock);
};

/// Returns the context to send with a call. If this thread works on an operation, the context includes the operation's
/// id, so that the called process can log it.
Ref<RequestContext> MakeCallContext(RequestContext* context) {
    constexpr const char* kOperationId = "operationID";
    const std::string operation = Welmo::Service::GetLogContext("opID");
    if (operation.empty() || (context != nullptr && context->Get(kOperationId))) return Ref<RequestContext>(context);
    const Ref<RequestContext> extended = CreateRequestContext();
    if (context != nullptr) {
        for (const auto& [key, value] : context->GetAll()) extended->Set(key, value.Get());
    }
    extended->Set(kOperationId, new Primitive<std::string>(operation));
    return extended;
}

}  // namespace

Ref<RequestContext> CreateRequestContext() { return Ref<RequestContext>(new RequestContextImpl); }

StubImpl::StubImpl(MoRef* ref, StubAdapter* adapter, RequestContext* context)
    : _ref(ref), _adapter(adapter), _context(context) {}

void StubImpl::_Invoke(ManagedMethod* method, const ArgumentList& arguments, Ref<Any>& result) {
    result = _adapter->Invoke(_ref.Get(), method, arguments, MakeCallContext(_context.Get()).Get());
}

void StubImpl::_Invoke_Task(ManagedMethod* method, const ArgumentList& arguments, Ref<Any>& result) {
    _Invoke(method, arguments, result);
}

void StubImpl::_Invoke_Task(ManagedMethod* method, const ArgumentList& arguments) {
    Ref<Any> ignored;
    _Invoke_Task(method, arguments, ignored);
}

void StubImpl::_StartInvoke(ManagedMethod* method, const ArgumentList& arguments, const Completion& completion,
                            Ref<ScheduledItem>& item) {
    const std::function<void(ScheduledItem*)> call = [ref = _ref, adapter = _adapter, method, arguments, completion,
                                                      context = MakeCallContext(_context.Get())](ScheduledItem* run) {
        Ref<Any> result;
        std::unique_ptr<Welmo::Exception> failure;
        try {
            result = adapter->Invoke(ref.Get(), method, arguments, context.Get());
        } catch (const Welmo::Exception& e) {
            failure.reset(e.Clone());
        } catch (const std::exception& e) {
            failure = std::make_unique<Welmo::Exception>(e.what());
        }
        completion(run, failure.get(), result.Get());
    };
    Welmo::Service::Application* const application = Welmo::Service::GetApp();
    if (application == nullptr) throw Welmo::NotInitializedException("Asynchronous calls need an application");
    application->GetThreadPool()->ScheduleTimer<void>(call, 0, item);
}

void StubImpl::_StartInvoke_Task(ManagedMethod* method, const ArgumentList& arguments, const Completion& completion,
                                 Ref<ScheduledItem>& item) {
    _StartInvoke(method, arguments, completion, item);
}

}  // namespace Ardel
