// How a library of generated types describes them to the framework. Only generated code uses it.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "platform/object_framework/array.h"
#include "platform/object_framework/data_object.h"
#include "platform/object_framework/type.h"

namespace Ardel {

/// What methods without parameters and without faults point to.
extern const PropertyInfo kNoItems[1];
extern const TypeInfo* const kNoFaults[1];

/// Texts from the values of an enumeration's array, and an array from texts.
Welmo::Ref<Any> ConvertToTexts(const Any* values, std::size_t count,
                               int (*get)(const Any* values, std::size_t position), const EnumType* type);
Any* ConvertFromTexts(const Any* texts, Any* (*create)(), void (*append)(Any* values, int value), const EnumType* type);

/// The boxes and arrays of an enumeration, for code that knows only its record.
template <class E>
struct EnumOperations {
    static int GetValue(const Any* box) {
        return static_cast<int>(NarrowAnyTo<Primitive<E>>(const_cast<Any*>(box))->GetValue());
    }
    static Any* Box(int value) { return new Primitive<E>(static_cast<E>(value)); }
    static int GetItem(const Any* values, std::size_t position) {
        return static_cast<int>((*static_cast<const Array<E>*>(values))[position]);
    }
    static void Append(Any* values, int value) { static_cast<Array<E>*>(values)->push_back(static_cast<E>(value)); }
    static void ToTexts(const Any* values, const EnumType* type, Welmo::Ref<Any>& texts) {
        const auto* array = NarrowAnyTo<Array<E>>(const_cast<Any*>(values));
        texts = ConvertToTexts(array, array->size(), &GetItem, type);
    }
    static Any* FromTexts(const Any* texts, const EnumType* type) {
        return ConvertFromTexts(texts, &CreateArray, &Append, type);
    }
    static Any* CreateArray() { return new Array<E>; }
};
template <class E>
inline constexpr EnumFuncs kEnumFuncs = {&EnumOperations<E>::GetValue, &EnumOperations<E>::Box,
                                         &EnumOperations<E>::ToTexts, &EnumOperations<E>::FromTexts,
                                         &EnumOperations<E>::CreateArray};

/// The stub factory of an interface's record.
template <class Stub>
ManagedObject* CreateStub(MoRef* ref, StubAdapter* adapter, RequestContext* context) {
    return new Stub(ref, adapter, context);
}

/// The position of the item of exactly this name in a descriptor array, or -1.
int FindItem(const PropertyInfo* items, const char* name, int length);

/// One row of a library's registration table.
struct RegisteredType {
    constexpr RegisteredType(const DataClass& type) : data(&type) {}             // NOLINT(google-explicit-constructor)
    constexpr RegisteredType(const EnumClass& type) : enumeration(&type) {}      // NOLINT(google-explicit-constructor)
    constexpr RegisteredType(const ManagedTypeInfo& type) : interface(&type) {}  // NOLINT(google-explicit-constructor)

    const DataClass* data = nullptr;
    const EnumClass* enumeration = nullptr;
    const ManagedTypeInfo* interface = nullptr;
};

/// Makes the type objects of a table in its order, into as many slots, and returns the slots.
Type** CreateTypes(std::span<const RegisteredType> table, Type** slots);
/// For a namespace that only adds versions.
Type** CreateNoTypes(int& count);

}  // namespace Ardel
