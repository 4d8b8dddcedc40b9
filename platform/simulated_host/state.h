// The state of the simulated host. Each structure has a list of its fields near the end of this file. These lists are
// used to save and load the state, and to change it from scenario scripts. To add a field, add a member, and add its
// name to the list.
#pragma once

#include <boost/preprocessor/seq/for_each.hpp>
#include <boost/preprocessor/stringize.hpp>
#include <boost/preprocessor/variadic/to_seq.hpp>
#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "platform/kernel_control/host_roles.h"

namespace SimulatedHost {

/// Tells how a disk was last erased, or is being erased now.
enum Erasing : uint32_t {
    /// No result: the disk was never erased, was claimed after its last erasure, or is about to be erased again.
    NEVER = 0,
    SANITIZE = 1,  // the disk erases itself
    ABORTED = 2,   // the erasure was stopped before it was complete
    KERNEL = 3,    // the storage kernel erases the disk while the caller waits
};

struct Disk {
    std::string name;
    uint64_t size = 0;  // in bytes
    uint64_t used = 0;  // in bytes; 0 after the disk was formatted
    bool ssd = false;
    bool capacityFlash = false;
    bool directTagged = false;
    bool present = true;
    bool local = true;
    bool usb = false;
    bool partitions = false;
    bool sector4k = false;
    std::string storageUuid{};  // identifies a claimed disk; empty for a free disk
    uint8_t formatVersion = 0;
    bool mounted = false;
    bool heldUnmounted = false;  // unmounted on purpose, so it isn't mounted automatically
    bool pool = false;           // claimed for the storage pool, not for a disk group
    bool encrypted = false;
    std::string keyId{};
    bool lwb = false;
    uint32_t sanitizeSupport = 1;  // 0 unknown, 1 supported, 2 not supported
    uint32_t erasing = NEVER;
    /// The start and the end of the last erasure, in microseconds since 1970.
    int64_t erasingBegin = 0;
    int64_t erasingEnd = 0;

    bool IsClaimed() const { return !storageUuid.empty(); }
    bool operator==(const Disk&) const = default;
};

/// A disk group: a cache disk and its capacity disks, by name. The group is mounted if its cache disk is mounted.
struct DiskGroup {
    std::string cacheDisk;
    std::vector<std::string> capacityDisks;

    bool operator==(const DiskGroup&) const = default;
};

using KelmCtl::Pexa::NodeType;
using enum KelmCtl::Pexa::NodeType;

/// A node of a cluster. For this host's own node, only `uuid` and `type` are set, because `Host` contains its other
/// properties.
struct Node {
    std::string uuid{};
    std::string name{};
    uint32_t type = DATA_NODE;
    bool alive = true;
    std::string faultDomain{};
    uint32_t disks = 0;  // number of capacity disks; they share one cache disk
    uint64_t gb = 0;     // size of each disk in GB
    /// The used space of all disks together.
    uint64_t usedGb = 0;

    bool operator==(const Node&) const = default;
};

struct Cluster {
    std::string uuid{};
    bool client = false;  // this host uses the cluster's storage without being one of its nodes
    std::string preferredFaultDomain{};
    uint64_t accessGeneration = 0;  // increases when a node joins, leaves, dies or returns
    std::vector<Node> nodes{};      // in the order in which they joined

    bool operator==(const Cluster&) const = default;
};

/// A kernel network interface that carries the product's storage traffic. IP addresses are stored as text.
struct KelmNic {
    std::string name{};
    std::string agentGroup{}, agentGroupV6{}, primaryGroup{}, primaryGroupV6{};
    int32_t agentPort = 0;
    int32_t primaryPort = 0;
    int32_t unicastPort = 0;
    int32_t multicastTtl = 0;
    std::string uuid{};
    bool pexa = false;
    bool witness = false;
    bool external = false;

    bool operator==(const KelmNic&) const = default;
};

struct UnicastAgent {
    std::string node{};
    uint32_t type = 0;
    std::string address{};
    uint32_t port = 0;
    std::string thumbprint{};
    std::string cluster{};
    std::string nicType{};

    bool operator==(const UnicastAgent&) const = default;
};

struct ConfigGeneration {
    std::string cluster;
    std::string saldUuid;
    int64_t number = 0;
    int64_t time = 0;

    bool operator==(const ConfigGeneration&) const = default;
};

/// A directory entry that was written or deleted explicitly. Most entries are generated from the rest of the state. A
/// written entry replaces the generated entry with the same cluster, type, uuid and owner.
struct WrittenEntry {
    std::string cluster{}, uuid{}, owner{};
    uint32_t type = 0;
    bool healthy = true;
    uint32_t minimumHostVersion = 0;
    std::string payload{};  // in hexadecimal digits
    /// The payload of the generated entry that this entry replaces, in hexadecimal digits, or "-" if there was none.
    /// When the generated payload changes, this entry is deleted.
    std::string over{};
    uint64_t number = 0;   // sequence number of the write
    bool deleted = false;  // hides the generated entry, because it was deleted
    bool byThisHost = false;
    bool leftBehind = false;  // a generated entry that was kept when its owner left the cluster

    bool operator==(const WrittenEntry&) const = default;
};

/// A copy of a storage object's data. The disk can belong to any node of the cluster.
struct Copy {
    std::string disk{};        // the disk's storage uuid
    uint64_t bytesToSync = 0;  // how much of the object's newest data the copy lacks
    std::string reason = "stale";
    std::string status = "active";  // only "active" copies are resynchronized; "suspended" and "queued" ones wait

    bool operator==(const Copy&) const = default;
};

/// A storage object of the host's first cluster.
struct Object {
    std::string uuid{};
    uint64_t size = 1ULL << 30;  // in bytes
    std::vector<Copy> copies{};
    std::string dekId{};  // id of the data key; empty if the object isn't encrypted
    /// The value of `Encryption::dekGenerationId` when the object was encrypted.
    uint32_t generation = 0;
    std::string name{};       // the object's name in its datastore
    std::string parent{};     // uuid of the object's datastore; empty or zero for the default one
    std::string owner{};      // uuid of the node that owns the object
    std::string nextOwner{};  // uuid of the node to which the object is moving, or empty
    uint64_t move = 0;        // number of the object's current move, or 0 if it isn't moving
    uint32_t version = 20;
    int32_t objectClass = 0;
    std::string policy{};
    /// The actual values of the policy attributes that the object violates, in the same format as `policy`.
    std::string current{};
    std::string haMetadata{};
    std::string locality{};                   // the fault domain from which the object is read
    std::map<std::string, uint64_t> stats{};  // I/O counters by name; missing ones are 0

    bool operator==(const Object&) const = default;
};

/// A deduplication store. Its storage objects contain the data that other objects have in common. The id of a storage
/// object is its index in `chunkObjects` or `hashObjects`.
struct DedupStore {
    std::string cluster{};
    std::string uuid{};
    std::vector<std::string> chunkObjects{};
    std::vector<std::string> hashObjects{};

    bool operator==(const DedupStore&) const = default;
};

/// A namespace of a datastore. Its freed space can be returned to the storage pool.
struct Namespace {
    std::string datastore{};  // the datastore's container id without "pexa:"
    std::string name{};
    bool mounted = true;
    uint64_t reclaimable = 0;
    /// The higher this value is, the more worthwhile it is to reclaim the space.
    uint32_t figure = 0;
    bool autoUnmap = false;
    uint32_t bandwidth = 0;  // for automatic unmap, in bytes per second

    bool operator==(const Namespace&) const = default;
};

/// The resynchronization statistics of one disk, as the management daemon reported them to the kernel.
struct DiskResyncStats {
    std::string disk{};
    uint64_t statsTimestamp = 0;
    uint64_t avgRecWriteBytesPerSec = 0;
    uint64_t weightedAvgRecWriteBytesPerSec = 0;
    uint64_t activeBytesToSync = 0;
    uint64_t activeObjects = 0;
    uint64_t activeETA = 0;
    uint64_t pendingBytesToSync = 0;
    uint64_t pendingObject = 0;

    bool operator==(const DiskResyncStats&) const = default;
};
/// The resynchronization statistics that the management daemon reported to the kernel: the data that is queued in the
/// whole cluster, and the values of each disk.
struct ResyncStats {
    uint64_t statsTimestamp = 0;
    uint64_t queuedBytesToSync = 0;
    uint64_t queuedObject = 0;
    std::vector<DiskResyncStats> disks{};

    bool operator==(const ResyncStats&) const = default;
};

/// Remembers whether the host is in maintenance mode. The values are stored as the management daemon set them: `state`
/// is 1 in maintenance mode, and `mode` tells how the data was evacuated.
struct Decommission {
    uint32_t state = 0;
    uint32_t mode = 0;
    uint32_t version = 0;

    bool operator==(const Decommission&) const = default;
};

struct KeyServer {
    std::string cluster{};
    std::string name{};
    std::string address{};
    int32_t port = -1;
    bool skip = false;

    bool operator==(const KeyServer&) const = default;
};

/// The host's encryption settings. A data encryption key (DEK) encrypts the data, and a key-encryption key (KEK) wraps
/// the DEK. An empty KEK id means the all-zero KEK, which isn't secret.
struct Encryption {
    bool enabled = false;
    bool changing = false;
    bool syncing = false;
    uint32_t dekGenerationId = 0;
    std::string kmsClusterId{}, hostKeyId{}, kekId{}, kekVerifier{};
    std::string dekId{}, wrappedDek{}, dekVerifier{};
    std::string oldDekId{}, oldWrappedDek{}, oldDekVerifier{};
    std::string iv{};
    std::string clientCert{};
    std::vector<std::string> serverCerts{};
    // `isReplacing` is true while the configured key servers are being replaced. During that time, `clientCert` and
    // `serverCerts` are for the new servers, and the next two fields are for the configured ones.
    bool isReplacing = false;
    std::string formerClientCert{};
    std::vector<std::string> formerServerCerts{};
    std::vector<KeyServer> servers{};  // includes servers that were used before, until they are removed

    bool operator==(const Encryption&) const = default;
};

/// The keys that are loaded and ready for use. A reboot empties this cache.
struct KeyCache {
    std::set<std::string> keys{};
    std::string hostKeyId{}, hostKeyProvider{};  // the key with which the host agent protects the host's own data
    std::string cryptoState{};                   // a value of Kor::HostSystem::CryptoState; empty after a reboot

    bool operator==(const KeyCache&) const = default;
};

/// A datastore that the host mounts in addition to the default datastores of its clusters. If `uuid` is that of a
/// default datastore, this structure only changes the name of that datastore.
struct MountedDatastore {
    std::string uuid{};
    std::string name{};
    std::string cluster{};  // uuid of the cluster that serves the datastore
    uint32_t personality = 0;

    bool operator==(const MountedDatastore&) const = default;
};

/// The site that this host prefers in a stretched cluster whose datastore it uses.
struct SiteAffinity {
    std::string cluster{};
    std::string name{};
    std::string siteId{};

    bool operator==(const SiteAffinity&) const = default;
};

/// Tells which traffic the settings in TransitEncryption apply to: the traffic within the host's own cluster, with a
/// server cluster (whose storage this host uses), or with a client cluster (which uses this host's storage).
enum TransitPeer : uint32_t { OWN_CLUSTER = 0, SERVER_CLUSTER = 1, CLIENT_CLUSTER = 2 };

struct TransitEncryption {
    std::string cluster{};
    uint32_t peer = OWN_CLUSTER;
    bool enabled = false;
    uint32_t state = 0;  // 0 settled, 1 preparing, 2 prepared
    int64_t rekeyInterval = 0;

    bool operator==(const TransitEncryption&) const = default;
};

/// The deduplication settings of a cluster with a storage pool (Krenn). They apply only while the host is in this
/// cluster.
struct GlobalDedup {
    std::string cluster{};
    uint32_t state = 0;  // 0 off, 1 on, 2 paused
    bool wasOn = false;  // whether deduplication was on before it was paused
    std::string store{};

    bool operator==(const GlobalDedup&) const = default;
};

/// Settings that the storage kernel stores as the management daemon set them.
struct Settings {
#define SETTING(name, member, type, standard) type member = standard;
#include "platform/kernel_control/settings.def"
#undef SETTING
    int32_t currentResyncBandwidth = 0;
    std::vector<MountedDatastore> datastores{};
    // The host's preferred sites are kept in three places: in Telvi (the kernel's tree of statistics and states), in
    // the kernel's configuration, and in the host's stored settings. The first two map a cluster's uuid to the id of a
    // site.
    std::map<std::string, std::string> telviSites{};
    std::map<std::string, std::string> kernelSites{};
    std::vector<SiteAffinity> storedSites{};
    std::vector<TransitEncryption> transitEncryption{};
    GlobalDedup dedup{};
    std::map<std::string, bool> unmapStates{};  // by cluster uuid

    bool operator==(const Settings&) const = default;
};

struct Host {
    std::string nodeUuid;
    std::string hostName = "host-a";
    std::string mode = "Mode_None";
    uint32_t personality = 0;  // 0 none, 1 disk groups, 2 storage pool (Krenn)
    std::string faultDomain;
    /// Feature switches by name. A missing switch is on if its name is "feature" followed by a number, otherwise off.
    std::map<std::string, bool> switches;
    std::map<std::string, int64_t> options;           // kernel options; missing ones have their default values
    std::map<std::string, std::string> agentOptions;  // advanced options of the host agent that are set
    Decommission decommission;
    int64_t evacuationSeconds = 0;  // how long it takes to evacuate a disk, a disk group or the host
    int64_t cleanupSeconds = 1;     // how long it takes to cancel an evacuation
    int64_t convertSeconds = 1;     // how long it takes to re-encrypt an object with another data key
    uint32_t missingGb = 0;         // how much space the cluster lacks to evacuate all data of this host
    uint32_t missingHosts = 0;      // how many more hosts the cluster needs to evacuate all data of this host
    uint32_t maxDiskVersion = 20;   // the newest disk format version in the cluster
    uint32_t formatVersion = 20;    // the cluster's disk format version
    int64_t formatSeconds = 0;      // delay before each formatted disk is reported as finished
    int64_t sanitizeSeconds = 0;    // how long it takes to erase a disk
    bool eraseBeforeUse = false;    // erase disks before they join the storage pool
    uint32_t formatCount = 0;       // increases with every claimed disk, to generate its storage uuid
    bool servicesRunning = false;   // whether the management daemon's services are running
    bool stretchedClient = false;
    bool tivfs = false;
    bool largeScale = false;
    bool rebooting = false;  // the next process that owns the state simulates a reboot
    std::vector<Disk> disks;
    std::vector<DiskGroup> groups;  // in the order in which they were claimed
    std::vector<Cluster> clusters;
    std::vector<Object> objects;
    uint64_t resyncRate = 0;      // bytes per second that each disk receives; 0 for no limit
    uint64_t resyncCount = 0;     // number of resynchronization steps so far
    int64_t moveSeconds = 1;      // how long it takes to move an object to another owner
    uint64_t moveCount = 0;       // number of the last move; objects that start to move together share a number
    std::string defaultPolicy{};  // the default storage policy of datastores
    std::map<std::string, uint64_t> clientStats;  // this host's I/O counters as a client, by name
    std::vector<DedupStore> dedupStores;
    std::vector<Namespace> namespaces;
    ResyncStats resyncStats;
    std::vector<KelmNic> nics;
    std::vector<UnicastAgent> agents;
    std::vector<ConfigGeneration> generations;
    /// Datastore capabilities by cluster uuid, as the management daemon set them.
    std::map<std::string, uint64_t> capabilities;
    std::vector<WrittenEntry> entries;
    uint64_t entryCount = 0;  // number of the last written entry
    Encryption encryption;
    KeyCache cached;
    std::map<std::string, bool> keyServers;  // whether each cluster of key servers is reachable (default: true)
    bool cldx = false;                       // the host runs in the hosted service
    bool cloudKms = false;                   // keys come from the key service of a cloud provider
    bool trovek = false;                     // keys come through the key-management exchange (Trovek)
    bool trustedKeyProvider = false;         // Trovek uses a trusted key provider
    bool hidesOldKeyServers = false;         // replaced key servers are named only by the call that replaces them
    Settings settings;

    bool operator==(const Host&) const = default;
};

// The lists of fields. `VisitFields(record, visit)` calls `visit` with the name and the value of each field.

#define FIELD(_, record, name) visit(BOOST_PP_STRINGIZE(name), record.name);
#define FIELDS(...) BOOST_PP_SEQ_FOR_EACH(FIELD, record, BOOST_PP_VARIADIC_TO_SEQ(__VA_ARGS__))
#define FIELDS_OF(type, ...)                          \
    template <class Visitor>                          \
    void VisitFields(type& record, Visitor&& visit) { \
        FIELDS(__VA_ARGS__)                           \
    }

FIELDS_OF(Disk, name, size, used, ssd, capacityFlash, directTagged, present, local, usb, partitions, sector4k,
          storageUuid, formatVersion, mounted, heldUnmounted, pool, encrypted, keyId, lwb, sanitizeSupport, erasing,
          erasingBegin, erasingEnd)
FIELDS_OF(DiskGroup, cacheDisk, capacityDisks)
FIELDS_OF(Node, uuid, name, type, alive, faultDomain, disks, gb, usedGb)
FIELDS_OF(Cluster, uuid, client, preferredFaultDomain, accessGeneration, nodes)
FIELDS_OF(KelmNic, name, agentGroup, agentGroupV6, primaryGroup, primaryGroupV6, agentPort, primaryPort, unicastPort,
          multicastTtl, uuid, pexa, witness, external)
FIELDS_OF(UnicastAgent, node, type, address, port, thumbprint, cluster, nicType)
FIELDS_OF(ConfigGeneration, cluster, saldUuid, number, time)
FIELDS_OF(WrittenEntry, cluster, uuid, owner, type, healthy, minimumHostVersion, payload, over, number, deleted,
          byThisHost, leftBehind)
FIELDS_OF(Copy, disk, bytesToSync, reason, status)
template <class Visitor>
void VisitFields(Object& record, Visitor&& visit) {
    FIELDS(uuid, size, copies, dekId, generation, name, parent, owner, nextOwner, move, version);
    visit("class", record.objectClass);
    FIELDS(policy, current, haMetadata, locality, stats);
}
FIELDS_OF(DedupStore, cluster, uuid, chunkObjects, hashObjects)
FIELDS_OF(Namespace, datastore, name, mounted, reclaimable, figure, autoUnmap, bandwidth)
FIELDS_OF(DiskResyncStats, disk, statsTimestamp, avgRecWriteBytesPerSec, weightedAvgRecWriteBytesPerSec,
          activeBytesToSync, activeObjects, activeETA, pendingBytesToSync, pendingObject)
FIELDS_OF(ResyncStats, statsTimestamp, queuedBytesToSync, queuedObject, disks)
FIELDS_OF(KeyServer, cluster, name, address, port, skip)
FIELDS_OF(Encryption, enabled, changing, syncing, dekGenerationId, kmsClusterId, hostKeyId, kekId, kekVerifier, dekId,
          wrappedDek, dekVerifier, oldDekId, oldWrappedDek, oldDekVerifier, iv, clientCert, serverCerts, isReplacing,
          formerClientCert, formerServerCerts, servers)
FIELDS_OF(KeyCache, keys, hostKeyId, hostKeyProvider, cryptoState)
FIELDS_OF(Decommission, state, mode, version)
FIELDS_OF(MountedDatastore, uuid, name, cluster, personality)
FIELDS_OF(SiteAffinity, cluster, name, siteId)
FIELDS_OF(TransitEncryption, cluster, peer, enabled, state, rekeyInterval)
FIELDS_OF(GlobalDedup, cluster, state, wasOn, store)
template <class Visitor>
void VisitFields(Settings& record, Visitor&& visit) {
#define SETTING(name, member, type, standard) visit(#member, record.member);
#include "platform/kernel_control/settings.def"
#undef SETTING
    FIELDS(currentResyncBandwidth, datastores, telviSites, kernelSites, storedSites, transitEncryption, dedup,
           unmapStates);
}
FIELDS_OF(Host, nodeUuid, hostName, mode, personality, faultDomain, switches, options, agentOptions, decommission,
          evacuationSeconds, cleanupSeconds, convertSeconds, missingGb, missingHosts, maxDiskVersion, formatVersion,
          formatSeconds, sanitizeSeconds, eraseBeforeUse, formatCount, servicesRunning, stretchedClient, tivfs,
          largeScale, rebooting, disks, groups, clusters, objects, resyncRate, resyncCount, moveSeconds, moveCount,
          defaultPolicy, clientStats, dedupStores, namespaces, resyncStats, nics, agents, generations, capabilities,
          entries, entryCount, encryption, cached, keyServers, cldx, cloudKms, trovek, trustedKeyProvider,
          hidesOldKeyServers, settings)
#undef FIELDS_OF
#undef FIELDS
#undef FIELD

/// Returns a host with two flash disks and four hard disks. No disk is claimed, and the host is in no cluster.
Host MakeDefaultHost();
/// Throws PexaCtlException if the state is inconsistent.
void CheckState(const Host& state);
/// Simulates a reboot. All disks are unmounted, but disks that weren't unmounted on purpose can be mounted
/// automatically afterwards. The loaded keys are deleted, and so are the directory entries whose `byThisHost` is true.
void Reboot(Host& state);

}  // namespace SimulatedHost
