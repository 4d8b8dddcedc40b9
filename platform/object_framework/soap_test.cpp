/*
 * Checks that values survive being written as SOAP text and read back, and that the reader accepts
 * texts in other layouts but throws a RuntimeFault for malformed ones. Round trips compare values,
 * so a mistake that the writer and the reader share could go unnoticed. For that reason, other
 * tests compare the written text with a literal one, or read literal texts. The sample types cover
 * the kinds of properties that the framework can store.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <string>

#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/soap_reader.h"
#include "platform/object_framework/soap_writer.h"
#include "platform/object_framework/testing/full_object.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/files.h"

namespace {

using Ardel::Any;
using Ardel::Array;
using Ardel::DataArray;
using Ardel::MoRef;
using Ardel::Primitive;
using Sample::MakeFull;
using Sample::MakePainterRef;
using Sample::MakeTag;
using Welmo::Ref;
using Welmo::System::DateTime;

std::string Write(const Any* value) { return Ardel::SerializeObjectToSoap(value, Sample::officialVersions[0]); }

/// Expects that both values are equal. Null equals an empty array here, as in the whole framework.
void ExpectSame(const Any* expected, const Any* found, const std::string& text) {
    EXPECT_TRUE(Ardel::AreEqualAnysInt(expected, found, 0, false))
        << text << "\nwas read as " << (found != nullptr ? found->ToString() : "null");
}

void ExpectRoundTrip(const Any* value) {
    const std::string text = Write(value);
    ExpectSame(value, Ardel::DeserializeSoapToObject(text).Get(), text);
}

TEST(Soap, PreservesEveryKindOfProperty) {
    const Ref<Sample::Derived> full = MakeFull();
    const auto* type = Ardel::GetDoType<Sample::Derived>();
    // Guards the test itself: a property that MakeFull() leaves unset would be unset on both sides
    // and compare as equal without being tested. Whoever adds a property to the sample type must
    // set it there.
    for (const Ardel::Property& property : type->Properties()) {
        EXPECT_TRUE(property.IsSet(full.Get())) << property.GetName() << " must be set by MakeFull()";
    }
    const Ref<Any> read = Ardel::DeserializeSoapToObject(Write(full.Get()));
    // The differences are compared before the objects, so that a failure lists the paths of the
    // properties that changed.
    Ardel::PropertyDiffSet differences;
    full->_DiffProperties(Ardel::NarrowAnyTo<Sample::Derived>(read.Get()), "", differences);
    EXPECT_EQ(differences.GetPaths(), std::vector<std::string>());
    EXPECT_TRUE(full->_IsEqual(read.Get(), false));

    // The opposite case, an object on which nothing has been set.
    ExpectRoundTrip(Ref<Any>(new Sample::Derived).Get());
}

TEST(Soap, PreservesEveryKindOfValue) {
    const auto* colors = static_cast<Ardel::EnumType*>(Ardel::TypeRegistry::Find("sample.Color"));
    const Ref<Any> values[] = {
        nullptr,
        new Primitive<std::string>(""),
        new Primitive<std::string>("   "),
        new Primitive<int>(7),
        new Primitive<long>(7),
        new Primitive<float>(0.5F),
        Primitive<bool>::Factory::sFalse,
        new Primitive<DateTime>(DateTime(123456789)),
        new Primitive<Ardel::Binary>({0, 1}),
        colors->GetFuncs().box(1),
        MakePainterRef("p"),
        Ardel::MakeMoRef(nullptr, std::string("\x02", 1)),
        new Sample::Empty,
        new Array<std::string>({"a", "", "\x1F"}),
        new Array<bool>({true, false}),
        new Array<Sample::Color>({Sample::Color{2}}),
        new DataArray<MoRef>({MakePainterRef("p").Get()}),
        new DataArray<Sample::Everything>({new Sample::Derived, nullptr}),
    };
    for (const Ref<Any>& value : values) {
        ExpectRoundTrip(value.Get());
        // Repeats the check with the value inside a property that can hold any type, where the
        // reader gets there through ReadObject() and not directly from the root.
        ExpectRoundTrip(MakeTag("holder", value.Get()).Get());
    }
    // An empty array in a property is the same as no value. On its own, it is still an array.
    const Ref<Any> empty = Ardel::DeserializeSoapToObject(Write(Ref<Any>(new Array<int>).Get()));
    // ExpectSame() would also accept null here, so the type is checked directly.
    EXPECT_NE(dynamic_cast<Array<int>*>(empty.Get()), nullptr);
}

TEST(Soap, OmitsUnsetPropertiesAndDeclaredTypes) {
    const Ref<Sample::OnlyMandatory> value(new Sample::OnlyMandatory);
    value->first = "a<b";
    value->second = MakeTag("k", new Array<std::string>({"\x01"}));
    // `second` has no type attribute, because its value has exactly the declared type. `value` can
    // hold anything, so it names its type. The byte 1 can't appear in XML and is written as
    // base64.
    EXPECT_EQ(
        Write(value.Get()),
        R"(<object xmlns="urn:sample" version="sample.version.version2" type="OnlyMandatory"><first>a&lt;b</first>)"
        R"(<second><key>k</key><value type="ArrayOfstring"><item encoding="base64">AQ==</item></value></second>)"
        R"(</object>)");
}

TEST(Soap, ReadsTextsFromOtherPrograms) {
    // Covers what the writer doesn't produce: an unknown attribute, `second` before `first`, and a
    // key made of several parts. The CDATA section gives "<a> & ", then comes "b", the comment is
    // dropped, and the character reference becomes the three UTF-8 bytes of the euro sign.
    const Ref<Any> read = Ardel::DeserializeSoapToObject(R"(<?xml version="1.0" encoding="UTF-8"?>
        <!-- indented, in another order, with sections -->
        <thing type="OnlyMandatory" more="x">
            <second>
                <key><![CDATA[<a> & ]]>b<!-- c&d; -->&#x20AC;</key>
            </second>
            <first/>
        </thing>)");
    const auto* value = Ardel::NarrowAnyTo<Sample::OnlyMandatory>(read.Get());
    ASSERT_NE(value, nullptr);
    EXPECT_EQ(value->first, "");
    EXPECT_EQ(value->second->key, "<a> & b\xE2\x82\xAC");

    const Ref<Any> holder = Ardel::DeserializeSoapToObject(
        R"(<o type="SampleEverything"><optionalTexts>a</optionalTexts><texts>b</texts><texts>c</texts></o>)");
    // Neighbouring array properties must not run together: "a" belongs to optionalTexts, and only
    // the two elements named texts form this array.
    EXPECT_EQ(*Ardel::NarrowAnyTo<Sample::Everything>(holder.Get())->GetTexts(), std::vector<std::string>({"b", "c"}));
}

TEST(Soap, ReadsANullArrayAsUnset) {
    const Ref<Any> read = Ardel::DeserializeSoapToObject(
        R"(<o type="SampleEverything"><colors nil="true"/><numbers nil="true"/><optionalTexts nil="true"/>)"
        R"(<tags nil="true"/><texts/></o>)");
    const auto* type = Ardel::GetDoType<Sample::Everything>();
    for (const char* name : {"colors", "numbers", "optionalTexts", "tags"}) {
        EXPECT_FALSE(type->Find(name)->IsSet(Ardel::NarrowAnyTo<Sample::Everything>(read.Get()))) << name;
    }
    // Without a null mark, an empty element is an item, so the array holds one empty string.
    EXPECT_EQ(*Ardel::NarrowAnyTo<Sample::Everything>(read.Get())->GetTexts(), std::vector<std::string>({""}));
}

// Returns a text with `depth` nested objects, for a depth of at least 1. Nest(2) gives an "o"
// element that contains one "value" element, both of type Tag.
std::string Nest(int depth) {
    std::string text;
    for (int i = 0; i < depth; i++) text += i == 0 ? R"(<o type="Tag">)" : R"(<value type="Tag">)";
    for (int i = 0; i < depth; i++) text += i == depth - 1 ? "</o>" : "</value>";
    return text;
}

TEST(Soap, RejectsInvalidTexts) {
    const std::string whole = Write(MakeFull().Get());
    // Each text must fail for a reason of its own. 2147483648 is one more than the largest 32-bit
    // int. The text with a zero byte passes its length, 17 + 3 + 4 = 24, because it would
    // otherwise end at that byte. The last two are cut off in the middle and just before the final
    // ">".
    const std::string texts[] = {
        "",
        "no markup",
        "<o",
        "<o/>",  // has no type
        R"(<o type="Unknown"/>)",
        R"(<o type="ArrayOfUnknown"/>)",
        R"(<o type="anyType"/>)",
        R"(<o type="ArrayOfanyType"/>)",
        R"(<o type="Tag"><unknown/></o>)",
        R"(<o type="Tag"><key>a</key><value type="int">1</value><key>b</key></o>)",
        R"(<o type="Tag">text</o>)",
        R"(<o type="Tag"><key><b/></key></o>)",
        R"(<o type="Tag"><value>1</value></o>)",  // doesn't say which type the value has
        R"(<o type="Tag"><key encoding="base64">!</key></o>)",
        R"(<o type="OnlyMandatory"><second type="Empty"/></o>)",  // Empty doesn't derive from Tag
        R"(<o type="OnlyMandatory"><second type="Painter">p</second></o>)",
        R"(<o type="int">1x</o>)",
        R"(<o type="int">2147483648</o>)",
        R"(<o type="int"></o>)",
        R"(<o type="boolean">yes</o>)",
        R"(<o type="dateTime">yesterday</o>)",
        R"(<o type="Color">pink</o>)",
        R"(<o type="string">a</o><o type="string">b</o>)",
        R"(<!DOCTYPE o [<!ENTITY e "x">]><o type="string">&e;</o>)",
        R"(<!DOCTYPE o SYSTEM "file:///etc/passwd"><o type="string"/>)",
        R"(<o type="string">&e;</o>)",
        R"(<o type="string">&#0;</o>)",
        R"(<o type="string">&#xD800;</o>)",
        R"(<o type="string">&</o>)",
        R"(<o type="string"><![CDATA[&]]>&<!-- & --></o>)",
        "<o type=\"string\">\xFF</o>",
        "<o type=\"string\">\x01</o>",
        std::string("<o type=\"string\">a\0b</o>", 24),
        Nest(101),
        Nest(100000),
        whole.substr(0, whole.size() / 2),
        whole.substr(0, whole.size() - 1),
    };
    for (const std::string& text : texts) {
        // Only the start of the text is printed, since the deepest one is over 2 MB long.
        EXPECT_THROW(Ardel::DeserializeSoapToObject(text), Ardel::RuntimeFault::Exception) << text.substr(0, 200);
    }
    // Together with Nest(101) above, this pins the limit to exactly 100 levels.
    EXPECT_NO_THROW(Ardel::DeserializeSoapToObject(Nest(100)));
}

TEST(Soap, KeepsSecretsOutOfErrorMessages) {
    try {
        // The "!" makes the base64 invalid, so the reader has to report this element. The message
        // must name the element, to be of use, but must not quote its content.
        Ardel::DeserializeSoapToObject(
            R"(<o type="SampleEverything"><password encoding="base64">hunter2!</password></o>)");
        // Reached only if nothing was thrown; without it, the test would pass in that case.
        FAIL();
    } catch (const Ardel::RuntimeFault::Exception& e) {
        const std::string message = Ardel::NarrowAnyTo<Ardel::RuntimeFault>(e.GetFault())->message.GetValueOr("none");
        EXPECT_NE(message.find("password"), std::string::npos) << message;
        EXPECT_EQ(message.find("hunter2"), std::string::npos) << message;
    }
}

TEST(Soap, RejectsObjectsThatContainThemselves) {
    const Ref<Sample::Tag> tag = MakeTag("self");
    tag->value = tag.Get();
    // The writer would follow the reference forever, so the depth limit has to stop it.
    EXPECT_THROW(Write(tag.Get()), Ardel::RuntimeFault::Exception);
    // Breaks the cycle. Otherwise the object would keep a reference to itself and never be freed.
    tag->value = nullptr;
}

TEST(Soap, WritesAndReadsFiles) {
    // The process ID keeps test runs that go on at the same time from sharing a file.
    const std::string path = testing::TempDir() + "soap_test." + std::to_string(getpid());
    const Ref<Sample::Derived> full = MakeFull();
    const Ref<Welmo::System::FileWriter> file = Welmo::System::SystemFactory::CreateFileWriter(path);
    const Ref<Welmo::System::FileWriter> writer = Welmo::CreateBufferedWriter(file.Get());
    Ardel::SerializeObjectToSoap(full.Get(), writer.Get(), Sample::officialVersions[0]);
    // The writer still exists when the file is read, so buffered text has to be written out first.
    writer->Flush();
    const Ref<Welmo::System::FileReader> reader = Welmo::System::SystemFactory::CreateFileReader(path);
    EXPECT_TRUE(full->_IsEqual(Ardel::DeserializeSoapToObject(reader.Get()).Get(), false));
}

}  // namespace
