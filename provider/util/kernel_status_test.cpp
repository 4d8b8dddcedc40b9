/*
 * Compares the texts of KelmStatusToString() with a table of named status codes and of plain
 * numbers at the edges of ranges.
 */
#include "provider/util/kernel_status.h"

#include <gtest/gtest.h>

// The plain numbers test both sides of a limit. 367 has a text and 368 is unknown, with and
// without the base 0xbad0000. 0x2bacffff is unknown, and the number after it, 0x2bad0000, is
// opaque.
TEST(KelmStatusToString, CoversAllRangesOfStatusCodes) {
    const struct {
        KELM_ReturnStatus status;
        const char* text;
    } cases[] = {
        {KELM_OK, "Success"},
        {KELM_FAILURE, "Failure"},
        {KELM_NOT_FOUND, "Not found"},
        {KELM_EXISTS, "Already exists"},
        {KELM_BAD_PARAM, "Bad parameter"},
        {KELM_NO_MEMORY, "Out of memory"},
        {KELM_NOT_SUPPORTED, "Not supported"},
        {KELM_TIMEOUT, "Timeout"},
        {KELM_IS_ENABLED, "Already enabled"},
        {KELM_IS_DISABLED, "Already disabled"},
        {KELM_NOT_READY, "Not ready"},
        {KELM_ALREADY_IN_PROGRESS, "Operation already in progress"},
        {KELM_BUFFER_TOO_SMALL, "Buffer too small to complete the operation"},
        {KELM_EOVERFLOW, "Value too large for defined data type"},
        {KELM_SHUTTING_DOWN, "Operation not allowed because the Kelmkernel is shutting down"},
        {0xbad0000 + 367, "Generic service console error"},
        {0xbad0000 + 368, "Unknown status"},
        {0xbad0000, "Unknown status"},
        {367, "Generic service console error"},
        {368, "Unknown status"},
        {-1, "Unknown status"},
        {0x2bacffff, "Unknown status"},
        {0x2bad0000, "Opaque service console status"},
    };
    // A mismatch doesn't end the loop, so one run reports all wrong texts, each with its status in
    // hexadecimal.
    for (const auto& c : cases) EXPECT_STREQ(KelmStatusToString(c.status), c.text) << std::hex << c.status;
}
