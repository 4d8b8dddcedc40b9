#include "perfquery/interceptor.h"

#include <algorithm>
#include <ranges>
#include <string_view>
#include <vector>

#include "perfquery/environment.h"
#include "perfquery/result_document.h"
#include "platform/interpreter_bridge/py_errors.h"
#include "platform/interpreter_bridge/py_mo_manager.h"
#include "platform/interpreter_bridge/py_values.h"
#include "platform/object_framework/activation.h"
#include "types/kor/cluster/performance_interfaces.h"

namespace PexaPerfQuery {

using Ardel::Any;
using PyCppArdel::CheckPy;
using PyCppArdel::PyCallable;
using PyCppArdel::PyRef;
using Welmo::Ref;

namespace {

/// Returns true if the query is for all entities of a type, such as "host:*". In queries from API clients, a star
/// within a name, as in "host:a*", is an ordinary character. In queries from scripts, every id with a star is a
/// wildcard.
bool IsWildcard(const Kor::Cluster::PexaPerfQuerySpec* query) {
    std::vector<std::string_view> parts;
    for (const auto part : std::views::split(std::string_view(query->entityRefId), ':')) {
        if (!part.empty()) parts.emplace_back(part.begin(), part.end());
    }
    return parts.size() == 2 && parts[1] == "*";
}

/// Calls the script's function. Returns the paths of the result documents, or null if the function returned None.
Ref<Ardel::Array<std::string>> CallScript(const PyCallable& callable, const std::vector<Ref<Any>>& arguments) {
    const Ardel::Activation* activation = Ardel::GetCurrentActivation();
    const PyCppArdel::PyCppThread::ScopedRequest request(activation != nullptr ? activation->GetRequestContext()
                                                                               : nullptr);
    const PyRef queries(PyObject_FromArdelAny(arguments[0].Get()));
    const PyRef cluster(PyObject_FromArdelAny(arguments[1].Get()));
    const PyRef both(CheckPy(PyTuple_Pack(2, queries.Get(), cluster.Get())));
    const PyRef returned = PyCppArdel::CallFunction(callable.Get(), both.Get());
    CheckPy(returned.Get());
    return PyCppArdel::As<Ardel::Array<std::string>>(returned.Get());
}

/// Handles the query if it contains a wildcard. Otherwise returns false, and the performance manager handles it.
bool AnswerWildcardQuery(const PyCallable& callable, const std::vector<Ref<Any>>& arguments, Ref<Any>& result) {
    const auto* queries = Ardel::NarrowAnyTo<Ardel::DataArray<Kor::Cluster::PexaPerfQuerySpec>>(arguments[0].Get());
    if (queries == nullptr) return false;
    const auto wildcard = std::find_if(queries->begin(), queries->end(), IsWildcard);
    if (wildcard == queries->end()) return false;
    Log().Log(Welmo::LEVEL_VERBOSE, "wildcard query: %1", wildcard->entityRefId);

    const Ref<Ardel::Array<std::string>> paths = CallScript(callable, arguments);
    const Ref<EntityArray> merged(new EntityArray);
    if (paths) {
        for (const std::string& path : *paths) {
            const Ref<EntityArray> entities = TakeResultDocument(path);
            if (!entities) continue;
            for (auto* entity : *entities) merged->push_back(entity);
        }
    }
    result = merged;
    return true;
}

}  // namespace

void InterceptQueryPexaPerf(const PyCallable& callable) {
    Ardel::ManagedMethod* method =
        Ardel::GetMoType<Kor::Cluster::PexaPerformanceManager>()->GetWsdlMethod("PexaPerfQueryPerf");
    PyCppArdel::PyMoManager::Instance()->RegisterInterceptor(
        "pexa-performance-manager", method,
        [callable](Ardel::MoRef*, Ardel::ManagedMethod*, std::vector<Ref<Any>>& arguments, Ref<Any>& result) {
            return AnswerWildcardQuery(callable, arguments, result);
        });
}

}  // namespace PexaPerfQuery
