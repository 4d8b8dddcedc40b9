#include "provider/config/validate.h"

#include <algorithm>
#include <set>

#include "platform/kernel_control/host_roles.h"
#include "platform/kernel_control/switches.h"
#include "platform/object_framework/base_faults.h"
#include "provider/backend/disk_faults.h"
#include "provider/backend/pexa_manager.h"
#include "provider/config/kernel_change.h"
#include "provider/decommission/states.h"
#include "provider/directory/decommission_entry.h"
#include "provider/encryption/update_spec.h"
#include "provider/util/text.h"
#include "types/kor/pexa/cluster_configuration.h"
#include "types/kor/pexa/cluster_settings.h"
#include "types/kor/pexa/host/configuration.h"
#include "types/kor/pexa/lifecycle.h"

namespace Hostsvc {

using Kor::Pexa::MODE_MODE_COMPUTE;
using Kor::Pexa::MODE_MODE_NONE;
using Kor::Pexa::MODE_MODE_STORAGE;
using Kor::Pexa::MODE_MODE_UNKNOWN;
using Kor::Pexa::Host::ConfigInfo;
using Kor::Pexa::Host::ConfigInfoEx;
using Welmo::LEVEL_ERROR;
using Welmo::Ref;
using Welmo::Service::Logger;

namespace {

[[noreturn]] void RefuseValue(const Logger& logger, const std::string& reason, const std::string& property) {
    logger.Log(LEVEL_ERROR, "%1", reason);
    Ardel::ThrowInvalidArgument(property, reason);
}

/// Throws a fault with the message "`feature` is not supported". `line` is written to the log.
[[noreturn]] void RefuseFeature(const Logger& logger, const std::string& line, const std::string& feature) {
    logger.Log(LEVEL_ERROR, "%1", line);
    Ardel::ThrowNotSupported(feature);
}

[[noreturn]] void RefuseInThisState(const Logger& logger, const char* reason) {
    logger.Log(LEVEL_ERROR, reason);
    Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(reason);
}

/// Returns true if the update enables encryption of the host's disks. A request without `enabled` does so, too, if it
/// contains keys or the option to erase disks.
bool AsksToEncrypt(const ConfigInfo& requested) {
    const auto* extended = dynamic_cast<const ConfigInfoEx*>(&requested);
    if (extended == nullptr || !extended->encryptionInfo) return false;
    const EncryptionUpdateSpec wanted = ToEncryptionUpdateSpec(*extended->encryptionInfo);
    return wanted.enabled.GetValueOr(NamesKeys(wanted) || !wanted.dekId.GetValueOr("").empty() ||
                                     wanted.eraseDisksBeforeUse.GetValueOr(false));
}

/// Rejects a request to a data node that names a different cluster, because a data node can be in only one. A request
/// that only changes settings is accepted, but the settings that belong to the other cluster are ignored.
void CheckClusterUuidChange(const ConfigInfo& requested, const CurrentRole& present, const UpdateDecision& decision,
                            const Logger& logger) {
    const std::string uuid = requested.clusterInfo->uuid.GetValueOr("");
    if (uuid.empty() || uuid == present.clusterUuid || !present.isEnabled || present.nodeType != DATA_NODE) return;
    if (!requested.enabled.IsSet() && !decision.NeedsReload() && !AsksToEncrypt(requested)) return;
    logger.Log(LEVEL_ERROR, "Cluster UUID may not be modified while enabled(given '%1', current '%2')", uuid,
               present.clusterUuid);
    Ardel::ThrowFaultWithMsg<Kor::Fault::CannotChangePexaClusterUuid>(
        "This host is in cluster " + present.clusterUuid + ", but the update names cluster " + uuid +
        ". Name the host's own cluster, or remove the host from it first.");
}

void CheckTraffic(const ConfigInfo::NetworkInfo::PortConfig& port, const Logger& logger) {
    const auto* extended = dynamic_cast<const Kor::Pexa::Host::PortConfigEx*>(&port);
    if (extended == nullptr || !extended->trafficTypes) return;
    for (const std::string& type : *extended->trafficTypes) {
        if (Pexasvc::FindTraffic(type) != nullptr) continue;
        RefuseValue(logger, "Error validating network info: unknown traffic type for interface " + port.device,
                    "networkInfo.port.trafficTypes: " + type);
    }
}

void CheckNetwork(const ConfigInfo::NetworkInfo& network, const Logger& logger) {
    if (!network.port) return;
    std::set<std::string> names;
    for (const auto* port : *network.port) {
        CheckTraffic(*port, logger);
        if (names.insert(port->device).second) continue;
        logger.Log(LEVEL_ERROR, "Error validating network info: duplicate interface names found: \"%1\"", port->device);
        const Ref<Kor::Fault::DuplicatePexaNetworkInterface> fault(new Kor::Fault::DuplicatePexaNetworkInterface);
        fault->device = port->device;
        fault->Raise();
    }
}

void CheckFaultDomain(const ConfigInfo::FaultDomainInfo& faultDomain, const Logger& logger) {
    if (CountCharacters(faultDomain.name) <= 256) return;
    RefuseValue(logger, "Error validating faultdomain info: length of 'name' should not exceed 256",
                "faultDomainInfo.name");
}

bool IsHostDecommissioning() {
    QuilmFullEntry entry;
    DecommissionRecord record;
    HostDecommissionInfo info;
    return GetDecomStateEntryForCluster({}, entry, record) == KELM_OK &&
           ToHostDecommissionState(*record, info) == KELM_OK && info.state == HostDecommissionState::InProgress;
}

void CheckWitness(const ConfigInfoEx& requested, const CurrentRole& present, const UpdateDecision& decision,
                  const Logger& logger) {
    const bool toBeData = decision.toBeNodeType == DATA_NODE;
    if (present.isEnabled && present.nodeType == DATA_NODE && !toBeData) {
        RefuseFeature(logger, "Change Pexa node from data mode to witness mode is not supported",
                      "witnessHostConfig on a data node");
    }
    if (present.nodeType == DATA_NODE && toBeData) return;
    if (requested.encryptionInfo) {
        RefuseFeature(logger, "Witness should not be encrypted", "encryptionInfo on a witness");
    }
    if (requested.datastoreInfo) {
        RefuseFeature(logger, "Mounting Pexa datastore on witness host is not supported", "datastoreInfo on a witness");
    }
}

/// Rejects changes that an update can't make on a witness or metadata node in a cluster. Without this check, the update
/// would report success although it hasn't made them.
void CheckWitnessClusters(const ConfigInfo& requested, const CurrentRole& present,
                          const std::vector<ClusterTarget>& targets, const UpdateDecision& decision,
                          const Logger& logger) {
    if (!present.isEnabled || present.nodeType == DATA_NODE || decision.needLeave) return;
    const bool isRoleNamed = decision.toBeNodeType != DATA_NODE;
    const auto isNamed = [&](const std::string& cluster) {
        return std::ranges::count(targets, cluster, &ClusterTarget::clusterUuid) != 0;
    };
    if (decision.NeedsReload()) {
        // The node will leave all its clusters and join only those that the request lists. So the request must list
        // every current cluster, and the node's role.
        if (isRoleNamed && std::ranges::all_of(present.clusters, isNamed)) return;
        RefuseValue(logger,
                    "To change the architecture of a witness, witnessHostConfig must contain all of its clusters",
                    "witnessHostConfig");
    }
    const bool isEnabling = requested.enabled.IsSet();
    const bool joinsFurther = std::ranges::any_of(targets, [&](const ClusterTarget& target) {
        return std::ranges::count(present.clusters, target.clusterUuid) == 0;
    });
    // If an earlier change of the architecture failed after the node had rejoined only some of its clusters, the
    // repeated request lists clusters that the node isn't in. Reject it, because without `enabled` the node doesn't
    // join them.
    if (joinsFurther && (isEnabling || (isRoleNamed && requested.pexaKrennEnabled.IsSet()))) {
        if (present.nodeType == METADATA_NODE) {
            RefuseFeature(logger, "A metadata node must leave its clusters before it can join another one",
                          "another cluster for a metadata node");
        }
        if (!isEnabling) {
            RefuseValue(logger, "To add a witness to another cluster, set enabled to true", "enabled");
        }
    }
    if (isEnabling && isRoleNamed && decision.toBeNodeType != present.nodeType) {
        RefuseValue(logger, "A witness must leave its clusters before it can become a metadata node, and vice versa",
                    "witnessHostConfig.metadataMode");
    }
}

/// On a host that is in no cluster after the update, settings that only cluster members have are ignored. But two
/// requests must fail, so that the client doesn't believe they were carried out: encrypting the disks, and completing
/// an interrupted change of the architecture.
void CheckHostWithoutCluster(const ConfigInfo& requested, const CurrentRole& present, const UpdateDecision& decision,
                             const Logger& logger) {
    const bool toBeClient = decision.toBeMode == MODE_MODE_COMPUTE;
    const bool isClient = present.mode == MODE_MODE_COMPUTE && !decision.needEnable;
    if (!toBeClient && (decision.IsLeaving() || (!isClient && IsEnabledAfter(decision, present)))) return;
    if (AsksToEncrypt(requested)) {
        RefuseInThisState(logger,
                          "A host outside any cluster can't be encrypted. Enable encryption when the host joins a "
                          "cluster, or later.");
    }
    if (toBeClient || isClient || present.personality == PERSONALITY_KRENN) return;
    if (requested.pexaKrennEnabled.GetValueOr(false)) {
        RefuseFeature(logger, "The architecture can only be changed when the host joins a cluster, or later",
                      "pexaKrennEnabled on a host outside any cluster");
    }
}

void CheckMode(const ConfigInfoEx& requested, const Logger& logger) {
    const std::string& mode = requested.mode.GetValue();
    if (mode == MODE_MODE_UNKNOWN) RefuseFeature(logger, "Unknown Pexa mode specified", "mode " + mode);
    if (mode != MODE_MODE_NONE && mode != MODE_MODE_COMPUTE && mode != MODE_MODE_STORAGE) {
        RefuseFeature(logger, "Pexa mode: " + mode + " is not valid", "mode " + mode);
    }
    const bool hasCluster = requested.clusterInfo && !requested.clusterInfo->uuid.GetValueOr("").empty();
    if (mode == MODE_MODE_COMPUTE && !hasCluster) {
        RefuseValue(logger, "Pexa client cluster uuid is empty", "clusterInfo.uuid");
    }
}

/// Checks changes to the separate network for clients outside the cluster. Rejects an update that disables it while the
/// host stays in storage mode. Also rejects an update that enables it and changes the mode to anything but storage
/// mode.
void CheckDeconvergedNetwork(const ConfigInfoEx& requested, const CurrentRole& present, bool needSetMode, bool isOn,
                             const Logger& logger) {
    const bool isWanted = requested.deconvergedNetConfig->enabled;
    const bool isStorage = present.mode == MODE_MODE_STORAGE;
    if (isWanted == isOn) return;
    if (!isWanted) {
        if (needSetMode || !isStorage) return;
        RefuseInThisState(logger, "Disabling Druma Client Network mode without disabling Druma is not supported.");
    }
    if (!needSetMode || (!isStorage && requested.mode.GetValue() == MODE_MODE_STORAGE)) return;
    Pexasvc::MakePexaMessageFault("orvanta.pexa.clustermgmt.reconfig.msg.deconvergednetnotsupported", {})->Raise();
}

}  // namespace

void ValidateConfigInfo(const ConfigInfo& requested, const CurrentRole& present,
                        const std::vector<ClusterTarget>& targets, const UpdateDecision& decision,
                        const KelmCtl::Pexa::PexaInfo& kernel, const Logger& logger) {
    if (requested.clusterInfo && requested.clusterInfo->nodeUuid.IsSet()) {
        logger.Log(LEVEL_ERROR, "Error validating inputs: node UUID may not be specified");
        Ardel::ThrowFaultWithMsg<Kor::Fault::CannotChangePexaNodeUuid>(
            "A host's node uuid can't be changed. Leave clusterInfo.nodeUuid unset.");
    }
    if (requested.clusterInfo) CheckClusterUuidChange(requested, present, decision, logger);
    if (requested.networkInfo) CheckNetwork(*requested.networkInfo, logger);
    if (requested.storageInfo && requested.storageInfo->diskMapping && !requested.storageInfo->diskMapping->empty()) {
        RefuseValue(logger, "Error validating storage info: 'diskMapping' may not be set", "storageInfo.diskMapping");
    }
    if (requested.faultDomainInfo) CheckFaultDomain(*requested.faultDomainInfo, logger);
    if (decision.needLeave && IsHostDecommissioning()) {
        logger.Log(LEVEL_ERROR, "Cannot leave a cluster while host decommissioning is in progress");
        Ardel::ThrowFaultWithMsg<Kor::Fault::InvalidState>(
            "This host can't leave its cluster while it is being decommissioned. Wait until the decommissioning has "
            "ended, or cancel it.");
    }
    if (const auto* extended = dynamic_cast<const ConfigInfoEx*>(&requested)) {
        CheckWitness(*extended, present, decision, logger);
        if (decision.needSetMode) CheckMode(*extended, logger);
        if (extended->deconvergedNetConfig && KelmCtl::Pexa::PexaUtil::IsPexaDedicatedNicVornelEnabled()) {
            CheckDeconvergedNetwork(*extended, present, decision.needSetMode, kernel.GetDeconvergedNetwork(), logger);
        }
    }
    CheckWitnessClusters(requested, present, targets, decision, logger);
    CheckHostWithoutCluster(requested, present, decision, logger);
    ChangeKernel(logger, "Error validating Pexa inputs: %1", [&] {
        kernel.ValidateChange(decision.needPersonalityChange, static_cast<uint8_t>(decision.toBeNodePersonality),
                              decision.needLeave, decision.needEnable);
    });
}

}  // namespace Hostsvc
