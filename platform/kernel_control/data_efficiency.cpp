#include "platform/kernel_control/data_efficiency.h"

#include "platform/kernel_control/exceptions.h"
#include "platform/kernel_control/operation.h"

namespace KelmCtl::Pexa {

void PexaUtilDataEfficiency::CreateDedupStore(const std::string&, const std::string&) {
    EnterGate("PexaUtilDataEfficiency.CreateDedupStore");
    throw HostCtl::Lib::Pexa::PexaCtlException("The host is in no storage cluster");
}

}  // namespace KelmCtl::Pexa
