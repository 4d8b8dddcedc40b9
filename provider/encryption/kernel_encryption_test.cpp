// Tests which keys a host accepts, and which settings it then writes. If the host accepted incomplete keys, its data
// could become unreadable.
#include "provider/encryption/kernel_encryption.h"

#include <gtest/gtest.h>

#include "platform/base_types/encryption.h"

namespace Hostsvc {
namespace {

using HostCtl::Pexa::PexaEncryptionConfig;
using Change = std::function<void(EncryptionUpdateSpec&)>;
using Text = Welmo::Optional<std::string> EncryptionUpdateSpec::*;

const Welmo::Service::Logger& Log() { return *Welmo::Service::Logger::sDefaultLogger; }

// Runs a check and turns its outcome into text, so that one table column can describe both
// results: the message of the PexaCtlException, or an empty string if the check accepted its
// input. Exceptions of other types aren't caught here and fail the test.
std::string GetRefusal(const std::function<void()>& action) {
    try {
        action();
    } catch (const HostCtl::Lib::Pexa::PexaCtlException& e) {
        return e.GetMessage();
    }
    return "";
}

/// Returns a configuration with the data key "d1", wrapped with the KEK "k1" of the key servers "kms-a".
EncryptionConfig MakePresent() {
    EncryptionConfig config;
    config.kmsClusterId = "kms-a";
    config.hostKeyId = "h1";
    config.kekId = "k1";
    config.kekVerifier = "verifier of k1";
    config.dekId = "d1";
    config.wrappedDek = "k1/d1";
    config.dekVerifier = "verifier of d1";
    config.iv = "iv";
    config.dekGenerationId = 1;
    return config;
}

/// Returns a request that contains the settings of MakePresent().
EncryptionUpdateSpec MakeRequest() {
    const EncryptionConfig present = MakePresent();
    EncryptionUpdateSpec request;
    // A request has no field of its own for the id of the key servers. It travels as
    // `keyProviderId` in each list entry, and PlanChange() compares that with the present
    // `kmsClusterId`.
    request.kmsList = std::vector<HostCtl::Pexa::KmsInfo>{{.name = "one", .keyProviderId = present.kmsClusterId}};
    request.hostKeyId = present.hostKeyId;
    request.kekId = present.kekId;
    request.kekVerifier = present.kekVerifier;
    request.dekId = present.dekId;
    request.wrappedDek = present.wrappedDek;
    request.dekVerifier = present.dekVerifier;
    request.iv = present.iv;
    request.dekGenerationId = present.dekGenerationId;
    return request;
}

// Each row takes one field away from an otherwise complete request. The pointer to member
// `missing` selects the field, so that one loop body can serve all rows. The first group uses a
// real KEK, and the second an empty `kekId`, for which the old data key is required instead of the
// current one.
TEST(ValidateEncryptionEnableSpec, ReportsMissingFields) {
    struct Case {
        const char* kek;
        Text missing;
        const char* refusal;
    };
    for (const Case& c : {
             // Allowed, because the kernel may know the host key already.
             Case{"k1", &EncryptionUpdateSpec::hostKeyId, ""},
             Case{"k1", &EncryptionUpdateSpec::kekVerifier, "kekVerifier is empty"},
             Case{"k1", &EncryptionUpdateSpec::dekId, "dekId is empty"},
             Case{"k1", &EncryptionUpdateSpec::dekVerifier, "dekVerifier is empty"},
             Case{"k1", &EncryptionUpdateSpec::wrappedDek, "wrappedDek is empty"},
             Case{"k1", &EncryptionUpdateSpec::oldDekId, ""},
             Case{"k1", &EncryptionUpdateSpec::oldWrappedDek, "old wrappedDek is empty"},
             Case{"k1", &EncryptionUpdateSpec::iv, "iv is empty"},
             Case{"", &EncryptionUpdateSpec::dekId, ""},
             Case{"", &EncryptionUpdateSpec::oldDekId, "old dekId is empty"},
             Case{"", &EncryptionUpdateSpec::oldDekVerifier, "old dekVerifier is empty"},
             Case{"", &EncryptionUpdateSpec::oldWrappedDek, "old wrappedDek is empty"},
             Case{"", &EncryptionUpdateSpec::iv, "iv is empty"},
         }) {
        SCOPED_TRACE(std::string(c.kek) + ": " + c.refusal);
        EncryptionUpdateSpec request = MakeRequest();
        request.kekId = std::string(c.kek);
        // Fills all fields of the old key, so that the row's field is the only one missing. In the
        // row "k1" with `oldWrappedDek`, the old id is still "of d0", so its wrapped form is
        // demanded. If only `oldDekId` is missing, no old key is named and the other two fields
        // don't matter.
        request.oldDekId = request.oldWrappedDek = request.oldDekVerifier = std::string("of d0");
        // An empty string and an unset field must both count as missing. The same refusal is
        // therefore expected twice, once for each form.
        request.*c.missing = std::string();
        EXPECT_EQ(GetRefusal([&] { ValidateEncryptionEnableSpec(request); }), c.refusal);
        (request.*c.missing).Unset();
        EXPECT_EQ(GetRefusal([&] { ValidateEncryptionEnableSpec(request); }), c.refusal);
    }
}

TEST(ValidateEncryptionRekeySpec, RejectsOverlappingDeepRekeysAndIncompleteKeys) {
    struct Case {
        const char* refusal;
        std::function<void(EncryptionConfig&)> before;
        Change change;
    };
    // The returned function captures by value, because it runs later, when the parameters of `set`
    // no longer exist.
    const auto set = [](Text text, const char* value) {
        return [=](EncryptionUpdateSpec& request) { request.*text = std::string(value); };
    };
    // Asks for "d2" while naming the present key "d1" as the old one, which is what a valid start
    // of a deep rekey looks like. `wrappedDek` and `dekVerifier` keep the values for "d1", and the
    // request is still accepted: the check wants them to be there, but doesn't compare them with
    // the key.
    const auto deepRekey = [](EncryptionUpdateSpec& request) {
        request.dekId = std::string("d2");
        request.oldDekId = std::string("d1");
        request.oldWrappedDek = request.oldDekVerifier = std::string("of d1");
    };
    // Puts the host in the middle of a deep rekey: "d2" is already current, and "d1" is still kept
    // as the old key.
    const auto isActive = [](EncryptionConfig& present) {
        present.dekId = "d2";
        present.oldDekId = "d1";
    };
    // A generic lambda, because it has to fit both columns, whose functions take different types.
    const auto none = [](auto&) {};
    // The same new key id is judged by what the host has now. From "d1", asking for "d2" without
    // an old key is unexpected. During the rekey to "d2", asking for "d3" would start a second
    // one, but repeating "d2" is allowed.
    for (const Case& c : {
             Case{"", none, none},
             Case{"no kekId in spec config", none, set(&EncryptionUpdateSpec::kekId, "")},
             Case{"", none, deepRekey},
             Case{"unexpected deep rekey", none, set(&EncryptionUpdateSpec::dekId, "d2")},
             Case{"deep rekey re-entrance", isActive, set(&EncryptionUpdateSpec::dekId, "d3")},
             Case{"", isActive, set(&EncryptionUpdateSpec::dekId, "d2")},
             Case{"", isActive,
                  [](EncryptionUpdateSpec& request) {  // ends the deep rekey
                      // Here the old id is set but empty, which asks for the old key to be
                      // dropped. In the row before, it is unset. Both are accepted, because "d2"
                      // is already the current key.
                      request.dekId = std::string("d2");
                      request.oldDekId = std::string();
                  }},
             Case{"old wrappedDek is empty", none,
                  [&](EncryptionUpdateSpec& request) {
                      deepRekey(request);
                      request.oldWrappedDek.Unset();
                  }},
             Case{"wrappedDek is empty", none,
                  [](EncryptionUpdateSpec& request) {
                      // A new KEK needs the data key wrapped again, since "k2" can't unwrap what
                      // "k1" has wrapped.
                      request.kekId = std::string("k2");
                      request.wrappedDek.Unset();
                  }},
             Case{"old dekVerifier is empty", isActive,  // the new KEK must wrap the old data key, too
                  [](EncryptionUpdateSpec& request) {
                      request.kekId = std::string("k2");
                      request.dekId = std::string("d2");
                  }},
             Case{"encryption was enabled with empty iv", [](EncryptionConfig& present) { present.iv = ""; }, none},
             Case{"encryption was enabled with empty host key id",
                  [](EncryptionConfig& present) { present.hostKeyId = ""; }, none},
             Case{"",
                  [](EncryptionConfig& present) {
                      present.hostKeyId = "";
                      present.isInCldx = true;
                  },
                  none},
         }) {
        SCOPED_TRACE(c.refusal);
        EncryptionConfig present = MakePresent();
        c.before(present);
        // The request is built from a fresh MakePresent(), not from the altered `present`. Its iv
        // and host key id are therefore filled even in the rows that clear them on the host, and
        // the refusal must come from the host's own configuration.
        EncryptionUpdateSpec request = MakeRequest();
        c.change(request);
        EXPECT_EQ(GetRefusal([&] { ValidateEncryptionRekeySpec(request, present, Log()); }), c.refusal);
    }
}

TEST(PlanChange, ContainsOnlyChangedSettings) {
    // Renders the planned changes as "field=value " for each setting that would be written. The
    // order is that of the settings file, followed by the other fields, and the expected texts
    // depend on it and on the trailing space.
    const auto plan = [](const Change& change) {
        EncryptionUpdateSpec request = MakeRequest();
        change(request);
        const PexaEncryptionConfig changes = PlanChange(request, MakePresent(), Log());
        std::string text;
// The included list expands this macro once for each setting, so a setting that is added there is
// covered here without further code.
#define ENCRYPTION_SETTING(Name, field) \
    if (changes.field) text += #field "=" + *changes.field + " ";
#include "platform/kernel_control/encryption_settings.def"
#undef ENCRYPTION_SETTING
        if (changes.dekGenerationId) text += "generation=" + std::to_string(*changes.dekGenerationId) + " ";
        if (changes.enabled) text += std::string("changing=") + (*changes.changing ? "1 " : "0 ");
        if (changes.syncing) text += std::string("syncing=") + (*changes.syncing ? "1 " : "0 ");
        return text;
    };
    // A request for syncing alone writes nothing. Two lines below, the generation changes from 1
    // to 2, and the plan then sets syncing although the request doesn't mention it.
    EXPECT_EQ(plan([](EncryptionUpdateSpec& request) { request.syncing = true; }), "");
    EXPECT_EQ(plan([](EncryptionUpdateSpec& request) { request.changing = false; }), "changing=0 ");
    EXPECT_EQ(plan([](EncryptionUpdateSpec& request) { request.dekGenerationId = 2; }), "generation=2 syncing=1 ");
    EXPECT_EQ(plan([](EncryptionUpdateSpec& request) {
                  request.kmsList = std::vector<HostCtl::Pexa::KmsInfo>{{.keyProviderId = "kms-b"}};
                  request.wrappedDek = std::string("k2/d1");
              }),
              "kmsClusterId=kms-b wrappedDek=k2/d1 ");
    // The wrapped key differs from the present one, but its verifier is missing, so the plan
    // leaves it out.
    EXPECT_EQ(plan([](EncryptionUpdateSpec& request) {
                  request.wrappedDek = std::string("k2/d1");
                  request.dekVerifier.Unset();
              }),
              "");
}

TEST(EncryptionInfo, ConvertsToTheApiTypeAndBack) {
    EncryptionUpdateSpec state = MakeRequest();
    state.enabled = true;
    // Set to false, while `changing` stays unset. The conversion must keep these two apart.
    state.syncing = false;
    state.clientCert = std::string("certificate");
    // An empty client key is expected to be unset in the API type.
    state.clientKey = std::string();
    state.kmsServerCerts = std::vector<std::string>{"one", "two"};
    // The second server is marked with `skip`, so only the first one may reach the API type.
    state.kmsList = std::vector<HostCtl::Pexa::KmsInfo>{
        {.name = "one", .keyProviderId = "kms-a", .address = "10.0.0.9", .port = 5696},
        {.name = "two", .keyProviderId = "kms-a", .skip = true}};
    const auto info = ToEncryptionInfo(state);
    EXPECT_FALSE(info->changing.IsSet());
    EXPECT_FALSE(info->clientKey.IsSet());
    ASSERT_EQ(info->kmipServers->size(), 1U);
    const EncryptionUpdateSpec back = ToEncryptionUpdateSpec(*info);
    EXPECT_TRUE(back.enabled.GetValue() && back.syncing.IsSet() && !back.changing.IsSet());
    EXPECT_EQ(back.kmsServerCerts, state.kmsServerCerts);
    EXPECT_EQ(back.kmsList.GetValue().front().port, 5696);
    EXPECT_EQ(GetKeyProviderId(back), "kms-a");
    EXPECT_EQ(back.dekGenerationId, state.dekGenerationId);
    // Compares the API types and not the requests, because `back` has lost the skipped server and
    // the empty client key. Converting it again must give the same result.
    EXPECT_TRUE(ToEncryptionInfo(back)->_IsEqual(info.Get(), false));
    EXPECT_FALSE(ToEncryptionUpdateSpec({}).kmsList.IsSet());
}

}  // namespace
}  // namespace Hostsvc
