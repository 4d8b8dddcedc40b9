#include "platform/kernel_control/shared_secret.h"

#include "platform/kernel_control/operation.h"
#include "platform/simulated_host/secrets.h"

std::string KelmCtl::Pexa::PexaUtil::FetchPexaSharedSecret(bool) {
    EnterGate("PexaUtil.FetchPexaSharedSecret");
    return SimulatedHost::GetSecret("sharedSecret");
}
