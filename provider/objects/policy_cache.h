// Which storage policy profile each of this host's objects has.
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

/// Objects with their profiles. Each object has a number for as long as it is known, and pages go by these numbers: so
/// no change shifts an object from one page to another.
class ObjectProfiles {
public:
    struct Object {
        uint32_t number;
        std::string profileId;  // empty for none
        int generation;
    };
    using Objects = std::unordered_map<std::string, Object>;  // by uuid
    using Profile = std::map<uint32_t, const std::string*>;   // uuids by number

    ObjectProfiles() = default;
    ObjectProfiles(ObjectProfiles&&) = default;
    ObjectProfiles& operator=(ObjectProfiles&&) = default;

    const Object* Find(const std::string& uuid) const;
    const Objects& GetAll() const { return _objects; }
    /// Null for one that no object has.
    const Profile* FindProfile(const std::string& profileId) const;

    void Set(const std::string& uuid, const Object& object);
    void Remove(const std::string& uuid);

private:
    void RemoveFromProfile(const Object& object);

    Objects _objects;
    std::map<std::string, Profile> _profiles;  // no empty ones
};

/// Remembers the profiles of the objects that this host owns. From the first question on it follows the directory;
/// whatever it can't follow makes it read all of them anew for the next one. Questions are answered in full or throw
/// the system-error fault; a host in no cluster has no objects.
class PexaObjProfCache : public Component {
public:
    using Names = Ardel::Array<std::string>;
    using Infos = Ardel::DataArray<Kor::Pexa::Host::PexaObjectProfileInfo>;
    static constexpr int kAnyGeneration = -1;

    explicit PexaObjProfCache(const Welmo::Ref<Welmo::Service::Logger>& logger) : _logger(logger) {}

    void Stop() override;

    /// A page of the objects with this profile: at most `limit` of them, from the number `start` on. Its offset is the
    /// start of the next page, or -1 after the last one.
    Welmo::Ref<Kor::Pexa::Host::PexaAssociatedObjectsResult> GetAssociatedObjects(const std::string& profileId,
                                                                                  int generation, int start, int limit);
    /// In the order of the uuids. What isn't an object of this host has the empty profile, and -1 for its generation.
    Welmo::Ref<Infos> GetAssociatedGavroProfile(const Names& uuids);

    /// Forgets all: the host has left its cluster.
    void PexaObjProfCleanup();

private:
    /// Calls `answer` with what is known, which can't change meanwhile.
    template <class Answer>
    auto Ask(const Answer& answer);

    void PexaObjProfInitLocked() REQUIRES(_lock);
    KELM_ReturnStatus PexaObjProfBuildLocked() REQUIRES(_lock);
    void PexaObjProfCallback(const EntryEvent& event);
    void PexaObjProfUpdateLocked(const QUILMEntryHeader& header, const PEXAUUID& cluster) REQUIRES(_lock);
    void PexaObjProfRemoveLocked(const PEXAUUID& uuid) REQUIRES(_lock);
    void RetryRemovals();
    void AwaitMoveLocked(const PEXAUUID& uuid) REQUIRES(_lock);

    const Welmo::Ref<Welmo::Service::Logger> _logger;
    EntrySubscription _subscription;
    DelayedWork _retryRemovals{1s};
    Welmo::System::RWLockableObjectImpl _lock;
    bool _isInitialized GUARDED_BY(_lock) = false;  // _known is what the directory says
    ObjectProfiles _known GUARDED_BY(_lock);
    uint32_t _nextNumber GUARDED_BY(_lock) = 0;
    std::set<PEXAUUID> _moving GUARDED_BY(_lock);  // known, but about to get another owner
};

}  // namespace Hostsvc
