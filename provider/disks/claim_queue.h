#pragma once

#include <algorithm>
#include <deque>
#include <functional>
#include <optional>

#include "platform/runtime/locks.h"
#include "platform/runtime/object.h"
#include "provider/util/deferred_work.h"

namespace Hostsvc {

/// What has become of a request.
enum class ClaimStep { Scheduled, NotNeeded, Done, Postponed };

/// Requests to mount disks, each with the seconds to wait before. One is served at a time. A request that can't be
/// served yet stays, and waits longer each time. A member of whoever serves them, whom waiting requests keep alive.
template <class Request>
class ClaimQueue {
public:
    struct Rules {
        /// Whether one of them serves for both.
        std::function<bool(const Request& one, const Request& other)> isSame;
        /// Whether a request needs a turn of its own when another is in front.
        std::function<bool(const Request& request)> needsTurn;
        /// True: the request is served, or given up. Throws nothing.
        std::function<bool(const Request& request)> serve;
        /// Called under the queue's lock. NotNeeded: no request was scheduled, because one is already, or there is
        /// none.
        std::function<void(ClaimStep step, const Request& request)> log = [](ClaimStep, const Request&) {};
    };

    explicit ClaimQueue(Rules rules) : _rules(std::move(rules)) {}

    void Add(const Request& request, const Welmo::Ref<Welmo::ObjectImpl>& owner) {
        const Welmo::System::ScopedLock guard(_lock);
        if (_isStopped) return;
        if (_requests.empty()) {
            _requests.push_back(request);
        } else {
            const Request& last = _requests.back();
            const bool isSame = _rules.isSame(last, request);
            const bool isCovered = isSame ? request.doWait >= last.doWait : !_rules.needsTurn(request);
            if (!isCovered && Retract()) {
                _requests.back() = request;
            } else if (!isCovered && !isSame) {
                _requests.push_back(request);
            } else {
                _dropped = request.doWait;
            }
        }
        Schedule(owner);
    }
    void Stop() {
        Welmo::Ref<Welmo::System::ScheduledItem> item;
        {
            const Welmo::System::ScopedLock guard(_lock);
            _isStopped = true;
            item = _item;
        }
        if (item) item->Cancel();
    }

private:
    static constexpr int32_t kMaxWait = 128;

    /// False: the last request is being served.
    bool Retract() REQUIRES(_lock) {
        if (_requests.size() > 1 || !_item) return true;
        if (!_item->Cancel()) return false;
        _item = nullptr;
        return true;
    }
    void Schedule(const Welmo::Ref<Welmo::ObjectImpl>& owner) REQUIRES(_lock) {
        if (_isStopped) return;
        if (_requests.empty() || _item) return _rules.log(ClaimStep::NotNeeded, {});
        _rules.log(ClaimStep::Scheduled, _requests.front());
        const std::chrono::seconds wait(std::min(_requests.front().doWait, kMaxWait));
        Pexa::PyPexaCommonUtil::ScheduleTimerWrapper([this, owner] { Serve(owner); }, wait, _item);
    }
    void Serve(const Welmo::Ref<Welmo::ObjectImpl>& owner) {
        Request request;
        {
            const Welmo::System::ScopedLock guard(_lock);
            request = _requests.front();
            _dropped.reset();  // this one serves for it
        }
        const bool isDone = _rules.serve(request);
        const Welmo::System::ScopedLock guard(_lock);
        _item = nullptr;
        if (isDone) {
            _rules.log(ClaimStep::Done, request);
            _requests.pop_front();
            if (_requests.empty() && _dropped) _requests.emplace_back().doWait = *_dropped;
        } else {
            int32_t& wait = _requests.front().doWait;
            wait = wait <= 0 ? 2 : std::min(wait, kMaxWait / 2) * 2;
            _rules.log(ClaimStep::Postponed, _requests.front());
        }
        Schedule(owner);
    }

    const Rules _rules;
    Welmo::System::MutexValue _lock;
    std::deque<Request> _requests GUARDED_BY(_lock);  // the first is being served, or will be when its time has come
    Welmo::Ref<Welmo::System::ScheduledItem> _item GUARDED_BY(_lock);
    /// The wait of a request for which another serves. A disk that returned while that was being served may have
    /// come too late for it.
    std::optional<int32_t> _dropped GUARDED_BY(_lock);
    bool _isStopped GUARDED_BY(_lock) = false;
};

}  // namespace Hostsvc
