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

/// Counts the active jobs of one operation, so that its caller can wait until all of them have ended.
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
    /// Waits until all jobs have ended. If any job failed, throws the exception of the first one.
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

/// A job for one disk. A job that is destroyed before it has run counts as failed. This happens when the process shuts
/// down and discards its queued jobs.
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
    std::exception_ptr _failure =
        std::make_exception_ptr(PexaCtlException("The process was shut down before the disk job could run"));
};

/// Erases a free disk, and waits until it is erased. Calls `report` every second with the progress. Continues if the
/// disk disappears for less than a minute. Throws PexaCtlException if the disk is missing for longer, or if the process
/// is shutting down.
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
            throw PexaCtlException("Disk " + name + " disappeared while it was being erased");
        }
        if (!Welmo::Clock::Sleep(kSecond))
            throw PexaCtlException("The process is shutting down while disk " + name + " is being erased");
    }
}

}  // namespace

void PexaInfoDisk::RunDiskJobs(const std::vector<std::function<void()>>& works) {
    DiskJobs jobs;
    std::exception_ptr refusal;
    try {
        for (const std::function<void()>& work : works) {
            const auto job = std::make_shared<DiskJob>(jobs, work);
            if (_diskOpEnqueuer) {
                _diskOpEnqueuer([job] { job->Run(); });
            } else {
                job->Run();
            }
        }
    } catch (const std::exception&) {
        // The thread pool refuses jobs during shutdown. Jobs that were queued before still use `jobs` and the caller's
        // variables, so wait for them, too.
        refusal = std::current_exception();
    }
    jobs.Wait();
    if (refusal) std::rethrow_exception(refusal);
}

void PexaInfoDisk::TrimDisks(const std::vector<TrimmedDisk>& disks, bool /*full*/, const std::string& task) const {
    std::vector<std::string> names;
    names.reserve(disks.size());
    for (const auto& [name, isCacheDisk] : disks) names.push_back(name);
    EnterGate("PexaInfoDisk.TrimDisks", names);
    const auto start = static_cast<uint64_t>(Welmo::Clock::UtcMicros() / kSecond);
    constexpr int kMaxPercent = 99;
    std::atomic<int> done{0};
    std::vector<std::function<void()>> works;
    const World::Snapshot state = World::Get().Read();
    for (const std::string& name : names) {
        const Disk* disk = SimulatedHost::FindDisk(*state, name);
        if (disk == nullptr || !disk->present) continue;
        works.emplace_back([&] {
            const int percent = ++done * 100 / static_cast<int>(names.size());
            if (!task.empty()) HostCtl::Pexa::PexaInfo::taskProgFun(task, start, std::min(percent, kMaxPercent));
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
