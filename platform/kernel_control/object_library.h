// The storage product's object library: how objects are changed, by their address. It answers statuses, and throws
// nothing.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/directory/kernel_status_codes.h"

/// What the library's calls answer: 0 for success, else the type of the error in the low byte, and its code from bit 16
/// up. A type's codes are its own; those of ERROR_SYSTEM are the system's (errno).
using ObjLibError = uint64_t;
enum ObjLibErrorType : int { OBJLIB_SUCCESS = 0, OBJLIB_ERROR_SYSTEM = 4, OBJLIB_ERROR_TIMEOUT = 9 };

int ObjLib_GetErrorType(ObjLibError result);
/// Good until this thread's next call.
const char* ObjLib_Err2String(ObjLibError result);

/// Opens the library; without that nothing can be changed. Each success needs one ObjLib_Exit. Another answer than 0:
/// it isn't open.
int ObjLib_Init();
void ObjLib_Exit();

/// What the addresses of a back end's objects begin with: "pexa://" for 3, the storage product. The caller frees it.
/// Null for another back end.
char* ObjLib_GetURIPrefix(int backEnd);

// What the library has to say about a call.

struct MsgList;
/// The caller frees the text. Null when there is none.
char* MsgList_ToEnglishString(const MsgList* messages);
void MsgList_Free(MsgList* messages);

/// The object has this policy from now on, in the form of PEXA_GAVROToPexaPolicy. The numbers have no effect. Why a
/// policy was refused stands in `messages`, which the caller frees; 0: nobody asks.
ObjLibError ObjLib_SetPolicy(const char* uri, const char* policy, int flags, int timeout, MsgList** messages);

// Sets of names and values.

struct DDB;
/// Null: there is none to be had.
DDB* DDBCreate();
bool DDBSet(DDB* set, const char* name, const char* value);
void DDBDestroy(DDB* set);

/// An object's parameters to be changed: all that are in `values`, or all that there are cleared without it.
struct ObjLibExtParams {
    uint64_t unused[3];
    DDB* values;
    uint64_t unused2[10];
};
static_assert(sizeof(ObjLibExtParams) == 112 && offsetof(ObjLibExtParams, values) == 24);

struct ObjLibExtParamsEntry {
    const char* uri;
    uint32_t kind;  // 8
    ObjLibExtParams* params;
    ObjLibError result;  // of this object
};
static_assert(sizeof(ObjLibExtParamsEntry) == 32 && offsetof(ObjLibExtParamsEntry, params) == 16 &&
              offsetof(ObjLibExtParamsEntry, result) == 24);

/// Changes each object by itself. Fails as a whole only when none was tried, and no entry then has a result. Objects
/// have one such parameter, "pexa.HAMetaData". The timeout has no effect.
ObjLibError ObjLib_ListSetExtParams(ObjLibExtParamsEntry* entries, uint32_t count, int timeout);

/// The caller frees the text. Null: there is no memory. The length is told unless it is null.
char* Str_Asprintf(size_t* length, const char* format, ...) __attribute__((format(printf, 2, 3)));

/// The policy of a datastore's objects unless they have one, for "ds:///bvfs/volumes/" with the datastore's container
/// id. The caller frees the text. KELM_NOT_FOUND: there is none.
KELM_ReturnStatus PEXA_GetDatastoreDefaultPolicy(const char* url, uint32_t* length, char** policy);

/// Of this host's mounted capacity disks, in bytes. The other arguments have no effect.
KELM_ReturnStatus Pexa_GetCapacityWithCondition(int, int, uint64_t* capacity, uint64_t* used, int, int, int, int, int,
                                                int);
