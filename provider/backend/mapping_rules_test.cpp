#include "provider/backend/mapping_rules.h"

#include <gtest/gtest.h>

#include "provider/backend/disk_faults.h"
#include "provider/testing/host.h"

namespace Pexasvc {
namespace {

using Ardel::MethodFault;
using HostCtl::Pexa::DiskGroupRecord;
using HostCtl::Pexa::PexaDiskRecord;
using Kor::Pexa::Host::DiskMapping;
using Welmo::Ref;

const std::string kUuid = "d0000001-0000-0000-0000-000000000001";

/// Creates a disk with this name, or without a name if `name` is empty. Disks whose names begin with "s" or "pexa:" are
/// flash disks.
Ref<Kor::Host::ScsiDisk> Disk(const std::string& name) {
    Ref<Kor::Host::ScsiDisk> disk(new Kor::Host::ScsiDisk);
    if (!name.empty()) disk->canonicalName = name;
    disk->ssd = name.empty() || name[0] == 's' || name[0] == 'p';
    return disk;
}

Ref<DiskMapping> Mapping(const std::string& cacheDisk, const std::vector<std::string>& capacityDisks) {
    Ref<DiskMapping> mapping(new DiskMapping);
    mapping->ssd = Disk(cacheDisk);
    for (const std::string& name : capacityDisks) mapping->GetNonSsd()->push_back(Disk(name));
    return mapping;
}

PexaDiskRecord Record(const std::string& name, int state, int reason = 0) {
    PexaDiskRecord record;
    record.name = name;
    record.state = state;
    record.reason = reason;
    return record;
}

/// Returns the type of the fault and its disk, for example "DuplicateDisks h1".
std::string Describe(const MethodFault* fault) {
    if (fault == nullptr) return "";
    std::string text = GetTypeName(*fault);
    if (const auto* diskFault = dynamic_cast<const Kor::Fault::PexaDiskFault*>(fault)) {
        text += " " + diskFault->device.GetValueOr("");
    }
    return text;
}

TEST(ValidateDiskMapping, RejectsInvalidMappings) {
    PexaDiskRecord lost = Record("", PexaDiskRecord::IN_USE, PexaDiskRecord::OFF);
    lost.pexaUuid = kUuid;
    const DiskRecordList records{
        Record("s1", PexaDiskRecord::ELIGIBLE),
        Record("h1", PexaDiskRecord::ELIGIBLE),
        Record("h2", PexaDiskRecord::IN_USE),
        Record("h3", PexaDiskRecord::INELIGIBLE, PexaDiskRecord::HAS_PARTITIONS),
        Record("h4", PexaDiskRecord::INELIGIBLE, 7),
        lost,
    };
    struct Case {
        const char* name;
        Ref<DiskMapping> mapping;
        const char* fault;
    };
    for (const Case& c : {
             Case{"free disks", Mapping("s1", {"h1"}), ""},
             Case{"a free disk and a disk in use", Mapping("s1", {"h1", "h2"}), ""},
             Case{"a disk that is ineligible for a reason without a fault", Mapping("s1", {"h4"}), ""},
             Case{"a lost cache disk", Mapping("pexa:" + kUuid, {"h1"}), ""},
             Case{"no disks", new DiskMapping, "InsufficientDisks "},
             Case{"the same disk twice", Mapping("s1", {"h1", "h1"}), "DuplicateDisks h1"},
             Case{"no capacity disk", Mapping("s1", {""}), "InsufficientDisks "},
             Case{"a hard disk as cache disk", Mapping("h1", {"h2"}), "InvalidArgument"},
             Case{"a cache disk without a name", Mapping("", {"h1", "h2"}), "InvalidArgument"},
             Case{"an unknown disk", Mapping("s1", {"h1", "h9"}), "PexaDiskFault h9"},
             Case{"an unknown lost disk", Mapping("pexa:x" + kUuid.substr(1), {"h1"}),
                  "PexaDiskFault pexa:x0000001-0000-0000-0000-000000000001"},
             Case{"a lost disk without its uuid", Mapping("pexa:1234", {"h1"}), "InvalidArgument"},
             Case{"an ineligible disk", Mapping("s1", {"h1", "h3"}), "DiskHasPartitions h3"},
         }) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(Describe(ValidateDiskMapping(*c.mapping, records).Get()), c.fault);
    }
    EXPECT_EQ(Describe(ValidateDiskMapping(*Mapping("s1", {"h1"}), {}).Get()), "PexaDiskFault s1")
        << "disks without a record were accepted";
}

TEST(CheckDiskUniqueness, RejectsDuplicateOrInsufficientDisks) {
    auto check = [](const std::vector<Ref<DiskMapping>>& given) -> std::string {
        Ardel::DataArray<DiskMapping> mappings;
        for (const Ref<DiskMapping>& mapping : given) mappings.push_back(mapping);
        try {
            CheckDiskUniqueness(mappings);
            return "";
        } catch (const MethodFault::Exception& e) {
            return Describe(e.GetFault());
        }
    };
    EXPECT_EQ(check({Mapping("s1", {"h1"}), Mapping("s2", {"h2"})}), "");
    EXPECT_EQ(check({Mapping("s1", {"h1"}), Mapping("s2", {"h1"})}), "DuplicateDisks h1");
    EXPECT_EQ(check({Mapping("s1", {})}), "InsufficientDisks ");
    EXPECT_EQ(check({}), "InsufficientDisks ");
}

TEST(IsExistingDiskMapping, RequiresExactlyTheDisksOfAGroup) {
    DiskGroupRecord group;
    group.cacheDiskName = "s1";
    group.capacityDisks = {{"h1", "u1"}, {"", kUuid}};
    const DiskGroupList groups{group};
    EXPECT_TRUE(IsExistingDiskMapping(*Mapping("s1", {"pexa:" + kUuid, "h1"}), groups));
    EXPECT_FALSE(IsExistingDiskMapping(*Mapping("s2", {"pexa:" + kUuid, "h1"}), groups));
    EXPECT_FALSE(IsExistingDiskMapping(*Mapping("s1", {"h1"}), groups));
    EXPECT_FALSE(IsExistingDiskMapping(*Mapping("s1", {"h1", "h1"}), groups));
    EXPECT_FALSE(IsExistingDiskMapping(*Mapping("s1", {}), groups));
}

}  // namespace
}  // namespace Pexasvc
