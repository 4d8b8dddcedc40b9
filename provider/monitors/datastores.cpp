#include "provider/monitors/datastores.h"

#include <atomic>
#include <map>
#include <mutex>
#include <set>

#include "platform/base_types/hosts.h"
#include "platform/directory/container_id.h"
#include "platform/directory/expression.h"
#include "platform/directory/quilm.h"
#include "platform/interpreter_bridge/property_collector_service.h"
#include "platform/interpreter_bridge/soap_connection.h"
#include "platform/kernel_control/cluster_entries.h"
#include "platform/object_framework/values.h"
#include "platform/runtime/application.h"
#include "platform/runtime/log.h"
#include "provider/agent_connection/quayd_connection.h"
#include "provider/directory/entries.h"
#include "provider/directory/entry_subscription.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/kernel_status.h"

using Ardel::Core::PropertyCollector;
using PyCppArdel::PropertyCollectorService;
using Welmo::Ref;
using Welmo::Service::Logger;
using Welmo::System::ScopedLock;

namespace {

constexpr std::int64_t kRetryMicros = 5'000'000;
constexpr std::int64_t kDelayMicros = 30'000'000;

const Logger& Log() {
    static const auto& logger = *new Ref<Logger>(Welmo::Service::CreateLogger("DatastoreUpdater"));
    return *logger;
}

/// Reads the uuid of the cluster's current membership. Sets `uuid` to zero if there is none or it can't be read.
/// Returns false if reading failed, but may succeed later.
bool ReadMembershipUuid(const PEXAUUID& cluster, PEXAUUID& uuid) {
    uuid = {};
    EntryWalk entry(AllEntries(QUILM_TYPE_SUB_CLUSTER_MEMBERSHIP, cluster));
    KELM_ReturnStatus status = entry.Find();
    if (status != KELM_OK) {
        Log().Log(Welmo::LEVEL_ERROR, "Failed to find SUB_CLUSTER_MEMBERSHIP for cluster '%1': %2",
                  FormatUuidLogArg(&cluster), KelmStatusToString(status));
        return status == KELM_NOT_FOUND;
    }
    if (!PexaExprScanner_IsValidExpr(entry->Payload(), entry->payloadLength)) {
        Log().Log(Welmo::LEVEL_ERROR, "Invalid membership entry for cluster '%1'", FormatUuidLogArg(&cluster));
        return true;
    }
    PexaExprArg elements[3];
    uint32_t count = 3;
    status = PexaExprScanner_GetArgs(entry->Payload(), entry->payloadLength, "%E", elements, &count);
    if (status != KELM_OK || count != 3) {
        Log().Log(Welmo::LEVEL_ERROR, "Failed to scan expression (%1) for cluster '%2': %3", count,
                  FormatUuidLogArg(&cluster), KelmStatusToString(status));
        return true;
    }
    PEXAUUID found{};
    status = PexaExprScanner_GetArgs(elements[0].data, elements[0].length, "%u", &found);
    if (status == KELM_OK) {
        uuid = found;
    } else {
        Log().Log(Welmo::LEVEL_ERROR, "Failed to scan membershipUuid for cluster '%1': %2", FormatUuidLogArg(&cluster),
                  KelmStatusToString(status));
    }
    return true;
}

/// Sends information about datastores to the host agent (see InitDatastoreUpdater()). There is only one instance in the
/// process.
class DatastoreUpdater : public PropertyCollectorService::ObjectUpdateListener {
public:
    void Start();

    void GetFilterSpec(Ref<PropertyCollector::FilterSpec>& filter, bool& flag) override;
    void OnObjectUpdates(PropertyCollector::ObjectUpdate* update) override;

private:
    struct Subscription {
        EntrySubscription entries;
        std::atomic<KELM_ReturnStatus> status{KELM_OK};  // the result of the last attempt to subscribe
    };
    struct ClusterState {
        std::set<std::string> datastores;
        PEXAUUID membershipUuid{};
        uint32_t accessGeneration = 0;
        int activeSubscriptions = 0;    // 2 if both subscriptions are active
        bool isToBeSubscribed = false;  // SubscribeTo() will be called soon
        Subscription generationSubscription;
        Subscription membershipSubscription;
    };
    struct ClusterStateChange {
        std::set<std::string> datastores;
        PEXAUUID membershipUuid;
        uint32_t accessGeneration;
    };
    using Event = void (DatastoreUpdater::*)(const PEXAUUID& cluster, KELM_ReturnStatus status);

    /// Handles a new datastore. If its cluster can't be read, tries again every 5 s, unless the container doesn't exist
    /// or its id is invalid. `lastStatus` is the result of the previous attempt. The same failure isn't logged again.
    void UponMount(const std::string& datastore, const std::string& container, KELM_ReturnStatus lastStatus = KELM_OK);
    void UponUnmount(const std::string& datastore);
    /// Subscribes to the cluster's access generation and membership. Tries again every 5 s until both subscriptions
    /// exist, or until the host no longer has a datastore of this cluster.
    void SubscribeTo(const PEXAUUID& cluster);
    void SubscribeLater(const PEXAUUID& cluster) REQUIRES(_lock);
    bool Subscribe(Subscription& subscription, uint8_t type, const PEXAUUID& cluster, Event uponEvent);
    void UponAccessGeneration(const PEXAUUID& cluster, KELM_ReturnStatus status);
    void UponMembership(const PEXAUUID& cluster, KELM_ReturnStatus status);
    /// Reads the cluster's membership again after a failure. Repeats this every 5 s until it succeeds, or until an
    /// event has provided the membership.
    void RetryReadMembership(const PEXAUUID& cluster);
    void SetMembership(const PEXAUUID& cluster, ClusterState& state, const PEXAUUID& uuid) REQUIRES(_lock);
    /// Updates the number of active subscriptions if the event starts or ends one. Returns the cluster's state, or null
    /// if the event has ended a subscription.
    ClusterState* CountSubscriptions(const PEXAUUID& cluster, KELM_ReturnStatus status, const char* name)
        REQUIRES(_lock);

    void NotifyAll(const PEXAUUID& cluster, const ClusterState& state, bool isUrgent) REQUIRES(_lock);
    void Notify(bool isUrgent) REQUIRES(_lock);
    void Publish();
    void RunAfter(std::int64_t micros, const std::function<void()>& work);

    Ref<DatastoreUpdater> Self() { return this; }

    Welmo::System::MutexValue _lock;
    std::map<std::string, PEXAUUID> _clusterOfDatastore GUARDED_BY(_lock);
    // Elements are never deleted, because other threads may be using their subscriptions without the lock.
    std::map<PEXAUUID, ClusterState> _clusters GUARDED_BY(_lock);
    std::map<PEXAUUID, ClusterStateChange> _changes GUARDED_BY(_lock);
    // The number of scheduled calls to Publish(). There can be 2, so that an urgent one needn't wait for a delayed one.
    int _scheduledRuns GUARDED_BY(_lock) = 0;
};

Ref<Welmo::System::WorkQueue> GetQueue() {
    return Welmo::Service::GetApp()->GetThreadPool()->GetWorkQueue({"pexamgmtd.DatastoreUpdater", 16, 1});
}

void DatastoreUpdater::RunAfter(std::int64_t micros, const std::function<void()>& work) {
    Ref<Welmo::System::ScheduledItem> item;
    Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
        [work](Welmo::System::ScheduledItem*) { GetQueue()->Post(work); }, micros, item);
}

void DatastoreUpdater::Start() {
    try {
        PyCppArdel::SoapConnection::GetLocalKorServiceConnection()->GetPropertyCollectorService()->Register(this);
    } catch (const Welmo::InvalidStateException&) {
        Log().Log(Welmo::LEVEL_WARNING, "Stopped datastore updater initialization.");
    } catch (const std::exception& e) {
        Log().Log(Welmo::LEVEL_WARNING, "Failed to register datastore listener, retrying ...\n%1", e);
        RunAfter(kRetryMicros, [self = Self()] { self->Start(); });
    }
}

void DatastoreUpdater::GetFilterSpec(Ref<PropertyCollector::FilterSpec>& filter, bool& flag) {
    const Ref<PropertyCollector::TraversalSpec> traversal(new PropertyCollector::TraversalSpec);
    traversal->name = std::string("pexa.datastores");
    traversal->type = Ardel::GetMoType<Kor::HostSystem>()->GetName();
    traversal->path = "datastore";
    traversal->skip = false;
    const Ref<PropertyCollector::ObjectSpec> host(new PropertyCollector::ObjectSpec);
    host->object = Ardel::MakeMoRef(Ardel::GetMoType<Kor::HostSystem>(), "ha-host");
    host->skip = true;
    host->GetSelection()->push_back(traversal);
    const Ref<PropertyCollector::PropertySpec> container(new PropertyCollector::PropertySpec);
    container->type = Ardel::GetMoType<Kor::Datastore>()->GetName();
    container->GetPath()->push_back("info.containerId");
    filter = new PropertyCollector::FilterSpec;
    filter->GetPropertySet()->push_back(container);
    filter->GetObjectSet()->push_back(host);
    flag = true;
}

void DatastoreUpdater::OnObjectUpdates(PropertyCollector::ObjectUpdate* update) {
    const std::string datastore = update->object->GetId();
    if (!datastore.starts_with(kContainerPrefix)) return;
    if (update->kind == PropertyCollectorService::LEAVE) return UponUnmount(datastore);
    if (update->kind != PropertyCollectorService::ENTER || !update->changeSet || update->changeSet->empty()) return;
    const auto* container = dynamic_cast<const Ardel::Primitive<std::string>*>(update->changeSet->front()->value.Get());
    if (container != nullptr) UponMount(datastore, container->GetValue());
}

void DatastoreUpdater::UponUnmount(const std::string& datastore) {
    const ScopedLock guard(_lock);
    const auto known = _clusterOfDatastore.find(datastore);
    if (known == _clusterOfDatastore.end()) return;
    ClusterState& state = _clusters[known->second];
    state.datastores.erase(datastore);
    if (state.datastores.empty()) {  // log the next failure even if it is the same
        state.generationSubscription.status = state.membershipSubscription.status = KELM_OK;
    }
    _clusterOfDatastore.erase(known);
    Log().Log(Welmo::LEVEL_INFO, "Unmounted datastore '%1'", datastore);
}

void DatastoreUpdater::UponMount(const std::string& datastore, const std::string& container,
                                 KELM_ReturnStatus lastStatus) {
    PEXAUUID containerUuid{};
    PEXAUUID cluster{};
    const KELM_ReturnStatus status = ScanContainerId(kContainerPrefix + container, containerUuid)
                                         ? PEXA_GetClusterIdForContainerId(&containerUuid, &cluster)
                                         : KELM_BAD_PARAM;
    if (status != KELM_OK) {
        if (status != lastStatus) {
            Log().Log(Welmo::LEVEL_WARNING, "Failed to get cluster id for container '%1': %2", container,
                      KelmStatusToString(status));
        }
        if (status != KELM_NOT_FOUND && status != KELM_BAD_PARAM) {
            RunAfter(kRetryMicros, [=, self = Self()] { self->UponMount(datastore, container, status); });
        }
        return;
    }
    Log().Log(Welmo::LEVEL_INFO, "Mounted datastore '%1' from cluster '%2'", datastore, FormatUuidLogArg(&cluster));
    {
        const ScopedLock guard(_lock);
        _clusterOfDatastore[datastore] = cluster;
        ClusterState& state = _clusters[cluster];
        state.datastores.insert(datastore);
        if (state.activeSubscriptions == 2) {
            ClusterStateChange& change = _changes[cluster];
            if (change.datastores.empty()) change = {{}, state.membershipUuid, state.accessGeneration};
            change.datastores.insert(datastore);
            return Notify(true);
        }
    }
    SubscribeTo(cluster);  // when the subscriptions start, their first events publish the datastore
}

void DatastoreUpdater::SubscribeTo(const PEXAUUID& cluster) {
    ClusterState* state = nullptr;
    {
        const ScopedLock guard(_lock);
        state = &_clusters[cluster];
        if (state->datastores.empty()) return;
    }
    const bool isSubscribed = Subscribe(state->generationSubscription, QUILM_TYPE_ACCESS_GENERATION, cluster,
                                        &DatastoreUpdater::UponAccessGeneration) &&
                              Subscribe(state->membershipSubscription, QUILM_TYPE_SUB_CLUSTER_MEMBERSHIP, cluster,
                                        &DatastoreUpdater::UponMembership);
    if (isSubscribed) return;
    const ScopedLock guard(_lock);
    SubscribeLater(cluster);
}

void DatastoreUpdater::SubscribeLater(const PEXAUUID& cluster) {
    if (std::exchange(_clusters[cluster].isToBeSubscribed, true)) return;
    RunAfter(kRetryMicros, [self = Self(), cluster] {
        {
            const ScopedLock guard(self->_lock);
            self->_clusters[cluster].isToBeSubscribed = false;
        }
        self->SubscribeTo(cluster);
    });
}

bool DatastoreUpdater::Subscribe(Subscription& subscription, uint8_t type, const PEXAUUID& cluster, Event uponEvent) {
    const QuilmQuery query = WithFlags(AllEntries(type, cluster), 0x28);
    const auto handle = [self = Self(), uponEvent, isFirstEvent = true](const EntryEvent& event) mutable {
        // If the first event already ends the subscription, the directory is still unavailable. CountSubscriptions()
        // must not see this event, because it hasn't counted the subscription.
        if (std::exchange(isFirstEvent, false) && event.status == KELM_IS_DISABLED) {
            const ScopedLock guard(self->_lock);
            return self->SubscribeLater(event.cluster);
        }
        const bool isIrrelevant =
            event.status == KELM_NOT_FOUND || (event.status == KELM_OK && !event.entry->IsHealthy());
        if (isIrrelevant && uponEvent == &DatastoreUpdater::UponAccessGeneration) return;
        (self.Get()->*uponEvent)(event.cluster, event.status);
    };
    KELM_ReturnStatus status = subscription.entries.Subscribe(query, handle);
    if (status == KELM_EXISTS) status = KELM_OK;
    // The caller tries again every 5 s, so log the same failure only once.
    const bool isNew = subscription.status.exchange(status) != status;
    if (status != KELM_OK && isNew) {
        Log().Log(Welmo::LEVEL_ERROR, "Failed to subscribe to %1 entries of cluster '%2': %3",
                  QuilmEntryTypeToString(type), FormatUuidLogArg(&cluster), KelmStatusToString(status));
    }
    return status == KELM_OK;
}

DatastoreUpdater::ClusterState* DatastoreUpdater::CountSubscriptions(const PEXAUUID& cluster, KELM_ReturnStatus status,
                                                                     const char* name) {
    ClusterState& state = _clusters[cluster];
    if (status == KELM_IS_ENABLED) {
        ++state.activeSubscriptions;
        Log().Log(Welmo::LEVEL_INFO, "Enabled subscription '%1' for cluster '%2'. %3", name, FormatUuidLogArg(&cluster),
                  state.activeSubscriptions);
    }
    if (status != KELM_IS_DISABLED) return &state;
    --state.activeSubscriptions;
    Log().Log(Welmo::LEVEL_INFO, "Disabled subscription '%1' for cluster '%2'. %3", name, FormatUuidLogArg(&cluster),
              state.activeSubscriptions);
    if (state.activeSubscriptions == 0) {
        state.membershipUuid = {};
        state.accessGeneration = 0;
        // If the host still has datastores of this cluster, subscribe again as soon as the cluster's directory is
        // available.
        if (!state.datastores.empty()) SubscribeLater(cluster);
    }
    return nullptr;
}

void DatastoreUpdater::UponAccessGeneration(const PEXAUUID& cluster, KELM_ReturnStatus status) {
    const ScopedLock guard(_lock);
    ClusterState* state = CountSubscriptions(cluster, status, "ACCESS_GENERATION");
    if (state == nullptr) return;
    ++state->accessGeneration;
    NotifyAll(cluster, *state, status == KELM_IS_ENABLED);
}

void DatastoreUpdater::UponMembership(const PEXAUUID& cluster, KELM_ReturnStatus status) {
    const bool isGone = status == KELM_NOT_FOUND || status == KELM_IS_DISABLED;
    PEXAUUID uuid{};
    const bool isKnown = isGone || ReadMembershipUuid(cluster, uuid);
    const ScopedLock guard(_lock);
    ClusterState* state = CountSubscriptions(cluster, status, "SUB_CLUSTER_MEMBERSHIP");
    if (state == nullptr) return;
    if (!isKnown) RunAfter(kRetryMicros, [self = Self(), cluster] { self->RetryReadMembership(cluster); });
    SetMembership(cluster, *state, uuid);
}

void DatastoreUpdater::RetryReadMembership(const PEXAUUID& cluster) {
    PEXAUUID uuid{};
    const bool isKnown = ReadMembershipUuid(cluster, uuid);
    const ScopedLock guard(_lock);
    ClusterState& state = _clusters[cluster];
    if (state.activeSubscriptions == 0 || !state.membershipUuid.IsZero()) return;
    if (isKnown && state.activeSubscriptions == 2) return SetMembership(cluster, state, uuid);
    RunAfter(kRetryMicros, [self = Self(), cluster] { self->RetryReadMembership(cluster); });
}

void DatastoreUpdater::SetMembership(const PEXAUUID& cluster, ClusterState& state, const PEXAUUID& uuid) {
    if (state.membershipUuid == uuid) return;
    Log().Log(Welmo::LEVEL_INFO, "Update sub-cluster membership uuid for cluster %1: %2 -> %3",
              FormatUuidLogArg(&cluster), FormatUuidLogArg(&state.membershipUuid), FormatUuidLogArg(&uuid));
    state.membershipUuid = uuid;
    NotifyAll(cluster, state, true);
}

void DatastoreUpdater::NotifyAll(const PEXAUUID& cluster, const ClusterState& state, bool isUrgent) {
    if (state.datastores.empty() || state.activeSubscriptions != 2) return;
    _changes[cluster] = {state.datastores, state.membershipUuid, state.accessGeneration};
    Notify(isUrgent);
}

void DatastoreUpdater::Notify(bool isUrgent) {
    if (_scheduledRuns >= (isUrgent ? 2 : 1)) return;
    ++_scheduledRuns;
    if (isUrgent) {
        GetQueue()->Post([self = Self()] { self->Publish(); });
    } else {
        RunAfter(kDelayMicros, [self = Self()] { self->Publish(); });
    }
}

void DatastoreUpdater::Publish() {
    std::map<PEXAUUID, ClusterStateChange> changes;
    {
        const ScopedLock guard(_lock);
        changes.swap(_changes);
        --_scheduledRuns;
    }
    if (changes.empty()) return;
    const Ref<Ardel::DataArray<Ardel::KeyAnyValue>> info(new Ardel::DataArray<Ardel::KeyAnyValue>);
    for (const auto& [cluster, change] : changes) {
        const Ref<Ardel::DataArray<Ardel::DynamicProperty>> properties(new Ardel::DataArray<Ardel::DynamicProperty>);
        const auto add = [&](const char* name, Ardel::Any* value) {
            const Ref<Ardel::DynamicProperty> property(new Ardel::DynamicProperty);
            property->name = std::string(name);
            property->value = value;
            properties->push_back(property);
        };
        add("accessGenNo", new Ardel::Primitive<int>(static_cast<int>(change.accessGeneration)));
        add("membershipUuid", new Ardel::Primitive<std::string>(PexaUuidToText(change.membershipUuid)));
        for (const std::string& datastore : change.datastores) {
            const Ref<Ardel::KeyAnyValue> entry(new Ardel::KeyAnyValue);
            entry->key = datastore;
            entry->value = properties.Get();
            info->push_back(entry);
        }
    }
    try {
        PexaMgmt::QuaydConnection::GetInstance()->GetHostsvcManager()->UpdatePexaProperty("datastore.info", info.Get());
        Log().Log(Welmo::LEVEL_VERBOSE, "Published %1 changes to quayd from %2 clusters", info->size(), changes.size());
    } catch (const std::exception& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Failed to publish datastore extended information: %1", e);
        const ScopedLock guard(_lock);
        for (const auto& [cluster, change] : changes) NotifyAll(cluster, _clusters[cluster], false);
    }
}

}  // namespace

void InitDatastoreUpdater() {
    static std::once_flag once;
    std::call_once(once, [] {
        const Ref<DatastoreUpdater> updater(new DatastoreUpdater);
        Welmo::Service::GetApp()->GetThreadPool()->Post([updater] { updater->Start(); });
    });
}
