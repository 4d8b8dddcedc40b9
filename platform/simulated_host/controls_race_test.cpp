#include "platform/simulated_host/controls.h"

#include <gtest/gtest.h>

#include "platform/host_agent/inventory.h"
#include "platform/interpreter_bridge/test_controls.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/runtime/thread.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/world.h"

namespace SimulatedHost {
namespace {

TEST(ControlsRace, CanSimulateLostEventsWhileAnotherThreadChangesTheHost) {
    const Welmo::Test::RootFolder root;
    HostAgent::GetHostInventory();
    World::Get().Apply([](Host& state) {
        for (const char* cluster : {"c1000000-0000-0000-0000-000000000001", "c2000000-0000-0000-0000-000000000001"}) {
            JoinCluster(state, cluster, WITNESS, "", 1);
        }
    });
    const Welmo::System::Thread changing("changing", [] {
        for (int i = 0; i < 100; i++) World::Get().Apply([](Host& state) { state.formatCount++; });
    });
    for (int i = 0; i < 1000; i++) PyCppArdel::CallControl("loseEvents", {});
}

}  // namespace
}  // namespace SimulatedHost
