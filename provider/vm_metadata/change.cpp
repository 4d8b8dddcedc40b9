/*
 * Changes or removes the metadata stored with the objects of virtual machines. Both public
 * functions keep the object library open while they run, collect objects in an ObjLibInputs, and
 * apply them with one library call that yields a result per object. UpdateMetadata() makes such a
 * call for each input, so the results of earlier inputs remain when a later one is invalid.
 * ClearMetadata() first collects all machines from the cluster's directory and then makes a single
 * call.
 */
#include "provider/vm_metadata/change.h"

#include <algorithm>
#include <cerrno>
#include <memory>
#include <vector>

#include "platform/base_types/faults.h"
#include "platform/kernel_control/exceptions.h"
#include "platform/kernel_control/info_datastore.h"
#include "platform/kernel_control/object_library.h"
#include "platform/kernel_control/uuids.h"
#include "platform/object_framework/base_faults.h"
#include "provider/directory/object_state.h"
#include "provider/directory/quilm_util.h"
#include "provider/util/kernel_status.h"

namespace Pexa::PyQuilmUtil {

using Kor::Vm::MetadataManager::VmMetadataInput;
using Welmo::Ref;
using Welmo::Service::Logger;

namespace {

using Ardel::Fault::SystemError;

/// Opens the object library, and closes it again when this object is destroyed.
class MDUtil {
public:
    // A failure to open isn't thrown here. It is only remembered, so that the destructor closes
    // the library just when opening succeeded.
    MDUtil() : _isOpen(ObjLib_Init() == 0) {}
    ~MDUtil() {
        if (_isOpen) ObjLib_Exit();
    }
    // A copy would close the library a second time.
    MDUtil(const MDUtil&) = delete;
    MDUtil& operator=(const MDUtil&) = delete;

private:
    const bool _isOpen;  // false if opening failed; all later calls of the library fail with the reason
};

// Converts the result for one object to a fault, or to null if it succeeded. The upper 16 bits are
// read as an errno value only for system errors. For example, a system error with ENOENT in these
// bits becomes NotFound. For other types, `code` stays 0 and matches no errno value below.
Ref<Ardel::MethodFault> MakeFault(ObjLibError result, const std::string& vmId) {
    const int type = ObjLib_GetErrorType(result);
    const auto code = type == OBJLIB_ERROR_SYSTEM ? static_cast<int>(result >> 16) : 0;
    if (type == OBJLIB_SUCCESS) return nullptr;
    // A timeout can arrive as the library's own error type or as a system error with ETIMEDOUT.
    if (type == OBJLIB_ERROR_TIMEOUT || code == ETIMEDOUT) {
        return Ardel::MakeFaultWithMsg<Kor::Fault::Timedout>("The metadata of " + vmId +
                                                             " could not be changed in time. Try again.");
    }
    if (code == ENOENT) return new Kor::Fault::NotFound;
    return new Kor::Fault::VmMetadataOpFailedRetry;
}

/// A list of objects whose metadata is changed or removed by one call of the object library.
class ObjLibInputs {
public:
    /// Adds the object of a virtual machine. If `metadata` is null, the object's metadata will be removed.
    void Add(const PEXAUUID& object, const std::string& vmId, const std::string* metadata) {
        // `values` starts as null and stays null for a removal. Apply() passes this null pointer
        // on to the library.
        Input input{"pexa://" + PexaUuidToText(object), vmId, {nullptr, &DDBDestroy}};
        if (metadata != nullptr) {
            input.values.reset(DDBCreate());
            // The text has the form that SplitAtSemicolon() takes apart again. c_str() would cut
            // it at a null character, which is why ValidateInput() rejects those.
            if (!input.values || !DDBSet(input.values.get(), "pexa.HAMetaData", (vmId + ";" + *metadata).c_str())) {
                Ardel::ThrowFaultWithMsg<SystemError>("Not enough memory to change the metadata of " + vmId);
            }
        }
        _inputs.push_back(std::move(input));
    }

    /// Changes all added objects, and appends a result for each to `results`. Throws SystemError if the library refuses
    /// the whole call. In that case, no object is changed.
    void Apply(const Logger& logger, const char* operation, int timeout, VmMetadataResults& results) {
        constexpr uint32_t kKind = 8;
        // Has its full size from the start, because the entries point to its elements and growth
        // would move them. The entries also point into `_inputs`, which must not change until the
        // call has returned.
        std::vector<ObjLibExtParams> params(_inputs.size());
        std::vector<ObjLibExtParamsEntry> entries;
        for (std::size_t i = 0; i < _inputs.size(); ++i) {
            params[i].values = _inputs[i].values.get();
            entries.push_back({_inputs[i].uri.c_str(), kKind, &params[i], 0});
        }
        const ObjLibError result =
            ObjLib_ListSetExtParams(entries.data(), static_cast<uint32_t>(entries.size()), timeout);
        const std::string text = ObjLib_Err2String(result);
        logger.Log(Welmo::LEVEL_VERBOSE, "MDMgr : %1: ObjLib result: %2", operation, text);
        // Thrown before the loop, so a refused call adds nothing to `results`.
        if (ObjLib_GetErrorType(result) != OBJLIB_SUCCESS) Ardel::ThrowFaultWithMsg<SystemError>(text);
        // The call as a whole can succeed while single objects fail, so each entry's own result is
        // checked. Entries and inputs have the same order, so index `i` finds the matching id.
        for (std::size_t i = 0; i < entries.size(); ++i) {
            results.push_back(MakeResult(_inputs[i].vmId, {}, MakeFault(entries[i].result, _inputs[i].vmId).Get()));
        }
    }

    std::size_t GetCount() const { return _inputs.size(); }

private:
    struct Input {
        std::string uri;
        std::string vmId;
        std::unique_ptr<DDB, decltype(&DDBDestroy)> values;
    };
    std::vector<Input> _inputs;
};

/// Checks one input of UpdateMetadata(). Returns the object that contains the virtual machine's files. Throws a fault
/// if the input is invalid, or if the object is deleted or inaccessible.
PEXAUUID ValidateInput(const Logger& logger, const VmMetadataInput& input, const std::vector<std::string>& datastores) {
    using namespace Kor::Vm::MetadataManager;
    if (input.operation != VMMETADATAOP_UPDATE && input.operation != VMMETADATAOP_REMOVE) {
        Ardel::ThrowInvalidArgument("Unrecognized operation: " + input.operation);
    }
    const std::string& vmId = input.vmMetadata->vmId;
    // Joining both texts checks them with one search. Metadata that isn't set counts as empty.
    if ((vmId + input.vmMetadata->metadata.GetValueOr("")).find('\0') != std::string::npos) {
        Ardel::ThrowInvalidArgument("vmMetadata contains a null character");
    }
    logger.Log(Welmo::LEVEL_TRIVIA, "MDMgr : %1: Action: '%2', VMID: '%3'", "ValidateInput", input.operation, vmId);
    // Resolves the machine's path to the text of its object's UUID, which is parsed below.
    const std::string home = PexaQuilmUtil::QuilmUtil().ResolveVmPath(vmId, datastores);
    PEXAUUID object;
    if (!PexaUuidFromText(home, object)) Ardel::ThrowInvalidArgument("vmId");
    const ObjectPolicyState state = GetObjectPolicyState(object, GetLogger());
    // Tested before accessibility, so that a deleted object is reported as NotFound and not as
    // CannotAccessFile.
    if (state.isDeleted) throw Kor::Fault::NotFound::Exception();
    if (!state.CanBeReached()) {
        const Ref<Kor::Fault::CannotAccessFile> fault(new Kor::Fault::CannotAccessFile);
        fault->file = home;
        fault->Raise();
    }
    return object;
}

}  // namespace

void UpdateMetadata(const Logger& logger, int timeout, const VmMetadataInputs& inputs,
                    Ref<VmMetadataResults>& results) {
    constexpr const char* kOperation = "UpdateMetadata";
    logger.Log(Welmo::LEVEL_INFO, "MDMgr : %1: Start (data items: %2)", kOperation, inputs.size());
    if (inputs.empty()) return;
    // Opened once for all inputs, and closed by its destructor even if an input throws a fault.
    const MDUtil library;
    const std::vector<std::string> datastores = KelmCtl::Pexa::PexaUtil::GetPexaContainerIds();
    // Handed to the caller before the loop, so that the results gathered so far survive a fault.
    results = new VmMetadataResults;
    for (const VmMetadataInput* input : inputs) {
        if (input == nullptr || !input->vmMetadata) Ardel::ThrowInvalidArgument("vmMetadataInput");
        const PEXAUUID object = ValidateInput(logger, *input, datastores);
        const auto& metadata = input->vmMetadata->metadata;
        // An update without metadata also counts as a removal. This keeps GetValue() from being
        // called on a value that isn't set.
        const bool isRemoved = input->operation == Kor::Vm::MetadataManager::VMMETADATAOP_REMOVE || !metadata.IsSet();
        ObjLibInputs change;
        change.Add(object, input->vmMetadata->vmId, isRemoved ? nullptr : &metadata.GetValue());
        change.Apply(logger, kOperation, timeout, *results);
    }
    logger.Log(Welmo::LEVEL_INFO, "MDMgr : %1: Complete (data items: %2, failed items: %3)", kOperation, inputs.size(),
               std::ranges::count_if(*results, [](const auto* result) { return bool(result->error); }));
}

void ClearMetadata(const Logger& logger, int timeout, Ref<VmMetadataResults>& results) {
    constexpr const char* kOperation = "ClearMetadata";
    const MDUtil library;
    ObjLibInputs machines;
    // The visitor only collects. Nothing is removed until the whole directory has been read
    // without an error, so a failed walk changes no machine.
    const KELM_ReturnStatus status = VisitMetadata(
        logger, kOperation,
        [&](const PEXAUUID& object, const std::string& vmId, const auto&) { machines.Add(object, vmId, nullptr); });
    if (status == KELM_SHUTTING_DOWN) return;  // the host isn't in a cluster, or has just left one
    if (status != KELM_OK) {
        const std::string reason = std::string("Error populating metadata: ") + KelmStatusToString(status);
        logger.Log(Welmo::LEVEL_ERROR, "MDMgr : %1: %2", kOperation, reason);
        Ardel::ThrowFaultWithMsg<SystemError>(reason);
    }
    logger.Log(Welmo::LEVEL_INFO, "MDMgr : %1: Number of entries at time of iteration: %2", kOperation,
               machines.GetCount());
    if (machines.GetCount() == 0) return;
    // A separate list, so that `results` is replaced only after Apply() has returned without
    // throwing.
    const Ref<VmMetadataResults> cleared(new VmMetadataResults);
    machines.Apply(logger, kOperation, timeout, *cleared);
    results = cleared;
}

}  // namespace Pexa::PyQuilmUtil
