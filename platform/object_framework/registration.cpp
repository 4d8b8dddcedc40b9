#include "platform/object_framework/registration.h"

#include <string_view>

namespace Ardel {

constinit const PropertyInfo kNoItems[1] = {};
constinit const TypeInfo* const kNoFaults[1] = {};

int FindItem(const PropertyInfo* items, const char* name, int length) {
    const std::string_view wanted(name, static_cast<std::size_t>(length));
    for (int i = 0; items[i].type != nullptr; i++) {
        if (wanted == items[i].name) return i;
    }
    return -1;
}

Type** CreateTypes(std::span<const RegisteredType> table, Type** slots) {
    Type** slot = slots;
    for (const RegisteredType& row : table) {
        if (row.data != nullptr) {
            *row.data->type = CreateDataObjectType(row.data->record);
            *slot++ = *row.data->type;
        } else if (row.enumeration != nullptr) {
            *slot++ = new EnumType(row.enumeration->record, row.enumeration->functions);
        } else {
            *slot++ = CreateManagedObjectType(row.interface);
        }
    }
    return slots;
}

Type** CreateNoTypes(int& count) {
    count = 0;
    return nullptr;
}

}  // namespace Ardel
