#include "platform/object_framework/type.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/registration.h"
#include "platform/object_framework/testing/full_object.h"
#include "platform/runtime/log_sinks.h"

namespace {

using Ardel::Any;
using Ardel::TypeRegistry;
using testing::HasSubstr;
using Welmo::Ref;

TEST(Types, AreFoundBySchemaNameAndWireName) {
    Ardel::InitializeStaticTypes();
    Ardel::InitializeStaticTypes();
    const Ardel::DataObjectType* derived = Ardel::GetDoType<Sample::Derived>();
    const Ardel::DataObjectType* everything = Ardel::GetDoType<Sample::Everything>();
    EXPECT_EQ(TypeRegistry::Find("sample.Everything"), everything);
    EXPECT_EQ(TypeRegistry::Find("SampleEverything"), everything);
    EXPECT_EQ(TypeRegistry::Find("Everything"), nullptr);
    EXPECT_TRUE(derived->IsA(everything));
    EXPECT_TRUE(derived->IsA(Ardel::GetDoType<Ardel::DynamicData>()));
    EXPECT_FALSE(everything->IsA(derived));
    EXPECT_STREQ(derived->Properties().front().GetName(), "text");
    EXPECT_STREQ(derived->Properties().back().GetName(), "enum");
    EXPECT_EQ(TypeRegistry::Find("sample.Painter.Brush"), Ardel::GetDoType<Sample::Painter::Brush>());
}

TEST(Types, ConvertEnumValuesToTextsAndBack) {
    const Ardel::EnumType* color = Ardel::GetEnumType<Sample::Color>();
    const Ardel::EnumFuncs& functions = color->GetFuncs();
    EXPECT_EQ(color->GetCount(), 4);
    EXPECT_STREQ(color->GetTag(1), Sample::COLOR_GREEN);
    EXPECT_EQ(color->GetValue("Color_Unknown"), 3);
    EXPECT_STREQ(Sample::Everything::MOOD_MOOD_UNKNOWN, "Mood_Unknown");
    for (const int value : {-1, 4}) EXPECT_THROW(color->GetTag(value), Ardel::RuntimeFault::Exception);
    EXPECT_THROW(color->GetValue("Green"), Ardel::RuntimeFault::Exception);
    EXPECT_EQ(functions.getValue(Ref<Any>(functions.box(2)).Get()), 2);

    const Ref<Ardel::Array<std::string>> texts(new Ardel::Array<std::string>({"blue", "red"}));
    const Ref<Any> values(functions.fromTexts(texts.Get(), color));
    Ref<Any> back;
    functions.toTexts(values.Get(), color, back);
    EXPECT_TRUE(Ardel::AreEqualAnysInt(back.Get(), texts.Get(), 0, false));
    EXPECT_THROW(functions.toTexts(texts.Get(), color, back), Welmo::TypeMismatchException);
}

TEST(Types, ListTheMethodsOfAnInterface) {
    const Ardel::ManagedObjectType* painter = Ardel::GetMoType<Sample::Painter>();
    const auto find = painter->GetRecord().findProperty;
    EXPECT_EQ(find("name", 4), 2);
    EXPECT_EQ(find("named", 4), 2);
    EXPECT_EQ(find("Name", 4), -1);
    EXPECT_EQ(find("nam", 3), -1);
    EXPECT_EQ(Ardel::GetMoType<Sample::Bare>()->GetRecord().findProperty, nullptr);

    const Ardel::ManagedMethod* paint = painter->GetWsdlMethod("Paint_Task");
    ASSERT_NE(paint, nullptr);
    EXPECT_TRUE(paint->IsTask());
    EXPECT_EQ(gSamplePainterMethodObjects[paint->GetIndex()], paint);
    EXPECT_STREQ(Sample::Painter::METHOD_PAINT, "sample.Painter.paint");
    EXPECT_EQ(gSamplePainterMethodObjects[painter->Methods().size()], painter->Properties().front());
    EXPECT_EQ(gSamplePainterMethodObjects[painter->Methods().size() + 3], nullptr);
}

/// Returns the record as text: the name, type, flags, privilege and version.
std::string Describe(const Ardel::PropertyInfo& info) {
    return std::string(info.name) + ' ' + info.type->name + ' ' + std::to_string(info.flags) + ' ' +
           (info.privilege != nullptr ? info.privilege : "-") + ' ' + info.version;
}

TEST(Types, ContainEverythingFromTheSchema) {
    const Ardel::MethodInfo& method = *Ardel::GetMoType<Sample::Painter>()->GetWsdlMethod("TakeObjects")->GetInfo();
    EXPECT_STREQ(method.name, "takeObjects");
    EXPECT_STREQ(method.privilege, "Sample.Paint");
    EXPECT_STREQ(method.version, "sample.version.version1");
    EXPECT_EQ(method.isTask + method.mark, 0);
    EXPECT_EQ(Describe(method.result), "result string 0 - ardl.version.version0");
    EXPECT_EQ(Describe(method.parameters[3]), "object sample.Painter 0 Sample.Look sample.version.version1");
    EXPECT_EQ(Describe(method.parameters[4]), "optionalObject sample.Painter 2 Other.Thing sample.version.version2");
    EXPECT_EQ(Describe(method.parameters[8]), "objects sample.Painter 3 - sample.version.version1");
    EXPECT_EQ(method.parameters[9].type, nullptr);
    std::vector<std::string> faults;
    for (const Ardel::TypeInfo* const* fault = method.faults; *fault != nullptr; fault++) {
        faults.emplace_back((*fault)->name);
    }
    EXPECT_THAT(faults, testing::ElementsAre("sample.PaintFault", "ardl.fault.InvalidArgument"));
    EXPECT_EQ(Describe(*Ardel::GetDoType<Sample::Everything>()->Find("password")->info),
              "password string 512 - sample.version.extras");
}

TEST(Versions, AreListedNewestFirstAndUnusedSlotsRepeatTheNewest) {
    EXPECT_STREQ(Sample::officialVersions[0]->GetId(), "sample.version.version2");
    EXPECT_STREQ(Sample::officialVersions[1]->GetId(), "sample.version.version1");
    EXPECT_EQ(Sample::officialVersions[2], Sample::officialVersions[0]) << "unused slots contain the newest release";
    EXPECT_EQ(Sample::internalVersions[1], Sample::officialVersions[1]);
    EXPECT_EQ(Sample::GetRcVersion(), Sample::officialVersions[0]);
    EXPECT_GE(Sample::ardlNamespaceId, 0);
    EXPECT_EQ(TypeRegistry::FindVersion("sample.version.extras")->GetInfo().kind, Ardel::VERSION_FEATURE);

    std::vector<std::string> pairs;
    for (const auto* pair = Sample::ardlVersions.inclusions; pair->version != nullptr; pair++) {
        pairs.push_back(std::string(pair->version).substr(15) + " " + pair->included);
    }
    EXPECT_THAT(pairs, testing::ElementsAre("version1 ardl.query.version.version4", "version2 sample.version.version1",
                                            "extras sample.version.version2", "next ardl.version.version1",
                                            "next sample.version.version2", "next sample.version.extras",
                                            "disabled sample.version.next"));
}

const Ardel::TypeInfo kMissing = {Ardel::KIND_DATA_OBJECT, 0, "sample.Missing", "Missing", "sample.version.version1"};
const Ardel::TypeInfo kOrphan = {Ardel::KIND_DATA_OBJECT, 0, "sample.Orphan", "Orphan", "sample.version.version1"};

TEST(Types, ReportDuplicatesAndMissingParents) {
    const Welmo::Test::LogCapture log;
    Ardel::Type* const known = TypeRegistry::Find("sample.Tag");
    const auto registerAgain = [](int& count) {
        static Ardel::DataTypeInfo orphan{};
        orphan.type = &kOrphan;
        orphan.parent = &kMissing;
        orphan.properties = Ardel::kNoItems;
        static Ardel::Type* types[] = {Ardel::CreateDataObjectType(Sample::Tag::sClass.record),
                                       Ardel::CreateDataObjectType(&orphan)};
        count = 2;
        return types;
    };
    const Ardel::TypeInfoLoader loader(&Sample::ardlVersions, registerAgain);
    EXPECT_EQ(log.Count("sample.Tag"), 1);
    EXPECT_EQ(TypeRegistry::Find("sample.Tag"), known);
    try {
        Ardel::InitializeStaticTypes();
        FAIL();
    } catch (const Ardel::RuntimeFault::Exception& e) {
        const auto* fault = static_cast<Ardel::RuntimeFault*>(e.GetFault());
        EXPECT_THAT(fault->message.GetValue(), HasSubstr("sample.Missing"));
    }
}

}  // namespace
