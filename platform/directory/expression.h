#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "platform/directory/kernel_status_codes.h"
#include "platform/directory/pexa_uuid.h"

enum class ExpressionKind : uint8_t { Integer = 1, Uuid = 2, Text = 3, List = 4 };

/// Writes a payload in the directory's binary format: a tree of integers, uuids, texts and lists. An absent value is
/// written as an empty list. After List(), write as many elements as `count` says.
class ExpressionWriter {
public:
    ExpressionWriter& Integer(uint64_t value);
    ExpressionWriter& Uuid(const PEXAUUID& uuid);
    ExpressionWriter& Text(std::string_view text);
    ExpressionWriter& List(uint32_t count);
    /// Appends elements that another writer has encoded.
    ExpressionWriter& Elements(const std::vector<uint8_t>& bytes);

    const std::vector<uint8_t>& Bytes() const { return _bytes; }

private:
    void Start(ExpressionKind kind, uint64_t number);

    std::vector<uint8_t> _bytes;
};

/// Reads a payload in the directory's binary format, one element at a time. The payload may contain anything, even
/// hostile data. Unless stated otherwise, a method returns false if the next element is damaged or of another kind.
/// Don't use the reader after that.
class ExpressionReader {
public:
    ExpressionReader(const void* data, size_t length)
        : _next(static_cast<const uint8_t*>(data)), _end(_next == nullptr ? _next : _next + length) {}

    bool Integer(uint64_t& value);
    bool Uuid(PEXAUUID& uuid);
    bool Text(std::string_view& text);
    /// Reads the start of a list. `count` is never greater than the number of elements that fit into the remaining
    /// bytes.
    bool List(uint32_t& count);
    /// Skips an empty list, which stands for an absent value. If the next element is anything else, returns false and
    /// skips nothing.
    bool SkipIfAbsent();
    /// Skips one element of any kind, including everything in it.
    bool Skip();

    bool AtEnd() const { return _next == _end; }
    /// Returns the kind of the next element. Must not be called at the end of the payload.
    ExpressionKind Next() const { return static_cast<ExpressionKind>(*_next); }
    const uint8_t* Position() const { return _next; }

private:
    bool Start(ExpressionKind kind, uint64_t& number);
    size_t Left() const { return static_cast<size_t>(_end - _next); }

    const uint8_t* _next;
    const uint8_t* _end;
};

/// An element of a list that PexaExprScanner_GetArgs() has found. `data` points into the payload.
struct PexaExprArg {
    const uint8_t* data;
    uint32_t length;
};

extern "C" {

bool PexaExprScanner_IsValidExpr(const void* payload, uint32_t length);

/// Reads a payload. `format` says what the payload contains, and which arguments follow:
/// - "%E": a list. The arguments are a PexaExprArg*, an array that receives the elements, and a uint32_t*. On entry,
///   this number is the size of the array. On return, it is the length of the list, even if not all elements fit.
/// - "%u": a uuid. The argument is a PEXAUUID*.
///
/// Returns KELM_BAD_PARAM if the payload contains anything else.
KELM_ReturnStatus PexaExprScanner_GetArgs(const void* payload, uint32_t length, const char* format, ...);

}  // extern "C"
