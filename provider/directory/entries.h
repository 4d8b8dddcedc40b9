#pragma once

#include <memory>

#include "platform/directory/entry.h"
#include "platform/directory/payload_codec.h"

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
