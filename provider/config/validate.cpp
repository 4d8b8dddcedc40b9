#include "provider/config/validate.h"

#include <algorithm>
#include <set>

#include "platform/kernel_control/host_roles.h"
#include "platform/kernel_control/switches.h"
#include "provider/backend/disk_faults.h"
#include "provider/backend/pexa_manager.h"
#include "provider/config/kernel_change.h"
#include "provider/decommission/states.h"
#include "provider/directory/decommission_entry.h"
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
[[noreturn]] void RefuseFeature(const Logger& logger, const char* line, const std::string& feature) {
    logger.Log(LEVEL_ERROR, line);
    Ardel::ThrowNotSupported(feature);
}

template <class Fault>
[[noreturn]] void Refuse() {
    Ref<Ardel::MethodFault>(new Fault)->Raise();
}

/// A data node is in one cluster, and a client uses one. Both change it only by leaving it first, for which a client
/// names its mode, or whether it is enabled.
void CheckClusterUuidChange(const ConfigInfo& requested, const PresentRole& present, const Logger& logger) {
    const std::string uuid = requested.clusterInfo->uuid.GetValueOr("");
    if (uuid.empty() || uuid == present.clusterUuid) return;
    const auto* extended = dynamic_cast<const ConfigInfoEx*>(&requested);
    const bool staysClient = present.mode == MODE_MODE_COMPUTE && !present.clusterUuid.empty() &&
                             !requested.enabled.IsSet() && (extended == nullptr || !extended->mode.IsSet());
    if (!staysClient && (!present.isEnabled || present.nodeType != DATA_NODE)) return;
    logger.Log(LEVEL_ERROR, "Cluster UUID may not be modified while enabled(given '%1', current '%2')", uuid,
               present.clusterUuid);
    Refuse<Kor::Fault::CannotChangePexaClusterUuid>();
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
    const bool isData = present.nodeType == DATA_NODE;
    if (isData && present.isEnabled && requested.witnessHostConfig && !requested.witnessHostConfig->empty()) {
        RefuseFeature(logger, "Change Pexa node from data mode to witness mode is not supported",
                      "witnessHostConfig on a host that has data");
    }
    if (isData && decision.toBeNodeType == DATA_NODE) return;
    if (requested.encryptionInfo) {
        RefuseFeature(logger, "Witness should not be encrypted", "encryptionInfo on a witness");
    }
    if (requested.datastoreInfo) {
        RefuseFeature(logger, "Mounting Pexa datastore on witness host is not supported", "datastoreInfo on a witness");
    }
}

/// Whether this host stays out of clusters by more than a repeated request to leave one, which is done as it is.
bool StaysOutside(const ConfigInfo& requested, const PresentRole& present, const UpdateDecision& decision) {
    const bool namesCluster = requested.clusterInfo && !requested.clusterInfo->uuid.GetValueOr("").empty();
    const bool leavesAgain = requested.enabled.IsSet() && !requested.enabled.GetValue() && namesCluster;
    return !present.isEnabled && !decision.needEnable && !decision.NeedsReload() && !leavesAgain;
}

bool IsIn(const PresentRole& present, const std::string& cluster) {
    return cluster == present.clusterUuid || std::ranges::count(present.furtherClusters, cluster) != 0;
}

/// A witness leaves its clusters for another architecture, and only the request says what it is in each of them.
void CheckWitnessReload(const ConfigInfo& requested, const PresentRole& present, const Logger& logger) {
    const auto* extended = dynamic_cast<const ConfigInfoEx*>(&requested);
    std::vector<std::string> clusters = present.furtherClusters;
    clusters.push_back(present.clusterUuid);
    for (const std::string& uuid : clusters) {
        const bool isNamed = extended != nullptr && extended->witnessHostConfig &&
                             std::ranges::any_of(*extended->witnessHostConfig,
                                                 [&](const auto* cluster) { return cluster->subClusterUuid == uuid; });
        if (isNamed) continue;
        RefuseValue(logger, "A witness gets another architecture only with all of its clusters", "witnessHostConfig");
    }
}

/// A witness stays one, and a metadata node as it is, until it leaves its clusters. Configurations that were read don't
/// say which it is.
void CheckWitnessRole(const ConfigInfoEx& requested, const PresentRole& present, const UpdateDecision& decision,
                      const KelmCtl::Pexa::PexaInfo& kernel, const Logger& logger) {
    if (decision.needLeave || !requested.witnessHostConfig || requested.witnessHostConfig->empty()) return;
    const bool isNamed = requested.witnessHostConfig->front()->metadataMode.IsSet();
    if ((isNamed || decision.NeedsReload()) && decision.toBeNodeType != present.nodeType) {
        RefuseValue(logger, "A witness or metadata node changes into the other only by leaving its clusters",
                    "witnessHostConfig.metadataMode");
    }
    if (present.nodeType != METADATA_NODE || decision.NeedsReload()) return;
    for (const auto* cluster : *requested.witnessHostConfig) {
        const std::string& uuid = cluster->subClusterUuid;
        const std::string& name = cluster->preferredFaultDomainName;
        if (IsIn(present, uuid) &&
            (name.empty() || name == kernel.GetInfoFaultDomain().GetWitnessPreferredFdName(uuid))) {
            continue;
        }
        RefuseFeature(logger, "A metadata node changes its clusters only by leaving them",
                      "another witnessHostConfig on a metadata node");
    }
}

/// A witness that came back to only some of its clusters with another architecture joins the others when it is enabled.
void CheckWitnessReturn(const ConfigInfoEx& requested, const PresentRole& present, const UpdateDecision& decision,
                        const Logger& logger) {
    if (!decision.witnessRefresh || decision.NeedsReload() || !requested.pexaKrennEnabled.IsSet()) return;
    for (const auto* cluster : *requested.witnessHostConfig) {
        if (IsIn(present, cluster->subClusterUuid)) continue;
        RefuseValue(logger, "A witness joins a further cluster only when it is enabled there", "enabled");
    }
}

/// A host in no cluster has nothing to encrypt, and forgets all keys when it joins one.
void CheckEncryption(const ConfigInfoEx& requested, const Logger& logger) {
    if (!requested.encryptionInfo || !requested.encryptionInfo->enabled.GetValueOr(true)) return;
    const char* text = "A host in no cluster can't be encrypted: ask for encryption when it joins one, or later.";
    logger.Log(LEVEL_ERROR, text);
    Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(text);
}

bool IsAnyOn(const Kor::Pexa::Host::DataInTransitEncryptionInfo* info) {
    return info != nullptr && (info->enabled.GetValueOr(false) || info->rekeyInterval.GetValueOr(0) != 0);
}

bool ChangesDataEfficiency(const ConfigInfoEx& requested, const KelmCtl::Pexa::PexaInfo& kernel) {
    const auto& info = requested.dataEfficiencyInfo;
    if (!info) return false;
    const uint32_t mode = kernel.GetDataEfficiencyMode();
    return info->dedupEnabled != (mode == KelmCtl::Pexa::EFFICIENCY_DEDUP) ||
           info->compressionEnabled.GetValueOr(false) != (mode == KelmCtl::Pexa::EFFICIENCY_COMPRESSION);
}

bool MountsDatastore(const ConfigInfoEx& requested, const KelmCtl::Pexa::PexaInfo& kernel) {
    if (!requested.datastoreInfo || !requested.datastoreInfo->datastores) return false;
    const std::vector<HostCtl::Pexa::PexaDatastore> present = kernel.GetInfoDatastore().GetPexaDatastores();
    return std::ranges::any_of(*requested.datastoreInfo->datastores, [&](const auto* wanted) {
        return std::ranges::find(present, wanted->uuid, &HostCtl::Pexa::PexaDatastore::GetUuid) == present.end();
    });
}

/// What only members of a cluster have can't be changed elsewhere. What is as it was read passes.
void CheckMembersSettings(const ConfigInfo& requested, const PresentRole& present, const UpdateDecision& decision,
                          const KelmCtl::Pexa::PexaInfo& kernel, const Logger& logger) {
    const auto refuse = [&](bool isChanged, const char* setting) {
        if (isChanged) RefuseFeature(logger, "The setting is one of a cluster's members", setting);
    };
    const auto* extended = dynamic_cast<const ConfigInfoEx*>(&requested);
    const bool toBeClient = decision.toBeMode == MODE_MODE_COMPUTE;
    const bool isClient = present.mode == MODE_MODE_COMPUTE && !decision.needEnable;
    const bool isWitnessAsked =
        extended != nullptr && extended->witnessHostConfig && !extended->witnessHostConfig->empty();
    if (extended != nullptr && (toBeClient || isClient)) {
        refuse(isWitnessAsked, "witnessHostConfig on a client");
        refuse(extended->encryptionInfo && extended->encryptionInfo->enabled.GetValueOr(true),
               "encryptionInfo on a client");
        refuse(IsAnyOn(extended->dataInTransitEncryptionInfo.Get()), "dataInTransitEncryptionInfo on a client");
        refuse(ChangesDataEfficiency(*extended, kernel), "dataEfficiencyInfo on a client");
    }
    if (toBeClient || (isClient && !decision.needSetMode)) return;
    if (!StaysOutside(requested, present, decision)) return;
    refuse(requested.pexaKrennEnabled.GetValueOr(false) && present.personality != PERSONALITY_KRENN,
           "pexaKrennEnabled on a host in no cluster");
    refuse(requested.faultDomainInfo &&
               requested.faultDomainInfo->name != kernel.GetInfoFaultDomain().GetHostFaultDomain(),
           "faultDomainInfo on a host in no cluster");
    if (extended == nullptr) return;
    CheckEncryption(*extended, logger);
    refuse(isWitnessAsked, "witnessHostConfig on a host in no cluster");
    refuse(IsAnyOn(extended->dataInTransitEncryptionInfo.Get()), "dataInTransitEncryptionInfo on a host in no cluster");
    refuse(extended->remoteDITInfos && std::ranges::any_of(*extended->remoteDITInfos, &IsAnyOn),
           "remoteDITInfos on a host in no cluster");
    refuse(MountsDatastore(*extended, kernel), "datastoreInfo on a host in no cluster");
}

void CheckMode(const ConfigInfoEx& requested, const Logger& logger) {
    const std::string& mode = requested.mode.GetValue();
    if (mode == MODE_MODE_UNKNOWN) RefuseFeature(logger, "Unknown Pexa mode specified", "mode " + mode);
    if (mode != MODE_MODE_NONE && mode != MODE_MODE_COMPUTE && mode != MODE_MODE_STORAGE) {
        logger.Log(LEVEL_ERROR, "Pexa mode: %1 is not valid", mode);
        Ardel::ThrowNotSupported("mode " + mode);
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
        const char* text = "Disabling Druma Client Network mode without disabling Druma is not supported.";
        logger.Log(LEVEL_ERROR, text);
        Ardel::ThrowFaultWithMsg<Ardel::Fault::SystemError>(text);
    }
    if (!needSetMode || (!isStorage && requested.mode.GetValue() == MODE_MODE_STORAGE)) return;
    Pexasvc::MakePexaMessageFault("orvanta.pexa.clustermgmt.reconfig.msg.deconvergednetnotsupported", {})->Raise();
}

}  // namespace

void ValidateConfigInfo(const ConfigInfo& requested, const PresentRole& present, const UpdateDecision& decision,
                        const KelmCtl::Pexa::PexaInfo& kernel, const Logger& logger) {
    if (requested.clusterInfo && requested.clusterInfo->nodeUuid.IsSet()) {
        logger.Log(LEVEL_ERROR, "Error validating inputs: node UUID may not be specified");
        Refuse<Kor::Fault::CannotChangePexaNodeUuid>();
    }
    if (requested.clusterInfo) CheckClusterUuidChange(requested, present, logger);
    if (requested.networkInfo) CheckNetwork(*requested.networkInfo, logger);
    if (requested.storageInfo && requested.storageInfo->diskMapping && !requested.storageInfo->diskMapping->empty()) {
        RefuseValue(logger, "Error validating storage info: 'diskMapping' may not be set", "storageInfo.diskMapping");
    }
    if (requested.faultDomainInfo) CheckFaultDomain(*requested.faultDomainInfo, logger);
    if (decision.needLeave && present.isEnabled && IsHostDecommissioning()) {
        logger.Log(LEVEL_ERROR, "Cannot leave a cluster while host decommissioning is in progress");
        Refuse<Kor::Fault::InvalidState>();
    }
    if (const auto* extended = dynamic_cast<const ConfigInfoEx*>(&requested)) {
        CheckWitness(*extended, present, decision, logger);
        if (present.isEnabled && present.nodeType != DATA_NODE) {
            CheckWitnessRole(*extended, present, decision, kernel, logger);
            CheckWitnessReturn(*extended, present, decision, logger);
        }
        if (decision.needSetMode) CheckMode(*extended, logger);
        if (extended->deconvergedNetConfig && KelmCtl::Pexa::PexaUtil::IsPexaDedicatedNicVornelEnabled()) {
            CheckDeconvergedNetwork(*extended, present, decision.needSetMode, kernel.GetDeconvergedNetwork(), logger);
        }
    }
    if (present.isEnabled && present.nodeType != DATA_NODE && decision.NeedsReload()) {
        CheckWitnessReload(requested, present, logger);
    }
    CheckMembersSettings(requested, present, decision, kernel, logger);
    ChangeKernel(logger, "Error validating Pexa inputs: %1", [&] {
        kernel.ValidateChange(decision.needPersonalityChange, static_cast<uint8_t>(decision.toBeNodePersonality),
                              decision.needLeave, decision.needEnable);
    });
}

}  // namespace Hostsvc
