#include "provider/directory/entries.h"

#include <utility>

namespace {

constexpr uint8_t kDefaultFlags = 0x08;

QuilmQuery MakeQuery(uint8_t type, uint8_t wildcards, const PEXAUUID& uuid, const PEXAUUID& cluster) {
    QuilmQuery query{};
    query.type = type;
    query.flags = kDefaultFlags | wildcards;
    query.uuid = uuid;
    query.cluster = cluster;
    if ((wildcards & QuilmQuery::kAnyOwner) == 0) query.owner = kThisHostUuid;
    return query;
}

}  // namespace

QuilmQuery AllEntries(uint8_t type, const PEXAUUID& cluster) {
    return MakeQuery(type, QuilmQuery::kAnyOwner | QuilmQuery::kAnyUuid, {}, cluster);
}

QuilmQuery OwnEntries(uint8_t type) { return MakeQuery(type, QuilmQuery::kAnyUuid, {}, {}); }

QuilmQuery EntryOf(uint8_t type, const PEXAUUID& uuid, const PEXAUUID& cluster) {
    return MakeQuery(type, QuilmQuery::kAnyOwner, uuid, cluster);
}

QuilmQuery OwnEntry(uint8_t type, const PEXAUUID& uuid, const PEXAUUID& cluster) {
    return MakeQuery(type, 0, uuid, cluster);
}

QuilmQuery WithFlags(QuilmQuery query, uint8_t flags) {
    query.flags = (query.flags & ~kDefaultFlags) | flags;
    return query;
}

KELM_ReturnStatus FindFullEntry(QuilmQuery& query, int next, QuilmFullEntry& entry) {
    const bool isClusterNamed = !query.cluster.IsZero() || (query.flags & QuilmQuery::kAnyCluster) != 0;
    return isClusterNamed ? QUILM_FindFullEntryByQueryForCluster(&query, next, &exprDefaultAlloc, entry.Out(), nullptr)
                          : QUILM_FindFullEntryByQuery(&query, next, &exprDefaultAlloc, entry.Out());
}

KELM_ReturnStatus EntryWalk::Find() {
    _status = FindFullEntry(_query, std::exchange(_next, 1), _entry);
    return _status;
}

KELM_ReturnStatus HeaderWalk::Find() {
    _status = QUILM_FindEntryForCluster(&_query, std::exchange(_next, 1), &_header, sizeof _header, _cluster);
    return _status;
}
