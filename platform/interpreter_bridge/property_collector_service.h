// Follows properties of many objects of the host agent at once.
#pragma once

#include "platform/object_framework/property_collector.h"
#include "platform/runtime/object.h"

namespace PyCppArdel {

/// Comes from the local service connection. Its listeners stay registered as long as the process lives.
class PropertyCollectorService : public Welmo::ObjectImpl {
public:
    /// How an object update came about.
    enum UpdateKind : int { MODIFY = 0, ENTER = 1, LEAVE = 2 };

    class ObjectUpdateListener : public Welmo::ObjectImpl {
    public:
        /// What to follow: the objects to begin with, the property that leads on to others, and which properties of
        /// those count. The flag has no effect. Asked once, by Register.
        virtual void GetFilterSpec(Welmo::Ref<Ardel::Core::PropertyCollector::FilterSpec>& filter, bool& flag) = 0;
        /// An object has come among those that the filter selects, has left them, or a property of it has changed.
        /// Called on the service's own queue, one at a time and with no lock held.
        virtual void OnObjectUpdates(Ardel::Core::PropertyCollector::ObjectUpdate* update) = 0;
    };

    /// First the listener hears of all objects there are, as entering. Throws InvalidStateException once the connection
    /// is closed. While the agent doesn't answer, it is asked again.
    virtual void Register(ObjectUpdateListener* listener) = 0;
};

}  // namespace PyCppArdel
