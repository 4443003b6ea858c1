// Automation objects that lie on no page, for the libraries that hold them as script values, and helpers
// for what such objects take and give.
//
// Names may have "ext" in front, and have it in lists. Arguments are the last one first, a new value before
// them. With report, a failure becomes a script error in the packet.
#pragma once

#include "common/types.h"
#include "platform/dispatch.h"
#include "util/dispatchresults.h"

struct SIMPLEDISPATCH;
namespace base {
struct ENVPACKET;
}

#pragma GCC visibility push(default)

// Null is the empty text. Those that answer int answer 0.
BSTR BSTRfromLPSTR(const char* text);
int DeleteBSTR(BSTR text);
// Bytes, with the NUL; 0 for null.
uint32_t SizeOfBSTR(const char16_t* text);
int BSTRtoLPSTR(const char16_t* text, char* buffer, uint32_t size);
// Of a locked global block, which is freed.
int LPSTR32toLPSTR16(char* text, char* buffer, uint32_t size);
// For delete[].
char* NewStringFromOleStringEx(const char16_t* text);
uint32_t IUNKNOWNAddRef(IUnknown* object);
uint32_t IUNKNOWNRelease(IUnknown* object);
// Of the first 20 items between commas, as texts.
SAFEARRAY* GetSafeArray(const char* list);
// 1 when it is done.
int FreeVARIANT(VARIANT* variant);

// Of the class with that name; 0 when that fails. Its events go to the target, through the client of the
// owner, an instance. The caller counts the target for as long as it is connected.
int CreateObject(int instance, const char* className, uint16_t owner, VALUE eventTarget, SIMPLEDISPATCH** made,
                 int* isConnected);
SIMPLEDISPATCH* CVlkSimpleOLEDispatch_new(int instance, IUnknown* object);
int CVlkSimpleOLEDispatch_delete(SIMPLEDISPATCH* dispatch);
// Gives it another object, which it loses when a control goes.
int CVlkSimpleOLEDispatch_CreateInstance(SIMPLEDISPATCH* dispatch, IUnknown* object);
// Without a count.
IDispatch* CVlkSimpleOLEDispatch_GetIDispatch(SIMPLEDISPATCH* dispatch);

int CVlkSimpleOLEDispatch_HasMethod(SIMPLEDISPATCH* dispatch, const char* name);
int CVlkSimpleOLEDispatch_HasProperty(SIMPLEDISPATCH* dispatch, const char* name);

DispatchResult CVlkSimpleOLEDispatch_SetPropertyVariant(SIMPLEDISPATCH* dispatch, const char* name, int count,
                                                        VARIANT* arguments, int report, ENVPACKET* packet,
                                                        uint16_t owner);
DispatchResult CVlkSimpleOLEDispatch_SetPropertyVariantID(SIMPLEDISPATCH* dispatch, DISPID id, int count,
                                                          VARIANT* arguments, int report, ENVPACKET* packet);
DispatchResult CVlkSimpleOLEDispatch_GetPropertyVariant(SIMPLEDISPATCH* dispatch, const char* name, VARIANT* result,
                                                        int count, VARIANT* indexes, int report, ENVPACKET* packet);
DispatchResult CVlkSimpleOLEDispatch_GetPropertyVariantID(SIMPLEDISPATCH* dispatch, DISPID id, VARIANT* result,
                                                          int count, VARIANT* indexes, int report, ENVPACKET* packet);
DispatchResult CVlkSimpleOLEDispatch_CallMethodVariant(SIMPLEDISPATCH* dispatch, const char* name, VARIANT* result,
                                                       int count, VARIANT* arguments, int report, ENVPACKET* packet);
DispatchResult CVlkSimpleOLEDispatch_CallMethodVariantID(SIMPLEDISPATCH* dispatch, DISPID id, VARIANT* result,
                                                         int count, VARIANT* arguments, int report, ENVPACKET* packet);

// Items between commas; 0 when there are none. Without an object: 1, and no text.
int CVlkSimpleOLEDispatch_GetPropertyList(SIMPLEDISPATCH* dispatch, DispatchText* out, ENVPACKET* packet);
int CVlkSimpleOLEDispatch_GetMethodList(SIMPLEDISPATCH* dispatch, DispatchText* out, ENVPACKET* packet);
int CVlkSimpleOLEDispatch_GetEventList(SIMPLEDISPATCH* dispatch, DispatchText* out, ENVPACKET* packet);
// For a method the type of its result; then its name, and the name and type of each parameter.
int CVlkSimpleOLEDispatch_GetMethodEventInfo(SIMPLEDISPATCH* dispatch, DispatchText* out, ENVPACKET* packet,
                                             const char* name, int isEvent);
// The thirteen items that the store tells of its properties.
int CVlkSimpleOLEDispatch_GetPropertyInfo(SIMPLEDISPATCH* dispatch, const char* name, DispatchText* out,
                                          ENVPACKET* packet);

#pragma GCC visibility pop
