/*
 * Checks the conversion between policy text and payload, both through PolicyFromText() and through
 * the exported C functions. The helpers turn a failure into a string, so the tests can compare
 * plain strings and a mismatch shows its cause. Round trips start from a text, or from a
 * PexaConfigurationPolicy that MakePayload() encodes, and compare the final text with the expected
 * one. Malformed texts are checked by their message, and the C functions by status and buffer
 * contents.
 */
#include "platform/directory/policy_text.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>
#include <string>

#include "platform/directory/payload_codec.h"
#include "platform/runtime/exception.h"

namespace {

// A failed conversion yields "status " and the number, which matches no policy text, so the
// comparison fails and shows the status.
std::string ToText(const std::vector<uint8_t>& policy) {
    char* text = nullptr;
    const auto status = PEXA_PexaExpressionToGavro(policy.data(), static_cast<uint32_t>(policy.size()), &text);
    if (status != KELM_OK) return "status " + std::to_string(status);
    // The temporary pointer lives until the string has copied the text, and then releases it with
    // std::free.
    return std::unique_ptr<char, decltype(&std::free)>(text, std::free).get();
}

std::string WhyRefused(std::string_view text) {
    try {
        PolicyFromText(text);
        return "accepted";
    } catch (const Welmo::Exception& refused) {
        return refused.what();
    }
}

// The comparison is exact, so the samples must use the spacing and attribute order that the
// converter writes. They include the limits of the number types: 4294967295 is 2^32-1,
// 18446744073709551615 is 2^64-1, and -9223372036854775808 is -2^63.
TEST(PolicyText, IsUnchangedAfterConversionToAPayloadAndBack) {
    for (const char* text : {
             "()",
             R"((("stripeWidth" i2) ("locality" "None")))",
             R"((("readOPS" (i0 i4294967295)) ("readLatency" (l1 l18446744073709551615)) ("addressSpace" l7)))",
             R"((("gavroProfileGenerationNumber" l+-9223372036854775808)))",
             R"((("affinity" ()) ("imageUuid" "00000005-0000-0000-0000-000000000006")))",
             R"((("affinity" ("00000001-0000-0000-0000-000000000002" "00000003-0000-0000-0000-000000000004"))))",
             R"((("gavroProfileId" "") ("gavroProfileName" "a\\b\" é")))",
         })
        EXPECT_EQ(ToText(PolicyFromText(text)), text);
    // Quotation marks in a name must not make a part of the name look like another attribute.
    PexaConfigurationPolicy policy{};
    // The name ends in a backslash, which would escape the closing quotation mark if it weren't
    // escaped itself.
    std::string name = R"(x") ("stripeWidth" i2) ("\)";
    policy.gavroProfileName = name.data();
    // The locality is marked as present but has no value, and must come out as an empty text.
    policy.gavroProfileNamePresent = policy.localityPresent = 1;
    const std::string text = ToText(MakePayload(policy));
    EXPECT_EQ(text, R"((("gavroProfileName" "x\") (\"stripeWidth\" i2) (\"\\") ("locality" "")))");
    EXPECT_EQ(ToText(PolicyFromText(text)), text);
}

TEST(PolicyText, AcceptsAnyWhitespaceAndAttributeOrder) {
    PexaConfigurationPolicy policy{};
    policy.stripeWidth = 2;
    policy.hostFailuresToTolerate = 1;
    policy.stripeWidthPresent = policy.hostFailuresToToleratePresent = 1;
    EXPECT_EQ(ToText(PolicyFromText(" ( (\"hostFailuresToTolerate\"\ti1)(\"stripeWidth\" i2 )\n) ")),
              ToText(MakePayload(policy)));
}

TEST(PolicyText, ReportsWhatIsWrongWithAMalformedPolicy) {
    // Positions count from 1, and a text that ends too early is reported one past its end: the
    // second case has 19 characters and fails at 20. A number that is too large is reported at its
    // first digit, but a wrong prefix at the prefix itself: in stripeWidth, i4294967296 fails at
    // 18 and l2 at 17. The case with a null character passes its length of 20, because the
    // string_view would otherwise end at that character.
    const struct {
        std::string_view text;
        const char* why;
    } cases[] = {
        {"", "The policy is malformed at character 1"},
        {"((\"stripeWidth\" i2)", "The policy is malformed at character 20"},
        {"(()) x", "The policy is malformed at character 3"},
        {"() x", "The policy is malformed at character 4"},
        {R"((("stripeWith" i2)))", R"(Policies have no attribute "stripeWith")"},
        {R"((("stripeWidth" i2) ("stripeWidth" i2)))", "The policy has the attribute stripeWidth twice"},
        {R"((("stripeWidth" i)))", "The policy is malformed at character 18, in stripeWidth"},
        {R"((("stripeWidth" i4294967296)))", "The policy is malformed at character 18, in stripeWidth"},
        {R"((("stripeWidth" l2)))", "The policy is malformed at character 17, in stripeWidth"},
        {R"((("stripeWidth" "2")))", "The policy is malformed at character 17, in stripeWidth"},
        {R"((("addressSpace" l+2)))", "The policy is malformed at character 19, in addressSpace"},
        {R"((("readOPS" (i1))))", "The policy is malformed at character 16, in readOPS"},
        {R"((("imageUuid" "none")))", "The policy is malformed at character 21, in imageUuid"},
        {R"((("locality" "C:\x")))", "The policy is malformed at character 18, in locality"},
        {std::string_view("((\"locality\" \"a\0b\"))", 20), "The policy is malformed at character 16, in locality"},
    };
    for (const auto& c : cases) EXPECT_EQ(WhyRefused(c.text), c.why) << c.text;
}

TEST(PolicyText, ReturnsAnErrorForSmallBuffersAndMalformedPolicies) {
    const char* text = R"((("stripeWidth" i2)))";
    const std::vector<uint8_t> expected = PolicyFromText(text);
    std::vector<uint8_t> policy(expected.size());
    // The vector is larger than this, but the function knows only the size that it is told.
    uint32_t length = 3;
    EXPECT_EQ(PEXA_GAVROToPexaPolicy(text, policy.data(), &length), KELM_BUFFER_TOO_SMALL);
    // The length is both input and output, so it is set again before the next call.
    length = static_cast<uint32_t>(policy.size());
    EXPECT_EQ(PEXA_GAVROToPexaPolicy(text, policy.data(), &length), KELM_OK);
    EXPECT_EQ(policy, expected);
    EXPECT_EQ(PEXA_GAVROToPexaPolicy("((", policy.data(), &length), KELM_BAD_PARAM);
    char* unset = nullptr;
    EXPECT_EQ(PEXA_PexaExpressionToGavro("?", 1, &unset), KELM_BAD_PARAM);
}

}  // namespace
