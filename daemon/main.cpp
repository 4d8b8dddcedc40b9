// The management daemon, pexamgmtd. It runs a Python script, which serves the objects that API clients call.
#include <Python.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/host_agent/agent.h"
#include "platform/host_agent/daemon.h"
#include "platform/runtime/simulated_clock.h"

namespace {

struct Options {
    std::string config = "/etc/orvanta/pexa/pexamgmt-config.xml";
    std::vector<std::string> script;        // the path, followed by the script's arguments
    std::optional<int64_t> simulatedClock;  // start time in seconds since 1970
};

/// Runs the daemon on a simulated clock, for tests. "--simulated-clock=60" starts the clock 60 s later than usual. This
/// is useful for a daemon that continues where an earlier one stopped.
constexpr std::string_view kSimulatedClock = "--simulated-clock";

/// Reads the daemon's options. The first argument that isn't one of them begins the script's own arguments.
Options ReadOptions(int argc, char** argv) {
    Options options;
    std::string script;
    int i = 1;
    for (; i < argc; i++) {
        const std::string_view option = argv[i];
        if (option.starts_with(kSimulatedClock)) {
            constexpr int64_t kStart = 1'700'000'000;
            options.simulatedClock = kStart + std::atoll(argv[i] + std::min(option.size(), kSimulatedClock.size() + 1));
        } else if ((option == "--config" || option == "--script") && i + 1 < argc) {
            (option == "--config" ? options.config : script) = argv[++i];
        } else {
            break;
        }
    }
    if (script.empty()) {
        if (i < argc) {
            std::fprintf(stderr,
                         "%s: invalid argument: %s\n"
                         "Usage: %s [--config FILE] [--simulated-clock] [--script FILE [ARGUMENT..]]\n",
                         argv[0], argv[i], argv[0]);
            std::exit(2);
        }
        script = HostAgent::GetLibraryFolder() / "pexaperfsvc.py";
    }
    options.script.assign(argv + i, argv + argc);
    options.script.insert(options.script.begin(), script);
    return options;
}

}  // namespace

int main(int argc, char** argv) {
    const Options options = ReadOptions(argc, argv);
    const std::unique_ptr<Welmo::Test::SimulatedClock> clock(
        options.simulatedClock ? new Welmo::Test::SimulatedClock(*options.simulatedClock * 1'000'000) : nullptr);
    return HostAgent::RunDaemon("pexamgmtd", options.config, [&options] {
        HostAgent::Agent agent(&HostAgent::GetHostInventory());
        agent.Attach();
        HostAgent::StartInterpreter(options.script);
        return Py_RunMain();
    });
}
