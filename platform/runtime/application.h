// Application: the running process, with its configuration, log and thread pool, and the objects that other code can
// find by name.
#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "platform/runtime/config.h"
#include "platform/runtime/log.h"
#include "platform/runtime/object.h"
#include "platform/runtime/thread_pool.h"

namespace Welmo::Service {

/// All functions are thread-safe.
class Application : public ObjectImpl {
public:
    explicit Application(Config* config);
    ~Application() override;

    System::ThreadPool* GetThreadPool() { return &_pool; }
    Logger* GetLogger() const { return Logger::sDefaultLogger; }
    Config* GetConfig() const { return _config.Get(); }

    /// Makes the object available under this name. If several objects have the same name, Find() returns the newest.
    /// The application keeps a reference to each of them until it is unregistered.
    void Register(const std::string& name, Object* object);
    /// Removes `object`, or the newest object with this name if `object` is null.
    void Unregister(const std::string& name, const Object* object = nullptr);
    /// Returns null if no object has this name.
    Ref<Object> Find(const std::string& name) const;

    /// Makes all current and later calls of WaitForStop() return. Never blocks, and can be called from a signal
    /// handler. If the process is still running 30 s later, SIGALRM ends it, unless a simulated clock is installed.
    void RequestStop();
    /// Waits until RequestStop() is called. Signal handlers that scripts have set can run during the wait. If one of
    /// them raises an exception, this function throws InvalidStateException.
    void WaitForStop();
    /// Shuts the thread pool down. Returns false if some work is still running after 10 s.
    bool Shutdown();

private:
    const Ref<Config> _config;
    System::ThreadPool _pool;
    const int _stopEvent;
    std::atomic<bool> _isStopping = false;
    mutable std::mutex _lock;
    std::map<std::string, std::vector<Ref<Object>>> _objects;
};

/// Sets the name and version of the process for the log. The name appears in every line, and the version in the first
/// one. `number` has no effect.
void SetAppInfo(const std::string& name, const std::string& version, const std::string& build, int number);
bool IsAppInitialized();
/// Creates the application, and starts its log. Does nothing if it already exists.
void InitApp(Config* config);
/// Returns null before InitApp() was called.
Application* GetApp();

}  // namespace Welmo::Service

namespace Welmo::System {
/// Does nothing, because the host reports crashes itself.
inline void InstallErrorHandlers() {}
}  // namespace Welmo::System
