// Tests the module `ardelbridge` with scripts in a process that serves managed objects, as a daemon does.
#include <gtest/gtest.h>

#include <filesystem>

#include "platform/interpreter_bridge/test_controls.h"
#include "platform/interpreter_bridge/test_interpreter.h"
#include "platform/object_framework/calls.h"
#include "platform/runtime/application.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"

namespace PyCppArdel {
namespace {

// Each test gets its own app, simulated clock and interpreter. The members are declared in the
// order in which they must exist: the clock and the root folder are ready before the constructor's
// body calls InitApp(), and the interpreter, which is destroyed first, starts only after that.
class ArdelBridge : public testing::Test {
protected:
    ArdelBridge() {
        // The three users differ in their privileges. `guest` may only read, so a test can expect
        // AccessDenied when this user changes something.
        const Welmo::Ref<Welmo::Service::Config> config = Welmo::Service::CreateScratchConfig();
        config->GetRoot()->Set("security/users/root", "*");
        config->GetRoot()->Set("security/users/pexamgmtd", "*");
        config->GetRoot()->Set("security/users/guest", "System.Read");
        Welmo::Service::InitApp(config.Get());
        _python.emplace();
        // The link leads to the test's own program. Two steps up from it and down to `lib` is the
        // folder with the module, so /x/bin/test gives /x/lib.
        const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
        _python->Run("import sys\nsys.path.append('" + (program.parent_path().parent_path() / "lib").string() + "')");
        // The tests' scripts use these names without importing them again.
        _python->Run("import ardelbridge\nfrom ardelbridge import types, MoRef, serve, call, connect");
    }

    Welmo::Test::SimulatedClock _clock;
    const Welmo::Test::RootFolder _root;
    // Optional, because the interpreter must not start with the other members but only after
    // InitApp() in the constructor's body.
    std::optional<TestInterpreter> _python;
};

// Runs the same calls twice, directly through the module and through a socket, and expects the
// same results and faults. In each round the progress becomes 40, then 40 + 2 = 42, and the
// rejected 101 leaves it at 42. The calls also mix the forms in which a method can be named, such
// as "TaskSetProgress", "setProgress" and "info", and pass the object as an id or as a MoRef.
TEST_F(ArdelBridge, ServesScriptObjectsToSocketClients) {
    // After the loop, `caller` is still the socket connection, because the variable of the list
    // comprehension is local to it. The forked child therefore writes 7 through the module and
    // reads it back through a connection that its parent opened. It leaves with os._exit(), so
    // that it doesn't run the rest of the test. The parent answers the child's calls, so it polls
    // with WNOHANG and calls advance_time(0) in between. A blocking waitpid() would leave both
    // waiting for each other.
    _python->Run(R"(
class Task:
    progress = 0
    def GetInfo(self):
        return types.Kor.TaskInfo(name="build", progress=self.progress)
    def SetProgress(self, percent):
        if percent > 100:
            raise types.Ardel.Fault.InvalidArgument(invalidProperty="percent")
        self.progress = percent

task = MoRef(types.Kor.Task, "task-1")
serve("task-1", types.Kor.Task, Task())

def raised(function, *arguments):
    try:
        function(*arguments)
    except types.Ardel.MethodFault as fault:
        return fault
    raise AssertionError("nothing was raised")

for caller in (ardelbridge, connect("/var/run/orvanta/pexamgmtd.sock")):
    caller.call("task-1", "TaskSetProgress", 40)
    caller.call(task, "setProgress", caller.call(task, "info").progress + 2)
    assert caller.call(task, "GetInfo") == types.Kor.TaskInfo(name="build", progress=42)
    assert raised(caller.call, task, "SetProgress", 101) == types.Ardel.Fault.InvalidArgument(invalidProperty="percent")
    assert type(raised(caller.call, task, "Cancel")) is types.Ardel.Fault.NotImplemented
    assert raised(caller.call, task, "SetProgress", "all").message == \
        "SetProgress: `percent` must be an int, but is a str"
    assert "task-1 has no method Fly" in raised(caller.call, task, "Fly").message
    assert "without type and id" in raised(caller.call, tuple.__new__(MoRef), "info").message
    assert "Several interfaces" in raised(caller.call, "task-2", "info").message
    assert type(raised(caller.call, "task-2", "TaskCancel")) is types.Ardel.Fault.ManagedObjectNotFound
    fault = raised(caller.call, MoRef(types.Kor.Host.PexaSystem, "task-1"), "QueryHostStatus")
    assert type(fault) is types.Ardel.Fault.NotSupported, fault
    assert fault.faultMessages[0].message == "task-1 has no method PexaSystemQueryHostStatus"

guest = connect("/var/run/orvanta/pexamgmtd.sock", user="guest")
assert guest.call(task, "info").progress == 42
assert raised(guest.call, task, "SetProgress", 1) == types.Ardel.Fault.AccessDenied(privilege="Host.Config.Storage")
class Gatekeeper:
    def GetInfo(self):
        return types.Kor.TaskInfo(name=str(ardelbridge.caller_may("Host.Config.Storage")))
serve("gate", types.Kor.Task, Gatekeeper())
gate = MoRef(types.Kor.Task, "gate")
assert [caller.call(gate, "info").name for caller in (ardelbridge, guest)] == ["True", "False"]
assert ardelbridge.caller_may("Host.Config.Storage")
assert "Cannot connect to " + ardelbridge.real_path("/var/run/other.sock") in \
    raised(connect, "/var/run/other.sock").message

# A forked process has its own connections to what its parent serves.
import os
child = os.fork()
if child == 0:
    call(task, "SetProgress", 7)
    os._exit(0 if caller.call(task, "info").progress == 7 else 1)
ended = (0, 0)
while ended == (0, 0):
    ardelbridge.advance_time(0)
    ended = os.waitpid(child, os.WNOHANG)
assert ended == (child, 0)
assert call(task, "info").progress == 7
)");
}

TEST_F(ArdelBridge, ScenariosControlTimeAndReadTheLog) {
    // The control schedules a log line and returns at once. The script then decides when the line
    // appears by advancing the clock.
    RegisterControl("remind", [](const ControlArguments& arguments) {
        const std::string text = Ardel::Unbox<std::string>(arguments.at("text").Get());
        Welmo::Ref<Welmo::System::ScheduledItem> item;
        // The lambda copies `text`, because it runs long after the control has returned. The delay
        // is in microseconds, so 300 seconds become 300,000,000.
        Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
            [text](auto*) { Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_INFO, "Reminder: %1", text); },
            Ardel::Unbox<long>(arguments.at("seconds").Get()) * 1'000'000, item);
        // Hands the argument back, so that the script can check that a value survives the way in
        // and out: it passes 300 and expects 300.
        return Welmo::Ref<Ardel::Any>(arguments.at("seconds"));
    });
    // The clock stops at 299.5 s, just before the reminder is due, and then reaches exactly 300 s.
    // The text "100%1 done" contains a placeholder of the logger and must come out unchanged,
    // which shows that a script's text isn't taken as a format.
    _python->Run(R"(
assert ardelbridge.control("remind", text="tea", seconds=300) == 300
ardelbridge.advance_time(299.5)
assert "Reminder: tea" not in ardelbridge.log_lines()
ardelbridge.advance_time(0.5)
assert "Reminder: tea" in ardelbridge.log_lines()
try:
    ardelbridge.control("forget")
except types.Ardel.RuntimeFault as fault:
    assert "no control forget" in fault.message and "remind" in fault.message
ardelbridge.log("100%1 done")
assert ardelbridge.log_lines()[-1] == "100%1 done"
assert ardelbridge.real_path("/var/log/x").endswith("/var/log/x") and ardelbridge.real_path("/bin/x") == "/bin/x"
)");
}

TEST_F(ArdelBridge, RunReturnsAfterStop) {
    // Posts the call of stop() to the thread pool instead of making it here, so that the control
    // can return and the script can go on to run().
    RegisterControl("stopLater", [](const ControlArguments&) {
        Welmo::Service::GetApp()->GetThreadPool()->Post([] {
            // The pool's thread must enter the interpreter before it uses Python's C API. If the
            // scope can't be entered, there is nothing to stop.
            const PyCallScope scope;
            if (!scope) return;
            // The temporary PyRef releases the result. The builtins serve as both namespaces,
            // because this thread has no running script whose globals it could use.
            PyRef(PyRun_String("import ardelbridge; ardelbridge.stop()", Py_single_input, PyEval_GetBuiltins(),
                               PyEval_GetBuiltins()));
        });
        return Welmo::Ref<Ardel::Any>();
    });
    // There is nothing to assert: the test passes if run() returns, and hangs if stop() has no
    // effect.
    _python->Run("ardelbridge.control('stopLater')\nardelbridge.run()");
}

}  // namespace
}  // namespace PyCppArdel
