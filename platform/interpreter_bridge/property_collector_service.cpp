/*
 * Follows objects of the host agent by reading them again and comparing the result with the
 * previous one. Each registered listener gets a subscription, which watches the root objects of
 * the listener's filter. A change to a root only posts an update to a work queue. The update reads
 * everything that the filter selects, tells the listener about the differences and remembers the
 * new state. A failed read changes nothing and is repeated later.
 */
#include "platform/interpreter_bridge/property_collector_service.h"

#include <map>

#include "platform/interpreter_bridge/soap_connection.h"
#include "platform/object_framework/managed_object.h"
#include "platform/object_framework/property_watch.h"
#include "platform/object_framework/values.h"
#include "platform/runtime/application.h"
#include "platform/runtime/log.h"

namespace PyCppArdel {

using Ardel::MoRef;
using Ardel::Core::PropertyCollector;
using Welmo::Ref;

namespace {

constexpr std::int64_t kRetryMicros = 5'000'000;
constexpr const char* kQueue = "PropertyCollector";

/// A listener, with the objects and property values that it was last notified of.
class Subscription : public Welmo::ObjectImpl {
public:
    Subscription(Ardel::StubAdapter* adapter, PropertyCollectorService::ObjectUpdateListener* listener)
        : _adapter(adapter), _listener(listener) {}

    // The watches are set before the first read is posted, so a change that happens in between
    // isn't missed. The first update finds `_known` empty and therefore reports every object as
    // ENTER.
    void Start() {
        bool flag = false;
        _listener->GetFilterSpec(_filter, flag);
        for (const PropertyCollector::ObjectSpec* root : *_filter->objectSet) {
            // The watch and this subscription keep each other alive until the process ends. This is intended, because
            // listeners can't be unregistered.
            _watches.push_back(Ardel::WatchProperties(
                root->object->GetId(), [self = Ref<Subscription>(this)](const std::string&) { self->Post(); }));
        }
        Post();
    }

private:
    using Values = Ref<Ardel::DataArray<Ardel::DynamicProperty>>;

    // The task holds a reference to the subscription, which keeps it alive until the update has
    // run. Callers return without waiting for the agent.
    void Post() {
        Welmo::Service::GetApp()
            ->GetThreadPool()
            ->GetWorkQueue({kQueue, 16, 1})
            ->Post([self = Ref<Subscription>(this)] { self->Update(); });
    }

    /// Reads the selected objects, and notifies the listener of all changes since they were last read. If an object
    /// can't be read, tries again after 5 s.
    void Update() {
        // Collected apart from `_known`, so that a failure halfway leaves the old state intact.
        // The next successful read is then compared with what the listener was really told.
        std::map<std::string, std::pair<Ref<MoRef>, Values>> current;
        try {
            for (const PropertyCollector::ObjectSpec* root : *_filter->objectSet) {
                for (const PropertyCollector::TraversalSpec* traversal : *root->selection) {
                    const Ref<Ardel::Any> found = Read(root->object.Get(), traversal->path);
                    // Throws std::bad_cast if the property isn't a list of objects. This counts as
                    // a failed read, like a lost connection.
                    for (MoRef* object : dynamic_cast<Ardel::DataArray<MoRef>&>(*found)) {
                        // The id is the key, so an object that is found through two roots is
                        // reported once.
                        current[object->GetId()] = {Ref<MoRef>(object), ReadProperties(object)};
                    }
                }
            }
        } catch (const std::exception& e) {
            Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING,
                                                        "Failed to read the objects that a listener follows: %1", e);
            Ref<Welmo::System::ScheduledItem> retry;
            // The timer only posts, so that the retry also runs on the work queue, where `_known`
            // may be used. If a watch has triggered an update in the meantime, the extra one finds
            // no difference and notifies nobody.
            Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
                [self = Ref<Subscription>(this)](Welmo::System::ScheduledItem*) { self->Post(); }, kRetryMicros, retry);
            return;
        }
        // Objects that are gone are reported before new ones. If `a` was known and now only `b` is
        // found, the listener gets LEAVE for `a` and then ENTER for `b`. LEAVE carries no values.
        for (const auto& [id, object] : _known) {
            if (!current.contains(id)) Notify(PropertyCollectorService::LEAVE, object.first, nullptr);
        }
        for (const auto& [id, object] : current) {
            const auto known = _known.find(id);
            if (known == _known.end()) {
                Notify(PropertyCollectorService::ENTER, object.first, object.second);
            } else if (!known->second.second->_IsEqual(object.second.Get(), false)) {
                // The update contains all the selected properties of the object, not just those
                // that differ.
                Notify(PropertyCollectorService::MODIFY, object.first, object.second);
            }
        }
        // Must come last, because both loops compare with the old state.
        _known = std::move(current);
    }

    void Notify(PropertyCollectorService::UpdateKind kind, const Ref<MoRef>& object, const Values& values) {
        const Ref<PropertyCollector::ObjectUpdate> update(new PropertyCollector::ObjectUpdate);
        update->kind = kind;
        update->object = object;
        update->changeSet = values;
        _listener->OnObjectUpdates(update.Get());
    }

    Values ReadProperties(MoRef* object) const {
        Values values(new Ardel::DataArray<Ardel::DynamicProperty>);
        for (const PropertyCollector::PropertySpec* wanted : *_filter->propertySet) {
            for (const std::string& path : *wanted->path) {
                const Ref<Ardel::DynamicProperty> property(new Ardel::DynamicProperty);
                property->name = path;
                property->value = Read(object, path);
                values->push_back(property);
            }
        }
        return values;
    }

    /// Reads a property of an object. A path such as "info.containerId" means the member `containerId` of the property
    /// `info`.
    Ref<Ardel::Any> Read(MoRef* object, const std::string& path) const {
        // Without a dot, find() returns npos and `name` is the whole path. For "info.containerId",
        // `name` is "info".
        const std::string name = path.substr(0, path.find('.'));
        Ardel::ManagedMethod* const property = object->GetType()->GetWsdlMethod(name);
        if (property == nullptr) throw Welmo::NotFoundException("There is no property " + path);
        const Ref<Ardel::RequestContext> context = Ardel::CreateRequestContext();
        context->Set("realUser", new Ardel::Primitive<std::string>("pexamgmtd"));
        // A property is read by invoking its method without arguments.
        Ref<Ardel::Any> value = _adapter->Invoke(object, property, {}, context.Get());
        if (name == path) return value;
        const auto& data = dynamic_cast<const Ardel::DynamicData&>(*value);
        const Ardel::DataObjectType* type = data._GetDataType();
        // Skips the name and the dot: for "info.containerId" that is 4 + 1 characters, which
        // leaves "containerId".
        return type->Get(&data, *type->Find(path.substr(name.size() + 1)));
    }

    const Ref<Ardel::StubAdapter> _adapter;
    const Ref<PropertyCollectorService::ObjectUpdateListener> _listener;
    Ref<PropertyCollector::FilterSpec> _filter;
    std::vector<Ref<Ardel::Watch>> _watches;
    // The objects that the listener knows, with their values. Used only on the work queue, so it needs no lock.
    std::map<std::string, std::pair<Ref<MoRef>, Values>> _known;
};

class Service : public PropertyCollectorService {
public:
    explicit Service(SoapConnection* connection) : _connection(connection) {}

    void Register(ObjectUpdateListener* listener) override {
        if (_connection->IsClosed()) throw Welmo::InvalidStateException("The connection to the host agent is closed");
        // The local reference ends with this method. From then on, the watches and the posted
        // update keep the subscription alive.
        const Ref<Subscription> subscription(new Subscription(_connection->GetStubAdapter(), listener));
        subscription->Start();
    }

private:
    SoapConnection* const _connection;  // never deleted
};

}  // namespace

// Each call creates a new service, which has no state but the connection. Subscriptions don't
// depend on the service object that created them.
Ref<PropertyCollectorService> SoapConnection::GetPropertyCollectorService() { return new Service(this); }

}  // namespace PyCppArdel
