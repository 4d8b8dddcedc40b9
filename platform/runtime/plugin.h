#pragma once

#include <cstdint>
#include <string>

#include "platform/runtime/object.h"

namespace Welmo::Service {

/// A service that a shared library adds to the process. The process calls InitPlugin(), StartPlugin() and StopPlugin()
/// in this order, each once.
class Plugin : public virtual Object {
public:
    virtual std::string GetName() const = 0;
    virtual std::uint32_t GetMajorVersion() const = 0;
    virtual std::uint32_t GetMinorVersion() const = 0;
    /// Throws if the plug-in can't be used. In that case, the process continues without it.
    virtual void InitPlugin() = 0;
    virtual void StartPlugin() = 0;
    /// Returns false if a part of the service is still running.
    virtual bool StopPlugin() = 0;
};

/// A function that creates a plug-in. The plug-in's library exports it with C linkage, and its name is the plug-in's
/// name followed by "PluginEntry". The caller must release one reference to the plug-in. The first two arguments have
/// no meaning.
using PluginEntry = void(void*, void*, Plugin** plugin);

}  // namespace Welmo::Service
