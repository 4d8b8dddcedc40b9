#pragma once

#include <exception>
#include <vector>

#include "platform/runtime/log.h"
#include "provider/util/component.h"

namespace Hostsvc {

/// The list of all components of the provider. They are started and refreshed in the order in which they were added,
/// and stopped in reverse order. If one of them fails, the others are still started, refreshed or stopped.
class Components {
public:
    /// Creates a component of class T, and appends it to the list.
    template <class T, class... Arguments>
    Welmo::Ref<T> Add(Arguments&&... arguments) {
        const Welmo::Ref<T> component(new T(std::forward<Arguments>(arguments)...));
        _entries.push_back({component.Get(), false});
        return component;
    }
    /// Returns the component of class T. Throws std::bad_cast if there is none.
    template <class T>
    T& Get() const {
        for (const Entry& entry : _entries) {
            if (auto* found = dynamic_cast<T*>(entry.component.Get())) return *found;
        }
        throw std::bad_cast();
    }

    /// Allows the components to start. From now on, each call of RefreshLocked() first starts all components that
    /// haven't been started yet.
    void StartLocked() REQUIRES(theProviderLock) { _isStarting = true; }
    /// Refreshes all components. If some of them fail, still refreshes the others, and then throws the first exception.
    void RefreshLocked() REQUIRES(theProviderLock);
    /// Stops all components. Logs their exceptions and doesn't throw them.
    void Stop(const Welmo::Service::Logger& logger);

private:
    struct Entry {
        Welmo::Ref<Component> component;
        bool isStarted;
    };

    std::vector<Entry> _entries;  // doesn't change after the provider's constructor has ended
    bool _isStarting GUARDED_BY(theProviderLock) = false;
};

}  // namespace Hostsvc
