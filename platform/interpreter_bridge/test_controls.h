// What scenario scripts can do to the simulated host, `ardelbridge.control(name, **arguments)`. Whoever simulates
// something registers its controls here; a real host has none.
#pragma once

#include <functional>
#include <map>
#include <string>

#include "platform/object_framework/any.h"

namespace PyCppArdel {

using ControlArguments = std::map<std::string, Welmo::Ref<Ardel::Any>>;
/// Called without the interpreter lock. What it returns, or throws, reaches the script.
using Control = std::function<Welmo::Ref<Ardel::Any>(const ControlArguments& arguments)>;

/// Registering a name again replaces.
void RegisterControl(const std::string& name, Control control);
/// Throws NotFoundException, which names the known ones, for an unknown name.
Welmo::Ref<Ardel::Any> CallControl(const std::string& name, const ControlArguments& arguments);

}  // namespace PyCppArdel
