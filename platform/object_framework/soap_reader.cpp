/*
 * Builds Any objects from parsed XML elements. SoapReader::Read() deals with null marks and
 * nesting depth, then chooses between the type that the element names, which must fit the declared
 * one, and the declared type itself. ReadTyped() branches on the kind of that type, and objects
 * and object arrays call Read() again for their nested values, while plain values end in
 * ReadPlain(). Elements walks the children and is passed on by reference, so ReadItems() can
 * consume several elements before ReadObject() goes on.
 */
#include "platform/object_framework/soap_reader.h"

#include <bit>
#include <charconv>
#include <cstring>
#include <string_view>

#include "platform/object_framework/array.h"
#include "platform/object_framework/fault.h"
#include "platform/object_framework/member_storage.h"
#include "platform/object_framework/mo_ref.h"
#include "platform/object_framework/soap_document.h"
#include "platform/object_framework/soap_layout.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/files.h"
#include "platform/runtime/string_util.h"

namespace Ardel {

namespace {

using pugi::xml_node;
using Welmo::Ref;

/// Throws a RuntimeFault that names the element. The fault never includes the element's text, which may be secret.
[[noreturn]] void ThrowMalformed(xml_node element, const std::string& problem) {
    ThrowRuntimeFault("Element \"" + std::string(element.name()) + "\" " + problem);
}

/// Returns true if the node isn't null. This replaces the XML library's own test, which isn't inline: calling it for
/// every node would make reading noticeably slower.
template <class Node>
bool Exists(Node node) {
    // The cast compiles only because a node or attribute handle has the size of one pointer.
    return std::bit_cast<const void*>(node) != nullptr;
}

// strspn() gives the length of the leading white space, so the text is blank if the zero byte
// comes right after it. For three spaces, that is position 3.
bool IsBlank(const char* text) { return *text == '\0' || text[std::strspn(text, " \t\r\n")] == '\0'; }

struct Attributes {
    explicit Attributes(xml_node element) {
        for (pugi::xml_attribute a = element.first_attribute(); Exists(a); a = a.next_attribute()) {
            const std::string_view name = a.name();
            if (name == "type") {
                type = a.value();
            } else if (name == "nil") {
                isNil = std::string_view(a.value()) == "true";
            } else if (name == "encoding") {
                isEncoded = std::string_view(a.value()) == "base64";
            }
        }
    }
    // Null means that there is no type attribute. This differs from an empty type name, which
    // ReadNamed() accepts for references.
    const char* type = nullptr;
    bool isNil = false;
    bool isEncoded = false;
};

/// Returns the text of the element. If the text consists of several parts, such as CDATA sections, joins them in
/// `buffer`. The result is valid as long as the document and `buffer` exist.
std::string_view GetText(xml_node element, std::string& buffer) {
    const xml_node inner = element.first_child();
    // An element with a single run of text has no child nodes, because the parser stores the text
    // in the element. This common case needs no copy.
    if (!Exists(inner)) return element.value();
    // Text before the first child is stored in the element, so it has to come first. For "a"
    // followed by a CDATA section "b", the buffer starts as "a" and ends as "ab".
    buffer = element.value();
    for (xml_node part = inner; Exists(part); part = part.next_sibling()) {
        if (part.type() == pugi::node_element) ThrowMalformed(element, "contains elements instead of text");
        buffer += part.value();
    }
    return buffer;
}

template <class T>
void ParseInto(T& value, xml_node element, std::string_view text) {
    const char* const begin = text.data();
    const char* const end = begin + text.size();
    bool isRead = true;
    if constexpr (std::is_same_v<T, bool>) {
        value = text == "true" || text == "1";
        // `value` is false both for "false" and for an invalid text such as "yes", so the accepted
        // spellings of false are tested separately.
        isRead = value || text == "false" || text == "0";
    } else if constexpr (std::is_same_v<T, Welmo::System::DateTime>) {
        try {
            value = Welmo::System::DateTime(text);
        } catch (const Welmo::Exception&) {
            isRead = false;
        }
    } else if constexpr (std::is_same_v<T, Binary>) {
        try {
            const std::string bytes = Welmo::StringUtil::Base64Decode(text);
            value.assign(bytes.begin(), bytes.end());
        } catch (const Welmo::Exception&) {
            isRead = false;
        }
    } else {
        const auto [last, error] = std::from_chars(begin, end, value);
        // The number must fill the whole text. "1x" stops before the end, "2147483648" is out of
        // range for a 32-bit int, and an empty text has no digits. Leading white space fails too,
        // since from_chars() doesn't skip it.
        isRead = error == std::errc() && last == end;
    }
    if (!isRead) ThrowMalformed(element, "does not contain a valid value of its type");
}

/// Reads a plain value. If the element is marked as null, returns false and doesn't change `value`.
template <class T>
bool ReadPlain(T& value, xml_node element) {
    const Attributes attributes(element);
    if (attributes.isNil) return false;
    std::string buffer;
    const std::string_view text = GetText(element, buffer);
    if constexpr (!std::is_same_v<T, std::string>) {
        ParseInto(value, element, text);
    } else if (!attributes.isEncoded) {
        // Any text is a valid string, so white space is kept and nothing can fail here.
        value.assign(text);
    } else {
        // Base64 carries strings with characters that XML forbids: "AQ==" stands for the single
        // byte 1. The decoder's exception is replaced by a fault that names only the element.
        try {
            value = Welmo::StringUtil::Base64Decode(text);
        } catch (const Welmo::Exception&) {
            ThrowMalformed(element, "does not contain a valid value of its type");
        }
    }
    return true;
}

/// Iterates over the child elements of an element. Throws a RuntimeFault if there is text between them, other than
/// white space.
class Elements {
public:
    explicit Elements(xml_node parent) : _element(parent.first_child()) {
        // Leading text is stored in the parent and not among its children, so SkipTexts() would
        // never see it.
        if (!IsBlank(parent.value())) ThrowMalformed(parent, "contains text instead of elements");
        SkipTexts();
    }

    bool IsAtEnd() const { return !Exists(_element); }
    xml_node Get() const { return _element; }
    const char* GetName() const { return _name; }
    void Next() {
        _element = _element.next_sibling();
        SkipTexts();
    }

private:
    // Moves to the next element, starting with the current node. At the end, `_name` may still
    // hold an earlier name, so callers must check IsAtEnd() before they use GetName().
    void SkipTexts() {
        for (; Exists(_element); _element = _element.next_sibling()) {
            _name = _element.name();
            if (*_name != '\0') return;  // only text nodes have no name
            if (!IsBlank(_element.value())) ThrowMalformed(_element.parent(), "contains text instead of elements");
        }
    }

    xml_node _element;
    const char* _name = "";
};

class SoapReader {
public:
    /// `objectsLeft` is the number of objects that may still be read. The reader decreases it for each object.
    explicit SoapReader(std::size_t& objectsLeft) : _objectsLeft(objectsLeft) {}

    /// Returns the value of the element. If the element doesn't name a type, the value has the type `declared`.
    Ref<Any> Read(xml_node element, Type* declared) {
        const Attributes attributes(element);
        if (attributes.isNil) return {};
        // `_depth` is the number of values being read around this one, so 100 nested values pass
        // and the 101st throws. Plain properties don't count, because they are read without this
        // method. The limit also bounds the recursion, and so the use of the stack.
        if (_depth == kMaxSoapDepth) ThrowRuntimeFault("Objects are nested too deeply");
        _depth++;
        Ref<Any> value =
            attributes.type != nullptr ? ReadNamed(element, attributes.type, declared) : ReadTyped(element, declared);
        // A fault skips this line. That has no effect, because the reader is then discarded:
        // SoapDocument::Read() creates a new one for each call.
        _depth--;
        return value;
    }

private:
    Ref<Any> ReadNamed(xml_node element, std::string_view name, Type* declared) {
        constexpr std::string_view kArray = "ArrayOf";
        // Arrays are named like this only where any value may stand. An array property has no
        // element of its own and appears as a run of elements with the property's name.
        if (name.starts_with(kArray) && declared->GetKind() == KIND_ANY) {
            return ReadArray(element, FindType(name.substr(kArray.size())));
        }
        // An empty type name gives a reference without a type.
        if (name.empty() && (declared->GetKind() == KIND_ANY || declared->GetKind() == KIND_MANAGED_OBJECT)) {
            return ReadReference(element, nullptr);
        }
        Type* type = FindType(name);
        // The named type must be the declared one or derive from it. References are the exception:
        // where one is declared, any managed object type is accepted, even an unrelated one.
        const bool fits = declared->GetKind() == KIND_ANY || type->IsA(declared) ||
                          (declared->GetKind() == KIND_MANAGED_OBJECT && type->GetKind() == KIND_MANAGED_OBJECT);
        if (!fits) ThrowMalformed(element, "cannot contain a value of type " + std::string(name));
        return ReadTyped(element, type);
    }

    static Type* FindType(std::string_view name) {
        Type* type = TypeRegistry::Find(name);
        if (type == nullptr) ThrowRuntimeFault("Unknown type \"" + std::string(name) + "\"");
        return type;
    }

    Ref<Any> ReadTyped(xml_node element, Type* type) {
        switch (type->GetKind()) {
            case KIND_ANY:
                // Reached if the element names no type and the declared type allows any value, and
                // also if it names "anyType" itself.
                ThrowMalformed(element, "does not name the type of its value");
            case KIND_DATA_OBJECT:
            case KIND_FAULT:
                return ReadObject(element, *static_cast<DataObjectType*>(type));
            case KIND_MANAGED_OBJECT:
                return ReadReference(element, static_cast<ManagedObjectType*>(type));
            case KIND_ENUM: {
                const auto* enumType = static_cast<EnumType*>(type);
                return Ref<Any>(enumType->GetFuncs().box(ReadEnum(element, *enumType)));
            }
            default:
                return WithPlainType(type->GetKind(), [&]<class T>() {
                    T value{};
                    // The result can be ignored, because Read() has already returned for an
                    // element that is marked as null.
                    ReadPlain(value, element);
                    return Ref<Any>(Primitive<T>::Get(std::move(value)));
                });
        }
    }

    static int ReadEnum(xml_node element, const EnumType& type) {
        std::string tag;
        ReadPlain(tag, element);
        return type.GetValue(tag);
    }

    static Ref<Any> ReadReference(xml_node element, ManagedObjectType* type) {
        std::string id;
        ReadPlain(id, element);
        return Ref<Any>(new MoRef(type, std::move(id)));
    }

    Ref<Any> ReadArray(xml_node element, Type* itemType) {
        Ref<Any> array = CreateArrayOf(*itemType);
        for (Elements items(element); !items.IsAtEnd();) ReadItems(items, array, itemType);
        return array;
    }

    /// Appends the current element to the array, and all elements of the same name that directly follow it.
    void ReadItems(Elements& elements, Ref<Any>& array, Type* itemType) {
        // The name belongs to the document, so it stays valid while `elements` moves on. The
        // caller must make sure that there is a current element, since the loop appends before it
        // tests.
        const char* const name = elements.GetName();
        const auto forEach = [&](auto append) {
            do {
                append(elements.Get());
                elements.Next();
            } while (!elements.IsAtEnd() && std::strcmp(elements.GetName(), name) == 0);
        };
        if (array->_GetShape() == Shape::DataArray) {
            auto* items = static_cast<DataArrayBase*>(array.Get());
            // Items go through Read(), so they can be null or name a derived type, and each adds
            // to the nesting depth.
            forEach([&](xml_node element) { items->AppendItem(Read(element, itemType)); });
        } else if (itemType->GetKind() == KIND_ENUM) {
            const auto* enumType = static_cast<EnumType*>(itemType);
            // The C++ type of the enumeration isn't known here, so the values are passed on as
            // names, and fromTexts() creates the typed array.
            const Ref<Array<std::string>> tags(new Array<std::string>);
            forEach([&](xml_node element) { tags->emplace_back(enumType->GetTag(ReadEnum(element, *enumType))); });
            array = enumType->GetFuncs().fromTexts(tags.Get(), enumType);
        } else {
            WithPlainType(itemType->GetKind(), [&]<class T>() {
                auto* items = static_cast<Array<T>*>(array.Get());
                forEach([&](xml_node element) {
                    // A plain array can't hold null, so an item marked as null becomes the default
                    // value, such as 0 for a number.
                    T value{};
                    ReadPlain(value, element);
                    items->push_back(std::move(value));
                });
            });
        }
    }

    Ref<Any> ReadObject(xml_node element, const DataObjectType& type) {
        // The object is counted before it is created. With 2 objects left, the third one throws
        // and takes no memory.
        if (_objectsLeft == 0) ThrowRuntimeFault("The text contains too many objects");
        _objectsLeft--;
        Ref<DynamicData> object(type.Create());
        const SoapLayout& layout = type.GetSoapLayout();
        int last = -1;
        for (Elements elements(element); !elements.IsAtEnd();) {
            // The first guess is the property after the highest one so far. If the text follows
            // the layout's order, each lookup takes one string comparison.
            const int position = layout.Find(elements.GetName(), last + 1);
            if (position < 0) ThrowMalformed(elements.Get(), "is not a property of " + std::string(type.GetName()));
            // A position above `last` can't have occurred before, so the slower search through the
            // parent's children runs only for elements out of order. For positions 0, 1, 0, the
            // third element has 0 <= 1, and the search finds the first one instead of it.
            if (position <= last && IsRepeated(elements.Get())) ThrowMalformed(elements.Get(), "occurs more than once");
            last = std::max(last, position);
            const SoapProperty& property = layout.Properties()[static_cast<std::size_t>(position)];
            if (property.member.kind == MemberKind::Array) {
                if (SkipNullArray(elements)) continue;
                auto& array = MemberAt<Slot>(object.Get(), property.member);
                // The array is created when its first item is found, so a property that the text
                // leaves out stays null. The check for repeated names ensures that this happens
                // once for each property; a second run would otherwise replace the first.
                array = property.member.createArray();
                ReadItems(elements, array, property.type);
            } else {
                ReadProperty(*object, property, elements.Get());
                elements.Next();
            }
        }
        return object;
    }

    /// If the current element represents an array that is null, skips it and returns true. Such an element is marked as
    /// null, names no type, and isn't followed by one with the same name. Any other element is an item.
    static bool SkipNullArray(Elements& elements) {
        const Attributes attributes(elements.Get());
        if (!attributes.isNil || attributes.type != nullptr) return false;
        // Looks ahead with a copy, so that `elements` stays in place if the element turns out to
        // be an item. Two adjacent elements marked as null are an array with two null items.
        Elements next = elements;
        next.Next();
        if (!next.IsAtEnd() && std::strcmp(next.GetName(), elements.GetName()) == 0) return false;
        elements = next;
        return true;
    }

    /// Returns true if an earlier element of the same parent has the same name.
    static bool IsRepeated(xml_node element) { return element.parent().child(element.name()) != element; }

    void ReadProperty(DynamicData& object, const SoapProperty& property, xml_node element) {
        WithStorage(&object, property.member, [&]<class T>(T& value) {
            if constexpr (IsSlot<T>) {
                value = Read(element, property.type);
            } else if constexpr (IsOptional<T>) {
                std::remove_cvref_t<decltype(value.GetValue())> content{};
                // An element marked as null leaves the optional property unset.
                if (ReadPlain(content, element)) value.SetValue(std::move(content));
            } else if (property.member.kind == MemberKind::Enum) {
                // The lambda is compiled for each storage type, but the member's kind is known
                // only at run time. Without this test, the assignment would also have to compile
                // for types that can't take an int.
                if constexpr (std::is_same_v<T, int>) {
                    value = ReadEnum(element, *static_cast<const EnumType*>(property.type));
                }
            } else {
                ReadPlain(value, element);
            }
        });
    }

    // Refers to the counter in the SoapDocument, so all values read from one document share the
    // same limit.
    std::size_t& _objectsLeft;
    int _depth = 0;
};

}  // namespace

Ref<Any> SoapDocument::Read(xml_node element) {
    // The registry is searched only on the first call. As the declared type allows any value, the
    // element has to name its type unless it is null.
    static Type* const anyType = TypeRegistry::Find(gAnyTypeInfo);
    return SoapReader(_objectsLeft).Read(element, anyType);
}

std::string SoapDocument::ReadText(xml_node element) {
    std::string text;
    // Base64 is decoded here too. An element marked as null gives an empty string.
    ReadPlain(text, element);
    return text;
}

bool SoapDocument::IsNull(xml_node element) { return Attributes(element).isNil; }

bool SoapDocument::IsText(xml_node element) {
    const Attributes attributes(element);
    // Uses Find() directly, so that an unknown type name gives false and not a fault.
    const Type* type = attributes.type != nullptr ? TypeRegistry::Find(attributes.type) : nullptr;
    return !attributes.isNil && type != nullptr && type->GetKind() == KIND_STRING;
}

Ref<Any> DeserializeSoapToObject(const std::string& text) {
    SoapDocument document(text);
    return document.Read(document.GetRoot());
}

Ref<Any> DeserializeSoapToObject(Welmo::System::FileReader* reader) {
    return DeserializeSoapToObject(Welmo::System::ReadAll(*reader));
}

}  // namespace Ardel
