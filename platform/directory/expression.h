#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/pexa_uuid.h"

enum class ExpressionKind : uint8_t { Integer = 1, Uuid = 2, Text = 3, List = 4 };

/// The directory's form of payloads: a tree of integers, uuids, texts and lists. The empty list also stands for what
/// is absent. Writes one; a list is followed by as many elements as it announces.
class ExpressionWriter {
public:
    ExpressionWriter& Integer(uint64_t value);
    ExpressionWriter& Uuid(const PEXAUUID& uuid);
    ExpressionWriter& Text(std::string_view text);
    ExpressionWriter& List(uint32_t count);
    /// Elements that were written before.
    ExpressionWriter& Elements(const std::vector<uint8_t>& bytes);

    const std::vector<uint8_t>& Bytes() const { return _bytes; }

private:
    void Start(ExpressionKind kind, uint64_t number);

    std::vector<uint8_t> _bytes;
};

/// Reads an expression element by element and trusts nothing in it. Each call answers false, and the reader is of no
/// further use, when the next element is another one, or is damaged.
class ExpressionReader {
public:
    ExpressionReader(const void* data, size_t length)
        : _next(static_cast<const uint8_t*>(data)), _end(_next == nullptr ? _next : _next + length) {}

    bool Integer(uint64_t& value);
    bool Uuid(PEXAUUID& uuid);
    bool Text(std::string_view& text);
    /// The count never exceeds what the remaining bytes can hold.
    bool List(uint32_t& count);
    /// Passes an empty list, and only then answers true.
    bool Absent();
    /// Passes one element of any kind with all that is in it.
    bool Skip();

    bool AtEnd() const { return _next == _end; }
    /// What comes next, if it is whole. Not at the end.
    ExpressionKind Next() const { return static_cast<ExpressionKind>(*_next); }
    const uint8_t* Position() const { return _next; }

private:
    bool Start(ExpressionKind kind, uint64_t& number);
    size_t Left() const { return static_cast<size_t>(_end - _next); }

    const uint8_t* _next;
    const uint8_t* _end;
};

/// One element of a scanned list; points into the payload.
struct PexaExprArg {
    const uint8_t* data;
    uint32_t length;
};

bool PexaExprScanner_IsValidExpr(const void* payload, uint32_t length);

/// Format "%E": the elements of a list. `count` comes in as the room in `args` and goes out as the list's length, of
/// which only so many were stored.
KELM_ReturnStatus PexaExprScanner_GetArgs(const void* payload, uint32_t length, const char* format, PexaExprArg* args,
                                          uint32_t* count);
/// Format "%u": a uuid.
KELM_ReturnStatus PexaExprScanner_GetArgs(const void* payload, uint32_t length, const char* format, PEXAUUID* uuid);
