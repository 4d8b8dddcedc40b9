#pragma once

#include <cstdint>
#include <vector>

#include "platform/directory/payload_codec.h"

// How an object is laid out over the cluster's disks: the payload of its DOBM_OBJECT entry, a tree of nodes.

enum PexaDobmNodeType : uint32_t {
    DOBM_NODE_PARTS = 4,            // several DOBM_NODE_COPIES
    DOBM_NODE_COPIES = 6,           // the components below it hold the same
    DOBM_NODE_COMPONENT = 7,        // lies on a disk
    DOBM_NODE_EXTRA_COMPONENT = 9,  // lies on a disk too, beside the copies that count
};

enum PexaDobmComponentState : uint64_t {
    DOBM_COMPONENT_ACTIVE = 5,
    DOBM_COMPONENT_SYNCING = 6,
    DOBM_COMPONENT_ABSENT = 7,
    DOBM_COMPONENT_SYNCING_AGAIN = 10,
};

/// Among the root's `configFlags`: disks may be taken out of service without regard to the object.
inline constexpr uint32_t DOBM_CONFIG_FLAG_IGNORE_FOR_DISK_DECOM = 0x1;

/// What an attribute without its mark holds is 0.
struct PexaDobmNode : PexaDobmNodeAttributes {
    static constexpr uint32_t kMaxDepth = 64;

    uint32_t depth;  // below the root
    // Null: there is none. Only in a tree that was read.
    PexaDobmNode* parent;
    PexaDobmNode* firstChild;
    PexaDobmNode* nextSibling;
};

/// Where a traversal stands.
struct PexaDobmTraversal {
    const PexaDobmNode* node;
};
/// Anything but 0 ends the traversal.
using PexaDobmCallback = KELM_ReturnStatus (*)(const PexaDobmNode* node, PexaDobmTraversal* traversal, void* context);

/// The tree goes back through PEXADOBM_DeallocConfiguration. KELM_BAD_PARAM: the payload is no configuration.
KELM_ReturnStatus PEXADOBM_UmshSingleConfiguration(const ExprAllocator* allocator, const void* payload, uint32_t length,
                                                   PexaDobmNode** root);
void PEXADOBM_DeallocConfiguration(const ExprAllocator* allocator, PexaDobmNode* root);

/// Calls back for a node and all below it, each before its children. Returns what ended the traversal, 0 at its end;
/// exceptions pass.
KELM_ReturnStatus PEXADOBM_TraverseConfiguration(PexaDobmTraversal* traversal, const PexaDobmNode* top,
                                                 PexaDobmCallback callback, void* context);

/// The payload of a configuration: its nodes with their depths, each before its children. An attribute is written when
/// it is marked or not 0.
std::vector<uint8_t> MakeConfigurationPayload(const std::vector<PexaDobmNode>& nodes);
