// What the storage kernel answers without its information object.
#pragma once

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "platform/kernel_control/records.h"

struct QuilmDecomStateEntry;

/// Opens and closes the storage product's object library. 0: done.
int ObjLib_Init();
void ObjLib_Exit();

namespace KelmCtl::Pexa {

/// All operations throw PexaCtlException, except those that only look at their arguments.
class PexaUtil {
public:
#define SWITCH(name) static bool name();
#include "platform/kernel_control/switches.def"
#undef SWITCH

    /// The library's own lines go to this function from now on, up to the given level. False: refused.
    static bool InitLibLogger(void (*log)(int level, const char* text), int level);
    /// 8-4-4-4-12 hexadecimal digits.
    static bool IsValidUuid(const std::string& text);
    static bool IsDiskTypeMultiTierVDisk(HostCtl::Pexa::DiskType type);

    /// The present disks that the product uses. Type 1 stands for disk groups; the flag has no effect.
    static std::vector<std::shared_ptr<HostCtl::Pexa::PexaDiskLun>> GetPexaDisks(int type, bool flag);
    static std::string GetNodeUuid();
    /// 0 data node, 1 witness, 2 metadata node.
    static uint32_t GetNodeType();
    static void GetWitnessNodesFromQuilm(std::set<std::string>& nodeUuids);
    /// This host's disk decommission. False: there is none, and the entry is untouched.
    static bool FindDiskDecommEntryWithoutUuid(QuilmDecomStateEntry& entry, bool flag);

    /// How long the kernel waits for devices that this process opens.
    static void SetOpenDeviceTimeout(int processId, int milliseconds);
    static void ResetMatchInUseDiskOption();
    static void OnPexaSystemRefresh();

    /// Asks the management daemon to stop, and returns at once.
    static void StopPexaMgmtDaemon();
};

}  // namespace KelmCtl::Pexa
