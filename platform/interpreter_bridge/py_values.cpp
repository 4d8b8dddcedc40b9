#include "platform/interpreter_bridge/py_values.h"

#include <datetime.h>

#include <chrono>
#include <limits>

#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/interpreter_bridge/py_errors.h"
#include "platform/interpreter_bridge/py_text.h"
#include "platform/interpreter_bridge/python_classes.h"
#include "platform/object_framework/data_object.h"
#include "platform/object_framework/fault.h"
#include "platform/object_framework/member_storage.h"
#include "platform/object_framework/mo_ref.h"
#include "platform/runtime/exception.h"

namespace PyCppArdel {

namespace {

using Ardel::Any;
using Ardel::Primitive;
using Ardel::PropertyInfo;
using Welmo::Ref;
using Welmo::System::DateTime;

constexpr int kMaximumDepth = 100;

/// Returns the name of the Python class that represents the type.
std::string GetPythonName(const Ardel::TypeInfo& type) {
    switch (type.kind) {
        case Ardel::KIND_BOOL:
            return "bool";
        case Ardel::KIND_INT:
        case Ardel::KIND_LONG:
            return "int";
        case Ardel::KIND_FLOAT:
            return "float";
        case Ardel::KIND_STRING:
        case Ardel::KIND_ENUM:
            return "str";
        case Ardel::KIND_DATETIME:
            return "datetime";
        case Ardel::KIND_BINARY:
            return "bytes";
        case Ardel::KIND_MANAGED_OBJECT:
            return "MoRef";
        default:
            return GetScriptName(type);
    }
}

/// Returns the name with its article, for example "an int".
std::string AddArticle(const std::string& name) {
    return (std::string_view("AEIOaeio").find(name[0]) != std::string_view::npos ? "an " : "a ") + name;
}

/// Thrown if a Python object, or an object inside it, doesn't have the expected type.
struct Mismatch {
    std::string path;  // the position inside the converted object, such as "children[0].numbers[1]"
    std::string expected;
    std::string found;
};

/// A position inside a converted value, and the type that is expected there.
struct Place {
    const Ardel::TypeInfo* type;  // null if any type is allowed
    bool isArray = false;
    const Place* outer = nullptr;
    const char* property = nullptr;  // the name, if the value is an argument, or a property of `outer`
    Py_ssize_t item = -1;            // the position, if the value is an item of the array `outer`
    int depth = 0;

    std::string GetPath() const {
        std::string path = outer != nullptr ? outer->GetPath() : "";
        if (property != nullptr) return path.empty() ? property : path + "." + property;
        return item >= 0 ? path + "[" + std::to_string(item) + "]" : path;
    }

    Place WithAnyType(bool array) const { return {nullptr, array, outer, property, item, depth}; }

    [[noreturn]] void ThrowMismatch(const std::string& found) const {
        const bool isAnyType = type == nullptr || type->kind == Ardel::KIND_ANY;
        std::string expected;
        if (isArray) {
            expected = isAnyType ? "a list" : "a list of " + GetPythonName(*type);
        } else {
            expected = isAnyType ? "a value of the API" : AddArticle(GetPythonName(*type));
        }
        throw Mismatch{GetPath(), expected, found};
    }
    [[noreturn]] void ThrowMismatch(PyObject* found) const {
        ThrowMismatch(found == Py_None ? "None" : AddArticle(Py_TYPE(found)->tp_name));
    }
};

Ref<Any> ToAny(PyObject* object, const Place& place);

// The next functions convert plain values.

Ref<Any> ToNumber(PyObject* object, const Place& place) {
    int overflow = 0;
    const long number = PyLong_AsLongAndOverflow(object, &overflow);
    if (place.type == &Ardel::gIntTypeInfo) {
        if (overflow != 0 || number < std::numeric_limits<int>::min() || number > std::numeric_limits<int>::max()) {
            place.ThrowMismatch("a number beyond 32 bits");
        }
        return Ref<Any>(new Primitive<int>(static_cast<int>(number)));
    }
    if (overflow != 0) place.ThrowMismatch("a number beyond 64 bits");
    return Ref<Any>(new Primitive<long>(number));
}

Ref<Any> ToFloat(PyObject* object, const Place& place) {
    const double number = PyFloat_AsDouble(object);
    if (number == -1 && PyErr_Occurred() != nullptr) {
        PyErr_Clear();
        place.ThrowMismatch("a number beyond 64 bits");
    }
    const float narrowed = static_cast<float>(number);
    if (std::isinf(narrowed) && !std::isinf(number)) place.ThrowMismatch("a number beyond the range of float");
    return Ref<Any>(new Primitive<float>(narrowed));
}

Ref<Any> ToDateTime(PyObject* object, const Place& place) {
    PyRef moment = PyRef::Borrow(object);
    const PyRef offset(CheckPy(PyObject_CallMethod(object, "utcoffset", nullptr)));
    if (offset.Get() != Py_None) {
        moment = PyRef(CheckPy(PyObject_CallMethod(object, "astimezone", "O", PyDateTime_TimeZone_UTC)));
        // If a script has derived its own class from datetime, astimezone() may return any object.
        if (!PyDateTime_Check(moment.Get())) place.ThrowMismatch(moment.Get());
    }
    PyObject* utc = moment.Get();
    const std::chrono::sys_days day =
        std::chrono::year(PyDateTime_GET_YEAR(utc)) / PyDateTime_GET_MONTH(utc) / PyDateTime_GET_DAY(utc);
    const auto time = day + std::chrono::hours(PyDateTime_DATE_GET_HOUR(utc)) +
                      std::chrono::minutes(PyDateTime_DATE_GET_MINUTE(utc)) +
                      std::chrono::seconds(PyDateTime_DATE_GET_SECOND(utc)) +
                      std::chrono::microseconds(PyDateTime_DATE_GET_MICROSECOND(utc));
    return Ref<Any>(new Primitive<DateTime>(DateTime(time.time_since_epoch().count())));
}

PyObject* FromAny(const Any* value);

PyObject* FromDateTime(const DateTime& value) {
    using std::chrono::floor;
    const std::chrono::sys_time<std::chrono::microseconds> time{std::chrono::microseconds(value.GetUtcTime())};
    constexpr std::chrono::sys_days kFirst = std::chrono::year(1) / 1 / 1;
    constexpr std::chrono::sys_days kEnd = std::chrono::year(10'000) / 1 / 1;
    if (time < kFirst || time >= kEnd) Welmo::ThrowTypeMismatchException("datetime", value.ToString());
    const auto day = floor<std::chrono::days>(time);
    const std::chrono::year_month_day date(day);
    const std::chrono::hh_mm_ss clock(time - day);
    return CheckPy(PyDateTimeAPI->DateTime_FromDateAndTime(
        static_cast<int>(date.year()), static_cast<int>(static_cast<unsigned>(date.month())),
        static_cast<int>(static_cast<unsigned>(date.day())), static_cast<int>(clock.hours().count()),
        static_cast<int>(clock.minutes().count()), static_cast<int>(clock.seconds().count()),
        static_cast<int>(clock.subseconds().count()), PyDateTime_TimeZone_UTC, PyDateTimeAPI->DateTimeType));
}

Ref<Any> ToBinary(PyObject* bytes) {
    const char* begin = PyBytes_AS_STRING(bytes);
    return Ref<Any>(new Primitive<Ardel::Binary>(Ardel::Binary(begin, begin + PyBytes_GET_SIZE(bytes))));
}

/// Returns the type that matches the object's Python class. Used where any type is allowed. Returns null if no type
/// matches.
const Ardel::TypeInfo* GetNaturalType(PyObject* object) {
    if (PyBool_Check(object)) return &Ardel::gBoolTypeInfo;
    if (PyLong_Check(object)) return &Ardel::gLongTypeInfo;
    if (PyFloat_Check(object)) return &Ardel::gFloatTypeInfo;
    if (PyUnicode_Check(object)) return &Ardel::gStringTypeInfo;
    if (PyBytes_Check(object)) return &Ardel::gBinaryTypeInfo;
    if (PyDateTime_Check(object)) return &Ardel::gDateTimeTypeInfo;
    if (Py_TYPE(object) == reinterpret_cast<PyTypeObject*>(GetMoRefClass())) return &Ardel::gArdlManagedObjectTypeInfo;
    if (const Ardel::Type* type = GetDataType(object)) return &type->GetInfo();
    return nullptr;
}

// The next functions convert data objects.

Ref<Any> ToDataObject(PyObject* object, const Place& place) {
    const Ardel::DataObjectType* type = GetDataType(object);
    if (type == nullptr) place.ThrowMismatch(object);
    if (place.type != nullptr && !type->IsA(Ardel::FindType(*place.type))) {
        place.ThrowMismatch(AddArticle(GetScriptName(type->GetInfo())));
    }
    Ref<Ardel::DynamicData> result(type->Create());
    const PyRef members(CheckPy(PyObject_GenericGetDict(object, nullptr)));
    for (const Ardel::Property& property : type->Properties()) {
        const PyRef member = PyRef::Borrow(PyDict_GetItemString(members.Get(), property.GetName()));
        if (!member) continue;
        const PropertyInfo& info = *property.info;
        const Place inner = {info.type, info.IsArray(), &place, property.GetName(), -1, place.depth + 1};
        const Ref<Any> value = ToAny(member.Get(), inner);
        if (!value && !AcceptsNone(info)) inner.ThrowMismatch(Py_None);
        type->Set(result.Get(), property, value.Get());
    }
    return Ref<Any>(result.Get());
}

PyObject* FromDataObject(const Ardel::DynamicData& object) {
    const Ardel::DataObjectType* type = object._GetDataType();
    if (type == nullptr) {
        throw Welmo::NotInitializedException(std::string(object._GetTypeInfo().name) + " is not registered");
    }
    auto* objectClass = reinterpret_cast<PyTypeObject*>(GetClass(object._GetDataType()));
    const PyRef noArguments(CheckPy(PyTuple_New(0)));
    PyRef result(CheckPy(objectClass->tp_new(objectClass, noArguments.Get(), nullptr)));
    const PyRef members(CheckPy(PyObject_GenericGetDict(result.Get(), nullptr)));
    for (const Ardel::Property& property : type->Properties()) {
        if (!property.IsSet(&object)) continue;
        const Ref<Any> value = type->Get(&object, property);
        if (!value) continue;
        const PyRef member(FromAny(value.Get()));
        if (PyDict_SetItemString(members.Get(), property.GetName(), member.Get()) < 0) CheckPy(nullptr);
    }
    return result.Release();
}

// The next functions convert references to managed objects.

Ref<Any> ToReference(PyObject* object, const Place& place) {
    if (Py_TYPE(object) != reinterpret_cast<PyTypeObject*>(GetMoRefClass())) place.ThrowMismatch(object);
    if (PyTuple_GET_SIZE(object) != 2) place.ThrowMismatch("a MoRef without type and id");
    PyObject* id = PyTuple_GET_ITEM(object, 1);
    if (!PyUnicode_Check(id)) place.ThrowMismatch("a MoRef whose id is " + AddArticle(Py_TYPE(id)->tp_name));
    return Ref<Any>(Ardel::MakeMoRef(GetInterface(PyTuple_GET_ITEM(object, 0)), GetText(id)).Get());
}

PyObject* FromReference(const Ardel::MoRef& ref) {
    Ardel::Type* type = ref.GetType() != nullptr ? ref.GetType() : Ardel::FindType(Ardel::gArdlManagedObjectTypeInfo);
    const PyRef id(CheckPy(MakeText(ref.GetId())));
    return CheckPy(PyObject_CallFunctionObjArgs(GetMoRefClass(), GetClass(type), id.Get(), nullptr));
}

// The next functions convert arrays.

template <class T>
Ref<Any> CollectPlain(const std::vector<Ref<Any>>& items) {
    auto* array = new Ardel::Array<T>;
    Ref<Any> result(array);
    array->reserve(items.size());
    for (const Ref<Any>& item : items) array->push_back(static_cast<Primitive<T>*>(item.Get())->GetValue());
    return result;
}

/// Creates an array of `type` from items that already have this type. For an enumeration, the items must be strings.
Ref<Any> Collect(const Ardel::TypeInfo& type, const std::vector<Ref<Any>>& items) {
    if (type.kind < Ardel::KIND_ENUM) {
        return Ardel::WithPlainType(type.kind, [&]<class T>() { return CollectPlain<T>(items); });
    }
    const Ardel::Type* itemType = Ardel::FindType(type);
    if (type.kind == Ardel::KIND_ENUM) {
        const auto* enumeration = static_cast<const Ardel::EnumType*>(itemType);
        return Ref<Any>(enumeration->GetFuncs().fromTexts(CollectPlain<std::string>(items).Get(), enumeration));
    }
    Ref<Any> array = Ardel::CreateArrayOf(*itemType);
    auto* list = static_cast<Ardel::DataArrayBase*>(array.Get());
    list->reserve(items.size());
    for (const Ref<Any>& item : items) list->AppendItem(item.Get());
    return array;
}

/// Returns the nearest common type of all items, or the string type if there are no items. Throws a Mismatch if the
/// items have no common type.
const Ardel::TypeInfo* FindCommonType(PyObject* list, const Place& place) {
    const Ardel::TypeInfo* common = nullptr;
    for (Py_ssize_t i = 0; i < PyList_GET_SIZE(list); i++) {
        PyObject* item = PyList_GET_ITEM(list, i);
        if (item == Py_None) continue;
        const Ardel::TypeInfo* type = GetNaturalType(item);
        const Place itemPlace = {common, false, &place, nullptr, i};
        if (type == nullptr) itemPlace.ThrowMismatch(item);
        if (common == nullptr) common = type;
        if (type == common) continue;
        const bool areData = common->kind >= Ardel::KIND_DATA_OBJECT && common->kind <= Ardel::KIND_FAULT &&
                             type->kind >= Ardel::KIND_DATA_OBJECT && type->kind <= Ardel::KIND_FAULT;
        if (!areData) itemPlace.ThrowMismatch(item);
        const Ardel::Type* itemType = Ardel::FindType(*type);
        const Ardel::Type* ancestor = Ardel::FindType(*common);
        while (!itemType->IsA(ancestor)) ancestor = ancestor->GetParent();
        common = &ancestor->GetInfo();
    }
    return common != nullptr ? common : &Ardel::gStringTypeInfo;
}

Ref<Any> ToArray(PyObject* list, const Place& place) {
    const Ardel::TypeInfo* type = place.type != nullptr ? place.type : FindCommonType(list, place);
    // Python represents the values of an enumeration as strings. Collect() converts them.
    const Ardel::TypeInfo* itemType = type->kind == Ardel::KIND_ENUM ? &Ardel::gStringTypeInfo : type;
    std::vector<Ref<Any>> items;
    for (Py_ssize_t i = 0; i < PyList_GET_SIZE(list); i++) {
        const PyRef item = PyRef::Borrow(PyList_GET_ITEM(list, i));
        const Place itemPlace = {itemType, false, &place, nullptr, i, place.depth + 1};
        items.push_back(ToAny(item.Get(), itemPlace));
        if (!items.back() && itemType->kind < Ardel::KIND_DATA_OBJECT) itemPlace.ThrowMismatch(Py_None);
    }
    return Collect(*type, items);
}

PyRef MakeItem(const std::string& value) { return PyRef(MakeText(value)); }
PyRef MakeItem(bool value) { return PyRef(PyBool_FromLong(value ? 1 : 0)); }
PyRef MakeItem(int value) { return PyRef(PyLong_FromLong(value)); }
PyRef MakeItem(long value) { return PyRef(PyLong_FromLong(value)); }
PyRef MakeItem(float value) { return PyRef(PyFloat_FromDouble(value)); }
PyRef MakeItem(const DateTime& value) { return PyRef(FromDateTime(value)); }
PyRef MakeItem(const Ardel::Binary& value) {
    return PyRef(
        PyBytes_FromStringAndSize(reinterpret_cast<const char*>(value.data()), static_cast<Py_ssize_t>(value.size())));
}

template <class T>
PyObject* FromPlain(const Any& value) {
    if (value._GetShape() == Ardel::Shape::Primitive) {
        return CheckPy(MakeItem(static_cast<const Primitive<T>&>(value).GetValue()).Release());
    }
    const auto& array = static_cast<const Ardel::Array<T>&>(value);
    PyRef list(CheckPy(PyList_New(static_cast<Py_ssize_t>(array.size()))));
    for (std::size_t i = 0; i < array.size(); i++) {
        PyList_SET_ITEM(list.Get(), static_cast<Py_ssize_t>(i), CheckPy(MakeItem(T(array[i])).Release()));
    }
    return list.Release();
}

PyObject* FromEnumeration(const Any& value) {
    const auto* type = static_cast<const Ardel::EnumType*>(value._GetType());
    if (value._GetShape() == Ardel::Shape::Primitive) {
        return CheckPy(MakeText(type->GetTag(type->GetFuncs().getValue(&value))));
    }
    Ref<Any> texts;
    type->GetFuncs().toTexts(&value, type, texts);
    return FromPlain<std::string>(*texts);
}

PyObject* FromDataArray(const Ardel::DataArrayBase& array) {
    PyRef list(CheckPy(PyList_New(static_cast<Py_ssize_t>(array.size()))));
    for (std::size_t i = 0; i < array.size(); i++) {
        PyList_SET_ITEM(list.Get(), static_cast<Py_ssize_t>(i), FromAny(array.GetItem(i)));
    }
    return list.Release();
}

Ref<Any> ToAny(PyObject* object, const Place& place) {
    if (object == Py_None) return {};
    if (place.depth > kMaximumDepth) {
        Ardel::ThrowRuntimeFault("The value is nested more than " + std::to_string(kMaximumDepth) + " levels deep");
    }
    const bool takesAnyType = place.type == nullptr || place.type->kind == Ardel::KIND_ANY;
    if (PyList_Check(object)) {
        if (!place.isArray && !takesAnyType) place.ThrowMismatch(object);
        return ToArray(object, takesAnyType ? place.WithAnyType(true) : place);
    }
    if (place.isArray) place.ThrowMismatch(object);
    const Ardel::TypeInfo* type = takesAnyType ? GetNaturalType(object) : place.type;
    if (type == nullptr) place.ThrowMismatch(object);
    switch (type->kind) {
        case Ardel::KIND_BOOL:
            if (!PyBool_Check(object)) break;
            return Ref<Any>(Primitive<bool>::Get(object == Py_True));
        case Ardel::KIND_INT:
        case Ardel::KIND_LONG:
            if (!PyLong_Check(object) || PyBool_Check(object)) break;
            return ToNumber(object, place);
        case Ardel::KIND_FLOAT:
            if (!PyFloat_Check(object) && (!PyLong_Check(object) || PyBool_Check(object))) break;
            return ToFloat(object, place);
        case Ardel::KIND_STRING:
            if (!PyUnicode_Check(object)) break;
            return Ref<Any>(new Primitive<std::string>(GetText(object)));
        case Ardel::KIND_DATETIME:
            if (!PyDateTime_Check(object)) break;
            return ToDateTime(object, place);
        case Ardel::KIND_BINARY:
            if (!PyBytes_Check(object)) break;
            return ToBinary(object);
        case Ardel::KIND_ENUM: {
            if (!PyUnicode_Check(object)) break;
            const auto* enumeration = static_cast<const Ardel::EnumType*>(Ardel::FindType(*type));
            return Ref<Any>(enumeration->GetFuncs().box(enumeration->GetValue(GetText(object))));
        }
        case Ardel::KIND_MANAGED_OBJECT:
            return ToReference(object, place);
        default:
            return ToDataObject(object, takesAnyType ? place.WithAnyType(false) : place);
    }
    place.ThrowMismatch(object);
}

PyObject* FromAny(const Any* value) {
    if (value == nullptr) Py_RETURN_NONE;
    switch (value->_GetShape()) {
        case Ardel::Shape::DataObject:
            return FromDataObject(*static_cast<const Ardel::DynamicData*>(value));
        case Ardel::Shape::Reference:
            return FromReference(*static_cast<const Ardel::MoRef*>(value));
        case Ardel::Shape::DataArray:
            return FromDataArray(*static_cast<const Ardel::DataArrayBase*>(value));
        default:
            break;
    }
    const Ardel::TypeKind kind = value->_GetTypeInfo().kind;
    if (kind == Ardel::KIND_ENUM) return FromEnumeration(*value);
    return Ardel::WithPlainType(kind, [&]<class T>() { return FromPlain<T>(*value); });
}

void RequireScope(const PyCallScope& scope) {
    if (!scope) throw Welmo::InvalidStateException("The Python interpreter isn't running or is shutting down");
    if (PyDateTimeAPI == nullptr) PyDateTime_IMPORT;
    if (PyDateTimeAPI == nullptr) CheckPy(nullptr);
}

}  // namespace

bool AcceptsNone(const PropertyInfo& info) {
    return info.IsOptional() || info.IsArray() || info.type->kind == Ardel::KIND_ANY ||
           info.type->kind > Ardel::KIND_ENUM;
}

PyObject* MakeText(std::string_view text) {
    return PyUnicode_DecodeUTF8(text.data(), static_cast<Py_ssize_t>(text.size()), "surrogateescape");
}

std::string GetText(PyObject* text) {
    Py_ssize_t size = 0;
    if (const char* utf8 = PyUnicode_AsUTF8AndSize(text, &size)) return {utf8, static_cast<std::size_t>(size)};
    PyErr_Clear();
    const PyRef bytes(PyUnicode_AsEncodedString(text, "utf-8", "surrogateescape"));
    if (bytes) return {PyBytes_AS_STRING(bytes.Get()), static_cast<std::size_t>(PyBytes_GET_SIZE(bytes.Get()))};
    PyErr_Clear();
    Welmo::ThrowTypeMismatchException("std::string", "a string with an unpaired surrogate");
}

Ref<Any> ConvertArgument(PyObject* argument, const PropertyInfo& parameter, const std::string& method) {
    const PyCallScope scope;
    RequireScope(scope);
    try {
        return ToAny(argument, {parameter.type, parameter.IsArray(), nullptr, parameter.name});
    } catch (const Mismatch& e) {
        Ardel::ThrowRuntimeFault(method + ": `" + e.path + "` must be " + e.expected + ", but is " + e.found);
    }
}

}  // namespace PyCppArdel

Welmo::Ref<Ardel::Any> PyObject_AsArdelAny(PyObject* object, Ardel::Type* wanted, bool array) {
    using namespace PyCppArdel;
    const PyCallScope scope;
    RequireScope(scope);
    try {
        return ToAny(object, {wanted != nullptr ? &wanted->GetInfo() : nullptr, array});
    } catch (const Mismatch& e) {
        Welmo::ThrowTypeMismatchException(e.path.empty() ? e.expected : e.expected + " for " + e.path, e.found);
    }
}

PyObject* PyObject_FromArdelAny(const Ardel::Any* value) {
    using namespace PyCppArdel;
    const PyCallScope scope;
    RequireScope(scope);
    return FromAny(value);
}
