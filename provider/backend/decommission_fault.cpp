/*
 * Picks a fault for the status with which a decommissioning ended. Several branches get a
 * PexaFault with one message from MakePexaMessageFault(), while an aborted run and a bad parameter
 * get fault types of their own.
 */
#include "provider/backend/decommission_fault.h"

#include "platform/object_framework/base_faults.h"
#include "provider/backend/disk_faults.h"
#include "provider/util/kernel_status.h"

namespace Hostsvc {

using Ardel::MethodFault;
using Welmo::Ref;

namespace {

// Puts the prefix before the name, so "noResources" becomes the key
// "kor.quayd.pexaDecommissioning.noResources".
Ref<MethodFault> MakeMessageFault(const char* name) {
    return Pexasvc::MakePexaMessageFault(std::string("kor.quayd.pexaDecommissioning.") + name);
}

}  // namespace

void MakeDecommissionFault(KELM_ReturnStatus status, Ref<MethodFault>& fault) {
    switch (static_cast<std::uint32_t>(status)) {
        case KELM_OK:
            return;
        case KELM_BUSY:
        case KELM_ALREADY_IN_PROGRESS:
            fault = MakeMessageFault("concurrentDecom");
            return;
        case KELM_IO_ERROR:
            fault = MakeMessageFault("networkPartitionError");
            return;
        case KELM_NO_RESOURCES:
            fault = MakeMessageFault("noResources");
            return;
        case KELM_PERMISSION_DENIED:
            fault = MakeMessageFault("objectInaccessible");
            return;
        case KELM_ABORTED:
            fault = new Ardel::Fault::RequestCanceled;
            // Takes the messages from a temporary PexaFault, so callers get the key and still see
            // the type RequestCanceled.
            fault->faultMessages = MakeMessageFault("canceledAborted")->faultMessages;
            return;
        case KELM_BAD_PARAM:
            fault = Ardel::MakeSystemError(KelmStatusToString(status));
            fault->faultCause = new Ardel::Fault::InvalidArgument;
            return;
        default:
            fault = MakeMessageFault("generalError");
            // front() is valid because MakeMessageFault() adds exactly one message. The status
            // text distinguishes the statuses that share this key.
            fault->faultMessages->front()->message = std::string(KelmStatusToString(status));
    }
}

}  // namespace Hostsvc
