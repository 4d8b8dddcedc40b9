#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace TekuGavro {

/// The blob of one storage policy for the datastores of one namespace.
struct GavroPolicyBlob {
    std::string policyBlob;
    std::string dsNamespace;
};

struct GavroPolicyInfo {
    std::vector<GavroPolicyBlob> policyBlobs;
    std::string policyName;
    std::string policyId;
    std::string policyDescription;
    int64_t generationNumber = 0;
};

struct GavroDatastoreInfo {
    std::string datastoreUrl;
    std::string dsNamespace;
    std::string defaultPolicyId;
};

struct GavroTekuConfHash {
    std::string policyInfoHash;
    std::string dsInfoHash;
};

/// The host's cache of storage policies, kept in the host configuration store and shared by all its processes.
///
/// Holds no state but the change callback; any thread may call. A failure of the store leaves every operation as
/// `TekuSettingStore::SettingStoreException`, and the cache as it was. Lookups answer an empty text for what is absent.
class GavroLib {
public:
    GavroLib() = delete;

    /// Does nothing: the library needs no preparation.
    static void Init() {}
    /// Deletes all policies and datastores. What the store refuses to delete stays, without an error.
    static void Reset();

    /// Replaces all policies, as one change; then calls the change callback, whose exceptions reach the caller. Blobs
    /// without a namespace are left out. Of two policies with one name the later is kept, as of two blobs of a policy
    /// with one namespace.
    static void AddPolicyInfo(const std::vector<GavroPolicyInfo>& policies);
    /// The same for all datastores, by url.
    static void AddDatastoreInfo(const std::vector<GavroDatastoreInfo>& datastores);

    /// Takes the place of the callback that is registered. It runs in the thread that made the change, without a lock.
    static void RegisterAddPolicyCallback(std::function<void()>&& callback);
    static void ClearAddPolicyCallback();

    /// Entries that cannot be read are left out.
    static std::vector<GavroPolicyInfo> ListPolicyInfo();
    static std::vector<GavroDatastoreInfo> ListDatastoreInfo();

    /// These two give the blob for the namespace "PEXA".
    static std::string GetPexaPolicyBlobById(const std::string& policyId);
    static std::string GetPexaPolicyBlobByName(const std::string& policyName);
    /// The blob for the datastore's namespace.
    static std::string GetPolicyBlobById(const std::string& policyId, const std::string& datastoreUrl);
    /// The blob of the datastore's default policy for the datastore's namespace.
    static std::string GetDefaultPolicyBlob(const std::string& datastoreUrl);

    /// Tells by two short texts whether another host's cache holds the same.
    static GavroTekuConfHash GetDbHash();
};

}  // namespace TekuGavro
