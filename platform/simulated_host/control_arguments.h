// Helpers for implementing controls, the functions with which scenario scripts change the simulated host.
#pragma once

#include <boost/json.hpp>
#include <functional>
#include <set>
#include <string>

#include "platform/interpreter_bridge/test_controls.h"
#include "platform/simulated_host/fields.h"

namespace SimulatedHost {

/// The arguments of one call of a control, converted to JSON. Each Take method also removes the argument that it
/// returns, so that TakeRest() returns only the others.
class Arguments {
public:
    explicit Arguments(const PyCppArdel::ControlArguments& arguments);

    bool Has(const char* name) const { return _values.contains(name); }
    boost::json::value Take(const char* name);
    std::string TakeText(const char* name) { return boost::json::value_to<std::string>(Take(name)); }
    std::string TakeText(const char* name, const char* defaultValue) {
        return Has(name) ? TakeText(name) : defaultValue;
    }
    int TakeInt(const char* name, int defaultValue) {
        return Has(name) ? boost::json::value_to<int>(Take(name)) : defaultValue;
    }
    boost::json::object TakeRest() { return std::exchange(_values, {}); }

private:
    boost::json::object _values;
};

using ControlResult = Welmo::Ref<Ardel::Any>;

/// Registers a control that returns a value to the script. `known` contains the names of the accepted arguments. An
/// empty `known` accepts any arguments. If the control throws a std::exception, the script receives a Welmo::Exception.
void RegisterQuery(const std::string& name, const std::set<std::string>& known,
                   const std::function<ControlResult(Arguments&)>& control);
/// Like RegisterQuery(), but for a control that returns nothing.
void RegisterControl(const std::string& name, const std::set<std::string>& known,
                     const std::function<void(Arguments&)>& control);

/// Returns the names in `more` and the names of all fields of the structure T.
template <Record T>
std::set<std::string> FieldNames(std::set<std::string> more) {
    T any;
    VisitFields(any, [&](const char* name, auto&) { more.insert(name); });
    return more;
}

ControlResult MakeTexts(const std::vector<std::string>& texts);

void RegisterDiskControls();
void RegisterClusterControls();
void RegisterObjectControls();
void RegisterSnapshotControls();

}  // namespace SimulatedHost
