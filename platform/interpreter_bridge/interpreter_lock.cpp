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

/// Returns true if this thread may use Python objects. PyGILState_Check() isn't reliable here: once a script has
/// created a second interpreter, it returns true for every thread.
bool HoldsInterpreterLock() {
    PyThreadState* const own = Py_IsInitialized() != 0 ? PyGILState_GetThisThreadState() : nullptr;
    return own != nullptr && own == _PyThreadState_UncheckedGet();
}

/// Blocks the calling thread indefinitely. Used for threads that need the interpreter after its shutdown has begun.
[[noreturn]] void BlockForever() {
    const Welmo::System::ExternalWait wait(Welmo::System::ExternalWait::ClientRequest);
    while (true) pause();
}

/// Controls which threads may take the interpreter lock, so that the interpreter can shut down safely. During shutdown,
/// Python forcibly ends every thread that asks for the lock, and this would abort the process. To prevent that, the
/// gate works in two steps:
/// - It delays the shutdown until no thread is running a script or waiting to return to one, but for at most 10 s.
///   During this time, calls in progress can continue, but new calls are refused. Other threads that scripts have
///   created are blocked, because they might ask for the lock over and over.
/// - After that, it blocks all threads that want to return to a script.
class Gate {
public:
    static Gate& Instance() {
        static Gate* const gate = new Gate;
        return *gate;
    }

    /// Takes the interpreter lock. Returns false, without the lock, if there is no interpreter or it is shutting down.
    bool Enter(PyGILState_STATE& state) {
        const bool holdsLock = HoldsInterpreterLock();
        {
            std::lock_guard guard(_mutex);
            const bool isRefused = _isClosed || (_isClosing && tNestedCalls == 0);
            if (Py_IsInitialized() == 0 || (isRefused && !holdsLock)) return false;
            _openScopes++;
            _waitingForLock++;
        }
        tNestedCalls++;
        state = PyGILState_Ensure();
        std::lock_guard guard(_mutex);
        _waitingForLock--;
        return true;
    }

    void Leave(PyGILState_STATE state) {
        PyGILState_Release(state);
        tNestedCalls--;
        std::lock_guard guard(_mutex);
        _openScopes--;
    }

    /// Releases the interpreter lock. The result is the argument for RetakeLock().
    PyThreadState* ReleaseLock() {
        {
            std::lock_guard guard(_mutex);
            _openScopes++;
        }
        return PyEval_SaveThread();
    }

    /// Takes the interpreter lock back, or blocks the thread indefinitely if the interpreter has shut down. During the
    /// shutdown, also blocks threads that aren't handling a call, unless `mayHoldLocks` is true: other threads may be
    /// waiting for locks that such a thread holds.
    void RetakeLock(PyThreadState* state, bool mayHoldLocks) {
        {
            std::unique_lock guard(_mutex);
            const bool mayContinue =
                !_isClosing || (!_isClosed && (mayHoldLocks || tNestedCalls > 0)) || state == _finalizingThread;
            if (!mayContinue) {
                _openScopes--;
                guard.unlock();
                BlockForever();
            }
            _waitingForLock++;
        }
        PyEval_RestoreThread(state);
        std::lock_guard guard(_mutex);
        _waitingForLock--;
        _openScopes--;
    }

    /// Prepares the shutdown of the interpreter. Waits up to 10 s until no other thread is running a script. From then
    /// on, no other thread can begin to wait for the interpreter lock. Waits up to 10 s more for threads that are
    /// already waiting for it. Call this on the thread that shuts the interpreter down, with the lock held.
    void Close() {
        {
            std::lock_guard guard(_mutex);
            if (_isClosing) return;
            _isClosing = true;
            _finalizingThread = PyThreadState_Get();
        }
        PyEval_SaveThread();
        int remaining = 0;
        if (!WaitUntil([this] { return _isClosed = _openScopes == 0; })) {
            std::lock_guard guard(_mutex);
            _isClosed = true;
            remaining = _openScopes;
        }
        WaitUntil([this] { return _waitingForLock == 0; });
        PyEval_RestoreThread(_finalizingThread);
        if (remaining > 0)
            Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING, "%1 calls into scripts are still in progress", remaining);
    }

private:
    static constexpr int64_t kTimeout = 10'000'000;
    static constexpr int64_t kPollInterval = 2'000;

    /// Waits until `condition` returns true. Returns false if this takes longer than kTimeout. Calls `condition` with
    /// `_mutex` held.
    template <class Condition>
    bool WaitUntil(Condition condition) {
        const int64_t end = Welmo::Clock::MonotonicMicros() + kTimeout;
        // This loop has to poll. Threads change the counters inside the runtime's own waits, where they can't signal a
        // condition variable.
        Welmo::System::MutexValue mutex;
        Welmo::Ref<Welmo::System::ConditionVariable> timer = Welmo::System::SystemFactory::CreateConditionVariable();
        Welmo::System::ScopedLock lock(mutex);
        while (Welmo::Clock::MonotonicMicros() < end) {
            {
                std::lock_guard guard(_mutex);
                if (condition()) return true;
            }
            timer->WaitFor(mutex, kPollInterval);
        }
        return false;
    }

    static thread_local int tNestedCalls;  // the number of nested calls into scripts that this thread is in

    std::mutex _mutex;  // held only briefly, and never while waiting for the interpreter lock
    // True once Close() was called. From then on, no new calls into scripts can begin. Those in progress can continue.
    bool _isClosing = false;
    // True once Close() has waited for the calls in progress. From then on, only the thread that shuts the interpreter
    // down can take the interpreter lock.
    bool _isClosed = false;
    // The number of calls into scripts, plus the number of threads that have released the lock and will take it back.
    int _openScopes = 0;
    int _waitingForLock = 0;  // threads that are waiting for the interpreter lock
    PyThreadState* _finalizingThread = nullptr;
};

thread_local int Gate::tNestedCalls = 0;

/// The interpreter lock that a thread has released for a wait in the runtime. Waits can be nested. Only the outermost
/// wait releases the lock and takes it back.
struct ReleasedLock {
    PyThreadState* state = nullptr;
    int nestedWaits = 0;
};
thread_local ReleasedLock tReleasedLock;

void BeforeWait() {
    if (tReleasedLock.state != nullptr) {
        tReleasedLock.nestedWaits++;
    } else if (HoldsInterpreterLock()) {
        tReleasedLock.state = Gate::Instance().ReleaseLock();
    }
}

void AfterWait() {
    if (tReleasedLock.nestedWaits > 0) {
        tReleasedLock.nestedWaits--;
    } else if (tReleasedLock.state != nullptr) {
        Gate::Instance().RetakeLock(std::exchange(tReleasedLock.state, nullptr), true);
    }
}

/// Runs the signal handlers that scripts have set. Python runs them only on the main thread, and this function lets
/// them run even while that thread is waiting. Throws if a handler raises an exception, which remains set as the Python
/// error.
void OnInterrupt() {
    if (::gettid() != ::getpid()) return;
    const PyCallScope scope;
    if (scope && PyErr_CheckSignals() != 0) throw Welmo::InvalidStateException("A signal handler ended the wait");
}

PyObject* CloseGate(PyObject*, PyObject*) {
    Gate::Instance().Close();
    Py_RETURN_NONE;
}

/// Makes Python call CloseGate() when the interpreter ends. Python calls exit functions in the reverse order of their
/// registration, so the function that is registered first runs last.
bool RegisterExitFunction() {
    static PyMethodDef method = {"close_gate", CloseGate, METH_NOARGS, nullptr};
    const PyRef atexit(PyImport_ImportModule("atexit"));
    const PyRef function(PyCFunction_New(&method, nullptr));
    return atexit && function &&
           PyRef(PyObject_CallMethod(atexit.Get(), "register", "O", function.Get())).Get() != nullptr;
}

}  // namespace

InterpreterUnlock::InterpreterUnlock() : _state(HoldsInterpreterLock() ? Gate::Instance().ReleaseLock() : nullptr) {}

InterpreterUnlock::~InterpreterUnlock() {
    if (_state != nullptr) Gate::Instance().RetakeLock(_state, false);
}

PyCallScope::PyCallScope() : _entered(Gate::Instance().Enter(_state)) {}

PyCallScope::~PyCallScope() {
    if (_entered) Gate::Instance().Leave(_state);
}

PyRef CallFunction(PyObject* function, PyObject* arguments) {
    try {
        return PyRef(PyObject_CallObject(function, arguments));
    } catch (...) {
        // Python's C API throws no C++ exceptions, so this must be a thread that has asked for the interpreter lock
        // after shutdown. Python ends such a thread by unwinding its stack, which looks like an exception here. Block
        // the thread now, because the destructors further up its stack would use deleted Python objects.
        BlockForever();
    }
}

namespace {

class Holder : public Welmo::ObjectImpl {
public:
    explicit Holder(PyObject* object) : _object(Py_NewRef(object)) {}

private:
    /// Releases the Python object. If the interpreter is shutting down or has ended, this is impossible, and the object
    /// is never deleted.
    ~Holder() override {
        if (PyCallScope scope; scope) Py_DECREF(_object);
    }

    PyObject* const _object;
};

}  // namespace

PyCallable::PyCallable(PyObject* callable) : _callable(callable), _holder(new Holder(callable)) {}

namespace PyCppThread {

ScopedRequest::ScopedRequest(Ardel::RequestContext* context) {
    if (!_scope) throw Welmo::InvalidStateException("The Python interpreter isn't running or is shutting down");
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
    static bool isRegistered = false;  // guarded by the interpreter lock
    if (isRegistered) return true;
    isRegistered = RegisterExitFunction();
    if (isRegistered) return true;
    Logger::sDefaultLogger->Log(Welmo::LEVEL_ERROR,
                                "Failed to register the exit function of the interpreter bridge: %1",
                                PyErrFormatter(false, true));
    return false;
}
