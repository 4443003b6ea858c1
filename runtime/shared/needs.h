// What the lower folders of the runtime ask of those above them: what scripts, viewers, books and the user have to
// say when a machine, a call of the store or a box needs to know.
#pragma once

#include "runtime/shared/environment.h"

namespace base {
enum class SaveKind : uint16_t;
struct FoundChunk;
struct StoredNumber;
}

namespace runtime {

struct VIEWER;

// A part of a text, as scripts hold it on the stack.
struct ChunkRecord {
    uint16_t type = 0;
    uint16_t found = 0;
    uint16_t start = 0;
    uint16_t length = 0;
    // The part around it, as length << 16 | start. Of one that the text lacks: what is missing in front of it, as a
    // number of separators or, from 65536 on, as the address of their text.
    uint32_t context = 0;
    uint32_t source = 0;  // address of the text, or the VALUE of the object or list that holds it

    // An item of a list is its element: `found` tells which, or 0 for the whole list, and the rest what part of its
    // text.
    static constexpr uint16_t ofList = 0x100, lacking = 0x200;
    bool isOfList() const { return type & ofList; }
    bool isLacking() const { return type & lacking; }
    uint16_t kind() const { return uint8_t(type); }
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

// Properties that no handler answers.
VALUE PropFallbackGetArgs(VALUE object, const char* name, uint16_t count, const VALUE* arguments);
int PropFallbackSetArgs(VALUE object, const char* name, VALUE value, uint16_t count, const VALUE* arguments);
// Those that only the object itself has; noValue: it has none of this name. Both can tell where a whole number lies.
VALUE getUserProperty(VALUE object, const char* name, StoredNumber* number = nullptr);
void setUserProperty(VALUE object, const char* name, VALUE value, StoredNumber* number = nullptr);

// Errors.
void ReportPendingScriptError();
void ResetScriptError();
// For sysError, which gets a copy.
void setSystemError(VALUE error, uint16_t number);

// Viewers. 0: not open, or refused, with the error recorded.
int SetCurrentViewerByVALUE(VALUE viewer);
// The one that was current before; the main viewer when that has been closed since.
int returnToViewer(VALUE viewer);
// The name of its book, in at most so many characters; may be empty.
std::string GetViewerTitleText(const VIEWER& viewer, size_t limit);
// Pages or books are hearing that he goes for good.
bool isUserLeaving();
// Nobody may be there to end what is still at work because of that.
bool hasUserLeftForLong();

// Books. What the store asks before it drops a changed one. 1: save it.
int ZaCdbSaveBook(const char* path, SaveKind kind, const char* password);
// Whether the book has no such password, or the user knows it.
bool CheckPassword(VALUE book, PasswordCheck check);

// Dialogs about scripts that have failed. No error may be pending while they are open.
// "Expanded Error Information": the error's text, and its place, which is shortened to fit.
void runExpandedErrorDialog(const std::string& why, const std::string& where);
// "Dead Script Detected": a script is too old to run, and has no text to be compiled from. True: it is to go.
bool runDeadScriptDialog(const std::string& why);

// What scripts have left open: a print job when they end, files when the reader does.
void endAbandonedPrintJob();
void closeFilesOfScripts();

// Parts of texts.
uint16_t ChunkOrdinalResolve(uint16_t type, uint16_t ordinal, const char* text, uint16_t length);
// The part of a list as that of a text which was just made. 0: a script error was recorded.
int chunkAsText(ChunkRecord* chunk);
// From the whole list to an item, or to several as one.
int locateListItem(uint16_t first, uint16_t last, ChunkRecord* chunk);
VALUE StringChunkPut(uint16_t preposition, const char* text, const ChunkRecord* chunk);
// What a text lacks in front of a part that is behind its end.
std::string missingSeparators(const ChunkRecord& chunk);
// Comes with the kind and the part of the field's text in which to look.
int FieldChunkLocate(uint16_t first, uint16_t last, VALUE field, FoundChunk* chunk);
VALUE FieldChunkTextGet(const ChunkRecord* chunk);
int FieldChunkPut(uint16_t preposition, const char* text, const ChunkRecord* chunk);
void SelectionChunkGet(ChunkRecord* chunk);
uint16_t lengthOfFieldText(VALUE field);

#pragma GCC visibility pop

}
