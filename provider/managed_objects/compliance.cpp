// Checks whether storage objects comply with their storage policies, and finds the rules that they violate.
#include <set>

#include "platform/directory/objects.h"
#include "platform/kernel_control/cluster_entries.h"
#include "platform/kernel_control/compliance.h"
#include "platform/kernel_control/uuids.h"
#include "platform/runtime/clock.h"
#include "provider/directory/entries.h"
#include "provider/directory/quilm_util.h"
#include "provider/managed_objects/system_ex.h"
#include "provider/util/kernel_status.h"
#include "provider/util/main_log.h"

namespace Hostsvc {

using HostCtl::Lib::Pexa::PexaCtlException;
using Kor::Pexa::Host::ComplianceDetail;
using Kor::Pexa::Host::ComplianceResult;
using Kor::Pexa::Host::PexaComplianceQuerySpec;
using Kor::Pexa::Host::PolicyStatus;
using Welmo::LEVEL_ERROR;
using Welmo::Ref;
namespace PexaUtil = KelmCtl::Pexa::PexaUtil;

namespace {

using Violations = Ardel::DataArray<PolicyStatus>;
using Policy = QuilmPayload<PexaConfigurationPolicy>;

constexpr int kHealthUnknown = 2;
constexpr int kAnyGeneration = -1;

/// The compliance of one object, and the policy that it was compared with. The compliance is unknown at first.
struct ObjectCompliance {
    ObjectCompliance(const PexaComplianceQuerySpec& spec, const std::string& object)
        : policyId(spec.gavroProfileId.GetValueOr("")),
          policyGeneration(spec.gavroProfileGenerationId.GetValueOr(kAnyGeneration)) {
        detail->objectUUID = object;
        detail->complianceStatus = "unknown";
        detail->objectHealth = kHealthUnknown;
    }

    Ref<ComplianceDetail> detail{new ComplianceDetail};
    std::string policyId;
    int policyGeneration;
    bool isFinal = true;  // false if the result isn't available yet, so a later attempt may succeed
};

void AddViolation(Violations& violations, const std::string& id, const std::string& expected,
                  const std::string& current) {
    const Ref<PolicyStatus> violation(new PolicyStatus);
    violation->id = id;
    violation->expectedValue = expected;
    violation->currentValue = current;
    violations.push_back(violation);
}

std::string Print(uint32_t value) { return std::to_string(value); }
std::string Print(const QuilmUint32Pair& pair) { return std::to_string(pair.values[1]); }
std::string Print(const char* text) { return text != nullptr ? text : " "; }

void Compare(const PexaConfigurationPolicy& expected, const PexaConfigurationPolicy& current, Violations& violations) {
    constexpr uint32_t kIgnored = 2;  // this flag means that the attribute isn't compared
    const auto compare = [&](const char* id, const auto& wanted, const auto& found, uint32_t mark) {
        if ((mark & kIgnored) == 0 && Print(wanted) != Print(found)) {
            AddViolation(violations, id, Print(wanted), Print(found));
        }
    };
#define COMPARE(name) compare(#name, expected.name, current.name, current.name##Present);
    COMPARE(hostFailuresToTolerate)
    COMPARE(subFailuresToTolerate)
    COMPARE(stripeWidth)
    COMPARE(proportionalCapacity)
    COMPARE(cacheReservation)
    COMPARE(forceProvisioning)
    COMPARE(checksumDisabled)
    COMPARE(locality)
#undef COMPARE
}

/// Reports a violation if an object doesn't tolerate the failure of a site, but its policy doesn't say which site
/// stores it. This only applies to stretched clusters, which have hosts at two sites. Throws PexaCtlException if the
/// storage kernel returns an error.
void CheckStretchedLocality(const PexaConfigurationPolicy& expected, Violations& violations) {
    const auto isPresent = [](uint32_t mark) { return (mark & 1) != 0; };
    if (!isPresent(expected.hostFailuresToToleratePresent) || expected.hostFailuresToTolerate != 0) return;
    if (isPresent(expected.localityPresent) && Print(expected.locality) != "None") return;
    if (!PexaUtil::IsInStretchedClusterModeTelvi()) return;
    MainLog().Log(Welmo::LEVEL_WARNING, "locality is None or unset while primary failures to tolerate  is 0");
    AddViolation(violations, "locality", "Preferred or NonePreferred", "None");
}

/// Returns true if the object's policy, or the generation of that policy, isn't the one that the client expects.
bool IsOutOfDate(const PexaComplianceQuerySpec& spec, const std::string& policyId, int generation) {
    if (!spec.gavroProfileId.IsSet()) return false;
    const std::string& askedId = spec.gavroProfileId.GetValue();
    const int askedGeneration = spec.gavroProfileGenerationId.GetValueOr(kAnyGeneration);
    if ((askedId.empty() || askedId == policyId) &&
        (askedGeneration == kAnyGeneration || askedGeneration == generation)) {
        return false;
    }
    MainLog().Log(
        LEVEL_ERROR,
        "Policy out of date detected. Expected policy id: %1, Expected generation id: %2, Received policy id: "
        "%3, Received generation id: %4.",
        policyId, generation, askedId, askedGeneration);
    return true;
}

void SetComplianceStatus(const PexaComplianceQuerySpec& spec, const std::string& uuid, bool isCompliant,
                         const PexaConfigurationPolicy& expected, const PexaConfigurationPolicy& current,
                         ObjectCompliance& compliance) {
    ComplianceDetail& detail = *compliance.detail;
    const Ref<Violations> violations(new Violations);
    if (!isCompliant) Compare(expected, current, *violations);
    CheckStretchedLocality(expected, *violations);
    detail.complianceStatus = isCompliant && violations->empty() ? "compliant" : "nonCompliant";
    if (!violations->empty()) {
        detail.violatedPolicies = violations;
    } else if (!isCompliant) {
        MainLog().Log(LEVEL_ERROR,
                      "Unexpected result got, its objectCompliance is %1, but the violatedPolicies is empty.",
                      isCompliant);
    }
    if (expected.gavroProfileId == nullptr) {
        detail.complianceStatus = "outOfDate";
        MainLog().Log(LEVEL_ERROR, "Policy out of date detected: QUILM did not return a valid policy Id for: %1", uuid);
        return;
    }
    compliance.policyId = expected.gavroProfileId;
    compliance.policyGeneration = static_cast<int>(expected.gavroProfileGenerationNumber);
    if (IsOutOfDate(spec, compliance.policyId, compliance.policyGeneration)) detail.complianceStatus = "outOfDate";
}

/// Compares the object's policy with its current state, and stores the result in `compliance`. Throws PexaCtlException
/// if the storage kernel returns an error.
void QueryCompliance(const PexaComplianceQuerySpec& spec, const PEXAUUID& object, uint64_t handle,
                     ObjectCompliance& compliance) {
    bool isAccessible = false;
    if (const auto status = PexaCompliance_IsObjectAccessible(handle, &object, &isAccessible)) {
        MainLog().Log(LEVEL_ERROR, "Error returned by PexaCompliance_IsObjectAccessible. Detail: %1",
                      KelmStatusToString(status));
        compliance.isFinal = status != KELM_RETRY_OPERATION;
        return;
    }
    if (!isAccessible) {
        MainLog().Log(LEVEL_ERROR, "Object is not accessible.");
        compliance.detail->complianceStatus = "nonCompliant";
        return;
    }
    Policy expected;
    Policy current;
    bool isCompliant = false;
    const KELM_ReturnStatus status = PexaCompliance_GetComplianceDetail(
        handle, &object, &*expected, &*current, &isCompliant, nullptr, nullptr, nullptr,
        &compliance.detail->objectHealth, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    if (status != KELM_OK) {
        MainLog().Log(LEVEL_ERROR, "Error returned by PexaCompliance_GetCompliance. Detail: %1",
                      KelmStatusToString(status));
        compliance.isFinal = status != KELM_RETRY_OPERATION;
        return;
    }
    SetComplianceStatus(spec, PexaUuidToText(object), isCompliant, *expected, *current, compliance);
}

/// Checks one object. `text` is the object's uuid, which may be followed by "::" and other text. If the check fails,
/// the result says that the compliance is unknown.
ObjectCompliance CheckObjectCompliance(const std::string& text, const PexaComplianceQuerySpec& spec, uint64_t handle) {
    ObjectCompliance compliance(spec, text);
    const std::string uuid = text.substr(0, text.rfind("::"));
    PEXAUUID object{};
    try {
        object = PexaUtil::ConvertFromPexaUuidStr(uuid);
    } catch (const PexaCtlException& e) {
        MainLog().Log(LEVEL_ERROR, "Failed to convert uuid for object %1, error message: %2", uuid, e.GetMessage());
        return compliance;
    }
    try {
        QueryCompliance(spec, object, handle, compliance);
        return compliance;
    } catch (const PexaCtlException& e) {
        MainLog().Log(LEVEL_ERROR, "Unexpected exception in GetObjectComplianceDetail, error message: %1",
                      e.GetMessage());
        return {spec, text};
    }
}

ComplianceResult& FindComplianceResult(PexaSystemExImpl::ComplianceResults& results, const std::string& policyId,
                                       int generation) {
    for (ComplianceResult* known : results) {
        if (known->policyId.GetValueOr("") == policyId && known->policyGen.GetValueOr(kAnyGeneration) == generation) {
            return *known;
        }
    }
    const Ref<ComplianceResult> result(new ComplianceResult);
    result->checkTime = Welmo::System::GetUtcDateTime();
    if (!policyId.empty()) result->policyId = policyId;
    if (generation != kAnyGeneration) result->policyGen = generation;
    results.push_back(result);
    return *result;
}

/// Checks all objects of a spec, and adds one detail per object to `results`. If an object's compliance isn't available
/// yet, checks the object again every second, at most 4 times.
void CheckObjects(const PexaComplianceQuerySpec& spec, uint64_t handle, PexaSystemExImpl::ComplianceResults& results) {
    constexpr int kRetries = 4;
    constexpr std::int64_t kPauseMicros = 1'000'000;
    if (!spec.uuids) return;
    std::set<std::string> waiting(spec.uuids->begin(), spec.uuids->end());
    for (int retries = kRetries; !waiting.empty(); --retries) {
        std::set<std::string> again;
        for (const std::string& object : waiting) {
            const ObjectCompliance compliance = CheckObjectCompliance(object, spec, handle);
            if (!compliance.isFinal && retries > 0) {
                again.insert(object);
                continue;
            }
            FindComplianceResult(results, compliance.policyId, compliance.policyGeneration)
                .GetObjComplianceDetail()
                ->push_back(compliance.detail);
        }
        waiting.swap(again);
        // The daemon is shutting down, so try only once more.
        if (!waiting.empty() && !Welmo::Clock::Sleep(kPauseMicros)) retries = 1;
    }
}

}  // namespace

void PexaSystemExImpl::GetObjectComplianceDetail(Ardel::DataArray<PexaComplianceQuerySpec>* specs,
                                                 Ref<ComplianceResults>& results) {
    results = new ComplianceResults;
    if (specs == nullptr) return;
    const PexaQuilmUtil::QuilmUtil directory;
    for (const PexaComplianceQuerySpec* spec : *specs) {
        CheckObjects(*spec, directory.GetComplianceHandle(), *results);
    }
}

}  // namespace Hostsvc
