#include "platform/interpreter_bridge/soap_connection.h"

#include <gtest/gtest.h>

#include <array>

#include "platform/runtime/exception.h"
#include "platform/runtime/files.h"
#include "platform/runtime/testing/run_together.h"

namespace PyCppArdel {
namespace {

class Agent : public Ardel::StubAdapter {
public:
    Welmo::Ref<Ardel::Any> Invoke(Ardel::MoRef*, Ardel::ManagedMethod*, const Ardel::ArgumentList&,
                                  Ardel::RequestContext*) override {
        return Welmo::Ref<Ardel::Any>(new Ardel::Primitive<int>(7));
    }
};

TEST(SoapConnection, IsSharedByAllThreadsAndStaysClosed) {
    Welmo::System::SetRootPrefix("/nowhere");
    EXPECT_THROW(SoapConnection::GetLocalKorServiceConnection(), Welmo::ConnectionException);
    SoapConnection::SetLocalAgent(Welmo::Ref<Agent>(new Agent).Get());

    std::array<SoapConnection*, 8> connections{};
    Welmo::Test::RunTogether(connections.size(),
                             [&](int thread) { connections[thread] = SoapConnection::GetLocalKorServiceConnection(); });
    for (const SoapConnection* connection : connections) EXPECT_EQ(connection, connections[0]);

    Ardel::StubAdapter* adapter = connections[0]->GetStubAdapter();
    EXPECT_TRUE(adapter->Invoke(nullptr, nullptr, {}, nullptr));
    connections[0]->Disconnect();
    EXPECT_THROW(adapter->Invoke(nullptr, nullptr, {}, nullptr), Welmo::ConnectionException);
    EXPECT_EQ(SoapConnection::GetLocalKorServiceConnection(), connections[0]);
}

}  // namespace
}  // namespace PyCppArdel
