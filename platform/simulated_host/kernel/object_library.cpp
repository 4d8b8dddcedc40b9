#include "platform/kernel_control/object_library.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <functional>
#include <map>
#include <string>
#include <system_error>

#include "platform/directory/policy_text.h"
#include "platform/runtime/exception.h"
#include "platform/simulated_host/clusters.h"
#include "platform/simulated_host/datastores.h"
#include "platform/simulated_host/disks.h"
#include "platform/simulated_host/status_gate.h"
#include "platform/simulated_host/world.h"

using SimulatedHost::Host;
using SimulatedHost::World;
using Welmo::CallGate;

struct MsgList {
    std::string text;
};

struct DDB {
    std::map<std::string, std::string> values;
};

namespace {

constexpr int kStorageProduct = 3;
constexpr const char* kPrefix = "pexa://";
constexpr const char* kHaMetadata = "pexa.HAMetaData";

std::atomic<int> sOpened{0};

constexpr ObjLibError MakeError(int code) { return OBJLIB_ERROR_SYSTEM | static_cast<ObjLibError>(code) << 16; }

int EnterWithoutThrowing(const char* call) {
    try {
        return static_cast<int>(CallGate::Enter(call));
    } catch (...) {
        return KELM_FAILURE;
    }
}

/// Applies `change` to the object with this URI. If that fails, returns an error and writes the reason to `reason`.
ObjLibError ChangeObject(const std::string& uri, std::string& reason,
                         const std::function<void(SimulatedHost::Object& object)>& change) {
    if (sOpened == 0) {
        reason = "The object library is not open";
        return MakeError(EBADF);
    }
    PEXAUUID uuid{};
    bool isFound = uri.starts_with(kPrefix) && PexaUuidFromText(uri.substr(std::strlen(kPrefix)), uuid);
    try {
        World::Get().Apply([&](Host& state) {
            const auto object = std::ranges::find(state.objects, PexaUuidToText(uuid), &SimulatedHost::Object::uuid);
            isFound &= object != state.objects.end();
            if (isFound) change(*object);
        });
    } catch (const std::exception& e) {
        reason = e.what();
        return MakeError(EIO);
    }
    if (isFound) return OBJLIB_SUCCESS;
    reason = "There is no object " + uri;
    return MakeError(ENOENT);
}

ObjLibError SetPolicy(const std::string& uri, const std::string& policy, std::string& reason) {
    try {
        PolicyFromText(policy);
    } catch (const Welmo::Exception& e) {
        reason = e.what();
        return MakeError(EINVAL);
    }
    return ChangeObject(uri, reason, [&](SimulatedHost::Object& object) { object.policy = policy; });
}

ObjLibError SetParameters(const ObjLibExtParamsEntry& entry) {
    const std::string uri = entry.uri;
    const size_t prefix = uri.starts_with(kPrefix) ? std::strlen(kPrefix) : 0;
    if (const int64_t result = CallGate::Enter("ObjLib_ListSetExtParams.object", uri.substr(prefix))) {
        return static_cast<ObjLibError>(result);
    }
    std::string reason;
    return ChangeObject(uri, reason, [values = entry.params->values](SimulatedHost::Object& object) {
        if (values == nullptr) return object.haMetadata.clear();
        const auto value = values->values.find(kHaMetadata);
        if (value != values->values.end()) object.haMetadata = value->second;
    });
}

}  // namespace

int ObjLib_GetErrorType(ObjLibError result) { return static_cast<int>(result & 0xff); }

const char* ObjLib_Err2String(ObjLibError result) {
    thread_local std::string text;
    const int code = static_cast<int>(result >> 16);
    switch (ObjLib_GetErrorType(result)) {
        case OBJLIB_SUCCESS:
            return "Success";
        case OBJLIB_ERROR_SYSTEM:
            text = std::generic_category().message(code);
            break;
        case OBJLIB_ERROR_TIMEOUT:
            return "The object did not respond in time";
        default:
            text = "Error " + std::to_string(code) + " of type " + std::to_string(ObjLib_GetErrorType(result));
    }
    return text.c_str();
}

int ObjLib_Init() {
    if (const int status = EnterWithoutThrowing("ObjLib_Init")) return status;
    ++sOpened;
    return 0;
}

void ObjLib_Exit() {
    EnterWithoutThrowing("ObjLib_Exit");
    --sOpened;
}

char* ObjLib_GetURIPrefix(int backEnd) {
    if (CallGate::Enter("ObjLib_GetURIPrefix") != 0 || backEnd != kStorageProduct) return nullptr;
    return strdup(kPrefix);
}

char* MsgList_ToEnglishString(const MsgList* messages) {
    return messages != nullptr ? strdup(messages->text.c_str()) : nullptr;
}

void MsgList_Free(MsgList* messages) { delete messages; }

ObjLibError ObjLib_SetPolicy(const char* uri, const char* policy, int, int, MsgList** messages) {
    if (messages != nullptr) *messages = nullptr;
    if (const int64_t result = CallGate::Enter("ObjLib_SetPolicy", uri)) return static_cast<ObjLibError>(result);
    std::string reason;
    const ObjLibError result = SetPolicy(uri, policy, reason);
    if (result != OBJLIB_SUCCESS && messages != nullptr) *messages = new MsgList{reason};
    return result;
}

DDB* DDBCreate() { return CallGate::Enter("DDBCreate") == 0 ? new DDB : nullptr; }

bool DDBSet(DDB* set, const char* name, const char* value) {
    if (CallGate::Enter("DDBSet", name) != 0) return false;
    set->values[name] = value;
    return true;
}

void DDBDestroy(DDB* set) { delete set; }

ObjLibError ObjLib_ListSetExtParams(ObjLibExtParamsEntry* entries, uint32_t count, int) {
    if (const int64_t result = CallGate::Enter("ObjLib_ListSetExtParams")) return static_cast<ObjLibError>(result);
    if (sOpened == 0) return MakeError(EBADF);
    for (uint32_t i = 0; i < count; ++i) entries[i].result = SetParameters(entries[i]);
    return OBJLIB_SUCCESS;
}

char* Str_Asprintf(size_t* length, const char* format, ...) {
    if (CallGate::Enter("Str_Asprintf") != 0) return nullptr;
    char* text = nullptr;
    va_list arguments;
    va_start(arguments, format);
    const int written = vasprintf(&text, format, arguments);
    va_end(arguments);
    if (written < 0) return nullptr;
    if (length != nullptr) *length = static_cast<size_t>(written);
    return text;
}

KELM_ReturnStatus PEXA_GetDatastoreDefaultPolicy(const char* url, uint32_t* length, char** policy) {
    if (const auto status = EnterCFunction("PEXA_GetDatastoreDefaultPolicy", url)) return status;
    const World::Snapshot state = World::Get().Read();
    const auto isMeant = [&](const SimulatedHost::Datastore& datastore) {
        return url == "ds:///bvfs/volumes/pexa:" + datastore.containerId + "/";
    };
    if (state->defaultPolicy.empty() || std::ranges::none_of(ListDatastores(*state), isMeant)) return KELM_NOT_FOUND;
    *length = static_cast<uint32_t>(state->defaultPolicy.size());
    *policy = strdup(state->defaultPolicy.c_str());
    return KELM_OK;
}

KELM_ReturnStatus Pexa_GetCapacityWithCondition(int, int, uint64_t* capacity, uint64_t* used, int, int, int, int, int,
                                                int) {
    if (const auto status = EnterCFunction("Pexa_GetCapacityWithCondition")) return status;
    *capacity = *used = 0;
    const World::Snapshot state = World::Get().Read();
    for (const SimulatedHost::Disk& disk : state->disks) {
        if (!disk.mounted || IsCacheDisk(*state, disk)) continue;
        *capacity += disk.size;
        *used += disk.used;
    }
    return KELM_OK;
}
