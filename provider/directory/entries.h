// Reading the cluster's directory: what to look for, walks that one steps through, and what is freed by itself.
#pragma once

#include "platform/directory/entry.h"
#include "platform/directory/payload_codec.h"
#include "platform/directory/pexa_uuid.h"
#include "platform/directory/quilm.h"

// What to look for. Without a cluster it is the host's first one.

/// All entries of a type, whoever wrote them; or only this host's.
QuilmQuery AllEntries(uint8_t type, const PEXAUUID& cluster = {});
QuilmQuery OwnEntries(uint8_t type);
/// The entry of a type with this uuid, whoever wrote it; or this host's own.
QuilmQuery EntryOf(uint8_t type, const PEXAUUID& uuid, const PEXAUUID& cluster = {});
QuilmQuery OwnEntry(uint8_t type, const PEXAUUID& uuid = kThisHostUuid, const PEXAUUID& cluster = {});
/// The same query with other marks (of 0x04, 0x08 and 0x20) than the usual 0x08. A directory at work has uses of its
/// own for them.
QuilmQuery WithMarks(QuilmQuery query, uint8_t marks);

/// A full entry of the directory, freed at the end of its scope: pass Out() where an entry is returned.
class QuilmFullEntry {
public:
    QuilmFullEntry() = default;
    ~QuilmFullEntry() { Free(); }
    QuilmFullEntry(const QuilmFullEntry&) = delete;
    QuilmFullEntry& operator=(const QuilmFullEntry&) = delete;

    /// The entry must come from exprDefaultAlloc.
    QUILMEntryHeader** Out() {
        Free();
        return &_entry;
    }
    const QUILMEntryHeader* operator->() const { return _entry; }
    const QUILMEntryHeader& operator*() const { return *_entry; }
    QUILMEntryHeader& operator*() { return *_entry; }

private:
    void Free() {
        if (_entry != nullptr) exprDefaultAlloc.free(exprDefaultAlloc.context, _entry);
        _entry = nullptr;
    }

    QUILMEntryHeader* _entry = nullptr;
};

/// A payload record or attribute list, with its texts and lists freed at the end of its scope.
template <class Record>
class QuilmPayload {
public:
    QuilmPayload() = default;
    ~QuilmPayload() { Release(); }
    QuilmPayload(const QuilmPayload&) = delete;
    QuilmPayload& operator=(const QuilmPayload&) = delete;

    KELM_ReturnStatus Read(const QUILMEntryHeader& entry) { return Read(entry.Payload(), entry.payloadLength); }
    KELM_ReturnStatus Read(const void* payload, uint32_t length) {
        Release();
        return ReadPayload(payload, length, _record);
    }
    const Record* operator->() const { return &_record; }
    const Record& operator*() const { return _record; }
    Record& operator*() { return _record; }

private:
    using Schema = PayloadSchema<Record>;

    void Release() {
        ExprMsh_DeallocStructure(&exprDefaultAlloc, Schema::kFields, &_record);
        _record = {};
    }

    Record _record{};
};

/// Steps through the entries that a query selects, in the order of their creation. Other calls of the directory may
/// come between two steps; it must be open.
///
///     EntryWalk disks(OwnEntries(QUILM_TYPE_DISK));
///     while (disks.Next()) Show(*disks);
///     if (disks.GetStatus() != KELM_OK) ...
class EntryWalk {
public:
    explicit EntryWalk(const QuilmQuery& query) : _query(query), _isOfQuery(true) {}
    /// In this cluster, which must outlive the walk. Null: the query's.
    EntryWalk(const QuilmQuery& query, const PEXAUUID* cluster) : _query(query), _cluster(cluster) {}

    /// False at the end, and after a failure.
    bool Next() { return Find() == KELM_OK; }
    /// For who wants one entry only. KELM_NOT_FOUND: there is none.
    KELM_ReturnStatus Find();
    /// What the walk failed with; KELM_OK also at its end.
    KELM_ReturnStatus GetStatus() const { return _status == KELM_NOT_FOUND ? KELM_OK : _status; }
    const QUILMEntryHeader* operator->() const { return &*_entry; }
    const QUILMEntryHeader& operator*() const { return *_entry; }

private:
    QuilmQuery _query;
    const PEXAUUID* const _cluster = nullptr;
    const bool _isOfQuery = false;
    int _next = 0;
    KELM_ReturnStatus _status = KELM_OK;
    QuilmFullEntry _entry;
};

/// The same for headers without their payloads.
class HeaderWalk {
public:
    /// `cluster`, unless it is null, gets the cluster of each entry.
    explicit HeaderWalk(const QuilmQuery& query, PEXAUUID* cluster = nullptr) : _query(query), _cluster(cluster) {}

    bool Next() { return Find() == KELM_OK; }
    KELM_ReturnStatus Find();
    KELM_ReturnStatus GetStatus() const { return _status == KELM_NOT_FOUND ? KELM_OK : _status; }
    const QUILMEntryHeader* operator->() const { return &_header; }
    const QUILMEntryHeader& operator*() const { return _header; }

private:
    QuilmQuery _query;
    PEXAUUID* const _cluster;
    int _next = 0;
    KELM_ReturnStatus _status = KELM_OK;
    QUILMEntryHeader _header{};
};

/// The record of the first entry that the query selects. KELM_NOT_FOUND: there is none.
template <class Record>
KELM_ReturnStatus ReadEntry(const QuilmQuery& query, QuilmPayload<Record>& record) {
    EntryWalk entry(query);
    const KELM_ReturnStatus status = entry.Find();
    return status == KELM_OK ? record.Read(*entry) : status;
}
