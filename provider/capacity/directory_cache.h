#pragma once

#include <functional>
#include <vector>

#include "platform/runtime/locks.h"

namespace PexaCapacity {

/// A cache of data from many directory entries. Events keep the cache up to date, even while it is being rebuilt from
/// all entries.
///
/// The lock isn't held while directory entries are read. If the cache is rebuilt or cleared during such a read, the
/// result may be outdated, so the entries are read again.
template <class Cache>
class DirectoryCache {
public:
    /// Handles an event. `read` reads directory entries, and returns a function that changes the cache accordingly.
    /// That function returns true if anything has changed, and Update() returns its result. If the cache is being
    /// rebuilt, the rebuild handles the event later, and Update() returns false.
    template <class Read>
    bool Update(const Read& read) {
        while (true) {
            uint64_t before = 0;
            if (!BeginUpdate(read, before)) return false;
            const auto change = read();
            const Welmo::System::ScopedLock guard(_lock);
            if (_isRebuilding) return DeferEvent(read);
            if (_rebuildCount == before) return change(_cache);
        }
    }

    /// Replaces the whole cache. `readAll` reads all directory entries into a new cache. If another thread is already
    /// rebuilding the cache, makes that thread start over, and returns false.
    ///
    /// Passes exceptions of `readAll` on to the caller, unless another thread has requested a restart in the meantime.
    /// After an exception, the old cache is kept, but the events that arrived during the rebuild are lost, so the
    /// caller must rebuild the cache later.
    template <class ReadAll>
    bool Rebuild(const ReadAll& readAll) {
        {
            const Welmo::System::ScopedLock guard(_lock);
            _mustRestart = true;
            if (_isRebuilding) return false;
            _isRebuilding = true;
        }
        Cache fresh;
        for (std::vector<DeferredEvent> events; GetNextStep(fresh, events);) {
            try {
                if (events.empty()) {
                    fresh = Cache();
                    readAll(fresh);
                }
                for (const DeferredEvent& event : events) event(fresh);
            } catch (...) {
                if (TryAbort()) throw;
            }
        }
        return true;
    }

    void Clear() {
        const Welmo::System::ScopedLock guard(_lock);
        _cache = Cache();
        ++_rebuildCount;
        _mustRestart = true;
    }

    template <class Look>
    auto Read(const Look& look) const {
        const Welmo::System::ScopedLock guard(_lock);
        return look(_cache);
    }

private:
    using DeferredEvent = std::function<void(Cache& cache)>;

    template <class Read>
    bool BeginUpdate(const Read& read, uint64_t& rebuilds) {
        const Welmo::System::ScopedLock guard(_lock);
        rebuilds = _rebuildCount;
        return !_isRebuilding || DeferEvent(read);
    }
    /// Stores the event, so that the current rebuild handles it later. Always returns false, because Update() returns
    /// this result.
    template <class Read>
    bool DeferEvent(const Read& read) REQUIRES(_lock) {
        _deferredEvents.push_back([read](Cache& cache) { read()(cache); });
        return false;
    }
    /// Determines the next step of a rebuild. Returns false if the rebuild is finished. In that case, `fresh` has
    /// replaced the cache. Otherwise, returns true and sets `events` to the events that must be handled next. If
    /// `events` is empty, all entries must be read.
    bool GetNextStep(Cache& fresh, std::vector<DeferredEvent>& events) {
        const Welmo::System::ScopedLock guard(_lock);
        events.clear();
        events.swap(_deferredEvents);
        if (std::exchange(_mustRestart, false)) {
            events.clear();  // reading all entries also covers these events
            return true;
        }
        if (!events.empty()) return true;
        _cache = std::move(fresh);
        ++_rebuildCount;
        _isRebuilding = false;
        return false;
    }
    /// Ends a rebuild that failed. Returns false if the rebuild must start over instead.
    bool TryAbort() {
        const Welmo::System::ScopedLock guard(_lock);
        if (_mustRestart) return false;
        _isRebuilding = false;
        _deferredEvents.clear();
        return true;
    }

    mutable Welmo::System::MutexValue _lock;
    Cache _cache GUARDED_BY(_lock){};
    uint64_t _rebuildCount GUARDED_BY(_lock) = 0;
    bool _isRebuilding GUARDED_BY(_lock) = false;
    bool _mustRestart GUARDED_BY(_lock) = false;
    std::vector<DeferredEvent> _deferredEvents GUARDED_BY(_lock);
};

}  // namespace PexaCapacity
