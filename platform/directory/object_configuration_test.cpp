/*
 * Checks that a configuration survives being written and read again, that a traversal visits nodes
 * in the right order and can be ended early, and that malformed payloads are refused. The tests
 * describe a tree as a flat list from Node(), turn it into bytes with MakeConfigurationPayload(),
 * and read it through Configuration, which also frees it. Traverse() reduces a walk to the first
 * words of the uuids, so small numbers serve as labels for the nodes.
 */
#include "platform/directory/object_configuration.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "platform/directory/expression.h"

using testing::ElementsAre;

namespace {

// All other attributes start at zero and unmarked, so they are omitted from the payload unless a
// test sets them.
PexaDobmNode Node(uint32_t depth, uint32_t type, uint64_t uuid = 0) {
    PexaDobmNode node{};
    node.depth = depth;
    node.type = type;
    node.uuid = {{uuid, 0}};
    return node;
}

class Configuration {
public:
    // `root` must stay declared before `status`. Members are initialized in that order, so the
    // reverse would reset the pointer to null after the read had filled it.
    explicit Configuration(const std::vector<uint8_t>& payload)
        : status(PEXADOBM_UmshSingleConfiguration(&kZeroingAlloc, payload.data(), static_cast<uint32_t>(payload.size()),
                                                  &root)) {}
    ~Configuration() {
        if (status == KELM_OK) PEXADOBM_DeallocConfiguration(&kZeroingAlloc, root);
    }
    // A copy would free the same tree a second time.
    Configuration(const Configuration&) = delete;
    Configuration& operator=(const Configuration&) = delete;

    PexaDobmNode* root = nullptr;
    const KELM_ReturnStatus status;
};

// Traverses the tree from `top`, and ends the traversal at the node `last`. Returns the uuids of the nodes in the order
// of the calls.
std::vector<uint64_t> Traverse(const PexaDobmNode* top, uint64_t last, KELM_ReturnStatus expected) {
    // The callback is a plain function pointer, so its lambda can't capture anything. The state
    // travels through `context` instead.
    struct Walk {
        uint64_t last;
        std::vector<uint64_t> seen;
    } walk{last, {}};
    PexaDobmTraversal traversal;
    const auto note = [](const PexaDobmNode* node, PexaDobmTraversal* at, void* context) {
        auto* seeing = static_cast<Walk*>(context);
        EXPECT_EQ(at->node, node);
        seeing->seen.push_back(node->uuid.words[0]);
        // The node is recorded before this comparison, so `last` is itself part of the result.
        return seeing->seen.back() == seeing->last ? KELM_ReturnStatus{KELM_LIMIT_EXCEEDED} : KELM_OK;
    };
    EXPECT_EQ(PEXADOBM_TraverseConfiguration(&traversal, top, note, &walk), expected);
    return walk.seen;
}

TEST(ObjectConfiguration, ReadsBackWhatWasWritten) {
    std::vector<PexaDobmNode> nodes = {Node(0, 0), Node(1, DOBM_NODE_COPIES), Node(2, DOBM_NODE_COMPONENT, 5)};
    nodes[0].referenceValue = 2;
    nodes[0].objectClass = 11;
    nodes[0].configFlags = DOBM_CONFIG_FLAG_IGNORE_FOR_DISK_DECOM;
    nodes[2].diskUuid = {{0, 6}};
    nodes[2].state = DOBM_COMPONENT_SYNCING;
    nodes[2].bytesToSync = UINT64_MAX;
    // `recoveryETA` stays 0, so only this mark gets it into the payload. `bytesToSync` above needs
    // none, because it isn't 0.
    nodes[2].recoveryETAPresent = 1;
    nodes[2].suspended = {{0, 1}};

    // The payload is a temporary that is gone after this statement, so the checks below also
    // require a tree that doesn't depend on it.
    const Configuration read(MakeConfigurationPayload(nodes));
    ASSERT_EQ(read.status, KELM_OK);
    EXPECT_EQ(read.root->referenceValue, 2u);
    EXPECT_EQ(read.root->objectClass, 11u);
    EXPECT_EQ(read.root->configFlags, DOBM_CONFIG_FLAG_IGNORE_FOR_DISK_DECOM);
    EXPECT_EQ(read.root->bytesToSyncPresent, 0u);
    ASSERT_EQ(read.root->firstChild->type, DOBM_NODE_COPIES);
    const PexaDobmNode& copy = *read.root->firstChild->firstChild;
    EXPECT_EQ(copy.type, DOBM_NODE_COMPONENT);
    EXPECT_EQ(copy.uuid, (PEXAUUID{{5, 0}}));
    EXPECT_EQ(copy.diskUuid, (PEXAUUID{{0, 6}}));
    EXPECT_EQ(copy.state, DOBM_COMPONENT_SYNCING);
    EXPECT_EQ(copy.bytesToSync, UINT64_MAX);
    EXPECT_EQ(copy.bytesToSyncPresent, 1u);
    EXPECT_EQ(copy.recoveryETA, 0u);
    EXPECT_EQ(copy.recoveryETAPresent, 1u);
    EXPECT_EQ(copy.componentFlagsPresent, 0u);
    EXPECT_EQ(copy.suspended.values[1], 1u);
}

TEST(ObjectConfiguration, TraversesEachNodeBeforeItsChildren) {
    // Node 1 has the children 2 and 7, node 2 has 3 and 6, and node 3 has 4 and 5.
    const Configuration read(MakeConfigurationPayload(
        {Node(0, 0, 1), Node(1, 4, 2), Node(2, 6, 3), Node(3, 7, 4), Node(3, 7, 5), Node(2, 6, 6), Node(1, 7, 7)}));
    ASSERT_EQ(read.status, KELM_OK);
    // No node has the uuid 0, so this walk runs to its end.
    EXPECT_THAT(Traverse(read.root, 0, KELM_OK), ElementsAre(1, 2, 3, 4, 5, 6, 7));
    EXPECT_THAT(Traverse(read.root, 4, KELM_LIMIT_EXCEEDED), ElementsAre(1, 2, 3, 4));
    const PexaDobmNode* parts = read.root->firstChild;
    // Node 7 is a sibling of the starting node 2, so it must not appear.
    EXPECT_THAT(Traverse(parts, 0, KELM_OK), ElementsAre(2, 3, 4, 5, 6));
    EXPECT_THAT(Traverse(parts->firstChild->nextSibling, 0, KELM_OK), ElementsAre(6));
}

TEST(ObjectConfiguration, RejectsMalformedPayloads) {
    const std::vector<uint8_t> good = MakeConfigurationPayload({Node(0, 0, 1), Node(1, 7, 2)});
    // Each proper prefix is tried, including the empty one.
    for (size_t length = 0; length < good.size(); ++length)
        EXPECT_EQ(Configuration({good.begin(), good.begin() + static_cast<long>(length)}).status, KELM_BAD_PARAM);
    std::vector<uint8_t> longer = good;
    longer.push_back(0);
    EXPECT_EQ(Configuration(longer).status, KELM_BAD_PARAM);

    std::vector<PexaDobmNode> line;
    // With a limit of 64, this makes 65 nodes at depths 0 to 64, which is still valid. The node
    // added afterwards at depth 65 is one too many.
    for (uint32_t depth = 0; depth <= PexaDobmNode::kMaxDepth; ++depth) line.push_back(Node(depth, 6));
    EXPECT_EQ(Configuration(MakeConfigurationPayload(line)).status, KELM_OK);
    line.push_back(Node(PexaDobmNode::kMaxDepth + 1, 6));
    const struct {
        const char* name;
        std::vector<PexaDobmNode> nodes;
    } cases[] = {{"no nodes", {}},
                 {"no root", {Node(1, 6)}},
                 {"two roots", {Node(0, 6), Node(0, 6)}},
                 {"skipped depth", {Node(0, 6), Node(1, 6), Node(3, 6)}},
                 {"too deep", line}};
    for (const auto& c : cases)
        EXPECT_EQ(Configuration(MakeConfigurationPayload(c.nodes)).status, KELM_BAD_PARAM) << c.name;
    // This payload is written by hand, because MakeConfigurationPayload() can't be made to put a
    // text in this place.
    EXPECT_EQ(Configuration(ExpressionWriter().List(1).List(2).Integer(0).Text("no attributes").Bytes()).status,
              KELM_BAD_PARAM);
}

}  // namespace
