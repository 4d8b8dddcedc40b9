// The provider's components in their order.
#pragma once

#include <exception>
#include <vector>

#include "platform/runtime/log.h"
#include "provider/util/component.h"

namespace Hostsvc {

/// Started and refreshed in the order in which they were added, stopped in reverse. One that fails holds no other back.
class Components {
public:
    /// Creates a component at the end of the list.
    template <class T, class... Arguments>
    Welmo::Ref<T> Add(Arguments&&... arguments) {
        const Welmo::Ref<T> component(new T(std::forward<Arguments>(arguments)...));
        _entries.push_back({component.Get(), false});
        return component;
    }
    /// The component of this class. There is one, or else std::bad_cast.
    template <class T>
    T& Get() const {
        for (const Entry& entry : _entries) {
            if (auto* found = dynamic_cast<T*>(entry.component.Get())) return *found;
        }
        throw std::bad_cast();
    }

    /// From now on a refresh starts first what hasn't started.
    void StartLocked() REQUIRES(theProviderLock) { _isStarting = true; }
    /// Throws the first failure after all were tried.
    void RefreshLocked() REQUIRES(theProviderLock);
    /// Throws nothing.
    void Stop(const Welmo::Service::Logger& logger);

private:
    struct Entry {
        Welmo::Ref<Component> component;
        bool isStarted;
    };

    std::vector<Entry> _entries;  // complete after the provider's constructor
    bool _isStarting GUARDED_BY(theProviderLock) = false;
};

}  // namespace Hostsvc
