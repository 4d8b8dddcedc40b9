/*
 * Checks how data objects and faults behave, with sample classes whose properties cover many kinds
 * of values. Several tests reach the properties as generic code does, through the type's property
 * list and its record of accessor functions, and compare the outcome with a fresh object or a
 * clone. The second argument of _IsEqual() selects a lenient comparison, which skips what the
 * other object leaves unset. The fault test follows reference counts, because an exception and its
 * copies share one fault.
 */
#include "platform/object_framework/data_object.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <string>
#include <vector>

#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/testing/full_object.h"
#include "platform/object_framework/text.h"
#include "platform/object_framework/type.h"

namespace {

using Ardel::Any;
using Ardel::DataTypeInfo;
using Ardel::DynamicData;
using Ardel::Property;
using Sample::Derived;
using Sample::MakeFull;
using Sample::MakeTag;
using testing::ElementsAre;
using Welmo::Ref;

std::vector<std::string> Diff(const DynamicData& one, const DynamicData& other) {
    Ardel::PropertyDiffSet differences;
    one._DiffProperties(&other, "root", differences);
    return differences.GetPaths();
}

TEST(DataObject, SetsComparesCopiesAndResetsEveryKindOfProperty) {
    const Ref<Derived> full = MakeFull();
    const Ref<Derived> bare(new Derived);
    const Ardel::DataObjectType* type = Ardel::GetDoType<Derived>();
    for (const Property& property : type->Properties()) {
        SCOPED_TRACE(property.GetName());
        ASSERT_TRUE(property.IsSet(full.Get())) << "MakeFull() must set every property";
        // True for a property that counts as set even in a new object. The lenient comparison with
        // bare then still sees the new value and fails; for other properties bare has nothing to
        // compare, so it succeeds.
        const bool isAlwaysSet = property.IsSet(bare.Get());
        const std::string path = std::string("root.") + property.GetName();

        const Ref<Derived> one(new Derived);
        type->Set(one.Get(), property, type->Get(full.Get(), property).Get());
        EXPECT_TRUE(property.IsSet(one.Get()));
        EXPECT_THAT(Diff(*one, *bare), ElementsAre(path));
        EXPECT_FALSE(one->_IsEqual(bare.Get(), false));
        EXPECT_EQ(one->_IsEqual(bare.Get(), true), !isAlwaysSet) << "unset in the other object, so not compared";
        EXPECT_FALSE(bare->_IsEqual(one.Get(), true)) << "unset only in this object";

        const Ref<Derived> copy(one->_Clone());
        EXPECT_TRUE(copy->_IsEqual(one.Get(), false));
        EXPECT_THAT(Diff(*copy, *one), ElementsAre());

        // Moves the property's value to another object, whose property had no value.
        const Ref<Derived> holder(new Derived);
        // An index counts only the properties that one record declares itself, so Derived and its
        // base both start at 0. The member table must therefore come from the class whose record
        // owns the property.
        const Ardel::MemberInfo& member =
            (property.owner == &type->GetRecord() ? Derived::sClass : Sample::Everything::sClass)
                .members[property.index];
        // Passes the raw address of the same member in holder, because swapProperty exchanges
        // storage and gets no second object. Afterwards one has the untouched value from holder
        // and equals bare again.
        property.owner->swapProperty(one.Get(), property.index, reinterpret_cast<char*>(holder.Get()) + member.offset);
        EXPECT_TRUE(holder->_IsEqual(copy.Get(), false));
        EXPECT_TRUE(one->_IsEqual(bare.Get(), false));

        type->Reset(holder.Get(), property);
        EXPECT_EQ(property.IsSet(holder.Get()), !property.info->IsOptional());
    }
}

TEST(DataObject, CopiesShareOnlyReferencesToManagedObjects) {
    const Ref<Derived> full = MakeFull();
    const Ref<DynamicData> derived(new Derived);
    full->GetChildren()->push_back(static_cast<Derived*>(derived.Get()));
    const Ref<Derived> copy(full->_Clone());
    EXPECT_EQ(copy->object, full->object);
    EXPECT_EQ((*copy->objects)[0], (*full->objects)[0]);
    EXPECT_NE(copy->objects, full->objects);
    EXPECT_EQ(copy->children->back()->_GetType(), derived->_GetType()) << "a copy keeps the class";

    // Edits nested data through the copy. If the copy shared the tag or an array with the
    // original, that edit would show no difference.
    copy->tag->key = "changed";
    copy->tags->front()->key = "changed";
    copy->texts->push_back("more");
    // The expected order isn't the order of the edits, and a changed element is reported as its
    // whole array.
    EXPECT_THAT(Diff(*full, *copy), ElementsAre("root.tag.key", "root.texts", "root.tags"));
}

TEST(DataObject, EqualsAnObjectThatStoresTheSameValuesDifferently) {
    const Ref<Sample::Everything> one(new Sample::Everything);
    const Ref<Sample::Everything> other(new Sample::Everything);
    one->optionalFlag = false;
    EXPECT_THAT(Diff(*one, *other), ElementsAre("root.optionalFlag")) << "false differs from unset";
    one->optionalFlag.Unset();
    one->optionalText = std::string("old");
    one->optionalText.Unset();
    one->GetTags();
    EXPECT_TRUE(one->_IsEqual(other.Get(), false))
        << "an empty array equals null, and the old value of an unset property is ignored";
    // 12:00 minus the offset of two hours is 10:00 in UTC, so the comparison must go by the
    // instant and not by the text.
    one->time = Welmo::System::DateTime("2024-01-01T12:00:00+02:00");
    other->time = Welmo::System::DateTime("2024-01-01T10:00:00Z");
    EXPECT_TRUE(one->_IsEqual(other.Get(), false)) << "the same instant";
    // NaN is unequal to itself, so these checks fail if a comparison returns early for identical
    // pointers.
    one->fraction = NAN;
    EXPECT_FALSE(one->_IsEqual(one.Get(), false));
    EXPECT_THAT(Diff(*one, *one), ElementsAre("root.fraction"));
}

TEST(DataObject, RecordsContainOnlyTheAccessorsThatTheClassNeeds) {
    struct Case {
        const Ardel::DataObjectType* type;
        bool hasProperties;
        bool hasOptional;
    };
    for (const Case& c :
         {Case{Ardel::GetDoType<Derived>(), true, true}, Case{Ardel::GetDoType<Sample::OnlyMandatory>(), true, false},
          Case{Ardel::GetDoType<Sample::EmptyDerived>(), false, false},
          Case{Ardel::GetDoType<Sample::PaintFault>(), true, true}}) {
        SCOPED_TRACE(c.type->GetName());
        const DataTypeInfo& record = c.type->GetRecord();
        EXPECT_EQ(record.getProperty != nullptr && record.getPropertyPtr != nullptr, c.hasProperties);
        EXPECT_EQ(record.setProperty != nullptr && record.swapProperty != nullptr, c.hasProperties);
        // This accessor depends on optional properties alone: OnlyMandatory has properties but a
        // null resetProperty, so code that uses a record directly must check the pointer.
        EXPECT_EQ(record.resetProperty != nullptr, c.hasOptional);
        const Ref<DynamicData> object(c.type->Create());
        EXPECT_EQ(object->_GetType(), c.type);
        // The single reference belongs to the variable object, so Create() leaves none of its own
        // behind.
        EXPECT_EQ(object->GetRefCount(), 1);
        // Indexes outside the record count as set, and the function exists even in a record
        // without properties.
        EXPECT_TRUE(record.isPropertySet(object.Get(), -1));
        EXPECT_TRUE(record.isPropertySet(object.Get(), 1000));
        const Ref<Any> array(c.type->CreateArray());
        EXPECT_EQ(array->_GetType(), c.type);
    }
}

TEST(DataObject, SetRejectsValuesOfOtherTypes) {
    const Ref<Derived> object(new Derived);
    const Ardel::DataObjectType* type = Ardel::GetDoType<Derived>();
    const Ref<Any> tag(MakeTag("kept").Get());
    const Ref<Any> fault(new Ardel::RuntimeFault);
    const Ref<Any> text(new Ardel::Primitive<std::string>("text"));
    const Ref<Any> tags(new Ardel::DataArray<Sample::Tag>);
    // Stores a valid tag first, so that the check after the loop shows that a rejected Set()
    // leaves the old value in place.
    type->Set(object.Get(), *type->Find("tag"), tag.Get());
    struct Case {
        const char* property;
        Any* value;
    };
    // The cases include an object of the wrong class, a primitive in place of an object, a single
    // object in place of an array, an array with other elements, and null for a number.
    for (const Case& c : {Case{"tag", fault.Get()}, Case{"tag", text.Get()}, Case{"fault", tag.Get()},
                          Case{"tags", tag.Get()}, Case{"texts", tags.Get()}, Case{"object", tag.Get()},
                          Case{"number", text.Get()}, Case{"number", nullptr}, Case{"color", text.Get()}}) {
        SCOPED_TRACE(c.property);
        EXPECT_THROW(type->Set(object.Get(), *type->Find(c.property), c.value), Welmo::TypeMismatchException);
    }
    EXPECT_EQ(object->tag.Get(), tag.Get());

    // Reading an array property creates the array. The value of a property can still be read after a reset.
    Ref<Any> array;
    const Property& tagsProperty = *type->Find("tags");
    // The same kind of accessor fills a Ref here and a std::string for the property more below, so
    // the caller must pass a variable that fits the property.
    tagsProperty.owner->getProperty(object.Get(), tagsProperty.index, &array);
    EXPECT_EQ(array.Get(), object->GetTags());
    EXPECT_FALSE(tagsProperty.IsSet(object.Get())) << "an empty array counts as unset";
    const Property& more = *type->Find("more");
    EXPECT_EQ(more.index, 0) << "the first property that Derived itself declares";
    object->more = std::string("old");
    type->Reset(object.Get(), more);
    std::string old;
    more.owner->getProperty(object.Get(), more.index, &old);
    EXPECT_EQ(old, "old");
}

TEST(DataObject, PrintsNoSecrets) {
    const Ref<Derived> full = MakeFull();
    // The secrets sit in a plain property, an optional one and an element of an array. The object
    // is then nested in another one twice, so the masking must also hold at depth.
    full->password = "hush";
    full->optionalPassword = std::string("hush");
    full->secretTags->front()->key = "hush";
    const Ref<Derived> outer(new Derived);
    outer->anything = full.Get();
    outer->GetChildren()->push_back(full.Get());
    const std::string text = outer->ToString();
    EXPECT_EQ(text.find("hush"), std::string::npos) << text;
    EXPECT_NE(text.find("password = <secret>"), std::string::npos) << text;

    const Ref<Sample::OnlyMandatory> small(new Sample::OnlyMandatory);
    small->first = "a";
    EXPECT_EQ(small->ToString(), "(sample.OnlyMandatory) {first = \"a\", second = <unset>}");
    EXPECT_EQ(ToLogText(Ardel::SkipUnsetFormatter(small.Get())), "(sample.OnlyMandatory) {first = \"a\"}");
}

TEST(DataObject, PrintsEveryKindOfValueOnOneLine) {
    const std::string text = MakeFull()->ToString();
    EXPECT_EQ(text.find_first_of("\n\r"), std::string::npos) << text;
    for (const char* part :
         {"text = \"  <&>\"' \t\\n\\r\\n \"", "optionalFlag = false", "fraction = 0.1", "bytes = <3 bytes>",
          "time = 2024-05-01T10:30:00.000250+02:00", "color = blue", "object = 'sample.Painter:a <painter>'",
          "numbers = [1, -1]", "flags = [true, false, true]", "blobs = [<0 bytes>, <4 bytes>]",
          "anything = [\"\", \" \", \"x\"]",
          "tags = [(sample.Tag) {key = \"a\", value = <unset>}, <null>, (sample.Tag) {key"}) {
        EXPECT_NE(text.find(part), std::string::npos) << part << " in " << text;
    }
}

TEST(Fault, IsThrownAsTheExceptionOfItsClass) {
    const Ref<Sample::PaintFault> fault(new Sample::PaintFault);
    try {
        fault->Raise();
    } catch (const Sample::SampleFault::Exception& e) {
        EXPECT_EQ(e.GetFault(), fault.Get());
        EXPECT_STREQ(e.what(), "Fault cause: sample.PaintFault\n");
        // One reference is the variable's and the other the exception's; the clone below adds a
        // third. Both exceptions are gone after the handler, so the count returns to 1.
        EXPECT_EQ(fault->GetRefCount(), 2);
        const std::unique_ptr<Welmo::Throwable> clone(e.Clone());
        EXPECT_EQ(fault->GetRefCount(), 3);
        EXPECT_THROW(clone->Throw(), Sample::PaintFault::Exception);
    }
    EXPECT_EQ(fault->GetRefCount(), 1);
    EXPECT_EQ(fault->GetResponseCode(), 500);
    const std::unique_ptr<Ardel::FaultBase::Exception> created(fault->CreateException());
    EXPECT_THROW(created->Throw(), Ardel::MethodFault::Exception);

    // The exception's constructor takes the properties that the schema lists after "from".
    const Sample::PaintFault::Exception made(Sample::MakePainterRef("p").Get(), 7);
    const auto* held = static_cast<Sample::PaintFault*>(made.GetFault());
    EXPECT_EQ(held->object->GetId(), "p");
    EXPECT_EQ(held->detailCode.GetValue(), 7);
}

}  // namespace
