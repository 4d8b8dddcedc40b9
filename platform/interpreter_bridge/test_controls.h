// Lets the scripts of tests and demos control the simulated host: `ardelbridge.control(name, **arguments)` calls the
// C++ function that is registered here under this name. Code that simulates a part of the host registers such
// functions, called controls. A real host has none.
#pragma once

#include <functional>
#include <map>
#include <string>

#include "platform/object_framework/any.h"

namespace PyCppArdel {

using ControlArguments = std::map<std::string, Welmo::Ref<Ardel::Any>>;
/// A function that scripts can call by its name. It runs without the interpreter lock. The script gets its result, or
/// the exception that it throws.
using Control = std::function<Welmo::Ref<Ardel::Any>(const ControlArguments& arguments)>;

/// Registers a control. Replaces an existing control of the same name. A null `control` removes the existing one.
void RegisterControl(const std::string& name, Control control);
/// Calls a control. Throws NotFoundException if there is none with this name. The exception's message lists all names.
Welmo::Ref<Ardel::Any> CallControl(const std::string& name, const ControlArguments& arguments);

}  // namespace PyCppArdel
