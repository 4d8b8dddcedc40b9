// Measures how long the cache takes to process changed storage policies. This time should hardly depend on the number
// of objects with the same profile.
#include <cstdlib>
#include <future>

#include "platform/directory/policy_text.h"
#include "platform/object_framework/type.h"
#include "platform/runtime/application.h"
#include "platform/runtime/config.h"
#include "platform/runtime/testing/compare.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/directory/testing.h"
#include "provider/objects/policy_cache.h"

namespace {

using Quilm::Directory;
using namespace Quilm::Test;

constexpr uint64_t kChanges = 1'000;

/// A group of `count` objects with the same profile, numbered from `first` on. Change() switches some of them to a
/// second profile, and the next call switches them back.
class Profile {
public:
    Profile(const std::string& id, uint64_t first, uint64_t count) : _first(first), _count(count) {
        for (const std::string& name : {id, id + "'"}) {
            _policies.push_back(PolicyFromText(R"((("gavroProfileId" ")" + name + R"(") ("stripeWidth" i2)))"));
        }
        for (uint64_t object = 0; object < count; ++object) Write(object, 0);
    }

    /// Changes the profile of 1,000 objects, and waits until all subscribers have been notified.
    void Change() {
        constexpr uint64_t kStep = 7919;  // distributes the changes over all objects
        _policy = 1 - _policy;
        for (uint64_t i = 0; i < kChanges; ++i) Write(i * kStep % _count, _policy);
        std::promise<void> told;
        Directory::Get().Push([&] { told.set_value(); });
        told.get_future().wait();
    }

private:
    void Write(uint64_t object, size_t policy) {
        Directory::Get().WriteEntry(kCluster, Header(QUILM_TYPE_POLICY, Uuid(_first + object)), _policies[policy]);
    }

    const uint64_t _first;
    const uint64_t _count;
    std::vector<std::vector<uint8_t>> _policies;
    size_t _policy = 0;
};

}  // namespace

int main() {
    const Welmo::Test::RootFolder root;
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    Ardel::InitializeStaticTypes();
    JoinKernelCluster();
    Profile small("small", 1, 1'000);
    Profile large("large", 1'000'000, 100'000);
    // Hide the cache's warning that it is empty, because this is normal before its first query.
    Welmo::Service::Logger::sDefaultLogger->SetLevel(Welmo::LEVEL_ERROR);
    const Welmo::Ref<Hostsvc::PexaObjProfCache> cache(
        new Hostsvc::PexaObjProfCache(Welmo::Service::Logger::sDefaultLogger));
    const auto count = [&](const char* profile) {
        const auto page = cache->GetAssociatedObjects(profile, Hostsvc::PexaObjProfCache::kAnyGeneration, 0, 1'000'000);
        return (*page->data)[0]->GetPexaObjects()->size();
    };
    count("small");
    small.Change();  // ensures that the cache has subscribed
    if (count("small") != 0 || count("large") != 100'000) std::abort();
    const bool isKept = Welmo::Test::Compare("1,000 changed policies among 100,000", {"", [&] { large.Change(); }},
                                             {"among 1,000", [&] { small.Change(); }}, 3, 101);
    cache->Stop();
    return Welmo::Service::GetApp()->Shutdown() && isKept ? 0 : 1;
}
