// pexamgmtd: the management daemon. It embeds the interpreter and runs the script that serves the product's objects.
#include <Python.h>
#include <signal.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/host_agent/agent.h"
#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/driven_clock.h"

namespace {

namespace Service = Welmo::Service;
using std::filesystem::path;

struct Options {
    std::string config = "/etc/orvanta/pexa/pexamgmt-config.xml";
    std::string script;
    std::vector<std::string> scriptArguments;
    bool drivenClock = false;
};

/// Everything after the options is the script's.
Options ReadOptions(int argc, char** argv) {
    Options options;
    int i = 1;
    for (; i < argc; i++) {
        const std::string_view option = argv[i];
        if (option == "--driven-clock") {
            options.drivenClock = true;
        } else if ((option == "--config" || option == "--script") && i + 1 < argc) {
            (option == "--config" ? options.config : options.script) = argv[++i];
        } else {
            break;
        }
    }
    options.scriptArguments.assign(argv + i, argv + argc);
    return options;
}

path FindInstallation() { return std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path(); }

void RequestStop(int) { Service::GetApp()->RequestStop(); }

/// Runs the script as the interpreter's main program and returns its exit code.
int RunScript(const Options& options, const path& installation) {
    PyConfig config;
    PyConfig_InitPythonConfig(&config);
    config.install_signal_handlers = 0;
    config.write_bytecode = 0;
    config.parse_argv = 0;
    const auto toWide = [](const std::string& text) {
        const std::unique_ptr<wchar_t, decltype(&PyMem_RawFree)> wide(Py_DecodeLocale(text.c_str(), nullptr),
                                                                      &PyMem_RawFree);
        return std::wstring(wide.get());
    };
    PyConfig_SetString(&config, &config.run_filename, toWide(options.script).c_str());
    PyWideStringList_Append(&config.argv, toWide(options.script).c_str());
    for (const std::string& argument : options.scriptArguments) {
        PyWideStringList_Append(&config.argv, toWide(argument).c_str());
    }
    const PyStatus status = Py_InitializeFromConfig(&config);
    PyConfig_Clear(&config);
    if (PyStatus_Exception(status)) {
        std::fprintf(stderr, "pexamgmtd: no interpreter: %s\n", status.err_msg);
        return EXIT_FAILURE;
    }
    const PyCppArdel::PyRef modules(PyUnicode_DecodeFSDefault((installation / "lib").c_str()));
    PyList_Insert(PySys_GetObject("path"), 0, modules.Get());
    if (!PyCppArdelLib_Init()) return EXIT_FAILURE;
    return Py_RunMain();
}

}  // namespace

int main(int argc, char** argv) {
    Options options = ReadOptions(argc, argv);
    const path installation = FindInstallation();
    if (options.script.empty()) options.script = (installation / "lib/pexaperfsvc.py").string();
    try {
        const std::unique_ptr<Welmo::Test::DrivenClock> clock(
            options.drivenClock ? new Welmo::Test::DrivenClock(1'700'000'000'000'000) : nullptr);
        const auto config = Service::CreateXmlFileConfig(options.config);
        config->Load();
        Service::SetAppInfo("pexamgmtd", "9.0.0.0", "", 0);
        Service::InitApp(config.Get());
        Ardel::InitializeStaticTypes();
        signal(SIGTERM, &RequestStop);
        signal(SIGINT, &RequestStop);
        signal(SIGPIPE, SIG_IGN);

        HostAgent::Agent agent(&HostAgent::GetHostInventory());
        agent.Attach();
        const int code = RunScript(options, installation);
        Ardel::GetAdapterServer()->Stop();
        agent.Stop();
        if (!Service::GetApp()->Shutdown()) {
            // Threads that are still busy would meet destroyed objects.
            Service::FlushLog();
            std::fflush(nullptr);
            _exit(code);
        }
        return code;
    } catch (const std::exception& e) {
        std::fprintf(stderr, "pexamgmtd: %s\n", e.what());
        if (Service::IsAppInitialized())
            Service::GetApp()->GetLogger()->Log(Welmo::LEVEL_ERROR, "The start failed: %1", e);
        Service::FlushLog();
        return EXIT_FAILURE;
    }
}
