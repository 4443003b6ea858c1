// What the lower folders of the runtime ask of those above them: what scripts, viewers, books and the user have to
// say when a machine, a call of the store or a box needs to know.
#pragma once

#include "base/model/handlercache.h"
#include "base/model/scripthandlers.h"
#include "base/model/store.h"
#include "base/store/objectvalues.h"
#include "base/value/chunks.h"
#include "runtime/shared/environment.h"

enum class SaveKind : uint16_t;
struct VIEWER;

// The object that a message was sent to, and where the search begins.
struct MessageObjects {
    VALUE searchFrom;
    VALUE target;
};

// A part of a text, as scripts hold it on the stack.
struct CHUNKRECORD {
    uint16_t type = 0;
    uint16_t found = 0;
    uint16_t start = 0;
    uint16_t length = 0;
    uint16_t missing = 0;        // chunks that the text lacks before this one
    uint16_t missingBefore = 0;  // items in front of these textlines, or the other way round
    uint32_t source = 0;         // address of the text, or the VALUE of the object or list that holds it

    // An item of a list is its element: `found` tells which, or 0 for the whole list, and the rest what part of its text.
    static constexpr uint16_t ofList = 0x100;
    bool isOfList() const { return type & ofList; }
};

enum class PasswordCheck : uint16_t {
    AtAuthorLevel = 1,  // which a reader never is at
    Save = 2,
    Open = 3,
    // All of these want the author's password.
    AuthorThreeTries = 51,
    Author = 52,
    AuthorToEdit = 53,
    Scripts = 54,  // three tries
};

#pragma GCC visibility push(default)

// Each fills the packet and looks for an answer: a handler, or what the system
// does by itself. 1: packet->code is ready to run. 0: nobody answers, or a
// script error was recorded. Nothing runs yet.
int SendMsgBySymbol(uint16_t category, ScriptMessage symbol, MSGPACKET* packet, MessageObjects objects);
int SendMsgByNameStr(uint16_t category, MSGPACKET* packet, const char* name, MessageObjects objects);
// Bit 15 of the category: scripts of resources too.
int SendMsgByNameReported(const char* name, uint16_t category, MSGPACKET* packet, MessageObjects objects);
// The name as it lies in compiled code: u16 hash, text, NUL.
int SendMsgByPcodeName(int allowDefault, const uint8_t* name, uint16_t category, MSGPACKET* packet,
                       MessageObjects objects);
// Skips all scripts.
int ForwardMsgBySymbol(uint16_t category, ScriptMessage symbol, MSGPACKET* packet, MessageObjects objects);

// Properties that no handler answers.
VALUE PropFallbackGetArgs(VALUE object, const char* name, uint16_t count, const VALUE* arguments);
int PropFallbackSetArgs(VALUE object, const char* name, VALUE value, uint16_t count, const VALUE* arguments);
// Those that only the object itself has; noValue: it has none of this name.
VALUE GetUserProperty(VALUE object, const char* name);
void SetUserProperty(VALUE object, const char* name, VALUE value);

// Keeps a message for later; queue 1 to 3.
int DeferCall(uint16_t argumentBytes, uint32_t queue, const char* name, VALUE target, const VALUE* arguments);

// Errors. The first returns when the script may go on after its error.
void ReportScriptError();
void ReportPendingScriptError();
void ResetScriptError();
// For sysError, which gets a copy.
void SetSystemError(VALUE error, uint16_t number);
void AbortToCurrentRecord();
void EndOutermostRun();
// Ends the notifications of messages that were sent during the call.
void ReleaseEventRecords(SCRIPTCALLREC* record);
// 1 while there is more to do for the message.
int NotifyStep(const VALUE* arguments, uint16_t argumentBytes, NotificationRecord* record);

// Viewers. 0: not open, or refused, with the error recorded.
int SetCurrentViewerByVALUE(VALUE viewer);
// The one that was current before; the main viewer when that has been closed since.
int ReturnToViewer(VALUE viewer);
// The name of its book, in at most so many characters; may be empty.
std::string GetViewerTitleText(const VIEWER& viewer, size_t limit);

// Books. What the store asks before it drops a changed one. 1: save it.
int ZaCdbSaveBook(const char* path, SaveKind kind, const char* password);
// Whether the book has no such password, or the user knows it.
bool CheckPassword(VALUE book, PasswordCheck check);

// Dialogs about scripts that have failed. No error may be pending while they are open.
// "Expanded Error Information": the error's text, and its place, which is shortened to fit.
void ExpandedErrorDialog(const std::string& why, const std::string& where);
// "Dead Script Detected": a script is too old to run, and has no text to be compiled from. True: it is to go.
bool DeadScriptDialog(const std::string& why);

// What scripts have left open: a print job when they end, files when the reader does.
void EndAbandonedPrintJob();
void CloseFilesOfScripts();

// Parts of texts.
uint16_t ChunkOrdinalResolve(uint16_t type, uint16_t ordinal, const char* text, uint16_t length);
// The part of a list as that of a text which was just made. 0: a script error was recorded.
int ChunkAsText(CHUNKRECORD* chunk);
// From the whole list to an item, or to several as one.
int ListItemLocate(uint16_t first, uint16_t last, CHUNKRECORD* chunk);
VALUE StringChunkPut(uint16_t preposition, const char* text, const CHUNKRECORD* chunk);
int FieldChunkLocate(uint16_t first, uint16_t last, CHUNKRECORD* chunk);
VALUE FieldChunkTextGet(const CHUNKRECORD* chunk);
int FieldChunkPut(uint16_t preposition, const char* text, const CHUNKRECORD* chunk);
void SelectionChunkGet(CHUNKRECORD* chunk);
uint16_t FieldTextLength(VALUE field);

// Functions of libraries that scripts have linked, by number. Removes nothing
// from the stack; 0: there is no such function.
struct LinkedCall {
    const uint32_t* stack = nullptr;  // native arguments, the first one lowest
    uint32_t argumentBytes = 0;       // answered: what they take
    uint32_t result = 0;
    double floating = 0;
};
int CallLinkedFunction(uint32_t number, LinkedCall* call);
int IsLinkedStubPointer(Addr32 address);
// The code that calls a linked function of this name; 0: there is none.
Addr32 FindLinkedFunction(const char* name);
// What a function of an extension library answered: an error number below 65536,
// or the address of a record with a text and an error, which is freed.
VALUE ExtResultRecordToVALUE(uint32_t result);

#pragma GCC visibility pop
