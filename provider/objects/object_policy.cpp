#include "provider/objects/object_policy.h"

#include "platform/kernel_control/object_library.h"
#include "provider/util/owned_text.h"

namespace Hostsvc {

bool SetObjectPolicy(const std::string& uuid, const std::string& policy, std::string& reason) {
    constexpr int kPexa = 3;
    const OwnedText prefix(ObjLib_GetURIPrefix(kPexa));
    if (!prefix) {
        reason = "The object library has no URI prefix for object " + uuid;
        return false;
    }
    MsgList* list = nullptr;
    const ObjLibError result = ObjLib_SetPolicy((prefix.get() + uuid).c_str(), policy.c_str(), 0, 0, &list);
    const std::unique_ptr<MsgList, decltype(&MsgList_Free)> messages(list, &MsgList_Free);
    if (ObjLib_GetErrorType(result) == OBJLIB_SUCCESS) return true;
    const OwnedText english(MsgList_ToEnglishString(list));
    reason = english ? english.get() : ObjLib_Err2String(result);
    return false;
}

}  // namespace Hostsvc
