/*
 * Checks the conversions between Python and the object framework in both directions, and the
 * faults that cross from one language to the other. Each test first starts its own
 * TestInterpreter, then creates Python objects with short scripts and passes them to the
 * conversion functions. Results are compared in C++, or handed back to a script and compared
 * there. Tables of cases pair an expression with the class, message or fault that it has to give.
 */
#include "platform/interpreter_bridge/py_values.h"

#include <gmock/gmock.h>

#include "platform/interpreter_bridge/test_interpreter.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/testing/sample.h"
#include "platform/object_framework/text.h"
#include "platform/runtime/thread.h"

namespace PyCppArdel {
namespace {

using testing::HasSubstr;
using Welmo::Ref;

// The string is raw, so escapes such as \0 reach Python and are resolved there. Several values sit
// on a limit, such as the smallest int, or are set but empty: the optional text "", the optional
// flag False and the optional number 0 must not come back as None.
constexpr const char* kEverything = R"(
Tag, Painter = types.Sample.Tag, types.Sample.Painter
noon = datetime.datetime(2024, 5, 1, 12, 0, 0, 250, tzinfo=timezone.utc)
everything = types.Sample.Everything(
    text="  blanks, nul \0, \U0001F600  ", optionalText="", flag=True, optionalFlag=False, number=-2**31,
    optionalNumber=0, bigNumber=2**63 - 1, optionalBigNumber=-2**63, fraction=0.5, optionalFraction=-1.0, time=noon,
    optionalTime=datetime.datetime(1, 1, 1, tzinfo=timezone.utc), bytes=b"\0\xff", optionalBytes=b"",
    color=types.Sample.Color.green, anything=[Tag(key="a"), types.Ardel.KeyAnyValue(key="b", value=3)],
    optionalAnything=7, tag=Tag(key="k", value="v"), optionalTag=Tag(), object=MoRef("Ardel.ManagedObject", "any"),
    optionalObject=MoRef(Painter, "p1"), fault=types.Sample.PaintFault(detail="wet", detailCode=3),
    texts=["a", "b"], optionalTexts=["c"], numbers=[1, 2], bigNumbers=[2**40], flags=[True, False], fractions=[1.5],
    times=[noon], blobs=[b"x"], colors=["red", "blue"], tags=[Tag(key="t")], optionalTags=[None, Tag()],
    objects=[MoRef(Painter, "p2")], optionalObjects=[MoRef(Painter, "p3")], faults=[types.Ardel.Fault.NotSupported()],
    children=[types.Sample.Derived(more="more", text="derived")], password="swordfish", optionalPassword="hidden",
    secretTags=[Tag(key="concealed")], delete=True, path="p", other="o")
)";

TEST(PyValues, ConvertsEveryKindOfPropertyInBothDirections) {
    TestInterpreter python;
    python.Run(kEverything);
    const Ref<Sample::Everything> value = As<Sample::Everything>(python.Eval("everything").Get());

    // The length is given because a plain literal would end at the nul. It adds up to 14 bytes
    // before the nul, 1 for it, 2 for comma and blank, 4 for the emoji and 2 blanks: 23.
    EXPECT_EQ(value->text, std::string_view("  blanks, nul \0, \xF0\x9F\x98\x80  ", 23));
    EXPECT_EQ(value->number, std::numeric_limits<int>::min());
    EXPECT_EQ(value->bigNumber, std::numeric_limits<long>::max());
    EXPECT_EQ(value->time.ToString(), "2024-05-01T12:00:00.000250Z");
    EXPECT_EQ(value->color, Sample::Color(1));
    EXPECT_EQ(Ardel::DescribeClass(*value->anything), "Ardel::DataArray<Ardel::DynamicData>");
    EXPECT_NE(dynamic_cast<Sample::PaintFault*>(value->fault.Get()), nullptr);
    EXPECT_NE(dynamic_cast<Sample::Derived*>((*value->children)[0]), nullptr);
    EXPECT_EQ((*value->objects)[0]->GetType(), Ardel::GetMoType<Sample::Painter>());

    python.Set("returned", PyRef(PyObject_FromArdelAny(value.Get())));
    EXPECT_TRUE(python.IsTrue("returned == everything"));
    EXPECT_TRUE(python.IsTrue("type(returned.children[0]) is types.Sample.Derived"));
    // These values are in password, optionalPassword and secretTags. The object still carries
    // them, as the comparison above shows, but its printed text must leave them out.
    for (const char* secret : {"swordfish", "hidden", "concealed"}) {
        EXPECT_FALSE(python.IsTrue("'" + std::string(secret) + "' in str(returned)")) << secret;
    }
}

TEST(PyValues, UnsetPropertiesHaveDefaultsInBothLanguages) {
    TestInterpreter python;
    python.Set("empty", PyRef(PyObject_FromArdelAny(Ref<Sample::Everything>(new Sample::Everything).Get())));
    // Appending to the list of one object must not change the default of the next one, so each
    // object needs its own list. The appended tag is also what C++ counts below.
    python.Run(R"(
assert empty == types.Sample.Everything()
assert (empty.text, empty.number, empty.flag, empty.bytes, empty.tags) == ("", 0, False, b"", [])
assert empty.optionalText is None and empty.optionalFlag is None and empty.tag is None and empty.optionalTags is None
empty.tags.append(types.Sample.Tag(key="first"))
assert types.Sample.Everything().tags == []
empty.optionalText = None
)");
    const Ref<Sample::Everything> value = As<Sample::Everything>(python.Eval("empty").Get());
    EXPECT_EQ(value->tags->size(), 1U);
    EXPECT_FALSE(value->optionalText.IsSet());
    for (const char* wrong :
         {"types.Sample.Everything(colour='red')", "empty.colour", "types.Sample.Nothing", "types.Nothing"}) {
        EXPECT_THROW(python.Eval(wrong), Ardel::RuntimeFault::Exception) << wrong;
    }
}

TEST(PyValues, PreservesTextThatIsNotUtf8) {
    TestInterpreter python;
    const std::string bytes = "disk \xff\xfe";
    const PyRef text(PyObject_FromArdelAny(Ref<Ardel::Any>(new Ardel::Primitive<std::string>(bytes)).Get()));
    EXPECT_EQ(PyObject_AsArdelPrimitive<std::string>(text.Get()), bytes);
    // U+D800 is half of a surrogate pair and has no UTF-8 form, so this text can't become a string
    // of the framework.
    EXPECT_THROW(PyObject_AsArdelAny(python.Eval("'\\ud800'").Get()), Welmo::TypeMismatchException);
}

TEST(PyValues, ArraysGetTheExpectedOrNearestCommonType) {
    TestInterpreter python;
    struct Case {
        const char* expression;
        const char* wanted;  // the name of the expected type, or null if any type is allowed
        const char* expected;
    };
    // An expected type decides alone, even for an empty list or for items of a derived class.
    // Without one, the items decide: None is skipped, PaintFault and RuntimeFault meet at
    // MethodFault, and a data object and a fault meet only at DynamicData.
    for (const Case& c : {
             Case{"[]", nullptr, "Ardel::Array<std::string>"},
             Case{"[]", "sample.Tag", "Ardel::DataArray<Sample::Tag>"},
             Case{"[]", "int", "Ardel::Array<int>"},
             Case{"[]", "sample.Painter", "Ardel::DataArray<Ardel::MoRef>"},
             Case{"[types.Sample.Derived()]", "sample.Everything", "Ardel::DataArray<Sample::Everything>"},
             Case{"['a', 'b']", nullptr, "Ardel::Array<std::string>"},
             Case{"[1]", nullptr, "Ardel::Array<long>"},
             Case{"[1]", "int", "Ardel::Array<int>"},
             Case{"[MoRef('Sample.Painter', 'p')]", nullptr, "Ardel::DataArray<Ardel::MoRef>"},
             Case{"[types.Sample.Derived(), types.Sample.Everything(), None]", nullptr,
                  "Ardel::DataArray<Sample::Everything>"},
             Case{"[types.Sample.PaintFault(), types.Ardel.RuntimeFault()]", nullptr,
                  "Ardel::DataArray<Ardel::MethodFault>"},
             Case{"[types.Sample.Tag(), types.Ardel.RuntimeFault()]", nullptr, "Ardel::DataArray<Ardel::DynamicData>"},
         }) {
        Ardel::Type* wanted = c.wanted != nullptr ? Ardel::TypeRegistry::Find(c.wanted) : nullptr;
        const Ref<Ardel::Any> value = PyObject_AsArdelAny(python.Eval(c.expression).Get(), wanted, wanted != nullptr);
        EXPECT_EQ(Ardel::DescribeClass(*value), c.expected) << c.expression << " " << (wanted ? c.wanted : "");
    }
    // An empty list and None stay distinct: the first gives an array without items, the second a
    // null reference.
    EXPECT_TRUE(As<Ardel::DataArray<Sample::Tag>>(python.Eval("[]").Get())->empty());
    EXPECT_FALSE(As<Ardel::DataArray<Sample::Tag>>(Py_None));
}

TEST(PyValues, ErrorsNameTheValueThatDoesNotFit) {
    TestInterpreter python;
    struct Case {
        const char* expression;
        const char* wanted;
        bool array;
        const char* message;
    };
    // Some cases look valid at first. In Python, bool is a subclass of int, so True could pass as
    // a number; 1e39 fits a double but not a float, which ends near 3.4e38; tuple.__new__ makes a
    // MoRef without its two items; and the subclass of datetime has an astimezone() that returns
    // None.
    for (const Case& c : {
             Case{"2**31", "int", false, "expected: an int, found: a number beyond 32 bits"},
             Case{"2**63", nullptr, false, "found: a number beyond 64 bits"},
             Case{"1e39", "float", false, "found: a number beyond the range of float"},
             Case{"True", "int", false, "expected: an int, found: a bool"},
             Case{"1", "boolean", false, "expected: a bool, found: an int"},
             Case{"object()", nullptr, false, "expected: a value of the API, found: an object"},
             Case{"('a',)", "string", true, "expected: a list of str, found: a tuple"},
             Case{"['a', 1]", nullptr, true, "expected: a str for [1], found: an int"},
             Case{"['a', None]", "string", true, "expected: a str for [1], found: None"},
             Case{"[types.Sample.Tag(), types.Sample.Empty()]", "sample.Tag", true,
                  "expected: a Sample.Tag for [1], found: a Sample.Empty"},
             Case{"types.Sample.Everything(children=[types.Sample.Everything(numbers=[1, 'x'])])", nullptr, false,
                  "expected: an int for children[0].numbers[1], found: a str"},
             Case{"types.Sample.Everything(text=None)", nullptr, false, "expected: a str for text, found: None"},
             Case{"types.Sample.Everything(color='pink')", nullptr, false, "pink"},
             Case{"circle", nullptr, false, "deep"},
             Case{"tuple.__new__(MoRef)", nullptr, false, "found: a MoRef without type and id"},
             Case{"type('Moment', (datetime.datetime,), {'astimezone': lambda *_: None})(2024, 5, 1, "
                  "tzinfo=timezone.utc)",
                  nullptr, false, "found: None"},
         }) {
        SCOPED_TRACE(c.expression);
        // The tag contains itself, so a conversion that follows its value never reaches an end and
        // has to stop at some depth with an error.
        python.Run("circle = types.Sample.Tag()\ncircle.value = circle");
        // This is outside the try block because creating the unsuitable object has to succeed;
        // only its conversion is expected to fail.
        const PyRef object = python.Eval(c.expression);
        Ardel::Type* wanted = c.wanted != nullptr ? Ardel::TypeRegistry::Find(c.wanted) : nullptr;
        try {
            PyObject_AsArdelAny(object.Get(), wanted, c.array);
            ADD_FAILURE() << "The value was accepted";
        } catch (const Ardel::RuntimeFault::Exception& e) {
            EXPECT_THAT(static_cast<Ardel::RuntimeFault*>(e.GetFault())->message.GetValue(), HasSubstr(c.message));
        } catch (const Welmo::TypeMismatchException& e) {
            EXPECT_THAT(e.GetMessage(), HasSubstr(c.message));
        }
    }
}

TEST(PyValues, ConvertsDateTimesToUtc) {
    TestInterpreter python;
    // The same moment three times: without a time zone, in UTC, and as 14:00 in a zone two hours
    // ahead of UTC.
    for (const char* noon :
         {"datetime.datetime(2024, 5, 1, 12)", "datetime.datetime(2024, 5, 1, 12, tzinfo=timezone.utc)",
          "datetime.datetime(2024, 5, 1, 14, tzinfo=timezone(timedelta(hours=2)))"}) {
        const auto value = PyObject_AsArdelPrimitive<Welmo::System::DateTime>(python.Eval(noon).Get());
        EXPECT_EQ(value.ToString(), "2024-05-01T12:00:00Z") << noon;
    }
}

// Guarded() turns the C++ exception into a Python error, which the script below catches. The
// lambda names its return type because it has no return statement, and void would be deduced.
PyObject* RaisePaintFault(PyObject*, PyObject*) {
    return Guarded([]() -> PyObject* {
        Ref<Sample::PaintFault> fault(new Sample::PaintFault);
        fault->detail = std::string("wet");
        fault->Raise();
    });
}

TEST(PyValues, FaultsKeepTheirTypeInBothLanguages) {
    TestInterpreter python;
    // Python keeps a pointer to this definition instead of a copy, so it must outlive the function
    // object.
    static PyMethodDef method = {"fail", RaisePaintFault, METH_NOARGS, nullptr};
    python.Set("fail", PyRef(PyCFunction_New(&method, nullptr)));
    python.Run(R"(
try:
    fail()
except types.Sample.SampleFault as caught:
    assert type(caught) is types.Sample.PaintFault and caught.detail == "wet", caught
else:
    assert False

class Dripping(types.Sample.PaintFault):
    """A fault class that only the script knows. C++ gets such a fault as the nearest type of the API."""
)");
    struct Case {
        const char* raised;
        const char* expected;
    };
    // Dripping is unknown to C++ and arrives as its base class PaintFault. Python's own errors
    // become a RuntimeFault with class name and text. So does PaintFault(detail=3), which can't be
    // converted because `detail` is a string; its message continues after the part given here, so
    // only the start is compared.
    for (const Case& c : {
             Case{"raise types.Sample.PaintFault(detail='dry', detailCode=2)",
                  R"((sample.PaintFault) {detail = "dry", detailCode = 2})"},
             Case{"raise Dripping(detail='drop')", R"((sample.PaintFault) {detail = "drop"})"},
             Case{"raise ValueError('no such disk')", R"((ardl.RuntimeFault) {message = "ValueError: no such disk"})"},
             Case{"1 / 0", R"((ardl.RuntimeFault) {message = "ZeroDivisionError: division by zero"})"},
             Case{"raise types.Sample.PaintFault(detail=3)",
                  R"((ardl.RuntimeFault) {message = "PaintFault: (Sample.PaintFault) Type Mismatch)"},
         }) {
        PyObject* main = PyModule_GetDict(PyImport_AddModule("__main__"));
        python.Run("import __main__, sys\nvars(__main__).update(types=types, Dripping=Dripping)");
        // PyRun_String() returns null and leaves the Python error pending, which is the state that
        // PyCppArdel_GetFault() reads.
        EXPECT_FALSE(PyRef(PyRun_String(c.raised, Py_file_input, main, main)));
        const Ref<Ardel::MethodFault> got = PyCppArdel_GetFault();
        EXPECT_THAT(Ardel::FormatValue(got.Get(), true), testing::StartsWith(c.expected));
        // Fetching the fault must also clear the error, or the next Python call would start with
        // an error pending.
        EXPECT_EQ(PyErr_Occurred(), nullptr);
    }
    EXPECT_FALSE(PyCppArdel_GetFault());
}

TEST(PyValues, ConversionTakesTheInterpreterLock) {
    TestInterpreter python;
    const PyRef object = python.Eval("types.Sample.Tag(key='k')");
    // Declared last, so it is destroyed first: the lock is held again when `object` and the
    // interpreter are released.
    const InterpreterUnlock unlock;
    Welmo::System::Thread("converts", [&] {
        EXPECT_EQ(As<Sample::Tag>(object.Get())->key, "k");
        // The thread didn't hold the lock before the conversion, so it must not hold it
        // afterwards.
        EXPECT_EQ(PyGILState_Check(), 0);
    }).Join();
}

}  // namespace
}  // namespace PyCppArdel
