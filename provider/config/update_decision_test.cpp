#include "provider/config/update_decision.h"

#include <gtest/gtest.h>

#include "types/kor/pexa/host/configuration.h"
#include "types/kor/pexa/lifecycle.h"

namespace Hostsvc {
namespace {

using Kor::Pexa::Host::ConfigInfoEx;
using Welmo::Ref;

const std::string kPresent = "0c000000-0000-0000-0000-000000000001";
const std::string kOther = "0c000000-0000-0000-0000-000000000002";

TEST(UpdateDecisionTest, ChangesTheRoleOnlyIfTheRequestRequiresIt) {
    constexpr int kUnset = -1;
    constexpr int32_t kNone = PERSONALITY_NONE;
    constexpr int32_t kGroups = PERSONALITY_DISK_GROUPS;
    constexpr int32_t kKrenn = PERSONALITY_KRENN;
    struct {
        int enabled, krenn;  // requested values
        bool isEnabled;      // state before the update
        int32_t personality;
        std::string decision;  // the expected changes: "enable", "leave" and "personality", or "-" for none
        int32_t toBe;
    } const cases[] = {
        {1, kUnset, false, kNone, "enable personality", kGroups},
        {1, 1, false, kNone, "enable personality", kKrenn},
        {1, 0, false, kNone, "enable personality", kGroups},
        {1, kUnset, true, kGroups, "-", kNone},
        {1, 1, true, kGroups, "personality", kKrenn},
        {1, 1, true, kKrenn, "-", kNone},
        {kUnset, 0, true, kKrenn, "personality", kGroups},
        {0, kUnset, true, kKrenn, "leave personality", kNone},
        {0, 1, true, kGroups, "leave personality", kNone},
        {0, kUnset, false, kNone, "-", kNone},
        {kUnset, kUnset, true, kGroups, "-", kNone},
    };
    for (const auto& row : cases) {
        const Ref<ConfigInfoEx> requested(new ConfigInfoEx);
        if (row.enabled != kUnset) requested->enabled = row.enabled == 1;
        if (row.krenn != kUnset) requested->pexaKrennEnabled = row.krenn == 1;
        const std::vector<std::string> clusters(row.isEnabled ? 1 : 0, kPresent);
        const std::string cluster = row.isEnabled ? kPresent : "";
        std::vector<ClusterTarget> targets;
        const UpdateDecision decision = DetermineNodePersonalityChange(
            *requested, {row.isEnabled, 0, row.personality, "Mode_None", cluster, clusters}, targets);
        std::string text;
        if (decision.needEnable) text += "enable ";
        if (decision.needLeave) text += "leave ";
        if (decision.needPersonalityChange) text += "personality ";
        EXPECT_EQ(text.empty() ? "-" : text.substr(0, text.size() - 1), row.decision)
            << row.enabled << row.krenn << row.isEnabled << row.personality;
        EXPECT_EQ(decision.toBeNodePersonality, row.toBe);
        ASSERT_EQ(targets.size(), row.decision == "-" ? 0U : 1U);
        for (const ClusterTarget& target : targets) EXPECT_EQ(target.clusterUuid, cluster);
    }
}

TEST(UpdateDecisionTest, WitnessJoinsAllRequestedClusters) {
    const Ref<ConfigInfoEx> requested(new ConfigInfoEx);
    requested->enabled = true;
    for (const std::string& uuid : {kPresent, kOther}) {
        const Ref<Kor::Pexa::WitnessHostConfig> config(new Kor::Pexa::WitnessHostConfig);
        config->subClusterUuid = uuid;
        config->preferredFaultDomainName = "left";
        requested->GetWitnessHostConfig()->push_back(config);
    }
    std::vector<ClusterTarget> targets;
    const UpdateDecision decision =
        DetermineNodePersonalityChange(*requested, {true, 1, 1, "Mode_None", kPresent, {kPresent}}, targets);
    EXPECT_TRUE(decision.needEnable) << "a witness that is enabled can join more clusters";
    EXPECT_EQ(decision.toBeNodeType, 1);
    ASSERT_EQ(targets.size(), 2U);
    EXPECT_EQ(targets[1].clusterUuid, kOther);
    EXPECT_EQ(targets[1].preferredFaultDomainName, "left");
}

}  // namespace
}  // namespace Hostsvc
