/*
 * Checks the path of a call from a typed stub through an adapter and the server to an object and
 * back, including faults, argument checks, privileges, context, routing and asynchronous
 * completion. The fixture sets up scratch users, registers a painter and picks an adapter by the
 * test's parameter, so the same expectations must hold with and without a socket. Its stubs and
 * `Invoke` share one request context, and a change to it affects the next call of an existing
 * stub. Tests set the painter's `work` to run code inside a call. The last test calls a type's
 * dispatch function directly and needs no fixture.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <memory>
#include <string>

#include "platform/object_framework/activation.h"
#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/local_adapter.h"
#include "platform/object_framework/privileges.h"
#include "platform/object_framework/socket_adapter.h"
#include "platform/object_framework/socket_channel.h"
#include "platform/object_framework/testing/painter.h"
#include "platform/runtime/application.h"
#include "platform/runtime/simulated_clock.h"

namespace {

using Ardel::Any;
using Ardel::ArgumentList;
using Ardel::Array;
using Ardel::DataArray;
using Ardel::MoRef;
using Ardel::Primitive;
using Welmo::Optional;
using Welmo::Ref;
using Welmo::System::DateTime;

/// Tests that call an object of this process. Each test runs twice: with calls inside the process, and over a socket.
class Calls : public testing::TestWithParam<const char*> {
protected:
    Calls() {
        const Ref<Welmo::Service::Config> config = Welmo::Service::CreateScratchConfig();
        Welmo::Service::ConfigNode* users = config->GetRoot();
        // The values are lists of privileges separated by spaces, and `*` grants all of them. The
        // expected users in RequirePrivileges follow from this table.
        users->Set("security/users/boss", "*");
        users->Set("security/users/visitor", "");
        users->Set("security/users/student", "Sample.Look Other.Thing");
        users->Set("security/users/artist", "Sample.Paint Sample.Look");
        users->Set("security/users/dauber", "Sample.Paint");
        // The process's own user gets no privilege here, yet RequirePrivileges expects it to be
        // allowed everything. Its access must therefore come from who it is, not from this entry.
        users->Set("security/users/" + Ardel::GetProcessUser(), "");
        Welmo::Service::InitApp(config.Get());
        painter = new Sample::PainterImpl("painter");
        server->Register(painter.Get());
        if (std::string(GetParam()) == "socket") {
            server->Listen(socket);
            adapter = new Ardel::SocketAdapter(socket);
        } else {
            adapter = new Ardel::LocalAdapter(server, "nobody");
        }
        SetUser("boss");
        stub = MakeStub("painter");
    }

    // The body runs before the members are destroyed, so the server stops while the painter, the
    // adapter and the stub still exist.
    ~Calls() override { server->Stop(); }

    // Replaces the entry in the shared context, so the stub made in the constructor makes its next
    // calls as this user.
    void SetUser(const std::string& user) { context->Set("realUser", new Primitive<std::string>(user)); }

    template <class Stub = Sample::PainterStub>
    Ref<Stub> MakeStub(const std::string& id) {
        // The id needn't belong to a registered object. PassFaultsToTheCaller makes a stub for an
        // unknown id, and only the call fails.
        return Ref<Stub>(new Stub(Ardel::MakeMoRef(painter->_GetType(), id).Get(), adapter.Get(), context.Get()));
    }

    // Calls a method by name with untyped arguments. This bypasses the stub, whose C++ signatures
    // wouldn't let a test pass a wrong number or type of arguments.
    Ref<Any> Invoke(const char* method, const ArgumentList& arguments) {
        return adapter->Invoke(painter->_GetRef(), painter->_GetType()->GetWsdlMethod(method), arguments,
                               context.Get());
    }

    // Must be created before all threads, because it has to know them from their start.
    const Welmo::Test::SimulatedClock clock;
    // The process id keeps test processes that run at the same time from using the same path.
    const std::string socket = testing::TempDir() + "calls_test." + std::to_string(getpid());
    Ardel::AdapterServer* const server = Ardel::GetAdapterServer();
    Ref<Ardel::RequestContext> context = Ardel::CreateRequestContext();
    Ref<Sample::PainterImpl> painter;
    Ref<Ardel::StubAdapter> adapter;
    Ref<Sample::PainterStub> stub;
};

// The parameter also ends the test's name, as in `Through/Calls.RequirePrivileges/socket`. The
// constructor compares it with "socket", and any other value selects calls inside the process.
INSTANTIATE_TEST_SUITE_P(Through, Calls, testing::Values("process", "socket"),
                         [](const auto& info) { return std::string(info.param); });

Ref<Sample::Tag> MakeTag(const std::string& key) {
    Ref<Sample::Tag> tag(new Sample::Tag);
    tag->key = key;
    return tag;
}

TEST_P(Calls, PassEveryKindOfParameter) {
    const DateTime time(0);
    // Each mandatory parameter is followed by an optional one of the same type. The spaces around
    // `a` must survive, and 1L << 40 is 1099511627776, which doesn't fit in 32 bits.
    EXPECT_EQ(stub->TakePlain(" a ", std::string("b"), true, false, -1, 2, 1L << 40, 3L, 0.5F, 1.5F, time, time,
                              {'x', 'y'}, Ardel::Binary({'z'})),
              " a |b|true|false|-1|2|1099511627776|3|0.5|1.5|1970-01-01T00:00:00Z|1970-01-01T00:00:00Z|xy|z|");
    // An unset optional value is printed as `-` and an empty one as nothing. The expected end,
    // `-||-|`, thus shows an unset time, an empty mandatory binary and an unset optional binary.
    EXPECT_EQ(stub->TakePlain("", {}, false, {}, 0, {}, 0, {}, 0, {}, time, {}, {}, {}),
              "|-|false|-|0|-|0|-|0|-|1970-01-01T00:00:00Z|-||-|");

    const Ref<Sample::Tag> tag = MakeTag("t");
    const Ref<Array<std::string>> texts(new Array<std::string>({"a", "b"}));
    const Ref<DataArray<Sample::Tag>> tags(new DataArray<Sample::Tag>({tag.Get()}));
    const Ref<DataArray<MoRef>> objects(new DataArray<MoRef>({painter->_GetRef()}));
    const Ref<Array<int>> numbers(new Array<int>({1}));
    EXPECT_EQ(
        stub->TakeObjects(tag.Get(), tag.Get(), tag.Get(), painter->_GetRef(), painter->_GetRef(), texts.Get(),
                          numbers.Get(), tags.Get(), objects.Get()),
        "(sample.Tag) {key = \"t\"}|(sample.Tag) {key = \"t\"}|(sample.Tag) {key = \"t\"}|'sample.Painter:painter'|"
        "'sample.Painter:painter'|[\"a\", \"b\"]|[1]|[(sample.Tag) {key = \"t\"}]|['sample.Painter:painter']|");
    // If a mandatory array is null, the object gets an empty array. An optional array remains null.
    EXPECT_EQ(
        stub->TakeObjects(tag.Get(), nullptr, nullptr, painter->_GetRef(), nullptr, nullptr, nullptr, nullptr, nullptr),
        "(sample.Tag) {key = \"t\"}|<null>|<null>|'sample.Painter:painter'|<null>|[]|<null>|<null>|<null>|");
}

TEST_P(Calls, ReturnEveryKindOfResult) {
    stub->ReturnNothing();
    // The string is one zero byte, built with an explicit length because a plain literal would be
    // read as empty. It comes back whole only if the call doesn't treat that byte as the end.
    EXPECT_EQ(stub->ReturnText(std::string(1, '\0')), std::string(1, '\0'));
    // An optional text that is set but empty must stay distinct from an unset one, which the next
    // check covers.
    EXPECT_EQ(stub->ReturnOptionalText(std::string()), Optional<std::string>(""));
    EXPECT_FALSE(stub->ReturnOptionalText({}).IsSet());
    EXPECT_TRUE(stub->ReturnFlag(true));
    EXPECT_EQ(stub->ReturnOptionalFlag(false), Optional<bool>(false));
    EXPECT_FALSE(stub->ReturnOptionalFlag({}).IsSet());
    EXPECT_EQ(stub->ReturnNumber(-5), -5);
    EXPECT_EQ(stub->ReturnBigNumber(1L << 62), 1L << 62);
    EXPECT_EQ(stub->ReturnOptionalBigNumber(7L), Optional<long>(7L));
    EXPECT_FALSE(stub->ReturnOptionalBigNumber({}).IsSet());
    EXPECT_EQ(stub->ReturnTime(DateTime(5)), DateTime(5));

    // The variable starts with a value, so both calls have to replace it, first with the boolean
    // and then with null.
    Ref<Any> anything(new Primitive<int>(1));
    stub->ReturnAnything(Primitive<bool>::Factory::sTrue, anything);
    // This compares pointers: the boolean result is the shared `sTrue` object itself, even after a
    // trip through the socket.
    EXPECT_EQ(anything.Get(), Primitive<bool>::Factory::sTrue);
    stub->ReturnAnything(nullptr, anything);
    EXPECT_EQ(anything.Get(), nullptr);
    Ref<Sample::Tag> tag;
    stub->ReturnTag(MakeTag("k").Get(), tag);
    EXPECT_EQ(tag->key, "k");
    stub->ReturnTag(nullptr, tag);
    EXPECT_EQ(tag.Get(), nullptr);
    Ref<MoRef> object;
    stub->ReturnObject(painter->_GetRef(), object);
    EXPECT_TRUE(object->_IsEqual(painter->_GetRef(), false));
    stub->ReturnObject(nullptr, object);
    EXPECT_EQ(object.Get(), nullptr);

    // If the object returns null instead of an array, the caller gets a new empty array.
    Ref<Array<std::string>> texts;
    stub->ReturnTexts(Ref<Array<std::string>>(new Array<std::string>({"", "a"})).Get(), texts);
    EXPECT_EQ(*texts, std::vector<std::string>({"", "a"}));
    stub->ReturnTexts(nullptr, texts);
    EXPECT_TRUE(texts->empty());
    Ref<Array<int>> numbers;
    stub->ReturnNumbers(nullptr, numbers);
    EXPECT_TRUE(numbers->empty());
    Ref<DataArray<Sample::Tag>> tags;
    stub->ReturnTags(nullptr, tags);
    EXPECT_TRUE(tags->empty());
    Ref<DataArray<MoRef>> objects;
    stub->ReturnObjects(nullptr, objects);
    EXPECT_TRUE(objects->empty());

    stub->Paint("red", object);
    EXPECT_EQ(object->GetId(), "task-red");
    stub->GetOwner(tag);
    EXPECT_EQ(tag->key, "owner");
    stub->GetFriends(objects);
    EXPECT_EQ(objects->size(), 1U);
    EXPECT_EQ(stub->GetName(), "painter");
}

TEST_P(Calls, PassFaultsToTheCaller) {
    const Ref<Sample::PaintFault> fault(new Sample::PaintFault);
    fault->detail = std::string("dry");
    fault->object = painter->_GetRef();
    // The nested cause makes the comparison below cover a fault within a fault.
    fault->faultCause = new Ardel::Fault::NotSupported;
    try {
        stub->Fail(fault.Get());
        FAIL();
    } catch (const Sample::PaintFault::Exception& e) {
        // The caller gets a fault object of its own even without a socket, so only the contents
        // can be equal. With `false`, a property that got lost on the way counts as a difference.
        EXPECT_NE(e.GetFault(), fault.Get());
        EXPECT_TRUE(fault->_IsEqual(e.GetFault(), false));
    }
    try {
        stub->Fail(nullptr);
        FAIL();
    } catch (const Ardel::Fault::SystemError::Exception& e) {
        EXPECT_EQ(Ardel::NarrowAnyTo<Ardel::Fault::SystemError>(e.GetFault())->reason, "No paint left");
    }
    // `ReturnNothing` runs `work` inside the object. An int carries no message, and still the
    // caller must get a SystemError. `work` stays in place, but `GetName` at the end of the test
    // isn't affected by it.
    painter->work = [] { throw 1; };  // NOLINT: no exception that anybody should throw
    EXPECT_THROW(stub->ReturnNothing(), Ardel::Fault::SystemError::Exception);
    // A failed call leaves the caller's result unchanged, and later calls still work.
    Ref<Any> result(new Primitive<int>(1));
    const Ref<Sample::PainterStub> lost = MakeStub("nobody");
    EXPECT_THROW(lost->ReturnAnything(nullptr, result), Ardel::Fault::ManagedObjectNotFound::Exception);
    EXPECT_NE(result.Get(), nullptr);
    EXPECT_EQ(stub->GetName(), "painter");
}

TEST_P(Calls, RejectInvalidArguments) {
    const Ref<Any> text(new Primitive<std::string>("text"));
    const Ref<Any> number(new Primitive<int>(1));
    // The invalid value sits deep inside the argument: `outer` has the child `inner`, whose only
    // tag is null. The check has to descend through both objects, but the fault names just the
    // parameter, `everything`.
    const Ref<Sample::Everything> inner(new Sample::Everything);
    inner->GetTags()->push_back(Ref<Sample::Tag>());
    const Ref<Sample::Everything> outer(new Sample::Derived);
    outer->GetChildren()->push_back(inner);
    struct Case {
        const char* method;
        ArgumentList arguments;
        const char* invalid;
    };
    // An int isn't widened to the long of `ReturnBigNumber`, and an array of ints is refused for
    // `texts` even though it is empty. A surplus argument is reported as `arguments`, while the
    // other cases name the parameter.
    for (const Case& c : {
             Case{"ReturnText", {}, "text"},
             Case{"ReturnText", {nullptr}, "text"},
             Case{"ReturnText", {number}, "text"},
             Case{"ReturnText", {text, text}, "arguments"},
             Case{"ReturnBigNumber", {number}, "number"},
             Case{"ReturnTag", {text}, "tag"},
             Case{"ReturnTag", {new Sample::Empty}, "tag"},
             Case{"ReturnTexts", {new Array<int>}, "texts"},
             Case{"ReturnTags", {new DataArray<Sample::Tag>({nullptr})}, "tags"},
             Case{"ReturnObject", {MakeTag("t").Get()}, "object"},
             Case{"ReturnEverything", {nullptr}, "everything"},
             Case{"ReturnEverything", {outer}, "everything"},
         }) {
        const std::string wireName = c.method;
        try {
            Invoke(c.method, c.arguments);
            // Unlike FAIL, this doesn't leave the function, so the remaining cases still run.
            ADD_FAILURE() << wireName;
        } catch (const Ardel::Fault::InvalidArgument::Exception& e) {
            const auto* fault = Ardel::NarrowAnyTo<Ardel::Fault::InvalidArgument>(e.GetFault());
            EXPECT_EQ(fault->invalidProperty, Optional<std::string>(c.invalid)) << wireName;
        }
    }
    // An optional parameter may be left out of the list altogether.
    EXPECT_EQ(Invoke("ReturnOptionalText", {}).Get(), nullptr);
    const Ref<Sample::Everything> derived(new Sample::Derived);
    // A subclass is accepted where the parameter names its base class, and the result keeps that
    // subclass.
    EXPECT_NE(dynamic_cast<Sample::Derived*>(Invoke("ReturnEverything", {derived}).Get()), nullptr);
}

TEST_P(Calls, RequirePrivileges) {
    const Ref<Sample::Tag> tag = MakeTag("t");
    // The mandatory tag and reference are given in every call, so only `optional` decides whether
    // its own privilege is needed.
    const auto takeObjects = [&](MoRef* optional) {
        stub->TakeObjects(tag.Get(), nullptr, nullptr, painter->_GetRef(), optional, nullptr, nullptr, nullptr,
                          nullptr);
    };
    const auto returnObject = [&](MoRef* optional) {
        Ref<MoRef> returned;
        stub->ReturnObject(optional, returned);
    };
    const auto takePlain = [&] { stub->TakePlain("", {}, false, {}, 0, {}, 0, {}, 0, {}, DateTime(), {}, {}, {}); };
    const auto paint = [&] {
        Ref<MoRef> task;
        stub->Paint("red", task);
    };
    const auto fail = [&] { stub->Fail(new Sample::SampleFault); };
    // `required` only describes the case in a failure message. `allowed` lists the users that get
    // through, in the order in which the loop tries them.
    struct Case {
        const char* required;
        std::function<void()> call;
        const char* allowed;
    };
    // `paint` needs Sample.Paint, which artist and dauber have. `returnObject` needs Sample.Look,
    // which student and artist have, even if the reference is null. `takeObjects` needs both,
    // which leaves artist, and its optional reference needs a privilege that none of these three
    // has.
    for (const Case& c : {
             // The space at the end stands for the user with the empty name: the loop appends a
             // separator and then nothing, so "stranger" becomes "stranger ".
             Case{"System.Anonymous", takePlain, "self boss visitor student artist dauber stranger "},
             Case{"nothing", [&] { stub->ReturnNothing(); }, "self boss visitor student artist dauber"},
             Case{"System.View", [&] { stub->GetName(); }, "self boss visitor student artist dauber"},
             Case{"the method's privilege", paint, "self boss artist dauber"},
             Case{"the privileges of the method and a parameter", [&] { takeObjects(nullptr); }, "self boss artist"},
             Case{"also the privilege of an optional parameter", [&] { takeObjects(painter->_GetRef()); }, "self boss"},
             Case{"only the privilege of a parameter", [&] { returnObject(painter->_GetRef()); },
                  "self boss student artist"},
             Case{"only the privilege of a parameter that is missing", [&] { returnObject(nullptr); },
                  "self boss student artist"},
             Case{"dynamic", fail, "self boss"},
         }) {
        std::string allowed;
        for (const std::string user : {"self", "boss", "visitor", "student", "artist", "dauber", "stranger", ""}) {
            // The name of the process's user depends on where the test runs, so the lists call it
            // `self`.
            SetUser(user == "self" ? Ardel::GetProcessUser() : user);
            try {
                c.call();
            } catch (const Ardel::Fault::AccessDenied::Exception&) {
                continue;
            } catch (const Sample::SampleFault::Exception&) {
                // The object threw this fault, so the user was allowed to call it.
            }
            allowed += (allowed.empty() ? "" : " ") + user;
        }
        EXPECT_EQ(allowed, c.allowed) << "required: " << c.required;
    }
    // Even a method that is open to everyone needs a string as the user. A missing entry and an
    // int are both refused, whereas the empty string passed above.
    for (const Ref<Any>& user : {Ref<Any>(), Ref<Any>(new Primitive<int>(0))}) {
        context->Set("realUser", user.Get());
        EXPECT_THROW(takePlain(), Ardel::RuntimeFault::Exception);
    }
}

TEST_P(Calls, PassTheirContextToTheObject) {
    std::string seen;
    // Records what the object sees during the call, with `none` for a missing key. It reads the
    // activation's context and not the fixture's, so the values must have been handed over.
    painter->work = [&] {
        for (const char* key : {"realUser", "operationID"}) {
            const Ref<Any> value = Ardel::GetCurrentActivation()->GetRequestContext()->Get(key);
            seen += (value ? value->ToString() : "none") + " ";
        }
    };
    // An activation exists only during a call, so the test's own thread has none here, nor at the
    // end of the test.
    EXPECT_EQ(Ardel::GetCurrentActivation(), nullptr);
    stub->ReturnNothing();
    // The operation's id comes from the log context while the request context has none. Once the
    // request context has its own, that one wins, so the three calls see none, op-1 and op-2.
    Welmo::Service::SetLogContext("opID", "op-1");
    stub->ReturnNothing();
    context->Set("operationID", new Primitive<std::string>("op-2"));
    stub->ReturnNothing();
    EXPECT_EQ(seen, "boss none boss op-1 boss op-2 ");
    // Control characters are removed from the operation's id, and it is shortened without cutting a character in half.
    seen.clear();
    // Without the four control characters, `op3` and the 124 dashes take 127 bytes. The last
    // character takes two more, 129 in all. The expected id ends after 127 bytes, so that
    // character is dropped as a whole.
    context->Set("operationID", new Primitive<std::string>("op\r\n\t3\x7F" + std::string(124, '-') + "\xC3\xBC"));
    stub->ReturnNothing();
    EXPECT_EQ(seen, "boss op3" + std::string(124, '-') + " ");
    EXPECT_EQ(Ardel::GetCurrentActivation(), nullptr);
}

TEST_P(Calls, AreOfferedToTheRouterFirst) {
    server->SetRouter(
        [](Ardel::ManagedObject* object, Ardel::ManagedMethod* method, ArgumentList& arguments, Ref<Any>& result) {
            // Returning false hands the call on to the object, as `ReturnNumber` shows below. This
            // name begins with a small letter, unlike the one that `GetWsdlMethod` takes.
            if (std::string(method->GetName()) != "returnText") return false;
            result = new Primitive<std::string>(object->_GetRef()->GetId() + " routes " + arguments[0]->ToString());
            return true;
        });
    EXPECT_EQ(stub->ReturnText("a"), "painter routes a");
    EXPECT_EQ(stub->ReturnNumber(1), 1);
    // If the result has the wrong type for the method, the caller's result is unchanged.
    Ref<Array<std::string>> texts(new Array<std::string>({"before"}));
    // This router answers each call with an array of ints, whatever the method returns. The
    // mismatch reaches the caller as a TypeMismatchException, not as a fault.
    server->SetRouter([](Ardel::ManagedObject*, Ardel::ManagedMethod*, ArgumentList&, Ref<Any>& result) {
        result = new Array<int>({1});
        return true;
    });
    EXPECT_THROW(stub->ReturnTexts(nullptr, texts), Welmo::TypeMismatchException);
    EXPECT_EQ(texts->size(), 1U);
    // Null removes the router, so the painter answers again.
    server->SetRouter(nullptr);
    EXPECT_EQ(stub->ReturnText("a"), "a");
}

TEST_P(Calls, ReachTheNewestObjectWithTheirId) {
    const Ref<Sample::PainterImpl> newer(new Sample::PainterImpl("painter"));
    std::string reached;
    painter->work = [&] { reached += "old "; };
    newer->work = [&] { reached += "new "; };
    server->Register(newer.Get());
    stub->ReturnNothing();
    // Unregister takes the object and not the id, so removing the newer painter uncovers the older
    // one. Once that is gone too, the id leads nowhere.
    server->Unregister(newer.Get());
    stub->ReturnNothing();
    server->Unregister(painter.Get());
    EXPECT_THROW(stub->ReturnNothing(), Ardel::Fault::ManagedObjectNotFound::Exception);
    EXPECT_EQ(reached, "new old ");
}

TEST_P(Calls, CanRunAsynchronously) {
    // Sleeps on the simulated clock, so the call ends when the test advances the time and not
    // after a real delay.
    painter->work = [] { Welmo::Clock::Sleep(10'000'000); };
    std::string events;
    // Tells apart a failure, a result, and neither, which is how a method without a result
    // completes. It refers to `events`, so the calls must complete before the test returns.
    const Ardel::Completion completion = [&](Welmo::System::ScheduledItem*, Welmo::Exception* failure, Any* result) {
        events += failure != nullptr ? "failed" : result != nullptr ? result->ToString() : "done";
        events += " ";
    };
    Ref<Welmo::System::ScheduledItem> item;
    stub->ReturnNothing(completion, item);
    EXPECT_NE(item.Get(), nullptr);
    // This leaves the sleep of 10'000'000 unfinished, and the next 1'000'000 reaches its end
    // exactly.
    Welmo::Test::SimulatedClock::Advance(9'000'000);
    EXPECT_EQ(events, "");
    Welmo::Test::SimulatedClock::Advance(1'000'000);
    EXPECT_EQ(events, "done ");
    stub->ReturnText("text", completion, item);
    // Each call settles before the next one starts, which fixes the order of the events.
    Welmo::Test::SimulatedClock::Settle();
    // The failure goes to the completion instead of being thrown here.
    stub->Fail(nullptr, completion, item);
    Welmo::Test::SimulatedClock::Settle();
    EXPECT_EQ(events, "done text failed ");
}

TEST(Dispatcher, ClearsTheResultAndRejectsInvalidCalls) {
    class BareImpl : public Sample::Bare, public Ardel::ManagedObjectImpl {
    public:
        BareImpl() : ManagedObjectImpl("bare") {}
    };
    const Ref<BareImpl> bare(new BareImpl);
    const Ref<Sample::PainterImpl> painter(new Sample::PainterImpl("painter"));
    const Ref<Any> number(new Primitive<int>(1));
    const auto* type = Ardel::GetMoType<Sample::Painter>();
    const auto dispatch = type->GetRecord().invokeMethod;
    const int returnText = type->GetWsdlMethod("ReturnText")->GetIndex();
    // Methods and properties share one range of indexes, with the properties last. Valid ones run
    // from 0 to `operations` - 1, so -1 and `operations` are the nearest invalid ones on either
    // side.
    const int operations = static_cast<int>(type->Methods().size() + type->Properties().size());

    // The old value shows whether dispatch clears the variable even when it throws.
    Ref<Any> result = number;
    EXPECT_THROW(dispatch(bare.Get(), returnText, {number}, result), Welmo::TypeMismatchException);
    EXPECT_EQ(result, nullptr);
    result = number;
    EXPECT_THROW(dispatch(painter.Get(), returnText, {number}, result), Welmo::TypeMismatchException);
    EXPECT_EQ(result, nullptr);
    // A missing argument is an InvalidArgument fault, whereas a wrong type is a
    // TypeMismatchException here. Through an adapter, both arrive as InvalidArgument, as
    // RejectInvalidArguments shows.
    EXPECT_THROW(dispatch(painter.Get(), returnText, {}, result), Ardel::Fault::InvalidArgument::Exception);
    for (const int index : {-1, operations}) {
        EXPECT_THROW(dispatch(painter.Get(), index, {}, result), Ardel::Fault::InvalidArgument::Exception);
    }
    dispatch(painter.Get(), operations - 1, {}, result);  // reads the last property, `name`
    EXPECT_EQ(result->ToString(), "painter");
    // `result` still holds the name from the read above, so a method without a result has to clear
    // it.
    dispatch(painter.Get(), type->GetWsdlMethod("ReturnNothing")->GetIndex(), {}, result);
    EXPECT_EQ(result, nullptr);
}

}  // namespace
