// Creates the messages that tell administrators how far the decommissioning of a host has progressed, or why it failed.
#pragma once

#include "platform/directory/payload_records.h"
#include "platform/object_framework/base_faults.h"
#include "provider/agent_connection/task_progress.h"

namespace Hostsvc {

/// Returns a message without arguments. Its key is "kor.quayd.pexaDecommissioning." followed by `key`.
Welmo::Ref<Ardel::LocalizableMessage> MakeDecommissionMessage(const std::string& key);
/// Returns the message for a request that was refused because the host is in the wrong state. `expected` and `current`
/// are texts that HostDecommissionStateToString() returns.
Welmo::Ref<Ardel::LocalizableMessage> MakeBadParamMessage(const std::string& expected, const std::string& current);

/// How much of the host's data has been evacuated.
struct EvacuationProgress {
    int objects, totalObjects;
    long megabytes, totalMegabytes;
    int percent;  // at most 99, because 100 is reserved for the end of the task
};
EvacuationProgress GetEvacuationProgress(const QuilmDecomStateEntry& record);
Welmo::Ref<Ardel::LocalizableMessage> MakeProgressMessage(const EvacuationProgress& progress);

/// Returns a message that explains why the cluster can't take over the host's data. The cluster needs `newHosts` more
/// hosts with `newHostsGb` GB of free space, and `existingHostsGb` GB more on its existing hosts. If there is another
/// reason, `detail` contains it, and the numbers are ignored.
Welmo::Ref<Ardel::LocalizableMessage> MakePrecheckFaultMessage(uint32_t newHosts, uint32_t newHostsGb,
                                                               uint32_t existingHostsGb, const std::string& detail);

/// Returns the fault's cause, and copies the fault's messages to it. Returns the fault itself if it has no cause.
Welmo::Ref<Ardel::MethodFault> PromoteFaultCause(const Welmo::Ref<Ardel::MethodFault>& fault);

}  // namespace Hostsvc
