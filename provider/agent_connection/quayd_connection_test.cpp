#include "provider/agent_connection/quayd_connection.h"

#include <gtest/gtest.h>

#include "platform/host_agent/agent.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"

namespace PexaMgmt {
namespace {

TEST(QuaydConnection, NobodyConnectsAfterTheDisconnect) {
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Ardel::InitializeStaticTypes();
    HostAgent::Agent agent;
    agent.Attach();
    QuaydConnection::DisconnectInstance();
    EXPECT_THROW(QuaydConnection::GetInstance(), Welmo::ConnectionException);
    agent.Stop();
}

}  // namespace
}  // namespace PexaMgmt
