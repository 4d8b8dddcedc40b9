// Finds the objects that use a storage policy profile, the profiles of objects, and the objects whose policies contain
// certain rules.
#include <map>

#include "platform/directory/expression.h"
#include "platform/directory/policy_text.h"
#include "platform/directory/quilm.h"
#include "platform/object_framework/base_faults.h"
#include "provider/directory/entries.h"
#include "provider/directory/object_state.h"
#include "provider/directory/quilm_util.h"
#include "provider/managed_objects/system_ex.h"
#include "provider/objects/policy_cache.h"
#include "provider/util/kernel_status.h"
#include "provider/util/main_log.h"
#include "provider/util/owned_text.h"
#include "types/kor/host/object_health.h"

namespace Hostsvc {

using Kor::Host::PexaObjectPolicyFilterResult;
using Kor::Host::PexaObjectPolicyFilterSpec;
using Welmo::Ref;

namespace {

/// Returns the text of a rule as it appears in the text of a policy, for example ("stripeWidth" i2). `policy` is the
/// name of the rule. The name and the value aren't escaped.
std::string BuildExpression(const std::string& policy, const std::string& type, const std::string& value) {
    static const std::map<std::string, std::string> kNumbers = {{"uint32", "i"}, {"uint64", "l"}, {"int64", "l+"}};
    std::string text;
    if (const auto number = kNumbers.find(type); number != kNumbers.end()) {
        text = number->second + value;
    } else if (type == "PexaString" || type == "PexaUuid") {
        text = '"' + value + '"';
    } else {
        Ardel::ThrowNotSupported("Policies with values of the type " + type);
    }
    return "(\"" + policy + "\" " + text + ')';
}

std::vector<std::string> BuildExpressions(const Ardel::DataArray<PexaObjectPolicyFilterSpec>& specs) {
    std::vector<std::string> expressions;
    for (const PexaObjectPolicyFilterSpec* spec : specs) {
        if (!spec->value || spec->policy.empty()) continue;
        const auto* value = dynamic_cast<const Ardel::Primitive<std::string>*>(spec->value.Get());
        if (value == nullptr) {
            Ardel::ThrowInvalidArgument("value: the value of \"" + spec->policy +
                                        "\" must be a string, even if it is a number, for example \"2\"");
        }
        expressions.push_back(BuildExpression(spec->policy, spec->type, value->GetValue()));
    }
    return expressions;
}

struct ProfileObjects {
    std::string name;
    std::vector<std::string> uuids;
};

/// Finds the objects whose policies contain the given expressions, and groups them by the id of their policy profile.
/// An object is listed once for each expression that its policy contains.
class PolicySearch {
public:
    explicit PolicySearch(std::vector<std::string> expressions) : _expressions(std::move(expressions)) {}

    void Run() {
        const PexaQuilmUtil::QuilmUtil directory;
        EntryWalk policies(WithFlags(AllEntries(QUILM_TYPE_POLICY), 0x04));
        while (policies.Next()) Examine(*policies);
        KELM_ReturnStatus status = policies.GetStatus();
        if (status == KELM_OK) status = CheckClusterReady({});
        // The host isn't in a cluster, or has just left one.
        if (status == KELM_SHUTTING_DOWN) return _profiles.clear();
        if (status != KELM_OK) Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(KelmStatusToString(status));
    }

    const std::map<std::string, ProfileObjects>& GetProfiles() const { return _profiles; }

private:
    void Examine(const QUILMEntryHeader& entry) {
        const std::string uuid = PexaUuidToText(entry.uuid);
        if (!PexaExprScanner_IsValidExpr(entry.Payload(), entry.payloadLength)) {
            return MainLog().Log(Welmo::LEVEL_WARNING, "Invalid pexa expression from entry:%1, skipping it", uuid);
        }
        char* converted = nullptr;
        if (const auto status = PEXA_PexaExpressionToGavro(entry.Payload(), entry.payloadLength, &converted)) {
            return MainLog().Log(Welmo::LEVEL_WARNING,
                                 "Failed to convert policy expression to GAVRO from entry:%1, skipping it:%2", uuid,
                                 KelmStatusToString(status));
        }
        const OwnedText text(converted);
        QuilmPayload<PexaConfigurationPolicy> policy;
        if (policy.Read(entry) != KELM_OK) {
            return MainLog().Log(Welmo::LEVEL_WARNING, "Failed to unmarshal policy struct for entry:%1, skipping it",
                                 uuid);
        }
        const auto orEmpty = [](const char* value) { return value != nullptr ? value : ""; };
        ProfileObjects& profile =
            _profiles
                .try_emplace(orEmpty(policy->gavroProfileId), ProfileObjects{orEmpty(policy->gavroProfileName), {}})
                .first->second;
        const std::string_view rules = text.get();
        for (const std::string& expression : _expressions) {
            if (rules.find(expression) != rules.npos) profile.uuids.push_back(uuid);
        }
    }

    const std::vector<std::string> _expressions;
    std::map<std::string, ProfileObjects> _profiles;
};

Ref<PexaObjectPolicyFilterResult> MakeResult(const std::vector<std::string>& uuids) {
    const Ref<PexaObjectPolicyFilterResult> result(new PexaObjectPolicyFilterResult);
    for (const std::string& uuid : uuids) result->GetObjects()->push_back(uuid);
    return result;
}

}  // namespace

void PexaSystemExImpl::GetAssociatedObjects(const std::string& profileId, const Welmo::Optional<int>& generation,
                                            const Welmo::Optional<int>& start, const Welmo::Optional<int>& limit,
                                            Ref<Kor::Pexa::Host::PexaAssociatedObjectsResult>& page) {
    constexpr int kDefaultLimit = 1024;
    page = _provider->GetAssociatedObjects(profileId, generation.GetValueOr(PexaObjProfCache::kAnyGeneration),
                                           start.GetValueOr(0), limit.GetValueOr(kDefaultLimit));
}

void PexaSystemExImpl::GetAssociatedGavroProfile(
    Names* uuids, Ref<Ardel::DataArray<Kor::Pexa::Host::PexaObjectProfileInfo>>& profiles) {
    if (uuids != nullptr && !uuids->empty()) profiles = _provider->GetAssociatedGavroProfile(*uuids);
}

void PexaSystemExImpl::QueryObjectsWithPolicy(Ardel::DataArray<PexaObjectPolicyFilterSpec>* specs,
                                              const Welmo::Optional<int>& limit,
                                              Ref<Ardel::DataArray<PexaObjectPolicyFilterResult>>& results) {
    if (specs == nullptr || specs->empty()) return;
    const auto maxCount = static_cast<uint32_t>(limit.GetValueOr(0));
    PolicySearch search(BuildExpressions(*specs));
    search.Run();
    results = new Ardel::DataArray<PexaObjectPolicyFilterResult>;
    const ProfileObjects* withoutProfile = nullptr;
    for (const auto& [id, profile] : search.GetProfiles()) {
        if (profile.uuids.empty()) continue;
        if (id.empty()) {
            withoutProfile = &profile;
            continue;
        }
        const Ref<PexaObjectPolicyFilterResult> result = MakeResult(profile.uuids);
        result->profileId = id;
        result->profileName = profile.name;
        results->push_back(result);
        if (results->size() == maxCount) return;
    }
    if (withoutProfile != nullptr) results->push_back(MakeResult(withoutProfile->uuids));
}

}  // namespace Hostsvc
