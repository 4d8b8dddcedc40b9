// Constants and helper functions for tests that use the cluster directory.
#pragma once

#include <cstring>
#include <string>
#include <vector>

#include "platform/directory/payload_codec.h"
#include "platform/directory/quilm.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/world.h"

namespace Quilm::Test {

inline constexpr PEXAUUID kThisNode{{0x0a, 1}};
inline constexpr PEXAUUID kOtherNode{{0x0b, 2}};
inline constexpr PEXAUUID kCluster{{0xc1, 1}};
inline constexpr PEXAUUID kOtherCluster{{0xc2, 2}};

/// Opens the directory client. Tests that call QUILM_ functions themselves must call this first.
inline void OpenClient() {
    uint32_t handle = 0;
    QUILM_Initialize(1, 0, &handle);
}

/// Makes this host the node kThisNode of kCluster, for tests of code that also asks the storage kernel for the host's
/// cluster. Other tests can call Directory::JoinCluster() instead. The test must create a RootFolder first.
inline void JoinKernelCluster() {
    SimulatedHost::World::Get().Apply([](SimulatedHost::Host& state) {
        SimulatedHost::JoinCluster(state, PexaUuidToText(kCluster), SimulatedHost::DATA_NODE, "", 1);
    });
    Directory::Get().SetNodeUuid(kThisNode);
}

inline PEXAUUID Uuid(uint64_t number) { return {{number, number}}; }

inline QUILMEntryHeader Header(uint8_t type, const PEXAUUID& uuid, const PEXAUUID& owner = kThisNode) {
    QUILMEntryHeader header{};
    header.uuid = uuid;
    header.owner = owner;
    header.typeByte = type;
    header.flags = QUILMEntryHeader::kHealthy;
    return header;
}

inline QuilmQuery Query(uint8_t type, uint8_t flags, const PEXAUUID& uuid = {}, const PEXAUUID& owner = {},
                        const PEXAUUID& cluster = {}) {
    QuilmQuery query{};
    query.owner = owner;
    query.uuid = uuid;
    query.cluster = cluster;
    query.type = type;
    query.flags = flags;
    return query;
}

}  // namespace Quilm::Test
