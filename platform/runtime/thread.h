// Named threads, the edge at which their failures end, and waits that the runtime does not see.
#pragma once

#include <functional>
#include <string>

#include "platform/runtime/object.h"

namespace Welmo::System {

/// A thread of its own, for work that lasts as long as its owner. Short work goes to the ThreadPool.
class Thread {
public:
    /// Starts at once. What the function throws is logged.
    Thread(const std::string& name, std::function<void()> function);
    /// Waits for the function's end. A thread that destroys its own object goes on without it.
    ~Thread();
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;

    /// Returns when the function has ended. Once is enough, twice does no harm.
    void Join();

private:
    struct State;
    const Ref<State> _state;
};

/// Runs the function at the edge of a work item, a callback or a request: whatever it throws is logged and goes no
/// further. The forced end of a thread passes.
void RunGuarded(const std::string& name, const std::function<void()>& function);

/// Another number in a forked process than in the one that it comes from. Costs nothing, unlike asking for the id.
int GetForkCount();

/// Scope for a wait that the runtime cannot see: on a socket, another process, a foreign lock.
/// On the real clock it only tells the pool that the thread is not at work. Within another one it does nothing.
/// On a simulated clock the code inside the scope runs beside the others: let it do nothing but wait.
class ExternalWait {
public:
    enum Kind {
        /// Something that will come soon, from another process. A simulated clock stands still meanwhile.
        Response,
        /// An answer that a thread of this process will give once it has read the question. A simulated clock stands
        /// still until that thread has done so, and then goes on with it.
        OwnResponse,
        /// The next question. The thread takes no part in the simulated clock until it has come.
        ClientRequest,
        /// The program's end. A simulated clock moves only by Advance.
        Stop,
    };

    explicit ExternalWait(Kind kind = Response);
    ~ExternalWait() noexcept(false);
    ExternalWait(const ExternalWait&) = delete;
    ExternalWait& operator=(const ExternalWait&) = delete;

private:
    const bool _isOutermost;
};

/// Scope for foreign code, such as a script, that may hang where the runtime cannot see it. The pool counts the thread
/// as waiting, and grows when there is work. On a simulated clock the thread keeps its turn. Scopes may lie within each
/// other.
class ForeignCode {
public:
    ForeignCode();
    ~ForeignCode();
    ForeignCode(const ForeignCode&) = delete;
    ForeignCode& operator=(const ForeignCode&) = delete;

private:
    const bool _isOutermost;
};

/// Two functions to call around every wait that may block the calling thread, in that thread, and one for AskInterrupt.
/// They must not wait in the runtime themselves. Null for none.
void SetWaitHooks(void (*before)(), void (*after)(), void (*interrupted)() = nullptr);

/// Called when a signal may have interrupted a wait on something outside. Throws when the wait is to end for it.
void AskInterrupt();

}  // namespace Welmo::System
