#include "provider/backend/pexa_manager.h"

#include <functional>

#include "platform/object_framework/values.h"
#include "platform/runtime/log_sinks.h"
#include "platform/runtime/thread.h"
#include "provider/backend/disk_names.h"
#include "provider/testing/host.h"

namespace Pexasvc {
namespace {

using Ardel::MethodFault;
using HostCtl::Lib::Pexa::PexaCtlException;
using HostCtl::Lib::Pexa::PexaExceptionHasPartition;
using HostCtl::Lib::Pexa::PexaStorageException;
using Kor::Host::ScsiDisk;
using Kor::Pexa::Host::ConfigInfo;
using Kor::Pexa::Host::DiskMapping;
using Kor::Pexa::Host::DiskResult;
using Kor::Pexa::Host::DiskResultEx;
using SimulatedHost::Host;
using Welmo::CallGate;
using Welmo::Ref;

class PexaManager : public BackendTest {
protected:
    /// Returns a description of the fault that the operation throws or stores in `fault`. Sets `message` to the text of
    /// the fault's first message.
    static std::string Run(const std::function<void(Ref<MethodFault>& fault)>& operation,
                           std::string* message = nullptr) {
        Ref<MethodFault> fault;
        try {
            operation(fault);
        } catch (const MethodFault::Exception& e) {
            fault = e.GetFault();
        }
        const bool hasMessage = fault && fault->faultMessages;
        if (message != nullptr) *message = hasMessage ? fault->faultMessages->front()->message.GetValueOr("") : "";
        return Describe(fault.Get());
    }
    std::string Add(const std::vector<std::string>& names) {
        return Run([&](auto&) { backend->AddDisks(Disks(names).Get(), "", results); }, &message);
    }
    std::string Initialize(const std::vector<Ref<DiskMapping>>& mappings) {
        return Run([&](auto&) { backend->InitializeDisks(Mappings(mappings).Get(), {}, "", results); }, &message);
    }
    std::string Remove(const std::string& disk, const std::string& mode = "NoAction") {
        return Run([&](auto& fault) { fault = backend->RemoveDisks(disk, mode, {}); });
    }
    std::string RemoveMapping(const Ref<DiskMapping>& mapping) {
        return Run([&](auto& fault) { fault = backend->RemoveDiskMapping(mapping.Get(), "NoAction", "", {}); });
    }
    std::string Unmount(const Ref<DiskMapping>& mapping) {
        return Run([&](auto& fault) { fault = backend->UnmountDiskMapping(mapping.Get(), "NoAction", "User", {}); });
    }

    /// Returns the states of the disks with these names, or of all disks, for example "s1 inUse ok; pexa:... inUse
    /// off".
    std::string Query(const std::vector<std::string>& names = {}) {
        Ref<DiskResults> found;
        backend->QueryDisksForPexa(names, hostDisks, found);
        std::string text;
        for (const DiskResultEx* result : *found) {
            text += (text.empty() ? "" : "; ") + GetCanonicalName(result->disk.Get()) + " " + result->state + " " +
                    result->disk->operationalState->front();
        }
        return text;
    }
    /// Returns the number of disks that QueryDisksForPexa() shows as being in use.
    size_t CountDisksInUse() {
        Ref<DiskResults> found;
        backend->QueryDisksForPexa({}, hostDisks, found);
        size_t count = 0;
        for (const DiskResultEx* result : *found) count += result->state == DiskResult::STATE_INUSE ? 1 : 0;
        return count;
    }
    static size_t CountClaimedDisks() {
        size_t count = 0;
        const auto host = SimulatedHost::World::Get().Read();
        for (const SimulatedHost::Disk& disk : host->disks) count += disk.IsClaimed();
        return count;
    }

    Ref<DiskMapResults> results;
    Ref<HostDisks> hostDisks;
    std::string message;  // the message of the last fault of Add() or Initialize()
};

TEST_F(PexaManager, AddsDisks) {
    SetHost({"s1", "h1", "h2", "h3"});
    EXPECT_EQ(Add({"s1", "h1", "h2", "h3"}), "");
    EXPECT_EQ(Groups(), "s1: h1 h2 h3");
    ASSERT_EQ(results->size(), 1U);
    ASSERT_EQ(results->front()->diskResults->size(), 4U);
    for (const DiskResult* result : *results->front()->diskResults) {
        EXPECT_EQ(result->state, DiskResult::STATE_INUSE);
        EXPECT_EQ(result->pexaUuid.GetValue(), Uuid(GetCanonicalName(result->disk.Get())));
        EXPECT_EQ(result->disk->pexaDiskInfo->pexaUuid, result->pexaUuid.GetValue());
    }
    ChangeHost([](Host& state) { state.disks.push_back({.name = "h4", .size = 400'000'000'000}); });
    EXPECT_EQ(Add({"h4"}), "");
    EXPECT_EQ(Groups(), "s1: h1 h2 h3 h4");

    SetHost({"s1", "f1", "f2"});
    EXPECT_EQ(Add({"s1", "f1", "f2"}), "");
    EXPECT_EQ(Groups(), "s1: f1 f2");
}

TEST_F(PexaManager, LogsUnknownDisksThatItDoesNotAdd) {
    SetHost({"s1", "h1"});
    const Welmo::Test::LogCapture log;
    EXPECT_EQ(Add({"s1", "h8", "h1", "h9"}), "");
    EXPECT_EQ(Groups(), "s1: h1");
    EXPECT_EQ(log.Count("Ignored unknown disks: h8, h9"), 1);
}

TEST_F(PexaManager, AddsOnlyTheGivenDisks) {
    SetHost({"s1", "f1", "h1"});
    EXPECT_EQ(Add({}), "InsufficientDisks");
    EXPECT_EQ(Add({"s1"}), "InsufficientDisks");
    EXPECT_EQ(Add({"s9", "h9"}), "InsufficientDisks");
    EXPECT_EQ(Add({"h1", "h1", "s1"}), "DuplicateDisks h1");
    EXPECT_EQ(Groups(), "");

    SetHost({"h1"});
    EXPECT_EQ(Run([&](auto&) { backend->AddEligibleDisks(""); }), "");
    SetHost({"s1", "h1"});
    EXPECT_EQ(Run([&](auto&) { backend->AddEligibleDisks(""); }), "");
    EXPECT_EQ(Groups(), "s1: h1");
}

TEST_F(PexaManager, ExplainsWhyDisksCantFormAGroup) {
    SetHost({"s1", "s2", "h1", "h2", "h3"}, {{"s1", {"h1"}}});
    ChangeHost([](Host& state) { state.disks.back().partitions = true; });
    const std::string needs = "A disk group needs a cache disk and at least one capacity disk.";
    const auto refuseStates = [](const std::string& states) {
        return "These disks can't form or extend a disk group: " + states +
               ". A new disk group needs a free flash disk as its cache disk, and at least one free capacity disk.";
    };
    const struct {
        std::function<std::string()> run;
        std::string message;
    } cases[] = {
        {[&] { return Add({}); }, "No disks were given."},
        {[&] { return Add({"h9"}); }, refuseStates("h9 is unknown")},
        {[&] { return Add({"s2", "h1", "h3", "h9"}); },
         refuseStates("s2 is a free flash disk, h1 is in use, h3 is ineligible, h9 is unknown")},
        {[&] { return Initialize({}); }, "The disk mappings name no disks. " + needs},
        {[&] { return Initialize({Mapping("s2", {})}); }, "Disk s2 alone can't form a disk group. " + needs},
        {[&] { return Initialize({Mapping("s2", {"h2"}), Mapping("s1", {})}); },
         "The disk mapping of cache disk s1 has no capacity disk. " + needs},
        {[&] {
             SetHost({"h1"});
             return Add({"h1"});
         },
         refuseStates("h1 is a free capacity disk")},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.run(), "InsufficientDisks");
        EXPECT_EQ(message, c.message);
    }
}

TEST_F(PexaManager, ReportsThatTheHostHasReachedItsLimits) {
    SetHost({"s1", "h1", "h2", "h3", "h4", "h5", "h6", "h7", "h8"},
            {{"s1", {"h1", "h2", "h3", "h4", "h5", "h6", "h7"}}});
    EXPECT_EQ(Add({"h8"}), "PexaFault: kor.quayd.pexaDiskOperation.hybridExceed");
}

TEST_F(PexaManager, CreatesTheOtherGroupsIfOneDiskIsRefused) {
    SetHost({"s1", "s2", "s3", "h1", "h2", "h3"});
    CallGate::Fail("PexaInfo.FormatDiskGroup", "h2", [] { throw PexaExceptionHasPartition("refused", "h2"); });
    EXPECT_EQ(Add({"s1", "s2", "s3", "h1", "h2", "h3"}), "DiskHasPartitions h2");
    EXPECT_EQ(Groups(), "s1: h1; s3: h3");
    EXPECT_EQ(Query({"h1", "h2"}), "h1 inUse ok; h2 eligible ok");
}

TEST_F(PexaManager, DoesNotUseDisksOfAGroupThatIsRemovedMeanwhile) {
    SetHost({"s1", "s2", "h1", "h2", "h3", "h4"}, {{"s1", {"h1"}}, {"s2", {"h2"}}});
    auto removeOther = [](std::string_view cacheDisk) {
        ChangeHost([&](Host& state) { SimulatedHost::RemoveGroup(state, cacheDisk == "s1" ? "s2" : "s1"); });
    };
    CallGate::Fail("PexaInfo.FormatDiskGroup", "", removeOther);
    EXPECT_EQ(Add({"h3", "h4"}), "InvalidArgument");
    EXPECT_EQ(CountClaimedDisks(), 3U) << Groups();
}

TEST_F(PexaManager, FormatsOnlyValidMappings) {
    SetHost({"s1", "s2", "h1", "h2"});
    ChangeHost([](Host& state) { state.disks[3].partitions = true; });
    EXPECT_EQ(Initialize({Mapping("s1", {"h1"}), Mapping("s2", {"h1"})}), "DuplicateDisks h1");
    EXPECT_EQ(Initialize({Mapping("h1", {"h2"})}), "InvalidArgument");
    EXPECT_EQ(Initialize({Mapping("pexa:1234", {"h1"})}), "InvalidArgument");
    EXPECT_EQ(Initialize({nullptr}), "InvalidArgument");
    EXPECT_EQ(Groups(), "");
    EXPECT_EQ(Initialize({Mapping("s1", {"h1"}), Mapping("s2", {"h2"})}), "DiskHasPartitions h2");
    EXPECT_EQ(Groups(), "s1: h1");
}

TEST_F(PexaManager, MountsAReturnedGroupWithItsData) {
    SetHost({"s1", "h1", "h2"}, {{"s1", {"h1", "h2"}}});
    const std::string uuid = Uuid("s1");
    ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "s1"); });
    EXPECT_EQ(Groups(), "s1?: h1 h2 (unmounted)");
    EXPECT_EQ(Add({"s1", "h1"}), "InsufficientDisks");
    const Welmo::Test::LogCapture log;
    EXPECT_EQ(Initialize({Mapping("pexa:" + uuid, {"h1", "h2"})}), "SystemError") << "the disk is still missing";
    EXPECT_EQ(log.Count("Error restamping PDL'd PEXA disk mapping: "), 1);

    auto bringBack = [](Host& state) { SimulatedHost::ReturnDisk(state, "s1"); };
    ChangeHost(bringBack);
    EXPECT_EQ(Add({"s1"}), "");
    EXPECT_EQ(Groups(), "s1: h1 h2");
    EXPECT_EQ(Uuid("s1"), uuid) << "the group was formatted";

    ChangeHost([&](Host& state) {
        SimulatedHost::PullDisk(state, "s1");
        bringBack(state);
    });
    EXPECT_EQ(Initialize({Mapping("pexa:" + uuid, {"h1", "h2"})}), "");
    EXPECT_EQ(Groups(), "s1: h1 h2");
    EXPECT_EQ(Uuid("s1"), uuid);
}

TEST_F(PexaManager, AddsNewDisksToAReturnedGroup) {
    SetHost({"s1", "s2", "h1", "h2", "h3", "h4", "h5", "h6", "h7", "h8"}, {{"s1", {"h1"}}});
    const auto comeBack = [](Host& state) {
        SimulatedHost::PullDisk(state, "s1");
        SimulatedHost::ReturnDisk(state, "s1");
    };
    ChangeHost(comeBack);
    EXPECT_EQ(Add({"s1", "h2", "h3", "h4", "h5", "h6", "h7"}), "");
    EXPECT_EQ(Groups(), "s1: h1 h2 h3 h4 h5 h6 h7");
    EXPECT_EQ(results->size(), 2U);
    for (const char* withoutPlace : {"h8", "s2"}) {
        ChangeHost(comeBack);
        EXPECT_EQ(Add({"s1", withoutPlace}), "");
        EXPECT_EQ(Groups(), "s1: h1 h2 h3 h4 h5 h6 h7");
        EXPECT_EQ(results->size(), 1U);
    }
}

TEST_F(PexaManager, DoesNotFormatAReturnedGroupThatIsMountedMeanwhile) {
    SetHost({"s1", "s2", "h1", "h2"}, {{"s1", {"h1"}}, {"s2", {"h2"}}});
    ChangeHost([](Host& state) {
        for (const char* cacheDisk : {"s1", "s2"}) {
            SimulatedHost::PullDisk(state, cacheDisk);
            SimulatedHost::ReturnDisk(state, cacheDisk);
        }
    });
    CallGate::Fail("PexaInfoDisk.RestampDiskGroup", "", [] { ChangeHost(SimulatedHost::MountDisks); });
    EXPECT_EQ(Add({"s1", "s2"}), "");
    EXPECT_EQ(results->size(), 2U);
    EXPECT_EQ(Groups(), "s1: h1; s2: h2");
}

TEST_F(PexaManager, RemovesDisks) {
    SetHost({"s1", "h1", "h2", "h3"}, {{"s1", {"h1", "h2", "h3"}}});
    EXPECT_EQ(Remove("h1"), "");
    const std::string uuid = Uuid("h2");
    ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "h2"); });
    EXPECT_EQ(Query({"pexa:" + uuid}), "pexa:" + uuid + " inUse off");

    CallGate::Reset();
    EXPECT_EQ(Remove("pexa:1234"), "InvalidArgument");
    EXPECT_TRUE(CallGate::Calls().empty()) << "the kernel was called";
    EXPECT_EQ(Remove("pexa:" + uuid), "");
    EXPECT_EQ(Remove("h3"), "DiskIsLastRemainingNonSSD h3");
    EXPECT_EQ(Groups(), "s1: h3");
}

TEST_F(PexaManager, RemovesAndUnmountsOnlyExactMappings) {
    SetHost({"s1", "s2", "h1", "h2", "h3"}, {{"s1", {"h1", "h2"}}, {"s2", {"h3"}}});
    const Ref<MethodFault> fault = backend->RemoveDiskMapping(Mapping("s1", {"h1", "h3"}).Get(), "NoAction", "", {});
    const Ardel::LocalizableMessage& message = *fault->faultMessages->front();
    EXPECT_EQ(message.key, "kor.quayd.pexaDiskOperation.diskMappingNotFound");
    EXPECT_EQ(message.arguments->front()->key, "diskMap");
    EXPECT_EQ(Ardel::NarrowAnyTo<Ardel::Primitive<std::string>>(message.arguments->front()->value.Get())->GetValue(),
              "SSD: s1, Disks: h1, h3");
    EXPECT_EQ(Unmount(Mapping("s1", {"h1"})), "InvalidArgument");
    EXPECT_EQ(RemoveMapping(Mapping("pexa:1234", {"h1"})), "InvalidArgument");
    EXPECT_EQ(Groups(), "s1: h1 h2; s2: h3");
    CallGate::Fail("PexaInfoDisk.QueryDisks", "",
                   [] { ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "h3"); }); });
    EXPECT_EQ(RemoveMapping(Mapping("s2", {"h3"})), "InvalidArgument") << "disk h3 has just been pulled";
    ChangeHost([](Host& state) { SimulatedHost::ReturnDisk(state, "h3"); });

    EXPECT_EQ(Unmount(Mapping("s1", {"h2", "h1"})), "");
    EXPECT_EQ(RemoveMapping(Mapping("s2", {"h3"})), "");
    EXPECT_EQ(Groups(), "s1: h1 h2 (unmounted)");

    const std::string uuid = Uuid("s1");
    ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "s1"); });
    EXPECT_EQ(RemoveMapping(Mapping("pexa:" + uuid, {"h1", "h2"})), "");
    EXPECT_EQ(Groups(), "");
}

TEST_F(PexaManager, TriesToUnmountEveryMapping) {
    SetHost({"s1", "s2", "s3", "h1", "h2", "h3"}, {{"s1", {"h1"}}, {"s2", {"h2"}}, {"s3", {"h3"}}});
    auto unmount = [&](const std::vector<Ref<DiskMapping>>& mappings) {
        return Run([&](auto&) { backend->UnmountDiskMappings(Mappings(mappings).Get(), "", results); });
    };
    CallGate::Fail("PexaInfo.UnmountDiskGroupByCacheName", "s1", [] { throw PexaStorageException("refused", "s1"); });
    EXPECT_EQ(unmount({Mapping("s1", {"h1"}), Mapping("s2", {"h2"}), Mapping("s2", {"h9"})}),
              "PexaFault: ardl.fault.SystemError");
    EXPECT_EQ(Groups(), "s1: h1; s2: h2 (unmounted); s3: h3");
    EXPECT_EQ(unmount({Mapping("s1", {"h1"}), Mapping("s3", {"h3"})}), "");
    EXPECT_EQ(results->size(), 2U);
    EXPECT_EQ(Groups(), "s1: h1 (unmounted); s2: h2 (unmounted); s3: h3 (unmounted)");
}

TEST_F(PexaManager, ReturnsTheCurrentStateOfDisks) {
    SetHost({"s1", "h1", "h2"}, {{"s1", {"h1"}}});
    EXPECT_EQ(Query(), "s1 inUse ok; h1 inUse ok; h2 eligible ok");
    Ref<DiskResults> found;
    backend->QueryDisksForPexa({"s1"}, hostDisks, found);
    EXPECT_EQ(Describe(found->front()->storagePoolDiskError.Get()), "PexaFault: kor.quayd.pexaDiskOperation.inUseByDG");

    const std::string uuid = Uuid("h1");
    ChangeHost([](Host& state) {
        SimulatedHost::PullDisk(state, "h1");
        state.disks.push_back({.name = "f3", .size = 400'000'000'000, .ssd = true, .capacityFlash = true});
    });
    EXPECT_EQ(Query(), "s1 inUse ok; pexa:" + uuid + " inUse off; h2 eligible ok; f3 eligible ok");

    CallGate::Reset();
    Query();
    EXPECT_EQ(CallGate::Calls().size(), 2U) << "the host agent was called again";
    hostDisks = nullptr;
    CallGate::Fail("HostAgent.GetStorageDeviceInfo", "", [] { throw Welmo::ConnectionException("gone"); });
    const Welmo::Test::LogCapture log;
    EXPECT_THROW(Query(), Ardel::Fault::SystemError::Exception);
    EXPECT_EQ(log.Find("Cannot marshal DiskResult due to").text, "Cannot marshal DiskResult due to gone");
    CallGate::Fail("PexaInfoDisk.QueryDisks", "", [] { throw PexaCtlException("refused"); });
    EXPECT_THROW(Query(), PexaCtlException);
}

TEST_F(PexaManager, ReturnsTheDiskGroupsOfTheHost) {
    SetHost({"s1", "s2", "h1", "h2", "h3"}, {{"s1", {"h1", "h2"}}, {"s2", {"h3"}}});
    const std::string uuid = Uuid("h2");
    ChangeHost([](Host& state) {
        SimulatedHost::PullDisk(state, "h2");
        SimulatedHost::UnmountGroup(state, "s2");
    });
    Ref<ConfigInfo::StorageInfo> info;
    bool needCacheRefresh = true;
    auto read = [&](HostDisks* disks) {
        backend->GetStorageInfo(disks, info, needCacheRefresh);
        std::string text;
        for (const auto* entry : *info->diskMapInfo) {
            text += (text.empty() ? "" : "; ") + GetCanonicalName(entry->mapping->ssd.Get()) + ":";
            for (const ScsiDisk* disk : *entry->mapping->nonSsd) {
                text += " " + GetCanonicalName(disk) + "=" + disk->operationalState->front();
            }
            if (!entry->isMounted) text += " (unmounted)";
        }
        return text;
    };
    const std::string expected = "s1: h1=ok pexa:" + uuid + "=error; s2: h3=off (unmounted)";
    EXPECT_EQ(read(nullptr), expected);
    EXPECT_FALSE(needCacheRefresh);
    EXPECT_EQ(info->diskMapping->size(), 2U);
    EXPECT_EQ(info->diskMapping->front()->ssd->pexaDiskInfo->pexaUuid, Uuid("s1"));

    const Ref<HostDisks> given = Disks({"s1", "s2", "h1", "h3"});
    EXPECT_EQ(read(given.Get()), expected);
    EXPECT_EQ((*given)[3]->operationalState->front(), "ok") << "the caller's disk was changed";

    EXPECT_EQ(read(Disks({"s1", "h3"}).Get()), "s1: pexa:" + Uuid("h1") + "=error pexa:" + uuid + "=error");
    EXPECT_FALSE(needCacheRefresh) << "disks that the host agent doesn't list made the result incomplete";
    CallGate::Reset();
    EXPECT_EQ(read(Disks({}).Get()), "");
    EXPECT_TRUE(needCacheRefresh);
    const std::vector<std::string> calls = CallGate::Calls();
    EXPECT_EQ(std::count(calls.begin(), calls.end(), "HostAgent.GetStorageDeviceInfo"), 0)
        << "the host agent was called, but callers that pass disks may hold a lock";
    for (const char* call :
         {"PexaUtil.GetPexaDisks", "PexaInfoDisk.ListDiskMappings", "HostAgent.GetStorageDeviceInfo"}) {
        SCOPED_TRACE(call);
        CallGate::Fail(call, "", [] { throw PexaCtlException("refused"); });
        EXPECT_EQ(read(nullptr), "");
        EXPECT_TRUE(needCacheRefresh);
    }
    SetHost({"s1"});
    EXPECT_EQ(read(nullptr), "");
    EXPECT_FALSE(needCacheRefresh);
}

TEST_F(PexaManager, ReturnsThePartsOfTheConfigurationThatCanBeRead) {
    Ref<Kor::Pexa::Host::ConfigInfoEx> info;
    CallGate::Fail("PexaInfoCluster.GetClusterInfoDetailed", "", [] { throw PexaCtlException("refused"); });
    backend->GetConfigInfoEx(info);
    EXPECT_FALSE(info->clusterInfo);
    EXPECT_TRUE(info->networkInfo);
    EXPECT_TRUE(info->faultDomainInfo);

    ChangeHost([](Host& state) { state.mode = "Mode_Compute"; });
    backend->GetConfigInfoEx(info);
    EXPECT_EQ(info->clusterInfo->nodeUuid.GetValue(), SimulatedHost::World::Get().Read()->nodeUuid);
    EXPECT_FALSE(info->enabled.GetValue());
}

TEST_F(PexaManager, MountsGroupsWhenTheirDisksReturn) {
    SetHost({"s1", "h1"}, {{"s1", {"h1"}}});
    EXPECT_TRUE(backend->ClaimUnmountedDiskgroup());
    ChangeHost([](Host& state) { SimulatedHost::PullDisk(state, "s1"); });
    EXPECT_FALSE(backend->ClaimUnmountedDiskgroup());
    ChangeHost([](Host& state) { SimulatedHost::ReturnDisk(state, "s1"); });
    CallGate::Fail("PexaInfoDisk.ClaimUnmountedDiskgroup", "", [] { throw PexaCtlException("refused"); });
    EXPECT_FALSE(backend->ClaimUnmountedDiskgroup());
    EXPECT_TRUE(backend->ClaimUnmountedDiskgroup());
    EXPECT_EQ(Groups(), "s1: h1");
}

TEST_F(PexaManager, ChangesDisksOneOperationAtATime) {
    SetHost({"s1", "s2", "h1", "h2", "h3", "h4"}, {{"s1", {"h1", "h2", "h3"}}});
    auto runDuringRemoval = [&](const std::string& disk, int64_t seconds, const std::function<std::string()>& run) {
        ChangeHost([&](Host& state) { state.evacuationSeconds = seconds; });
        Welmo::System::Thread removal("removal", [&] { EXPECT_EQ(Remove(disk, "EvacuateAllData"), ""); });
        Welmo::Test::SimulatedClock::Settle();
        const std::string fault = run();
        removal.Join();
        return fault;
    };
    EXPECT_EQ(runDuringRemoval("h1", 241, [&] { return Add({"s2", "h4"}); }), "Timedout");
    EXPECT_TRUE(message.starts_with("The operation had to wait too long for another change to this host's disks"));
    EXPECT_EQ(Groups(), "s1: h2 h3");
    EXPECT_EQ(runDuringRemoval("h2", 239, [&] { return Add({"s2", "h4"}); }), "");
    EXPECT_EQ(Groups(), "s1: h3; s2: h4");

    SetHost({"s1", "s2", "s3", "h1", "h2", "h3", "h4"}, {{"s1", {"h1", "h2"}}});
    EXPECT_EQ(runDuringRemoval("h1", 241, [&] { return Initialize({Mapping("s2", {"h3"}), Mapping("s3", {"h4"})}); }),
              "Timedout");
    EXPECT_EQ(Groups(), "s1: h2");
}

/// Runs each operation once without a failure. Then repeats it for each platform call that it has made, and lets only
/// that call fail.
TEST_F(PexaManager, StaysConsistentIfAPlatformCallFails) {
    const std::vector<std::string> disks{"s1", "s2", "h1", "h2", "h3"};
    const struct {
        const char* name;
        std::vector<SimulatedHost::DiskGroup> groups;
        std::function<std::string()> run;
    } operations[] = {
        {"add", {}, [&] { return Add(disks); }},
        {"mount a returned group", {{"s1", {"h1", "h2"}}}, [&] { return Add({"s1"}); }},
        {"remove a disk", {{"s1", {"h1", "h2"}}}, [&] { return Remove("h1"); }},
        {"remove a mapping", {{"s1", {"h1", "h2"}}}, [&] { return RemoveMapping(Mapping("s1", {"h1", "h2"})); }},
        {"unmount", {{"s1", {"h1", "h2"}}}, [&] { return Unmount(Mapping("s1", {"h1", "h2"})); }},
    };
    for (const auto& operation : operations) {
        auto prepare = [&] {
            CallGate::Reset();
            SetHost(disks, operation.groups);
            if (operation.name == std::string("mount a returned group")) {
                ChangeHost([](Host& state) { SimulatedHost::UnmountGroup(state, "s1"); });
            }
        };
        prepare();
        const std::string before = Groups();
        EXPECT_EQ(operation.run(), "") << operation.name;
        const std::string after = Groups();
        const std::vector<std::string> calls = CallGate::Calls();
        EXPECT_NE(before, after);
        for (size_t i = 0; i < calls.size(); i++) {
            SCOPED_TRACE(std::string(operation.name) + ", failing " + calls[i]);
            prepare();
            CallGate::Fail("", "", [] { throw PexaStorageException("refused", "a disk"); }, static_cast<int>(i));
            const std::string fault = operation.run();
            CallGate::Reset();
            if (fault.empty()) {
                EXPECT_EQ(Groups(), after);
            }
            EXPECT_EQ(CountDisksInUse(), CountClaimedDisks());
            if (Groups() != after) {
                EXPECT_EQ(operation.run(), "") << "after " << fault;
                EXPECT_EQ(CountDisksInUse(), CountClaimedDisks());
            }
        }
    }
}

}  // namespace
}  // namespace Pexasvc
