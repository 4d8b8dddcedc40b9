#pragma once

#include <cstdint>

namespace KelmCtl::Pexa {

/// A host's part in its cluster, and its architecture, as kernel and directory number them. A client uses a cluster
/// without being a node.
enum NodeType : int32_t { DATA_NODE = 0, WITNESS = 1, METADATA_NODE = 2, CLIENT_NODE = 3 };
enum Personality : int32_t { PERSONALITY_NONE = 0, PERSONALITY_DISK_GROUPS = 1, PERSONALITY_KRENN = 2 };

}  // namespace KelmCtl::Pexa
