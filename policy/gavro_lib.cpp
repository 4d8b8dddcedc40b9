/*
 * Keeps each policy and each datastore as one object in the configuration store, with the policy's
 * name or the datastore's url as the instance. Writes replace a whole set in one transaction and
 * then run the change callback. Reads open the store for each call and turn its objects back into
 * records. A blob lookup by url joins both sets: the datastore gives the namespace, and for the
 * default blob also the policy id, and the policy's object then gives the blob. The callback lives
 * only in this process, and a guard protects it.
 */
#include "policy/gavro_lib.h"

#include <memory>
#include <utility>

#include "platform/config_store/transaction.h"
#include "platform/runtime/object.h"

namespace TekuGavro {

namespace {

using TekuSettingStore::FilterSpecObject;
using TekuSettingStore::kEmptyString;
using TekuSettingStore::SettingStore;
using TekuSettingStore::SettingStoreException;
using TekuSettingStore::SettingStoreObject;
using TekuSettingStore::SettingStoreObjectId;
using TekuSettingStore::StoreObject;

constexpr char kPolicies[] = "gavro_policies";
constexpr char kDatastores[] = "gavro_datastores";
constexpr char kBlobs[] = "blobs";
constexpr char kPexaNamespace[] = "PEXA";

// Without an instance, the id serves in a filter that matches all objects with this key.
SettingStoreObjectId IdOf(const char* key, const std::string& instance = {}) {
    return {key, "storage", "teku", instance};
}

std::shared_ptr<SettingStore> OpenStore() { return SettingStore::GetStore(TekuSettingStore::sGlobalNamespace); }

// Run() calls its own shared copy after the guard is released. A callback that is replaced
// meanwhile therefore stays alive until its call ends, and a callback may itself call Replace().
class ChangeCallback {
public:
    void Replace(std::function<void()> callback) {
        // An empty function becomes a null pointer, so the null check in Run() is enough.
        auto slot = callback ? std::make_shared<const std::function<void()>>(std::move(callback)) : nullptr;
        const Welmo::AtomicGuard guard(_guard);
        // After the swap, `slot` holds the previous callback. It is declared before the guard and
        // so destroyed after it, which means that destructors of captured objects run without the
        // lock.
        _callback.swap(slot);
    }

    void Run() {
        if (const auto callback = Get()) (*callback)();
    }

private:
    std::shared_ptr<const std::function<void()>> Get() {
        const Welmo::AtomicGuard guard(_guard);
        return _callback;
    }

    Welmo::AtomicGuard::Slot _guard;
    std::shared_ptr<const std::function<void()>> _callback;
};

/// Returns the change callback. It is never destroyed, because other threads may still use it while the process exits.
ChangeCallback& Callback() {
    static auto& callback = *new ChangeCallback;
    return callback;
}

std::shared_ptr<SettingStoreObject> ToObject(const GavroPolicyInfo& policy) {
    auto object = std::make_shared<SettingStoreObject>(IdOf(kPolicies, policy.policyName));
    object->SetValue("name", policy.policyName);
    object->SetValue("policy_id", policy.policyId);
    object->SetValue("description", policy.policyDescription);
    object->SetValue("generation_number", policy.generationNumber);
    for (const GavroPolicyBlob& blob : policy.policyBlobs) {
        // Nobody could look up such a blob, because BlobById() returns early for an empty
        // namespace.
        if (blob.dsNamespace.empty()) continue;
        const auto subObject = object->CreateSubObject({kBlobs, blob.dsNamespace});
        subObject->SetValue("blob", blob.policyBlob);
        subObject->SetValue("datastore_namespace", blob.dsNamespace);
    }
    return object;
}

std::shared_ptr<SettingStoreObject> ToObject(const GavroDatastoreInfo& datastore) {
    auto object = std::make_shared<SettingStoreObject>(IdOf(kDatastores, datastore.datastoreUrl));
    object->SetValue("url", datastore.datastoreUrl);
    object->SetValue("datastore_namespace", datastore.dsNamespace);
    object->SetValue("drp_policy_id", datastore.defaultPolicyId);
    return object;
}

std::string Text(const StoreObject& object, const char* name) {
    std::string text;
    object.GetValue(name, text);
    return text;
}

void Read(const SettingStoreObject& object, GavroPolicyInfo& policy) {
    policy.policyName = Text(object, "name");
    policy.policyId = Text(object, "policy_id");
    policy.policyDescription = Text(object, "description");
    object.GetValue("generation_number", policy.generationNumber);
    const FilterSpecObject blobs(kBlobs, kEmptyString, kEmptyString, "");
    for (const auto& blob : object.GetSubObjectInstances(blobs)) {
        // Both fields are strings, so the compiler wouldn't notice a wrong order: the blob comes
        // first, then its namespace.
        policy.policyBlobs.push_back({Text(*blob, "blob"), Text(*blob, "datastore_namespace")});
    }
}

void Read(const SettingStoreObject& object, GavroDatastoreInfo& datastore) {
    datastore.datastoreUrl = Text(object, "url");
    datastore.dsNamespace = Text(object, "datastore_namespace");
    datastore.defaultPolicyId = Text(object, "drp_policy_id");
}

template <typename Record>
void ReplaceAll(const char* key, const std::vector<Record>& records) {
    TekuSettingStore::RunTransaction([&](SettingStore& store) {
        // Deleting first removes the entries that `records` no longer contains. With empty
        // `records`, this is the whole change.
        store.DeleteObjects(FilterSpecObject(IdOf(key)));
        for (const Record& record : records) store.SetObject(ToObject(record), 0);
    });
    // Runs after the commit, so the callback already reads the new set. If the transaction throws,
    // this line isn't reached.
    Callback().Run();
}

template <typename Record>
std::vector<Record> List(const char* key) {
    std::vector<Record> records;
    for (const auto& object : OpenStore()->GetObjects(FilterSpecObject(IdOf(key)))) {
        // Covers a single entry only. Errors of OpenStore() or GetObjects() still reach the
        // caller.
        try {
            Record record;
            Read(*object, record);
            records.push_back(std::move(record));
        } catch (const SettingStoreException&) {
            // Skip a damaged entry, so that the others can still be read.
        }
    }
    return records;
}

std::string BlobOf(const SettingStoreObject& policy, const std::string& dsNamespace) {
    const auto blob = policy.GetSubObject({kBlobs, dsNamespace});
    return blob ? Text(*blob, "blob") : std::string();
}

std::string BlobById(const std::string& policyId, const std::string& dsNamespace) {
    // Policies can be stored without an id, and an empty `policyId` would match the first of them.
    if (policyId.empty() || dsNamespace.empty()) return {};
    // The id isn't part of the object's key, so the policies must be searched one by one.
    for (const auto& policy : OpenStore()->GetObjects(FilterSpecObject(IdOf(kPolicies)))) {
        if (Text(*policy, "policy_id") == policyId) return BlobOf(*policy, dsNamespace);
    }
    return {};
}

// Returns an empty text for an unknown url too, which BlobById() then treats like a missing
// namespace or id.
std::string DatastoreText(const std::string& url, const char* name) {
    if (url.empty()) return {};
    const auto datastore = OpenStore()->GetObject(IdOf(kDatastores, url));
    return datastore ? Text(*datastore, name) : std::string();
}

}  // namespace

// Unlike ReplaceAll(), this doesn't run the change callback. The handler inside covers only the
// deletions, so a failed commit still throws.
void GavroLib::Reset() {
    TekuSettingStore::RunTransaction([](SettingStore& store) {
        for (const char* key : {kPolicies, kDatastores}) {
            try {
                store.DeleteObjects(FilterSpecObject(IdOf(key)));
            } catch (const SettingStoreException&) {
                // Ignore the error, so that at least the other entries are deleted.
            }
        }
    });
}

void GavroLib::AddPolicyInfo(const std::vector<GavroPolicyInfo>& policies) { ReplaceAll(kPolicies, policies); }

void GavroLib::AddDatastoreInfo(const std::vector<GavroDatastoreInfo>& datastores) {
    ReplaceAll(kDatastores, datastores);
}

void GavroLib::RegisterAddPolicyCallback(std::function<void()>&& callback) {
    // Leaves the caller's function empty, which a plain move wouldn't guarantee.
    Callback().Replace(std::exchange(callback, nullptr));
}

void GavroLib::ClearAddPolicyCallback() { Callback().Replace(nullptr); }

std::vector<GavroPolicyInfo> GavroLib::ListPolicyInfo() { return List<GavroPolicyInfo>(kPolicies); }

std::vector<GavroDatastoreInfo> GavroLib::ListDatastoreInfo() { return List<GavroDatastoreInfo>(kDatastores); }

std::string GavroLib::GetPexaPolicyBlobById(const std::string& policyId) { return BlobById(policyId, kPexaNamespace); }

std::string GavroLib::GetPexaPolicyBlobByName(const std::string& policyName) {
    if (policyName.empty()) return {};
    const auto policy = OpenStore()->GetObject(IdOf(kPolicies, policyName));
    return policy ? BlobOf(*policy, kPexaNamespace) : std::string();
}

std::string GavroLib::GetPolicyBlobById(const std::string& policyId, const std::string& datastoreUrl) {
    return BlobById(policyId, DatastoreText(datastoreUrl, "datastore_namespace"));
}

// For a datastore with the url "one", the namespace "ns2" and the default policy "p-1", this
// returns the blob that "p-1" has for "ns2".
std::string GavroLib::GetDefaultPolicyBlob(const std::string& datastoreUrl) {
    const std::string policyId = DatastoreText(datastoreUrl, "drp_policy_id");
    if (policyId.empty()) return {};
    return BlobById(policyId, DatastoreText(datastoreUrl, "datastore_namespace"));
}

}  // namespace TekuGavro
