#pragma once

#include "platform/runtime/log.h"
#include "platform/runtime/plugin.h"

namespace PexaMgmt {

struct PluginVersion {
    std::uint32_t major;
    std::uint32_t minor;
    std::uint32_t patch;
};

/// Base of the storage product's plug-ins: a logger of the plug-in's name, and lines in the log around three hooks.
class SvcPlugin : public Welmo::Service::Plugin, public Welmo::ObjectImpl {
public:
    /// The name is kept as it is, not copied.
    SvcPlugin(const char* name, const PluginVersion& version) : _name(name), _version(version) {}

    std::string GetName() const override { return _name; }
    std::uint32_t GetMajorVersion() const override { return _version.major; }
    std::uint32_t GetMinorVersion() const override { return _version.minor; }
    /// Throws NotInitializedException when there is no log to write to, and what the hook throws.
    void InitPlugin() override;
    void StartPlugin() override;
    bool StopPlugin() override;

protected:
    virtual void OnInit() {}
    virtual void OnStart() {}
    /// False when something of the service goes on.
    virtual bool OnStop() { return true; }

    /// Null before InitPlugin.
    Welmo::Service::Logger* GetLogger() const { return _logger.Get(); }

private:
    const char* const _name;
    Welmo::Ref<Welmo::Service::Logger> _logger;
    const PluginVersion _version;
};

}  // namespace PexaMgmt
