#include "platform/simulated_host/control_arguments.h"

#include "platform/object_framework/array.h"

namespace SimulatedHost {

namespace json = boost::json;

namespace {

json::value ToJson(const Ardel::Any* value) {
    if (const auto* text = dynamic_cast<const Ardel::Primitive<std::string>*>(value)) return text->GetValue().c_str();
    if (const auto* flag = dynamic_cast<const Ardel::Primitive<bool>*>(value)) return flag->GetValue();
    if (const auto* number = dynamic_cast<const Ardel::Primitive<long>*>(value)) return number->GetValue();
    if (const auto* number = dynamic_cast<const Ardel::Primitive<int>*>(value)) return number->GetValue();
    throw Welmo::Exception("The arguments of controls must be strings, integers or booleans");
}

}  // namespace

Arguments::Arguments(const PyCppArdel::ControlArguments& arguments) {
    for (const auto& [name, value] : arguments) _values[name] = ToJson(value.Get());
}

json::value Arguments::Take(const char* name) {
    const auto found = _values.find(name);
    if (found == _values.end()) throw Welmo::Exception(std::string("The argument ") + name + " is missing");
    json::value value = found->value();
    _values.erase(found);
    return value;
}

void RegisterQuery(const std::string& name, const std::set<std::string>& known,
                   const std::function<ControlResult(Arguments&)>& control) {
    PyCppArdel::RegisterControl(name, [=](const PyCppArdel::ControlArguments& given) {
        try {
            for (const auto& argument : given) {
                if (!known.empty() && !known.contains(argument.first)) {
                    throw Welmo::Exception("Control " + name + " has no argument " + argument.first);
                }
            }
            Arguments arguments(given);
            return control(arguments);
        } catch (const Welmo::Throwable&) {
            throw;
        } catch (const std::exception& e) {
            throw Welmo::Exception("Control " + name + ": " + ReasonOf(e));
        }
    });
}

void RegisterControl(const std::string& name, const std::set<std::string>& known,
                     const std::function<void(Arguments&)>& control) {
    RegisterQuery(name, known, [control](Arguments& arguments) -> ControlResult {
        control(arguments);
        return nullptr;
    });
}

ControlResult MakeTexts(const std::vector<std::string>& texts) {
    return new Ardel::Array<std::string>(texts.begin(), texts.end());
}

}  // namespace SimulatedHost
