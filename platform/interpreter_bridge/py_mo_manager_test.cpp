#include "platform/interpreter_bridge/py_mo_manager.h"

#include <gmock/gmock.h>

#include "platform/base_types/tasks.h"
#include "platform/interpreter_bridge/op_id.h"
#include "platform/interpreter_bridge/test_interpreter.h"
#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/calls.h"
#include "platform/object_framework/local_adapter.h"
#include "platform/object_framework/managed_object_impl.h"
#include "platform/object_framework/testing/sample.h"
#include "platform/runtime/application.h"
#include "platform/runtime/log_sinks.h"

namespace PyCppArdel {
namespace {

using Welmo::Ref;

/// The handled calls in their order. "script 5 op-1" means that a script has handled SetProgress(5) under the operation
/// id "op-1".
std::vector<std::string> sEvents;

void RecordEvent(const std::string& source, int percent) {
    sEvents.push_back(source + " " + std::to_string(percent) + " " + OpIdOnStack::GetOpId());
}

PyObject* RecordEventFromScript(PyObject*, PyObject* percent) {
    return Guarded([&] {
        RecordEvent("script", static_cast<int>(PyLong_AsLong(percent)));
        return Py_NewRef(Py_None);
    });
}

class CppTask : public Kor::Task, public Ardel::ManagedObjectImpl {
public:
    CppTask(std::string id, std::string name) : ManagedObjectImpl(std::move(id)), _name(std::move(name)) {}

    void GetInfo(Ref<Kor::TaskInfo>&) override {}
    void SetDescription(Ardel::LocalizableMessage*) override {}
    void SetProgress(int percent) override { RecordEvent(_name, percent); }
    void SetState(int, Ardel::Any*, Ardel::MethodFault*) override {}
    void Cancel() override { RecordEvent(_name + " cancel", 0); }

private:
    const std::string _name;
};

class PyMoManagerTest : public testing::Test {
protected:
    PyMoManagerTest() {
        const Ref<Welmo::Service::Config> config = Welmo::Service::CreateScratchConfig();
        config->GetRoot()->Set("security/users/root", "*");
        config->GetRoot()->Set("security/users/pexamgmtd", "*");
        config->GetRoot()->Set("security/users/guest", "System.Read");
        Welmo::Service::InitApp(config.Get());
        _python.emplace();
        static PyMethodDef note = {"note", RecordEventFromScript, METH_O, nullptr};
        _python->Set("note", PyRef(PyCFunction_New(&note, nullptr)));
    }

    void Serve(const char* id, const char* object) {
        PyMoManager::Instance()->Serve(id, Ardel::GetMoType<Kor::Task>(), _python->Eval(object).Get());
    }

    /// Calls SetProgress() as this user. Returns the recorded events, or the fault's type if the call fails.
    static std::string SetProgress(const char* id, int percent, const char* user = "root") {
        sEvents.clear();
        try {
            GetTask(id, user)->SetProgress(percent);
        } catch (const Ardel::MethodFault::Exception& e) {
            sEvents.emplace_back(e.GetFault()->_GetTypeInfo().name);
        }
        return testing::PrintToString(sEvents);
    }

    static Ref<Kor::Task> GetTask(const char* id, const char* user) {
        const Ref<Ardel::StubAdapter> adapter(new Ardel::LocalAdapter(Ardel::GetAdapterServer(), user));
        const Ref<Ardel::RequestContext> context = Ardel::CreateRequestContext();
        context->Set("operationID", new Ardel::Primitive<std::string>("op-1"));
        Ardel::ManagedObjectType* type = Ardel::GetMoType<Kor::Task>();
        const Ref<Ardel::ManagedObject> stub(
            type->CreateStub(Ardel::MakeMoRef(type, id).Get(), adapter.Get(), context.Get()));
        return Ref<Kor::Task>(dynamic_cast<Kor::Task*>(stub.Get()));
    }

    std::optional<TestInterpreter> _python;
};

constexpr const char* kScriptTask = "type('Task', (), {'SetProgress': lambda self, percent: note(percent)})()";

TEST_F(PyMoManagerTest, CallsTheHandlerWithTheHighestPriority) {
    PyMoManager& manager = *PyMoManager::Instance();
    const auto expect = [](const char* id, const char* answer) {
        SCOPED_TRACE(answer);
        EXPECT_EQ(SetProgress(id, 5), "{ \"" + std::string(answer) + "\" }");
        const bool isServed = std::string(answer) != "ardl.fault.ManagedObjectNotFound";
        const std::string refusal = isServed ? "ardl.fault.AccessDenied" : answer;
        EXPECT_EQ(SetProgress(id, 5, "guest"), "{ \"" + refusal + "\" }");
    };
    expect("task-1", "ardl.fault.ManagedObjectNotFound");
    Serve("task-1", "object()");
    expect("task-1", "ardl.fault.NotImplemented");
    Serve("task-1", kScriptTask);
    expect("task-1", "script 5 op-1");

    const Ref<CppTask> overrider(new CppTask("task-1", "override"));
    manager.RegisterOverride(overrider.Get(), "TaskSetProgress");
    expect("task-1", "override 5 op-1");
    EXPECT_EQ(MoManager::Find("task-1"), overrider.Get());

    Ardel::ManagedMethod* method = Ardel::GetMoType<Kor::Task>()->GetWsdlMethod("TaskSetProgress");
    const auto intercept = [&](bool handled) {
        manager.RegisterInterceptor("task-1", method, [handled](auto* ref, auto*, auto& arguments, auto&) {
            EXPECT_EQ(ref->GetId(), "task-1");
            if (handled) RecordEvent("interceptor", Ardel::Unbox<int>(arguments[0].Get()));
            return handled;
        });
    };
    intercept(true);
    expect("task-1", "interceptor 5 op-1");
    intercept(false);
    expect("task-1", "override 5 op-1");

    const Ref<CppTask> served(new CppTask("task-2", "dispatcher"));
    Ardel::GetAdapterServer()->Register(served.Get());
    expect("task-2", "dispatcher 5 op-1");
    Serve("task-2", kScriptTask);
    expect("task-2", "dispatcher 5 op-1");
}

TEST_F(PyMoManagerTest, ScriptsHandleMethodsThatAreNotOverridden) {
    const Ref<CppTask> overrider(new CppTask("task-1", "override"));
    PyMoManager::Instance()->RegisterOverride(overrider.Get(), "TaskCancel");
    EXPECT_EQ(SetProgress("task-1", 5), R"({ "ardl.fault.NotImplemented" })");
    Serve("task-1", kScriptTask);
    EXPECT_EQ(SetProgress("task-1", 5), R"({ "script 5 op-1" })");
    EXPECT_THROW(PyMoManager::Instance()->RegisterOverride(overrider.Get(), "TaskPause"), Welmo::NotFoundException);
}

TEST_F(PyMoManagerTest, ChecksScriptResultsAgainstTheInterface) {
    _python->Run(R"(
class Task:
    def GetInfo(self):
        return self.answer() if callable(self.answer) else self.answer
    def SetState(self, state, result, fault):
        self.state = (state, result, fault)
task = Task()
def fail():
    raise types.Sample.PaintFault(detail="wet", detailCode=3)
)");
    Serve("task-1", "task");
    const Ref<Kor::Task> task(dynamic_cast<Kor::Task*>(
        MoManager::CreatePyMoStub(Ardel::MakeMoRef(Ardel::GetMoType<Kor::Task>(), "task-1").Get()).Get()));
    Ref<Kor::TaskInfo> info;

    _python->Run("task.answer = types.Kor.TaskInfo(name='build', progress=7, result=types.Sample.Tag(key='k'))");
    task->GetInfo(info);
    EXPECT_EQ(info->progress.GetValue(), 7);
    EXPECT_EQ(Ardel::NarrowAnyTo<Sample::Tag>(info->result.Get())->key, "k");

    _python->Run("task.answer = fail");
    try {
        task->GetInfo(info);
        ADD_FAILURE();
    } catch (const Sample::PaintFault::Exception& e) {
        EXPECT_EQ(static_cast<Sample::PaintFault*>(e.GetFault())->detailCode.GetValue(), 3);
    }
    for (const char* wrong : {"task.answer = 'text'", "task.answer = types.Sample.Tag()", "del task.answer"}) {
        _python->Run(wrong);
        EXPECT_THROW(task->GetInfo(info), Ardel::MethodFault::Exception) << wrong;
    }

    Welmo::Test::LogCapture log;
    _python->Run("task.answer = lambda: 1 / 0");
    EXPECT_THROW(task->GetInfo(info), Ardel::RuntimeFault::Exception);
    EXPECT_THAT(log.Lines().back().text,
                testing::MatchesRegex("GetInfo of task-1 failed: Traceback(.|\n)*, line [0-9]+, "
                                      "in GetInfo(.|\n)*ZeroDivisionError(.|\n)*"));
    log.Clear();
    _python->Run("task.answer = fail");
    EXPECT_THROW(task->GetInfo(info), Sample::PaintFault::Exception);
    EXPECT_TRUE(log.Lines().empty());

    task->SetState(3, nullptr, Ref<Sample::SampleFault>(new Sample::SampleFault).Get());
    EXPECT_TRUE(_python->IsTrue("task.state == (3, None, types.Sample.SampleFault())"));
}

TEST_F(PyMoManagerTest, TaskMethodsReturnTheirTask) {
    Ardel::ManagedObjectType* const type = Ardel::GetMoType<Sample::Painter>();
    const PyRef painter =
        _python->Eval("type('Painter', (), {'Paint': lambda self, color: MoRef(types.Kor.Task, 'task-' + color)})()");
    PyMoManager::Instance()->Serve("painter", type, painter.Get());
    const Ref<Ardel::ManagedObject> stub = MoManager::CreatePyMoStub(Ardel::MakeMoRef(type, "painter").Get());
    Ref<Ardel::MoRef> task;
    dynamic_cast<Sample::Painter&>(*stub).Paint("red", task);  // Paint() returns a task, whose result will be a text
    EXPECT_EQ(task->GetId(), "task-red");
}

TEST_F(PyMoManagerTest, ReportsAScriptsFirstErrorToTheCaller) {
    Serve("task-1", "type('Task', (), {'SetProgress': lambda self, percent: 1 / 0})()");
    try {
        GetTask("task-1", "root")->SetProgress(5);
        ADD_FAILURE();
    } catch (const Ardel::RuntimeFault::Exception& e) {
        EXPECT_EQ(Ardel::NarrowAnyTo<Ardel::RuntimeFault>(e.GetFault())->message,
                  Welmo::Optional<std::string>("ZeroDivisionError: division by zero"));
    }
}

TEST(OpIdOnStack, JoinsItsPartsAndRestoresTheOuterId) {
    EXPECT_EQ(OpIdOnStack::GetOpId(), "");
    Welmo::Service::SetLogContext("opID", "Main");
    try {
        const OpIdOnStack outer("", "request");
        const OpIdOnStack joined("refresh", "7");
        EXPECT_EQ(OpIdOnStack::GetOpId(), "refresh-7");
        const OpIdOnStack none("", "");
        EXPECT_EQ(OpIdOnStack::GetOpId(), "");
        throw Welmo::Exception("leaves them all");
    } catch (const Welmo::Exception&) {
        EXPECT_EQ(OpIdOnStack::GetOpId(), "");
        EXPECT_EQ(Welmo::Service::SetLogContext("opID", ""), "Main");
    }
}

}  // namespace
}  // namespace PyCppArdel
