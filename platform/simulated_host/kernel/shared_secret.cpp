#include "platform/kernel_control/shared_secret.h"

#include "platform/simulated_host/kernel/operation.h"
#include "platform/simulated_host/secrets.h"

std::string KelmCtl::Pexa::PexaUtil::FetchPexaSharedSecret(bool) {
    EnterGate("PexaUtil.FetchPexaSharedSecret");
    return SimulatedHost::GetSecret("sharedSecret");
}
