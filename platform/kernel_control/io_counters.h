#pragma once

#include <cstdint>

namespace HostCtl::Pexa {

/// The storage kernel's I/O counters for one object, or for this host as a client of its cluster.
struct PexaIoCounters {
#define COUNTER(name) uint64_t name;
#define UNNAMED(count) uint64_t unnamed[count];
#include "platform/kernel_control/io_counters.def"
#undef UNNAMED
#undef COUNTER
};
static_assert(sizeof(PexaIoCounters) == 38 * sizeof(uint64_t));

}  // namespace HostCtl::Pexa
