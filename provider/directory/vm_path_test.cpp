#include <gtest/gtest.h>

#include <filesystem>

#include "platform/base_types/faults.h"
#include "platform/object_framework/base_faults.h"
#include "platform/runtime/application.h"
#include "platform/runtime/testing/root_folder.h"
#include "provider/directory/quilm_util.h"

using PexaQuilmUtil::QuilmUtil;

namespace {

const std::string kHome = "52ab0000-0000-0000-0000-00000000000f";

class VmPathTest : public testing::Test {
protected:
    VmPathTest() {
        Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
        const std::filesystem::path volumes = Welmo::System::RealPath("/bvfs/volumes");
        std::filesystem::create_directories(volumes / "pexa:52ab");
        std::filesystem::create_symlink("pexa:52ab", volumes / "ds1");
        std::filesystem::create_symlink("local:1", volumes / "other");
        std::filesystem::create_symlink("pexa:52ab", volumes / ".." / "x");
    }

    /// Returns the function's result, or the invalid value that its fault reports.
    template <class Function>
    static std::string Try(const Function& function) {
        try {
            return function();
        } catch (const Ardel::Fault::InvalidArgument::Exception& e) {
            return dynamic_cast<Ardel::Fault::InvalidArgument&>(*e.GetFault()).invalidProperty.GetValueOr("?");
        } catch (const Kor::Fault::InvalidDatastore::Exception& e) {
            return "no datastore " + dynamic_cast<Kor::Fault::InvalidDatastore&>(*e.GetFault()).name.GetValueOr("?");
        }
    }
    static std::string Resolve(const std::string& vmId) {
        return Try([&] { return QuilmUtil().ResolveVmPath(vmId, {"pexa:1", "pexa:52ab"}); });
    }

    const Welmo::Test::RootFolder root;
};

TEST_F(VmPathTest, FindsTheHomeDirectoryOnAStorageDatastore) {
    struct Case {
        std::string vmId;
        std::string home;
    };
    for (const Case& c : {
             Case{"[ds1] vm1/vm1.zelt", "vm1"},
             {"[ds1]vm1/vm1.zelt", "vm1"},
             {"[ds1] vm1/sub/x.zelt", "vm1"},
             {"[] /bvfs/volumes/pexa:52ab/vm1/vm1.zelt", "vm1"},
             {"[] /bvfs/volumes/pexa:52/vm1/vm1.zelt", "no datastore /bvfs/volumes/pexa:52"},
             {"[] /bvfs/volumes/ds1/vm1/vm1.zelt", "no datastore /bvfs/volumes/ds1"},
             {"[pexa:52ab] vm1/vm1.zelt", "no datastore pexa:52ab"},  // this is an identifier, not a name
             {"[other] vm1/vm1.zelt", "no datastore other"},
             {"[missing] vm1/vm1.zelt", "no datastore missing"},
             {"[../x] vm1/vm1.zelt", "no datastore ../x"},
             {"[..] vm1/vm1.zelt", "no datastore .."},
         }) {
        EXPECT_EQ(Resolve(c.vmId), c.home) << c.vmId;
    }
    for (const std::string& vmId :
         {std::string("[ds1] vm1/vm1.txt"), std::string("[ds1] /vm1.zelt"), std::string("ds1/vm1.zelt"), std::string(),
          std::string("x\n[ds1] vm1/vm1.zelt"), std::string("[ds1] vm1/vm1.zelt\nx"),
          "[ds1] " + std::string(50'000, 'a'), "[ds1] a/" + std::string(50'000, 'a'),
          "[] /bvfs/volumes/" + std::string(50'000, '/')}) {
        EXPECT_EQ(Resolve(vmId), "Malformed VMID: '" + vmId + "'");
    }
}

TEST_F(VmPathTest, MapsAVirtualMachineToItsObject) {
    const auto map = [](const std::string& vmId) {
        return Try([&] { return PexaUuidToText(QuilmUtil().MapVmId(vmId, {"pexa:52ab"})); });
    };
    EXPECT_EQ(map("[ds1] " + kHome + "/vm1.zelt"), kHome);
    for (const std::string& home : {std::string("vm1"), kHome + "x", kHome.substr(0, 35)}) {
        const std::string vmId = "[ds1] " + home + "/vm1.zelt";
        EXPECT_EQ(map(vmId), "Invalid VMID: " + vmId);
    }
}

}  // namespace
