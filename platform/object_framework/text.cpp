/*
 * Turns values into readable text with the help of their runtime type information, and works out
 * the C++ class names of types. FormatValue() starts the walk, and AppendValue() chooses the
 * format by the shape of the value. AppendObject() goes through the properties of a data object
 * and calls AppendValue() again for nested values. All Append functions add to the end of the same
 * string, and `skipUnset` is passed down to each nested object.
 */
#include "platform/object_framework/text.h"

#include <cctype>
#include <charconv>

#include "platform/object_framework/array.h"
#include "platform/object_framework/data_object.h"
#include "platform/object_framework/member_storage.h"
#include "platform/object_framework/mo_ref.h"
#include "platform/object_framework/type.h"

namespace Ardel {

namespace {

/// Appends a string in quotation marks. Line breaks are written as escape sequences, so the text stays on one line.
void AppendText(std::string& out, const std::string& text) {
    out += '"';
    // Only line breaks are replaced. Quotation marks and backslashes are copied as they are, so
    // the text is meant for reading and can't always be parsed back.
    for (const char c : text) {
        if (c == '\n') {
            out += "\\n";
        } else if (c == '\r') {
            out += "\\r";
        } else {
            out += c;
        }
    }
    out += '"';
}

template <class Number>
void AppendNumber(std::string& out, Number number) {
    // The longest 64-bit integer needs 20 characters and a float in its shortest form needs fewer,
    // so 32 are enough. std::to_chars() writes no terminating zero, which is why the end pointer
    // limits the text.
    char buffer[32];
    out.append(buffer, std::to_chars(buffer, buffer + sizeof(buffer), number).ptr);
}

/// Appends a plain value. `value` points to it, and `type` says which C++ type it has.
void AppendPlain(std::string& out, const TypeInfo& type, const void* value) {
    // The casts below are unchecked, so `type` must describe exactly what `value` points to.
    switch (type.kind) {
        case KIND_BOOL:
            out += *static_cast<const bool*>(value) ? "true" : "false";
            break;
        case KIND_INT:
            AppendNumber(out, *static_cast<const int*>(value));
            break;
        case KIND_LONG:
            AppendNumber(out, *static_cast<const long*>(value));
            break;
        case KIND_FLOAT:
            AppendNumber(out, *static_cast<const float*>(value));
            break;
        case KIND_STRING:
            AppendText(out, *static_cast<const std::string*>(value));
            break;
        case KIND_DATETIME:
            out += static_cast<const Welmo::System::DateTime*>(value)->ToString();
            break;
        case KIND_BINARY:
            // Only the size is shown. Three bytes become "<3 bytes>".
            out += "<";
            AppendNumber(out, static_cast<const Binary*>(value)->size());
            out += " bytes>";
            break;
        default:
            // Enumeration properties end up here. Their value is read as an int, and the
            // registered type supplies the name. GetTag() throws if the number has no name.
            out += static_cast<const EnumType*>(FindType(type))->GetTag(*static_cast<const int*>(value));
    }
}

// Declared early because AppendObject() and AppendValue() call each other.
void AppendValue(std::string& out, const Any* value, bool skipUnset);

void AppendObject(std::string& out, const DynamicData& object, bool skipUnset) {
    const TypeInfo& type = object._GetTypeInfo();
    out += "(";
    out += type.name;
    out += ") {";
    // Becomes ", " only after a property has been written, so skipped properties leave no stray
    // comma.
    const char* separator = "";
    const DataObjectType* dataType = object._GetDataType();
    if (dataType == nullptr) {  // its library isn't registered yet, so its properties are unknown
        out += "..}";
        return;
    }
    for (const Property& property : dataType->Properties()) {
        // Null means that the property is unset or an empty array. Both are skipped or shown as
        // "<unset>" in the same way.
        const void* value = property.GetPtr(&object);
        if (value == nullptr && skipUnset) continue;
        out += separator;
        out += property.GetName();
        out += " = ";
        separator = ", ";
        const PropertyInfo& info = *property.info;
        // The order of these checks matters. An unset confidential property shows "<unset>", and a
        // set one is replaced before any code formats its content.
        if (value == nullptr) {
            out += "<unset>";
        } else if (IsConfidential(info)) {
            out += "<secret>";
        } else if (!info.IsArray() && info.type->kind >= KIND_BOOL && info.type->kind <= KIND_ENUM) {
            // Single values of these kinds lie inside the data object, so the pointer leads to the
            // bare value. For arrays and the other kinds it leads to an Any. The range check
            // relies on the order of the TypeKind constants.
            AppendPlain(out, *info.type, value);
        } else {
            AppendValue(out, static_cast<const Any*>(value), skipUnset);
        }
    }
    out += "}";
}

template <class T>
void AppendItems(std::string& out, const Any* value) {
    // The caller writes the brackets and must make sure that `value` really is an Array<T>.
    const char* separator = "";
    for (const T& item : *static_cast<const Array<T>*>(value)) {
        out += separator;
        separator = ", ";
        AppendPlain(out, TypeInfoOf<T>::Get(), &item);
    }
}

/// Appends an enumeration value, or the items of an array of enumeration values.
void AppendEnum(std::string& out, const Any* value) {
    const auto* type = static_cast<const EnumType*>(value->_GetType());
    if (value->_GetShape() == Shape::Primitive) {
        out += type->GetTag(type->GetFuncs().getValue(value));
        return;
    }
    // The C++ type of the enumeration isn't known here, so its own functions turn the items into
    // strings. As strings they get quotation marks, which a single enumeration value doesn't have.
    Welmo::Ref<Any> texts;
    type->GetFuncs().toTexts(value, type, texts);
    AppendItems<std::string>(out, texts.Get());
}

void AppendValue(std::string& out, const Any* value, bool skipUnset) {
    // Handles a null argument of FormatValue() and null items of a DataArray. Unset properties are
    // handled in AppendObject().
    if (value == nullptr) {
        out += "<null>";
        return;
    }
    const TypeInfo& type = value->_GetTypeInfo();
    switch (value->_GetShape()) {
        case Shape::Primitive:
            if (type.kind == KIND_ENUM) return AppendEnum(out, value);
            // WithPlainType() calls the lambda with the C++ type that belongs to the kind, so the
            // cast to Primitive<T> fits.
            WithPlainType(type.kind, [&]<class T>() {
                const T& content = static_cast<const Primitive<T>*>(value)->GetValue();
                AppendPlain(out, type, &content);
            });
            break;
        case Shape::DataObject:
            AppendObject(out, *static_cast<const DynamicData*>(value), skipUnset);
            break;
        case Shape::Reference: {
            const auto* ref = static_cast<const MoRef*>(value);
            // A reference with the type "x.Painter" and the id "task-red" becomes
            // 'x.Painter:task-red'. Without a type it is ':task-red'.
            out += std::string("'") + (ref->GetType() != nullptr ? ref->GetType()->GetName() : "") + ":" +
                   ref->GetId() + "'";
            break;
        }
        case Shape::Array:
            out += "[";
            // For an array, the type information describes the items.
            if (type.kind == KIND_ENUM) {
                AppendEnum(out, value);
            } else {
                WithPlainType(type.kind, [&]<class T>() { AppendItems<T>(out, value); });
            }
            out += "]";
            break;
        case Shape::DataArray: {
            const auto* array = static_cast<const DataArrayBase*>(value);
            out += "[";
            for (std::size_t i = 0; i < array->size(); i++) {
                if (i > 0) out += ", ";
                // Each item is formatted with its own type, which may be derived from the array's
                // item type.
                AppendValue(out, array->GetItem(i), skipUnset);
            }
            out += "]";
        }
    }
}

std::string DescribeArray(const TypeInfo& items) {
    // Arrays of managed objects hold references, whatever the interface is, so its name doesn't
    // appear.
    if (items.kind == KIND_MANAGED_OBJECT) return "Ardel::DataArray<Ardel::MoRef>";
    const bool counted = items.kind == KIND_DATA_OBJECT || items.kind == KIND_FAULT;
    return std::string("Ardel::") + (counted ? "DataArray<" : "Array<") + GetClassName(items) + ">";
}

}  // namespace

std::string GetClassName(const TypeInfo& type) {
    // The schema name "anyType" doesn't lead to the class name, so it is handled separately.
    if (type.kind == KIND_ANY) return "Ardel::Any";
    if (type.kind >= KIND_BOOL && type.kind <= KIND_BINARY) {
        return WithPlainType(type.kind, []<class T>() { return Welmo::GetReadableName(typeid(T)); });
    }
    std::string name;
    // For example, "ardl.query.Foo" is split at the dots. "ardl" becomes "Ardl" and then "Ardel",
    // "query" becomes "Query" and then "Core", and "Foo" stays, which gives "Ardel::Core::Foo".
    const std::string_view schemaName = type.name;
    std::size_t start = 0;
    while (start < schemaName.size()) {
        // After the last dot, find() returns npos. The minimum turns this into the end of the
        // name, and the loop stops after this part.
        const std::size_t end = std::min(schemaName.find('.', start), schemaName.size());
        std::string component(schemaName.substr(start, end - start));
        const bool isNamespace = end < schemaName.size();
        // The last part is the class name and keeps its case. std::toupper() needs the cast
        // because negative values are undefined for it.
        if (isNamespace) component[0] = static_cast<char>(std::toupper(static_cast<unsigned char>(component[0])));
        if (start == 0 && component == "Ardl") component = "Ardel";
        // `name` equals "Ardel" only at the second part, so "kor.query.Foo" still becomes
        // "Kor::Query::Foo".
        if (name == "Ardel" && component == "Query") component = "Core";
        name += (start == 0 ? "" : "::") + component;
        start = end + 1;
    }
    return name;
}

std::string DescribeType(const PropertyInfo& property) {
    if (property.IsArray()) return DescribeArray(*property.type);
    return property.type->kind == KIND_MANAGED_OBJECT ? "Ardel::MoRef" : GetClassName(*property.type);
}

std::string DescribeClass(const Any& value) {
    switch (value._GetShape()) {
        case Shape::Primitive:
            return "Ardel::Primitive<" + GetClassName(value._GetTypeInfo()) + ">";
        case Shape::DataObject:
            return GetClassName(value._GetTypeInfo());
        case Shape::Reference:
            return "Ardel::MoRef";
        default:
            // Covers both array shapes, since DescribeArray() chooses between Array and DataArray
            // by the item type.
            return DescribeArray(value._GetTypeInfo());
    }
}

bool IsConfidential(const PropertyInfo& property) {
    const std::string_view name = property.name;
    // The names must match exactly, including case. They count even if the property isn't marked
    // as secret.
    return property.IsSecret() || name == "wrappedDek" || name == "oldWrappedDek";
}

std::string FormatValue(const Any* value, bool skipUnset) {
    // A string on its own is returned unchanged, without quotation marks. Inside an array the same
    // string is quoted. The cast gives null for a null value, which then becomes "<null>".
    if (const auto* text = dynamic_cast<const Primitive<std::string>*>(value)) return text->GetValue();
    std::string out;
    AppendValue(out, value, skipUnset);
    return out;
}

}  // namespace Ardel
