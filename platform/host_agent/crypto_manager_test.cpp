#include "platform/host_agent/crypto_manager.h"

#include <gtest/gtest.h>

#include "platform/base_types/faults.h"
#include "platform/host_agent/agent.h"
#include "platform/host_agent/host_system.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/clock.h"
#include "platform/runtime/config.h"
#include "platform/runtime/files.h"
#include "platform/runtime/simulated_clock.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/world.h"
#include "platform/task_service/task_service.h"

namespace HostAgent {
namespace {

using Kor::Encryption::CryptoKeyPlain;
using Kor::Fault::InvalidState;
using SimulatedHost::World;
using Welmo::Ref;

/// Tests the crypto manager of a simulated host.
class Crypto : public testing::Test {
protected:
    Crypto() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        Ardel::InitializeStaticTypes();
        tasks = new TaskManager;
        manager = new CryptoManager(&GetHostInventory(), tasks);
        host = new HostSystem(new Datastores(nullptr), manager);
    }
    ~Crypto() override { tasks->Clear(); }

    static Ref<CryptoKeyPlain> Key(const std::string& id) {
        Ref<CryptoKeyPlain> key(new CryptoKeyPlain);
        key->keyId = new Kor::Encryption::CryptoKeyId;
        key->keyId->keyId = id;
        key->keyId->providerId = new Kor::Encryption::KeyProviderId;
        key->keyId->providerId->id = "kms-a";
        key->algorithm = "AES-256";
        key->keyData = "SECRET";
        return key;
    }
    /// Returns the state and the key that the host reports to its clients, for example "safe h1 of kms-a".
    std::string State() const {
        Ref<Kor::HostSystem::RuntimeInfo> info;
        host->GetRuntime(info);
        std::string state = info->cryptoState.GetValue();
        if (!info->cryptoKeyId) return state;
        return state + " " + info->cryptoKeyId->keyId + " of " + info->cryptoKeyId->providerId->id;
    }
    /// Starts a task that changes the key. Returns the task's state one second later.
    int Change(const std::string& id) const {
        Ref<Ardel::MoRef> ref;
        manager->ChangeKey(Key(id).Get(), ref);
        Welmo::Clock::Sleep(1'000'000);
        return tasks->GetTasks().back()->state;
    }

    const Welmo::Test::RootFolder root;
    const Welmo::Test::SimulatedClock clock;
    Ref<TaskManager> tasks;
    Ref<CryptoManager> manager;
    Ref<HostSystem> host;
};

TEST_F(Crypto, PreparesAndEnablesEncryptionAndChangesTheKey) {
    EXPECT_EQ(State(), "incapable");
    EXPECT_THROW(manager->Enable(Key("h1").Get()), InvalidState::Exception);
    manager->Prepare();
    EXPECT_EQ(State(), "prepared");
    EXPECT_THROW(manager->Prepare(), InvalidState::Exception);
    EXPECT_THROW(Change("h1"), InvalidState::Exception);
    manager->Enable(Key("h1").Get());
    manager->Enable(Key("h1").Get());
    EXPECT_EQ(State(), "safe h1 of kms-a");
    EXPECT_THROW(manager->Enable(Key("h2").Get()), Kor::Fault::AlreadyExists::Exception);

    const Ref<CryptoKeyPlain> nameless(new CryptoKeyPlain);
    Ref<Ardel::MoRef> task;
    EXPECT_THROW(manager->Enable(nameless.Get()), Ardel::Fault::InvalidArgument::Exception);
    EXPECT_THROW(manager->ChangeKey(nameless.Get(), task), Ardel::Fault::InvalidArgument::Exception);
    EXPECT_TRUE(tasks->GetTasks().empty());

    EXPECT_EQ(Change("h2"), PexaTaskSvcLib::TASK_SUCCESS);
    EXPECT_EQ(State(), "safe h2 of kms-a");
    Welmo::CallGate::Fail("HostAgent.ChangeKey.task", "", [] { throw Welmo::Exception("no"); });
    EXPECT_EQ(Change("h3"), PexaTaskSvcLib::TASK_ERROR);
    Welmo::CallGate::Hold("HostAgent.ChangeKey.task");
    EXPECT_EQ(Change("h3"), PexaTaskSvcLib::TASK_RUNNING);
    EXPECT_EQ(State(), "safe h2 of kms-a");
    Welmo::CallGate::Release("HostAgent.ChangeKey.task");

    const std::string saved = Welmo::System::ReadFile("/etc/orvanta/simulated_host.json");
    EXPECT_EQ(saved.find("SECRET"), std::string::npos);
    World::Get().Apply(SimulatedHost::Reboot);
    EXPECT_EQ(State(), "incapable");
}

}  // namespace
}  // namespace HostAgent
