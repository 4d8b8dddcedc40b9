// What administrators read of a decommission: how far it is, and why it wasn't possible.
#pragma once

#include "platform/directory/payload_records.h"
#include "platform/object_framework/base_faults.h"
#include "provider/agent_connection/task_progress.h"

namespace Hostsvc {

// All messages have keys of "kor.quayd.pexaDecommissioning.".

/// A message without arguments.
Welmo::Ref<Ardel::LocalizableMessage> MakeDecommissionMessage(const std::string& key);
/// The host isn't in the state that the request is for. States are texts.
Welmo::Ref<Ardel::LocalizableMessage> MakeBadParamMessage(const std::string& expected, const std::string& current);

/// What has moved, of how much.
struct EvacuationProgress {
    int objects, totalObjects;
    long megabytes, totalMegabytes;
    int percent;  // 99 at the most
};
EvacuationProgress GetEvacuationProgress(const QuilmDecomStateEntry& record);
Welmo::Ref<Ardel::LocalizableMessage> MakeProgressMessage(const EvacuationProgress& progress);

/// What the precheck found: so much missing on so many new hosts, so much on those there are, or an explanation in
/// words.
Welmo::Ref<Ardel::LocalizableMessage> MakePrecheckFaultMessage(uint32_t newHosts, uint32_t newHostsGb,
                                                               uint32_t existingHostsGb, const std::string& detail);

/// The fault's cause with the fault's messages; without a cause the fault itself.
Welmo::Ref<Ardel::MethodFault> PromoteFaultCause(const Welmo::Ref<Ardel::MethodFault>& fault);

}  // namespace Hostsvc
