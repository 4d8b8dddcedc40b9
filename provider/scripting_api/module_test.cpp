// Tests the import of the module by a script outside the daemon.
#include <gtest/gtest.h>

#include <fstream>

#include "platform/interpreter_bridge/test_interpreter.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/runtime/call_gate.h"
#include "platform/runtime/testing/root_folder.h"

PyMODINIT_FUNC PyInit_PyPexaMOProvider();

namespace PyPexa {
namespace {

TEST(Module, CanBeImportedAfterAFailedImport) {
    const Welmo::Test::RootFolder root;
    const char* const config = "/etc/orvanta/pexa/pexamgmt-config.xml";
    Welmo::System::CreateFolderOf(config);
    std::ofstream(Welmo::System::RealPath(config)) << "<config/>";
    PyImport_AppendInittab("PyPexaMOProvider", &PyInit_PyPexaMOProvider);
    PyCppArdel::TestInterpreter python;
    Welmo::CallGate::Fail("PexaInfoDisk.SetWipeStoragePoolDisksCallback", "",
                          [] { throw HostCtl::Lib::Pexa::PexaCtlException("refused"); });
    python.Run(
        "try:\n  import PyPexaMOProvider\n"
        "except RuntimeError as error:\n  failure = str(error)\n"
        "import PyPexaMOProvider as provider\n"
        "status = provider.QueryHostStatus()\n");
    EXPECT_TRUE(python.IsTrue("failure == 'PexaCtlException: refused'"));
}

}  // namespace
}  // namespace PyPexa
