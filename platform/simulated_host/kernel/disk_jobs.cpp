#include <functional>
#include <memory>

#include "platform/kernel_control/info_disk.h"
#include "platform/runtime/clock.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/kernel/operation.h"
#include "platform/simulated_host/sanitize.h"

namespace KelmCtl::Pexa {

using HostCtl::Lib::Pexa::PexaCtlException;
using SimulatedHost::Disk;
using SimulatedHost::Host;
using SimulatedHost::World;

namespace {

constexpr int64_t kSecond = 1'000'000;

/// Jobs that somebody waits for.
class DiskJobs {
public:
    void Begin() {
        const Welmo::System::ScopedLock guard(_lock);
        ++_count;
    }
    void End(const std::exception_ptr& failure) {
        const Welmo::System::ScopedLock guard(_lock);
        --_count;
        if (!_failure) _failure = failure;
        _ended->Broadcast();
    }
    /// Throws what the first one failed with.
    void Wait() {
        Welmo::System::ScopedLock guard(_lock);
        while (_count > 0) _ended->Wait(_lock);
        if (_failure) std::rethrow_exception(_failure);
    }

private:
    Welmo::System::MutexValue _lock;
    const Welmo::Ref<Welmo::System::ConditionVariable> _ended = Welmo::System::SystemFactory::CreateConditionVariable();
    int _count GUARDED_BY(_lock) = 0;
    std::exception_ptr _failure GUARDED_BY(_lock);
};

/// One of them. When the last copy of its function goes without having run, it has failed.
class DiskJob {
public:
    DiskJob(DiskJobs& jobs, std::function<void()> work) : _jobs(jobs), _work(std::move(work)) { _jobs.Begin(); }
    ~DiskJob() { _jobs.End(_failure); }
    DiskJob(const DiskJob&) = delete;
    DiskJob& operator=(const DiskJob&) = delete;

    void Run() {
        try {
            _work();
            _failure = nullptr;
        } catch (const std::exception&) {
            _failure = std::current_exception();
        }
    }

private:
    DiskJobs& _jobs;
    const std::function<void()> _work;
    std::exception_ptr _failure = std::make_exception_ptr(PexaCtlException("The process stops before the disk's turn"));
};

/// Overwrites a free disk to its end. One that is away for less than a minute goes on when it returns.
void Erase(const std::string& name, const std::function<void(int percent)>& report) {
    constexpr int64_t kMaxAbsence = 60 * kSecond;
    World::Get().Apply([&](Host& state) {
        SimulatedHost::BeginErasing(state, SimulatedHost::GetFreeDisk(state, name), SimulatedHost::KERNEL);
    });
    int64_t lastSeen = Welmo::Clock::MonotonicMicros();
    while (true) {
        const World::Snapshot state = World::Get().Read();
        const Disk* disk = SimulatedHost::FindDisk(*state, name);
        const int64_t now = Welmo::Clock::MonotonicMicros();
        if (disk != nullptr && disk->present) {
            lastSeen = now;
            report(SimulatedHost::GetErasingProgress(*disk).percent);
            if (!SimulatedHost::IsBeingErased(*disk)) return;
        } else if (now - lastSeen >= kMaxAbsence) {
            World::Get().Apply(
                [&](Host& host) { SimulatedHost::GetDisk(host, name).erasing = SimulatedHost::ABORTED; });
            throw PexaCtlException("Disk " + name + " is lost");
        }
        if (!Welmo::Clock::Sleep(kSecond)) throw PexaCtlException("The process stops while " + name + " is erased");
    }
}

}  // namespace

void PexaInfoDisk::RunDiskJobs(const std::vector<std::function<void()>>& works) {
    DiskJobs jobs;
    for (const std::function<void()>& work : works) {
        const auto job = std::make_shared<DiskJob>(jobs, work);
        if (_diskOpEnqueuer) {
            _diskOpEnqueuer([job] { job->Run(); });
        } else {
            job->Run();
        }
    }
    jobs.Wait();
}

void PexaInfoDisk::TrimDisks(const std::vector<TrimmedDisk>& disks, bool /*full*/, const std::string& task) const {
    std::vector<std::string> names;
    names.reserve(disks.size());
    for (const auto& [name, isCacheDisk] : disks) names.push_back(name);
    EnterGate("PexaInfoDisk.TrimDisks", names);
    const auto start = static_cast<uint64_t>(Welmo::Clock::UtcMicros() / kSecond);
    constexpr int kMost = 99;
    std::atomic<int> done{0};
    std::vector<std::function<void()>> works;
    const World::Snapshot state = World::Get().Read();
    for (const std::string& name : names) {
        const Disk* disk = SimulatedHost::FindDisk(*state, name);
        if (disk == nullptr || !disk->present) continue;
        works.emplace_back([&] {
            const int percent = ++done * 100 / static_cast<int>(names.size());
            if (!task.empty()) HostCtl::Pexa::PexaInfo::taskProgFun(task, start, std::min(percent, kMost));
        });
    }
    RunDiskJobs(works);
}

void PexaInfoDisk::WipeDisks(const Luns& disks, HostCtl::Pexa::ParallelProgress& progress) const {
    std::vector<std::function<void()>> works;
    works.reserve(disks.size());
    for (size_t i = 0; i < disks.size(); ++i) {
        works.emplace_back([&progress, i, name = disks[i]->name] {
            try {
                EnterGate("PexaInfoDisk.WipeDisks", name);
                Erase(name, [&](int percent) { progress.UpdateWholeProgress(i, percent); });
            } catch (const std::exception& e) {
                throw HostCtl::Lib::Pexa::PexaStorageException(e.what(), name);
            }
        });
    }
    RunDiskJobs(works);
}

}  // namespace KelmCtl::Pexa
