// Caches which storage policy profile each of this host's objects uses.
#pragma once

#include <map>
#include <set>
#include <string>
#include <unordered_map>

#include "provider/directory/entry_subscription.h"
#include "provider/util/component.h"
#include "provider/util/delayed_work.h"
#include "types/kor/pexa/host/objects.h"

namespace Hostsvc {

/// Objects with their storage policy profiles. Each object has a number, which it keeps for as long as it is known.
/// Query results are divided into pages by these numbers, so a change never moves an object to another page.
class ObjectProfiles {
public:
    struct Object {
        uint32_t number;
        std::string profileId;  // empty if the object has no profile
        int generation;
    };
    using Objects = std::unordered_map<std::string, Object>;  // by object uuid
    using Profile = std::map<uint32_t, const std::string*>;   // the objects' uuids, by object number

    ObjectProfiles() = default;
    ObjectProfiles(ObjectProfiles&&) = default;
    ObjectProfiles& operator=(ObjectProfiles&&) = default;

    const Object* Find(const std::string& uuid) const;
    const Objects& GetAll() const { return _objects; }
    /// Returns null if no object has this profile.
    const Profile* FindProfile(const std::string& profileId) const;

    void Set(const std::string& uuid, const Object& object);
    void Remove(const std::string& uuid);

private:
    void RemoveFromProfile(const Object& object);

    Objects _objects;
    std::map<std::string, Profile> _profiles;  // contains only profiles that have objects
};

/// Caches the storage policy profiles of the objects that this host owns. The first query reads them from the cluster's
/// directory and subscribes to changes. If the cache misses a change, the next query reads everything again. Queries
/// either return complete results or throw SystemError. A host outside any cluster has no objects.
class PexaObjProfCache : public Component {
public:
    using Names = Ardel::Array<std::string>;
    using Infos = Ardel::DataArray<Kor::Pexa::Host::PexaObjectProfileInfo>;
    static constexpr int kAnyGeneration = -1;

    explicit PexaObjProfCache(const Welmo::Ref<Welmo::Service::Logger>& logger) : _logger(logger) {}

    void Stop() override;

    /// Returns one page of the objects with this profile: at most `limit` objects, beginning with the object number
    /// `start`. Returns only objects with this `generation` of the profile, unless it is kAnyGeneration. The result's
    /// `offset` is the `start` of the next page, or -1 if the page contains fewer than `limit` objects, because there
    /// are no more. If the last page is full, an empty page follows it.
    Welmo::Ref<Kor::Pexa::Host::PexaAssociatedObjectsResult> GetAssociatedObjects(const std::string& profileId,
                                                                                  int generation, int start, int limit);
    /// Returns the profile of each object, in the order of `uuids`. For a uuid that isn't an object of this host, the
    /// profile id is empty and the generation is -1.
    Welmo::Ref<Infos> GetAssociatedGavroProfile(const Names& uuids);

    /// Clears the cache. Call this when the host leaves its cluster.
    void PexaObjProfCleanup();

private:
    /// Calls `callback` with the cached objects, after reading them from the directory if necessary. The cache is
    /// locked during the call.
    template <class Callback>
    auto QueryCache(const Callback& callback);

    /// Subscribes to changes and reads all policies. `status` and `cluster` are the results of FindFirstCluster(),
    /// which must be called without the lock.
    void PexaObjProfInitLocked(KELM_ReturnStatus status, const PEXAUUID& cluster) REQUIRES(_lock);
    KELM_ReturnStatus PexaObjProfBuildLocked(const PEXAUUID& cluster) REQUIRES(_lock);
    void PexaObjProfCallback(const EntryEvent& event);
    void PexaObjProfUpdateLocked(const QUILMEntryHeader& header, const PEXAUUID& cluster) REQUIRES(_lock);
    void PexaObjProfRemoveLocked(const PEXAUUID& uuid) REQUIRES(_lock);
    void RetryRemovals();
    void RetryRemovalLocked(const PEXAUUID& uuid) REQUIRES(_lock);

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    EntrySubscription _subscription;
    DelayedWork _retryRemovals{1s};
    Welmo::System::RWLockableObjectImpl _lock;
    bool _isInitialized GUARDED_BY(_lock) = false;  // true if _known is up to date
    ObjectProfiles _known GUARDED_BY(_lock);
    uint32_t _nextNumber GUARDED_BY(_lock) = 0;
    std::set<PEXAUUID> _moving GUARDED_BY(_lock);  // known objects that another node is taking over
};

}  // namespace Hostsvc
