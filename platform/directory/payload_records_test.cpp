/*
 * Pins down the memory layout of the payload records and checks the lookup of record types, entry
 * headers and the text forms of UUIDs. The layout checks run at compile time: At collects the
 * offsets from a type's descriptors and compares them with a fixed list, so a field that is added,
 * removed, moved or resized in a way that shifts others breaks the build. The remaining tests run
 * the lookup and parsing functions on good and bad input.
 */
#include "platform/directory/payload_records.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <string>

#include "platform/directory/container_id.h"
#include "platform/directory/entry.h"

namespace {

// Returns true if the fields of a record have these offsets. In an attribute list, the offset of each value is followed
// by that of its `Present` field.
template <class Record, class... Offset>
constexpr bool At(Offset... offsets) {
    const std::array<uint64_t, sizeof...(Offset)> expected{static_cast<uint64_t>(offsets)...};
    std::array<uint64_t, sizeof...(Offset)> found{};
    size_t count = 0;
    const auto add = [&](uint64_t offset) {
        // Offsets beyond the expected number aren't stored but still counted. A record with too
        // many fields thus fails the comparison of the counts instead of writing past the array.
        if (count < found.size()) found[count] = offset;
        ++count;
    };
    for (const QuilmFieldDescriptor& field : PayloadSchema<Record>::kFields) {
        // The list ends with a descriptor without a name, which must not be counted as a field at
        // offset 0.
        if (field.name == nullptr) break;
        add(field.valueOffset);
        // Zero can serve as the mark for "no Present field", because that field always follows its
        // value and so never lies at offset 0.
        if (field.presentOffset != 0) add(field.presentOffset);
    }
    return count == found.size() && found == expected;
}

// All code that reads or writes payloads relies on this layout.
static_assert(At<QuilmHealthStatusEntry>(0, 8, 16));
static_assert(At<QuilmTimeReferenceEntry>(0, 8));
static_assert(At<QuilmDobmObjectDeletedEntry>(0, 8));
// A gap shows the space that a field takes with its padding. Here the fields at 8 and 24 take 16
// bytes each, and the one at 40 takes 8.
static_assert(At<QuilmDiscardedComponentsEntry>(0, 8, 24, 40, 48, 64, 72));
static_assert(At<QuilmNodeEntry>(0, 4, 8, 12, 16, 20));
static_assert(At<QuilmDecomStateEntry>(0, 4, 8, 24, 32, 48, 52, 56, 64, 72, 76, 80, 88, 96, 104, 112, 120, 128, 136,
                                       144, 152, 160, 168, 176, 184, 192, 200, 208, 212, 216, 220, 224, 240, 248, 264));
static_assert(At<QuilmDecomFailedEntry>(0, 8));
// The fields at 200 and 201 are Booleans of one byte. Two bytes of padding follow, so that the
// next field starts at 204.
static_assert(At<QuilmDiskEntry>(0, 8, 16, 24, 32, 40, 48, 56, 60, 64, 72, 80, 88, 96, 112, 120, 128, 136, 144, 152,
                                 160, 168, 176, 184, 192, 200, 201, 204));
static_assert(At<QuilmDiskUsage>(0, 8, 16, 24, 32, 40, 48, 56, 64, 72, 80, 88, 96, 104, 112, 120, 128, 136, 144, 152,
                                 160, 168, 176, 184, 192, 200, 208, 216, 224, 232, 240, 248, 256));
static_assert(At<QuilmDiskStatus>(0, 8, 16, 24, 32, 40, 48, 56, 64, 72, 80, 88, 96, 104, 112, 120, 128, 136, 144, 152,
                                  160, 168, 176, 184, 192, 200, 208, 216, 224, 232, 240, 248, 256, 264, 268, 272));
// For a record with one field, this checks the number of fields but not the size of the field,
// because no other offset follows.
static_assert(At<QuilmDiskIncoming>(0));
static_assert(At<QuilmTISMObjectEntry>(0, 16, 32, 40, 48, 52, 56, 64, 72));
static_assert(At<QuilmIPv4NetInterfaceConfig>(0, 4, 8, 12));
static_assert(At<QuilmIPv6NetInterfaceConfig>(0, 16, 32, 48));
static_assert(At<QuilmIPv4SubnetConfig>(0, 4, 8));
static_assert(At<QuilmIPv6SubnetConfig>(0, 16, 32));
static_assert(At<QuilmNuvkoName>(0, 8, 24, 32));
static_assert(At<QuilmDobmName>(0, 8, 24));
static_assert(At<QuilmDobmOwnerCandidate>(0, 16));
static_assert(At<QuilmDobmOwnerCandidateV1>(0));
static_assert(At<QuilmDobmAllAbsent>(0, 8, 16));
static_assert(At<QuilmHAMetadata>(0));
static_assert(At<QuilmNodeUsage>(0, 4, 8, 12, 16, 20, 24, 28, 32, 36, 40, 44, 48, 52, 56));
static_assert(At<QuilmNodeFaultDomain>(0, 16));
static_assert(At<QuilmThumbPrint>(0));
static_assert(At<QuilmHostnameEntry>(0));
static_assert(At<QuilmPreferredFaultDomain>(0, 16));
static_assert(At<QuilmPexaIscsiTargetConfig>(0, 8, 24));
static_assert(At<QuilmPexaIscsiInterfaceMap>(0, 8, 12));
static_assert(At<QuilmNodeDOAEntry>(0, 8));
static_assert(At<QuilmTestSymbol>(0));
static_assert(At<QuilmTivfsEntry>(0));
static_assert(At<QuilmNodeFitness>(0));
static_assert(At<QuilmTivfsDecommissionedEntry>(0));
static_assert(At<QuilmFSConfigNotify>(0));
static_assert(At<QuilmFSReferralNotify>(0));
static_assert(At<QuilmFSHostHealth>(0, 8, 12, 16, 24, 40, 48, 56));
static_assert(At<QuilmFSOwnerHost>(0, 16, 24));
static_assert(At<QuilmWhatIfProgress>(0, 4, 8));
static_assert(At<QuilmObjectFormatChange>(0, 8));
static_assert(At<QuilmObjectFormatChangeStatus>(0, 4, 8, 16));
static_assert(At<QuilmPexaFormatVersion>(0));
static_assert(At<QuilmFailedDeltaDecom>(0));
static_assert(At<QuilmQuennStatusEntry>(0));
static_assert(At<QuilmHostCapacity>(0, 8, 16, 24, 32, 40, 48, 56, 64));
static_assert(At<QuilmClusterCapacity>(0, 8, 16, 24, 32, 40, 48, 56, 64));
static_assert(At<QuilmPlaxHostStats>(0, 4, 8, 12, 16, 20, 24, 28, 32, 40, 48));
static_assert(At<QuilmPlaxCapResrvSharedLock>(0));
static_assert(At<QuilmPlaxCapResrvGlobalLock>(0, 16));
static_assert(At<QuilmGarbageCollectionTTL>(0, 8));
static_assert(At<QuilmTransientQLock>(0));
static_assert(At<QuilmDiskCapacityTier>(0, 8, 16, 24, 32, 40, 48, 56));
static_assert(At<QuilmDiskPerfTier>(0, 8, 16, 24, 32, 40, 48));
static_assert(At<QuilmDiskCapacityTierStatus>(0, 4, 8, 16, 24, 32, 40, 48, 56, 64, 72, 80, 88, 96, 104, 112, 120, 128,
                                              136, 144));
static_assert(At<QuilmDiskPerfTierStatus>(0, 4, 8, 16, 24, 32, 40, 48, 56, 64, 72, 80, 88, 96, 104));
static_assert(At<QuilmIoDiagObjEntry>(0));
static_assert(At<QuilmHostEncrStateEntry>(0, 4, 8, 16, 24, 28));
static_assert(At<QuilmClusterEncrStateEntry>(0, 8, 16, 24));
static_assert(At<QuilmZdobmGSCDiskRateEntry>(0, 8, 16, 24, 32, 40));
static_assert(At<QuilmHostCapacitySingleTier>(0, 8, 16, 24));
static_assert(At<QuilmClusterCapacitySingleTier>(0, 8, 16, 24));
static_assert(At<QuilmEncrDek>(0, 8, 16));
static_assert(At<QuilmObjectStats>(0, 8, 16, 24, 32, 40, 44, 48, 56, 64, 72, 80, 88, 96, 104, 112, 120, 121, 128, 136));
static_assert(At<QuilmDatastoreCapability>(0));
static_assert(At<QuilmZdobmPaused>(0, 4, 8));
static_assert(At<QuilmPexa2Conversion>(0, 4, 8, 12, 16, 32, 48, 56, 64));
static_assert(At<QuilmPexa2ConversionStatus>(0, 4, 8, 12, 16, 24, 32, 40, 56));
static_assert(At<QuilmDedupObjInfo>(0, 16, 20));
static_assert(At<QuilmVipStatus>(0, 8, 24, 28));
static_assert(At<QuilmSiteTakeover>(0, 4, 8));
static_assert(At<QuilmDecomHelperState>(0, 16, 20, 24, 28, 32, 40, 48, 56, 64, 72, 80, 88, 96, 104, 112, 120, 128, 136,
                                        144, 160));
static_assert(At<QuilmSiteDecom>(0, 4, 8, 24, 40, 48, 56, 64, 68, 72, 80, 88, 96));
// The offsets form pairs of value and Present field. The first value takes the bytes 0 to 7 and
// its Present field is at 8. The next value starts at 12 and has its Present field at 20, so it
// takes 8 bytes but needs an alignment of only 4, as a Uint32Pair does.
static_assert(At<PexaConfigurationPolicy>(
    0, 8, 12, 20, 24, 28, 32, 36, 40, 44, 48, 52, 56, 72, 80, 96, 104, 120, 128, 144, 152, 160, 168, 184, 188, 196, 200,
    204, 208, 224, 232, 248, 252, 256, 260, 264, 268, 272, 280, 288, 292, 296, 300, 304, 312, 320, 328, 336, 340, 344,
    352, 360, 368, 376, 384, 392, 396, 400, 404, 408, 412, 416, 420, 424, 432, 440, 448, 456, 464, 472, 480, 488, 492,
    496, 500, 504, 508, 512, 520, 528, 532, 536, 540, 544, 552, 560, 564, 568, 572, 576, 580, 584, 588, 592, 596, 600,
    604, 608, 616, 632, 636, 640, 644, 648, 652, 656, 660, 664, 668, 672, 676, 680, 684, 688, 692, 696, 700, 704, 708,
    712, 720, 728, 736, 744, 752, 768, 776, 792, 800, 816, 824, 840, 848, 856));
// The third value is at 16 and its Present field at 24. The fourth value needs an alignment of 8,
// so it starts at 32 and not at 28.
static_assert(At<PexaConfigurationPolicyState>(0, 4, 8, 12, 16, 24, 32, 40, 44, 48, 52, 56, 60, 64, 68, 72, 76, 80, 88,
                                               96, 104, 112, 116, 120, 124, 128, 136, 152, 160, 168, 172, 176));
// Both descriptors have offset 0, because the sequence is described by the start of the record and
// not by its array. The size is 8 + 10 * 16 = 168 bytes.
static_assert(At<QuilmSlackSpaceResyncBytes>(0, 0) && sizeof(QuilmSlackSpaceResyncBytes) == 168);
// The entries contain 64-bit numbers, so 4 bytes of padding follow the count.
static_assert(offsetof(QuilmSlackSpaceResyncBytes, entries) == 8);
// The last Present fields are at 176 and 856. They end at 180 and 860, which the alignment of 8
// rounds up to 184 and 864.
static_assert(sizeof(PexaConfigurationPolicyState) == 184 && sizeof(PexaConfigurationPolicy) == 864);

TEST(PayloadSchemaTable, ContainsAllRecordsAndAliases) {
    size_t rows = 0;
    while (QuilmPayloadSchemaTable[rows].name != nullptr) ++rows;
    // Doesn't count the last row without a name. A new record or style in the .def file changes
    // this number, and possibly the index of the last row below.
    EXPECT_EQ(rows, 74u);
    EXPECT_STREQ(QuilmPayloadSchemaTable[0].name, "QuilmHealthStatusEntry");
    EXPECT_STREQ(QuilmPayloadSchemaTable[73].name, "KeyValueListStyle");
    EXPECT_EQ(QuilmPayloadSchemaTable[73].fields, nullptr);

    // The payloads of all entry types can be converted to text, except for four whose record types are unknown.
    std::string missing;
    for (int type = 0; type < 128; ++type) {
        QUILMEntryHeader header{};
        // The type takes the lower seven bits, so the loop covers all 128 values. The flag bit is
        // set in each of them.
        header.typeByte = static_cast<uint8_t>(type | 0x80);
        const std::string record = QuilmPayloadRecordName(header);
        // Each name is followed by a space, which is why the expected text ends with one. The
        // names appear in the order of their type numbers.
        if (record != "NULL" && FindPayloadSchema(record) == nullptr) missing += record + ' ';
    }
    EXPECT_EQ(missing,
              "QuilmDpConsistencyGroup QuilmDiskOutgoingEntry QuilmWitnessDeciding QuilmFlexDiskOutgoingEntry ");
    // The row that is found has the name of the record, not the alias that was asked for.
    EXPECT_STREQ(FindPayloadSchema("QuilmNodeFitnessEntry")->name, "QuilmNodeFitness");
    // This alias leads to a record that isn't in the table, so it also tests the separate row that
    // FindPayloadSchema falls back to.
    EXPECT_STREQ(FindPayloadSchema("QuilmSlackSpaceResyncBytesEntry")->name, "QuilmSlackSpaceResyncBytes");
    EXPECT_EQ(FindPayloadSchema("NULL"), nullptr);
}

TEST(EntryHeader, SeparatesTheTypeFromTheFlagBit) {
    QUILMEntryHeader header{};
    header.minimumHostVersion = 7;
    // Combines the flag 0x80 with the type 0x0b, which is 11.
    header.typeByte = 0x8b;
    EXPECT_STREQ(QuilmEntryTypeToString(header.Type()), "NUVKO_NAME");
    EXPECT_EQ(header.MinimumHostVersion(), 7);
    // Without the flag, the version reads as 0 although the field still contains 7.
    header.typeByte = 0x0b;
    EXPECT_EQ(header.MinimumHostVersion(), 0);
    // The value 255 doesn't fit in seven bits, so the lookup must also cope with numbers beyond
    // the range of types.
    for (int type : {0, 93, 127, 255})
        EXPECT_STREQ(QuilmEntryTypeToString(static_cast<uint8_t>(type)), "UNKNOWN ENTRY TYPE");
    EXPECT_STREQ(QuilmEntryTypeToString(QUILM_TYPE_SITE_DECOM), "SITE_DECOM");
}

TEST(PexaUuid, WritesAndReadsBytesInMemoryOrder) {
    const unsigned char bytes[16] = {0x0a, 1, 2, 3, 4, 5, 6, 7, 8, 9, 0xaa, 0xbb, 0xcc, 0xdd, 0xee, 0xff};
    PEXAUUID uuid;
    // The text shows the bytes in the order in which they lie in memory, so the first byte, 0x0a,
    // comes first whatever the byte order of the machine.
    std::memcpy(&uuid, bytes, sizeof uuid);
    EXPECT_EQ(PexaUuidToText(uuid), "0a010203-0405-0607-0809-aabbccddeeff");
    PEXAUUID read{};
    // In turn: no text, a digit too few, a digit too many, a character that isn't hexadecimal, and
    // a hyphen in the wrong place.
    for (const char* text : {"", "0a010203-0405-0607-0809-aabbccddeef", "0a010203-0405-0607-0809-aabbccddeeff0",
                             "0a010203-0405-0607-0809-aabbccddeefg", "0a01020304-05-0607-0809-aabbccddeeff"})
        EXPECT_FALSE(PexaUuidFromText(text, read)) << text;
    EXPECT_TRUE(PexaUuidFromText("0a010203-0405-0607-0809-AAbbccddeeff", read));
    EXPECT_EQ(read, uuid);
    // Unlike PexaUuidFromText, the scan ignores what follows the UUID. It also accepts a single
    // digit for the last byte of a group: "0A01023" is read as 0a, 01, 02 and 3, and the final 0
    // of the second text is left over.
    for (const char* text : {"0a010203-0405-0607-0809-aabbccddeeff/vm.zelt", "0A01023-045-067-089-aabbccddeeff0"}) {
        // Clears the result of the previous round, which would otherwise hide a scan that stores
        // nothing.
        read = {};
        EXPECT_TRUE(ScanPexaUuid(text, read)) << text;
        EXPECT_EQ(read, uuid) << text;
    }
    for (const char* text : {"", "0a010203", "0a010203-", "0a010203-0405-0607-0809-aabbccddee", "vm1",
                             "0a0102030405060708090aabbccddeeff"}) {
        EXPECT_FALSE(ScanPexaUuid(text, read)) << text;
    }
    // A container ID needs the prefix "pexa:" and has a single hyphen after the eighth byte. Text
    // after the last byte is ignored.
    for (const char* text : {"pexa:0a01020304050607-0809aabbccddeeff", "pexa:0a01020304050607-0809AAbbccddeeff/vm"}) {
        read = {};
        EXPECT_TRUE(ScanContainerId(text, read)) << text;
        EXPECT_EQ(read, uuid) << text;
    }
    for (const char* text :
         {"", "pexa:", "0a01020304050607-0809aabbccddeeff", "pexa:0a010203-0405-0607-0809-aabbccddeeff"}) {
        EXPECT_FALSE(ScanContainerId(text, read)) << text;
    }
    EXPECT_EQ(PexaUuidToText(PEXAUUID{}), "00000000-0000-0000-0000-000000000000");
    // The bytes are 00 00 00 02 in memory, followed by zeros.
    EXPECT_EQ(PexaUuidToText(kThisHostUuid), "00000002-0000-0000-0000-000000000000");
}

}  // namespace
