#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

namespace TekuGavro {

/// The rules of a storage policy, as text, for all datastores with the namespace `dsNamespace`.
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

/// The host's cache of storage policies. It is kept in the host's configuration store, and all processes on the host
/// share it.
///
/// All methods can be called from any thread. If the store fails, they throw `TekuSettingStore::SettingStoreException`,
/// and the cache is unchanged. Methods that look up a blob return an empty text if there is none.
class GavroLib {
public:
    GavroLib() = delete;

    /// Does nothing, because the library needs no preparation.
    static void Init() {}
    /// Deletes all policies and all datastores. If the store can't delete the policies, this function still deletes the
    /// datastores, and vice versa. It throws no exception in that case.
    static void Reset();

    /// Replaces all policies in one transaction, and then calls the change callback. If the callback throws an
    /// exception, the caller gets it, but the policies are already stored. Blobs without a namespace are left out. If
    /// several policies have the same name, only the last one is kept. The same applies to several blobs of a policy
    /// with the same namespace.
    static void AddPolicyInfo(const std::vector<GavroPolicyInfo>& policies);
    /// Replaces all datastores in one transaction, and then calls the change callback like AddPolicyInfo(). If several
    /// datastores have the same url, only the last one is kept.
    static void AddDatastoreInfo(const std::vector<GavroDatastoreInfo>& datastores);

    /// Sets the change callback, and replaces the previous one. It is called after each successful AddPolicyInfo() or
    /// AddDatastoreInfo() in this process, on the thread that made the change. No lock is held during the call.
    static void RegisterAddPolicyCallback(std::function<void()>&& callback);
    static void ClearAddPolicyCallback();

    /// These two return all policies or all datastores. Entries that can't be read are left out.
    static std::vector<GavroPolicyInfo> ListPolicyInfo();
    static std::vector<GavroDatastoreInfo> ListDatastoreInfo();

    /// These two return the policy's blob for the namespace "PEXA".
    static std::string GetPexaPolicyBlobById(const std::string& policyId);
    static std::string GetPexaPolicyBlobByName(const std::string& policyName);
    /// Returns the policy's blob for the namespace of this datastore.
    static std::string GetPolicyBlobById(const std::string& policyId, const std::string& datastoreUrl);
    /// Returns the blob of the datastore's default policy, for the namespace of this datastore.
    static std::string GetDefaultPolicyBlob(const std::string& datastoreUrl);

    /// Returns a hash of all policies and a hash of all datastores. Two hosts have the same hashes if their caches have
    /// the same contents.
    static GavroTekuConfHash GetDbHash();
};

}  // namespace TekuGavro
