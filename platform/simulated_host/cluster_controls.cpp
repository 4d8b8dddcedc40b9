/*
 * Lets controls and queries edit or list the simulated clusters, their nodes and their directory
 * entries. Each handler converts its arguments from text or JSON, and then changes the host's
 * state inside World::Apply() or only reads. Arguments are used up as they are taken, so a handler
 * that accepts free-form fields must take the named ones first and the rest last. Unknown types,
 * malformed uuids and missing entries are reported by throwing.
 */
#include "platform/directory/payload_json.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/control_arguments.h"
#include "platform/simulated_host/directory/directory.h"
#include "platform/simulated_host/entries.h"
#include "platform/simulated_host/world.h"

namespace SimulatedHost {

namespace json = boost::json;

namespace {

// Inverts QuilmEntryTypeToString() by trying the types 1 to 127 in turn. Type 0 is never returned,
// and a name that matches none of them throws.
uint8_t FindType(const std::string& name) {
    for (uint8_t type = 1; type < 128; ++type) {
        if (name == QuilmEntryTypeToString(type)) return type;
    }
    throw Welmo::Exception("Unknown entry type: " + name);
}

PEXAUUID ReadUuid(const std::string& text) {
    PEXAUUID uuid{};
    if (!PexaUuidFromText(text, uuid)) throw Welmo::Exception("Invalid uuid: " + text);
    return uuid;
}

/// Reads the arguments that identify a directory entry. Returns the uuid of the entry's cluster, and a header with the
/// entry's type, uuid and owner. The default cluster is the host's first cluster.
std::pair<PEXAUUID, QUILMEntryHeader> TakeHeader(Arguments& arguments) {
    QUILMEntryHeader header{};
    header.typeByte = FindType(arguments.TakeText("type"));
    header.uuid = ReadUuid(arguments.TakeText("uuid"));
    header.owner = ReadUuid(arguments.TakeText("owner"));
    std::string cluster = arguments.TakeText("cluster", "");
    const World::Snapshot state = World::Get().Read();
    // ListClusters() puts the clusters that the host is a node of first, so the default is one of
    // those if there is any.
    if (cluster.empty() && !ListClusters(*state).empty()) cluster = ListClusters(*state).front()->uuid;
    if (cluster.empty()) throw Welmo::Exception("The host is in no cluster, so the argument cluster is required");
    return {ReadUuid(cluster), header};
}

ControlResult ListDirectory(Arguments& arguments) {
    World::Get();
    QuilmQuery query{};
    query.type = FindType(arguments.TakeText("type"));
    query.flags = QuilmQuery::kAnyOwner | QuilmQuery::kAnyUuid | QuilmQuery::kAnyCluster;
    std::vector<std::string> texts;
    Quilm::Entry entry;
    // The first call starts the search and the later ones continue it. Any status other than
    // KELM_OK ends the loop.
    for (bool next = false; Quilm::Directory::Get().Find(query, next, nullptr, entry) == KELM_OK; next = true) {
        json::object object = PayloadToJson(QuilmPayloadRecordName(entry.header), entry.payload);
        // These keys are set after the payload's fields, so they win if a payload has a field with
        // the same name.
        object["uuid"] = PexaUuidToText(entry.header.uuid);
        object["owner"] = PexaUuidToText(entry.header.owner);
        object["cluster"] = PexaUuidToText(entry.cluster);
        object["healthy"] = entry.header.IsHealthy();
        object["revision"] = entry.header.revision;
        texts.push_back(json::serialize(object));
    }
    return MakeTexts(texts);
}

void PutEntry(Arguments& arguments) {
    auto [cluster, header] = TakeHeader(arguments);
    const bool isHealthy = !arguments.Has("healthy") || arguments.Take("healthy").as_bool();
    header.flags = isHealthy ? QUILMEntryHeader::kHealthy : 0;
    const json::object fields = arguments.TakeRest();
    World::Get().Apply([&](Host& state) {
        // Start from the payload of the existing entry with the same cluster, type, uuid and
        // owner, so that ChangePayload() applies the given fields on top of it. Without such an
        // entry, the payload starts empty.
        std::vector<uint8_t> payload;
        for (const ListedEntry& listed : ListEntries(state)) {
            const QUILMEntryHeader& known = listed.entry.header;
            if (listed.entry.cluster == cluster && known.Type() == header.Type() && known.uuid == header.uuid &&
                known.owner == header.owner) {
                payload = listed.entry.payload;
            }
        }
        WriteEntry(state, cluster, header, ChangePayload(QuilmPayloadRecordName(header), payload, fields), false);
    });
}

void RemoveEntry(Arguments& arguments) {
    const auto [cluster, header] = TakeHeader(arguments);
    World::Get().Apply([&](Host& state) {
        if (!DeleteEntry(state, cluster, header)) throw Welmo::Exception("The entry doesn't exist");
    });
}

void AddNeighbor(Arguments& arguments) {
    const std::string cluster = arguments.TakeText("cluster");
    Node node;
    ReadFields(arguments.TakeRest(), node);
    World::Get().Apply([&](Host& state) { AddNode(state, cluster, node); });
}

void SetNode(Arguments& arguments) {
    const std::string name = arguments.TakeText("name");
    // Wraps the pair in an object, so that setNode can use the same ReadFields() as addNode: the
    // field alive with the value false becomes {"alive": false}.
    const json::value field = json::object{{arguments.TakeText("field"), arguments.Take("value")}};
    World::Get().Apply([&](Host& state) { ChangeNode(state, name, [&](Node& node) { ReadFields(field, node); }); });
}

}  // namespace

void RegisterClusterControls() {
    RegisterControl("addNode", FieldNames<Node>({"cluster"}), AddNeighbor);
    RegisterControl("setNode", {"name", "field", "value"}, SetNode);
    RegisterControl("removeNode", {"name"}, [](Arguments& arguments) {
        const std::string name = arguments.TakeText("name");
        World::Get().Apply([&](Host& state) { RemoveNode(state, name); });
    });
    RegisterQuery("entries", {"type"}, ListDirectory);
    RegisterControl("putEntry", {}, PutEntry);
    RegisterControl("deleteEntry", {"type", "uuid", "owner", "cluster"}, RemoveEntry);
    // Goes through all clusters that the host is a node of or uses, and doesn't change the host's
    // state itself.
    RegisterControl("loseEvents", {}, [](Arguments&) {
        const World::Snapshot state = World::Get().Read();
        for (const Cluster* cluster : ListClusters(*state)) {
            Quilm::Directory::Get().LoseEvents(ReadUuid(cluster->uuid));
        }
    });
}

}  // namespace SimulatedHost
