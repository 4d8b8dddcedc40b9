#pragma once

#include "platform/runtime/object.h"

namespace Welmo::Service {

/// A service that a library brings into the process. The three steps run one after the other, each once.
class Plugin : public ObjectImpl {
public:
    virtual const char* GetName() const = 0;
    virtual int GetMajorVersion() const = 0;
    virtual int GetMinorVersion() const = 0;
    /// False: the plug-in is left out.
    virtual bool InitPlugin() = 0;
    virtual bool StartPlugin() = 0;
    virtual bool StopPlugin() = 0;
};

}  // namespace Welmo::Service
