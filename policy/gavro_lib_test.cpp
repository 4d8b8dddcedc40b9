/*
 * Runs the library against the configuration store, with a new root folder for each test. The
 * tests write through the public functions, read the results back, and compare hashes with fixed
 * values. CallGate makes a chosen store call fail. Such a failure is used up by one matching call,
 * so a test can repeat the same operation right afterwards and expect it to succeed.
 */
#include "policy/gavro_lib.h"

#include <gmock/gmock.h>

#include <new>

#include "platform/config_store/transaction.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/testing/root_folder.h"

namespace TekuGavro {
namespace {

using namespace std::string_literals;
using TekuSettingStore::SettingStore;
using TekuSettingStore::SettingStoreException;
using TekuSettingStore::SettingStoreObject;
using testing::ElementsAre;
using testing::IsEmpty;
using Welmo::CallGate;

// The empty description and the generation number 1 are part of the hashed text, so changing them
// here would break the fixed hash of the twins below.
GavroPolicyInfo Policy(const std::string& name, const std::string& id, std::vector<GavroPolicyBlob> blobs = {}) {
    return {std::move(blobs), name, id, "", 1};
}

std::vector<std::string> PolicyNames() {
    std::vector<std::string> names;
    for (const GavroPolicyInfo& policy : GavroLib::ListPolicyInfo()) names.push_back(policy.policyName);
    return names;
}

class GavroLibTest : public testing::Test {
protected:
    // The callback outlives a test, and some callbacks here capture local variables by reference.
    // One that was left behind would use them after their end.
    ~GavroLibTest() override { GavroLib::ClearAddPolicyCallback(); }

private:
    const Welmo::Test::RootFolder _root;
};

TEST_F(GavroLibTest, ListsStoredPoliciesAndDatastores) {
    EXPECT_THAT(GavroLib::ListPolicyInfo(), IsEmpty());
    EXPECT_THAT(GavroLib::ListDatastoreInfo(), IsEmpty());
    GavroLib::AddPolicyInfo({Policy("replaced", "x")});
    // Only two of these four blobs remain: "dropped" has no namespace, and "later" overwrites
    // "earlier". The generation number is negative and needs more than 32 bits, and one blob
    // contains a NUL byte.
    GavroLib::AddPolicyInfo({{{{"blob\0b"s, "ns"}, {"dropped", ""}, {"earlier", "PEXA"}, {"later", "PEXA"}},
                              "Gold",
                              "id",
                              "text",
                              int64_t{-1} << 40},
                             Policy("", "nameless")});
    GavroLib::AddDatastoreInfo({{"url", "ns", "id"}, {"", "", ""}});

    const auto policies = GavroLib::ListPolicyInfo();
    // The nameless policy comes first although it was added last, and "replaced" is gone.
    ASSERT_THAT(PolicyNames(), ElementsAre("", "Gold"));
    EXPECT_THAT(policies[0].policyBlobs, IsEmpty());
    EXPECT_EQ(policies[1].policyId, "id");
    EXPECT_EQ(policies[1].policyDescription, "text");
    EXPECT_EQ(policies[1].generationNumber, int64_t{-1} << 40);
    ASSERT_THAT(policies[1].policyBlobs, testing::SizeIs(2));
    // "PEXA" is listed before "ns", because uppercase letters precede lowercase ones in ASCII.
    EXPECT_EQ(policies[1].policyBlobs[0].policyBlob, "later");
    EXPECT_EQ(policies[1].policyBlobs[1].policyBlob, "blob\0b"s);
    EXPECT_EQ(policies[1].policyBlobs[1].dsNamespace, "ns");
    const auto datastores = GavroLib::ListDatastoreInfo();
    ASSERT_THAT(datastores, testing::SizeIs(2));
    EXPECT_EQ(datastores[1].datastoreUrl + datastores[1].dsNamespace + datastores[1].defaultPolicyId, "urlnsid");
}

TEST_F(GavroLibTest, LooksUpBlobs) {
    GavroLib::AddPolicyInfo({Policy("Gold", "p-1", {{"gold", "PEXA"}, {"gold2", "ns2"}}),
                             Policy("Plain", "p-2", {{"plain2", "ns2"}}),
                             // If several policies have the same id, only the first one is used, even if it has no
                             // blob.
                             Policy("Twin a", "p-3"), Policy("Twin b", "p-3", {{"twin", "PEXA"}})});
    // Only "one" leads to a default blob. The policy of "two" has no blob for "PEXA", and the
    // other two lack a policy id or a namespace.
    GavroLib::AddDatastoreInfo(
        {{"one", "ns2", "p-1"}, {"two", "PEXA", "p-2"}, {"no policy", "PEXA", ""}, {"no namespace", "", "p-1"}});

    EXPECT_EQ(GavroLib::GetPexaPolicyBlobById("p-1"), "gold");
    EXPECT_EQ(GavroLib::GetPexaPolicyBlobByName("Gold"), "gold");
    // The datastore only contributes its namespace "ns2" here. Its own default policy, "p-1",
    // plays no role.
    EXPECT_EQ(GavroLib::GetPolicyBlobById("p-2", "one"), "plain2");
    EXPECT_EQ(GavroLib::GetDefaultPolicyBlob("one"), "gold2");
    // "p-2" exists but has no blob for "PEXA", "p-3" finds "Twin a" first, and "p-4" doesn't
    // exist.
    for (const std::string absent : {"", "p-2", "p-3", "p-4"}) {
        EXPECT_EQ(GavroLib::GetPexaPolicyBlobById(absent), "") << absent;
    }
    // "p-1" is an id, which must not be accepted as a name.
    for (const std::string absent : {"", "Plain", "p-1"}) {
        EXPECT_EQ(GavroLib::GetPexaPolicyBlobByName(absent), "") << absent;
    }
    for (const std::string absent : {"", "two", "no policy", "no namespace", "three"}) {
        EXPECT_EQ(GavroLib::GetDefaultPolicyBlob(absent), "") << absent;
    }
    EXPECT_EQ(GavroLib::GetPolicyBlobById("p-1", "no namespace"), "");
    EXPECT_EQ(GavroLib::GetPolicyBlobById("", "one"), "");
}

// Hosts compare their hashes, so these values must never change.
TEST_F(GavroLibTest, ComputesTheSameHashesAsOtherHosts) {
    const auto policyHash = [](const std::vector<GavroPolicyInfo>& policies) {
        GavroLib::AddPolicyInfo(policies);
        return GavroLib::GetDbHash().policyInfoHash;
    };
    const auto datastoreHash = [](const std::vector<GavroDatastoreInfo>& datastores) {
        GavroLib::AddDatastoreInfo(datastores);
        return GavroLib::GetDbHash().dsInfoHash;
    };
    // An empty cache has empty hashes, not the hash of an empty text.
    EXPECT_EQ(policyHash({}) + datastoreHash({}), "");
    // The hashed text is "nid1yx", as a blob's namespace goes before its content. The hexadecimal
    // CRC-32 of this text is then hashed once more.
    EXPECT_EQ(policyHash({{{{"x", "y"}}, "n", "i", "d", 1}}), "6e10768f");
    EXPECT_EQ(datastoreHash({{"a", "b", "c"}}), "55cf3057");
    // The empty datastore has an empty text and so adds nothing to the hash.
    EXPECT_EQ(datastoreHash({{"a", "b", "c"}, {"", "", ""}}), "55cf3057");
    // Sorting these policies by name gives another order than sorting them by id.
    EXPECT_EQ(policyHash({{{{"blobG", "PEXA"}, {"blobG2", "ns2"}}, "Gold", "p-2", "fast", 3},
                          {{{"blobS", "PEXA"}}, "Silver", "p-1", "", -1}}),
              "3290b36d");
    // This hash has only seven digits, because a leading zero is dropped.
    EXPECT_EQ(datastoreHash({{"ds:///vol/two/", "PEXA", "p-2"}, {"ds:///vol/one/", "ns2", "p-1"}}), "8aa59fb");

    std::vector<GavroPolicyInfo> twins;
    // Added from "n39" down to "n10". They all share one id, so only the names can decide their
    // order.
    for (int i = 39; i >= 10; --i) twins.push_back(Policy("n" + std::to_string(i), "same"));
    EXPECT_EQ(policyHash(twins), "cd06170e") << "policies with the same id are hashed in the order of their names";

    const std::string plain = policyHash({Policy("n", "i", {{"b", "ns"}})});
    // The name and the id count only up to the NUL byte, so the hash stays the same. The blob
    // counts in full, so the next hash differs.
    EXPECT_EQ(policyHash({Policy("n\0more"s, "i\0more"s, {{"b", "ns"}})}), plain);
    EXPECT_NE(policyHash({Policy("n", "i", {{"b\0more"s, "ns"}})}), plain);
}

TEST_F(GavroLibTest, FailedWriteChangesNothing) {
    int calls = 0;
    GavroLib::AddPolicyInfo({Policy("old", "1")});
    GavroLib::RegisterAddPolicyCallback([&] { ++calls; });
    const std::vector<GavroPolicyInfo> five = {Policy("a", "1"), Policy("b", "2"), Policy("c", "3"), Policy("d", "4"),
                                               Policy("e", "5")};
    // Fails at the third of five policies, when the old one has been deleted and two new ones have
    // been set in the transaction. All of that must be undone.
    CallGate::Fail("SettingStore.SetObject", "c", [] { throw SettingStoreException("disk full"); });
    EXPECT_THROW(GavroLib::AddPolicyInfo(five), SettingStoreException);
    // An exception that doesn't come from the store must undo the transaction as well, and reach
    // the caller with its type unchanged.
    CallGate::Fail("SettingStore.SetObject", "c", [] { throw std::bad_alloc(); });
    EXPECT_THROW(GavroLib::AddPolicyInfo(five), std::bad_alloc);
    for (const char* call : {"SettingStore.CommitTransaction", "SettingStore.BeginTransaction", "SettingStore.GetStore",
                             "SettingStore.DeleteObjects"}) {
        CallGate::Fail(call, "", [] { throw SettingStoreException("refused"); });
        EXPECT_THROW(GavroLib::AddPolicyInfo(five), SettingStoreException) << call;
    }
    // After six failed writes, the old policy is still there and the callback hasn't been called.
    EXPECT_THAT(PolicyNames(), ElementsAre("old"));
    EXPECT_EQ(calls, 0);

    GavroLib::AddPolicyInfo(five);
    EXPECT_THAT(PolicyNames(), ElementsAre("a", "b", "c", "d", "e"));
    EXPECT_EQ(calls, 1);
}

TEST_F(GavroLibTest, CallsTheCallbackAfterEachChange) {
    std::string calls;
    auto held = std::make_shared<int>();
    GavroLib::RegisterAddPolicyCallback([&calls, held] { calls += "first "; });
    GavroLib::RegisterAddPolicyCallback([&] {
        calls += std::to_string(GavroLib::ListPolicyInfo().size()) + " ";
        // The callback may unregister itself.
        if (calls == "0 0 1 ") GavroLib::ClearAddPolicyCallback();
    });
    // The first callback held the second reference. A count of 1 shows that replacing the callback
    // also destroyed it.
    EXPECT_EQ(held.use_count(), 1);
    // The callback appends the number of policies: "0 " here, "0 " for the datastores, nothing for
    // Reset(), and "1 " for policy "a". It then clears itself, so the last write adds nothing.
    GavroLib::AddPolicyInfo({});
    GavroLib::AddDatastoreInfo({{"url", "", ""}});
    GavroLib::Reset();
    GavroLib::AddPolicyInfo({Policy("a", "1")});
    GavroLib::AddPolicyInfo({});
    GavroLib::ClearAddPolicyCallback();
    EXPECT_EQ(calls, "0 0 1 ");

    GavroLib::RegisterAddPolicyCallback([] { throw std::runtime_error("listener"); });
    EXPECT_THROW(GavroLib::AddPolicyInfo({Policy("b", "1")}), std::runtime_error);
    EXPECT_THAT(PolicyNames(), ElementsAre("b"));
}

TEST_F(GavroLibTest, ResetIgnoresEntriesThatCannotBeDeleted) {
    GavroLib::AddPolicyInfo({Policy("a", "1")});
    GavroLib::AddDatastoreInfo({{"url", "", ""}});
    // Only the deletion of the policies fails, so "a" stays while the datastores are deleted.
    CallGate::Fail("SettingStore.DeleteObjects", "gavro_policies", [] { throw SettingStoreException("refused"); });
    GavroLib::Reset();
    EXPECT_THAT(PolicyNames(), ElementsAre("a"));
    EXPECT_THAT(GavroLib::ListDatastoreInfo(), IsEmpty());
    // The commit comes after both deletions, outside the handler in Reset(), so this error reaches
    // the caller.
    CallGate::Fail("SettingStore.CommitTransaction", "", [] { throw SettingStoreException("refused"); });
    EXPECT_THROW(GavroLib::Reset(), SettingStoreException);
    GavroLib::Reset();
    EXPECT_THAT(PolicyNames(), IsEmpty());
}

TEST_F(GavroLibTest, SkipsDamagedEntries) {
    GavroLib::AddPolicyInfo({Policy("a", "1"), Policy("c", "3")});
    const std::string hash = GavroLib::GetDbHash().policyInfoHash;
    // Written directly to the store, because AddPolicyInfo() can only store a name as text, not as
    // a number.
    const auto damaged = std::make_shared<SettingStoreObject>(
        TekuSettingStore::SettingStoreObjectId("gavro_policies", "storage", "teku", "b"));
    damaged->SetValue("name", 7);
    TekuSettingStore::RunTransaction([&](SettingStore& store) { store.SetObject(damaged, 0); });
    EXPECT_THAT(PolicyNames(), ElementsAre("a", "c"));
    // GetDbHash() uses the same listing, so the skipped entry doesn't affect the hash either.
    EXPECT_EQ(GavroLib::GetDbHash().policyInfoHash, hash);
}

}  // namespace
}  // namespace TekuGavro
