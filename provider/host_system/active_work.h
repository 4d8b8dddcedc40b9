// Whether the daemon has anything to do, and takes more.
#pragma once

#include <atomic>

namespace Hostsvc {

/// How many calls and posted tasks are under way, and whether new calls are refused.
class ActiveWork {
public:
    static ActiveWork& OfProcess() {
        static ActiveWork work;
        return work;
    }

    /// False: calls are refused.
    bool EnterCall() {
        int state = _state;
        while ((state & kRefusing) == 0) {
            if (_state.compare_exchange_weak(state, state + kOne)) return true;
        }
        return false;
    }
    /// For work that a call leaves behind.
    void Add() { _state += kOne; }
    void Leave() { _state -= kOne; }
    int GetCount() const { return _state / kOne; }

    void Refuse() { _state |= kRefusing; }
    /// False: something is under way, and nothing has changed.
    bool RefuseIfNone() {
        int none = 0;
        return _state.compare_exchange_strong(none, kRefusing);
    }
    void Accept() { _state &= ~kRefusing; }

private:
    static constexpr int kRefusing = 1;
    static constexpr int kOne = 2;
    std::atomic<int> _state{0};
};

}  // namespace Hostsvc
