#pragma once

#include <cstdint>
#include <string>

#include "platform/runtime/object.h"

namespace Welmo::Service {

/// A service that a library brings into the process. The three steps run one after the other, each once.
class Plugin : public virtual Object {
public:
    virtual std::string GetName() const = 0;
    virtual std::uint32_t GetMajorVersion() const = 0;
    virtual std::uint32_t GetMinorVersion() const = 0;
    /// After a failure, which it throws, the plug-in is left out.
    virtual void InitPlugin() = 0;
    virtual void StartPlugin() = 0;
    /// False when something of the service goes on.
    virtual bool StopPlugin() = 0;
};

/// What a plug-in's library exports, with C linkage, as its name followed by "PluginEntry". It makes the plug-in, with
/// one reference for the caller. The first two arguments have no meaning yet.
using PluginEntry = void(void*, void*, Plugin** plugin);

}  // namespace Welmo::Service
