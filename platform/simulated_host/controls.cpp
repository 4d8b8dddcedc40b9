#include "platform/simulated_host/controls.h"

#include <map>
#include <set>

#include "platform/directory/directory.h"
#include "platform/interpreter_bridge/test_controls.h"
#include "platform/object_framework/fault.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/call_gate.h"
#include "platform/simulated_host/fields.h"
#include "platform/simulated_host/world.h"

namespace SimulatedHost {

namespace json = boost::json;
namespace Pexa = HostCtl::Lib::Pexa;
using PyCppArdel::ControlArguments;
using Result = Welmo::Ref<Ardel::Any>;

namespace {

json::value ToJson(const Ardel::Any* value) {
    if (const auto* text = dynamic_cast<const Ardel::Primitive<std::string>*>(value)) return text->GetValue().c_str();
    if (const auto* flag = dynamic_cast<const Ardel::Primitive<bool>*>(value)) return flag->GetValue();
    if (const auto* number = dynamic_cast<const Ardel::Primitive<long>*>(value)) return number->GetValue();
    if (const auto* number = dynamic_cast<const Ardel::Primitive<int>*>(value)) return number->GetValue();
    throw Welmo::Exception("Controls take texts, whole numbers and booleans");
}

/// The arguments of one call. Each is taken out when it is read.
class Arguments {
public:
    explicit Arguments(const ControlArguments& arguments) {
        for (const auto& [name, value] : arguments) _values[name] = ToJson(value.Get());
    }

    json::value Take(const char* name) {
        const auto found = _values.find(name);
        if (found == _values.end()) throw Welmo::Exception(std::string("The argument ") + name + " is missing");
        json::value value = found->value();
        _values.erase(found);
        return value;
    }
    std::string TakeText(const char* name) { return json::value_to<std::string>(Take(name)); }
    std::string TakeText(const char* name, const char* defaultValue) {
        return _values.contains(name) ? TakeText(name) : defaultValue;
    }
    int TakeInt(const char* name, int defaultValue) {
        return _values.contains(name) ? json::value_to<int>(Take(name)) : defaultValue;
    }
    json::value TakeRest() { return std::exchange(_values, {}); }

private:
    json::object _values;
};

void AddDisk(Arguments& arguments) {
    Disk disk;
    disk.size = json::value_to<uint64_t>(arguments.Take("gb")) * 1'000'000'000;
    ReadFields(arguments.TakeRest(), disk);
    World::Get().ApplyToDevices([&](HostState& state) { state.disks.push_back(disk); });
}

void SetDisk(Arguments& arguments) {
    const std::string name = arguments.TakeText("name");
    const json::value field = json::object{{arguments.TakeText("field"), arguments.Take("value")}};
    World::Get().ApplyToDevices([&](HostState& state) {
        for (Disk& disk : state.disks) {
            if (disk.name == name) return ReadFields(field, disk);
        }
        throw Pexa::PexaStorageException("Disk " + name + " is unknown on this host", name);
    });
}

void Set(Arguments& arguments) {
    const std::string name = arguments.TakeText("name");
    const json::value value = arguments.Take("value");
    World::Get().Apply([&](HostState& state) {
        if (name == "evacuationSeconds" || name == "formatSeconds" || name == "mode")
            return ReadFields(json::object{{name, value}}, state);
#define SWITCH(known) \
    if (name == #known) return ReadFields(value, state.switches[name]);
#include "platform/kernel_control/switches.def"
#undef SWITCH
        throw Welmo::Exception("There is no setting " + name);
    });
}

void JoinCluster(Arguments& arguments) {
    World::Get();  // from here on the directory knows its node
    const std::string text = arguments.TakeText("cluster");
    PEXAUUID cluster;
    if (!PexaUuidFromText(text, cluster)) throw Welmo::Exception("There can be no cluster " + text);
    Quilm::Directory::Get().JoinCluster(cluster);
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
    const std::string what = arguments.TakeText("what");
    const int skip = arguments.TakeInt("skip", 0);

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
        throw Welmo::Exception("There is no exception or fault " + what);
    }
    Welmo::CallGate::Fail(call, disk, std::move(fail), skip);
}

/// A control with these arguments. Every failure reaches the script as an exception of the runtime.
void Register(const std::string& name, const std::set<std::string>& known,
              const std::function<void(Arguments&)>& control) {
    PyCppArdel::RegisterControl(name, [=](const ControlArguments& given) -> Result {
        try {
            for (const auto& argument : given) {
                if (!known.contains(argument.first)) throw Welmo::Exception(name + " takes no " + argument.first);
            }
            Arguments arguments(given);
            control(arguments);
            return nullptr;
        } catch (const Welmo::Throwable&) {
            throw;
        } catch (const std::exception& e) {
            throw Welmo::Exception("Control " + name + ": " + ReasonOf(e));
        }
    });
}

}  // namespace

void RegisterControls() {
    std::set<std::string> diskFields = {"gb"};
    Disk anyDisk;
    VisitFields(anyDisk, [&](const char* name, auto&) { diskFields.insert(name); });
    Register("addDisk", diskFields, AddDisk);
    Register("setDisk", {"name", "field", "value"}, SetDisk);
    Register("pullDisk", {"name"}, [](Arguments& arguments) {
        const std::string name = arguments.TakeText("name");
        World::Get().ApplyToDevices([&](HostState& state) { PullDisk(state, name); });
    });
    Register("returnDisk", {"name"}, [](Arguments& arguments) {
        const std::string name = arguments.TakeText("name");
        World::Get().ApplyToDevices([&](HostState& state) { ReturnDisk(state, name); });
    });
    Register("set", {"name", "value"}, Set);
    Register("joinCluster", {"cluster"}, JoinCluster);
    Register("fail", {"call", "disk", "what", "skip"}, Fail);
    Register("hold", {"call", "disk"}, [](Arguments& arguments) {
        const std::string call = arguments.TakeText("call");
        Welmo::CallGate::Hold(call, arguments.TakeText("disk", ""));
    });
    Register("release", {"call", "disk"}, [](Arguments& arguments) {
        const std::string call = arguments.TakeText("call");
        Welmo::CallGate::Release(call, arguments.TakeText("disk", ""));
    });
    PyCppArdel::RegisterControl("calls", [](const ControlArguments&) -> Result {
        const Welmo::Ref<Ardel::Array<std::string>> calls = new Ardel::Array<std::string>;
        for (const std::string& call : Welmo::CallGate::Calls()) calls->push_back(call);
        return calls;
    });
}

}  // namespace SimulatedHost
