// Reads and writes the entries in the cluster's directory that describe an object conversion, which re-encrypts all
// objects with another data key. One entry has the state of the whole conversion. It is written by the arbitrator, the
// host that coordinates the conversion. Each host also has an entry with its own progress.
#pragma once

#include <array>
#include <functional>
#include <optional>
#include <set>
#include <string>

#include "platform/runtime/log.h"
#include "provider/directory/entry_subscription.h"
#include "provider/directory/quilm_util.h"
#include "provider/encryption/conversion_progress.h"

namespace Hostsvc {

/// The data key with which all objects of a cluster should be encrypted. An empty `dekId` means no encryption.
struct DataKeyId {
    std::string dekId;
    std::uint32_t dekGenerationId = 0;

    bool operator==(const DataKeyId&) const = default;
};

enum class ConversionState : std::uint32_t { InProgress = 1, Failed = 2, Succeeded = 3, Aborted = 4 };

struct ClusterConversion {
    DataKeyId key;
    ConversionState state = ConversionState::InProgress;
    PEXAUUID arbitratorHost{};
};

/// The directory entries of one cluster's object conversion. Not thread-safe. The methods throw PexaCtlException if the
/// directory or the kernel fails. Don't call them in callbacks of the directory.
class ConversionEntries {
public:
    ConversionEntries(const std::string& clusterUuid, const Welmo::Ref<Welmo::Service::Logger>& logger);

    const std::string& GetClusterUuid() const { return _clusterUuid; }
    const PEXAUUID& GetSelf() const { return _self; }

    std::optional<ClusterConversion> QueryQuilmClusterEncrStateEntry() const;
    /// Writes the state of the whole conversion, with this host as the arbitrator.
    void PublishQuilmClusterEncrStateEntry(const DataKeyId& key, ConversionState state) const;
    /// Returns true if the node is a cluster member that other members can reach.
    bool IsAlive(const PEXAUUID& node) const;

    /// Deletes the progress entries of all hosts, even of those that have left the cluster. If an entry can't be
    /// deleted, only logs this.
    void CleanupAllHostEncrStateEntries() const;
    /// Updates `hosts` with the progress that each host has published. Hosts that have left the cluster keep their last
    /// values. Returns false if the directory can't tell whether a new node is a witness, which has no objects to
    /// convert.
    bool ReadHostProgress(HostConversions& hosts, std::int64_t now);

    /// Calls `callback` on the directory's queue whenever one of the entries may have changed. `areEventsLost` is true
    /// if there may have been earlier changes without a call. Failures are only logged. After a failure, or after the
    /// directory has ended a subscription, call Subscribe() again: it keeps existing subscriptions and renews the
    /// others.
    void Subscribe(const std::function<void(bool areEventsLost)>& callback);
    void Unsubscribe();

private:
    bool AddHosts(HostConversions& hosts, std::int64_t now);

    const PexaQuilmUtil::QuilmUtil _directory;
    const std::string _clusterUuid;
    const Welmo::Ref<Welmo::Service::Logger> _logger;
    PEXAUUID _cluster{};
    PEXAUUID _self{};
    std::set<PEXAUUID> _witnesses;
    std::array<EntrySubscription, 3> _subscriptions;
};

}  // namespace Hostsvc
