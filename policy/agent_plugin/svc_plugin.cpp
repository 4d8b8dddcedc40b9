/*
 * Wraps the hooks of derived plug-ins with logging. InitPlugin() has to come first, because it
 * creates the logger that the other two methods use unchecked.
 */
#include "policy/agent_plugin/svc_plugin.h"

#include "platform/runtime/exception.h"

namespace PexaMgmt {

void SvcPlugin::InitPlugin() {
    _logger = Welmo::Service::CreateLogger(_name);
    if (!_logger) throw Welmo::NotInitializedException("Not initialized");
    // Runs after the logger is created, so OnInit() can already use GetLogger().
    OnInit();
    _logger->Log(Welmo::LEVEL_INFO, "%1 (Version %2.%3.%4: %5 %6) has been initialized.", _name, _version.major,
                 _version.minor, _version.patch, __DATE__, __TIME__);
}

void SvcPlugin::StartPlugin() {
    OnStart();
    _logger->Log(Welmo::LEVEL_INFO, "%1 was started.", _name);
}

bool SvcPlugin::StopPlugin() {
    const bool isStopped = OnStop();
    _logger->Log(Welmo::LEVEL_INFO, "%1 was stopped.", _name);
    return isStopped;
}

}  // namespace PexaMgmt
