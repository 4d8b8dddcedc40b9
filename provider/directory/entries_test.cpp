#include "provider/directory/entries.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

TEST(QuilmPayload, FreesOnlyRecordsThatWereRead) {
    std::string name = "host";
    std::vector<uint8_t> payload = MakePayload(QuilmHostnameEntry{name.data()});
    const auto length = static_cast<uint32_t>(payload.size());
    payload.push_back(0);
    QuilmPayload<QuilmHostnameEntry> record;
    EXPECT_EQ(record.Read(payload.data(), length + 1), KELM_BAD_PARAM);
    EXPECT_EQ(record->hostname, nullptr);
    ASSERT_EQ(record.Read(payload.data(), length), KELM_OK);
    EXPECT_EQ(record->hostname, name);
    EXPECT_EQ(record.Read(payload.data(), length + 1), KELM_BAD_PARAM);
}

}  // namespace
