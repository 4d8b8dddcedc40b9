#include "provider/objects/node_fitness.h"

#include <gtest/gtest.h>

#include "platform/runtime/on_exit.h"

namespace Hostsvc {
namespace {

constexpr PEXAUUID kHere{{1, 0}};
constexpr PEXAUUID kThere{{2, 0}};

/// Returns the layout of an object. In `text`, "h" is a component here and "t" one in another fault domain. Capital
/// letters are components that are up to date. "(" begins a group of copies.
PexaDobmNode* Layout(const std::string& text, uint32_t subConfiguration) {
    std::vector<PexaDobmNode> nodes(1);
    nodes[0].subConfiguration = subConfiguration;
    nodes[0].referenceValue = 2;
    for (const char c : text) {
        PexaDobmNode& node = nodes.emplace_back();
        node.type = c == '(' ? DOBM_NODE_COPIES : DOBM_NODE_COMPONENT;
        node.depth = c == '(' ? 1 : 2;
        node.faultDomainId = c == 'h' || c == 'H' ? kHere : kThere;
        node.marker = c == 'H' || c == 'T' ? 1 : c == 'h' ? 0 : 2;
    }
    const std::vector<uint8_t> payload = MakeConfigurationPayload(nodes);
    PexaDobmNode* root = nullptr;
    EXPECT_EQ(
        PEXADOBM_UmshSingleConfiguration(&kZeroingAlloc, payload.data(), static_cast<uint32_t>(payload.size()), &root),
        KELM_OK);
    return root;
}

TEST(NodeFitness, FindsObjectsThatDependOnOtherFaultDomains) {
    for (const auto& [layout, leans] : std::initializer_list<std::pair<const char*, bool>>{
             {"(hTT", true},
             {"(HTT", true},
             {"(HT", false},
             {"(ht", false},
             {"(TT", false},
             {"(HH", false},
             {"(hT(hT", true},
         }) {
        for (const uint32_t subConfiguration : {0U, 1U}) {
            SCOPED_TRACE(layout);
            PexaDobmNode* root = Layout(layout, subConfiguration);
            const Welmo::OnExit free([&] { PEXADOBM_DeallocConfiguration(&kZeroingAlloc, root); });
            EXPECT_EQ(DependsOnOtherFaultDomains(*root, kHere), leans);
        }
    }
}

}  // namespace
}  // namespace Hostsvc
