// Deduplication of a Krenn cluster.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/directory/pexa_uuid.h"

namespace KelmCtl::Pexa {

/// The mode of a host with disk groups.
enum DataEfficiencyMode : uint32_t { EFFICIENCY_OFF = 0, EFFICIENCY_COMPRESSION = 1, EFFICIENCY_DEDUP = 2 };
/// That of a Krenn cluster.
enum DedupState : uint32_t { DEDUP_OFF = 0, DEDUP_ON = 1, DEDUP_PAUSED = 2 };

/// One of the objects that a store consists of.
struct DedupObject {
    uint32_t id;
    PEXAUUID uuid;
};
struct DedupStore {
    PEXAUUID uuid;
    std::vector<DedupObject> chunkObjects;
    std::vector<DedupObject> hashObjects;
};
struct DedupStoreView {
    // What a new store gets.
    uint32_t chunkObjectCount;
    uint32_t hashObjectCount;
    std::vector<DedupStore> stores;
};

/// What is set holds for the host's present cluster. All throw PexaCtlException. Flags have no effect.
class PexaInfoDataEfficiency {
public:
    /// A DedupState.
    uint32_t GetKrennGlobalDedupState(bool flag) const;
    /// Also while it is paused, if it was on before.
    bool IsDedupEnabled(bool flag) const;
    /// Empty for none.
    std::string GetKrennDefaultDedupStoreUuid(bool flag) const;
    void SetKrennDedupState(uint32_t state, const std::string& storeUuid) const;
    void SetKrennDedupStoreUuid(const std::string& storeUuid) const;
};

struct PexaUtilDataEfficiency {
    // These two throw PexaCtlException.

    /// Refused when there is one of this uuid.
    static void CreateDedupStore(const std::string& clusterUuid, const std::string& dedupStoreUuid);
    /// Those of these uuids that the host's cluster has, or all for an empty list.
    static void GetDedupStoreView(const std::vector<std::string>& uuids, DedupStoreView& view);
    static std::string GetDefaultDedupStoreUuid();
    static bool IsPexa2GlobalDedupVornelEnabled();
};

}  // namespace KelmCtl::Pexa
