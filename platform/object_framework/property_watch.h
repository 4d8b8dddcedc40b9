// Notifications about changed properties of managed objects.
#pragma once

#include <functional>
#include <string>

#include "platform/runtime/object.h"

namespace Ardel {

/// A subscription to the changes of an object's properties. It ends with Cancel(), or when its last reference is
/// released. Neither waits for a notification that has already begun.
class Watch : public Welmo::ObjectImpl {
public:
    virtual void Cancel() = 0;
};

/// Calls `function` whenever a property of this object gets a new value. `path` is the path of the property. The object
/// must be served by this process, but it may be registered later.
///
/// The calls run on a work queue, one at a time, in the order of the changes. No lock is held during a call.
Welmo::Ref<Watch> WatchProperties(const std::string& objectId, std::function<void(const std::string& path)> function);

/// Notifies everyone who watches this property's object. Doesn't wait until they have handled the notification.
void NotifyAssigned(const std::string& objectId, const std::string& path);

}  // namespace Ardel
