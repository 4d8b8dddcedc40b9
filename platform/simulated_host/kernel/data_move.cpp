/*
 * Simulates a data evacuation as a series of steps on the caller's thread. Run() calls MoveData(),
 * which alternates between RunStep(), where the directory entry is updated, and Wait(), where time
 * passes. The directory entry is also the channel for cancellation: once it no longer says that
 * data is moving, the loop ends and CleanUp() removes it. Errors travel as exceptions, while
 * _failure holds the fields that RecordFailure() then writes into the entry.
 */
#include "platform/simulated_host/kernel/data_move.h"

#include <algorithm>
#include <boost/json.hpp>

#include "platform/directory/decommission_phase.h"
#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_json.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/clock.h"
#include "platform/simulated_host/entries.h"
#include "platform/simulated_host/kernel/operation.h"

namespace KelmCtl::Pexa {

namespace json = boost::json;
using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Lib::Pexa::PexaStorageException;
using HostCtl::Pexa::SequentialProgressStep;
using SimulatedHost::Host;
using SimulatedHost::World;

namespace {

constexpr int64_t kSecond = 1'000'000;
constexpr const char* kRecord = "QuilmDecomStateEntry";

// An interrupted sleep counts as a failure and not as a cancellation, so Run() leaves an entry
// with an error.
void Sleep(int64_t micros) {
    if (!Welmo::Clock::Sleep(micros)) {
        throw PexaCtlException("The data evacuation was stopped because the process is shutting down");
    }
}

}  // namespace

void DataMove::Run(const SequentialProgressStep& step, const World::Change& change) {
    // The general error for exceptions that bring no fields of their own, such as one from Sleep()
    // or from the progress report. A refused plan or a failed gate replaces it.
    _failure = SimulatedHost::DescribeFailure(KELM_FAILURE);
    try {
        if (MoveData(step, change)) return;
        CleanUp();
    } catch (...) {
        RecordFailure();
        throw;
    }
    // Thrown outside the try block, because RecordFailure() would otherwise recreate the entry
    // that CleanUp() has just deleted.
    throw PexaStorageException("The data evacuation of disk " + _name + " was canceled", _name);
}

bool DataMove::MoveData(const SequentialProgressStep& step, const World::Change& change) {
    const int64_t tenth = World::Get().Read()->evacuationSeconds * kSecond / 10;
    // With 100 s in total, a tenth is 10 s and the steps are 0, 10, ..., 100. With a duration of
    // 0, the loop goes from 0 straight to 100, still passing the gate twice.
    for (int percent = 0;; percent = tenth > 0 ? percent + 10 : 100) {
        if (!RunStep(percent, change)) return false;
        if (percent > 0) step.Report(percent);
        if (percent == 100) return true;
        if (!Wait(tenth)) return false;
    }
}

bool DataMove::RunStep(int percent, const World::Change& change) {
    EnterStep();
    bool isStopped = false;
    World::Get().Apply([&](Host& state) {
        // Step 0 writes the first entry, so it ignores what an earlier evacuation left there.
        // Later steps check inside Apply(), so that they don't overwrite a cancel request.
        isStopped = percent > 0 && !IsMoving(state);
        if (isStopped) return;
        // Planned anew in each step, so that space lost since the last step is noticed before any
        // data moves.
        const SimulatedHost::EvacuationPlan plan = SimulatedHost::PlanEvacuation(state, {_disk}, _mode);
        json::object record = SimulatedHost::DescribeProgress(plan, static_cast<uint64_t>(percent));
        record["decomJobType"] = static_cast<uint32_t>(_mode);
        if (plan.IsRefused()) {
            // The exception leaves before Write(), so the record is kept here for RecordFailure().
            _failure = record;
            throw PexaStorageException("The data on disk " + _name + " can't be evacuated: " + WriteAuditReport(plan),
                                       _name);
        }
        if (percent < 100) return Write(state, record);
        // The data leaves the disk before the caller's change is applied. Both happen in the same
        // Apply() call as the check for a cancellation.
        SimulatedHost::Evacuate(state, plan);
        change(state);
        SimulatedHost::DeleteOwnEntry(state, QUILM_TYPE_DISK_DECOM_STATE, _disk);
    });
    return !isStopped;
}

bool DataMove::Wait(int64_t micros) const {
    // Sleeps at most one second at a time to notice a cancellation early: 2.5 s become 1 s, 1 s
    // and 0.5 s, each followed by a check.
    for (int64_t left = micros; left > 0; left -= kSecond) {
        Sleep(std::min(left, kSecond));
        if (!IsMoving(*World::Get().Read())) return false;
    }
    return true;
}

void DataMove::CleanUp() {
    EnterStep();
    // Written without looking at the old entry, so the cleanup is visible even if the entry was
    // deleted to cancel the evacuation.
    World::Get().Apply([&](Host& state) { Write(state, {{"decomState", DECOM_CLEANING_UP}}); });
    Sleep(World::Get().Read()->cleanupSeconds * kSecond);
    EnterStep();
    World::Get().Apply([&](Host& state) { SimulatedHost::DeleteOwnEntry(state, QUILM_TYPE_DISK_DECOM_STATE, _disk); });
}

void DataMove::EnterStep() {
    // If the gate throws instead of returning a status, _failure keeps its previous fields.
    const int64_t status = Welmo::CallGate::Enter("Actor", "DISK_DECOM_STATE");
    if (status == KELM_OK) return;
    _failure = SimulatedHost::DescribeFailure(status);
    throw PexaStorageException("The data evacuation of disk " + _name + " failed with status " + std::to_string(status),
                               _name);
}

void DataMove::RecordFailure() const {
    try {
        World::Get().Apply([&](Host& state) { Write(state, _failure); });
    } catch (const std::exception& e) {  // only logged, because the caller throws the original exception
        LogLibraryLine(Welmo::LEVEL_ERROR, "Failed to update the directory entry of disk " + _disk + ": " + e.what());
    }
}

bool DataMove::IsMoving(const Host& state) const {
    const SimulatedHost::WrittenEntry* entry = SimulatedHost::FindOwnEntry(state, QUILM_TYPE_DISK_DECOM_STATE, _disk);
    // A missing entry and any other phase both count as canceled.
    return entry != nullptr && PayloadToJson(kRecord, SimulatedHost::GetPayload(*entry))["decomState"] ==
                                   static_cast<uint32_t>(DECOM_MOVING_DATA);
}

void DataMove::Write(Host& state, const json::object& fields) const {
    SimulatedHost::WriteOwnEntry(state, QUILM_TYPE_DISK_DECOM_STATE, _disk, ChangePayload(kRecord, {}, fields));
}

}  // namespace KelmCtl::Pexa
