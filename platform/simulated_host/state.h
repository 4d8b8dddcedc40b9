// All that the simulated host is. Each structure has one list of its fields, by which it is saved, restored, changed by
// controls and shown: a new field is a member and a row.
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

/// What has last erased a disk.
enum Erasing : uint32_t {
    NEVER = 0,
    SANITIZE = 1,  // the disk itself, as it was asked to
    ABORTED = 2,   // the same, stopped
    KERNEL = 3,    // the storage kernel, for a caller who waits
};

struct Disk {
    std::string name;
    uint64_t size = 0;  // bytes
    uint64_t used = 0;  // bytes, 0 once formatted
    bool ssd = false;
    bool capacityFlash = false;
    bool directTagged = false;
    bool present = true;
    bool local = true;
    bool usb = false;
    bool partitions = false;
    bool sector4k = false;
    std::string storageUuid{};  // empty for a free disk
    uint8_t formatVersion = 0;
    bool mounted = false;
    bool heldUnmounted = false;  // unmounted on purpose
    bool pool = false;           // claimed for the storage pool, not for a disk group
    bool encrypted = false;
    std::string keyId{};
    bool lwb = false;
    uint32_t sanitizeSupport = 1;  // 0 not known, 1 yes, 2 no
    uint32_t erasing = NEVER;
    int64_t erasingBegin = 0;  // both in microseconds since 1970
    int64_t erasingEnd = 0;

    bool IsClaimed() const { return !storageUuid.empty(); }
    bool operator==(const Disk&) const = default;
};

/// Disks by name. A group is mounted when its cache disk is.
struct DiskGroup {
    std::string cacheDisk;
    std::vector<std::string> capacityDisks;

    bool operator==(const DiskGroup&) const = default;
};

using KelmCtl::Pexa::NodeType;
using enum KelmCtl::Pexa::NodeType;

/// A member of a cluster. Of this host only uuid and type count: the rest is the host's own.
struct Node {
    std::string uuid{};
    std::string name{};
    uint32_t type = DATA_NODE;
    bool alive = true;
    std::string faultDomain{};
    uint32_t disks = 0;  // capacity disks behind one flash disk
    uint64_t gb = 0;     // of each of them
    uint64_t usedGb = 0;

    bool operator==(const Node&) const = default;
};

struct Cluster {
    std::string uuid{};
    bool client = false;  // this host uses the cluster, without being a node
    std::string preferredFaultDomain{};
    uint64_t accessGeneration = 0;  // counts the nodes that came, went, died and returned
    std::vector<Node> nodes{};      // in the order of joining

    bool operator==(const Cluster&) const = default;
};

/// A kernel network interface that carries the product's traffic. Addresses keep their text.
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

/// An entry of a cluster's directory that somebody wrote or deleted, beside those that follow from the state.
struct WrittenEntry {
    std::string cluster{}, uuid{}, owner{};
    uint32_t type = 0;
    bool healthy = true;
    uint32_t minimumHostVersion = 0;
    std::string payload{};  // hexadecimal
    std::string over{};     // what followed from the state when it was written; once that is another, this has gone
    uint64_t number = 0;    // of this writing
    bool deleted = false;   // one that follows from the state was deleted
    bool byThisHost = false;
    bool leftBehind = false;  // followed from the state until its owner left the cluster

    bool operator==(const WrittenEntry&) const = default;
};

/// Part of an object's data, on a disk of any node.
struct Copy {
    std::string disk{};        // storage uuid
    uint64_t bytesToSync = 0;  // what it lacks of the object's newest data
    std::string reason = "stale";
    std::string status = "active";  // "suspended" and "queued" ones wait with that

    bool operator==(const Copy&) const = default;
};

/// An object of the host's first cluster.
struct Object {
    std::string uuid{};
    uint64_t size = 1ULL << 30;  // bytes
    std::vector<Copy> copies{};
    std::string dekId{};  // its data key; empty for a plain object
    uint32_t generation = 0;
    std::string name{};       // in its datastore
    std::string parent{};     // which one; none or zero: the default datastore
    std::string owner{};      // a node's uuid
    std::string nextOwner{};  // while it moves there,
    uint64_t move = 0;        // which has this number
    uint32_t version = 20;
    int32_t objectClass = 0;
    std::string policy{};
    std::string current{};  // in the same form: the attributes in which it doesn't keep to its policy
    std::string haMetadata{};
    std::string locality{};                   // the fault domain that it is read from
    std::map<std::string, uint64_t> stats{};  // its I/O counters that aren't 0

    bool operator==(const Object&) const = default;
};

/// Objects that hold what others have in common. An object's place in its list is its id.
struct DedupStore {
    std::string cluster{};
    std::string uuid{};
    std::vector<std::string> chunkObjects{};
    std::vector<std::string> hashObjects{};

    bool operator==(const DedupStore&) const = default;
};

/// A datastore's namespace whose freed space can go back to the storage pool.
struct Namespace {
    std::string datastore{};  // container id without "pexa:"
    std::string name{};
    bool mounted = true;
    uint64_t reclaimable = 0;
    uint32_t figure = 0;
    bool autoUnmap = false;
    uint32_t bandwidth = 0;  // for that

    bool operator==(const Namespace&) const = default;
};

/// What the kernel was told of a disk's resynchronisation, and of all that is queued in the cluster.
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
struct ResyncStats {
    uint64_t statsTimestamp = 0;
    uint64_t queuedBytesToSync = 0;
    uint64_t queuedObject = 0;
    std::vector<DiskResyncStats> disks{};

    bool operator==(const ResyncStats&) const = default;
};

/// What the host remembers of being in maintenance, as it was told: 1 for being so, the mode, a number.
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

/// How the host's data is to be encrypted. A key-encryption key (KEK) wraps the data key (DEK); the all-zero one has
/// the empty id.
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
    // While others are to replace the configured key servers: the certificates for these.
    bool isReplacing = false;
    std::string formerClientCert{};
    std::vector<std::string> formerServerCerts{};
    std::vector<KeyServer> servers{};  // of all clusters that have been in use, until they are cleared

    bool operator==(const Encryption&) const = default;
};

/// Keys that are ready for use. A reboot empties it.
struct KeyCache {
    std::set<std::string> keys{};
    std::string hostKeyId{}, hostKeyProvider{};  // with which the host agent has made the host safe
    std::string cryptoState{};                   // the host agent's word for it

    bool operator==(const KeyCache&) const = default;
};

/// A datastore beside the clusters' default ones, or the name that one of these was given.
struct MountedDatastore {
    std::string uuid{};
    std::string name{};
    std::string cluster{};  // empty: this host's own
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

/// Whose traffic is encrypted: within the host's own cluster, with one that it uses, or with one that it serves.
enum TransitPeer : uint32_t { OWN_CLUSTER = 0, SERVER_CLUSTER = 1, CLIENT_CLUSTER = 2 };

struct TransitEncryption {
    std::string cluster{};
    uint32_t peer = OWN_CLUSTER;
    bool enabled = false;
    uint32_t state = 0;  // 0 settled, 1 preparing, 2 prepared
    int64_t rekeyInterval = 0;

    bool operator==(const TransitEncryption&) const = default;
};

/// Of a Krenn cluster. It counts as long as the host is in that one.
struct GlobalDedup {
    std::string cluster{};
    uint32_t state = 0;  // 0 off, 1 on, 2 paused
    bool wasOn = false;  // before it was paused
    std::string store{};

    bool operator==(const GlobalDedup&) const = default;
};

/// What the storage kernel keeps as it was told.
struct Settings {
#define SETTING(name, member, type, standard) type member = standard;
#include "platform/kernel_control/settings.def"
#undef SETTING
    int32_t currentResyncBandwidth = 0;
    std::vector<MountedDatastore> datastores{};
    // Site affinities have three places; the first two hold the site's id by cluster.
    std::map<std::string, std::string> telviSites{};
    std::map<std::string, std::string> kernelSites{};
    std::vector<SiteAffinity> storedSites{};
    std::vector<TransitEncryption> transitEncryption{};
    GlobalDedup dedup{};
    std::map<std::string, bool> unmapStates{};  // by cluster

    bool operator==(const Settings&) const = default;
};

struct Host {
    std::string nodeUuid;
    std::string hostName = "host-a";
    std::string mode = "Mode_None";
    uint32_t personality = 0;  // 0 none, 1 disk groups, 2 Krenn
    std::string faultDomain;
    std::map<std::string, bool> switches;             // false unless set
    std::map<std::string, int64_t> options;           // by options.def unless set
    std::map<std::string, std::string> agentOptions;  // the host agent's advanced ones that are set
    Decommission decommission;
    int64_t evacuationSeconds = 0;  // how long it takes to move the data off a disk, a group or the host
    int64_t cleanupSeconds = 1;     // how long it takes to stop that
    int64_t convertSeconds = 1;     // how long it takes to bring an object under another data key
    uint32_t missingGb = 0;         // what the cluster lacks to take over all of this host's data,
    uint32_t missingHosts = 0;      // on this many new hosts
    uint32_t maxDiskVersion = 20;   // the newest format of a disk in the cluster
    uint32_t formatVersion = 20;    // the cluster's own
    int64_t formatSeconds = 0;      // how long it takes until each disk of a group is reported as finished
    int64_t sanitizeSeconds = 0;    // how long it takes to erase a disk
    bool eraseBeforeUse = false;    // of new disks of the storage pool
    uint32_t formatCount = 0;       // makes storage uuids new
    bool servicesRunning = false;   // the daemon's own
    bool stretchedClient = false;
    bool tivfs = false;
    bool largeScale = false;
    bool rebooting = false;  // at the next start
    std::vector<Disk> disks;
    std::vector<DiskGroup> groups;  // in the order of claiming
    std::vector<Cluster> clusters;
    std::vector<Object> objects;
    uint64_t resyncRate = 0;                      // bytes that a disk takes over in a second; 0: all at once
    uint64_t resyncCount = 0;                     // counts the times that some were
    int64_t moveSeconds = 1;                      // how long it takes to give an object another owner
    uint64_t moveCount = 0;                       // numbers the moves; what began to move together has one number
    std::string defaultPolicy{};                  // of datastores
    std::map<std::string, uint64_t> clientStats;  // this host's I/O counters as a client
    std::vector<DedupStore> dedupStores;
    std::vector<Namespace> namespaces;
    ResyncStats resyncStats;
    std::vector<KelmNic> nics;
    std::vector<UnicastAgent> agents;
    std::vector<ConfigGeneration> generations;
    std::map<std::string, uint64_t> capabilities;  // of datastores, by cluster, as this host was told
    std::vector<WrittenEntry> entries;
    uint64_t entryCount = 0;  // numbers the writings
    Encryption encryption;
    KeyCache cached;
    std::map<std::string, bool> keyServers;  // by cluster: whether they can be reached; they can unless set
    bool cldx = false;                       // the host runs in the hosted service
    bool cloudKms = false;                   // keys come from a cloud's service,
    bool trovek = false;                     // or through the key-management exchange,
    bool trustedKeyProvider = false;         // there from a trusted key provider
    Settings settings;

    bool operator==(const Host&) const = default;
};

// The lists of fields. FIELDS makes a row of each member's name.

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
          entries, entryCount, encryption, cached, keyServers, cldx, cloudKms, trovek, trustedKeyProvider, settings)
#undef FIELDS_OF
#undef FIELDS
#undef FIELD

/// Two flash and four hard disks, all free; in no cluster.
Host MakeDefaultHost();
/// Throws PexaCtlException when the state contradicts itself.
void CheckState(const Host& state);
/// The host starts anew: its claimed disks are unmounted, though not held so, and the keys that it had ready and what
/// it had written in directories are gone.
void Reboot(Host& state);

}  // namespace SimulatedHost
