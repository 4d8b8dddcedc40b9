/*
 * Checks that payloads survive a round trip through the codec and that damaged ones are refused
 * without leaking memory. The round-trip test fills a Record through the field descriptors of its
 * type, encodes it with MakePayload, decodes the bytes into a second, zeroed Record and compares
 * both as text. Other tests build payloads by hand with ExpressionWriter, including some that
 * don't fit the record type. Decoding goes through kCountingAlloc, whose counter `blocks` is
 * shared by the tests, so each test must leave it at zero for the next one.
 */
#include "platform/directory/payload_codec.h"

#include <gtest/gtest.h>

#include <cstring>
#include <sstream>
#include <string>
#include <vector>

#include "platform/directory/expression.h"

namespace {

// The flag selects the decoder, because the formats differ: a structure is a list of values in
// field order, an attribute list is a list of pairs of name and value.
struct Schema {
    const char* name;
    const QuilmFieldDescriptor* fields;
    size_t size;
    bool isAttributeList;
};

// The .def file turns into one row for each record type, so new types are tested without a change
// here. QuilmSlackSpaceResyncBytes is defined outside the .def file and needs its own row.
const Schema kSchemas[] = {
#define RECORD(name, fields) {#name, PayloadSchema<name>::kFields, sizeof(name), false},
#define ATTRIBUTE_LIST(name, attributes) {#name, PayloadSchema<name>::kFields, sizeof(name), true},
#include "platform/directory/payload_records.def"
    {"QuilmSlackSpaceResyncBytes", PayloadSchema<QuilmSlackSpaceResyncBytes>::kFields,
     sizeof(QuilmSlackSpaceResyncBytes), false},
};

enum class Filling { Absent, Small, Largest };

// Counts the allocated blocks, so that tests find memory leaks and double frees even without a sanitizer.
int blocks = 0;
// The count also changes when a null block is freed, so a codec that did this would upset the
// checks for zero.
const ExprAllocator kCountingAlloc = {[](void*, size_t size) { return ++blocks, std::malloc(size); },
                                      [](void*, void* block) { --blocks, std::free(block); }, nullptr};

// A record in memory whose fields are filled and read only through its descriptors.
class Record {
public:
    explicit Record(const Schema& schema) : _schema(schema), _memory(schema.size) {}

    void* Get() { return _memory.data(); }

    // Stores pointers to _text, _uuids and _bytes in the record. The Record must therefore outlive
    // the use of its memory, and ExprMsh_DeallocStructure must not be called on it.
    void Fill(Filling filling) {
        const bool largest = filling == Filling::Largest;
        const bool absent = filling == Filling::Absent;
        _text = largest ? std::string(100000, 'x') : "";
        _uuids.assign(largest ? 10000 : 1, PEXAUUID{{UINT64_MAX, 7}});
        size_t ordinal = 0;
        for (const auto* field = _schema.fields; field->name != nullptr; ++field, ++ordinal) {
            // Filling::Absent omits all attributes, and Filling::Small omits every other one.
            if (_schema.isAttributeList) {
                // The loop header advances the ordinal for skipped attributes too, so Small sets
                // those with the ordinals 1, 3, 5 and so on.
                if (absent || (!largest && ordinal % 2 == 0)) continue;
                Set(field->presentOffset, uint32_t{1});
            }
            // With Small, the fields get 1000, 1001 and so on, so that mixed-up fields are
            // noticed. With Largest, the cast below turns UINT64_MAX into UINT32_MAX, the limit of
            // a 32-bit field.
            const uint64_t number = largest ? UINT64_MAX : absent ? 0 : 1000 + ordinal;
            const uint32_t half = static_cast<uint32_t>(number);
            const uint64_t at = field->valueOffset;
            switch (field->kind) {
                case QuilmFieldKind::Uint64:
                case QuilmFieldKind::Int64:
                    Set(at, number);
                    break;
                case QuilmFieldKind::Uint32:
                case QuilmFieldKind::Ipv4Address:
                    Set(at, half);
                    break;
                case QuilmFieldKind::Boolean:
                    Set(at, !absent);
                    break;
                case QuilmFieldKind::Uuid:
                case QuilmFieldKind::Ipv6Address:
                case QuilmFieldKind::Uint64Pair:
                    Set(at, PEXAUUID{{number, number / 3}});
                    break;
                case QuilmFieldKind::Uint32Pair:
                    Set(at, QuilmUint32Pair{{half, half / 3}});
                    break;
                case QuilmFieldKind::Text:
                case QuilmFieldKind::LongText:
                    Set(at, absent ? nullptr : _text.data());
                    break;
                case QuilmFieldKind::RawBytes:
                    // The zero in the middle of _bytes shows whether the codec goes by the length
                    // instead of stopping at a terminator.
                    if (!absent) Set(at, QuilmRawBytes{3, _bytes});
                    break;
                case QuilmFieldKind::UuidList:
                case QuilmFieldKind::IpAddressList:
                    // Both list types consist of a count and a pointer to 16-byte items, so
                    // addresses can be filled in as UUIDs.
                    if (!absent) Set(at, QuilmUuidList{static_cast<uint32_t>(_uuids.size()), _uuids.data()});
                    break;
                case QuilmFieldKind::Sequence: {
                    // This kind covers the whole record, so the offset isn't used. The descriptor
                    // before it has already stored a plain number such as 1000 in numEntries,
                    // which the real count must replace. With Small, the ordinal is 1 and the
                    // single entry becomes 1001/1001/1001.
                    auto* sequence = static_cast<QuilmSlackSpaceResyncBytes*>(Get());
                    sequence->numEntries = largest ? 10 : absent ? 0 : 1;
                    for (uint32_t i = 0; i < sequence->numEntries; ++i) sequence->entries[i] = {half, half - i, number};
                    break;
                }
            }
        }
    }

    // Returns all values that code can read from the record. Omits the values of absent attributes, because they have
    // no meaning.
    std::string Describe() const {
        // Records are compared as text, not byte by byte, because the pointers in a decoded record
        // differ from those in the original.
        std::ostringstream text;
        const auto uuids = [&](const QuilmUuidList& list) {
            text << list.count << ':';
            for (uint32_t i = 0; i < list.count; ++i) text << PexaUuidToText(list.uuids[i]) << ' ';
        };
        for (const auto* field = _schema.fields; field->name != nullptr; ++field) {
            text << field->name << '=';
            if (_schema.isAttributeList && Get<uint32_t>(field->presentOffset) == 0) {
                text << "absent ";
                continue;
            }
            const uint64_t at = field->valueOffset;
            switch (field->kind) {
                case QuilmFieldKind::Uint64:
                case QuilmFieldKind::Int64:
                case QuilmFieldKind::Uint32Pair:
                    text << Get<uint64_t>(at);
                    break;
                case QuilmFieldKind::Uint32:
                case QuilmFieldKind::Ipv4Address:
                    text << Get<uint32_t>(at);
                    break;
                case QuilmFieldKind::Boolean:
                    // The plus sign promotes the byte to int. Without it, the stream would print a
                    // character.
                    text << +Get<uint8_t>(at);
                    break;
                case QuilmFieldKind::Uuid:
                case QuilmFieldKind::Ipv6Address:
                case QuilmFieldKind::Uint64Pair:
                    text << PexaUuidToText(Get<PEXAUUID>(at));
                    break;
                case QuilmFieldKind::Text:
                case QuilmFieldKind::LongText:
                    text << (Get<char*>(at) != nullptr ? '"' + std::string(Get<char*>(at)) + '"' : "(null)");
                    break;
                case QuilmFieldKind::RawBytes: {
                    const auto raw = Get<QuilmRawBytes>(at);
                    text << std::string(reinterpret_cast<char*>(raw.bytes), raw.length);
                    break;
                }
                case QuilmFieldKind::UuidList:
                case QuilmFieldKind::IpAddressList:
                    uuids(Get<QuilmUuidList>(at));
                    break;
                case QuilmFieldKind::Sequence: {
                    const auto sequence = Get<QuilmSlackSpaceResyncBytes>(at);
                    for (uint32_t i = 0; i < sequence.numEntries; ++i) {
                        const auto& entry = sequence.entries[i];
                        text << entry.intent << '/' << entry.objectsToSync << '/' << entry.bytesToSync << ' ';
                    }
                    break;
                }
            }
            text << ' ';
        }
        return text.str();
    }

private:
    // The caller must choose a T that has the size of the field, because a larger one would
    // overwrite the neighbouring fields. Copying bytes avoids access through a pointer of the
    // wrong type.
    template <class T>
    void Set(uint64_t offset, const T& value) {
        std::memcpy(_memory.data() + offset, static_cast<const void*>(&value), sizeof value);
    }
    template <class T>
    T Get(uint64_t offset) const {
        T value;
        std::memcpy(static_cast<void*>(&value), _memory.data() + offset, sizeof value);
        return value;
    }

    Schema _schema;
    std::vector<uint8_t> _memory;
    std::string _text;
    std::vector<PEXAUUID> _uuids;
    uint8_t _bytes[3] = {'a', 0, 'b'};
};

KELM_ReturnStatus Unmarshal(const Schema& schema, const std::vector<uint8_t>& payload, Record& record) {
    const auto unmarshal = schema.isAttributeList ? ExprMsh_UmshSingleAttributeList : ExprMsh_UmshSingleStructure;
    return unmarshal(&kCountingAlloc, schema.fields, payload.data(), static_cast<uint32_t>(payload.size()), schema.name,
                     record.Get());
}

TEST(PayloadCodec, ReadsBackEveryRecordUnchanged) {
    for (const Schema& schema : kSchemas) {
        for (Filling filling : {Filling::Absent, Filling::Small, Filling::Largest}) {
            SCOPED_TRACE(schema.name);
            Record written(schema), read(schema);
            written.Fill(filling);
            const std::vector<uint8_t> payload = MakePayload(schema.fields, schema.name, written.Get());
            EXPECT_TRUE(PexaExprScanner_IsValidExpr(payload.data(), static_cast<uint32_t>(payload.size())));
            // Ends the test on failure, because the record may then hold invalid pointers that
            // must not be read or freed.
            ASSERT_EQ(Unmarshal(schema, payload, read), KELM_OK);
            EXPECT_EQ(read.Describe(), written.Describe());
            ExprMsh_DeallocStructure(&kCountingAlloc, schema.fields, read.Get());
            EXPECT_EQ(blocks, 0);
        }
    }
}

TEST(PayloadCodec, RejectsTruncatedPayloadsWithoutMemoryLeaks) {
    for (const Schema& schema : kSchemas) {
        SCOPED_TRACE(schema.name);
        Record written(schema);
        written.Fill(Filling::Small);
        std::vector<uint8_t> payload = MakePayload(schema.fields, schema.name, written.Get());
        // Adds one length that is too long. A payload of 5 bytes has 6 now, so the lengths 0 to 4
        // and 6 are tried.
        payload.push_back(0);
        for (size_t length = 0; length <= payload.size(); ++length) {
            if (length == payload.size() - 1) continue;  // the complete payload is valid
            Record read(schema);
            // The copy is exactly as long as the shortened payload, so a sanitizer can notice a
            // read past its end.
            EXPECT_EQ(Unmarshal(schema, {payload.begin(), payload.begin() + static_cast<ptrdiff_t>(length)}, read),
                      KELM_BAD_PARAM)
                << length;
            // Nothing is freed here, because a decoder that fails must release its own blocks.
            EXPECT_EQ(blocks, 0);
        }
    }
}

TEST(PayloadCodec, KeepsDecommissioningRecordsWithinTheirMaxSize) {
    QuilmDecomStateEntry record;
    // Gives the unsigned numbers their largest values. The Boolean, the text and the lists must be
    // replaced afterwards, because these bytes aren't valid for them.
    std::memset(&record, 0xff, sizeof record);
    std::string report(400, 'r');
    std::vector<PEXAUUID> objects(3, PEXAUUID{{UINT64_MAX, UINT64_MAX}});
    record.ensureDurability = true;
    record.auditReport = report.data();
    record.affObjList = {3, objects.data()};
    record.decomEntityUuids = {};
    // For three objects, the writer has to manage with 952 + 24 * 3 = 1024 bytes.
    std::vector<uint8_t> payload(952 + 24 * objects.size());
    auto length = static_cast<uint32_t>(payload.size());
    using Schema = PayloadSchema<QuilmDecomStateEntry>;
    EXPECT_EQ(ExprMsh_MshSingleStructure(Schema::kFields, Schema::kName, &record, &length, payload.data()), KELM_OK);
}

TEST(PayloadCodec, RejectsValuesThatDontFitTheRecord) {
    // The type of the second argument selects the schema. The decoded copy is dropped without
    // being freed, so a payload that is accepted here must not contain texts or lists.
    const auto read = [](const ExpressionWriter& payload, auto record) {
        using Schema = PayloadSchema<decltype(record)>;
        return ExprMsh_UmshSingleStructure(&kCountingAlloc, Schema::kFields, payload.Bytes().data(),
                                           static_cast<uint32_t>(payload.Bytes().size()), Schema::kName, &record);
    };
    using Writer = ExpressionWriter;
    EXPECT_EQ(read(Writer().List(1).Integer(UINT32_MAX), QuilmNodeFitness{}), KELM_OK);
    // One more than UINT32_MAX needs 33 bits. Cut off to 32 bits, it would silently become 0.
    EXPECT_EQ(read(Writer().List(1).Integer(1ULL << 32), QuilmNodeFitness{}), KELM_BAD_PARAM);
    EXPECT_EQ(read(Writer().List(1).Text("a"), QuilmNodeFitness{}), KELM_BAD_PARAM);
    // The record holds a text as a pointer without a length, so everything after the inner zero
    // would be lost.
    EXPECT_EQ(read(Writer().List(1).Text({"a\0b", 3}), QuilmHostnameEntry{}), KELM_BAD_PARAM);
    EXPECT_EQ(read(Writer().List(2).Text("a").Text("b"), QuilmHostnameEntry{}), KELM_BAD_PARAM);
    EXPECT_EQ(read(Writer().List(2).Integer(11).List(0), QuilmSlackSpaceResyncBytes{}), KELM_BAD_PARAM);
    Writer eleven;
    // Count and list agree here, but the record has room for 10 entries. An eleventh would be
    // written past its end.
    eleven.List(2).Integer(11).List(11);
    for (int i = 0; i < 11; ++i) eleven.List(3).Integer(1).Integer(1).Integer(1);
    EXPECT_EQ(read(eleven, QuilmSlackSpaceResyncBytes{}), KELM_BAD_PARAM);
    EXPECT_EQ(blocks, 0);
}

TEST(PayloadCodec, SkipsUnknownAttributesAndRejectsDuplicates) {
    using Schema = PayloadSchema<PexaConfigurationPolicyState>;
    const auto read = [](const ExpressionWriter& payload, PexaConfigurationPolicyState& record) {
        record = {};
        return ExprMsh_UmshSingleAttributeList(&kCountingAlloc, Schema::kFields, payload.Bytes().data(),
                                               static_cast<uint32_t>(payload.Bytes().size()), Schema::kName, &record);
    };
    PexaConfigurationPolicyState record;
    ExpressionWriter newer;
    // The unknown attribute comes first and its value is a list, so the decoder must step over a
    // whole nested expression to reach `state`.
    newer.List(2).List(2).Text("fromTheFuture").List(2).Text("x").Integer(1).List(2).Text("state").Integer(7);
    EXPECT_EQ(read(newer, record), KELM_OK);
    EXPECT_EQ(record.state, 7u);
    EXPECT_EQ(record.statePresent, 1u);
    EXPECT_EQ(record.CSNPresent, 0u);
    ExpressionWriter doubled;
    doubled.List(2).List(2).Text("state").Integer(1).List(2).Text("state").Integer(2);
    EXPECT_EQ(read(doubled, record), KELM_BAD_PARAM);
}

TEST(ExpressionScanner, ReadsListsAndUuidsWithinBounds) {
    const PEXAUUID member{{5, 6}};
    ExpressionWriter writer;
    writer.List(3).Uuid(member).Integer(2).List(1).Text("x");
    const auto& payload = writer.Bytes();
    const auto length = static_cast<uint32_t>(payload.size());
    PexaExprArg args[2];
    // Goes in as the room in `args` and comes back as the number of items in the list, here 3,
    // although only 2 fit.
    uint32_t count = 2;
    ASSERT_EQ(PexaExprScanner_GetArgs(payload.data(), length, "%E", args, &count), KELM_OK);
    EXPECT_EQ(count, 3u);
    PEXAUUID uuid{};
    EXPECT_EQ(PexaExprScanner_GetArgs(args[0].data, args[0].length, "%u", &uuid), KELM_OK);
    EXPECT_EQ(uuid, member);
    EXPECT_EQ(PexaExprScanner_GetArgs(args[1].data, args[1].length, "%u", &uuid), KELM_BAD_PARAM);
    EXPECT_EQ(PexaExprScanner_GetArgs(args[0].data, args[0].length, "%E", args, &count), KELM_BAD_PARAM);
    EXPECT_FALSE(PexaExprScanner_IsValidExpr(nullptr, 0));

    ExpressionWriter nested;
    // A scanner that called itself for each level would probably overflow the stack. The innermost
    // list still lacks its item, so the expression is incomplete until the integer is added.
    for (int i = 0; i < 1'000'000; ++i) nested.List(1);
    const auto isNestedListValid = [&] {
        return PexaExprScanner_IsValidExpr(nested.Bytes().data(), static_cast<uint32_t>(nested.Bytes().size()));
    };
    EXPECT_FALSE(isNestedListValid());
    nested.Integer(1);
    EXPECT_TRUE(isNestedListValid());
}

}  // namespace
