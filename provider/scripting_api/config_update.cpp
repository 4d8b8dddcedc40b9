#include <array>

#include "platform/object_framework/base_faults.h"
#include "provider/scripting_api/arguments.h"
#include "provider/scripting_api/functions.h"
#include "provider/scripting_api/idle_monitor.h"
#include "provider/scripting_api/module_state.h"
#include "provider/scripting_api/script_tasks.h"

namespace PyPexa {

using Hostsvc::NicConfigs;
using Kor::Pexa::Host::ConfigInfo;
using Pexasvc::PexaNicConfig;
using Welmo::Ref;

namespace {

template <class Value>
struct Key {
    const char* name;
    Value PexaNicConfig::* field;
};
constexpr std::array kAddresses = {
    Key{"upstreamIpV4Address", &PexaNicConfig::upstreamIpV4Address},
    Key{"downstreamIpV4Address", &PexaNicConfig::downstreamIpV4Address},
    Key{"upstreamIpV6Address", &PexaNicConfig::upstreamIpV6Address},
    Key{"downstreamIpV6Address", &PexaNicConfig::downstreamIpV6Address},
};
constexpr std::array kPorts = {
    Key{"upstreamPort", &PexaNicConfig::upstreamPort},
    Key{"downstreamPort", &PexaNicConfig::downstreamPort},
};
constexpr std::array kTraffic = {
    Key{"pexaTraffic", &PexaNicConfig::pexaTraffic},
    Key{"witnessTraffic", &PexaNicConfig::witnessTraffic},
    Key{"pexaExternalTraffic", &PexaNicConfig::pexaExternalTraffic},
};

/// Returns the text in `value`. If it isn't ASCII, logs an error and returns an empty string.
std::string ReadText(PyObject* value, const char* name) {
    const PyCppArdel::PyRef bytes(PyUnicode_AsASCIIString(value));
    if (bytes) return PyBytes_AS_STRING(bytes.Get());
    PyErr_Clear();
    Welmo::Service::Logger::sDefaultLogger->Log(Welmo::LEVEL_ERROR, "Can't convert string for config->%1", name);
    return "";
}

/// Returns the lower 32 bits of a whole number. Larger numbers are truncated without an error.
int32_t ReadNumber(PyObject* value) {
    const auto bits = static_cast<uint32_t>(PyLong_AsUnsignedLongLongMask(value));
    if (PyErr_Occurred() != nullptr) throw PendingError();
    return static_cast<int32_t>(bits);
}

bool ReadFlag(PyObject* value) {
    const int answer = PyObject_IsTrue(value);
    if (answer < 0) throw PendingError();
    return answer != 0;
}

/// Reads the settings of a network interface. Returns null if `entry` doesn't name an interface. Settings that are
/// missing get their default values.
std::shared_ptr<PexaNicConfig> ReadNic(PyObject* entry) {
    const auto find = [&](const char* key) { return PyDict_GetItemString(entry, key); };
    PyObject* name = PyDict_Check(entry) ? find("kelmnicName") : nullptr;
    if (name == nullptr) return nullptr;
    const auto nic = std::make_shared<PexaNicConfig>();
    nic->kelmnicName = ReadText(name, "kelmnicName");
    for (const auto& [key, field] : kAddresses) {
        if (PyObject* value = find(key)) nic.get()->*field = ReadText(value, key);
    }
    for (const auto& [key, field] : kPorts) {
        if (PyObject* value = find(key)) nic.get()->*field = ReadNumber(value);
    }
    for (const auto& [key, field] : kTraffic) {
        if (PyObject* value = find(key)) nic.get()->*field = ReadFlag(value);
    }
    return nic;
}

/// Reads the network interfaces from a dictionary {"port": [...]}. Returns nullopt if the key "port" is missing or an
/// interface has no name. In that case, the update leaves the host's interfaces unchanged.
NicConfigs ReadNics(PyObject* network) {
    PyObject* ports = PyDict_GetItemString(network, "port");
    if (ports == nullptr) return {};
    if (!PyList_Check(ports)) {
        PyErr_SetString(PyExc_TypeError, "\"port\" must be a list");
        throw PendingError();
    }
    NicConfigs nics(std::in_place);
    if (PyList_GET_SIZE(ports) == 0) GetModule().logger->Log(Welmo::LEVEL_VERBOSE, "No extra network configuration");
    for (Py_ssize_t i = 0; i < PyList_GET_SIZE(ports); ++i) {
        nics->push_back(ReadNic(PyList_GET_ITEM(ports, i)));
        if (!nics->back()) return {};
    }
    return nics;
}

}  // namespace

PyObject* PyUpdate(PyObject* arguments) {
    static CallCounter counter{"PyUpdate"};
    PyObject* given = nullptr;
    const char* taskId = nullptr;
    PyObject* network = nullptr;
    if (PyArg_ParseTuple(arguments, "OsO!", &given, &taskId, &PyDict_Type, &network) == 0) throw PendingError();
    const NicConfigs nics = ReadNics(network);
    const Ref<ConfigInfo> config = Argument<Required<ConfigInfo>>::Convert(given);
    return RunCounted(counter, [&] {
        PostWork([=, task = GetTask(taskId)] {
            try {
                task->SetProgress(0);
            } catch (const std::exception& e) {
                GetModule().logger->Log(Welmo::LEVEL_WARNING, "Failed to update task progress: %1", e);
            }
            GetModule().provider->Update(config, nics, task);
            ScheduleYorxMonitor();  // must follow the update, because this call waits for updates in progress
        });
    });
}

}  // namespace PyPexa
