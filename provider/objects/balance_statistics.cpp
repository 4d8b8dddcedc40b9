/*
 * Builds a binary record that tells, for each virtual machine, which member hosts suit it.
 * QueryPexaBlncStats() first turns its arguments into machines, so bad ones throw before the
 * kernel is asked for anything, and then writes a header of capacity, use and counts.
 * SelectMembers() gives each host a site by list position, directory entry or cluster membership,
 * depending on this host's role. One byte for each pair of machine and host then tells whether the
 * host's site is among the machine's suitable ones. Sites must stay in the order of the members,
 * because the record names no hosts.
 */
#include "provider/objects/balance_statistics.h"

#include <algorithm>
#include <limits>
#include <set>

#include "platform/base_types/hosts.h"
#include "platform/directory/quilm.h"
#include "platform/kernel_control/object_library.h"
#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/text.h"
#include "provider/directory/entries.h"
#include "provider/directory/quilm_util.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using Kor::Pexa::Host::BlncStats;
using Welmo::Ref;
using Texts = std::vector<std::string>;

namespace {

// Two 8-byte sizes and two 4-byte counts, as QueryPexaBlncStats() appends them: 8 + 8 + 4 + 4.
constexpr size_t kHeaderLength = 24;
constexpr size_t kMachineLength = 20;  // bytes for each machine, plus one for each host

struct Machine {
    PEXAUUID uuid{};
    uint32_t kilobytes = 0;
    // Points into the caller's `vms`, which must therefore outlive the list of machines.
    const Texts* objects = nullptr;
};

/// Converts the arguments of QueryPexaBlncStats() to a list of machines. Throws InvalidArgument if `vms` and `sizes`
/// don't match, but ignores additional sizes.
std::vector<Machine> ReadMachines(const BalanceStatistics::Pairs& vms, const BalanceStatistics::Pairs& sizes) {
    if (vms.size() > sizes.size()) Ardel::ThrowInvalidArgument("sizes");
    std::vector<Machine> machines(vms.size());
    for (size_t i = 0; i < machines.size(); ++i) {
        const Ardel::KeyAnyValue* vm = vms[i];
        // A null value, or one of another type, makes the cast return null and is rejected like a
        // missing entry.
        const auto* objects = vm != nullptr ? dynamic_cast<Ardel::Array<std::string>*>(vm->value.Get()) : nullptr;
        if (objects == nullptr || !PexaUuidFromText(vm->key, machines[i].uuid)) Ardel::ThrowInvalidArgument("vms");
        const auto* size = sizes[i] != nullptr ? dynamic_cast<Ardel::Primitive<long>*>(sizes[i]->value.Get()) : nullptr;
        if (size == nullptr || size->GetValue() < 0) Ardel::ThrowInvalidArgument("sizes");
        constexpr long kMaxKilobytes = std::numeric_limits<uint32_t>::max();
        // Rounded down: 1536 bytes become 1. The limit is applied before the cast, so a huge size
        // becomes 4294967295 instead of wrapping around to a small one.
        machines[i].kilobytes = static_cast<uint32_t>(std::min(size->GetValue() / 1024, kMaxKilobytes));
        machines[i].objects = objects;
    }
    return machines;
}

/// Appends the bytes of `value` to the record, lowest byte first.
template <class Value>
void Append(Ardel::Binary& record, const Value& value) {
    // Copies the value as it lies in memory, so the byte order holds on little-endian processors,
    // and `Value` must be plain data.
    const auto* bytes = reinterpret_cast<const unsigned char*>(&value);
    record.insert(record.end(), bytes, bytes + sizeof value);
}

}  // namespace

MemberSites SplitMembersByIndex(const Texts& members, int position) {
    // Without a marker, this is the size of the list. With a, b, 1, d the second site starts at 2:
    // position 1 gives own, own, other, other, and position 2 the opposite.
    auto second = std::ranges::find(members, "1") - members.begin();
    if (second == 0) second = std::ssize(members);
    // Both sides are signed, so a position of -1 counts as the first site.
    const bool isInFirst = position < second;
    MemberSites sites(members.size(), isInFirst ? OTHER_SITE : OWN_SITE);
    std::fill_n(sites.begin(), second, isInFirst ? OWN_SITE : OTHER_SITE);
    return sites;
}

MemberSites SplitMembersByFaultDomain(const Texts& members, const PEXAUUID& faultDomain) {
    const PexaQuilmUtil::QuilmUtil directory;
    MemberSites sites;
    for (const std::string& member : members) {
        // Added before anything can fail, so that a member whose entry can't be read still takes
        // its place in the list.
        Sites& site = sites.emplace_back(NO_SITE);
        PEXAUUID node{};
        if (!PexaUuidFromText(member, node)) continue;
        QuilmQuery query = WithFlags(OwnEntry(QUILM_TYPE_NODE_FAULT_DOMAIN, node), 0x04);
        query.owner = node;  // the entry of that node, not of this host
        EntryWalk entry(query);
        QuilmPayload<QuilmNodeFaultDomain> record;
        if (entry.Find() != KELM_OK || !entry->IsHealthy() || record.Read(*entry) != KELM_OK) continue;
        site = record->faultDomainId == faultDomain ? OWN_SITE : OTHER_SITE;
    }
    return sites;
}

MemberSites BalanceStatistics::SelectMembers(const Texts& members, int splitPosition, const HostSite& site) const {
    // Must be checked first: a client goes by index even if the cluster is stretched.
    if (site.isClient) return SplitMembersByIndex(members, splitPosition);
    if (site.isStretched) return SplitMembersByFaultDomain(members, site.faultDomain);
    std::set<std::string> own;
    const auto memberships = _clusterQueries->GetMembershipList();
    for (const auto* member : *memberships) own.insert(member->nodeUuid);
    MemberSites sites;
    for (const std::string& member : members) sites.push_back(own.contains(member) ? OWN_SITE : NO_SITE);
    return sites;
}

Ref<BlncStats> BalanceStatistics::QueryPexaBlncStats(const Texts& members, const Pairs& vms, const Pairs& sizes,
                                                     int splitPosition) const {
    const std::vector<Machine> machines = ReadMachines(vms, sizes);
    const size_t machineLength = members.size() + kMachineLength;
    // With 3 hosts and 2 machines this is 24 + 2 * 23 = 70 bytes.
    const size_t length = kHeaderLength + (members.empty() ? 0 : machineLength * machines.size());
    _logger->Log(Welmo::LEVEL_INFO,
                 "%1 Pexa VMs to query, %2 member hosts,size of single VmStats is %3, total buffer size %4: ",
                 machines.size(), members.size(), machineLength, length);

    HostSite site = HostSite::Read(*_kernel);
    uint64_t capacity = 0;
    uint64_t used = 0;
    if (!site.isClient) {
        if (const auto status = Pexa_GetCapacityWithCondition(0, 0, &capacity, &used, 0, 0, 0, 0, 0, 1)) {
            Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>("Failed to read the host's capacity: " +
                                                                std::string(KelmStatusToString(status)));
        }
    }
    _logger->Log(Welmo::LEVEL_INFO, "Pexa capacity contributed by local host: capacity %1 KB, used %2 KB.",
                 capacity / 1024, used / 1024);
    const Ref<BlncStats> result(new BlncStats);
    result->host = Ardel::MakeMoRef(Ardel::GetMoType<Kor::HostSystem>(), "ha-host");
    Ardel::Binary& record = result->stats;
    record.reserve(length);
    // The order and width of these four values make up the header, so changing them also changes
    // kHeaderLength and what readers must expect.
    Append(record, capacity / 1024);
    Append(record, used / 1024);
    Append(record, static_cast<uint32_t>(machines.size()));
    Append(record, static_cast<uint32_t>(members.size()));
    // The header may count machines here although no entries follow it.
    if (members.empty()) {
        _logger->Log(Welmo::LEVEL_WARNING, "Stop querying Pexa BLNC stats, due to no member host provided");
        return result;
    }

    const MemberSites sites = SelectMembers(members, splitPosition, site);
    for (const Machine& machine : machines) {
        // A set of site bits. Outside a stretched cluster it doesn't restrict anything, so the
        // result depends only on whether the host is a known member.
        const uint8_t suitable =
            site.isStretched ? _readLocality->GetVmSiteComplianceState(*machine.objects, site) : uint8_t{BOTH_SITES};
        _logger->Log(Welmo::LEVEL_VERBOSE, "Query blnc states vm %1 siteComplianceState %2",
                     PexaUuidToText(machine.uuid), static_cast<int>(suitable));
        Append(record, machine.uuid);
        Append(record, machine.kilobytes);
        for (const Sites memberSite : sites) record.push_back((suitable & memberSite) != 0 ? 1 : 0);
    }
    _logger->Log(Welmo::LEVEL_VERBOSE, "Complete, Pexa BLNC stats: %1", Ardel::SkipUnsetFormatter(result.Get()));
    return result;
}

}  // namespace Hostsvc
