// Threads, and scopes that tell the runtime about waits that it can't see.
#pragma once

#include <functional>
#include <string>

#include "platform/runtime/object.h"

namespace Welmo::System {

/// A thread for work that lasts as long as the object that owns the thread. Use ThreadPool for short work.
class Thread {
public:
    /// Starts the thread at once. If `function` throws, the exception is logged.
    Thread(const std::string& name, std::function<void()> function);
    /// Waits until the function has ended. If the thread itself destroys this object, the thread is detached instead.
    ~Thread();
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;

    /// Waits until the function has ended. May be called more than once.
    void Join();

private:
    struct State;
    const Ref<State> _state;
};

/// Runs the function. If it throws, the exception is logged with `name`, and isn't passed on to the caller. The only
/// exception that is passed on is the one with which the C library ends a thread.
void RunGuarded(const std::string& name, const std::function<void()>& function);

/// Returns the number of forks between this process and the first one that loaded this library. If the number has
/// changed since an earlier call, the current process is a forked child. This is faster to check than the process id.
int GetForkCount();

/// A scope for a wait that the runtime can't see, such as a wait for a socket, another process or another library's
/// lock. A scope inside another one has no effect.
/// - On the real clock, the scope tells the thread pool that this thread is waiting, so that the pool can use another
///   thread.
/// - On a simulated clock, code inside the scope runs at the same time as other threads. It must therefore do nothing
///   but wait.
class ExternalWait {
public:
    enum Kind {
        /// A response from another process, which is expected soon. A simulated clock doesn't advance until it arrives.
        Response,
        /// A response from another thread of this process. A simulated clock pauses while the request or the response
        /// is on its way, and runs normally while the other thread handles the request.
        OwnResponse,
        /// The next request of a client. A simulated clock ignores the thread until the request arrives.
        ClientRequest,
        /// The request to stop the program. During this wait, a simulated clock advances only if a test calls
        /// Advance().
        Stop,
    };

    explicit ExternalWait(Kind kind = Response);
    ~ExternalWait() noexcept(false);
    ExternalWait(const ExternalWait&) = delete;
    ExternalWait& operator=(const ExternalWait&) = delete;

private:
    const bool _isOutermost;
};

/// A scope for code that may block where the runtime can't see it, such as a script. Scopes may be nested.
/// - The thread pool counts the thread as waiting, so it can use another thread if there is more work.
/// - On a simulated clock, the thread keeps its turn: no other thread runs until this one waits in the runtime.
class ForeignCode {
public:
    ForeignCode();
    ~ForeignCode();
    ForeignCode(const ForeignCode&) = delete;
    ForeignCode& operator=(const ForeignCode&) = delete;

private:
    const bool _isOutermost;
};

/// Sets functions that the runtime calls in threads that have to wait. `before` and `after` run before and after each
/// wait that may block. `interrupted` runs when CheckForInterrupt() is called. Each of them may be null, and none may
/// wait in the runtime itself.
void SetWaitHooks(void (*before)(), void (*after)(), void (*interrupted)() = nullptr);

/// Call this if a signal may have interrupted an external wait. Throws if the program's signal handler wants the wait
/// to end.
void CheckForInterrupt();

}  // namespace Welmo::System
