// Tells who is interested that a property of a managed object has changed.
#pragma once

#include <functional>
#include <string>

#include "platform/runtime/object.h"

namespace Ardel {

/// Goes on until Cancel, or until its last reference is dropped. A call that has begun by then is not waited for.
class Watch : public Welmo::ObjectImpl {
public:
    virtual void Cancel() = 0;
};

/// Calls the function with the path of each property that the object of this id, served in this process, records as
/// assigned from now on. The calls come one after the other, in the order of the assignments, on a work queue and
/// without a lock held. The object need not exist yet.
Welmo::Ref<Watch> WatchProperties(const std::string& objectId, std::function<void(const std::string& path)> function);

/// Tells the watches of the object. Never waits for them.
void NotifyAssigned(const std::string& objectId, const std::string& path);

}  // namespace Ardel
