#pragma once

#include "platform/object_framework/property_collector.h"
#include "platform/runtime/object.h"

namespace PyCppArdel {

/// Notifies listeners when objects of the host agent appear, disappear or change. Call
/// SoapConnection::GetPropertyCollectorService() to get this service. Listeners can't be unregistered, and are kept
/// until the process ends.
class PropertyCollectorService : public Welmo::ObjectImpl {
public:
    /// The kinds of changes. MODIFY means that a property of an object has changed. ENTER means that the listener's
    /// filter now selects the object, and LEAVE means that it no longer does.
    enum UpdateKind : int { MODIFY = 0, ENTER = 1, LEAVE = 2 };

    class ObjectUpdateListener : public Welmo::ObjectImpl {
    public:
        /// Sets `filter` to the objects and properties that the listener wants to follow. The filter names root
        /// objects, the property in which each root lists the objects to follow, and the properties of those objects.
        /// `flag` has no effect. Called once, by Register().
        virtual void GetFilterSpec(Welmo::Ref<Ardel::Core::PropertyCollector::FilterSpec>& filter, bool& flag) = 0;
        /// Handles a change to one of the selected objects. `update->kind` says what has happened. Called on the
        /// service's own work queue, one call at a time, without a lock held.
        virtual void OnObjectUpdates(Ardel::Core::PropertyCollector::ObjectUpdate* update) = 0;
    };

    /// Registers a listener, and first notifies it of all existing objects, with the kind ENTER. If the host agent
    /// doesn't respond, the service retries every 5 s. Throws InvalidStateException if the connection to the host agent
    /// is closed.
    virtual void Register(ObjectUpdateListener* listener) = 0;
};

}  // namespace PyCppArdel
