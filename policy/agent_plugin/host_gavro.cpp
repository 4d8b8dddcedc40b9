/*
 * Translates between the API objects for storage policies and datastores and the records of
 * GavroLib, and forwards each request to that library. A push converts its whole array before it
 * hands over anything, so an invalid element means that nothing is stored. Retrievals run the
 * other way and move the strings out of the records. The converters are overloads, which lets the
 * array templates choose the right one by element type.
 */
#include "policy/agent_plugin/host_gavro.h"

#include <utility>
#include <vector>

#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/text.h"
#include "policy/gavro_lib.h"
#include "types/kor/host/storage_policies.h"

using Ardel::DataArray;
using Ardel::SkipUnsetFormatter;
using Kor::Host::HostGavroDatastoreInfo;
using Kor::Host::HostGavroHashInfo;
using Kor::Host::HostGavroPolicyBlobInfo;
using Kor::Host::HostGavroPolicyInfo;
using TekuGavro::GavroDatastoreInfo;
using TekuGavro::GavroLib;
using TekuGavro::GavroPolicyBlob;
using TekuGavro::GavroPolicyInfo;
using Welmo::Ref;

namespace {

// ToRecord() converts an API object to a record of the cache, and ToWire() does the reverse. These two overloads are
// declared here because the templates below call them before they are defined.
GavroPolicyInfo ToRecord(HostGavroPolicyInfo& policy);
Ref<HostGavroPolicyInfo> ToWire(GavroPolicyInfo&& policy);

GavroPolicyBlob ToRecord(HostGavroPolicyBlobInfo& blob) { return {blob.policyBlob, blob.namespace_}; }

GavroDatastoreInfo ToRecord(HostGavroDatastoreInfo& datastore) {
    return {datastore.datastoreUrl, datastore.namespace_, datastore.defaultProfileId};
}

// Converts an array of API objects to records, in the same order. A null array gives an empty
// vector, but a null element is an error.
template <class Wire>
auto ToRecords(DataArray<Wire>* array, const char* argument) {
    // The record type follows from the matching overload: an array of HostGavroPolicyBlobInfo
    // gives a vector of GavroPolicyBlob.
    std::vector<decltype(ToRecord(std::declval<Wire&>()))> records;
    if (array == nullptr) return records;
    records.reserve(array->size());
    for (Wire* item : *array) {
        // Names the array that contains the null element. For a null blob inside a policy, that is
        // "policyBlobInfo", not the outer "gavroPolicyInfo".
        if (item == nullptr) Ardel::ThrowInvalidArgument(argument);
        records.push_back(ToRecord(*item));
    }
    return records;
}

// A description that is unset becomes an empty string. ToWire() can't tell the two apart, so it
// returns such a policy with an empty description that is set.
GavroPolicyInfo ToRecord(HostGavroPolicyInfo& policy) {
    return {ToRecords(policy.GetPolicyBlobInfo(), "policyBlobInfo"), policy.name, policy.profileId,
            policy.description.IsSet() ? policy.description.GetValue() : "", policy.generationId};
}

Ref<HostGavroPolicyBlobInfo> ToWire(GavroPolicyBlob&& blob) {
    const Ref<HostGavroPolicyBlobInfo> wire(new HostGavroPolicyBlobInfo);
    wire->policyBlob = std::move(blob.policyBlob);
    wire->namespace_ = std::move(blob.dsNamespace);
    return wire;
}

// What the API calls the default profile id is the default policy id in the record. The same goes
// for the ids of policies.
Ref<HostGavroDatastoreInfo> ToWire(GavroDatastoreInfo&& datastore) {
    const Ref<HostGavroDatastoreInfo> wire(new HostGavroDatastoreInfo);
    wire->datastoreUrl = std::move(datastore.datastoreUrl);
    wire->namespace_ = std::move(datastore.dsNamespace);
    wire->defaultProfileId = std::move(datastore.defaultPolicyId);
    return wire;
}

/// Converts the records to an array of API objects. Leaves `array` unchanged if there are no records.
template <class Wire, class Record>
void MoveTo(Ref<DataArray<Wire>>& array, std::vector<Record>& records) {
    if (records.empty()) return;
    array = new DataArray<Wire>;
    array->reserve(records.size());
    // Leaves the records with moved-from contents, so callers must not read them afterwards.
    for (Record& record : records) array->push_back(ToWire(std::move(record)));
}

Ref<HostGavroPolicyInfo> ToWire(GavroPolicyInfo&& policy) {
    const Ref<HostGavroPolicyInfo> wire(new HostGavroPolicyInfo);
    wire->profileId = std::move(policy.policyId);
    wire->name = std::move(policy.policyName);
    wire->description = std::move(policy.policyDescription);
    wire->generationId = policy.generationNumber;
    // A policy without blobs keeps this member as the constructor left it.
    MoveTo(wire->policyBlobInfo, policy.policyBlobs);
    return wire;
}

}  // namespace

// A null or empty array isn't refused: the library then gets an empty list, and the log shows 0
// policies.
void HostGavroImpl::PushPolicyInfo(DataArray<HostGavroPolicyInfo>* gavroPolicyInfo) {
    const auto policies = ToRecords(gavroPolicyInfo, "gavroPolicyInfo");
    GavroLib::AddPolicyInfo(policies);
    // Reached only if the library accepted the policies. Prints the API array, because the records
    // were made only for the library.
    _logger->Log(Welmo::LEVEL_VERBOSE, "Pushed %1 GAVRO policies: %2", policies.size(),
                 SkipUnsetFormatter(gavroPolicyInfo));
}

void HostGavroImpl::PushDatastoreInfo(DataArray<HostGavroDatastoreInfo>* gavroDatastoreInfo) {
    const auto datastores = ToRecords(gavroDatastoreInfo, "gavroDatastoreInfo");
    GavroLib::AddDatastoreInfo(datastores);
    _logger->Log(Welmo::LEVEL_VERBOSE, "Pushed %1 GAVRO Datastore Infos: %2", datastores.size(),
                 SkipUnsetFormatter(gavroDatastoreInfo));
}

void HostGavroImpl::ComputeHashInfo(Ref<HostGavroHashInfo>& result) {
    // Not const, so that both hashes can be moved into the result.
    TekuGavro::GavroTekuConfHash hash = GavroLib::GetDbHash();
    result = new HostGavroHashInfo;
    result->policyInfoHash = std::move(hash.policyInfoHash);
    result->datastoreInfoHash = std::move(hash.dsInfoHash);
}

void HostGavroImpl::RetrieveAllPolicyInfo(Ref<DataArray<HostGavroPolicyInfo>>& result) {
    // Not const, because MoveTo() empties the records. The count is logged before that.
    auto policies = GavroLib::ListPolicyInfo();
    _logger->Log(Welmo::LEVEL_TRIVIA, "Retrieved %1 GAVRO policies from settingstore", policies.size());
    MoveTo(result, policies);
}

void HostGavroImpl::RetrieveAllDatastoreInfo(Ref<DataArray<HostGavroDatastoreInfo>>& result) {
    auto datastores = GavroLib::ListDatastoreInfo();
    _logger->Log(Welmo::LEVEL_TRIVIA, "Retrieved %1 GAVRO datastore infos from settingstore", datastores.size());
    // If the library lists no datastores, `result` stays as the caller passed it.
    MoveTo(result, datastores);
}

// Neither this function nor the next one checks its arguments or catches exceptions, so errors
// from the library reach the caller.
std::string HostGavroImpl::FetchDefaultPolicyBlob(const std::string& datastoreUrl) {
    return GavroLib::GetDefaultPolicyBlob(datastoreUrl);
}

// The profile id is passed on as the library's policy id, without conversion.
std::string HostGavroImpl::FetchApplicablePolicyBlob(const std::string& profileId, const std::string& datastoreUrl) {
    return GavroLib::GetPolicyBlobById(profileId, datastoreUrl);
}
