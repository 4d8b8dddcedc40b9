#include "platform/kernel_control/decommission.h"

#include "platform/kernel_control/exceptions.h"
#include "platform/kernel_control/operation.h"

using HostCtl::Lib::Pexa::PexaCtlException;

KELM_ReturnStatus PexaWhatIf_Decom(uint64_t, const PEXAUUID*, void*) { return KELM_NOT_SUPPORTED; }
void PexaWhatIf_DecomDestroy(void*) {}

namespace KelmCtl::Pexa {

namespace {
[[noreturn]] void Refuse() { throw PexaCtlException("This kernel takes nothing out of service"); }
}  // namespace

bool PexaUtil::FindDiskDecommEntryWithoutUuid(QuilmDecomStateEntry&, bool) {
    EnterGate("PexaUtil.FindDiskDecommEntryWithoutUuid");
    return false;
}
void PexaUtil::DeleteDiskDecomEntry(const std::string&) { Refuse(); }
void PexaUtil::RecordOpIdOnDecommission(QuilmDecomStateEntry&) { Refuse(); }
bool PexaUtil::ParseAuditReport(const std::string&, uint32_t&, uint32_t&, uint32_t&, std::string&) { Refuse(); }
void PexaUtil::UpdateDecomEntryForClusters(const QUILMEntryHeader&, const std::vector<std::string>&) { Refuse(); }
KELM_ReturnStatus PexaUtil::WitnessUpdateDecomState(QuilmDecomStateEntry&, QUILMEntryHeader&) { Refuse(); }
uint32_t PexaUtil::GetMaxDiskVersionInCluster() { Refuse(); }
uint32_t PexaUtil::GetPexaFormatVersionForCluster() { Refuse(); }
bool PexaUtil::IsPexaFeatureEnabled(int) { Refuse(); }
void PexaUtil::OnPexaHostEnterMaintenanceMode(size_t) { Refuse(); }

}  // namespace KelmCtl::Pexa
