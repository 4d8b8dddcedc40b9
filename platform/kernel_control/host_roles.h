#pragma once

#include <cstdint>

namespace KelmCtl::Pexa {

/// A host's role in its cluster, with the numbers that the kernel and the cluster directory use. A client uses the
/// cluster's storage, but isn't one of its nodes.
enum NodeType : int32_t { DATA_NODE = 0, WITNESS = 1, METADATA_NODE = 2, CLIENT_NODE = 3 };
/// A host's storage architecture: its disks form either disk groups or a storage pool (Krenn).
enum Personality : int32_t { PERSONALITY_NONE = 0, PERSONALITY_DISK_GROUPS = 1, PERSONALITY_KRENN = 2 };

}  // namespace KelmCtl::Pexa
