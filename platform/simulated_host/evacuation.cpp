/*
 * Plans and carries out the removal of object copies from disks that are about to leave. Planning
 * works on copies of the affected objects and leaves the state unchanged; a separate step then
 * puts the moved objects into the state. Both rely on a map from each usable data disk to its
 * node, taken before and after the removal. A plan can be described as progress or, if it is
 * refused, as an audit report, whose text can be read back into a plan.
 */
#include "platform/simulated_host/evacuation.h"

#include <algorithm>
#include <cstdio>
#include <set>

#include "platform/directory/decommission_phase.h"
#include "platform/directory/entry.h"
#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/payload_json.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/encryption.h"
#include "platform/simulated_host/entries.h"

namespace SimulatedHost {

namespace {

constexpr uint64_t kGigabyte = 1ULL << 30;
// ReadAuditReport() recognizes a blocked plan by this prefix, and takes the rest of the text as
// the object's uuid.
const std::string kNotAllowed = "Decommission is not allowed with object ";
// Serves both as the format for writing and as the pattern for reading, so its placeholders must
// suit std::snprintf and std::sscanf alike.
constexpr const char* kMissing = "Missing hosts: %u, missing space: %u GB";

// A node is in maintenance if its written decommission state has reached DECOM_DONE. Generated
// entries aren't considered.
std::set<std::string> ListNodesInMaintenance(const Host& state, const Cluster& cluster) {
    std::set<std::string> nodes;
    for (const WrittenEntry& entry : state.entries) {
        if (entry.type != QUILM_TYPE_NODE_DECOM_STATE || entry.cluster != cluster.uuid) continue;
        const boost::json::object fields = PayloadToJson("QuilmDecomStateEntry", GetPayload(entry));
        const boost::json::value* phase = fields.if_contains("decomState");
        if (phase != nullptr && *phase == static_cast<uint32_t>(DECOM_DONE)) nodes.insert(entry.uuid);
    }
    return nodes;
}

void AddOwnDisks(const Host& state, DataDisks& disks) {
    if (GetNodeType(state) != DATA_NODE) return;
    for (const Disk& disk : state.disks) {
        if (disk.mounted && !IsCacheDisk(state, disk)) disks[disk.storageUuid] = state.nodeUuid;
    }
}

void AddNeighborsDisks(const Host& state, const Cluster& cluster, DataDisks& disks) {
    const std::set<std::string> inMaintenance = ListNodesInMaintenance(state, cluster);
    for (const Node& node : cluster.nodes) {
        // This host is skipped because its disks are described by the state itself; AddOwnDisks()
        // adds them.
        if (node.uuid == state.nodeUuid || node.type != DATA_NODE || !node.alive || inMaintenance.contains(node.uuid)) {
            continue;
        }
        for (const Disk& disk : ListDisks(node)) {
            if (!disk.ssd) disks[disk.storageUuid] = node.uuid;
        }
    }
}

/// Returns these disks and, for each cache disk among them, also the capacity disks of its group. All disks are
/// identified by their storage uuids.
std::set<std::string> WithGroupMembers(const Host& state, const std::vector<std::string>& disks) {
    std::set<std::string> all(disks.begin(), disks.end());
    const auto uuidOf = [&](const std::string& name) {
        // The name must belong to a disk of the state, because the search result is dereferenced.
        return std::ranges::find(state.disks, name, &Disk::name)->storageUuid;
    };
    for (const DiskGroup& group : state.groups) {
        if (!all.contains(uuidOf(group.cacheDisk))) continue;
        for (const std::string& name : group.capacityDisks) all.insert(uuidOf(name));
    }
    return all;
}

/// Returns the disk on which another copy of the object should be placed, preferably on a node without a copy. Returns
/// an empty string if all disks already have a copy.
std::string FindFreeSpace(const Object& object, const DataDisks& disks) {
    std::set<std::string> takenDisks;
    std::set<std::string> takenNodes;
    for (const Copy& copy : object.copies) {
        takenDisks.insert(copy.disk);
        // A copy on a disk outside of `disks` doesn't make its node taken. A copy can thus move
        // from a leaving disk to another disk of the same node.
        if (const auto found = disks.find(copy.disk); found != disks.end()) takenNodes.insert(found->second);
    }
    std::string newDisk;
    for (const auto& [disk, node] : disks) {
        if (takenDisks.contains(disk)) continue;
        if (!takenNodes.contains(node)) return disk;
        // Remembers the first disk without a copy, in case every node already has one.
        if (newDisk.empty()) newDisk = disk;
    }
    return newDisk;
}

}  // namespace

DataDisks ListDataDisks(const Host& state) {
    DataDisks disks;
    const Cluster* cluster = GetFirstCluster(state);
    if (cluster != nullptr) AddNeighborsDisks(state, *cluster, disks);
    // Without a cluster, there is no maintenance state, and the host's own disks always count.
    if (cluster == nullptr || !ListNodesInMaintenance(state, *cluster).contains(state.nodeUuid)) {
        AddOwnDisks(state, disks);
    }
    return disks;
}

bool IsUsable(const Copy& copy, const DataDisks& disks) { return copy.bytesToSync == 0 && disks.contains(copy.disk); }

bool IsAccessible(const Host& state, const Object& object, const DataDisks& disks) {
    return HasDataKey(state, object) &&
           std::ranges::any_of(object.copies, [&](const Copy& copy) { return IsUsable(copy, disks); });
}

EvacuationPlan PlanEvacuation(const Host& state, const std::vector<std::string>& disks, EvacuationMode mode) {
    const std::set<std::string> leaving = WithGroupMembers(state, disks);
    DataDisks before = ListDataDisks(state);
    // ListDataDisks() omits this host's disks while it is in maintenance. They are added here
    // because their copies are still there to be moved.
    AddOwnDisks(state, before);
    DataDisks after = before;
    std::erase_if(after, [&](const auto& disk) { return leaving.contains(disk.first); });

    EvacuationPlan plan;
    uint64_t bytesWithoutSpace = 0;
    for (const Object& object : state.objects) {
        const auto isLeaving = [&](const Copy& copy) { return leaving.contains(copy.disk); };
        if (std::ranges::none_of(object.copies, isLeaving)) continue;
        const bool isAccessible = IsAccessible(state, object, after);
        // An object that is already inaccessible can't be moved, so it blocks the plan unless no
        // action is wanted. The first such object is reported.
        if (mode != EvacuationMode::NoAction && !IsAccessible(state, object, before)) {
            if (plan.blockedBy.empty()) plan.blockedBy = object.uuid;
        } else if (mode == EvacuationMode::EvacuateAllData ||
                   (mode == EvacuationMode::EnsureAccessibility && !isAccessible)) {
            Object& moved = plan.moved.emplace_back(object);
            for (Copy& copy : moved.copies) {
                if (!isLeaving(copy)) continue;
                // Searches with the copies already moved in this loop, so that two copies of an
                // object don't end up on the same disk.
                const std::string newDisk = FindFreeSpace(moved, after);
                if (newDisk.empty()) bytesWithoutSpace += object.size;
                copy = {.disk = newDisk};
                plan.bytes += object.size;
            }
            continue;
        }
        (isAccessible ? plan.incompliant : plan.inaccessible).push_back(object.uuid);
    }
    // The shortage configured in the state applies only to a full evacuation. The shortage
    // calculated below can raise these numbers but not lower them.
    if (mode == EvacuationMode::EvacuateAllData) {
        plan.missingGb = state.missingGb;
        plan.missingHosts = state.missingHosts;
    }
    if (bytesWithoutSpace != 0) {
        // Rounds up, so that a single missing byte counts as 1 GB, and 1.5 GB count as 2.
        const uint64_t missingGb = (bytesWithoutSpace + kGigabyte - 1) / kGigabyte;
        plan.missingGb = std::max(plan.missingGb, static_cast<uint32_t>(missingGb));
        plan.missingHosts = std::max(plan.missingHosts, 1U);
    }
    return plan;
}

std::vector<std::string> ListOwnDisks(const Host& state) {
    std::vector<std::string> disks;
    for (const Disk& disk : state.disks) {
        if (disk.IsClaimed()) disks.push_back(disk.storageUuid);
    }
    return disks;
}

// Replaces whole objects with those in the plan, so changes made to them since the planning are
// lost. Objects that no longer exist are ignored.
void Evacuate(Host& state, const EvacuationPlan& plan) {
    std::map<std::string, const Object*> moved;
    for (const Object& object : plan.moved) moved[object.uuid] = &object;
    for (Object& object : state.objects) {
        if (const auto found = moved.find(object.uuid); found != moved.end()) object = *found->second;
    }
}

boost::json::object DescribeProgress(const EvacuationPlan& plan, uint64_t percent) {
    if (plan.IsRefused()) {
        boost::json::object refusal = DescribeFailure(KELM_NO_RESOURCES);
        refusal["auditReport"] = WriteAuditReport(plan);
        return refusal;
    }
    // `percent` must not exceed 100, or the remaining bytes would wrap around. Divisions round
    // down: at 50 percent, 1 of 3 objects is evacuated, and of 5 bytes, 3 remain.
    return {{"decomState", DECOM_MOVING_DATA},
            {"progress", percent},
            {"numObjectsEvacuated", plan.moved.size() * percent / 100},
            {"totalObjectstoEvacuate", plan.moved.size()},
            {"bytesToSyncRemaining", plan.bytes - plan.bytes * percent / 100},
            {"totalBytesToSync", plan.bytes}};
}

boost::json::object DescribeFailure(int64_t status) { return {{"decomState", DECOM_FAILED}, {"errorCode", status}}; }

std::string WriteAuditReport(const EvacuationPlan& plan) {
    // A blocking object takes precedence, and missing hosts or space aren't mentioned then.
    if (!plan.blockedBy.empty()) return kNotAllowed + plan.blockedBy;
    // The longest text has 55 characters, with ten digits for each number, so it fits.
    char text[80];
    std::snprintf(text, sizeof text, kMissing, plan.missingHosts, plan.missingGb);
    return text;
}

bool ReadAuditReport(const std::string& report, EvacuationPlan& refused) {
    EvacuationPlan read;
    if (report.starts_with(kNotAllowed)) {
        read.blockedBy = report.substr(kNotAllowed.size());
    } else if (std::sscanf(report.c_str(), kMissing, &read.missingHosts, &read.missingGb) != 2) {
        return false;
    }
    // std::sscanf returns 2 even if the text after the last number is different or missing.
    // Writing the report again and comparing it rejects such texts, and also numbers with leading
    // zeros. `refused` is changed only after this check.
    if (!read.IsRefused() || WriteAuditReport(read) != report) return false;
    refused = read;
    return true;
}

}  // namespace SimulatedHost
