#include "platform/simulated_host/resync.h"

#include <algorithm>
#include <limits>
#include <map>
#include <utility>

#include "platform/kernel_control/exceptions.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/objects.h"

namespace SimulatedHost {

namespace {

constexpr int64_t kSecond = 1'000'000;

void RefuseFailure(KELM_ReturnStatus failure) {
    if (failure != KELM_OK) {
        throw HostCtl::Lib::Pexa::PexaCtlException("The storage kernel failed with status " + std::to_string(failure));
    }
}

}  // namespace

Steps ListResyncSteps(const Host& state) {
    if (GetFirstCluster(state) == nullptr || ListSyncingDisks(state).empty()) return {};
    return {{"", {state.resyncCount, state.resyncRate != 0 ? kSecond : 0}}};
}

void TakeResyncStep(Host& state, const std::string&, KELM_ReturnStatus failure) {
    RefuseFailure(failure);
    const uint64_t rate = state.resyncRate != 0 ? state.resyncRate : std::numeric_limits<uint64_t>::max();
    std::map<std::string, uint64_t> left;  // bytes that each disk can still receive in this second
    const DataDisks present = ListDataDisks(state);
    for (Object& object : state.objects) {
        for (Copy& copy : object.copies) {
            if (!IsSyncing(state, object, copy, present)) continue;
            uint64_t& bytes = left.try_emplace(copy.disk, rate).first->second;
            const uint64_t taken = std::min(bytes, copy.bytesToSync);
            bytes -= taken;
            copy.bytesToSync -= taken;
            if (copy.bytesToSync == 0) copy = {.disk = copy.disk};
        }
    }
    ++state.resyncCount;
}

Steps ListMoveSteps(const Host& state) {
    Steps steps;
    if (GetFirstCluster(state) == nullptr) return steps;
    for (const Object& object : state.objects) {
        if (object.move != 0) steps[std::to_string(object.move)] = {object.move, state.moveSeconds * kSecond};
    }
    return steps;
}

void TakeMoveStep(Host& state, const std::string& name, KELM_ReturnStatus failure) {
    RefuseFailure(failure);
    for (Object& object : state.objects) {
        if (std::to_string(object.move) == name) object.owner = std::exchange(object.nextOwner, "");
    }
}

}  // namespace SimulatedHost
