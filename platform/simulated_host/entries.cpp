/*
 * Builds the directory that the simulated host sees by laying written entries, which are kept in
 * the state, over entries that are generated from the state on demand. Both kinds are matched by a
 * key of cluster, type, uuid and owner. A written entry replaces the generated entry with the same
 * key, or hides it if marked as deleted. In `over`, it remembers the payload of the generated
 * entry that it covers, or "-" if there was none, so that a later comparison with newly generated
 * entries shows whether it is outdated.
 */
#include "platform/simulated_host/entries.h"

#include <algorithm>
#include <map>
#include <set>
#include <tuple>

#include "platform/directory/expression.h"
#include "platform/directory/payload_codec.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/object_entries.h"
#include "platform/simulated_host/objects.h"

namespace SimulatedHost {

namespace {

using Key = std::tuple<PEXAUUID, uint8_t, PEXAUUID, PEXAUUID>;

// Uses Type() instead of `typeByte`, because ListEntries() can add the bit 0x80 to that byte.
// WriteEntry() stores Type() too, so the keys of both overloads match.
Key KeyOf(const Quilm::Entry& entry) {
    return {entry.cluster, entry.header.Type(), entry.header.uuid, entry.header.owner};
}
Key KeyOf(const WrittenEntry& entry) {
    return {ToUuid(entry.cluster), static_cast<uint8_t>(entry.type), ToUuid(entry.uuid), ToUuid(entry.owner)};
}

// Writes the high digit of each byte first, so the byte 0x4f becomes "4f". No bytes give an empty
// string.
std::string ToHex(const std::vector<uint8_t>& bytes) {
    constexpr const char* kDigits = "0123456789abcdef";
    std::string text;
    for (const uint8_t byte : bytes) text += {kDigits[byte >> 4], kDigits[byte & 15]};
    return text;
}

// Reverses ToHex(). An odd last digit is ignored, and a pair without any hex digit, such as "zz",
// makes std::stoi throw std::invalid_argument.
std::vector<uint8_t> FromHex(const std::string& text) {
    std::vector<uint8_t> bytes;
    for (size_t i = 0; i + 1 < text.size(); i += 2) {
        bytes.push_back(static_cast<uint8_t>(std::stoi(text.substr(i, 2), nullptr, 16)));
    }
    return bytes;
}

/// Generates, from the simulated host's state, the directory entries that the storage kernel writes on a real host.
class KernelEntries {
public:
    // Generates everything at once. The syncing disks and the copy counts must be collected before
    // the clusters are added, because AddNode() and GetWriteRate() read them.
    explicit KernelEntries(const Host& state) : _state(state) {
        // With a rate of 0, GetWriteRate() returns 0 for any disks, so the list isn't needed.
        if (state.resyncRate != 0) _syncingDisks = ListSyncingDisks(state);
        CountCopies();
        for (const Cluster& cluster : state.clusters) AddCluster(cluster);
        // Objects belong to the first cluster. The loop above leaves `_cluster` at the last one,
        // so it must be set again before object entries are added.
        if (const Cluster* first = GetFirstCluster(state); first != nullptr && !state.objects.empty()) {
            _cluster = ToUuid(first->uuid);
            // The callback returns the new entry so that it can still be adjusted. The reference
            // is valid only until the next entry is added, which can reallocate the vector.
            AddObjectEntries(state,
                             [this](uint8_t type, const std::string& uuid, const std::string& owner,
                                    std::vector<uint8_t> payload) -> Quilm::Entry& {
                                 Add(type, uuid, owner, std::move(payload));
                                 return entries.back();
                             });
        }
    }

    std::vector<Quilm::Entry> entries;

private:
    // Assigns the entry to the cluster in `_cluster`, so the caller must have set that first.
    void Add(uint8_t type, const std::string& uuid, const std::string& owner, std::vector<uint8_t> payload) {
        Quilm::Entry& entry = entries.emplace_back();
        entry.cluster = _cluster;
        entry.header.uuid = ToUuid(uuid);
        entry.header.owner = ToUuid(owner);
        entry.header.typeByte = type;
        entry.header.flags = QUILMEntryHeader::kHealthy;
        entry.payload = std::move(payload);
    }

    void AddCluster(const Cluster& cluster) {
        _cluster = ToUuid(cluster.uuid);
        std::vector<Node> nodes;
        nodes.reserve(cluster.nodes.size());
        for (const Node& node : cluster.nodes) nodes.push_back(Describe(_state, node));

        ExpressionWriter membership;
        // The membership is a list of three: a uuid, the access generation, and the list of node
        // uuids. The first uuid is made from the cluster's uuid with the generation appended, such
        // as "7" for generation 7, so it is tied to this generation. The announced length of the
        // inner list must match the number of uuids written after it.
        membership.List(3).Uuid(ToUuid(MakeUuid(cluster.uuid + std::to_string(cluster.accessGeneration))));
        membership.Integer(cluster.accessGeneration).List(static_cast<uint32_t>(nodes.size()));
        for (const Node& node : nodes) membership.Uuid(ToUuid(node.uuid));
        Add(QUILM_TYPE_SUB_CLUSTER_MEMBERSHIP, cluster.uuid, cluster.uuid, membership.Bytes());
        Add(QUILM_TYPE_ACCESS_GENERATION, cluster.uuid, cluster.uuid,
            ExpressionWriter().List(1).Integer(cluster.accessGeneration).Bytes());
        // The leader is told by the entry's uuid and owner alone, so the payload is empty. Without
        // a leader, there is no such entry.
        if (const Node* leader = GetLeader(cluster)) Add(QUILM_TYPE_QUILM_MASTER, leader->uuid, leader->uuid, {});

        for (const Node& node : nodes) AddNode(node);
        for (const Node& node : nodes) AddDisks(node);
        for (const Node& node : nodes) {
            // Only the capacities of the other nodes are generated here.
            if (node.uuid != _state.nodeUuid) AddCapacity(node);
        }
    }

    void AddNode(const Node& node) {
        QuilmNodeEntry entry{};
        entry.flags = node.type == DATA_NODE ? 0 : 2;
        Add(QUILM_TYPE_NODE, node.uuid, node.uuid, MakePayload(entry));
        // The payload structures hold plain pointers to text. This copy provides a mutable buffer,
        // and must live until MakePayload() has serialized it. The same goes for the other local
        // strings in this class.
        std::string name = node.name;
        Add(QUILM_TYPE_HOSTNAME, node.uuid, node.uuid, MakePayload(QuilmHostnameEntry{name.data()}));
        std::string faultDomain = node.faultDomain;
        Add(QUILM_TYPE_NODE_FAULT_DOMAIN, node.uuid, node.uuid,
            MakePayload(QuilmNodeFaultDomain{ToUuid(GetFaultDomainId(node)), faultDomain.data()}));
        QuilmNodeUsage usage{};
        // A node without copies isn't in the map, and its count stays 0.
        if (const auto copies = _copies.find({_cluster, node.uuid}); copies != _copies.end()) {
            usage.componentsReserved = copies->second;
        }
        Add(QUILM_TYPE_NODE_USAGE, node.uuid, node.uuid, MakePayload(usage));
    }

    // Counts copies, not objects: an object with two copies on different disks of one node adds 2
    // to that node. Copies on a disk that ListPlaces() doesn't report are left out. The counts are
    // filed under the first cluster, so the nodes of other clusters find none.
    void CountCopies() {
        const Cluster* first = GetFirstCluster(_state);
        if (first == nullptr || _state.objects.empty()) return;
        std::map<std::string, std::string> nodes;  // maps each disk to its node
        for (const Place& place : ListPlaces(_state)) nodes[place.disk] = place.node;
        for (const Object& object : _state.objects) {
            for (const Copy& copy : object.copies) {
                const auto node = nodes.find(copy.disk);
                if (node != nodes.end()) ++_copies[{ToUuid(first->uuid), node->second}];
            }
        }
    }

    void AddDisks(const Node& node) {
        // The disks of another node are handled as a single group. This host's disks are split
        // into the groups that the state describes.
        if (node.uuid != _state.nodeUuid) return AddGroup(node, ListDisks(node));
        for (const DiskGroup& group : _state.groups) {
            // The cache disk must come first, because AddGroup() recognizes it by its position.
            // Each name in a group must belong to a disk of the state, because the results of
            // FindDisk() are dereferenced.
            std::vector<Disk> disks = {*FindDisk(_state, group.cacheDisk)};
            for (const std::string& name : group.capacityDisks) disks.push_back(*FindDisk(_state, name));
            AddGroup(node, disks);
        }
        // Disks of the storage pool are in no group and get their own types of entries.
        for (const Disk& disk : _state.disks) {
            if (disk.pool && disk.mounted) AddPoolDisk(node, disk);
        }
    }

    void AddPoolDisk(const Node& node, const Disk& disk) {
        std::string name = disk.name;
        QuilmDiskCapacityTier tier{};
        tier.formatVersion = disk.formatVersion;
        tier.capacity = disk.size;
        tier.devName = name.data();
        Add(QUILM_TYPE_DISK_CAPACITY_TIER, disk.storageUuid, node.uuid, MakePayload(tier));
        QuilmDiskCapacityTierStatus status{};
        status.capacityUsed = status.logicalDataCapacityUsed = disk.used;
        status.avgRecWriteBytesPerSec = status.avgTotalWriteBytesPerSec = GetWriteRate({disk});
        Add(QUILM_TYPE_DISK_CAPACITY_TIER_STATUS, disk.storageUuid, node.uuid, MakePayload(status));
        Add(QUILM_TYPE_HEALTH_STATUS, disk.storageUuid, node.uuid, MakePayload(QuilmHealthStatusEntry{}));
    }

    // Expects the cache disk at the front. Unmounted disks get no entries, but if the cache disk
    // is unmounted, the other disks still refer to its uuid. An empty list adds nothing.
    void AddGroup(const Node& node, const std::vector<Disk>& disks) {
        for (const Disk& disk : disks) {
            if (!disk.mounted) continue;
            std::string name = disk.name;
            std::string empty;
            QuilmDiskEntry entry{};
            entry.capacity = entry.logicalCapacity = entry.physDiskCapacity = disk.size;
            // The first disk is recognized by its address. This works because the loop variable is
            // a reference into the vector; with a copy, the comparison would always be false.
            entry.isSsd = &disk == disks.data();
            entry.ssdUuid = ToUuid(disks.front().storageUuid);
            entry.volumeName = empty.data();
            entry.devName = name.data();
            entry.formatVersion = disk.formatVersion;
            // The last disk is a capacity disk if the group has one, so its kind decides for the
            // whole group.
            entry.isAllFlash = disks.back().ssd;
            entry.isEncrypted = disk.encrypted;
            Add(QUILM_TYPE_DISK, disk.storageUuid, node.uuid, MakePayload(entry));
            Add(QUILM_TYPE_HEALTH_STATUS, disk.storageUuid, node.uuid, MakePayload(QuilmHealthStatusEntry{}));
            QuilmDiskStatus status{};
            status.capacityUsed = status.logicalCapacityUsed = status.physDiskCapacityUsed = disk.used;
            // The write rate of the whole group is reported once, with its cache disk.
            if (&disk == disks.data()) {
                status.dgAvgRecWriteBytesPerSec = status.dgAvgTotalWriteBytesPerSec = GetWriteRate(disks);
            }
            Add(QUILM_TYPE_DISK_STATUS, disk.storageUuid, node.uuid, MakePayload(status));
            Add(QUILM_TYPE_DISK_USAGE, disk.storageUuid, node.uuid, MakePayload(QuilmDiskUsage{}));
        }
    }

    /// Returns the resynchronization rate if a copy on one of these disks is being resynchronized, otherwise 0.
    uint64_t GetWriteRate(const std::vector<Disk>& disks) const {
        // The rate isn't divided among the disks. If disks of two groups are syncing at a rate of
        // 100, both groups report 100.
        const auto syncs = [&](const Disk& disk) { return _syncingDisks.contains(disk.storageUuid); };
        return std::ranges::any_of(disks, syncs) ? _state.resyncRate : 0;
    }

    void AddCapacity(const Node& node) {
        if (node.type != DATA_NODE) return;
        uint64_t total = 0;
        uint64_t used = 0;
        for (const Disk& disk : ListDisks(node)) {
            // SSDs don't count. An SSD of size 100 and two other disks of size 400 give a total of
            // 800.
            if (disk.ssd) continue;
            total += disk.size;
            used += disk.used;
        }
        // The personality selects one of two entry types, so a node never gets both. The
        // single-tier entry is given no logical total.
        if (_state.personality == 2) {
            QuilmHostCapacitySingleTier capacity{};
            capacity.totalRawCapacity = total;
            capacity.usedRawCapacity = capacity.usedLogicalCapacity = used;
            return Add(QUILM_TYPE_HOST_CAPACITY_SINGLE_TIER, node.uuid, node.uuid, MakePayload(capacity));
        }
        QuilmHostCapacity capacity{};
        capacity.totalRawCapacity = capacity.totalLogicalCapacity = total;
        capacity.usedRawCapacity = capacity.usedLogicalCapacity = used;
        Add(QUILM_TYPE_PEXA_HOST_CAPACITY, node.uuid, node.uuid, MakePayload(capacity));
    }

    const Host& _state;
    // The cluster to which Add() assigns new entries. It changes while the constructor runs.
    PEXAUUID _cluster{};
    // Storage uuids of the disks with copies that are being resynchronized. Stays empty if the
    // resynchronization rate is 0.
    std::set<std::string> _syncingDisks;
    std::map<std::pair<PEXAUUID, std::string>, uint32_t> _copies;  // number of object copies by cluster and node
};

// The index points into `entries`, so the vector must outlive it and must not change meanwhile.
// This is why callers keep the generated entries in a named variable.
std::map<Key, const Quilm::Entry*> IndexByKey(const std::vector<Quilm::Entry>& entries) {
    std::map<Key, const Quilm::Entry*> index;
    for (const Quilm::Entry& entry : entries) index[KeyOf(entry)] = &entry;
    return index;
}

/// Returns the payload of the generated entry with this key as text, or "-" if there is no such entry.
std::string Fingerprint(const std::map<Key, const Quilm::Entry*>& kernel, const Key& key) {
    const auto found = kernel.find(key);
    // "-" can't be confused with a payload, because ToHex() returns only hex digits, and an empty
    // string for an empty payload.
    return found == kernel.end() ? "-" : ToHex(found->second->payload);
}

QUILMEntryHeader MakeHeader(uint8_t type, const std::string& uuid, const std::string& owner) {
    QUILMEntryHeader header{};
    header.uuid = ToUuid(uuid);
    header.owner = ToUuid(owner);
    header.typeByte = type;
    header.flags = QUILMEntryHeader::kHealthy;
    return header;
}

// An owner counts as dead only if the cluster is known and lists it as a node that isn't alive.
// Entries with any other owner therefore keep their own health flag.
bool IsAlive(const Host& state, const PEXAUUID& cluster, const PEXAUUID& owner) {
    const Cluster* known = FindCluster(state, PexaUuidToText(cluster));
    if (known == nullptr) return true;
    const auto node = std::ranges::find(known->nodes, PexaUuidToText(owner), &Node::uuid);
    return node == known->nodes.end() || node->alive;
}

}  // namespace

// The payload's length isn't compared, because ListEntries() derives it from the payload.
bool ListedEntry::operator==(const ListedEntry& other) const {
    const QUILMEntryHeader& mine = entry.header;
    const QUILMEntryHeader& theirs = other.entry.header;
    return KeyOf(entry) == KeyOf(other.entry) && writeNumber == other.writeNumber && mine.flags == theirs.flags &&
           mine.MinimumHostVersion() == theirs.MinimumHostVersion() && entry.payload == other.entry.payload;
}

// Works in two passes. Generated entries come first, in their own order, each with its written
// replacement in its place. Written entries without a generated counterpart follow in the order in
// which they were written.
std::vector<ListedEntry> ListEntries(const Host& state) {
    std::map<Key, const WrittenEntry*> written;
    for (const WrittenEntry& entry : state.entries) written[KeyOf(entry)] = &entry;

    std::set<PEXAUUID> seen;
    for (const Cluster* cluster : ListClusters(state)) seen.insert(ToUuid(cluster->uuid));
    std::vector<ListedEntry> listed;
    const auto add = [&](Quilm::Entry entry, const WrittenEntry* over) {
        // Skips entries of clusters that ListClusters() doesn't return, and generated entries that
        // are hidden by a deletion mark.
        if (!seen.contains(entry.cluster) || (over != nullptr && over->deleted)) return;
        if (over != nullptr) {
            entry.payload = GetPayload(*over);
            entry.header.flags = over->healthy ? QUILMEntryHeader::kHealthy : 0;
            entry.header.minimumHostVersion = static_cast<uint8_t>(over->minimumHostVersion);
            // Announces the minimum host version in the type byte. For example, type 0x05 becomes
            // 0x85.
            if (over->minimumHostVersion != 0) entry.header.typeByte |= 0x80;
        }
        // This must follow the replacement above, because a dead owner makes even an entry that
        // was written as healthy unhealthy.
        if (!IsAlive(state, entry.cluster, entry.header.owner)) entry.header.flags = 0;
        entry.header.payloadLength = static_cast<uint32_t>(entry.payload.size());
        listed.push_back({std::move(entry), over != nullptr ? over->number : 0});
    };
    // The loop keeps the temporary KernelEntries alive until it ends, and nothing else uses its
    // entries, so they can be moved out.
    for (Quilm::Entry& entry : KernelEntries(state).entries) {
        const auto found = written.find(KeyOf(entry));
        const WrittenEntry* over = found != written.end() ? found->second : nullptr;
        // What remains in the map has no generated counterpart and is left for the second pass.
        // `over` stays valid, because it points into the state and not into the map.
        if (over != nullptr) written.erase(found);
        add(std::move(entry), over);
    }
    for (const WrittenEntry& entry : state.entries) {
        const Key key = KeyOf(entry);
        if (!written.contains(key)) continue;  // already added above, in place of a generated entry
        Quilm::Entry alone{};
        std::tie(alone.cluster, alone.header.typeByte, alone.header.uuid, alone.header.owner) = key;
        add(std::move(alone), &entry);
    }
    return listed;
}

// Keeps at most one written entry per key by removing the old one first. The new entry goes to the
// end of the list, where DeleteEntry() and LeaveEntriesBehind() adjust it right after the call. It
// gets a new number even if its content is unchanged.
void WriteEntry(Host& state, const PEXAUUID& cluster, const QUILMEntryHeader& header,
                const std::vector<uint8_t>& payload, bool byThisHost) {
    const std::vector<Quilm::Entry> kernel = KernelEntries(state).entries;
    const Key key{cluster, header.Type(), header.uuid, header.owner};
    std::erase_if(state.entries, [&](const WrittenEntry& entry) { return KeyOf(entry) == key; });
    state.entries.push_back({.cluster = PexaUuidToText(cluster),
                             .uuid = PexaUuidToText(header.uuid),
                             .owner = PexaUuidToText(header.owner),
                             .type = header.Type(),
                             .healthy = header.IsHealthy(),
                             .minimumHostVersion = header.MinimumHostVersion(),
                             .payload = ToHex(payload),
                             .over = Fingerprint(IndexByKey(kernel), key),
                             .number = ++state.entryCount,
                             .byThisHost = byThisHost});
}

std::vector<uint8_t> GetPayload(const WrittenEntry& entry) { return FromHex(entry.payload); }

void WriteNodeEntry(Host& state, uint8_t type, const std::string& node, const std::vector<uint8_t>& payload,
                    bool byThisHost) {
    WriteEntry(state, ToUuid(RequireOwnCluster(state, "").uuid), MakeHeader(type, node, node), payload, byThisHost);
}

bool DeleteEntry(Host& state, const PEXAUUID& cluster, const QUILMEntryHeader& header) {
    const std::vector<Quilm::Entry> kernel = KernelEntries(state).entries;
    const Key key{cluster, header.Type(), header.uuid, header.owner};
    const auto written = std::ranges::find_if(state.entries, [&](const auto& entry) { return KeyOf(entry) == key; });
    const std::string over = Fingerprint(IndexByKey(kernel), key);
    // If the key has a written entry, its deletion mark decides. Otherwise the entry exists if it
    // is generated.
    const bool exists = written != state.entries.end() ? !written->deleted : over != "-";
    if (!exists) return false;
    if (written != state.entries.end()) state.entries.erase(written);
    // A generated entry can't be removed, as it would be generated again, so a deletion mark is
    // stored to hide it. The mark lasts until DropOutdatedEntries() finds that the generated entry
    // has changed. An entry that was merely written is gone after the erasure above.
    if (over != "-") {
        WriteEntry(state, cluster, header, {}, false);
        state.entries.back().deleted = true;
    }
    return true;
}

// The result points into the state's list of entries, so it must not be used after entries are
// written or deleted.
const WrittenEntry* FindOwnEntry(const Host& state, uint8_t type, const std::string& uuid) {
    const Cluster* cluster = GetOwnCluster(state);
    if (cluster == nullptr) return nullptr;
    const auto found = std::ranges::find_if(state.entries, [&](const WrittenEntry& entry) {
        return entry.type == type && entry.uuid == uuid && entry.owner == state.nodeUuid &&
               entry.cluster == cluster->uuid && !entry.deleted;
    });
    return found == state.entries.end() ? nullptr : &*found;
}

void WriteOwnEntry(Host& state, uint8_t type, const std::string& uuid, const std::vector<uint8_t>& payload) {
    WriteEntry(state, ToUuid(RequireOwnCluster(state, "").uuid), MakeHeader(type, uuid, state.nodeUuid), payload, true);
}

void DeleteOwnEntry(Host& state, uint8_t type, const std::string& uuid) {
    DeleteEntry(state, ToUuid(RequireOwnCluster(state, "").uuid), MakeHeader(type, uuid, state.nodeUuid));
}

// Call this while the node is still in the state's cluster, because its entries can't be generated
// afterwards.
void LeaveEntriesBehind(Host& state, const Cluster& cluster, const std::string& node) {
    const PEXAUUID clusterUuid = ToUuid(cluster.uuid);
    const PEXAUUID owner = ToUuid(node);
    for (WrittenEntry& entry : state.entries) {
        // Once the node is gone, these entries have no generated counterpart. With "-",
        // DropOutdatedEntries() keeps them.
        if (entry.cluster == cluster.uuid && entry.owner == node) entry.healthy = false, entry.over = "-";
    }
    for (Quilm::Entry& entry : KernelEntries(state).entries) {
        const uint8_t type = entry.header.Type();
        if (entry.cluster != clusterUuid || entry.header.owner != owner || type == QUILM_TYPE_NODE ||
            type == QUILM_TYPE_QUILM_MASTER || IsObjectEntry(type)) {
            continue;
        }
        const Key key = KeyOf(entry);
        // Written entries were handled above. Writing the generated one here would replace their
        // content and bring back deleted entries.
        if (std::ranges::any_of(state.entries, [&](const auto& other) { return KeyOf(other) == key; })) continue;
        entry.header.flags = 0;
        WriteEntry(state, clusterUuid, entry.header, entry.payload, false);
        // WriteEntry() has just recorded the generated entry, which still exists at this point but
        // disappears with the node. Without this change, the copy would soon be dropped as
        // outdated.
        state.entries.back().over = "-";
        // Lets RestoreEntries() tell these copies from entries that were really written.
        state.entries.back().leftBehind = true;
    }
}

void RestoreEntries(Host& state, const Cluster& cluster, const std::string& node) {
    // The copies must go, or they would keep covering the entries that are generated again for the
    // returned node.
    std::erase_if(state.entries, [&](const WrittenEntry& entry) {
        return entry.leftBehind && entry.cluster == cluster.uuid && entry.owner == node;
    });
    for (WrittenEntry& entry : state.entries) {
        if (entry.cluster == cluster.uuid && entry.owner == node) entry.healthy = true;
    }
}

void DropOutdatedEntries(Host& state) {
    if (state.entries.empty()) return;
    const std::vector<Quilm::Entry> kernel = KernelEntries(state).entries;
    const std::map<Key, const Quilm::Entry*> index = IndexByKey(kernel);
    std::erase_if(state.entries,
                  [&](const WrittenEntry& entry) { return Fingerprint(index, KeyOf(entry)) != entry.over; });
}

}  // namespace SimulatedHost
