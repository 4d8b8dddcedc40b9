#include "platform/simulated_host/object_conversion.h"

#include <algorithm>
#include <boost/json.hpp>
#include <vector>

#include "platform/directory/entry.h"
#include "platform/directory/payload_json.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/encryption.h"
#include "platform/simulated_host/entries.h"
#include "platform/simulated_host/evacuation.h"

namespace SimulatedHost {

namespace json = boost::json;

namespace {

constexpr const char* kRecord = "QuilmHostEncrStateEntry";
constexpr uint32_t kInProgress = 1;

/// Returns the newest entry of this type in the cluster, or null if there is none. If `node` isn't empty, only entries
/// about this node are considered.
const WrittenEntry* FindEntry(const Host& state, const Cluster& cluster, uint32_t type, const std::string& node = "") {
    const WrittenEntry* newest = nullptr;
    for (const WrittenEntry& entry : state.entries) {
        if (entry.type != type || entry.cluster != cluster.uuid || (!node.empty() && entry.uuid != node)) continue;
        if (newest == nullptr || entry.number > newest->number) newest = &entry;
    }
    return newest;
}

uint64_t GetNumber(const json::object& record, const char* field) { return json::value_to<uint64_t>(record.at(field)); }

/// Returns the cluster's directory entry about the conversion to the host's current data key. Returns null if no such
/// conversion is in progress.
const WrittenEntry* FindConversion(const Host& state) {
    const Cluster* cluster = GetOwnCluster(state);
    const WrittenEntry* entry =
        cluster != nullptr ? FindEntry(state, *cluster, QUILM_TYPE_QUILM_CLUSTER_ENCR_STATE) : nullptr;
    if (entry == nullptr) return nullptr;
    const json::object record = PayloadToJson("QuilmClusterEncrStateEntry", GetPayload(*entry));
    const json::value& dekId = record.at("dekId");
    const bool isPresentKey = (dekId.is_null() ? "" : dekId.as_string()) == state.encryption.dekId &&
                              GetNumber(record, "genNum") == state.encryption.dekGenerationId;
    return isPresentKey && GetNumber(record, "state") == kInProgress ? entry : nullptr;
}

/// Returns the objects that each node still has to convert, as indexes into `state.objects`. Objects whose conversion
/// has failed are at the beginning of a node's list.
std::map<std::string, std::vector<size_t>> ListPending(const Host& state) {
    const DataDisks disks = ListDataDisks(state);
    std::map<std::string, std::vector<size_t>> pending;
    for (size_t i = 0; i < state.objects.size(); ++i) {
        const Object& object = state.objects[i];
        if (!UsesCurrentKey(state, object) && IsAccessible(state, object, disks)) pending[object.owner].push_back(i);
    }
    return pending;
}

}  // namespace

Steps ListConversionSteps(const Host& state) {
    const WrittenEntry* conversion = FindConversion(state);
    if (conversion == nullptr) return {};
    auto pending = ListPending(state);
    const Cluster& cluster = *GetOwnCluster(state);
    Steps steps;
    for (const Node& node : cluster.nodes) {
        if (!node.alive || node.type != DATA_NODE) continue;
        const WrittenEntry* entry = FindEntry(state, cluster, QUILM_TYPE_QUILM_HOST_ENCR_STATE, node.uuid);
        if (entry == nullptr) {
            steps[node.uuid] = {conversion->number, 0};
            continue;
        }
        const json::object record = PayloadToJson(kRecord, GetPayload(*entry));
        if (GetNumber(record, "nObjToProcess") != 0 || pending[node.uuid].size() > GetNumber(record, "nObjFailed")) {
            steps[node.uuid] = {entry->number, state.convertSeconds * 1'000'000};
        }
    }
    return steps;
}

void TakeConversionStep(Host& state, const std::string& node, KELM_ReturnStatus failure) {
    const WrittenEntry* entry = FindEntry(state, *GetOwnCluster(state), QUILM_TYPE_QUILM_HOST_ENCR_STATE, node);
    const std::vector<uint8_t> before = entry != nullptr ? GetPayload(*entry) : ChangePayload(kRecord, {}, {});
    json::object record = PayloadToJson(kRecord, before);
    uint64_t failed = GetNumber(record, "nObjFailed");

    const std::vector<size_t> pending = ListPending(state)[node];
    auto next = pending.begin() + static_cast<std::ptrdiff_t>(std::min<uint64_t>(failed, pending.size()));
    if (next != pending.end() && failure != KELM_OK) {
        record["nObjFailed"] = ++failed;
        record["errorCode"] = failure;
        ++next;
    } else if (next != pending.end() && entry != nullptr) {
        Object& object = state.objects[*next++];
        object.dekId = state.encryption.dekId;
        object.generation = state.encryption.dekGenerationId;
        record["nObjProcessed"] = GetNumber(record, "nObjProcessed") + 1;
        record["nBytesProcessed"] = GetNumber(record, "nBytesProcessed") + object.size;
    }
    uint64_t bytes = 0;
    for (auto left = next; left != pending.end(); ++left) bytes += state.objects[*left].size;
    record["nObjToProcess"] = pending.end() - next;
    record["nBytesToProcess"] = bytes;
    WriteNodeEntry(state, QUILM_TYPE_QUILM_HOST_ENCR_STATE, node, ChangePayload(kRecord, before, record),
                   node == state.nodeUuid);
}

}  // namespace SimulatedHost
