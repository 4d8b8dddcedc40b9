#include <gtest/gtest.h>

#include <atomic>
#include <map>
#include <memory>
#include <vector>

#include "platform/directory/policy_text.h"
#include "platform/host_agent/agent.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/config.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/runtime/thread.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/testing.h"
#include "platform/simulated_host/world.h"
#include "provider/managed_objects/directory_dump.h"
#include "provider/managed_objects/system_ex.h"
#include "types/kor/host/object_health.h"

namespace Hostsvc {
namespace {

using Quilm::Directory;
using Quilm::Test::Header;
using Quilm::Test::Query;
using Quilm::Test::Uuid;
using Welmo::Ref;

const std::string kClusterText = "0c000000-0000-0000-0000-000000000001";
constexpr uint64_t kObjects = 60;
constexpr int kChanges = 20'000;

/// Changes objects in the cluster's directory. Objects with odd numbers always keep their profile and owner. The
/// profiles and owners of the others change again and again.
class Changes {
public:
    Changes() {
        PexaUuidFromText(kClusterText, _cluster);
        for (uint64_t object = 1; object <= kObjects; ++object) Write(object, _ours);
    }

    void Make(int number) {
        const uint64_t object = static_cast<uint64_t>(number) * 2 % kObjects + 2;
        switch (number / static_cast<int>(kObjects) % 4) {
            case 0:
                return Write(object, _theirs);
            case 1:
                return Write(object, _ours);
            case 2:
                Directory::Get().WriteEntry(_cluster, Header(QUILM_TYPE_DOBM_OWNER_CANDIDATE, Uuid(object), kOther));
                return Directory::Get().RemoveEntry(_cluster, Header(QUILM_TYPE_POLICY, Uuid(object), kThisHostUuid));
            default:
                Directory::Get().RemoveEntry(_cluster, Header(QUILM_TYPE_DOBM_OWNER_CANDIDATE, Uuid(object), kOther));
                if (number % 7 == 0) Directory::Get().LoseEvents(_cluster);
        }
    }

private:
    static constexpr PEXAUUID kOther{{0x0b, 2}};

    void Write(uint64_t object, const std::vector<uint8_t>& policy) const {
        Directory::Get().WriteEntry(_cluster, Header(QUILM_TYPE_POLICY, Uuid(object), kThisHostUuid), policy);
    }

    PEXAUUID _cluster{};
    const std::vector<uint8_t> _ours = PolicyFromText(R"((("gavroProfileId" "P")))");
    const std::vector<uint8_t> _theirs = PolicyFromText(R"((("gavroProfileId" "Q")))");
};

/// Reads all pages of the list of objects with the profile P. Returns how often each object was listed.
std::map<std::string, int> ReadPages(PexaSystemExImpl& system) {
    std::map<std::string, int> found;
    for (int start = 0; start != -1;) {
        Ref<Kor::Pexa::Host::PexaAssociatedObjectsResult> page;
        system.GetAssociatedObjects("P", {}, start, 7, page);
        for (auto* part : *page->data) {
            for (const std::string& uuid : *part->GetPexaObjects()) ++found[uuid];
        }
        start = page->offset;
    }
    return found;
}

void Search(PexaSystemExImpl& system) {
    const Ref<Kor::Host::PexaObjectPolicyFilterSpec> spec(new Kor::Host::PexaObjectPolicyFilterSpec);
    spec->policy = "gavroProfileId";
    spec->type = "PexaString";
    spec->value = new Ardel::Primitive<std::string>("P");
    Ardel::DataArray<Kor::Host::PexaObjectPolicyFilterSpec> specs;
    specs.push_back(spec);
    Ref<Ardel::DataArray<Kor::Host::PexaObjectPolicyFilterResult>> results;
    system.QueryObjectsWithPolicy(&specs, {}, results);
    EXPECT_GE(results->size(), 1U);
}

TEST(PolicyQueriesRace, ListsUnchangedObjectsExactlyOnce) {
    const Welmo::Test::RootFolder root;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Ardel::InitializeStaticTypes();
    HostAgent::Agent agent(&HostAgent::GetHostInventory());
    agent.Attach();
    SimulatedHost::World::Get().Apply([](SimulatedHost::Host& state) {
        SimulatedHost::JoinCluster(state, kClusterText, SimulatedHost::DATA_NODE, "", 1);
    });
    Ref<PexaSystemProvider> provider;
    CreatePexaSystemKelmProvider(Welmo::Service::Logger::sDefaultLogger, 60, 0, false, {}, {}, provider);
    const Ref<PexaSystemExImpl> system(new PexaSystemExImpl("pexaSystemEx", provider));
    Changes changes;
    std::atomic<bool> isDone{false};
    const auto query = [&] {
        do {
            std::map<std::string, int> found = ReadPages(*system);
            PexaSystemExImpl::Names uuids;
            for (uint64_t object = 1; object <= kObjects; object += 2) {
                uuids.push_back(PexaUuidToText(Uuid(object)));
                EXPECT_EQ(found[uuids.back()], 1) << object;
            }
            Ref<Ardel::DataArray<Kor::Pexa::Host::PexaObjectProfileInfo>> infos;
            system->GetAssociatedGavroProfile(&uuids, infos);
            for (const auto* info : *infos) EXPECT_EQ(info->gavroProfileId, "P");
            const std::string dump = DumpDirectory({.queries = {Query(QUILM_TYPE_POLICY, 0x0b)}}, 1 << 20);
            for (const std::string& uuid : uuids) EXPECT_NE(dump.find(uuid), dump.npos) << uuid;
            Search(*system);
        } while (!isDone);
    };
    {
        std::vector<std::unique_ptr<Welmo::System::Thread>> clients(8);
        for (auto& client : clients) client = std::make_unique<Welmo::System::Thread>("client", query);
        for (int number = 0; number < kChanges; ++number) changes.Make(number);
        isDone = true;
    }
    provider->Stop();
    EXPECT_TRUE(Welmo::Service::GetApp()->Shutdown());
    agent.Stop();
}

}  // namespace
}  // namespace Hostsvc
