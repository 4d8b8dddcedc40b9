/*
 * Checks that a listener is told of the agent's objects even if the agent fails at first, and that
 * a failure between two reads loses no change. A fake agent fails a chosen number of times, a
 * listener writes down what it hears, and the simulated clock runs through the retry delays
 * without waiting.
 */
#include "platform/interpreter_bridge/property_collector_service.h"

#include <gtest/gtest.h>

#include "platform/base_types/hosts.h"
#include "platform/interpreter_bridge/soap_connection.h"
#include "platform/object_framework/property_watch.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/simulated_clock.h"

namespace PyCppArdel {
namespace {

using Ardel::MoRef;
using Ardel::Core::PropertyCollector;
using Welmo::Ref;
using Welmo::Test::SimulatedClock;

/// A host agent that has these datastores. The next `failures` calls to it fail.
class Agent : public Ardel::StubAdapter {
public:
    // Gives the same answer whatever object and property are asked for. This is enough, because
    // the listener's filter reads just one property of one object.
    Ref<Ardel::Any> Invoke(MoRef*, Ardel::ManagedMethod*, const Ardel::ArgumentList&, Ardel::RequestContext*) override {
        // With `failures` = 2, the first two calls throw and the third succeeds. After that the
        // counter is negative and has no further effect.
        if (failures-- > 0) throw Welmo::ConnectionException("gone");
        const Ref<Ardel::DataArray<MoRef>> found(new Ardel::DataArray<MoRef>);
        for (const char* id : datastores) found->push_back(Ardel::MakeMoRef(Ardel::GetMoType<Kor::Datastore>(), id));
        return Ref<Ardel::Any>(found.Get());
    }

    std::vector<const char*> datastores;
    int failures = 0;
};

class Listener : public PropertyCollectorService::ObjectUpdateListener {
public:
    void GetFilterSpec(Ref<PropertyCollector::FilterSpec>& filter, bool&) override {
        const Ref<PropertyCollector::TraversalSpec> traversal(new PropertyCollector::TraversalSpec);
        traversal->path = "datastore";
        const Ref<PropertyCollector::ObjectSpec> host(new PropertyCollector::ObjectSpec);
        host->object = Ardel::MakeMoRef(Ardel::GetMoType<Kor::HostSystem>(), "host");
        host->GetSelection()->push_back(traversal);
        filter = new PropertyCollector::FilterSpec;
        // Creates an empty list, since the service goes through it for each object it finds. With
        // no properties to read, each update makes a single call to the agent, so `failures`
        // equals the number of failed updates.
        filter->GetPropertySet();
        filter->GetObjectSet()->push_back(host);
    }
    void OnObjectUpdates(PropertyCollector::ObjectUpdate* update) override {
        // ENTER and MODIFY both appear as "+", so "+a " stands for an object that is new or
        // changed.
        updates += (update->kind == PropertyCollectorService::LEAVE ? "-" : "+") + update->object->GetId() + " ";
    }
    std::string updates;
};

TEST(PropertyCollectorService, RetriesUntilTheAgentResponds) {
    const SimulatedClock clock;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Ardel::InitializeStaticTypes();
    const Ref<Agent> agent(new Agent);
    SoapConnection::SetLocalAgent(agent.Get());
    const Ref<Listener> listener(new Listener);
    agent->datastores = {"a"};
    agent->failures = 2;
    SoapConnection::GetLocalKorServiceConnection()->GetPropertyCollectorService()->Register(listener.Get());
    // The reads come at 0, 5 and 10 s. The first two fail, so nothing is known after 9 s, and one
    // more second brings the successful third read.
    SimulatedClock::Advance(9'000'000);
    EXPECT_EQ(listener->updates, "");
    SimulatedClock::Advance(1'000'000);
    EXPECT_EQ(listener->updates, "+a ");

    agent->datastores = {"b"};
    agent->failures = 1;
    // Comes after the new list and the failure are set, because it triggers the read. That read
    // fails, and the retry 5 s later reports both changes.
    Ardel::NotifyAssigned("host", "datastore");
    SimulatedClock::Advance(5'000'000);
    EXPECT_EQ(listener->updates, "+a -a +b ");
}

}  // namespace
}  // namespace PyCppArdel
