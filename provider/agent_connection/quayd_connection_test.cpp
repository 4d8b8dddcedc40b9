/*
 * Tests the connection against a host agent that runs inside the test. One test checks that
 * closing the connection before its first use prevents a later one, and the other sends a query
 * through a stub and checks the typed response.
 */
#include "provider/agent_connection/quayd_connection.h"

#include <gtest/gtest.h>

#include "platform/host_agent/agent.h"
#include "platform/object_framework/any.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/world.h"

namespace PexaMgmt {
namespace {

TEST(QuaydConnection, RefusesToConnectAfterDisconnectInstance) {
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Ardel::InitializeStaticTypes();
    HostAgent::Agent agent;
    agent.Attach();
    // This sets a flag that stays set for the rest of the process, so a test that needs a
    // connection can't run later in the same process.
    QuaydConnection::DisconnectInstance();
    EXPECT_THROW(QuaydConnection::GetInstance(), Welmo::ConnectionException);
    agent.Stop();
}

TEST(QuaydConnection, QueriesTheAgentsAdvancedOptions) {
    const Welmo::Test::RootFolder root;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Ardel::InitializeStaticTypes();
    HostAgent::Agent agent(&HostAgent::GetHostInventory());
    agent.Attach();
    const std::string name = "PEXA.DefaultHostDecommissionMode";
    const auto query = [&] {
        Welmo::Ref<Ardel::DataArray<Kor::Option::OptionValue>> options;
        QuaydConnection::GetInstance()->GetOptionManager()->QueryOptions(name, options);
        return options;
    };
    EXPECT_TRUE(query()->empty());
    SimulatedHost::World::Get().Apply([&](SimulatedHost::Host& state) {
        state.agentOptions[name] = "noAction";
        // A second option with the same prefix shows that the query returns only the exact name.
        state.agentOptions["PEXA.Other"] = "x";
    });
    const auto options = query();
    ASSERT_EQ(options->size(), 1U);
    EXPECT_EQ((*options)[0]->key, name);
    // The cast gives null if the value has another type, so the test checks the pointer before it
    // reads the string.
    const auto* value = dynamic_cast<const Ardel::Primitive<std::string>*>((*options)[0]->value.Get());
    ASSERT_NE(value, nullptr);
    EXPECT_EQ(value->GetValue(), "noAction");
    agent.Stop();
}

}  // namespace
}  // namespace PexaMgmt
