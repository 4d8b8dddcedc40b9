#include "platform/host_agent/daemon.h"

#include <Python.h>
#include <fcntl.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string_view>

#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/exception.h"
#include "platform/runtime/on_exit.h"

namespace HostAgent {

namespace Service = Welmo::Service;

namespace {

pid_t sDaemonPid = 0;

void RequestStop(int signal) {
    if (::getpid() == sDaemonPid) return Service::GetApp()->RequestStop();
    // This process isn't the daemon, but a child process that a script is starting. The signal must end only the child.
    ::signal(signal, SIG_DFL);
    ::raise(signal);
}

void ExitAfterStopTimeout(int) {
    constexpr std::string_view kText =
        "The process did not stop in time, because some of its threads are still running\n";
    [[maybe_unused]] const ssize_t written = ::write(STDERR_FILENO, kText.data(), kText.size());
    ::_exit(EXIT_FAILURE);
}

/// Opens /dev/null for each standard stream that the process was started without. Otherwise, the next files that the
/// daemon opens would become its standard streams, and whatever a script prints would be written to them.
void OpenMissingStreams() {
    int file = -1;
    do {
        file = ::open("/dev/null", O_RDWR);  // gets the lowest free number
    } while (file >= 0 && file <= STDERR_FILENO);
    if (file >= 0) ::close(file);
}

/// Prevents scripts from forking. The child process would inherit the locks that other threads hold at that moment, and
/// would wait for them indefinitely.
int RefuseFork(const char* event, PyObject*, void*) {
    if (event != std::string_view("os.fork") && event != std::string_view("os.forkpty")) return 0;
    PyErr_SetString(PyExc_RuntimeError,
                    "Scripts in a daemon can't fork. Use the module subprocess to start another program");
    return -1;
}

std::wstring ToWide(const std::string& text) {
    const std::unique_ptr<wchar_t, decltype(&PyMem_RawFree)> wide(Py_DecodeLocale(text.c_str(), nullptr),
                                                                  &PyMem_RawFree);
    if (!wide) throw Welmo::NotInitializedException("The Python interpreter can't decode " + text);
    return wide.get();
}

}  // namespace

std::filesystem::path GetLibraryFolder() {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path().parent_path() / "lib";
}

int RunDaemon(const std::string& name, const std::string& configFile, const std::function<int()>& serve) {
    OpenMissingStreams();
    int code = EXIT_FAILURE;
    try {
        const auto config = Service::CreateXmlFileConfig(configFile);
        config->Load();
        Service::SetAppInfo(name, "9.0.0.0", "", 0);
        Service::InitApp(config.Get());
        Ardel::InitializeStaticTypes();
        sDaemonPid = ::getpid();
        signal(SIGTERM, &RequestStop);
        signal(SIGINT, &RequestStop);
        signal(SIGALRM, &ExitAfterStopTimeout);
        signal(SIGPIPE, SIG_IGN);
        signal(SIGXFSZ, SIG_IGN);  // writes beyond the file size limit return an error instead of ending the process
        code = serve();
    } catch (const std::exception& e) {
        std::fprintf(stderr, "%s: %s\n", name.c_str(), e.what());
        if (Service::IsAppInitialized()) {
            Service::GetApp()->GetLogger()->Log(Welmo::LEVEL_ERROR, "The daemon failed: %1", e);
        }
    }
    if (Service::IsAppInitialized() && !Service::GetApp()->Shutdown()) {
        // Exit without destroying any objects, because the threads that are still running may use them.
        std::fflush(nullptr);
        _exit(code);
    }
    return code;
}

void StartInterpreter(const std::vector<std::string>& script) {
    PyConfig config;
    PyConfig_InitPythonConfig(&config);
    const Welmo::OnExit clear([&config] { PyConfig_Clear(&config); });
    config.install_signal_handlers = 0;
    config.write_bytecode = 0;
    config.parse_argv = 0;
    // Without this setting, sys.executable would be the script.
    const std::filesystem::path python = GetLibraryFolder().parent_path() / "bin" / "python";
    PyConfig_SetString(&config, &config.executable, ToWide(python).c_str());
    if (!script.empty()) PyConfig_SetString(&config, &config.run_filename, ToWide(script.front()).c_str());
    for (const std::string& argument : script) PyWideStringList_Append(&config.argv, ToWide(argument).c_str());
    PySys_AddAuditHook(&RefuseFork, nullptr);
    const PyStatus status = Py_InitializeFromConfig(&config);
    if (PyStatus_Exception(status) != 0) {
        throw Welmo::NotInitializedException(std::string("The Python interpreter did not start: ") + status.err_msg);
    }
    const PyCppArdel::PyRef modules(PyUnicode_DecodeFSDefault(GetLibraryFolder().c_str()));
    PyList_Insert(PySys_GetObject("path"), 0, modules.Get());
    if (!PyCppArdelLib_Init()) throw Welmo::NotInitializedException("The interpreter bridge did not start");
}

}  // namespace HostAgent
