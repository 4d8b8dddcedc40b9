/*
 * Turns a value into XML text by walking it recursively and appending to one string. Write() picks
 * a form by the value's shape, and data objects lead through WriteMembers() and WriteSlot() back
 * to Write() for nested values. The declared type travels along, so that objects and references
 * can omit a type that the reader already expects. Several helpers leave the end tag to their
 * caller, so whoever calls them must close the element exactly once. The free functions at the end
 * create a writer per call, whose depth count starts at zero.
 */
#include "platform/object_framework/soap_writer.h"

#include <charconv>

#include "platform/object_framework/array.h"
#include "platform/object_framework/fault.h"
#include "platform/object_framework/member_storage.h"
#include "platform/object_framework/mo_ref.h"
#include "platform/object_framework/soap_document.h"
#include "platform/object_framework/soap_layout.h"
#include "platform/object_framework/type.h"
#include "platform/object_framework/xml_text.h"
#include "platform/runtime/files.h"
#include "platform/runtime/string_util.h"

namespace Ardel {

namespace {

/// The tag for the items of an array that has its own XML element. An array property doesn't have one: each of its
/// items becomes an element with the property's name.
const SoapTag kItem("item");

class SoapWriter {
public:
    explicit SoapWriter(std::string& out) : _out(out) {}

    /// Writes a value as an XML element. The element names the value's type, unless it is `declared`, the type that the
    /// reader expects.
    void Write(const SoapTag& tag, const Any* value, const TypeInfo& declared) {
        if (value == nullptr) {
            // Types are compared by address, here and below. A null has no type of its own, so it
            // gets the general one if nothing more specific was declared, and none otherwise.
            return WriteNull(tag, &declared == &gAnyTypeInfo ? gAnyTypeInfo.wireName : nullptr);
        }
        // The check comes before anything of this element is written, but the start tags of the
        // enclosing elements are already in the output when it throws.
        if (_depth == kMaxSoapDepth) ThrowRuntimeFault("Objects are nested too deeply");
        _depth++;
        const TypeInfo& type = value->_GetTypeInfo();
        switch (value->_GetShape()) {
            case Shape::DataObject:
                Open(tag, &type != &declared ? type.wireName : nullptr);
                WriteMembers(*static_cast<const DynamicData*>(value));
                break;
            case Shape::Reference:
                WriteReference(tag, *static_cast<const MoRef*>(value), declared);
                break;
            case Shape::Primitive:
                WriteBox(tag, *value, type);
                break;
            default:
                // For an array, the type info describes the items. Items with the wire name
                // "string" thus give the type "ArrayOfstring".
                Open(tag, (std::string("ArrayOf") + type.wireName).c_str());
                WriteItems(kItem, *static_cast<const AnyArray*>(value), type);
        }
        // Leaving the element restores the count, so siblings don't add up: only values inside one
        // another count towards the limit.
        _depth--;
        _out += tag.close;
    }

    void WriteText(const SoapTag& tag, const std::string& text) {
        WriteText(tag, nullptr, text);
        _out += tag.close;
    }

private:
    void WriteNull(const SoapTag& tag, const char* type) {
        Open(tag, type, R"( nil="true")");
        _out += tag.close;
    }

    void Open(const SoapTag& tag, const char* type, std::string_view attributes = {}) {
        if (type == nullptr && attributes.empty()) {
            _out += tag.open;
            return;
        }
        // Cuts off the final ">" of the prepared start tag, so that attributes can follow. For
        // "<item>", this appends "<item", then the attributes, then ">". The tag must therefore
        // end with ">", but it may already contain attributes, as the root tag does.
        _out.append(tag.open, 0, tag.open.size() - 1);
        if (type != nullptr) _out.append(" type=\"").append(type).append("\"");
        _out.append(attributes).append(">");
    }

    // The next four functions write the start tag and the content of an element. The caller adds the end tag.
    void WriteText(const SoapTag& tag, const char* type, std::string_view text) {
        // Remembers where the element starts. Whether the text can be written as XML turns out
        // only while appending it. If it can't, everything since this position is dropped, and the
        // element starts again with the encoding attribute and Base64 content.
        const std::size_t start = _out.size();
        Open(tag, type);
        if (AppendXmlText(_out, text)) return;
        _out.resize(start);
        Open(tag, type, R"( encoding="base64")");
        _out += Welmo::StringUtil::Base64Encode(text);
    }

    template <class T>
    void WritePlain(const SoapTag& tag, const char* type, const T& value) {
        if constexpr (std::is_same_v<T, std::string>) {
            WriteText(tag, type, value);
        } else {
            Open(tag, type);
            // bool needs its own branch, because std::to_chars doesn't accept it.
            if constexpr (std::is_same_v<T, bool>) {
                _out += value ? "true" : "false";
            } else if constexpr (std::is_same_v<T, Welmo::System::DateTime>) {
                _out += value.ToString();
            } else if constexpr (std::is_same_v<T, Binary>) {
                _out += Welmo::StringUtil::Base64Encode(
                    std::string_view(reinterpret_cast<const char*>(value.data()), value.size()));
            } else {
                // 32 characters leave room to spare: the smallest 64-bit integer takes 20, and the
                // shortest exact form of a double at most 24. std::to_chars ignores the locale and
                // adds no terminating zero, so the returned end pointer sets the length.
                char buffer[32];
                _out.append(buffer, std::to_chars(buffer, buffer + sizeof(buffer), value).ptr);
            }
        }
    }

    void WriteReference(const SoapTag& tag, const MoRef& ref, const TypeInfo& declared) {
        const ManagedObjectType* type = ref.GetType();
        // There are three cases: a reference without a type gets an empty type attribute, one
        // whose type differs from the declared one gets its wire name, and one of the declared
        // type gets no attribute.
        const char* typeName = type == nullptr ? "" : &type->GetInfo() != &declared ? type->GetWireName() : nullptr;
        WriteText(tag, typeName, ref.GetId());
    }

    // Writes a single primitive or enum value that is held as an object. Unlike objects and
    // references, it names its type even if that is the declared one.
    void WriteBox(const SoapTag& tag, const Any& value, const TypeInfo& type) {
        if (type.kind == KIND_ENUM) {
            const auto* enumType = static_cast<const EnumType*>(value._GetType());
            WriteText(tag, type.wireName, enumType->GetTag(enumType->GetFuncs().getValue(&value)));
            return;
        }
        WithPlainType(type.kind, [&]<class T>() {
            WritePlain<T>(tag, type.wireName, static_cast<const Primitive<T>&>(value).GetValue());
        });
    }

    void WriteItems(const SoapTag& tag, const AnyArray& array, const TypeInfo& itemType) {
        if (array._GetShape() == Shape::DataArray) {
            const auto& items = static_cast<const DataArrayBase&>(array);
            for (std::size_t i = 0; i < items.size(); i++) {
                // A null item still gets an element. Skipping it would shift the positions of the
                // items after it.
                if (const Any* item = items.GetItem(i)) {
                    Write(tag, item, itemType);
                } else {
                    WriteNull(tag, itemType.wireName);  // without the type, it could mean that the array is null
                }
            }
            return;
        }
        // Owns the converted texts of an enum array. It must outlive the loop below, because
        // `plain` then points to this array.
        Welmo::Ref<Any> tags;
        const Any* plain = &array;
        TypeKind kind = itemType.kind;
        if (kind == KIND_ENUM) {
            const auto* enumType = static_cast<const EnumType*>(array._GetType());
            enumType->GetFuncs().toTexts(&array, enumType, tags);
            plain = tags.Get();
            kind = KIND_STRING;
        }
        WithPlainType(kind, [&]<class T>() {
            for (const T& item : *static_cast<const Array<T>*>(plain)) {
                WritePlain<T>(tag, nullptr, item);
                _out += tag.close;
            }
        });
    }

    void WriteMembers(const DynamicData& object) {
        const DataObjectType* type = object._GetDataType();
        if (type == nullptr) ThrowRuntimeFault(std::string(object._GetTypeInfo().name) + " is not registered");
        for (const SoapProperty& property : type->GetSoapLayout().Properties()) {
            // WithStorage() passes the member in its C++ type. Null slots and unset optional
            // values leave no trace in the text, but a plain member is written even if it is zero
            // or false.
            WithStorage(&object, property.member, [&]<class T>(const T& value) {
                if constexpr (IsSlot<T>) {
                    WriteSlot(property, value.Get());
                } else if constexpr (IsOptional<T>) {
                    if (value.IsSet()) WriteMember(property, value.GetValue());
                } else {
                    WriteMember(property, value);
                }
            });
        }
    }

    template <class T>
    void WriteMember(const SoapProperty& property, const T& value) {
        // Enum members are stored as int, so only the member's kind tells them from numbers. An
        // enum value is written as its tag, a number in digits.
        if constexpr (std::is_same_v<T, int>) {
            if (property.member.kind == MemberKind::Enum) {
                _out += property.tag.open;
                _out += static_cast<const EnumType*>(property.type)->GetTag(value);
                _out += property.tag.close;
                return;
            }
        }
        WritePlain<T>(property.tag, nullptr, value);
        _out += property.tag.close;
    }

    void WriteSlot(const SoapProperty& property, const Any* value) {
        if (value == nullptr) return;
        if (property.member.kind == MemberKind::Array) {
            // The array itself adds no nesting level. Two items in a property "name" become two
            // "name" elements side by side, and an empty array writes nothing.
            WriteItems(property.tag, *static_cast<const AnyArray*>(value), *property.info->type);
        } else {
            Write(property.tag, value, *property.info->type);
        }
    }

    std::string& _out;
    int _depth = 0;
};

}  // namespace

void AppendSoapElement(std::string& out, const SoapTag& tag, const Any* value) {
    // Declaring the most general type makes an object at the top name its own type.
    SoapWriter(out).Write(tag, value, gAnyTypeInfo);
}

void AppendSoapText(std::string& out, const SoapTag& tag, const std::string& text) {
    SoapWriter(out).WriteText(tag, text);
}

std::string SerializeObjectToSoap(const Any* value, const Version* version) {
    SoapTag root("object");
    // Replaces only the start tag; the end tag stays as SoapTag made it. Open() later inserts the
    // type after these attributes.
    root.open =
        std::string("<object xmlns=\"urn:") + version->GetNamespace() + "\" version=\"" + version->GetId() + "\">";
    std::string out;
    AppendSoapElement(out, root, value);
    return out;
}

void SerializeObjectToSoap(const Any* value, Welmo::System::FileWriter* writer, const Version* version) {
    // The text is complete before the writer gets any of it, so a fault during serialization
    // writes nothing.
    writer->Write(SerializeObjectToSoap(value, version));
}

}  // namespace Ardel
