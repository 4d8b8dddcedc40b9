#pragma once

#include <cstdint>

namespace HostCtl::Pexa {

/// What the storage kernel counts of the I/O of an object, or of this host as a client.
struct PexaIoCounters {
#define COUNTER(name) uint64_t name;
#define UNNAMED(count) uint64_t unnamed[count];
#include "platform/kernel_control/io_counters.def"
#undef UNNAMED
#undef COUNTER
};
static_assert(sizeof(PexaIoCounters) == 38 * sizeof(uint64_t));

}  // namespace HostCtl::Pexa
