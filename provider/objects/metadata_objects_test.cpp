#include "provider/objects/metadata_objects.h"

#include <gtest/gtest.h>

namespace Hostsvc {
namespace {

/// Returns nodes with their fault domains. `domains` contains the number of nodes for each fault domain.
NodeFaultDomains Nodes(const std::map<std::string, int>& domains) {
    NodeFaultDomains nodes;
    for (const auto& [name, count] : domains) {
        for (int i = 0; i < count; ++i) nodes[name + std::to_string(i)] = {"id of " + name, name};
    }
    return nodes;
}

TEST(MetadataObjects, TolerateAsManyFailuresAsTheClusterAllows) {
    const auto count = [](int domains, uint32_t defaultFailures) {
        std::map<std::string, int> sites;
        for (int i = 0; i < domains; ++i) sites["d" + std::to_string(i)] = 2;
        const std::string policy = MakeMetadataObjectPolicy(Nodes(sites), defaultFailures);
        EXPECT_TRUE(policy.starts_with("((\"hostFailuresToTolerate\" i") && policy.ends_with("))")) << policy;
        return policy.at(policy.size() - 3) - '0';
    };
    EXPECT_EQ(count(1, 0), 0);
    EXPECT_EQ(count(2, 0), 0);
    EXPECT_EQ(count(2, 1), 1);
    EXPECT_EQ(count(4, 0), 1);
    EXPECT_EQ(count(8, 0), 3);
    EXPECT_EQ(count(10, 0), 3);
    EXPECT_EQ(count(2, 7), 3);
}

TEST(MetadataObjects, TolerateALostSiteAndFailuresInTheSmallerSite) {
    for (const auto& [sites, rest] : std::initializer_list<std::pair<std::map<std::string, int>, const char*>>{
             {{{"a", 2}, {"b", 1}}, "(\"forceProvisioning\" i1))"},
             {{{"a", 4}, {"b", 3}}, "(\"subFailuresToTolerate\" i0))"},
             {{{"a", 5}, {"b", 6}}, "(\"subFailuresToTolerate\" i1))"},
             {{{"a", 9}, {"b", 12}}, "(\"subFailuresToTolerate\" i3))"},
             {{{"a", 20}, {"b", 20}}, "(\"subFailuresToTolerate\" i3))"},
             {{{"", 3}}, "(\"subFailuresToTolerate\" i0))"},
         }) {
        EXPECT_EQ(MakeStretchedMetadataObjectPolicy(Nodes(sites)),
                  std::string("((\"hostFailuresToTolerate\" i1) ") + rest);
    }
}

}  // namespace
}  // namespace Hostsvc
