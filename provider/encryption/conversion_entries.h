// What the cluster's directory says of a conversion: one entry for the whole, which its arbitrator writes, and one of
// each host, with how far that is.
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

/// The data key that all objects of a cluster are to lie under; empty for none.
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

/// Calls come one at a time, and none from a callback of the directory. They throw PexaCtlException when the directory
/// or the kernel fails.
class ConversionEntries {
public:
    ConversionEntries(const std::string& clusterUuid, const Welmo::Ref<Welmo::Service::Logger>& logger);

    const std::string& GetClusterUuid() const { return _clusterUuid; }
    const PEXAUUID& GetSelf() const { return _self; }

    std::optional<ClusterConversion> QueryQuilmClusterEncrStateEntry() const;
    /// With this host as the arbitrator.
    void PublishQuilmClusterEncrStateEntry(const DataKeyId& key, ConversionState state) const;
    /// The node is a member that the others can reach.
    bool IsAlive(const PEXAUUID& node) const;

    /// Deletes what the hosts have said so far, also of those that are away.
    void CleanupAllHostEncrStateEntries() const;
    /// Takes over what the hosts say now. Those that have left stay as they were. False: it can't be told whether a new
    /// node has objects to convert.
    bool FollowHosts(HostConversions& hosts, std::int64_t now);

    /// Calls back, on the directory's queue, whenever something of this may have changed. Again after a failure, which
    /// is logged, or when the directory ended it: what goes on isn't touched.
    void Subscribe(const std::function<void()>& callback);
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
