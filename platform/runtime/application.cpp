#include "platform/runtime/application.h"

#include <malloc.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdint>

#include "platform/runtime/log_sinks.h"
#include "platform/runtime/scheduler.h"
#include "platform/runtime/thread.h"

namespace Welmo::Service {

namespace {
std::atomic<Application*> sApplication{nullptr};
std::mutex sInitLock;

/// Makes the allocator keep freed memory instead of returning it to the system. Many operations take less time than
/// requesting the memory again.
void KeepFreedMemory() {
    constexpr int kMaxKept = 32 << 20;  // in bytes, for each of the allocator's arenas
    mallopt(M_MMAP_THRESHOLD, kMaxKept);
    mallopt(M_TRIM_THRESHOLD, kMaxKept);
}
}  // namespace

Application::Application(Config* config) : _config(config), _stopEvent(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
    if (_stopEvent < 0) throw Exception("Can't create the event that stops the application");
}

Application::~Application() { close(_stopEvent); }

void Application::Register(const std::string& name, Object* object) {
    std::lock_guard guard(_lock);
    _objects[name].emplace_back(object);
}

void Application::Unregister(const std::string& name, const Object* object) {
    Ref<Object> released;  // destroyed after the lock is released, because the destructor may call Find()
    std::lock_guard guard(_lock);
    const auto found = _objects.find(name);
    if (found == _objects.end()) return;
    std::vector<Ref<Object>>& held = found->second;
    for (std::size_t i = held.size(); i-- > 0;) {
        if (object != nullptr && held[i].Get() != object) continue;
        released.Swap(held[i]);
        held.erase(held.begin() + static_cast<std::ptrdiff_t>(i));
        break;
    }
    if (held.empty()) _objects.erase(found);
}

Ref<Object> Application::Find(const std::string& name) const {
    std::lock_guard guard(_lock);
    const auto found = _objects.find(name);
    return found != _objects.end() ? found->second.back() : Ref<Object>();
}

void Application::RequestStop() {
    constexpr unsigned kStopSeconds = 30;
    const int error = errno;  // a signal handler must not change errno for the code that it interrupts
    if (!_isStopping.exchange(true) && !System::Scheduler::IsSimulated()) alarm(kStopSeconds);
    const std::uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = write(_stopEvent, &one, sizeof(one));
    errno = error;
}

void Application::WaitForStop() {
    System::ExternalWait wait(System::ExternalWait::Stop);
    // Check for signals regularly, because a signal that arrives just before poll() doesn't interrupt it.
    constexpr int kLookForSignalsMillis = 1000;
    pollfd event{_stopEvent, POLLIN, 0};
    while (true) {
        const int result = poll(&event, 1, kLookForSignalsMillis);
        if (result > 0 || (result < 0 && errno != EINTR)) return;
        System::CheckForInterrupt();
    }
}

bool Application::Shutdown() { return _pool.Shutdown(); }

bool IsAppInitialized() { return GetApp() != nullptr; }

void InitApp(Config* config) {
    std::lock_guard guard(sInitLock);
    if (IsAppInitialized()) return;
    KeepFreedMemory();
    StartConfiguredLog(config->GetRoot()->GetSection("log"));
    auto* application = new Application(config);
    application->IncRef();  // never destroyed, because threads may still use it while the process ends
    sApplication = application;
}

Application* GetApp() { return sApplication.load(std::memory_order_acquire); }

}  // namespace Welmo::Service
