#pragma once

#include <functional>
#include <vector>

#include "platform/runtime/locks.h"

namespace PexaCapacity {

/// What was read from many entries of the directory, kept up to date by their events while it may be read anew at the
/// same time. The lock is free while somebody reads; so what was read may be older than an event that was handled
/// meanwhile, and is then read again.
template <class Cache>
class FollowedCache {
public:
    /// `read` asks the directory, and returns the change that follows: a function of the cache, which answers whether
    /// anything has changed. False also when the event is left to a rebuild under way.
    template <class Read>
    bool Update(const Read& read) {
        while (true) {
            uint64_t before = 0;
            if (!Begin(read, before)) return false;
            const auto change = read();
            const Welmo::System::ScopedLock guard(_lock);
            if (_isRebuilding) return Leave(read);
            if (_rebuilds == before) return change(_cache);
        }
    }

    /// Replaces everything by what `readAll` reads. False: another rebuild is under way, which begins anew. What
    /// `readAll` throws goes to the caller, unless a new beginning was asked for meanwhile.
    template <class ReadAll>
    bool Rebuild(const ReadAll& readAll) {
        {
            const Welmo::System::ScopedLock guard(_lock);
            _mustRestart = true;
            if (_isRebuilding) return false;
            _isRebuilding = true;
        }
        Cache fresh;
        for (std::vector<Missed> missed; TakeMissed(fresh, missed);) {
            try {
                if (missed.empty()) {
                    fresh = Cache();
                    readAll(fresh);
                }
                for (const Missed& event : missed) event(fresh);
            } catch (...) {
                if (GiveUp()) throw;
            }
        }
        return true;
    }

    void Clear() {
        const Welmo::System::ScopedLock guard(_lock);
        _cache = Cache();
        ++_rebuilds;
        _mustRestart = true;
    }

    template <class Look>
    auto Read(const Look& look) const {
        const Welmo::System::ScopedLock guard(_lock);
        return look(_cache);
    }

private:
    using Missed = std::function<void(Cache& cache)>;

    template <class Read>
    bool Begin(const Read& read, uint64_t& rebuilds) {
        const Welmo::System::ScopedLock guard(_lock);
        rebuilds = _rebuilds;
        return !_isRebuilding || Leave(read);
    }
    /// Leaves the event to the rebuild under way.
    template <class Read>
    bool Leave(const Read& read) REQUIRES(_lock) {
        _missed.push_back([read](Cache& cache) { read()(cache); });
        return false;
    }
    /// The next thing for a rebuild to do: everything (no events), or these events. False: it was done, and counts.
    bool TakeMissed(Cache& fresh, std::vector<Missed>& missed) {
        const Welmo::System::ScopedLock guard(_lock);
        missed.clear();
        missed.swap(_missed);
        if (std::exchange(_mustRestart, false)) {
            missed.clear();  // they are read with everything else
            return true;
        }
        if (!missed.empty()) return true;
        _cache = std::move(fresh);
        ++_rebuilds;
        _isRebuilding = false;
        return false;
    }
    bool GiveUp() {
        const Welmo::System::ScopedLock guard(_lock);
        if (_mustRestart) return false;
        _isRebuilding = false;
        _missed.clear();
        return true;
    }

    mutable Welmo::System::MutexValue _lock;
    Cache _cache GUARDED_BY(_lock){};
    uint64_t _rebuilds GUARDED_BY(_lock) = 0;
    bool _isRebuilding GUARDED_BY(_lock) = false;
    bool _mustRestart GUARDED_BY(_lock) = false;
    std::vector<Missed> _missed GUARDED_BY(_lock);
};

}  // namespace PexaCapacity
