// Benchmark: measures how long it takes to list the objects and directory entries of a large cluster, compared with
// only reading the same entries.
#include "platform/directory/object_configuration.h"
#include "platform/directory/payload_codec.h"
#include "platform/directory/policy_text.h"
#include "platform/runtime/application.h"
#include "platform/runtime/config.h"
#include "platform/runtime/testing/compare.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/directory/testing.h"
#include "provider/directory/entries.h"
#include "provider/directory/object_entries.h"
#include "provider/managed_objects/directory_dump.h"
#include "provider/managed_objects/system_ex.h"

namespace {

using namespace Quilm::Test;
using Welmo::Ref;
using Welmo::Test::Compare;

constexpr int kObjects = 10'000;
constexpr int kMinRounds = 15;

void WriteObjects() {
    const std::vector<uint8_t> policy = PolicyFromText(
        R"((("stripeWidth" i2) ("hostFailuresToTolerate" i1) ("locality" "None") ("gavroProfileName" "Gold")))");
    std::vector<PexaDobmNode> nodes(4);
    nodes[0].objectVersion = 20;
    nodes[1].type = DOBM_NODE_COPIES;
    nodes[1].depth = 1;
    for (PexaDobmNode* copy : {&nodes[2], &nodes[3]}) {
        copy->type = DOBM_NODE_COMPONENT;
        copy->depth = 2;
        copy->diskUuid = Uuid(7);
        copy->state = DOBM_COMPONENT_ACTIVE;
    }
    Quilm::Directory& directory = Quilm::Directory::Get();
    for (int number = 1; number <= kObjects; ++number) {
        const PEXAUUID uuid = Uuid(static_cast<uint64_t>(number));
        nodes[0].uuid = uuid;
        directory.WriteEntry(kCluster, Header(QUILM_TYPE_POLICY, uuid), policy);
        directory.WriteEntry(kCluster, Header(QUILM_TYPE_DOBM_OBJECT, uuid), MakeConfigurationPayload(nodes));
    }
}

void Walk(uint8_t type) {
    QuilmQuery query = Query(type, 0x0b);
    QuilmFullEntry entry;
    for (int next = 0;
         QUILM_FindFullEntryByQueryForCluster(&query, next, &exprDefaultAlloc, entry.Out(), nullptr) == KELM_OK;
         next = 1) {
    }
}

void Dump(int limit) {
    Hostsvc::DumpRequest request;
    request.queries = {Query(QUILM_TYPE_POLICY, 0x0b)};
    request.limit = limit;
    if (Hostsvc::DumpDirectory(request, 64 << 20).size() < 50) std::abort();
}

}  // namespace

int main() {
    const Welmo::Test::RootFolder root;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    JoinKernelCluster();
    OpenClient();
    WriteObjects();
    const Ref<Hostsvc::PexaSystemExImpl> system(new Hostsvc::PexaSystemExImpl("pexaSystemEx", nullptr));

    const Welmo::Test::Candidate walk{"read the same entries", [] { Walk(QUILM_TYPE_POLICY); }};
    bool isKept = Compare("dump 10,000 policies as JSON", {"", [] { Dump(-1); }}, walk, 12, kMinRounds);
    isKept &= Compare("count 10,000 policies", {"", [] { Dump(0); }}, walk, 2, kMinRounds);
    isKept &= Compare(
        "find old objects among 10,000",
        {"",
         [&] {
             Ref<Hostsvc::PexaSystemExImpl::Names> uuids;
             system->QueryObjectsNeedUpgrade(20, {}, {}, uuids);
             if (!uuids->empty()) std::abort();
         }},
        {"read their configurations", [] { VisitQuilmObjects(false, [](const auto&, const auto&) { return true; }); }},
        1.5, kMinRounds);
    return Welmo::Service::GetApp()->Shutdown() && isKept ? 0 : 1;
}
