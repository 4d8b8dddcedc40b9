#include "platform/object_framework/registration.h"

#include <string_view>

namespace Ardel {

constinit const PropertyInfo kNoItems[1] = {};
constinit const TypeInfo* const kNoFaults[1] = {};

Welmo::Ref<Any> ConvertToTexts(const Any* values, std::size_t count, int (*get)(const Any*, std::size_t),
                               const EnumType* type) {
    const Welmo::Ref<Array<std::string>> texts(new Array<std::string>);
    for (std::size_t i = 0; i < count; i++) texts->push_back(type->GetTag(get(values, i)));
    return texts;
}

Any* ConvertFromTexts(const Any* texts, Any* (*create)(), void (*append)(Any*, int), const EnumType* type) {
    std::vector<int> values;
    for (const std::string& text : *NarrowAnyTo<Array<std::string>>(const_cast<Any*>(texts))) {
        values.push_back(type->GetValue(text));
    }
    Any* array = create();
    for (const int value : values) append(array, value);
    return array;
}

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
