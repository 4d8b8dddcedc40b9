#include "platform/simulated_host/control_arguments.h"
#include "platform/simulated_host/objects.h"
#include "platform/simulated_host/world.h"

namespace SimulatedHost {

namespace json = boost::json;

namespace {

void MakeObject(Arguments& arguments) {
    const std::string on = arguments.TakeText("on", "");
    Object object;
    ReadFields(arguments.TakeRest(), object);
    World::Get().Apply([&](Host& state) { AddObject(state, object, on); });
}

void SetObject(Arguments& arguments) {
    const std::string uuid = arguments.TakeText("uuid");
    const std::string field = arguments.TakeText("field");
    const json::value value = arguments.Take("value");
    if (field == "uuid") throw Welmo::Exception("The uuid of an object can't be changed");
    World::Get().Apply([&](Host& state) {
        Object& object = GetObject(state, uuid);
        if (field == "owner") return MoveObject(state, object, json::value_to<std::string>(value));
        ReadFields(json::object{{field, value}}, object);
    });
}

void SetCopy(Arguments& arguments) {
    const std::string uuid = arguments.TakeText("uuid");
    const std::string on = arguments.TakeText("on");
    const json::value field = json::object{{arguments.TakeText("field"), arguments.Take("value")}};
    World::Get().Apply([&](Host& state) { ReadFields(field, GetCopy(state, GetObject(state, uuid), on)); });
}

void SetStats(Arguments& arguments) {
    const std::string object = arguments.TakeText("object");
    const auto counters = json::value_to<std::map<std::string, uint64_t>>(json::value(arguments.TakeRest()));
    World::Get().Apply(
        [&](Host& state) { (object.empty() ? state.clientStats : GetObject(state, object).stats) = counters; });
}

void SetNamespace(Arguments& arguments) {
    const std::string datastore = arguments.TakeText("datastore");
    const std::string name = arguments.TakeText("name");
    const json::object fields = arguments.TakeRest();
    World::Get().Apply([&](Host& state) {
        auto found = FindNamespace(state.namespaces, datastore, name);
        if (found == state.namespaces.end()) found = state.namespaces.insert(found, {datastore, name});
        ReadFields(fields, *found);
    });
}

}  // namespace

void RegisterObjectControls() {
    RegisterControl("addObject", FieldNames<Object>({"on"}), MakeObject);
    RegisterControl("setObject", {"uuid", "field", "value"}, SetObject);
    RegisterControl("removeObject", {"uuid"}, [](Arguments& arguments) {
        const std::string uuid = arguments.TakeText("uuid");
        World::Get().Apply([&](Host& state) { RemoveObject(state, uuid); });
    });
    RegisterControl("setStats",
                    {
                        "object",
#define COUNTER(name) #name,
#define UNNAMED(count)
#include "platform/kernel_control/io_counters.def"
#undef UNNAMED
#undef COUNTER
                    },
                    SetStats);
    RegisterControl("setNamespace", FieldNames<Namespace>({}), SetNamespace);
    RegisterControl("setCopy", {"uuid", "on", "field", "value"}, SetCopy);
}

}  // namespace SimulatedHost
