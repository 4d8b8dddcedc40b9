#include "platform/object_framework/null_items.h"

#include <span>

#include "platform/object_framework/array.h"
#include "platform/object_framework/member_storage.h"

namespace Ardel {

bool HasNullItem(const Any& value) {
    if (value._GetShape() == Shape::DataArray) {
        const auto& array = static_cast<const DataArrayBase&>(value);
        for (std::size_t i = 0; i < array.size(); i++) {
            const Any* item = array.GetItem(i);
            if (item == nullptr || HasNullItem(*item)) return true;
        }
    }
    if (value._GetShape() != Shape::DataObject) return false;
    const auto& object = static_cast<const DynamicData&>(value);
    for (const DataClass* part = &object._GetClass(); part != nullptr; part = part->parent) {
        for (const MemberInfo& member : std::span(part->members, part->memberCount)) {
            if (member.kind < MemberKind::Any) continue;
            const Any* held = MemberAt<Slot>(&object, member).Get();
            if (held != nullptr && HasNullItem(*held)) return true;
        }
    }
    return false;
}

}  // namespace Ardel
