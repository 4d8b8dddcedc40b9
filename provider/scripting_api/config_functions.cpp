/*
 * Implements the script functions that read the host's configuration, resync and metrics settings,
 * and that read or write a cluster's configuration generation. The provider does the work while
 * the interpreter lock is released, and results become Python objects after the lock is back. The
 * three functions without arguments count their calls, and the two for the generation don't.
 */
#include "platform/interpreter_bridge/op_id.h"
#include "platform/interpreter_bridge/py_text.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/text.h"
#include "provider/scripting_api/arguments.h"
#include "provider/scripting_api/calling.h"
#include "provider/scripting_api/functions.h"
#include "provider/scripting_api/module_state.h"

namespace PyPexa {

using Ardel::SkipUnsetFormatter;
using Kor::Cluster::PexaConfigGeneration;
using Welmo::Ref;

PyObject* PyGetConfig(PyObject*) {
    static CallCounter counter{"PyGetConfig"};
    Ref<Kor::Pexa::Host::ConfigInfo> config;
    {
        const CountedCall call(counter);
        const Module& module = GetModule();
        const PyCppArdel::OpTracer tracer("PyGetConfig", module.logger.Get());
        module.provider->GetConfig(config, false, true);
        // Logged inside the block, because formatting works on the C++ object and needs no
        // interpreter lock.
        module.logger->Log(Welmo::LEVEL_TRIVIA, "PyGetConfig - config:%1", SkipUnsetFormatter(config.Get()));
    }
    return PyObject_FromArdelAny(config.Get());
}

PyObject* PyGetResyncIops(PyObject*) {
    static CallCounter counter{"PyGetResyncIops"};
    Ref<Kor::Pexa::ResyncIopsInfo> info;
    {
        const CountedCall call(counter);
        GetModule().provider->GetResyncIops(info);
        GetModule().logger->Log(Welmo::LEVEL_TRIVIA, "PyGetResyncIops: %1", SkipUnsetFormatter(info.Get()));
    }
    return PyObject_FromArdelAny(info.Get());
}

PyObject* PyGetPexaMetricsConfig(PyObject*) {
    static CallCounter counter{"PyGetPexaMetricsConfig"};
    Ref<Kor::Pexa::MetricsConfig> config;
    {
        const CountedCall call(counter);
        GetModule().provider->GetPexaMetricsConfig(config);
    }
    return PyObject_FromArdelAny(config.Get());
}

PyObject* PyGetConfigGeneration(PyObject* arguments) {
    // Stays outside the try block, so a wrong argument keeps its own error instead of becoming a
    // RuntimeError.
    const auto [clusterUuid] = Read<std::string>(arguments);
    Ref<PexaConfigGeneration> generation;
    try {
        const PyCppArdel::InterpreterUnlock unlock;
        GetModule().provider->GetConfigGeneration(generation, clusterUuid);
    } catch (const std::exception& e) {
        // `unlock` is destroyed before the handler starts, so the lock is held again when the
        // error is set.
        PyErr_SetString(PyExc_RuntimeError, e.what());
        return nullptr;
    }
    // Scripts expect both numbers as unsigned, although the API's type declares them as signed.
    return Py_BuildValue("{s:s,s:K,s:K}", "saldUuid", generation->saldUuid.c_str(), "genNum",
                         static_cast<unsigned long long>(generation->genNum), "genTime",
                         static_cast<unsigned long long>(generation->genTime));
}

PyObject* PyUpdateConfigGeneration(PyObject* arguments) {
    // None is rejected here, because the code below dereferences `generation` without a check. The
    // uuid is copied into a std::string, so it stays valid while the lock is released.
    const auto [generation, clusterUuid] = Read<Required<PexaConfigGeneration>, std::string>(arguments);
    {
        const PyCppArdel::InterpreterUnlock unlock;
        // Logged before the update, so the requested values are recorded even if the update
        // throws.
        GetModule().logger->Log(Welmo::LEVEL_INFO, "Update config generation to : %1, clusterUuid: %2",
                                SkipUnsetFormatter(generation.Get()), clusterUuid);
        GetModule().provider->UpdateConfigGeneration(generation->saldUuid, generation->genNum, generation->genTime,
                                                     clusterUuid);
    }
    Py_RETURN_NONE;
}

}  // namespace PyPexa
