// The object store as its clients call it. Each function sets *status to 0
// first; its result counts only while *status is still 0.
//
// A client starts the store, makes an instance, gives it a book (base/store/files.h) and lets
// it show a page. The store calls it back with notices (client.h). Who writes a
// class reads classes.h.
//
// Objects are named by counted references (kinds 26 to 28). Whoever is given a
// new one gives it back with CdbDerefVALUE. noValue and emptyValue name nothing
// and are never counted.
// The bodies lie in base/store/ and, where they ask about views, base/display/.
#pragma once

#include "base/model/client.h"
#include "base/value/errors.h"

#include <utility>

namespace base {

struct CLASSTABLE;

// How a page is looked for, and what the key is then.
enum class PageBy : uint16_t {
    Index = 0,  // from 0
    Id = 1,
    Name = 2,  // a text
    First = 3,
    Next = 4,      // these two go round; the key is the reference of the
    Previous = 5,  // page to start from, or 0 for the one that is shown
    Last = 6,
    BackgroundId = 7,  // the first page of that background
    BackgroundName = 8,
    Hidden = 11,            // the page that is in no list
    NextOfBackground = 12,  // an index
    PreviousOfBackground = 13,
    IndexInBackground = 14,  // PageOfBackground of base/model/pagerequests.h
    FirstUnskipped = 15,     // as First ... Previous, without pages that navigation
    LastUnskipped = 16,      // skips; the key as for Next
    NextUnskipped = 17,
    PreviousUnskipped = 18,
    NameInBackground = 19,  // PageOfBackground
    Handle = 321,           // only among those that are loaded
};

enum class ObjectBy : uint16_t { Id = 1, Name = 2 };
enum class Repaint : uint8_t { No = 0, Yes = 1, WithBackground = 2 };

enum class Same : uint16_t {
    Book = 1,   // they lie in the same book
    Layer = 2,  // ... on the same page or background
    Object = 4,
    Parent = 8,  // pages of one background, objects of one layer or group
};

// The answer of CdbClientStatus.
enum ClientStatusBits : uint16_t {
    CLIENT_SHOWS = 0xF,
    CLIENT_SHOWS_BACKGROUND = 1,
    CLIENT_SHOWS_PAGE = 2,
    CLIENT_EDITS = 0x10,
    CLIENT_BOOK = 0xF00,
    CLIENT_NO_BOOK = 0x100,
    CLIENT_NEW_BOOK = 0x200,
    CLIENT_OPENED_BOOK = 0x300,
};

struct ObjectFacts {
    ObjectClass objectClass = {};
    uint32_t layerId = 0;
    ObjectClass layerClass = {};
    uint32_t objectId = 0;
    uint16_t layerIndex = 0;
    uint16_t nearOffset = 0;
};

// A record of a book by its ids. Without a class there is no such step.
struct ReferenceDescription {
    VALUE book = noValue;
    ObjectClass layerClass = {};
    uint32_t layerId = 0;
    ObjectClass objectClass = {};
    uint32_t objectId = 0;
};

constexpr size_t bookPathSize = 261;

// A reference tells the class of what it names.
constexpr ObjectClass classOfReference(VALUE reference) { return ObjectClass(reference.word >> 16 & 0x3FF); }

#pragma GCC visibility push(default)

// Once for the process; further calls answer 1 and do nothing.
int CdbInit(STATUS* status);
int Profile_SetLogFile(ARG);
int Profile_SetResolution(ARG);

// Instances and threads. They are destroyed without a book, threads first.

// Without images of its own it shares those of the first instance.
CDBID CdbCreateInstance(STATUS* status, CDBCLIENTPROC client, int ownImages, uint8_t imageModel);
CDBID CdbCloneInstance(STATUS* status, CDBID instance, CDBCLIENTPROC client);
CDBTHREAD CdbCreateThread(STATUS* status, CDBID instance);
CDBTHREAD CdbThreadFromInstance(STATUS* status, CDBID instance);
void CdbDestroyInstance(STATUS* status, CDBID instance);
void CdbDestroyThread(STATUS* status, CDBTHREAD thread);
uint16_t CdbClientStatus(STATUS* status, CDBID handle);
// While it is on, every other handle is refused.
int CdbExclusiveLock(STATUS* status, CDBID handle, int on);
int CdbRegisterInstWindow(STATUS* status, CDBID handle, HWND window, VALUE viewer);
// refusesToLeave when a client does.
ARG CdbSendEditLeaveToAllFileViewers(STATUS* status, CDBID instance);
ARG CdbSendEditLeaveToAllViewers();
ARG CdbIsViewerInGenericEditMode();

// What an instance or thread shows. After a failure it is what it was.

void CdbViewPage(STATUS* status, CDBID handle, PageBy by, ARG key);
void CdbViewPageVALUE(STATUS* status, CDBID handle, VALUE page, Repaint repaint);
void CdbViewBkgnd(STATUS* status, CDBID handle);
void CdbViewNone(STATUS* status, CDBID handle);
// Repairs the damage of all views that show the instance's background, under whichever page.
void CdbSyncScreens(STATUS* status, uint16_t instance);

// References. Those that make one answer noValue when they fail.

// The book is named by any reference into it.
VALUE CdbCreatePageRef(STATUS* status, VALUE book, PageBy by, ARG key);
VALUE CdbCreateBkgndRef(STATUS* status, VALUE page);
// An object of a layer or group, a hotword of a field, a viewer of a book.
VALUE CdbCreateGraphicRef(STATUS* status, VALUE container, ObjectClass objectClass, ObjectBy by, ARG key);
VALUE RefDescResolve(STATUS* status, const ReferenceDescription& description);

// Adds a count and answers the reference; noValue for what is none.
VALUE CdbRefVALUE(VALUE reference);
void CdbDerefVALUE(VALUE reference);
// Keeps a book open, or no longer.
void CdbLockVALUE(VALUE book, int lock);
int CdbSameVALUEP(VALUE a, VALUE b, Same what);

VALUE CdbBookOfVALUE(STATUS* status, VALUE reference);
VALUE CdbLayerOfVALUE(STATUS* status, VALUE object);
// A new reference of what the object belongs to: group, page or background; the
// background of a page; the book of a background or viewer. noValue for a book.
VALUE CdbParentVALUE(STATUS* status, VALUE reference);

void CdbQueryVALUE(STATUS* status, VALUE reference, ObjectFacts* query);
// The buffer holds bookPathSize characters.
void CdbQueryFilePath(STATUS* status, VALUE reference, char* buffer);
int CdbIsBookRemote(VALUE reference);
// The record, good until the next call of the store; null when it is gone. The second
// makes its book and layer current too. The third takes a value of scripts.
OP CdbObjectOfVALUE(VALUE reference);
OP CdbObjectOfVALUEex(VALUE reference);
OP CdbObjectOfHeapVALUE(ENVPACKET* packet, VALUE value);

// Properties and messages by number, of the object that the reference names. The
// instance is that of the client's window, or 0. What they change is repainted.
ARG CdbGetVALUEex(STATUS* status, CDBID instance, VALUE reference, Property property, ARG first, ARG second);
ARG CdbSetVALUEex(STATUS* status, CDBID instance, VALUE reference, Property property, ARG first, ARG second);
ARG CdbSendVALUEex(STATUS* status, CDBID instance, VALUE reference, StoreMessage message, ARG first, ARG second);
ARG CdbGetVALUE(STATUS* status, VALUE reference, Property property, ARG first, ARG second);
ARG CdbSetVALUE(STATUS* status, VALUE reference, Property property, ARG first, ARG second);
ARG CdbSendVALUE(STATUS* status, VALUE reference, StoreMessage message, ARG first, ARG second);

// Classes, as the reference's book knows them.
const char* CdbGetClassNameVALUE(STATUS* status, VALUE reference);
CLASSTABLE* CdbClassTblOfVALUE(STATUS* status, VALUE reference, ObjectClass* objectClass);
uint16_t CdbLookupClassOfVALUE(STATUS* status, VALUE reference, const char* name);
// Whether the class has a Behaviour of classes.h.
int CdbClassTableGetBehavior(CDBID instance, VALUE object, ObjectClass objectClass, uint16_t behaviour);
// VALUEnewKEYWORD with the classes of the instance's book.
VALUE CdbVALUEnewKEYWORD(ENVPACKET* packet, CDBID instance, uint16_t keywordType, uint16_t number);

#pragma GCC visibility pop

// One count of a reference.
class Reference {
public:
    Reference() = default;
    explicit Reference(VALUE counted) : value_(counted) {}  // takes the count over
    Reference(const Reference& other) : value_(CdbRefVALUE(other.value_)) {}
    Reference(Reference&& other) noexcept : value_(other.release()) {}
    Reference& operator=(Reference other) noexcept
    {
        std::swap(value_, other.value_);
        return *this;
    }
    ~Reference() { CdbDerefVALUE(value_); }

    explicit operator bool() const { return value_ != noValue; }
    VALUE operator*() const { return value_; }
    VALUE release() { return std::exchange(value_, noValue); }

private:
    VALUE value_ = noValue;
};

// `ask` for the functions that make one: askReference(CdbParentVALUE, object).
template<class... Parameters, class... Arguments>
Result<Reference> askReference(VALUE (*function)(STATUS*, Parameters...), Arguments&&... arguments)
{
    TRY_SET(const VALUE made, ask(function, std::forward<Arguments>(arguments)...));
    return Reference(made);
}

inline Result<ARG> sendMessage(CDBID instance, VALUE object, StoreMessage message, Argument first = {},
                               Argument second = {})
{
    return ask(CdbSendVALUEex, instance, object, message, first.word, second.word);
}

inline Result<ARG> getProperty(CDBID instance, VALUE object, Property property, Argument first = {},
                               Argument second = {})
{
    return ask(CdbGetVALUEex, instance, object, property, first.word, second.word);
}

inline Result<ARG> setProperty(CDBID instance, VALUE object, Property property, Argument first = {},
                               Argument second = {})
{
    return ask(CdbSetVALUEex, instance, object, property, first.word, second.word);
}

}
