// User properties: named values that scripts and the system attach to an object, and
// that are saved with it. A record keeps the near handle of its list, noNearHandle
// while it has none. Names match without regard to case; those that begin with ':'
// are the system's own and are never listed.
//
// `owner` is any locked record of the segment that holds the list. A set that fails
// leaves the list as it was.
// The bodies lie in base/books/userproperties/.
#pragma once

#include "base/model/storednumber.h"
#include "base/model/storedreferences.h"
#include "base/objfile/objfile.h"
#include "base/value/errors.h"
#include "common/characters.h"
#include "common/result.h"
#include "common/stored.h"

#include <span>

namespace base {

struct Answer;
struct WALKCTX;
struct XFERSTREAM;

// First argument of Property::UserProperty, for gets and sets.
struct USERPROPREQ {
    enum class Mode : uint32_t { Bytes, Value };

    Mode mode = Mode::Bytes;
    ENVPACKET* packet = nullptr;
    const char* name = nullptr;
    uint16_t hash = 0;  // SymHash of the name
    // To set: emptyValue deletes; noValue stores `data` as a text, whose first two bytes are
    // room for its length. A get answers emptyValue for what isn't there.
    VALUE value = emptyValue;
    // To set: null or no bytes deletes. To get: a buffer and its size, which becomes the
    // stored length; null and 0 for what isn't there.
    void* data = nullptr;
    uint32_t length = 0;
    // The store tells where the value lies, when that is a whole number.
    StoredNumber number = {};

    static USERPROPREQ ofValue(ENVPACKET* packet, const char* name, VALUE value = emptyValue)
    {
        return {Mode::Value, packet, name, uint16_t(nameHash(name)), value};
    }
    static USERPROPREQ ofBytes(const char* name, const void* data, size_t length)
    {
        return {Mode::Bytes,     nullptr, name, uint16_t(nameHash(name)), emptyValue, const_cast<void*>(data),
                uint32_t(length)};
    }
};

// An answer of 0, or a status, ends the enumeration.
using UserPropTextCallback = int (*)(STATUS* status, const char* name, const char* text, uint32_t length, void* user);

#pragma GCC visibility push(default)

// For a class's handlers, whatever else they answer: UserProperties (the packet), UserProperty and its twin (the
// request), UserPropertySize (the name).
Answer answerUserPropertyGet(OP owner, uint16_t list, Property property, ARG first);
// Keeps the list's handle up to date and touches the owner.
Result<void> changeUserProperty(OP owner, Stored<uint16_t>& list, const USERPROPREQ& request);

// BufferTooSmall tells the length in the request.
Result<int> UserPropGet(OP owner, uint16_t list, USERPROPREQ* request);
// The bytes where they lie, until the segment changes. None for a value that is kept as huge data.
std::span<std::byte> UserPropGetText(OP owner, uint16_t list, const char* name);
Result<uint32_t> UserPropGetSize(OP owner, uint16_t list, const char* name);
// The caller forgets the handle.
Result<void> UserPropDeleteAll(OP owner, uint16_t list);
// Those whose values can be told as text.
Result<int> UserPropEnumText(ENVPACKET* packet, OP owner, uint16_t list, UserPropTextCallback callback, void* user);

// A stream tells the book of each reference; what reads it as its own is what lies near the owner of the
// properties, and comes along or doesn't (StoredReference::near).
int UserPropWriteStream(XFERSTREAM* stream, OP owner, uint16_t list);
// noNearHandle for an empty list too.
Result<uint16_t> UserPropReadStream(XFERSTREAM* stream, OP owner);
// Changes what the properties name. One that finds no room stays as it is.
void editReferencesInUserProperties(OP owner, Stored<uint16_t>& list, const EditReference& edit);

// Walk::userProperties, for those who have no Walk.
Result<void> UserPropWalkRefs(OP owner, uint16_t list, uint32_t mode, WALKCTX* context);
Result<void> UserPropCheck(OP owner, uint16_t list, uint32_t mode, WALKCTX* context);

// Old books keep the same lists in plain near blocks, with 0 for none. These make a copy in the
// other form, which shares its huge data with the original: free one of them without it.
Result<uint16_t> UserPropListToHandle(OP owner, uint16_t nearOffset);
Result<uint16_t> UserPropListToNear(OP owner, uint16_t list);
void UserPropListFree(OP owner, uint16_t nearOffset);
void UserPropListFreeHandle(OP owner, uint16_t list);

#pragma GCC visibility pop

}
