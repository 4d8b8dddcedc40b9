#pragma once

#include <cstdint>
#include <vector>

#include "platform/directory/payload_codec.h"

// The configuration of a storage object describes how its data is distributed over the cluster's disks. It is a tree of
// nodes, which is stored as the payload of the object's DOBM_OBJECT entry in the cluster directory.

enum PexaDobmNodeType : uint32_t {
    DOBM_NODE_PARTS = 4,            // consists of several DOBM_NODE_COPIES
    DOBM_NODE_COPIES = 6,           // all components below it have the same content
    DOBM_NODE_COMPONENT = 7,        // data on a disk
    DOBM_NODE_EXTRA_COMPONENT = 9,  // additional data on a disk, besides the regular copies
};

enum PexaDobmComponentState : uint64_t {
    DOBM_COMPONENT_ACTIVE = 5,
    DOBM_COMPONENT_SYNCING = 6,
    DOBM_COMPONENT_ABSENT = 7,
    DOBM_COMPONENT_SYNCING_AGAIN = 10,
};

/// A flag in the root's `configFlags`: disks may be decommissioned without regard to this object.
inline constexpr uint32_t DOBM_CONFIG_FLAG_IGNORE_FOR_DISK_DECOM = 0x1;

/// A node in an object's configuration. An attribute that the payload didn't contain is 0 if the tree was read with
/// kZeroingAlloc.
struct PexaDobmNode : PexaDobmNodeAttributes {
    static constexpr uint32_t kMaxDepth = 64;

    uint32_t depth;  // distance from the root
    // These pointers are null if there is no such node. They are only set in a tree that was read from a payload.
    PexaDobmNode* parent;
    PexaDobmNode* firstChild;
    PexaDobmNode* nextSibling;
};

/// The current position of a traversal.
struct PexaDobmTraversal {
    const PexaDobmNode* node;
};
/// Receives the nodes of a traversal, one in each call. Returns 0 to continue, and any other status to end the
/// traversal.
using PexaDobmCallback = KELM_ReturnStatus (*)(const PexaDobmNode* node, PexaDobmTraversal* traversal, void* context);

extern "C" {

/// Reads an object's configuration from a payload. Attributes that the payload doesn't contain aren't set, so pass
/// kZeroingAlloc. The caller must free the tree with PEXADOBM_DeallocConfiguration() and the same allocator. Returns
/// KELM_BAD_PARAM if the payload doesn't contain a valid configuration.
KELM_ReturnStatus PEXADOBM_UmshSingleConfiguration(const ExprAllocator* allocator, const void* payload, uint32_t length,
                                                   PexaDobmNode** root);
void PEXADOBM_DeallocConfiguration(const ExprAllocator* allocator, PexaDobmNode* root);

/// Calls `callback` for `top` and all nodes below it, each node before its children. Returns 0, or the status with
/// which the callback ended the traversal. The callback must not throw.
KELM_ReturnStatus PEXADOBM_TraverseConfiguration(PexaDobmTraversal* traversal, const PexaDobmNode* top,
                                                 PexaDobmCallback callback, void* context);

}  // extern "C"

/// Creates the payload of a configuration. `nodes` contains each node before its children, and their depths define the
/// tree. Attributes that are 0 are omitted, unless they are marked as present.
std::vector<uint8_t> MakeConfigurationPayload(const std::vector<PexaDobmNode>& nodes);
