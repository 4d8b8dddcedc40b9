// Controls: named functions by which a trial script or a test steers what stands for the host.
#pragma once

#include <functional>
#include <string>

namespace Welmo {

class Controls {
public:
    /// Takes one JSON object, the arguments by name, and answers a JSON value, "null" for none.
    /// What it throws reaches the caller.
    using Function = std::function<std::string(const std::string& arguments)>;

    /// Registering a name again replaces its function. A null function takes the name back.
    static void Register(const std::string& name, Function function);
    /// Throws NotFoundException when no function has this name.
    static std::string Call(const std::string& name, const std::string& arguments);
};

}  // namespace Welmo
