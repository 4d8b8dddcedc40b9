#pragma once

#include <cstdint>

/// How far a host or a disk has come on its way out of service: what a directory entry's QuilmDecomStateEntry says. All
/// others are phases of moving data too.
enum DecommissionPhase : uint32_t {
    DECOM_NONE = 0,
    DECOM_REQUESTED = 1,
    DECOM_MOVING_DATA = 3,
    DECOM_FAILED = 5,
    DECOM_DONE = 6,
    DECOM_CANCEL_REQUESTED = 9,
    DECOM_CLEANING_UP = 10,
};

/// Nothing is asked of it, or nothing came of that.
inline bool IsInService(uint32_t phase) { return phase == DECOM_NONE || phase == DECOM_FAILED; }
/// The kernel is still carrying out a cancel.
inline bool IsCanceling(uint32_t phase) { return phase == DECOM_CANCEL_REQUESTED || phase == DECOM_CLEANING_UP; }
