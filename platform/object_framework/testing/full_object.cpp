/*
 * Builds the sample objects that tests copy, write and read back. MakeFull() creates a new Derived
 * on each call and fills it with nested tags, references, faults and arrays, for which it uses the
 * two small helpers.
 */
#include "platform/object_framework/testing/full_object.h"

#include "platform/object_framework/faults.h"
#include "platform/object_framework/type.h"

namespace Sample {

using Ardel::Any;
using Ardel::Array;
using Ardel::DataArray;
using Ardel::MoRef;
using Ardel::Primitive;
using Welmo::Ref;
using Welmo::System::DateTime;

Ref<Tag> MakeTag(const std::string& key, Any* value) {
    Ref<Tag> tag(new Tag);
    tag->key = key;
    tag->value = value;
    return tag;
}

Ref<MoRef> MakePainterRef(const std::string& id) { return Ardel::MakeMoRef(Ardel::GetMoType<Painter>(), id); }

Ref<Derived> MakeFull() {
    const Ref<Derived> full(new Derived);
    // An XML parser turns a plain carriage return into a line feed, so this text survives only if
    // the writer escapes it.
    full->text = "  <&>\"' \t\n\r\n ";
    // The explicit length is needed because the text begins with a null character.
    full->optionalText = std::string("\0a\x01", 3);
    full->flag = true;
    // False, zero and empty optional values must stay different from values that aren't set.
    full->optionalFlag = false;
    // The literal 2147483648 doesn't fit into an int, so the smallest int has to be calculated.
    full->number = -2147483647 - 1;
    full->optionalNumber = 0;
    full->bigNumber = 9223372036854775807;
    full->optionalBigNumber = -1L;
    // Has no exact binary form, so it must be written with enough digits to give the same float
    // again.
    full->fraction = 0.1F;
    full->optionalFraction = -3.4e38F;
    full->time = DateTime("2024-05-01T10:30:00.000250+02:00");
    full->optionalTime = DateTime(-1);
    full->bytes = {0, 255, 128};
    full->optionalBytes = Ardel::Binary();
    full->color = static_cast<Color>(2);
    full->anything = new Array<std::string>({"", " ", "x"});
    full->optionalAnything = MakeTag("inner", Primitive<bool>::Factory::sTrue).Get();
    full->tag = MakeTag("");
    // Characters of two, three and four bytes in UTF-8.
    full->optionalTag = MakeTag("\xC3\xA4 \xE2\x82\xAC \xF0\x9F\x98\x80");
    full->object = MakePainterRef("a <painter>");
    full->optionalObject = Ardel::MakeMoRef(Ardel::GetMoType<Bare>(), "bare");
    const Ref<PaintFault> fault(new PaintFault);
    fault->detail = std::string("dry");
    fault->object = MakePainterRef("p");
    fault->faultCause = new Ardel::Fault::NotSupported;
    full->fault = fault.Get();
    // The byte 0xFF never occurs in valid UTF-8.
    full->texts = new Array<std::string>({"", "  ", "\xFF", "b"});
    full->optionalTexts = new Array<std::string>({"one"});
    full->numbers = new Array<int>({1, -1});
    full->bigNumbers = new Array<long>({1L << 40});
    full->flags = new Array<bool>({true, false, true});
    full->fractions = new Array<float>({1.5F, 1e-30F});
    full->times = new Array<DateTime>({DateTime(0), DateTime(1)});
    full->blobs = new Array<Ardel::Binary>({{}, {1, 2, 3, 4}});
    full->colors = new Array<Color>({Color{1}, Color{0}});
    // The null element must keep its place between the others.
    full->tags = new DataArray<Tag>({MakeTag("a").Get(), nullptr, MakeTag("b").Get()});
    full->optionalTags = new DataArray<Tag>({MakeTag("c", MakeTag("d").Get()).Get()});
    full->objects = new DataArray<MoRef>({MakePainterRef("1").Get(), Ardel::MakeMoRef(nullptr, "2").Get()});
    full->optionalObjects = new DataArray<MoRef>({MakePainterRef("3").Get()});
    full->faults = new DataArray<Ardel::MethodFault>({new Ardel::RuntimeFault, new SampleFault});
    // The elements have different types, and each must keep its own.
    full->children = new DataArray<Everything>({new Everything, new EmptyDerived});
    full->password = "secret";
    full->optionalPassword = std::string("&");
    full->secretTags = new DataArray<Tag>({MakeTag("s").Get()});
    full->delete_ = true;
    full->path = std::string();
    full->other = std::string("other");
    full->more = std::string("more");
    full->enum_ = std::string("enum");
    return full;
}

}  // namespace Sample
