// The storage product's object library, which changes the policies and parameters of storage objects. An object is
// identified by its address (URI). The functions return statuses and throw no exceptions.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/directory/kernel_status_codes.h"

/// The result of a call to the library. 0 means success. Otherwise the low byte is the type of the error, and the bits
/// from 16 up are its code. Each type has its own codes; those of OBJLIB_ERROR_SYSTEM are errno values.
using ObjLibError = uint64_t;
enum ObjLibErrorType : int { OBJLIB_SUCCESS = 0, OBJLIB_ERROR_SYSTEM = 4, OBJLIB_ERROR_TIMEOUT = 9 };

extern "C" {

int ObjLib_GetErrorType(ObjLibError result);
/// Returns a description of the result. The text is valid until the same thread calls this function again.
const char* ObjLib_Err2String(ObjLibError result);

/// Opens the library, which is necessary before any object can be changed. Returns 0 on success. Each successful call
/// requires one call of ObjLib_Exit().
int ObjLib_Init();
void ObjLib_Exit();

/// Returns the prefix of the object addresses in a back end: "pexa://" for 3, which is the storage product, and null
/// for all others. The caller must free the text.
char* ObjLib_GetURIPrefix(int backEnd);

// A MsgList contains the library's messages about a call.

struct MsgList;
/// Returns the messages as a text that the caller must free, or null if there are none.
char* MsgList_ToEnglishString(const MsgList* messages);
void MsgList_Free(MsgList* messages);

/// Assigns a policy to the object. `policy` has the text form that PEXA_GAVROToPexaPolicy() reads. If the call fails,
/// `messages` receives the reason, or null if none is known. The caller must free it with MsgList_Free(). `messages`
/// may be null. The flags and the timeout have no effect.
ObjLibError ObjLib_SetPolicy(const char* uri, const char* policy, int flags, int timeout, MsgList** messages);

// A DDB is a set of named text values.

struct DDB;
/// Creates an empty set. Returns null on failure.
DDB* DDBCreate();
bool DDBSet(DDB* set, const char* name, const char* value);
void DDBDestroy(DDB* set);

/// Changes to the parameters of an object. Sets all parameters that are in `values`, or clears all parameters if
/// `values` is null.
struct ObjLibExtParams {
    uint64_t unused[3];
    DDB* values;
    uint64_t unused2[10];
};
static_assert(sizeof(ObjLibExtParams) == 112 && offsetof(ObjLibExtParams, values) == 24);

struct ObjLibExtParamsEntry {
    const char* uri;
    uint32_t kind;  // always 8
    ObjLibExtParams* params;
    ObjLibError result;  // the result for this object
};
static_assert(sizeof(ObjLibExtParamsEntry) == 32 && offsetof(ObjLibExtParamsEntry, params) == 16 &&
              offsetof(ObjLibExtParamsEntry, result) == 24);

/// Changes the parameters of each object, and stores the result in the object's entry. If the function itself returns
/// an error, it changed no object and stored no results. The only parameter that objects have is "pexa.HAMetaData". The
/// timeout has no effect.
ObjLibError ObjLib_ListSetExtParams(ObjLibExtParamsEntry* entries, uint32_t count, int timeout);

/// Formats a text like printf. Returns null if there isn't enough memory. The caller must free the text. Stores the
/// text's length in `length` unless that is null.
char* Str_Asprintf(size_t* length, const char* format, ...) __attribute__((format(printf, 2, 3)));

/// Returns the default policy of a datastore, which applies to objects without a policy of their own. `url` is
/// "ds:///bvfs/volumes/" followed by the datastore's container id and a slash. The caller must free the policy. Returns
/// KELM_NOT_FOUND if the datastore has no default policy.
KELM_ReturnStatus PEXA_GetDatastoreDefaultPolicy(const char* url, uint32_t* length, char** policy);

/// Returns the total capacity and the used space of this host's mounted capacity disks, in bytes. The unnamed arguments
/// have no effect.
KELM_ReturnStatus Pexa_GetCapacityWithCondition(int, int, uint64_t* capacity, uint64_t* used, int, int, int, int, int,
                                                int);

}  // extern "C"
