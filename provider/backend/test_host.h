// A simulated host, its host agent and the storage backend on it, for tests.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <string>
#include <vector>

#include "platform/host_agent/agent.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/config.h"
#include "platform/runtime/driven_clock.h"
#include "platform/runtime/files.h"
#include "platform/simulated_host/world.h"
#include "provider/backend/pexa_manager.h"

namespace Pexasvc {

/// The fault's type without its namespace.
inline std::string GetTypeName(const Ardel::MethodFault& fault) {
    const std::string name = fault._GetTypeInfo().name;
    // "a.b.Timedout" gives "Timedout". Without a dot, rfind returns npos, and npos + 1 wraps
    // around to 0, so the whole name is returned.
    return name.substr(name.rfind('.') + 1);
}

/// Disks are named by kind: s1 flash, f1 flash tagged for capacity, h1 hard.
class BackendTest : public testing::Test {
protected:
    // The member initializers run before this body, so `clock` and `backend` already exist when
    // the application is initialized.
    BackendTest() {
        // mkdtemp writes the folder's final name over the X characters, so this must be a writable
        // array and not a pointer to a literal.
        char folder[] = "/tmp/backend.XXXXXX";
        root = mkdtemp(folder);
        Welmo::System::SetRootPrefix(root);
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        Ardel::InitializeStaticTypes();
        agent = std::make_unique<HostAgent::Agent>(&HostAgent::GetHostInventory());
        agent->Attach();
    }
    ~BackendTest() override {
        // The agent has to stop before its folder disappears.
        agent->Stop();
        std::filesystem::remove_all(root);
    }

    /// Replaces the whole host.
    static void SetHost(const std::vector<std::string>& disks,
                        const std::vector<SimulatedHost::DiskGroup>& groups = {}) {
        ChangeHost([&](SimulatedHost::HostState& state) {
            state.disks.clear();
            state.groups.clear();
            // The disks must exist before FormatGroup is called below, because the groups refer to
            // them by name.
            for (const std::string& name : disks) {
                SimulatedHost::Disk& disk = state.disks.emplace_back();
                disk.name = name;
                disk.size = 400'000'000'000;
                // The first letter decides both flags: s1 is flash only, f1 is flash and tagged
                // for capacity, and h1 is neither.
                disk.ssd = name[0] != 'h';
                disk.capacityFlash = name[0] == 'f';
            }
            for (const auto& group : groups) SimulatedHost::FormatGroup(state, group.cacheDisk, group.capacityDisks);
        });
    }
    static void ChangeHost(const SimulatedHost::World::Change& change) { SimulatedHost::World::Get().Apply(change); }
    // The disk must exist on the simulated host, because the result of the search is dereferenced
    // without a check.
    static std::string Uuid(const std::string& disk) {
        return SimulatedHost::FindDisk(SimulatedHost::World::Get().Read(), disk)->storageUuid;
    }

    /// "s1: h1 h2; s2: h3 (unmounted)". Lost disks are there too, with a question mark.
    static std::string Groups() {
        // The state is read once, so that all parts of the text describe the same moment.
        const SimulatedHost::HostState state = SimulatedHost::World::Get().Read();
        auto describe = [&](const std::string& name) {
            return name + (SimulatedHost::FindDisk(state, name)->present ? "" : "?");
        };
        std::string text;
        for (const SimulatedHost::DiskGroup& group : state.groups) {
            // The separator is added before each group except the first, so the text doesn't end
            // with one.
            text += (text.empty() ? "" : "; ") + describe(group.cacheDisk) + ":";
            for (const std::string& name : group.capacityDisks) text += " " + describe(name);
            if (!SimulatedHost::IsMounted(state, group.cacheDisk)) text += " (unmounted)";
        }
        return text;
    }

    // Members are destroyed in reverse order, so the backend goes first, then the agent and the
    // clock.
    std::string root;
    Welmo::Test::DrivenClock clock;
    std::unique_ptr<HostAgent::Agent> agent;
    Welmo::Ref<PexaManagerImpl> backend{new PexaManagerImpl(KelmCtl::Pexa::PexaPluginImpl().GetPexaInfo())};
};

}  // namespace Pexasvc
