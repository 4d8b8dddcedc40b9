#include "platform/object_framework/property_watch.h"

#include <atomic>
#include <vector>

#include "platform/runtime/application.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/locks.h"

namespace Ardel {

using Welmo::Ref;
using Welmo::System::ScopedLock;

namespace {

struct Subscription : public Welmo::ObjectImpl {
    Subscription(std::string id, std::function<void(const std::string&)> function)
        : objectId(std::move(id)), notify(std::move(function)) {}

    const std::string objectId;
    const std::function<void(const std::string&)> notify;
    std::atomic<bool> isActive{true};
};

class Subscriptions {
public:
    static Subscriptions& Instance() {
        static auto* const subscriptions = new Subscriptions;
        return *subscriptions;
    }

    void Add(const Ref<Subscription>& subscription) {
        ScopedLock guard(_lock);
        _all.push_back(subscription);
    }

    void Remove(const Ref<Subscription>& subscription) {
        ScopedLock guard(_lock);
        std::erase(_all, subscription);
    }

    /// Notifies all watches of an object. Holds the lock until all notifications are posted, so that all watches get
    /// them in the same order.
    void Notify(const std::string& objectId, const std::string& path) {
        Welmo::Service::Application* const application = Welmo::Service::GetApp();
        if (application == nullptr) return;
        ScopedLock guard(_lock);
        for (const Ref<Subscription>& subscription : _all) {
            if (subscription->objectId != objectId) continue;
            application->GetThreadPool()->GetWorkQueue({"PropertyWatch", 16, 1})->Post([subscription, path] {
                if (subscription->isActive) subscription->notify(path);
            });
        }
    }

private:
    Welmo::System::MutexValue _lock;
    std::vector<Ref<Subscription>> _all GUARDED_BY(_lock);
};

class WatchImpl : public Watch {
public:
    explicit WatchImpl(Ref<Subscription> subscription) : _subscription(std::move(subscription)) {}
    ~WatchImpl() override { End(); }
    void Cancel() override { End(); }

private:
    void End() {
        _subscription->isActive = false;
        Subscriptions::Instance().Remove(_subscription);
    }

    const Ref<Subscription> _subscription;
};

}  // namespace

Ref<Watch> WatchProperties(const std::string& objectId, std::function<void(const std::string& path)> function) {
    const Ref<Subscription> subscription(new Subscription(objectId, std::move(function)));
    Subscriptions::Instance().Add(subscription);
    return Ref<Watch>(new WatchImpl(subscription));
}

void NotifyAssigned(const std::string& objectId, const std::string& path) {
    try {
        Subscriptions::Instance().Notify(objectId, path);
    } catch (const Welmo::InvalidStateException&) {
        // The process is shutting down, so nobody is notified.
    }
}

}  // namespace Ardel
