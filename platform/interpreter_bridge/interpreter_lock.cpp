#include "platform/interpreter_bridge/interpreter_lock.h"

#include <unistd.h>

#include <mutex>

#include "platform/interpreter_bridge/py_errors.h"
#include "platform/interpreter_bridge/py_mo_manager.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/locks.h"
#include "platform/runtime/log.h"
#include "platform/runtime/thread.h"

namespace PyCppArdel {

namespace {

using Welmo::Service::Logger;

/// This thread may touch interpreter objects. PyGILState_Check says yes to every thread once a script has made a second
/// interpreter.
bool HoldsInterpreterLock() {
    PyThreadState* const own = Py_IsInitialized() != 0 ? PyGILState_GetThisThreadState() : nullptr;
    return own != nullptr && own == _PyThreadState_UncheckedGet();
}

/// For a thread that comes back to an interpreter that has ended.
[[noreturn]] void BlockForever() {
    const Welmo::System::ExternalWait wait(Welmo::System::ExternalWait::ClientRequest);
    while (true) pause();
}

/// Counts the threads that are inside scripts or will go back there. The interpreter ends by force any thread that asks
/// for its lock while it finishes, and that would abort the process: so it may only finish when nobody is inside, and
/// whoever comes back too late stays outside for ever. While it waits for that, only calls that are under way go on:
/// threads that scripts have made would come back again and again.
class Gate {
public:
    static Gate& Instance() {
        static Gate* const gate = new Gate;
        return *gate;
    }

    /// Takes the lock. False when calls are refused.
    bool Enter(PyGILState_STATE& state) {
        const bool holdsLock = HoldsInterpreterLock();
        {
            std::lock_guard guard(_mutex);
            const bool isRefused = _hasEnded || (_isClosed && tCalls == 0);
            if (Py_IsInitialized() == 0 || (isRefused && !holdsLock)) return false;
            _inside++;
            _taking++;
        }
        tCalls++;
        state = PyGILState_Ensure();
        std::lock_guard guard(_mutex);
        _taking--;
        return true;
    }

    void Leave(PyGILState_STATE state) {
        PyGILState_Release(state);
        tCalls--;
        std::lock_guard guard(_mutex);
        _inside--;
    }

    /// Gives the lock up for a while.
    PyThreadState* StepOut() {
        {
            std::lock_guard guard(_mutex);
            _inside++;
        }
        return PyEval_SaveThread();
    }

    /// Whoever may hold locks that others wait for goes on until the interpreter has ended.
    void StepBack(PyThreadState* state, bool mayHoldLocks) {
        {
            std::unique_lock guard(_mutex);
            const bool mayGoOn = !_isClosed || (!_hasEnded && (mayHoldLocks || tCalls > 0)) || state == _finisher;
            if (!mayGoOn) {
                _inside--;
                guard.unlock();
                BlockForever();
            }
            _taking++;
        }
        PyEval_RestoreThread(state);
        std::lock_guard guard(_mutex);
        _taking--;
        _inside--;
    }

    /// Called by the thread that ends the interpreter, with the lock held.
    void Close() {
        {
            std::lock_guard guard(_mutex);
            if (_isClosed) return;
            _isClosed = true;
            _finisher = PyThreadState_Get();
        }
        PyEval_SaveThread();
        int left = 0;
        if (!WaitUntil([this] { return _hasEnded = _inside == 0; })) {
            std::lock_guard guard(_mutex);
            _hasEnded = true;
            left = _inside;
        }
        WaitUntil([this] { return _taking == 0; });
        PyEval_RestoreThread(_finisher);
        if (left > 0)
            Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "%1 calls into scripts are still under way", left);
    }

private:
    static constexpr int64_t kTimeout = 10'000'000;
    static constexpr int64_t kPause = 2'000;

    /// The condition is asked with the mutex held. False: it has not come true in time.
    template <class Condition>
    bool WaitUntil(Condition condition) {
        const int64_t end = Welmo::Clock::MonotonicMicros() + kTimeout;
        // Threads leave inside the runtime's own waits, where they could not signal.
        Welmo::System::MutexValue mutex;
        Welmo::Ref<Welmo::System::ConditionVariable> timer = Welmo::System::SystemFactory::CreateConditionVariable();
        Welmo::System::ScopedLock lock(mutex);
        while (Welmo::Clock::MonotonicMicros() < end) {
            {
                std::lock_guard guard(_mutex);
                if (condition()) return true;
            }
            timer->WaitFor(mutex, kPause);
        }
        return false;
    }

    static thread_local int tCalls;  // of this thread

    std::mutex _mutex;  // held for moments only, never while the interpreter lock is asked for
    bool _isClosed = false;
    bool _hasEnded = false;
    int _inside = 0;
    int _taking = 0;  // are asking for the interpreter lock
    PyThreadState* _finisher = nullptr;
};

thread_local int Gate::tCalls = 0;

/// What a thread gave up for a wait. Waits may lie within each other.
struct Parked {
    PyThreadState* state = nullptr;
    int inner = 0;
};
thread_local Parked tParked;

void BeforeWait() {
    if (tParked.state != nullptr) {
        tParked.inner++;
    } else if (HoldsInterpreterLock()) {
        tParked.state = Gate::Instance().StepOut();
    }
}

void AfterWait() {
    if (tParked.inner > 0) {
        tParked.inner--;
    } else if (tParked.state != nullptr) {
        Gate::Instance().StepBack(std::exchange(tParked.state, nullptr), true);
    }
}

/// Scripts handle signals on the main thread, also while that waits. What a handler raises stays the interpreter's
/// error.
void OnInterrupt() {
    if (::gettid() != ::getpid()) return;
    const PyCallScope scope;
    if (scope && PyErr_CheckSignals() != 0) throw Welmo::InvalidStateException("A signal has ended the wait");
}

PyObject* CloseGate(PyObject*, PyObject*) {
    Gate::Instance().Close();
    Py_RETURN_NONE;
}

/// The interpreter calls exit functions in reverse order, so the first one registered runs last.
bool RegisterExitFunction() {
    static PyMethodDef method = {"close_gate", CloseGate, METH_NOARGS, nullptr};
    const PyRef atexit(PyImport_ImportModule("atexit"));
    const PyRef function(PyCFunction_New(&method, nullptr));
    return atexit && function &&
           PyRef(PyObject_CallMethod(atexit.Get(), "register", "O", function.Get())).Get() != nullptr;
}

}  // namespace

InterpreterUnlock::InterpreterUnlock() : _state(HoldsInterpreterLock() ? Gate::Instance().StepOut() : nullptr) {}

InterpreterUnlock::~InterpreterUnlock() {
    if (_state != nullptr) Gate::Instance().StepBack(_state, false);
}

PyCallScope::PyCallScope() : _entered(Gate::Instance().Enter(_state)) {}

PyCallScope::~PyCallScope() {
    if (_entered) Gate::Instance().Leave(_state);
}

PyRef CallFunction(PyObject* function, PyObject* arguments) {
    try {
        return PyRef(PyObject_CallObject(function, arguments));
    } catch (...) {
        // The interpreter throws nothing, but it ends the threads that come back too late by force. On the way out they
        // would touch its objects.
        BlockForever();
    }
}

namespace {

class Holder : public Welmo::ObjectImpl {
public:
    explicit Holder(PyObject* object) : _object(Py_NewRef(object)) {}

private:
    /// Once the interpreter takes no calls any more, the object stays.
    ~Holder() override {
        if (PyCallScope scope; scope) Py_DECREF(_object);
    }

    PyObject* const _object;
};

}  // namespace

PyCallable::PyCallable(PyObject* callable) : _callable(callable), _holder(new Holder(callable)) {}

namespace PyCppThread {

ScopedRequest::ScopedRequest(Ardel::RequestContext* context) {
    if (!_scope) throw Welmo::InvalidStateException("The interpreter takes no calls any more");
    if (context != nullptr) _activation.emplace(context);
}

}  // namespace PyCppThread
}  // namespace PyCppArdel

bool PyCppArdelLib_Init() {
    using namespace PyCppArdel;
    Welmo::System::SetWaitHooks(&BeforeWait, &AfterWait, &OnInterrupt);
    PyMoManager::Instance();
    if (Py_IsInitialized() == 0) return true;
    const PyCallScope scope;
    if (!scope) return false;
    static bool isRegistered = false;  // read and written under the interpreter lock
    if (isRegistered) return true;
    isRegistered = RegisterExitFunction();
    if (isRegistered) return true;
    Logger::sDefaultLogger->Log(Welmo::LEVEL_ERROR, "Failed to register the exit function of the bridge: %1",
                                PyErrFormatter(false, true));
    return false;
}
