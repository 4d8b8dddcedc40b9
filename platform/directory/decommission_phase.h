#pragma once

#include <cstdint>

/// The phase of decommissioning a host or disk, as stored in QuilmDecomStateEntry::decomState. The numbers that aren't
/// listed are other phases of evacuating data.
enum DecommissionPhase : uint32_t {
    DECOM_NONE = 0,
    DECOM_REQUESTED = 1,
    DECOM_MOVING_DATA = 3,
    DECOM_FAILED = 5,
    DECOM_DONE = 6,
    DECOM_CANCEL_REQUESTED = 9,
    DECOM_CLEANING_UP = 10,
};

/// Returns true if the host or disk is in service: it isn't decommissioned, and no decommissioning is in progress.
inline bool IsInService(uint32_t phase) { return phase == DECOM_NONE || phase == DECOM_FAILED; }
/// Returns true while the decommissioning is being canceled.
inline bool IsCanceling(uint32_t phase) { return phase == DECOM_CANCEL_REQUESTED || phase == DECOM_CLEANING_UP; }
