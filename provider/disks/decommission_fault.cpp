#include "provider/disks/decommission_fault.h"

#include "platform/object_framework/values.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using Ardel::MethodFault;
using Welmo::Ref;

namespace {

template <class Fault>
Ref<MethodFault> MakeFault(const char* name) {
    const Ref<Ardel::LocalizableMessage> message(new Ardel::LocalizableMessage);
    message->key = std::string("kor.quayd.pexaDecommissioning.") + name;
    const Ref<Fault> fault(new Fault);
    fault->GetFaultMessages()->push_back(message);
    return fault;
}

}  // namespace

void MakeDecommissionFault(KELM_ReturnStatus status, Ref<MethodFault>& fault) {
    using Kor::Fault::PexaFault;
    switch (static_cast<std::uint32_t>(status)) {
        case 0:
            return;
        case 0xbad0004:
        case 0xbad00da:
            fault = MakeFault<PexaFault>("concurrentDecom");
            return;
        case 0xbad000a:
            fault = MakeFault<PexaFault>("networkPartitionError");
            return;
        case 0xbad0017:
            fault = MakeFault<PexaFault>("noResources");
            return;
        case 0xbad005a:
            fault = MakeFault<PexaFault>("objectInaccessible");
            return;
        case 0xbad00e0:
            fault = MakeFault<Ardel::Fault::RequestCanceled>("canceledAborted");
            return;
        case 0xbad0007: {
            const Ref<Ardel::Fault::SystemError> error(new Ardel::Fault::SystemError);
            error->reason = KelmStatusToString(status);
            error->faultCause = new Ardel::Fault::InvalidArgument;
            fault = error;
            return;
        }
        default:
            fault = MakeFault<PexaFault>("generalError");
    }
}

}  // namespace Hostsvc
