/*
 * Implements the script functions for cluster membership, host status, fault domains, capacity and
 * size limits. They read their arguments while they hold the interpreter lock, release it for the
 * slow work, and take it back before they build a Python result or set a Python error. Keep that
 * order, because Python objects must not be touched without the lock. Some failures become Python
 * errors here, and the other exceptions leave the function for its caller to handle.
 */
#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/pexa_util.h"
#include "platform/kernel_control/switches.h"
#include "platform/kernel_control/uuids.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/thread.h"
#include "provider/scripting_api/arguments.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/functions.h"
#include "provider/scripting_api/module_state.h"

namespace PyPexa {

using Hostsvc::ProviderGuard;
using KelmCtl::Pexa::PexaInfo;
using Kor::Pexa::Host::ClusterStatus;
using Welmo::Ref;
using Names = Ardel::Array<std::string>;

namespace {

Ref<PexaInfo> GetPlugin() { return HostCtl::PexaPluginFactory::GetPexaPlugin(); }

/// Returns the clusters in `given`, or all clusters of this host if `given` is empty.
std::vector<std::string> ChooseClusters(const std::optional<Ref<Names>>& given) {
    // An omitted argument leaves the optional empty, while None gives an optional that holds a
    // null reference, so both are tested before the list is read. An empty list also selects all
    // clusters.
    if (given && *given && !(*given)->empty()) return **given;
    return GetPlugin()->GetInfoCluster().GetPexaClusterUuidList();
}

/// Returns the cluster in `given`, or the host's first cluster if `given` is empty.
std::string ChooseCluster(const PexaInfo& plugin, const std::optional<std::string>& given) {
    // An omitted argument and an empty text are treated alike, so `*given` is only reached when
    // there is a value.
    return given.value_or("").empty() ? plugin.GetInfoCluster().GetFirstClusterUuid() : *given;
}

/// Runs `work` without the interpreter lock. Unlike CountedCall, doesn't count the call.
template <class Function>
auto Unlocked(const Function& work) {
    // The destructor takes the lock back on return and also when `work` throws, so callers can use
    // Python's API right after this call or in a catch block.
    const PyCppArdel::InterpreterUnlock unlock;
    return work();
}

/// Runs the body of a function that reports its failures to scripts as ValueError instead of a fault.
template <class Function>
PyObject* WithValueError(const Function& body) {
    try {
        return body();
    } catch (const std::exception& e) {
        // The caller must hold the interpreter lock here. Work that releases it inside `body` has
        // it back by now, since unwinding ends the Unlocked() call before this handler runs.
        PyErr_SetString(PyExc_ValueError, e.what());
        return nullptr;
    }
}

}  // namespace

PyObject* PyQueryHostStatus(PyObject*) {
    static CallCounter counter{"PyQueryHostStatus"};
    Ref<ClusterStatus> status;
    {
        // Declared before the guard, so the interpreter lock is released before the guard is
        // taken, and the guard is gone before the lock is taken back.
        const CountedCall call(counter);
        const ProviderGuard guard(GetModule().provider);
        GetModule().provider->QueryHostStatus(status, "");
    }
    // The conversion creates Python objects, so it has to stay outside the block that released the
    // lock.
    return PyObject_FromArdelAny(status.Get());
}

PyObject* PyQueryHostStatusEx(PyObject* arguments) {
    const auto [clusterUuids] = Read<Optional<Names>>(arguments);
    const Ref<Ardel::DataArray<ClusterStatus>> statuses(new Ardel::DataArray<ClusterStatus>);
    // A C++17 lambda can't capture a structured binding by name, so the capture introduces a new
    // reference to it. Other functions here do the same.
    Unlocked([&, &given = clusterUuids] {
        for (const std::string& uuid : ChooseClusters(given)) {
            Ref<ClusterStatus> status;
            // The guard lives for one iteration, so it is released between clusters instead of
            // being held for the whole list.
            const ProviderGuard guard(GetModule().provider);
            GetModule().provider->QueryHostStatus(status, uuid);
            // A cluster without a status is left out, so the result can be shorter than the list
            // of uuids and positions may not match.
            if (status) statuses->push_back(status);
        }
    });
    return PyObject_FromArdelAny(statuses.Get());
}

PyObject* PyQueryClusterRuntimeInfo(PyObject* arguments) {
    if (!GetModule().systemEx) Ardel::ThrowNotSupported();
    const auto [clusterUuids] = Read<Optional<Names>>(arguments);
    // An omitted argument and None both become a null reference here.
    const Ref<Names> given = clusterUuids.value_or(nullptr);
    Ref<Ardel::DataArray<Kor::Pexa::ClusterRuntimeInfo>> infos;
    Unlocked([&] { GetModule().systemEx->QueryClusterRuntimeInfo(given.Get(), infos); });
    return PyObject_FromArdelAny(infos.Get());
}

PyObject* PyGetPexaRuntimeInfo(PyObject*) {
    static CallCounter counter{"PyGetPexaRuntimeInfo"};
    Ref<Kor::Pexa::Host::PexaRuntimeInfo> info;
    {
        const CountedCall call(counter);
        const ProviderGuard guard(GetModule().provider);
        GetModule().provider->GetPexaRuntimeInfo(info);
    }
    return PyObject_FromArdelAny(info.Get());
}

PyObject* PyStartCleanupStaleQuilmEntries(PyObject*) {
    Unlocked([] {
        GetModule().logger->Log(Welmo::LEVEL_INFO, "Trigger stale entry cleanup job");
        GetModule().provider->StartCleanupStaleQuilmEntries();
    });
    Py_RETURN_NONE;
}

// Most of the following functions call the storage kernel directly, not through the provider. Inside the daemon,
// PyJoinCluster() and PyLeaveCluster() also request a refresh of the provider. The refresh updates the cached
// configuration, and publishes the host's maintenance mode in a new cluster.

PyObject* PyJoinCluster(PyObject* arguments) {
    constexpr uint32_t kDiskGroups = 1;
    const auto [uuid, nodeType, preferredFaultDomain, flag] = Read<std::string, int, std::string, int>(arguments);
    Unlocked([&, &cluster = uuid, &type = nodeType, &faultDomain = preferredFaultDomain, &given = flag] {
        GetPlugin()->JoinCluster(KelmCtl::Pexa::PexaUtil::StringToPexaUuid(cluster), false, static_cast<uint32_t>(type),
                                 faultDomain, kDiskGroups, given != 0, false, false);
        // Runs only if the join succeeded, because an exception from JoinCluster() skips it.
        if (GetModule().isInDaemon) Welmo::System::RunGuarded("JoinCluster", &RequestRefresh);
    });
    Py_RETURN_NONE;
}

PyObject* PyLeaveCluster(PyObject*) {
    Unlocked([] {
        GetPlugin()->LeaveCluster(false);
        if (GetModule().isInDaemon) Welmo::System::RunGuarded("LeaveCluster", &RequestRefresh);
    });
    Py_RETURN_NONE;
}

PyObject* PySetPreferredFaultDomain(PyObject* arguments) {
    const auto [faultDomain, clusterUuid] = Read<std::string, Optional<std::string>>(arguments);
    Unlocked([&name = faultDomain, &cluster = clusterUuid] {
        const Ref<PexaInfo> plugin = GetPlugin();
        plugin->GetInfoFaultDomain().SetPreferredFaultDomain(name, ChooseCluster(*plugin, cluster));
    });
    Py_RETURN_NONE;
}

PyObject* PyGetPreferredFaultDomain(PyObject* arguments) {
    const auto [clusterUuid] = Read<Optional<std::string>>(arguments);
    const Ref<Names> info(new Names);
    Unlocked([&, &cluster = clusterUuid] {
        std::string name;
        std::string id;
        const Ref<PexaInfo> plugin = GetPlugin();
        plugin->GetInfoFaultDomain().GetPreferredFaultDomainInfo(ChooseCluster(*plugin, cluster), name, id);
        // The result is positional: the name comes first and the id second. Both are added after
        // the query, so a failure returns no partial list.
        info->push_back(name);
        info->push_back(id);
    });
    return PyObject_FromArdelAny(info.Get());
}

PyObject* PyLoadTIVFSConfig(PyObject*) {
    // The inner lambda runs without the interpreter lock and yields a plain value. The outer one
    // makes the Python object from it once the lock is held again.
    return WithValueError([] { return PyBool_FromLong(Unlocked([] { return GetPlugin()->GetTivfs(); }) ? 1 : 0); });
}

PyObject* PySaveTIVFSConfig(PyObject* arguments) {
    int isEnabled = 0;
    if (PyArg_ParseTuple(arguments, "i", &isEnabled) == 0) {
        // Replaces the error that PyArg_ParseTuple() has set, so scripts get RuntimeError for a
        // bad argument but ValueError for a failed save.
        PyErr_SetString(PyExc_RuntimeError, "Unable to parse enabled");
        return nullptr;
    }
    return WithValueError([&] {
        Unlocked([&] { GetPlugin()->SetTivfs(isEnabled != 0); });
        return Py_NewRef(Py_None);
    });
}

PyObject* PyGetPexaDatastoreCapacity(PyObject*) {
    uint64_t total = 0;
    uint64_t used = 0;
    try {
        Unlocked([&] {
            // The call fills five numbers, but scripts get only the total and the used capacity.
            uint64_t unused[3];
            KelmCtl::Pexa::PexaUtil::GetCapacityFromQUILM({}, total, used, unused[0], unused[1], unused[2]);
        });
    } catch (const HostCtl::Lib::Pexa::PexaCtlException& e) {
        // The log gets the details, while the script sees only the fixed text below.
        GetModule().logger->Log(Welmo::LEVEL_WARNING, "While checking datastore capacity got exception: %1", e);
        PyErr_SetString(PyExc_RuntimeError, "Unable to check datastore capacity");
        return nullptr;
    }
    return Py_BuildValue("KK", total, used);
}

PyObject* PyGetPexaMaxClusterSize(PyObject*) {
    constexpr uint32_t kLarge = 64;
    constexpr uint32_t kStandard = 32;
    namespace PexaUtil = KelmCtl::Pexa::PexaUtil;
    try {
        // With Pexa enabled, PexaUtil supplies the limit. Otherwise either the override or
        // large-scale support is enough for 64, and without both the answer is 32.
        return PyLong_FromUnsignedLong(Unlocked([] {
            Hostsvc::PexaSystemProvider& provider = *GetModule().provider;
            if (provider.IsPexaEnabled()) return PexaUtil::GetPexaMaxClusterSize();
            return PexaUtil::IsZamu11OverrideEnabled() || provider.IsLargeScaleClusterSupport() ? kLarge : kStandard;
        }));
    } catch (const HostCtl::Lib::Pexa::PexaCtlException& e) {
        PyErr_SetString(PyExc_RuntimeError, ("Failed to get max cluster size:" + e.GetMessage()).c_str());
        return nullptr;
    }
}

}  // namespace PyPexa
