// The datastores that remote callers name.
#pragma once

#include <string>

#include "platform/directory/pexa_uuid.h"
#include "platform/runtime/log.h"

namespace Hostsvc {

struct DatastoreContainer {
    PEXAUUID container{};
    PEXAUUID cluster{};  // that serves it
};

/// Of an identifier such as "pexa:0c00000000000000-0000000000000001". Throws InvalidArgument with `argument` for
/// another text, InvalidDatastore with the identifier when no cluster is known for it.
DatastoreContainer FindContainer(const std::string& id, const std::string& argument,
                                 const Welmo::Service::Logger& logger);

}  // namespace Hostsvc
