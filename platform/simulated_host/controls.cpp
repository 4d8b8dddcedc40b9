#include "platform/simulated_host/controls.h"

#include <map>

#include "platform/object_framework/fault.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/call_gate.h"
#include "platform/simulated_host/control_arguments.h"
#include "platform/simulated_host/secrets.h"
#include "platform/simulated_host/world.h"

namespace SimulatedHost {

namespace json = boost::json;
namespace Pexa = HostCtl::Lib::Pexa;

namespace {

template <class T>
concept SimpleField = std::is_arithmetic_v<T> || std::is_same_v<T, std::string>;

void Set(Arguments& arguments) {
    const std::string name = arguments.TakeText("name");
    const json::value value = arguments.Take("value");
    World::Get().Apply([&](Host& state) {
        bool isKnown = false;
        const auto assign = [&]<class T>(const char* field, T& member) {
            if constexpr (SimpleField<T>) {
                if (name != field || name == "nodeUuid") return;
                ReadFields(value, member);
                isKnown = true;
            }
        };
        VisitFields(state, assign);
        VisitFields(state.settings, assign);
        if (isKnown) return;
#define SWITCH(known) \
    if (name == #known) return ReadFields(value, state.switches[name]);
#include "platform/kernel_control/switches.def"
        SWITCH(Pexa_IsVFVCSDCompatible)
        SWITCH(PexaIsEncryptedCluster)
#undef SWITCH
#define OPTION(known, standard) \
    if (name == #known) return ReadFields(value, state.options[name]);
#include "platform/kernel_control/options.def"
#undef OPTION
        if (name == "PEXA.DefaultHostDecommissionMode") return ReadFields(value, state.agentOptions[name]);
        constexpr std::string_view kFeature = "feature";
        if (name.starts_with(kFeature) && name.size() > kFeature.size() &&
            name.find_first_not_of("0123456789", kFeature.size()) == name.npos) {
            return ReadFields(value, state.switches[name]);
        }
        throw Welmo::Exception("Unknown setting: " + name);
    });
}

template <class Exception>
void ThrowForDisk(const std::string& message, const std::string& disk) {
    throw Exception(message, disk);
}
template <class Exception>
void ThrowPlain(const std::string& message, const std::string&) {
    throw Exception(message);
}

void Fail(Arguments& arguments) {
    static const std::map<std::string, void (*)(const std::string& message, const std::string& disk)> kExceptions = {
        {"ConnectionException", ThrowPlain<Welmo::ConnectionException>},
        {"HostCtlException", ThrowPlain<HostCtl::Lib::HostCtlException>},
        {"PexaCtlException", ThrowPlain<Pexa::PexaCtlException>},
        {"PexaStorageException", ThrowForDisk<Pexa::PexaStorageException>},
        {"PexaExceptionHasPartition", ThrowForDisk<Pexa::PexaExceptionHasPartition>},
        {"PexaExceptionLastRemainingHDD", ThrowForDisk<Pexa::PexaExceptionLastRemainingHDD>},
        {"PexaExceptionRescanError", ThrowForDisk<Pexa::PexaExceptionRescanError>},
        {"PexaExceptionRemoveMappingAutoModeEnabled", ThrowForDisk<Pexa::PexaExceptionRemoveMappingAutoModeEnabled>},
        {"PexaExceptionRemoveDiskAutoModeEnabled", ThrowForDisk<Pexa::PexaExceptionRemoveDiskAutoModeEnabled>},
        {"PexaExceptionIncompatibleDiskMapping", ThrowForDisk<Pexa::PexaExceptionIncompatibleDiskMapping>},
    };
    const std::string call = arguments.TakeText("call");
    const std::string disk = arguments.TakeText("disk", "");
    const json::value given = arguments.Take("what");
    const int skip = arguments.TakeInt("skip", 0);
    const int times = arguments.TakeInt("times", 1);
    if (given.is_number()) return Welmo::CallGate::Fail(call, disk, json::value_to<int64_t>(given), skip, times);
    const auto what = json::value_to<std::string>(given);

    std::function<void(std::string_view)> fail;
    if (const auto found = kExceptions.find(what); found != kExceptions.end()) {
        fail = [call, raise = found->second](std::string_view subject) {
            raise("Injected failure of " + call, std::string(subject));
        };
    } else if (const Ardel::Type* type = Ardel::TypeRegistry::Find(what);
               type != nullptr && type->GetKind() == Ardel::KIND_FAULT) {
        fail = [type](std::string_view) {
            const Welmo::Ref<Ardel::DynamicData> fault = static_cast<const Ardel::DataObjectType*>(type)->Create();
            dynamic_cast<Ardel::FaultBase&>(*fault).Raise();
        };
    } else {
        throw Welmo::Exception("Unknown exception or fault: " + what);
    }
    Welmo::CallGate::Fail(call, disk, std::move(fail), skip, times);
}

/// Returns the implementation of a control that passes its arguments "call" and "disk" to `change`. Without the
/// argument "disk", passes an empty subject, which matches all subjects of the call.
std::function<void(Arguments&)> ForCall(void (*change)(std::string_view call, std::string_view subject)) {
    return [change](Arguments& arguments) {
        const std::string call = arguments.TakeText("call");
        change(call, arguments.TakeText("disk", ""));
    };
}

}  // namespace

void RegisterControls() {
    RegisterDiskControls();
    RegisterClusterControls();
    RegisterObjectControls();
    RegisterSnapshotControls();
    RegisterControl("set", {"name", "value"}, Set);
    RegisterControl("reboot", {}, [](Arguments&) { World::Get().Apply([](Host& state) { state.rebooting = true; }); });
    RegisterControl("setSecret", {"name", "value"}, [](Arguments& arguments) {
        const std::string name = arguments.TakeText("name");
        SetSecret(name, arguments.TakeText("value"));
    });
    RegisterControl("keyServer", {"cluster", "reachable"}, [](Arguments& arguments) {
        const std::string cluster = arguments.TakeText("cluster");
        const bool isReachable = arguments.Take("reachable").as_bool();
        World::Get().Apply([&](Host& state) { state.keyServers[cluster] = isReachable; });
    });
    RegisterControl("fail", {"call", "disk", "what", "skip", "times"}, Fail);
    RegisterControl("hold", {"call", "disk"}, ForCall(Welmo::CallGate::Hold));
    RegisterControl("release", {"call", "disk"}, ForCall(Welmo::CallGate::Release));
    RegisterControl("reset", {}, [](Arguments&) { Welmo::CallGate::Reset(); });
    RegisterQuery("calls", {}, [](Arguments&) { return MakeTexts(Welmo::CallGate::Calls()); });
}

}  // namespace SimulatedHost
