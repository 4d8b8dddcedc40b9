/*
 * Checks that threads that ask for the connection and a stub for the first time at the same moment
 * all get the same objects, and that each of their calls reaches the host agent.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <barrier>
#include <set>
#include <vector>

#include "platform/host_agent/agent.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/testing/run_together.h"
#include "provider/agent_connection/quayd_connection.h"

namespace PexaMgmt {
namespace {

TEST(QuaydConnection, SharesOneStubBetweenConcurrentFirstCallers) {
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Ardel::InitializeStaticTypes();
    HostAgent::Agent agent;
    agent.Attach();
    Welmo::CallGate::Reset();  // starts to record calls
    constexpr int kThreads = 8;
    std::barrier start(kThreads);
    std::vector<std::pair<QuaydConnection*, Kor::Host::StorageSystem*>> found(kThreads);
    Welmo::Test::RunTogether(kThreads, [&](int thread) {
        auto& mine = found[thread];
        // Holds each thread until all eight have arrived, so that their first calls overlap as
        // much as possible.
        start.arrive_and_wait();
        mine.first = QuaydConnection::GetInstance();
        mine.second = mine.first->GetStorageSystem();
        mine.second->Rescan();
    });
    // The set drops equal pairs, so a size of 1 means that all threads got the same connection and
    // the same stub.
    EXPECT_EQ(std::set(found.begin(), found.end()).size(), 1U);
    EXPECT_EQ(std::ranges::count(Welmo::CallGate::Calls(), "HostAgent.Rescan"), kThreads);
    agent.Stop();
}

}  // namespace
}  // namespace PexaMgmt
