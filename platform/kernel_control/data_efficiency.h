// Controls deduplication in clusters whose disks form a storage pool (the Krenn architecture).
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/directory/pexa_uuid.h"

namespace KelmCtl::Pexa {

/// The data-efficiency mode of a host whose disks form disk groups.
enum DataEfficiencyMode : uint32_t { EFFICIENCY_OFF = 0, EFFICIENCY_COMPRESSION = 1, EFFICIENCY_DEDUP = 2 };
/// The deduplication state of a cluster whose disks form a storage pool (Krenn).
enum DedupState : uint32_t { DEDUP_OFF = 0, DEDUP_ON = 1, DEDUP_PAUSED = 2 };

/// One of the storage objects that make up a deduplication store.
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
    // Each new store is created with this many chunk objects and hash objects.
    uint32_t chunkObjectCount;
    uint32_t hashObjectCount;
    std::vector<DedupStore> stores;
};

/// Reads and changes the deduplication settings of the host's current cluster. All methods throw PexaCtlException on
/// failure. The `flag` parameters have no effect.
class PexaInfoDataEfficiency {
public:
    /// Returns a DedupState value.
    uint32_t GetKrennGlobalDedupState(bool flag) const;
    /// Returns true if deduplication is on, or if it is paused and was on before.
    bool IsDedupEnabled(bool flag) const;
    /// Returns an empty string if the cluster has no default deduplication store.
    std::string GetKrennDefaultDedupStoreUuid(bool flag) const;
    void SetKrennDedupState(uint32_t state, const std::string& storeUuid) const;
    void SetKrennDedupStoreUuid(const std::string& storeUuid) const;
};

struct PexaUtilDataEfficiency {
    // All functions of this struct throw PexaCtlException on failure.

    /// Creates a deduplication store in the cluster. Throws if a store with this uuid already exists.
    static void CreateDedupStore(const std::string& clusterUuid, const std::string& dedupStoreUuid);
    /// Lists the deduplication stores of the host's cluster that have one of these uuids. An empty list means all
    /// stores.
    static void GetDedupStoreView(const std::vector<std::string>& uuids, DedupStoreView& view);
    static std::string GetDefaultDedupStoreUuid();
    /// Returns true if clients can list deduplication stores.
    static bool IsPexa2GlobalDedupFssEnabled();
    static bool IsPexa2GlobalDedupVornelEnabled();
};

}  // namespace KelmCtl::Pexa
