/*
 * Sets up the logger and the runtime for the Python module. InitPerfQueryEnv() starts the runtime
 * unless the process already has one, and then initializes the Python bridge. It remembers only
 * success, so a failed attempt is repeated at the next call. It reports its progress through
 * Log(), which creates the logger on first use.
 */
#include "perfquery/environment.h"

#include "platform/interpreter_bridge/interpreter_lock.h"
#include "platform/runtime/application.h"

namespace PexaPerfQuery {

namespace Service = Welmo::Service;
using Service::Logger;

Logger& Log() {
    // The Ref is on the heap and is never deleted, so the destruction of static objects at exit
    // doesn't release the logger.
    static const auto& logger = []() -> Welmo::Ref<Logger>& {
        auto& created = *new Welmo::Ref<Logger>(Logger::CreateLogger(Logger::sDefaultLogger, "PexaPerfQuery"));
        created->Log(Welmo::LEVEL_VERBOSE, "Init logger");
        return created;
    }();
    return *logger;
}

bool InitPerfQueryEnv() {
    static bool isReady = false;  // guarded by the interpreter lock
    if (isReady) return true;
    try {
        if (Service::IsAppInitialized()) {
            Log().Log(Welmo::LEVEL_VERBOSE, "Welmo lib has been initialized");
        } else {
            Service::SetLoggerIdentifier("PexaPerfQuery");
            Service::SetAppInfo("PexaPerfQuery", "6.7", "", 1);
            Service::InitApp(Service::CreateScratchConfig().Get());
            Welmo::System::InstallErrorHandlers();
            Log().Log(Welmo::LEVEL_VERBOSE, "Welmo lib was initialized");
        }
        isReady = PyCppArdelLib_Init();
        if (!isReady) Log().Log(Welmo::LEVEL_ERROR, "Failed to init PyCppArdelLib");
    } catch (const std::exception& e) {
        Log().Log(Welmo::LEVEL_ERROR, "Failed to init welmo lib because: %1", e);
    } catch (...) {
        Log().Log(Welmo::LEVEL_ERROR, "Failed to init with unknown error");
    }
    return isReady;
}

}  // namespace PexaPerfQuery
