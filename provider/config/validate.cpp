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

/// What it is about becomes the subject of the fault's message.
[[noreturn]] void RefuseFeature(const Logger& logger, const std::string& line, const std::string& feature) {
    logger.Log(LEVEL_ERROR, "%1", line);
    Ardel::ThrowNotSupported(feature);
}

[[noreturn]] void RefuseInThisState(const Logger& logger, const char* reason) {
    logger.Log(LEVEL_ERROR, reason);
    Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(reason);
}

/// Encryption of the host's disks. Keys ask for it, and so does erasing, where nothing else is said.
bool AsksToEncrypt(const ConfigInfo& requested) {
    const auto* extended = dynamic_cast<const ConfigInfoEx*>(&requested);
    if (extended == nullptr || !extended->encryptionInfo) return false;
    const EncryptionUpdateSpec wanted = ToEncryptionUpdateSpec(*extended->encryptionInfo);
    return wanted.enabled.GetValueOr(NamesKeys(wanted) || !wanted.dekId.GetValueOr("").empty() ||
                                     wanted.eraseDisksBeforeUse.GetValueOr(false));
}

/// A data node is in one cluster. Another one's uuid says only whom the configuration is for, unless that would drop
/// more than a setting.
void CheckClusterUuidChange(const ConfigInfo& requested, const PresentRole& present, const UpdateDecision& decision,
                            const Logger& logger) {
    const std::string uuid = requested.clusterInfo->uuid.GetValueOr("");
    if (uuid.empty() || uuid == present.clusterUuid || !present.isEnabled || present.nodeType != DATA_NODE) return;
    if (!requested.enabled.IsSet() && !decision.NeedsReload() && !AsksToEncrypt(requested)) return;
    logger.Log(LEVEL_ERROR, "Cluster UUID may not be modified while enabled(given '%1', current '%2')", uuid,
               present.clusterUuid);
    Ardel::ThrowFaultWithMsg<Kor::Fault::CannotChangePexaClusterUuid>(
        "This host is in cluster " + present.clusterUuid + ", but the update names cluster " + uuid +
        ". Name the host's own cluster, or let the host leave it before it joins another one.");
}

void CheckTraffic(const ConfigInfo::NetworkInfo::PortConfig& port, const Logger& logger) {
    const auto* extended = dynamic_cast<const Kor::Pexa::Host::PortConfigEx*>(&port);
    if (extended == nullptr || !extended->trafficTypes) return;
    for (const std::string& type : *extended->trafficTypes) {
        if (Pexasvc::FindTraffic(type) != nullptr) continue;
        RefuseValue(logger, "Error validating network info: interface " + port.device + " can't carry that traffic",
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

void CheckWitness(const ConfigInfoEx& requested, const PresentRole& present, const UpdateDecision& decision,
                  const Logger& logger) {
    const bool toBeData = decision.toBeNodeType == DATA_NODE;
    if (present.isEnabled && present.nodeType == DATA_NODE && !toBeData) {
        RefuseFeature(logger, "Change Pexa node from data mode to witness mode is not supported",
                      "witnessHostConfig on a host that has data");
    }
    if (present.nodeType == DATA_NODE && toBeData) return;
    if (requested.encryptionInfo) {
        RefuseFeature(logger, "Witness should not be encrypted", "encryptionInfo on a witness");
    }
    if (requested.datastoreInfo) {
        RefuseFeature(logger, "Mounting Pexa datastore on witness host is not supported", "datastoreInfo on a witness");
    }
}

/// What an update can't do with a witness or metadata node that is in clusters, though it would succeed.
void CheckWitnessClusters(const ConfigInfo& requested, const PresentRole& present,
                          const std::vector<ClusterTarget>& targets, const UpdateDecision& decision,
                          const Logger& logger) {
    if (!present.isEnabled || present.nodeType == DATA_NODE || decision.needLeave) return;
    const bool isRoleNamed = decision.toBeNodeType != DATA_NODE;
    const auto isNamed = [&](const std::string& cluster) {
        return std::ranges::count(targets, cluster, &ClusterTarget::clusterUuid) != 0;
    };
    if (decision.NeedsReload()) {
        // It leaves its clusters for that, and only the request says what it is in each of them.
        if (isRoleNamed && std::ranges::all_of(present.clusters, isNamed)) return;
        RefuseValue(logger, "A witness gets another architecture only with all of its clusters", "witnessHostConfig");
    }
    const bool isEnabling = requested.enabled.IsSet();
    const bool joinsFurther = std::ranges::any_of(targets, [&](const ClusterTarget& target) {
        return std::ranges::count(present.clusters, target.clusterUuid) == 0;
    });
    // It may have come back to only some of its clusters with another architecture, and be asked for that again.
    if (joinsFurther && (isEnabling || (isRoleNamed && requested.pexaKrennEnabled.IsSet()))) {
        if (present.nodeType == METADATA_NODE) {
            RefuseFeature(logger, "A metadata node changes its clusters only by leaving them",
                          "another cluster for a metadata node");
        }
        if (!isEnabling) {
            RefuseValue(logger, "A witness joins a further cluster only when it is enabled there", "enabled");
        }
    }
    if (isEnabling && isRoleNamed && decision.toBeNodeType != present.nodeType) {
        RefuseValue(logger, "A witness or metadata node changes into the other only by leaving its clusters",
                    "witnessHostConfig.metadataMode");
    }
}

/// Who is in no cluster, and stays so, passes over what only members have. But nobody may take a success for encrypted
/// disks, or for the end of a change of architecture that was cut off.
void CheckHostWithoutCluster(const ConfigInfo& requested, const PresentRole& present, const UpdateDecision& decision,
                             const Logger& logger) {
    const bool toBeClient = decision.toBeMode == MODE_MODE_COMPUTE;
    const bool isClient = present.mode == MODE_MODE_COMPUTE && !decision.needEnable;
    if (!toBeClient && (decision.IsLeaving() || (!isClient && IsEnabledAfter(decision, present)))) return;
    if (AsksToEncrypt(requested)) {
        RefuseInThisState(logger,
                          "A host in no cluster can't be encrypted: ask for encryption when it joins one, or later.");
    }
    if (toBeClient || isClient || present.personality == PERSONALITY_KRENN) return;
    if (requested.pexaKrennEnabled.GetValueOr(false)) {
        RefuseFeature(logger, "A host gets an architecture only in a cluster",
                      "pexaKrennEnabled on a host in no cluster");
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

/// The network for clients comes with the mode for them, and doesn't go before it.
void CheckDeconvergedNetwork(const ConfigInfoEx& requested, const PresentRole& present, bool needSetMode, bool isOn,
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

void ValidateConfigInfo(const ConfigInfo& requested, const PresentRole& present,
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
