// What the programs that hold a host agent have in common: their start, their interpreter and their end.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

namespace HostAgent {

/// The folder of this program's libraries and scripts, beside that of the program.
std::filesystem::path GetLibraryFolder();

/// Starts the application with this configuration, lets `serve` do the program's work, and ends the application.
/// SIGTERM and SIGINT ask it to stop; what has not ended 30 s later is ended, and the program has failed. Returns the
/// exit code, which is that of `serve`; what a start or `serve` throws goes to standard error and to the log, and the
/// program has failed.
int RunDaemon(const std::string& name, const std::string& configFile, const std::function<int()>& serve);

/// Starts the interpreter, which finds the modules of the library folder first, and the bridge. This thread holds the
/// interpreter lock afterwards. With a script, and its arguments, `Py_RunMain` runs that as the main program. Throws
/// NotInitializedException with the reason. Scripts can start other programs, but not fork.
void StartInterpreter(const std::vector<std::string>& script = {});

}  // namespace HostAgent
