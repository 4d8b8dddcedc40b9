#pragma once

#include <algorithm>
#include <deque>
#include <functional>
#include <optional>

#include "platform/runtime/locks.h"
#include "platform/runtime/object.h"
#include "provider/util/deferred_work.h"

namespace Hostsvc {

/// What the queue has done with a request.
enum class ClaimStep { Scheduled, NotNeeded, Done, Postponed };

/// A queue of requests to mount disks. The field `doWait` of a request is the number of seconds to wait before the
/// request is served. Requests are served one at a time. A request that can't be served yet is kept, and waits longer
/// before each retry. If another request is already waiting, it replaces the one that can't be served.
///
/// The queue is a member of the component that serves the requests. While a request is waiting, it keeps this component
/// alive.
template <class Request>
class ClaimQueue {
public:
    struct Rules {
        /// Returns true if it is enough to serve one of the two requests. Ignores their waiting times.
        std::function<bool(const Request& one, const Request& other)> isSame;
        /// Returns true if the request must be served even if the queue already contains a different one. In that case,
        /// the new request replaces the last one, or waits behind it if the last one is already being served.
        /// Otherwise, the new request is dropped.
        std::function<bool(const Request& request)> mustBeServed;
        /// Serves the request. Returns false if the request must be served again later. Must not throw exceptions.
        std::function<bool(const Request& request)> serve;
        /// Logs what the queue has done. Called while the queue's lock is held. `NotNeeded` means that no request was
        /// scheduled, because one is already scheduled or because the queue is empty.
        std::function<void(ClaimStep step, const Request& request)> log = [](ClaimStep, const Request&) {};
    };

    explicit ClaimQueue(Rules rules) : _rules(std::move(rules)) {}

    /// Adds the request, unless a request in the queue makes it unnecessary. `owner` is the component that contains
    /// this queue.
    void Add(const Request& request, const Welmo::Ref<Welmo::ObjectImpl>& owner) {
        const Welmo::System::ScopedLock guard(_lock);
        if (_isStopped) return;
        if (_requests.empty()) {
            _requests.push_back(request);
        } else {
            const Request& last = _requests.back();
            const bool isSame = _rules.isSame(last, request);
            const bool isCovered = isSame ? request.doWait >= last.doWait : !_rules.mustBeServed(request);
            if (!isCovered && UnscheduleLast()) {
                _requests.back() = request;
            } else if (!isCovered && !isSame) {
                _requests.push_back(request);
            } else {
                _droppedWait = request.doWait;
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

    /// Cancels the timer of the last request, if it has one, so that the request can be replaced. Returns false if the
    /// request is already being served.
    bool UnscheduleLast() REQUIRES(_lock) {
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
            _droppedWait.reset();  // the request that is served now covers the dropped one, too
        }
        const bool isDone = _rules.serve(request);
        const Welmo::System::ScopedLock guard(_lock);
        _item = nullptr;
        if (isDone) {
            _rules.log(ClaimStep::Done, request);
            _requests.pop_front();
            if (_requests.empty() && _droppedWait) _requests.emplace_back().doWait = *_droppedWait;
        } else if (_requests.size() > 1) {
            // The next request also mounts the disks that are still unmounted. Serve it now, because this one may never
            // succeed.
            _requests.pop_front();
        } else {
            int32_t& wait = _requests.front().doWait;
            wait = wait <= 0 ? 2 : std::min(wait, kMaxWait / 2) * 2;
            _rules.log(ClaimStep::Postponed, _requests.front());
        }
        Schedule(owner);
    }

    const Rules _rules;
    Welmo::System::MutexValue _lock;
    std::deque<Request> _requests GUARDED_BY(_lock);  // the first one is being served or waits for its timer
    Welmo::Ref<Welmo::System::ScheduledItem> _item GUARDED_BY(_lock);
    /// The waiting time of a request that was dropped because another one in the queue covers it. If the other one was
    /// already being served at that time, it may have missed a disk that returned late. In that case, the queue adds a
    /// new request with this waiting time.
    std::optional<int32_t> _droppedWait GUARDED_BY(_lock);
    bool _isStopped GUARDED_BY(_lock) = false;
};

}  // namespace Hostsvc
