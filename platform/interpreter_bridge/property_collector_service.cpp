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

constexpr std::int64_t kRepeatMicros = 5'000'000;
constexpr const char* kQueue = "PropertyCollector";

/// What one listener's filter selects, and what it was told of that.
class Following : public Welmo::ObjectImpl {
public:
    Following(Ardel::StubAdapter* adapter, PropertyCollectorService::ObjectUpdateListener* listener)
        : _adapter(adapter), _listener(listener) {}

    void Start() {
        bool flag = false;
        _listener->GetFilterSpec(_filter, flag);
        for (const PropertyCollector::ObjectSpec* root : *_filter->objectSet) {
            // The watch holds this object for good, as the listener does what it follows.
            _watches.push_back(Ardel::WatchProperties(
                root->object->GetId(), [self = Ref<Following>(this)](const std::string&) { self->Post(); }));
        }
        Post();
    }

private:
    using Values = Ref<Ardel::DataArray<Ardel::DynamicProperty>>;

    void Post() {
        Welmo::Service::GetApp()->GetThreadPool()->GetWorkQueue({kQueue, 16, 1})->Post([self = Ref<Following>(this)] {
            self->Update();
        });
    }

    /// Tells the listener of the differences; later again, when the agent doesn't answer.
    void Update() {
        std::map<std::string, std::pair<Ref<MoRef>, Values>> now;
        try {
            for (const PropertyCollector::ObjectSpec* root : *_filter->objectSet) {
                for (const PropertyCollector::TraversalSpec* way : *root->selection) {
                    const Ref<Ardel::Any> found = Read(root->object.Get(), way->path);
                    for (MoRef* object : dynamic_cast<Ardel::DataArray<MoRef>&>(*found)) {
                        now[object->GetId()] = {Ref<MoRef>(object), ReadProperties(object)};
                    }
                }
            }
        } catch (const std::exception& e) {
            Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_WARNING,
                                                        "Failed to read what a listener follows: %1", e);
            Ref<Welmo::System::ScheduledItem> repeat;
            Welmo::Service::GetApp()->GetThreadPool()->ScheduleTimer<void>(
                [self = Ref<Following>(this)](Welmo::System::ScheduledItem*) { self->Post(); }, kRepeatMicros, repeat);
            return;
        }
        for (const auto& [id, object] : _known) {
            if (!now.contains(id)) Tell(PropertyCollectorService::LEAVE, object.first, nullptr);
        }
        for (const auto& [id, object] : now) {
            const auto known = _known.find(id);
            if (known == _known.end()) {
                Tell(PropertyCollectorService::ENTER, object.first, object.second);
            } else if (!known->second.second->_IsEqual(object.second.Get(), false)) {
                Tell(PropertyCollectorService::MODIFY, object.first, object.second);
            }
        }
        _known = std::move(now);
    }

    void Tell(PropertyCollectorService::UpdateKind kind, const Ref<MoRef>& object, const Values& values) {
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

    /// "info.containerId": the object's property, and then a member of its value.
    Ref<Ardel::Any> Read(MoRef* object, const std::string& path) const {
        const std::string name = path.substr(0, path.find('.'));
        Ardel::ManagedMethod* const property = object->GetType()->GetWsdlMethod(name);
        if (property == nullptr) throw Welmo::NotFoundException("The property " + path);
        const Ref<Ardel::RequestContext> context = Ardel::CreateRequestContext();
        context->Set("realUser", new Ardel::Primitive<std::string>("pexamgmtd"));
        Ref<Ardel::Any> value = _adapter->Invoke(object, property, {}, context.Get());
        if (name == path) return value;
        const auto& data = dynamic_cast<const Ardel::DynamicData&>(*value);
        const Ardel::DataObjectType* type = data._GetDataType();
        return type->Get(&data, *type->Find(path.substr(name.size() + 1)));
    }

    const Ref<Ardel::StubAdapter> _adapter;
    const Ref<PropertyCollectorService::ObjectUpdateListener> _listener;
    Ref<PropertyCollector::FilterSpec> _filter;
    std::vector<Ref<Ardel::Watch>> _watches;
    // Only on the queue.
    std::map<std::string, std::pair<Ref<MoRef>, Values>> _known;
};

class Service : public PropertyCollectorService {
public:
    explicit Service(SoapConnection* connection) : _connection(connection) {}

    void Register(ObjectUpdateListener* listener) override {
        if (_connection->IsClosed()) throw Welmo::InvalidStateException("The connection to the host agent is closed");
        const Ref<Following> following(new Following(_connection->GetStubAdapter(), listener));
        following->Start();
    }

private:
    SoapConnection* const _connection;  // lives as long as the process
};

}  // namespace

Ref<PropertyCollectorService> SoapConnection::GetPropertyCollectorService() { return new Service(this); }

}  // namespace PyCppArdel
