// Finds datastores by the container ids that API clients pass.
#pragma once

#include <string>

#include "platform/directory/pexa_uuid.h"
#include "platform/runtime/log.h"

namespace Hostsvc {

struct DatastoreContainer {
    PEXAUUID container{};
    PEXAUUID cluster{};  // the cluster that provides the datastore
};

/// Parses a container id such as "pexa:0c00000000000000-0000000000000001", and looks up the cluster that provides the
/// datastore. Throws InvalidArgument, which names `argument`, if `id` isn't a container id. Throws InvalidDatastore if
/// no cluster is known for the datastore.
DatastoreContainer FindContainer(const std::string& id, const std::string& argument,
                                 const Welmo::Service::Logger& logger);

}  // namespace Hostsvc
