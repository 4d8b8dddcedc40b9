#include <gtest/gtest.h>

#include <filesystem>

#include "platform/runtime/application.h"
#include "platform/runtime/config.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/runtime/testing/run_together.h"
#include "platform/simulated_host/snapshot_transport.h"
#include "provider/snapshots/snapshot_transport.h"

namespace PexaService {
namespace {

constexpr int kRounds = 50;
constexpr int kSnapshots = 4;

std::string Uuid(int number) { return "5a000000-0000-0000-0000-00000000000" + std::to_string(number); }

TEST(SnapshotTransportRace, EndsEachSyncOnceAndWithCompleteFilesDespiteCancels) {
    const Welmo::Test::RootFolder root;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    const Welmo::Ref<SnapSvcDltTransport> transport(
        new SnapSvcDltTransport(KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo(), Welmo::Service::Logger::sDefaultLogger));
    {
        const Welmo::Test::SimulatedClock clock;
        transport->Create();
        Welmo::Test::SimulatedClock::Settle();
    }
    const std::string text(1000, 'x');
    const auto makeMachine = [&](int number) {
        return SimulatedHost::ProtectedMachine{Uuid(number), {{.path = std::to_string(number), .bytes = text}}};
    };
    const auto startSync = [&](const std::string& snapshot) {
        SimulatedHost::StartSync({.snapshot = snapshot,
                                  .target = "/bvfs/volumes/replicas",
                                  .machines = {makeMachine(0), makeMachine(1), makeMachine(2)},
                                  .maxBytesPerRead = 100});
    };
    Welmo::Test::RunTogether(2 * kSnapshots, [&](int thread) {
        const std::string snapshot = Uuid(thread % kSnapshots);
        for (int round = 0; round < kRounds; ++round) {
            if (thread < kSnapshots) {
                startSync(snapshot);
            } else {
                SimulatedHost::CancelSync(snapshot);
            }
        }
    });
    const Welmo::Test::SimulatedClock clock;
    Welmo::Test::SimulatedClock::Settle();
    startSync(Uuid(0));  // writes files even if all other syncs were canceled early
    Welmo::Test::SimulatedClock::Settle();
    EXPECT_EQ(SimulatedHost::ListFinishedSyncs().size(), kRounds * kSnapshots + 1);
    for (const auto& file :
         std::filesystem::recursive_directory_iterator(Welmo::System::RealPath("/bvfs/volumes/replicas"))) {
        if (!file.is_regular_file()) continue;
        EXPECT_EQ(Welmo::System::ReadFile(file.path()), text) << file.path();
    }
    transport->Stop();
}

}  // namespace
}  // namespace PexaService
