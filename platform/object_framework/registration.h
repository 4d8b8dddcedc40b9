// Functions that generated code uses to register the types of a library.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "platform/object_framework/array.h"
#include "platform/object_framework/data_object.h"
#include "platform/object_framework/type.h"

namespace Ardel {

/// Empty lists, for methods that have no parameters or throw no faults.
extern const PropertyInfo kNoItems[1];
extern const TypeInfo* const kNoFaults[1];

/// Returns the names of the enumeration values in `values`, an array with `count` items. `get` returns the item at a
/// position.
Welmo::Ref<Any> ConvertToTexts(const Any* values, std::size_t count,
                               int (*get)(const Any* values, std::size_t position), const EnumType* type);
/// Creates an array of enumeration values from their names. `create` creates the array, and `append` adds a value to
/// it.
Any* ConvertFromTexts(const Any* texts, Any* (*create)(), void (*append)(Any* values, int value), const EnumType* type);

/// Functions for values and arrays of the enumeration E. Code that doesn't know E at compile time calls them through
/// kEnumFuncs.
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

/// Creates a client stub. The ManagedTypeInfo of each interface contains a pointer to this function.
template <class Stub>
ManagedObject* CreateStub(MoRef* ref, StubAdapter* adapter, RequestContext* context) {
    return new Stub(ref, adapter, context);
}

/// Returns the position of the item with this name, or -1 if there is none. `length` is the length of `name`, which
/// needn't end with a zero byte.
int FindItem(const PropertyInfo* items, const char* name, int length);

/// An entry in a library's registration table. One of the pointers is set, and the others are null.
struct RegisteredType {
    constexpr RegisteredType(const DataClass& type) : data(&type) {}             // NOLINT(google-explicit-constructor)
    constexpr RegisteredType(const EnumClass& type) : enumeration(&type) {}      // NOLINT(google-explicit-constructor)
    constexpr RegisteredType(const ManagedTypeInfo& type) : interface(&type) {}  // NOLINT(google-explicit-constructor)

    const DataClass* data = nullptr;
    const EnumClass* enumeration = nullptr;
    const ManagedTypeInfo* interface = nullptr;
};

/// Creates a type object for each entry of the table, and stores them in `slots` in the same order. Returns `slots`.
Type** CreateTypes(std::span<const RegisteredType> table, Type** slots);
/// Creates no types. This is for namespaces that contain only versions.
Type** CreateNoTypes(int& count);

}  // namespace Ardel
