#pragma once

#include <atomic>

namespace Hostsvc {

/// Counts the calls and other work that are in progress in this process. While there are any, the daemon isn't idle,
/// and doesn't exit by itself. Before it exits, it refuses new calls. All functions can be called from any thread.
class ActiveWork {
public:
    static ActiveWork& OfProcess() {
        static ActiveWork work;
        return work;
    }

    /// Counts a new call. Returns false and doesn't count it if new calls are being refused. In that case, the caller
    /// must refuse the call.
    bool EnterCall() {
        int state = _state;
        while ((state & kRefusing) == 0) {
            if (_state.compare_exchange_weak(state, state + kOne)) return true;
        }
        return false;
    }
    /// Counts work that continues after its call has returned. This works even while new calls are being refused.
    void Add() { _state += kOne; }
    /// Removes a call or other work from the count. Call this when it has ended.
    void Leave() { _state -= kOne; }
    int GetCount() const { return _state / kOne; }

    void Refuse() { _state |= kRefusing; }
    /// If nothing is in progress, refuses new calls from now on and returns true. Otherwise, or if new calls are
    /// already being refused, returns false and changes nothing.
    bool RefuseIfIdle() {
        int none = 0;
        return _state.compare_exchange_strong(none, kRefusing);
    }
    void Accept() { _state &= ~kRefusing; }

private:
    /// The lowest bit of `_state` is set while new calls are being refused. The other bits are the count.
    static constexpr int kRefusing = 1;
    static constexpr int kOne = 2;
    std::atomic<int> _state{0};
};

}  // namespace Hostsvc
