/*
 * Turns the text of a container id into its UUID and the UUID of its cluster, with a separate
 * fault for each step, so callers can tell malformed text from an unresolved datastore.
 */
#include "provider/managed_objects/container.h"

#include "platform/base_types/faults.h"
#include "platform/directory/container_id.h"
#include "platform/kernel_control/cluster_entries.h"
#include "platform/object_framework/base_faults.h"
#include "provider/directory/subscription_manager.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

DatastoreContainer FindContainer(const std::string& id, const std::string& argument,
                                 const Welmo::Service::Logger& logger) {
    DatastoreContainer found;
    if (!ScanContainerId(id, found.container)) {
        logger.Log(Welmo::LEVEL_WARNING, "Failed to convert cid %1 to UUID.", id);
        Ardel::ThrowInvalidArgument(argument);
    }
    // A nonzero status is a failure, and the throw discards the half-filled `found`, so callers
    // never get a container without its cluster.
    if (const KELM_ReturnStatus status = PEXA_GetClusterIdForContainerId(&found.container, &found.cluster)) {
        logger.Log(Welmo::LEVEL_WARNING, "Failed to get cluster id for container '%1': %2",
                   FormatUuidLogArg(&found.container), KelmStatusToString(status));
        throw Kor::Fault::InvalidDatastore::Exception(nullptr, id);
    }
    return found;
}

}  // namespace Hostsvc
