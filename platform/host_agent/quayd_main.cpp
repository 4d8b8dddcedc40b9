// The program `quayd`: a host agent that runs as a separate daemon. It serves the objects of its plug-ins, and has no
// devices.
#include <Python.h>

#include <cstdio>
#include <string_view>

#include "platform/host_agent/agent.h"
#include "platform/host_agent/daemon.h"
#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/runtime/application.h"
#include "platform/runtime/on_exit.h"

namespace {

constexpr const char* kSocket = "/var/run/orvanta/quayd.sock";

/// Loads the configured plug-ins. Relative paths are resolved against the folder of the agent's own libraries.
void LoadPlugins(HostAgent::Agent& agent) {
    const auto* plugins = Welmo::Service::GetApp()->GetConfig()->GetRoot()->GetSection("plugins");
    if (plugins == nullptr) return;
    for (const auto& [name, library] : plugins->GetSections()) {
        agent.LoadPlugin(HostAgent::GetLibraryFolder() / library->GetValue());
    }
}

int Serve() {
    HostAgent::StartInterpreter();
    const Welmo::OnExit endInterpreter([] { Py_FinalizeEx(); });
    const PyCppArdel::InterpreterUnlock unlock;
    HostAgent::Agent agent;
    agent.Attach();
    LoadPlugins(agent);
    agent.Listen(kSocket);
    Welmo::Service::GetApp()->WaitForStop();
    return 0;
}

}  // namespace

int main(int argc, char** argv) {
    const bool isConfigGiven = argc == 3 && argv[1] == std::string_view("--config");
    if (argc > 1 && !isConfigGiven) {
        std::fputs("usage: quayd [--config FILE]\n", stderr);
        return 2;
    }
    return HostAgent::RunDaemon("quayd", isConfigGiven ? argv[2] : "/etc/orvanta/pexa/quayd-config.xml", &Serve);
}
