// The process as one application: its configuration, its log, its thread pool, and the objects that it serves by name.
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

/// All members may be called by any thread.
class Application : public ObjectImpl {
public:
    explicit Application(Config* config);
    ~Application() override;

    System::ThreadPool* GetThreadPool() { return &_pool; }
    Logger* GetLogger() const { return Logger::sDefaultLogger; }
    Config* GetConfig() const { return _config.Get(); }

    /// Of several objects under one name the newest is found; the others stay held until they are taken back.
    void Register(const std::string& name, Object* object);
    /// Takes back this object, or the newest of that name.
    void Unregister(const std::string& name, const Object* object = nullptr);
    /// Null when there is none.
    Ref<Object> Find(const std::string& name) const;

    /// Ends WaitForStop, at once or later. Returns at once; may be called in a signal handler. A process that has not
    /// ended 30 s later gets SIGALRM, unless its clock is driven.
    void RequestStop();
    /// Handlers of signals that scripts have set run meanwhile, and may end the wait with an exception.
    void WaitForStop();
    /// Ends the pool. False when something still runs after 10 s.
    bool Shutdown();

private:
    const Ref<Config> _config;
    System::ThreadPool _pool;
    const int _stopEvent;
    std::atomic<bool> _isStopping = false;
    mutable std::mutex _lock;
    std::map<std::string, std::vector<Ref<Object>>> _objects;
};

/// What syslog and the log's first line say of the process.
void SetAppInfo(const std::string& name, const std::string& version, const std::string& build, int number);
bool IsAppInitialized();
/// Starts the log and the pool. The second call does nothing.
void InitApp(Config* config);
/// Null before InitApp.
Application* GetApp();

}  // namespace Welmo::Service

namespace Welmo::System {
/// Without effect: a crash is the host's to report.
inline void InstallErrorHandlers() {}
}  // namespace Welmo::System
