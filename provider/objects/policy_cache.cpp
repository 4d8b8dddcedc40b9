#include "provider/objects/policy_cache.h"

#include <algorithm>

#include "platform/directory/quilm.h"
#include "platform/object_framework/base_faults.h"
#include "provider/directory/entries.h"
#include "provider/directory/first_cluster.h"
#include "provider/directory/object_state.h"
#include "provider/directory/quilm_util.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using Kor::Pexa::Host::PexaAssociatedObjects;
using Kor::Pexa::Host::PexaAssociatedObjectsResult;
using Kor::Pexa::Host::PexaObjectProfileInfo;
using Welmo::LEVEL_TRIVIA;
using Welmo::Ref;
using Welmo::System::ScopedReadLock;
using Welmo::System::ScopedWriteLock;

namespace {

ObjectProfiles::Object Describe(uint32_t number, const PexaConfigurationPolicy& policy) {
    return {.number = number,
            .profileId = policy.gavroProfileId != nullptr ? policy.gavroProfileId : "",
            .generation = static_cast<int>(policy.gavroProfileGenerationNumber)};
}

/// Returns KELM_OK if this host owns the object, KELM_ALREADY_IN_PROGRESS if another node is taking it over, and
/// KELM_NOT_FOUND if neither is true.
KELM_ReturnStatus FindOwnPolicy(const PEXAUUID& object) {
    QuilmQuery query = OwnEntry(QUILM_TYPE_POLICY, object);
    QUILMEntryHeader header;
    const KELM_ReturnStatus status = QUILM_FindEntry(&query, 0, &header, sizeof header);
    if (status != KELM_NOT_FOUND) return status;
    bool isTransferring = false;
    if (const KELM_ReturnStatus failure = IsObjectOwnerTransferring(object, isTransferring)) return failure;
    return isTransferring ? KELM_ALREADY_IN_PROGRESS : KELM_NOT_FOUND;
}

void AddToPage(PexaAssociatedObjectsResult& page, const std::string& profileId, int generation,
               const std::string* uuid) {
    auto& parts = *page.GetData();
    auto part = std::ranges::find_if(
        parts, [&](const PexaAssociatedObjects* known) { return known->gavroProfileGenerationNum == generation; });
    if (part == parts.end()) {
        const Ref<PexaAssociatedObjects> added(new PexaAssociatedObjects);
        added->gavroProfileId = profileId;
        added->gavroProfileGenerationNum = generation;
        parts.push_back(added);
        part = std::prev(parts.end());
    }
    if (uuid != nullptr) (*part)->GetPexaObjects()->push_back(*uuid);
}

}  // namespace

const ObjectProfiles::Object* ObjectProfiles::Find(const std::string& uuid) const {
    const auto known = _objects.find(uuid);
    return known != _objects.end() ? &known->second : nullptr;
}

const ObjectProfiles::Profile* ObjectProfiles::FindProfile(const std::string& profileId) const {
    const auto known = _profiles.find(profileId);
    return known != _profiles.end() ? &known->second : nullptr;
}

void ObjectProfiles::Set(const std::string& uuid, const Object& object) {
    const auto [item, isNew] = _objects.try_emplace(uuid, object);
    if (!isNew) {
        RemoveFromProfile(item->second);
        item->second = object;
    }
    _profiles[object.profileId].emplace(object.number, &item->first);
}

void ObjectProfiles::Remove(const std::string& uuid) {
    const auto known = _objects.find(uuid);
    if (known == _objects.end()) return;
    RemoveFromProfile(known->second);
    _objects.erase(known);
}

void ObjectProfiles::RemoveFromProfile(const Object& object) {
    const auto profile = _profiles.find(object.profileId);
    profile->second.erase(object.number);
    if (profile->second.empty()) _profiles.erase(profile);
}

void PexaObjProfCache::Stop() {
    _retryRemovals.Stop();
    PexaObjProfCleanup();
}

template <class Callback>
auto PexaObjProfCache::QueryCache(const Callback& callback) {
    {
        const ScopedReadLock guard(_lock);
        if (_isInitialized) return callback(_known);
    }
    // Ask the kernel before locking: it may take long to respond, and PexaObjProfCallback() needs the lock.
    PEXAUUID cluster{};
    const KELM_ReturnStatus found = FindFirstCluster(cluster);
    const ScopedWriteLock guard(_lock);
    if (!_isInitialized) PexaObjProfInitLocked(found, cluster);
    return callback(_known);
}

Ref<PexaAssociatedObjectsResult> PexaObjProfCache::GetAssociatedObjects(const std::string& profileId, int generation,
                                                                        int start, int limit) {
    _logger->Log(LEVEL_TRIVIA, "Starting GetAssociatedObjects: gavroProfileId %1,startIdx %2, limitSize %3", profileId,
                 start, limit);
    const Ref<PexaAssociatedObjectsResult> page(new PexaAssociatedObjectsResult);
    auto next = static_cast<uint32_t>(start);
    int count = 0;
    QueryCache([&](const ObjectProfiles& known) {
        const ObjectProfiles::Profile* profile = known.FindProfile(profileId);
        if (profile == nullptr) return;
        for (auto item = profile->lower_bound(next); item != profile->end() && count < limit; ++item) {
            const int found = known.Find(*item->second)->generation;
            if (generation != kAnyGeneration && generation != found) continue;
            AddToPage(*page, profileId, found, item->second);
            next = item->first;
            ++count;
        }
    });
    if (count == 0) AddToPage(*page, profileId, generation, nullptr);
    page->offset = count >= limit ? static_cast<int>(next + 1) : -1;
    page->limit = limit;
    return page;
}

Ref<PexaObjProfCache::Infos> PexaObjProfCache::GetAssociatedGavroProfile(const Names& uuids) {
    const Ref<Infos> infos(new Infos);
    QueryCache([&](const ObjectProfiles& known) {
        for (const std::string& uuid : uuids) {
            _logger->Log(LEVEL_TRIVIA, "Get object %1 associated profile", uuid);
            const ObjectProfiles::Object* object = known.Find(uuid);
            const Ref<PexaObjectProfileInfo> info(new PexaObjectProfileInfo);
            info->pexaObjectUuid = uuid;
            info->gavroProfileId = object != nullptr ? object->profileId : "";
            info->gavroProfileGenerationNum = object != nullptr ? object->generation : -1;
            infos->push_back(info);
        }
    });
    return infos;
}

void PexaObjProfCache::PexaObjProfCleanup() {
    _logger->Log(Welmo::LEVEL_INFO, "Cleanup Pexa object policy cache");
    const ScopedWriteLock guard(_lock);
    _isInitialized = false;
    _known = {};
    _subscription.Unsubscribe();
}

void PexaObjProfCache::PexaObjProfInitLocked(KELM_ReturnStatus status, const PEXAUUID& cluster) {
    if (_known.GetAll().empty()) _logger->Log(Welmo::LEVEL_WARNING, "_cache is empty");
    _logger->Log(Welmo::LEVEL_INFO, "Init Pexa object policy cache");
    const PexaQuilmUtil::QuilmUtil directory;
    // Don't subscribe on a client of the cluster: it owns no objects, and the subscription would continue after the
    // host has become a node of a cluster.
    bool isClient = false;
    const char* failure = "Failed to subscribe to QUILM for cache update, status: %1";
    if (status == KELM_OK) status = QUILM_IsClientNode(&cluster, &isClient);
    if (status == KELM_NOT_FOUND) status = KELM_NOT_READY;  // the directory doesn't know the cluster yet
    if (status == KELM_OK && !isClient) {
        status = _subscription.Subscribe(
            OwnEntries(QUILM_TYPE_POLICY),
            [self = Ref<PexaObjProfCache>(this)](const EntryEvent& event) { self->PexaObjProfCallback(event); });
        if (status == KELM_OK || status == KELM_EXISTS) {
            failure = "Failed to read the objects' policies: %1";
            status = PexaObjProfBuildLocked(cluster);
        }
        // If the host has left this cluster in the meantime, some of the policies may be missing.
        if (status == KELM_OK) status = QUILM_IsClientNode(&cluster, &isClient);
    }
    if (isClient || status == KELM_SHUTTING_DOWN) {  // the host isn't a node of a cluster
        _known = {};
        return;
    }
    if (status != KELM_OK) {
        const std::string reason = KelmStatusToString(status);
        _logger->Log(Welmo::LEVEL_ERROR, failure, reason);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(reason);
    }
    _isInitialized = true;
}

KELM_ReturnStatus PexaObjProfCache::PexaObjProfBuildLocked(const PEXAUUID& cluster) {
    // The directory may accept a subscription while it is still loading. Check this both before and after reading the
    // entries, because it may finish loading or restart at any time.
    if (const KELM_ReturnStatus status = CheckClusterReady(cluster)) return status;
    ObjectProfiles found;
    EntryWalk policies(OwnEntries(QUILM_TYPE_POLICY));
    while (policies.Next()) {
        QuilmPayload<PexaConfigurationPolicy> policy;
        if (const KELM_ReturnStatus failure = policy.Read(*policies)) {
            _logger->Log(Welmo::LEVEL_ERROR, "Unmarshal policy failed, status: %1", KelmStatusToString(failure));
            continue;
        }
        const std::string uuid = PexaUuidToText(policies->uuid);
        const ObjectProfiles::Object* known = _known.Find(uuid);
        const ObjectProfiles::Object object = Describe(known != nullptr ? known->number : _nextNumber++, *policy);
        _logger->Log(LEVEL_TRIVIA, "Add object %1 with profile Id %2", uuid, object.profileId);
        found.Set(uuid, object);
    }
    if (const KELM_ReturnStatus status = policies.GetStatus()) return status;
    if (const KELM_ReturnStatus status = CheckClusterReady(cluster)) return status;
    for (const auto& [uuid, object] : _known.GetAll()) {
        if (found.Find(uuid) != nullptr) continue;
        PEXAUUID missing{};
        PexaUuidFromText(uuid, missing);
        const KELM_ReturnStatus status = FindOwnPolicy(missing);
        if (status == KELM_NOT_FOUND) continue;
        if (status == KELM_ALREADY_IN_PROGRESS) {
            RetryRemovalLocked(missing);
        } else if (status != KELM_OK) {
            return status;
        }
        found.Set(uuid, object);
    }
    _known = std::move(found);
    return KELM_OK;
}

void PexaObjProfCache::PexaObjProfCallback(const EntryEvent& event) {
    _logger->Log(LEVEL_TRIVIA, "errorCode %1", event.status);
    const ScopedWriteLock guard(_lock);
    if (!_isInitialized) return;
    if (event.status == KELM_OK) {
        _logger->Log(LEVEL_TRIVIA, "%1 found", FormatUuidLogArg(&event.entry->uuid));
        PexaObjProfUpdateLocked(*event.entry, event.cluster);
    } else if (event.status == KELM_NOT_FOUND) {
        PexaObjProfRemoveLocked(event.entry->uuid);
    } else {  // the subscription has started or ended, or events were lost
        _isInitialized = false;
    }
}

void PexaObjProfCache::PexaObjProfUpdateLocked(const QUILMEntryHeader& header, const PEXAUUID& cluster) {
    QuilmFullEntry entry;
    const KELM_ReturnStatus status =
        QUILM_FindFullEntryByHeaderForCluster(&header, 0, &exprDefaultAlloc, 1, entry.Out(), &cluster);
    if (status == KELM_NOT_FOUND) return;  // the entry was deleted after this event, so another event will follow
    if (status != KELM_OK) {
        _isInitialized = false;
        return;
    }
    QuilmPayload<PexaConfigurationPolicy> policy;
    if (policy.Read(*entry) != KELM_OK) return;
    const std::string uuid = PexaUuidToText(header.uuid);
    const ObjectProfiles::Object* known = _known.Find(uuid);
    const ObjectProfiles::Object object = Describe(known != nullptr ? known->number : _nextNumber++, *policy);
    if (known == nullptr) {
        _logger->Log(LEVEL_TRIVIA, "Add object %1 with profile %2", uuid, object.profileId);
    } else if (known->profileId != object.profileId) {
        _logger->Log(LEVEL_TRIVIA, "Update object %1 profile to %2", uuid, object.profileId);
    }
    _known.Set(uuid, object);
}

void PexaObjProfCache::PexaObjProfRemoveLocked(const PEXAUUID& uuid) {
    const std::string text = PexaUuidToText(uuid);
    if (_known.Find(text) == nullptr) return;
    switch (FindOwnPolicy(uuid)) {
        case KELM_OK:
            _logger->Log(LEVEL_TRIVIA, "%1 is owned by local node", text);
            break;
        case KELM_ALREADY_IN_PROGRESS:
            RetryRemovalLocked(uuid);
            break;
        case KELM_NOT_FOUND:
            _logger->Log(LEVEL_TRIVIA, "%1 is removed from cache", text);
            _known.Remove(text);
            break;
        default:
            _logger->Log(LEVEL_TRIVIA, "Query %1 failed", text);
            _isInitialized = false;
    }
}

void PexaObjProfCache::RetryRemovalLocked(const PEXAUUID& uuid) {
    _moving.insert(uuid);
    if (!_retryRemovals.Request([self = Ref<PexaObjProfCache>(this)] { self->RetryRemovals(); })) return;
    _logger->Log(Welmo::LEVEL_VERBOSE, "Still objects in owner transferring, will retry remove them %1 seconds later",
                 1);
}

void PexaObjProfCache::RetryRemovals() {
    std::set<PEXAUUID> moving;
    {
        const ScopedWriteLock guard(_lock);
        moving.swap(_moving);
    }
    for (const PEXAUUID& uuid : moving) {
        const ScopedWriteLock guard(_lock);
        if (_isInitialized) PexaObjProfRemoveLocked(uuid);
    }
}

}  // namespace Hostsvc
