// Helpers for reading the cluster directory: queries, walks through entries, and classes that free what was read.
#pragma once

#include "platform/directory/entry.h"
#include "platform/directory/payload_codec.h"
#include "platform/directory/pexa_uuid.h"
#include "platform/directory/quilm.h"

// The next functions create queries. If the cluster is omitted, the query searches the host's first cluster.

/// Selects all entries of this type, no matter which host wrote them.
QuilmQuery AllEntries(uint8_t type, const PEXAUUID& cluster = {});
/// Selects all entries of this type that this host wrote.
QuilmQuery OwnEntries(uint8_t type);
/// Selects the entry with this type and uuid, no matter which host wrote it.
QuilmQuery EntryOf(uint8_t type, const PEXAUUID& uuid, const PEXAUUID& cluster = {});
/// Selects the entry with this type and uuid that this host wrote.
QuilmQuery OwnEntry(uint8_t type, const PEXAUUID& uuid = kThisHostUuid, const PEXAUUID& cluster = {});
/// Returns the query with these flags instead of the default 0x08. `flags` is a combination of 0x04, 0x08 and 0x20. Use
/// 0x04 to also find the entries of hosts that have left the cluster. Keeps the flags kAnyOwner and kAnyUuid.
QuilmQuery WithFlags(QuilmQuery query, uint8_t flags);

/// A full directory entry, which is freed when this object is destroyed. Pass Out() to functions that return an entry.
class QuilmFullEntry {
public:
    QuilmFullEntry() = default;
    ~QuilmFullEntry() { Free(); }
    QuilmFullEntry(const QuilmFullEntry&) = delete;
    QuilmFullEntry& operator=(const QuilmFullEntry&) = delete;

    /// Frees the current entry, and returns the address at which a function can store another one. The function must
    /// allocate the entry with exprDefaultAlloc.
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

/// Reads one entry that the query selects. `next` is 0 for the first entry, and 1 for the one after the previous
/// result. Returns KELM_NOT_FOUND if there is none. To walk through all entries, use EntryWalk.
KELM_ReturnStatus FindFullEntry(QuilmQuery& query, int next, QuilmFullEntry& entry);

/// A record that is read from the payload of an entry. Its texts and lists are freed when this object is destroyed.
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
        const KELM_ReturnStatus status = ReadPayload(payload, length, _record);
        if (status != KELM_OK) _record = {};  // it may contain invalid pointers, which must not be freed
        return status;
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

/// Walks through the entries that a query selects, in the order in which they were created. Other calls to the
/// directory are allowed between two steps. The directory client must be open (see QuilmUtil).
///
///     EntryWalk disks(OwnEntries(QUILM_TYPE_DISK));
///     while (disks.Next()) Show(*disks);
///     if (disks.GetStatus() != KELM_OK) ...
class EntryWalk {
public:
    explicit EntryWalk(const QuilmQuery& query) : _query(query) {}

    /// Goes to the next entry. Returns false at the end of the walk and after a failure.
    bool Next() { return Find() == KELM_OK; }
    /// Does the same as Next(), but returns the status. This is useful for reading a single entry: the result is
    /// KELM_NOT_FOUND if there is none.
    KELM_ReturnStatus Find();
    /// Returns the status with which the walk failed, or KELM_OK if it has not failed.
    KELM_ReturnStatus GetStatus() const { return _status == KELM_NOT_FOUND ? KELM_OK : _status; }
    const QUILMEntryHeader* operator->() const { return &*_entry; }
    const QUILMEntryHeader& operator*() const { return *_entry; }

private:
    QuilmQuery _query;
    int _next = 0;
    KELM_ReturnStatus _status = KELM_OK;
    QuilmFullEntry _entry;
};

/// Walks through entries like EntryWalk, but reads only their headers.
class HeaderWalk {
public:
    /// If `cluster` isn't null, each step sets it to the cluster of the entry. It must stay valid during the walk.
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

/// Reads the record of the first entry that the query selects. Returns KELM_NOT_FOUND if there is none.
template <class Record>
KELM_ReturnStatus ReadEntry(const QuilmQuery& query, QuilmPayload<Record>& record) {
    EntryWalk entry(query);
    const KELM_ReturnStatus status = entry.Find();
    return status == KELM_OK ? record.Read(*entry) : status;
}
