// Tests the framework with an object of every data class in the API.
#include <gtest/gtest.h>

#include <map>
#include <string>
#include <vector>

#include "platform/object_framework/array.h"
#include "platform/object_framework/data_object.h"
#include "platform/object_framework/member_storage.h"
#include "platform/object_framework/mo_ref.h"
#include "platform/object_framework/soap_reader.h"
#include "platform/object_framework/soap_writer.h"
#include "platform/object_framework/type.h"

namespace {

using namespace Ardel;
using Welmo::Ref;

/// Creates objects in which every property is set. Nested objects are created only down to a limited depth. If a
/// property's class has derived classes, the property gets objects of all these classes in turn. Consecutive values
/// always differ.
class Maker {
public:
    Maker() {
        // Lists each type under itself and under all its ancestors. If C derives from B and B from
        // A, then A gets A, B and C, while C gets only itself. The types must therefore be
        // initialized before a Maker is created.
        for (const Type* type : TypeRegistry::All()) {
            for (const Type* base = type; base != nullptr; base = base->GetParent()) _classes[base].push_back(type);
        }
    }

    // The depth counts the levels of objects that may still be nested below this one. It passes
    // unchanged through arrays and falls by one only when MakeValue creates another object.
    Ref<DynamicData> MakeObject(const DataObjectType& type, int depth) {
        Ref<DynamicData> object(type.Create());
        for (const Property& property : type.Properties()) {
            const PropertyInfo& info = *property.info;
            const Ref<Any> value =
                info.IsArray() ? MakeArray(*property.GetType(), depth) : MakeValue(*property.GetType(), depth);
            // The value is null if the depth is used up, and the property then stays unset.
            if (value) type.Set(object.Get(), property, value.Get());
        }
        return object;
    }

private:
    template <class T>
    T MakePlain() {
        const std::size_t turn = _turn++;
        if constexpr (std::is_same_v<T, std::string>) {
            // These texts test escaping and whitespace: empty, only blanks, markup with a line
            // break, a control character, a byte that isn't valid UTF-8, and a two-byte UTF-8
            // character. Turn 9, for example, picks the blanks, because 9 % 7 is 2.
            const char* const texts[] = {"text", "", "  ", "<&>\r\n", "\x01", "\xFF", "\xC3\xA4"};
            return texts[turn % std::size(texts)];
        } else if constexpr (std::is_same_v<T, Binary>) {
            return Binary(turn % 5, static_cast<unsigned char>(turn));
        } else if constexpr (std::is_same_v<T, Welmo::System::DateTime>) {
            return Welmo::System::DateTime(static_cast<std::int64_t>(turn) * 1'000'003);
        } else if constexpr (std::is_same_v<T, bool>) {
            return turn % 2 == 0;
        } else {
            // Early values are negative for signed types, and floating-point types also get
            // fractions: turn 1 gives about -49.67.
            return static_cast<T>(turn) / 3 - 50;
        }
    }

    Ref<Any> MakeValue(const Type& type, int depth) {
        switch (type.GetKind()) {
            case KIND_ANY:
                return new Primitive<std::string>(MakePlain<std::string>());
            case KIND_ENUM: {
                const auto& values = static_cast<const EnumType&>(type);
                return values.GetFuncs().box(static_cast<int>(_turn++) % values.GetCount());
            }
            case KIND_DATA_OBJECT:
            case KIND_FAULT: {
                // Ends the recursion, which would never stop for a class that can contain itself.
                if (depth == 0) return nullptr;
                // The list includes the declared class itself, so it isn't empty for a registered
                // type and the modulo is valid. With three classes, turn 7 picks index 1.
                const std::vector<const Type*>& classes = _classes[&type];
                return MakeObject(static_cast<const DataObjectType&>(*classes[_turn++ % classes.size()]), depth - 1)
                    .Get();
            }
            case KIND_MANAGED_OBJECT:
                return MakeMoRef(static_cast<ManagedObjectType*>(const_cast<Type*>(&type)), MakePlain<std::string>());
            default:
                // Turns the kind, known only at run time, into the template argument T of the
                // lambda.
                return WithPlainType(type.GetKind(),
                                     [&]<class T>() -> Ref<Any> { return Primitive<T>::Get(MakePlain<T>()); });
        }
    }

    Ref<Any> MakeArray(const Type& type, int depth) {
        constexpr int kCount = 2;
        if (type.GetKind() == KIND_ENUM) {
            const auto& values = static_cast<const EnumType&>(type);
            // Arrays of enumerations are built from the texts of their values, here a single
            // element with the first tag.
            const Ref<Array<std::string>> tags(new Array<std::string>({values.GetTag(0)}));
            return values.GetFuncs().fromTexts(tags.Get(), &values);
        }
        Ref<Any> array = CreateArrayOf(type);
        for (int i = 0; i < kCount; i++) {
            if (array->_GetShape() == Shape::DataArray) {
                const Ref<Any> item = MakeValue(type, depth);
                // At depth 0 there are no items, so the property gets an empty array instead of
                // staying unset.
                if (item) static_cast<DataArrayBase*>(array.Get())->AppendItem(item.Get());
            } else {
                WithPlainType(type.GetKind(),
                              [&]<class T>() { static_cast<Array<T>*>(array.Get())->push_back(MakePlain<T>()); });
            }
        }
        return array;
    }

    std::map<const Type*, std::vector<const Type*>> _classes;
    // Shared by all values and never reset, so an object's content depends on what this Maker has
    // created before.
    std::size_t _turn = 0;
};

TEST(EveryType, CanBeCopiedWrittenAndRead) {
    InitializeStaticTypes();
    Maker maker;
    int count = 0;
    for (const Type* type : TypeRegistry::All()) {
        if (type->GetKind() != KIND_DATA_OBJECT && type->GetKind() != KIND_FAULT) continue;
        SCOPED_TRACE(type->GetName());
        const Ref<DynamicData> object = maker.MakeObject(static_cast<const DataObjectType&>(*type), 3);
        const Ref<Any> copy(object->_Clone());
        EXPECT_TRUE(object->_IsEqual(copy.Get(), false));
        // Writes the object in the version that introduced its type.
        const std::string text = SerializeObjectToSoap(object.Get(), TypeRegistry::FindVersion(type->GetVersion()));
        const Ref<Any> read = DeserializeSoapToObject(text);
        // The reader receives only the text, so it has to find the type from that. A wrong type
        // ends the test here, since comparing properties would then mean little.
        ASSERT_EQ(read->_GetType(), type);
        PropertyDiffSet differences;
        object->_DiffProperties(read.Get(), "", differences);
        // Comparing the paths makes a failure show which properties differ.
        EXPECT_EQ(differences.GetPaths(), std::vector<std::string>());
        count++;
    }
    // Keeps the test from passing when few or no types are registered and the loop has little to
    // check.
    EXPECT_GT(count, 850);
}

}  // namespace
