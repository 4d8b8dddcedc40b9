#pragma once

#include "platform/runtime/log.h"
#include "platform/runtime/plugin.h"

namespace PexaMgmt {

struct PluginVersion {
    std::uint32_t major;
    std::uint32_t minor;
    std::uint32_t patch;
};

/// Base class for plug-ins of the storage product. It creates a logger with the plug-in's name, and logs when the
/// plug-in has been initialized, started and stopped. Derived classes do the actual work in OnInit(), OnStart() and
/// OnStop().
class SvcPlugin : public Welmo::Service::Plugin, public Welmo::ObjectImpl {
public:
    /// `name` isn't copied, so it must stay valid as long as the plug-in exists.
    SvcPlugin(const char* name, const PluginVersion& version) : _name(name), _version(version) {}

    std::string GetName() const override { return _name; }
    std::uint32_t GetMajorVersion() const override { return _version.major; }
    std::uint32_t GetMinorVersion() const override { return _version.minor; }
    /// Throws NotInitializedException if no logger can be created, and any exception that OnInit() throws.
    void InitPlugin() override;
    void StartPlugin() override;
    bool StopPlugin() override;

protected:
    virtual void OnInit() {}
    virtual void OnStart() {}
    /// Returns false if a part of the service is still running.
    virtual bool OnStop() { return true; }

    /// Returns null until InitPlugin() has been called.
    Welmo::Service::Logger* GetLogger() const { return _logger.Get(); }

private:
    const char* const _name;
    Welmo::Ref<Welmo::Service::Logger> _logger;
    const PluginVersion _version;
};

}  // namespace PexaMgmt
