#include "platform/kernel_control/object_library.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>

#include "platform/directory/objects.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/testing/root_folder.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/objects.h"
#include "platform/simulated_host/world.h"

namespace {

using SimulatedHost::Host;
using SimulatedHost::World;
using Text = std::unique_ptr<char, decltype(&std::free)>;

const std::string kCluster = "0c000000-0000-0000-0000-000000000001";
const std::string kObject = "01000000-0000-0000-0000-000000000001";
const std::string kUri = "pexa://" + kObject;
constexpr ObjLibError kNoSuchObject = 2 << 16 | 4;

class ObjectLibrary : public testing::Test {
protected:
    ObjectLibrary() {
        Change([](Host& state) {
            JoinCluster(state, kCluster, SimulatedHost::DATA_NODE, "", 1);
            FormatGroup(state, "naa.ssd0", {"naa.cap0", "naa.cap1"});
            AddObject(state, {.uuid = kObject, .name = "fcd", .policy = R"((("stripeWidth" i2)))"}, "");
        });
    }

    static void Change(const World::Change& change) { World::Get().Apply(change); }
    static SimulatedHost::Object Read() { return World::Get().Read()->objects.at(0); }

    /// Sets the object's metadata, or clears it if `text` is null. Returns two error codes: that of the whole call and
    /// that of the object.
    static std::string SetMetadata(const std::string& uri, const char* text) {
        DDB* values = text != nullptr ? DDBCreate() : nullptr;
        if (text != nullptr) DDBSet(values, "pexa.HAMetaData", text);
        ObjLibExtParams params{};
        params.values = values;
        ObjLibExtParamsEntry entry{uri.c_str(), 8, &params, 77};
        const ObjLibError answer = ObjLib_ListSetExtParams(&entry, 1, 10);
        DDBDestroy(values);
        return std::to_string(answer) + " " + std::to_string(entry.result);
    }
    static std::string SetPolicy(const std::string& uri, const char* policy) {
        MsgList* messages = nullptr;
        const ObjLibError answer = ObjLib_SetPolicy(uri.c_str(), policy, 0, 0, &messages);
        const Text text(MsgList_ToEnglishString(messages), &std::free);
        MsgList_Free(messages);
        EXPECT_EQ(answer == 0, text == nullptr);
        EXPECT_EQ(ObjLib_SetPolicy(uri.c_str(), policy, 0, 0, nullptr), answer);
        return text != nullptr ? text.get() : "";
    }

    const Welmo::Test::RootFolder _root;
};

TEST_F(ObjectLibrary, ChangesObjectsOnlyWhileTheLibraryIsOpen) {
    const SimulatedHost::Object before = Read();
    EXPECT_NE(SetPolicy(kUri, "()"), "");
    EXPECT_NE(SetMetadata(kUri, "vm;prio=1"), "0 0");
    EXPECT_EQ(Read(), before);

    Welmo::CallGate::Fail("ObjLib_Init", "", [] { throw Welmo::Exception("no"); });
    EXPECT_NE(ObjLib_Init(), 0);
    ASSERT_EQ(ObjLib_Init(), 0);
    EXPECT_EQ(SetPolicy(kUri, R"((("hostFailuresToTolerate" i2)))"), "");
    EXPECT_EQ(SetMetadata(kUri, "vm;prio=1"), "0 0");
    EXPECT_EQ(Read().policy, R"((("hostFailuresToTolerate" i2)))");
    EXPECT_EQ(Read().haMetadata, "vm;prio=1");
    EXPECT_EQ(SetMetadata(kUri, nullptr), "0 0");
    EXPECT_EQ(Read().haMetadata, "");
    ObjLib_Exit();
    EXPECT_NE(SetPolicy(kUri, "()"), "");
}

TEST_F(ObjectLibrary, ReportsWhyAChangeFailed) {
    ASSERT_EQ(ObjLib_Init(), 0);
    const SimulatedHost::Object before = Read();
    EXPECT_NE(SetPolicy(kUri, R"((("hostFailures" i2)))").find("hostFailures"), std::string::npos);
    EXPECT_NE(SetPolicy(kUri, R"((("stripeWidth" "two")))").find("stripeWidth"), std::string::npos);
    for (const std::string& uri : {"pexa://" + kCluster, kObject, kUri + "/x"}) {
        EXPECT_NE(SetPolicy(uri, "()"), "");
        EXPECT_EQ(SetMetadata(uri, "x"), "0 " + std::to_string(kNoSuchObject));
    }
    constexpr int64_t kTimedOut = 110 << 16 | 4;
    Welmo::CallGate::Fail("ObjLib_ListSetExtParams.object", kObject, kTimedOut);
    EXPECT_EQ(SetMetadata(kUri, "x"), "0 " + std::to_string(kTimedOut));
    Welmo::CallGate::Fail("ObjLib_ListSetExtParams", "", 9);
    EXPECT_EQ(SetMetadata(kUri, "x"), "9 77");
    EXPECT_EQ(Read(), before);

    EXPECT_EQ(ObjLib_GetErrorType(kTimedOut), 4);
    EXPECT_STREQ(ObjLib_Err2String(kNoSuchObject), "No such file or directory");
    EXPECT_STREQ(ObjLib_Err2String(5 << 16 | 7), "Error 5 of type 7");
}

TEST_F(ObjectLibrary, ReturnsUriPrefixDefaultPolicyAndCapacity) {
    const Text prefix(ObjLib_GetURIPrefix(3), &std::free);
    size_t length = 0;
    const Text uri(Str_Asprintf(&length, "%s%s", prefix.get(), kObject.c_str()), &std::free);
    EXPECT_EQ(uri.get(), kUri);
    EXPECT_EQ(length, kUri.size());
    EXPECT_EQ(ObjLib_GetURIPrefix(1), nullptr);

    const auto getPolicy = [](const char* url) {
        uint32_t size = 0;
        char* text = nullptr;
        const KELM_ReturnStatus status = PEXA_GetDatastoreDefaultPolicy(url, &size, &text);
        const Text freed(text, &std::free);
        return status == KELM_OK ? std::string(text, size) : status == KELM_NOT_FOUND ? "none" : "?";
    };
    constexpr const char* kDatastore = "ds:///bvfs/volumes/pexa:0c00000000000000-0000000000000001/";
    EXPECT_EQ(getPolicy(kDatastore), "none");
    Change([](Host& state) { state.defaultPolicy = R"((("hostFailuresToTolerate" i1)))"; });
    EXPECT_EQ(getPolicy(kDatastore), R"((("hostFailuresToTolerate" i1)))");
    EXPECT_EQ(getPolicy("ds:///bvfs/volumes/local/"), "none");

    Change([](Host& state) { GetDisk(state, "naa.cap1").used = 100; });
    uint64_t capacity = 0;
    uint64_t used = 0;
    EXPECT_EQ(Pexa_GetCapacityWithCondition(0, 0, &capacity, &used, 0, 0, 0, 0, 0, 1), KELM_OK);
    EXPECT_EQ(capacity, 2'000'000'000'000U);
    EXPECT_EQ(used, 100U);
}

TEST_F(ObjectLibrary, FindsObjectsInTheDirectory) {
    PEXAUUID cluster{};
    PEXAUUID object{};
    const PEXAUUID defaultDatastore{};
    PexaUuidFromText(kCluster, cluster);
    EXPECT_EQ(PEXA_LookupNuvkoName(&cluster, &defaultDatastore, "catalog", &object, 0), KELM_NOT_FOUND);
    EXPECT_EQ(PEXA_LookupNuvkoName(&cluster, &cluster, "fcd", &object, 0), KELM_NOT_FOUND);
    EXPECT_EQ(PEXA_LookupNuvkoName(&cluster, &defaultDatastore, "fcd", &object, 0), KELM_OK);
    EXPECT_EQ(PexaUuidToText(object), kObject);

    bool isAccessible = false;
    EXPECT_EQ(PexaCompliance_IsObjectAccessible(0, &object, &isAccessible), KELM_OK);
    EXPECT_TRUE(isAccessible);
    Change([](Host& state) { UnmountGroup(state, "naa.ssd0"); });
    EXPECT_EQ(PexaCompliance_IsObjectAccessible(0, &object, &isAccessible), KELM_OK);
    EXPECT_FALSE(isAccessible);
    EXPECT_EQ(PexaCompliance_IsObjectAccessible(0, &cluster, &isAccessible), KELM_NOT_FOUND);
}

}  // namespace
