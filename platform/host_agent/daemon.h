// Starts and stops the daemons that contain a host agent: the management daemon and `quayd`.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

namespace HostAgent {

/// Returns the folder that contains this program's libraries and scripts. It is called "lib", and is next to the folder
/// that contains the program.
std::filesystem::path GetLibraryFolder();

/// Runs a daemon: starts the application with this configuration file, calls `serve`, and shuts the application down
/// when `serve` returns. Returns the exit code from `serve`. If the start or `serve` throws an exception, prints and
/// logs it, and returns EXIT_FAILURE. If some work is still running 10 s after the shutdown began, exits the process
/// instead of returning.
///
/// SIGTERM and SIGINT ask the application to stop. If the process is still running 30 s later, it exits with
/// EXIT_FAILURE.
int RunDaemon(const std::string& name, const std::string& configFile, const std::function<int()>& serve);

/// Starts the Python interpreter and the interpreter bridge. When this function returns, the calling thread holds the
/// interpreter lock. Throws NotInitializedException if the start fails.
///
/// `script` contains the file name and the arguments of a script that `Py_RunMain` will run. It may be empty. Scripts
/// look for modules in their own folder first, and then in the library folder. They can start other programs, but they
/// can't fork.
void StartInterpreter(const std::vector<std::string>& script = {});

}  // namespace HostAgent
