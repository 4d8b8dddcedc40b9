#include "platform/interpreter_bridge/op_id.h"
#include "platform/object_framework/text.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/functions.h"
#include "provider/scripting_api/module_state.h"
#include "provider/scripting_api/task_work.h"

namespace PyPexa {

using Ardel::SkipUnsetFormatter;
using Hostsvc::PexaSystemProvider;
using Kor::Host::MaintenanceSpec;
using PyCppArdel::As;
using PyCppArdel::OpIdOnStack;
using Welmo::Ref;
using Disks = PexaSystemProvider::Disks;
using Mappings = PexaSystemProvider::Mappings;
using Result = PexaSystemProvider::Result;

namespace {

/// A list of data objects. None, also among them, is refused: it doesn't say what to change.
template <class Items>
Ref<Items> AsItems(PyObject* object) {
    Ref<Items> items = As<Items>(object);
    if (!items) Welmo::ThrowTypeMismatchException(typeid(Items), typeid(nullptr));
    for (const auto* item : *items) {
        if (item == nullptr) Welmo::ThrowTypeMismatchException(typeid(Items), typeid(nullptr));
    }
    return items;
}

/// The name of a function as the log of its work has it: without "Py".
const char* GetWorkName(const CallCounter& counter) { return counter.name + 2; }

// Both take the operation's log line, and post the operation.

/// (items, task id)
template <class Items>
PyObject* StartChange(CallCounter& counter, const char* logLine, PyObject* arguments,
                      void (*operation)(PexaSystemProvider& provider, Items* items, Kor::Task* task, Result& result),
                      const Ref<Welmo::System::WorkQueue>& queue = {}) {
    PyObject* itemsObject = nullptr;
    const char* taskId = nullptr;
    if (PyArg_ParseTuple(arguments, "Os", &itemsObject, &taskId) == 0) return nullptr;
    {
        const CountedCall call(counter);
        const Ref<Items> items = AsItems<Items>(itemsObject);
        GetModule().logger->Log(Welmo::LEVEL_VERBOSE, logLine, counter.name, SkipUnsetFormatter(items.Get()), taskId);
        const auto work = [=, name = GetWorkName(counter), task = GetTask(taskId)] {
            RunTask(name, task.Get(),
                    [&](Result& result) { operation(*GetModule().provider, items.Get(), task.Get(), result); });
        };
        PostWork(work, queue.Get());
    }
    Py_RETURN_NONE;
}

/// What an operation that moves data is asked to do.
template <class Items>
struct Move {
    Ref<Items> items;
    Ref<MaintenanceSpec> specification;
    int timeout = 0;
    std::string reason;
};

/// (items, maintenance specification, time-out, task id), and in one format the reason.
template <class Items>
PyObject* StartMove(CallCounter& counter, const char* logLine, const char* format, PyObject* arguments,
                    void (*operation)(PexaSystemProvider& provider, const Move<Items>& move, Kor::Task* task,
                                      Result& result)) {
    PyObject* itemsObject = nullptr;
    PyObject* specificationObject = nullptr;
    int timeout = 0;
    const char* taskId = nullptr;
    const char* reason = "User";
    if (PyArg_ParseTuple(arguments, format, &itemsObject, &specificationObject, &timeout, &taskId, &reason) == 0) {
        return nullptr;
    }
    {
        const CountedCall call(counter);
        const Ref<Items> items = AsItems<Items>(itemsObject);
        const Move<Items> move = {items, As<MaintenanceSpec>(specificationObject), timeout, reason};
        GetModule().logger->Log(Welmo::LEVEL_VERBOSE, logLine, counter.name, SkipUnsetFormatter(items.Get()),
                                SkipUnsetFormatter(move.specification.Get()), timeout, taskId);
        PostWork([=, name = GetWorkName(counter), task = GetTask(taskId)] {
            RunTask(name, task.Get(),
                    [&](Result& result) { operation(*GetModule().provider, move, task.Get(), result); });
        });
    }
    Py_RETURN_NONE;
}

constexpr const char* kMoveDisksLine = "[%1] disks: %2\nspec: %3\ntimeout: %4, task: %5";
constexpr const char* kMoveMappingsLine = "[%1] diskMappings: %2\nspec: %3\ntimeout: %4, task: %5";

}  // namespace

PyObject* PyAddDisks(PyObject* arguments) {
    static CallCounter counter{"PyAddDisks"};
    const Ref<Welmo::System::WorkQueue> queue = GetModule().diskTasks;
    if (!queue) {
        PyErr_SetString(PyExc_RuntimeError, "Only the management daemon can add disks");
        return nullptr;
    }
    return StartChange<Disks>(
        counter, "[%1] disks: %2\ntask: %3", arguments,
        [](PexaSystemProvider& provider, Disks* disks, Kor::Task* task, Result& result) {
            provider.AddDisks(disks, task, result);
        },
        queue);
}

PyObject* PyInitializeDisks(PyObject* arguments) {
    static CallCounter counter{"PyInitializeDisks"};
    return StartChange<Mappings>(counter, "[%1] diskMappings: %2\ntask: %3", arguments,
                                 [](PexaSystemProvider& provider, Mappings* mappings, Kor::Task* task, Result& result) {
                                     provider.InitializeDisks(mappings, {}, task, result);
                                 });
}

PyObject* PyUnmountDiskMapping(PyObject* arguments) {
    static CallCounter counter{"PyUnmountDiskMapping"};
    return StartChange<Mappings>(counter, "[%1] diskMappings: %2\n task: %3", arguments,
                                 [](PexaSystemProvider& provider, Mappings* mappings, Kor::Task* task, Result& result) {
                                     provider.UnmountDiskMapping(mappings, task, result);
                                 });
}

PyObject* PyRemoveDisk(PyObject* arguments) {
    static CallCounter counter{"PyRemoveDisk"};
    return StartMove<Disks>(counter, kMoveDisksLine, "OOis", arguments,
                            [](PexaSystemProvider& provider, const Move<Disks>& move, Kor::Task* task, Result& result) {
                                provider.RemoveDisk(move.items.Get(), move.specification.Get(), move.timeout, task,
                                                    result);
                            });
}

PyObject* PyRemoveDiskMapping(PyObject* arguments) {
    static CallCounter counter{"PyRemoveDiskMapping"};
    const OpIdOnStack opId("", MapCallerOpIdToPexaOpId());
    return StartMove<Mappings>(
        counter, kMoveMappingsLine, "OOis", arguments,
        [](PexaSystemProvider& provider, const Move<Mappings>& move, Kor::Task* task, Result& result) {
            provider.RemoveDiskMapping(move.items.Get(), move.specification.Get(), move.reason, move.timeout, task,
                                       result);
        });
}

PyObject* PyUnmountDiskMappingEx(PyObject* arguments) {
    static CallCounter counter{"PyUnmountDiskMappingEx"};
    const OpIdOnStack opId("", MapCallerOpIdToPexaOpId());
    return StartMove<Mappings>(
        counter, kMoveMappingsLine, "OOis|s", arguments,
        [](PexaSystemProvider& provider, const Move<Mappings>& move, Kor::Task* task, Result& result) {
            provider.UnmountDiskMappingEx(move.items.Get(), move.specification.Get(), move.timeout, move.reason, task,
                                          result);
        });
}

}  // namespace PyPexa
