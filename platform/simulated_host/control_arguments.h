// How the controls are written: functions of their arguments as JSON.
#pragma once

#include <boost/json.hpp>
#include <functional>
#include <set>
#include <string>

#include "platform/interpreter_bridge/test_controls.h"
#include "platform/simulated_host/fields.h"

namespace SimulatedHost {

/// The arguments of one call. Each is taken out when it is read.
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

/// Enters a control with these arguments, or with any when none are named. Every failure reaches the script as an
/// exception of the runtime.
void RegisterQuery(const std::string& name, const std::set<std::string>& known,
                   const std::function<ControlResult(Arguments&)>& control);
/// The same without an answer.
void RegisterControl(const std::string& name, const std::set<std::string>& known,
                     const std::function<void(Arguments&)>& control);

/// The names of a structure's fields, and more.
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
