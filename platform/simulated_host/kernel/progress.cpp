#include "platform/kernel_control/progress.h"

#include <map>
#include <memory>
#include <numeric>

#include "platform/kernel_control/info_disk.h"
#include "platform/runtime/thread.h"

namespace HostCtl::Pexa {

void SequentialProgressStep::Report(int percent) const {
    if (_progress.task.empty()) return;
    Welmo::System::RunGuarded("disk operation progress", [&] {
        KelmCtl::Pexa::PexaInfoDisk::diskOpProgFun(_progress.task, static_cast<int>(_progress.count),
                                                   static_cast<int>(_index), percent);
    });
}

namespace {

/// The progress steps of all running kernel calls, by id. Other threads use the id to report progress for a call.
struct ReportedSteps {
    struct Step {
        explicit Step(const SequentialProgressStep& given) : report(given) {}
        const SequentialProgressStep report;
        // Held while another thread reports progress, so that the kernel call can't return in the meantime.
        Welmo::System::MutexValue lock;
        bool isOver GUARDED_BY(lock) = false;
    };

    Welmo::System::MutexValue lock;
    int last GUARDED_BY(lock) = 0;
    std::map<int, std::shared_ptr<Step>> steps GUARDED_BY(lock);

    static ReportedSteps& Get() {
        // Never destroyed, because other threads may still report progress at exit.
        static auto& all = *new ReportedSteps;
        return all;
    }
    std::shared_ptr<Step> Find(int id) {
        const Welmo::System::ScopedLock guard(lock);
        const auto found = steps.find(id);
        return found != steps.end() ? found->second : nullptr;
    }
};

}  // namespace

ReportedStep::ReportedStep(const SequentialProgressStep& step) {
    ReportedSteps& all = ReportedSteps::Get();
    const Welmo::System::ScopedLock guard(all.lock);
    _id = ++all.last;
    all.steps[_id] = std::make_shared<ReportedSteps::Step>(step);
}

ReportedStep::~ReportedStep() {
    ReportedSteps& all = ReportedSteps::Get();
    const std::shared_ptr<ReportedSteps::Step> step = all.Find(_id);
    {
        const Welmo::System::ScopedLock guard(step->lock);
        step->isOver = true;
    }
    const Welmo::System::ScopedLock guard(all.lock);
    all.steps.erase(_id);
}

void ParallelProgress::UpdateWholeProgress(std::size_t child, int percent) {
    {
        const Welmo::System::ScopedLock guard(_lock);
        _percents.at(child) = percent;
    }
    const std::shared_ptr<ReportedSteps::Step> step = ReportedSteps::Get().Find(_callData.id);
    if (!step) return;
    const Welmo::System::ScopedLock guard(step->lock);
    if (!step->isOver) step->report.Report(GetWholePercent());
}

int ParallelProgress::GetWholePercent() const {
    const Welmo::System::ScopedLock guard(_lock);
    if (_percents.empty()) return 100;
    return std::accumulate(_percents.begin(), _percents.end(), 0) / static_cast<int>(_percents.size());
}

}  // namespace HostCtl::Pexa
