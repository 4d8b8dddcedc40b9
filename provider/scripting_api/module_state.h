// What all functions of the module share.
#pragma once

#include <atomic>

#include "platform/runtime/log.h"
#include "platform/runtime/thread_pool.h"
#include "provider/host_system/provider.h"
#include "provider/managed_objects/system_ex.h"

namespace PyPexa {

/// How many calls and posted tasks are under way, and whether new calls are refused.
class WorkUnderWay {
public:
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

/// Filled by the import, under the interpreter lock, and only read afterwards. What it refers to stays until the
/// process ends.
struct Module {
    Welmo::Ref<Welmo::Service::Logger> logger;
    Welmo::Ref<Hostsvc::PexaSystemProvider> provider;
    /// The module was imported by the management daemon's service, and not by some other script.
    bool isInDaemon = false;
    /// What clients call as "pexaSystemEx". Null outside the daemon.
    Welmo::Ref<Hostsvc::PexaSystemExImpl> systemEx;
    /// Runs the tasks that add disks, one at a time. Null outside the daemon.
    Welmo::Ref<Welmo::System::WorkQueue> diskTasks;
    WorkUnderWay underWay;
};

Module& GetModule();

}  // namespace PyPexa
