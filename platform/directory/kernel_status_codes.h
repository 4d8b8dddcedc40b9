#pragma once

#include <cstdint>

/// The status that most functions of the kernel and the cluster directory return: 0 for success, otherwise one of about
/// 370 error codes.
using KELM_ReturnStatus = int32_t;

/// The status codes that this system uses by name.
enum KelmStatusCode : KELM_ReturnStatus {
    KELM_OK = 0,
    KELM_FAILURE = 0xbad0001,
    KELM_WOULD_BLOCK = 0xbad0002,
    KELM_NOT_FOUND = 0xbad0003,
    KELM_EXISTS = 0xbad0005,
    KELM_LIMIT_EXCEEDED = 0xbad0006,
    KELM_BAD_PARAM = 0xbad0007,
    KELM_NO_MEMORY = 0xbad0014,
    KELM_NO_RESOURCES = 0xbad0017,
    KELM_NOT_SUPPORTED = 0xbad0020,
    KELM_TIMEOUT = 0xbad0021,
    KELM_IS_ENABLED = 0xbad002f,
    KELM_IS_DISABLED = 0xbad0030,
    KELM_NOT_INITIALIZED = 0xbad0031,
    KELM_NOT_READY = 0xbad0039,
    KELM_ALREADY_IN_PROGRESS = 0xbad00da,
    KELM_BUFFER_TOO_SMALL = 0xbad00db,
    KELM_ABORTED = 0xbad00e0,
    KELM_EOVERFLOW = 0xbad0113,
    KELM_SHUTTING_DOWN = 0xbad012b,
};
