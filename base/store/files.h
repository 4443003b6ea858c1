// The books of instances as files: making, opening, saving, closing. A book that
// two instances open is loaded once. One that was loaded only for a reference stays
// so until CdbClearBookRefs, and a reference to it opens it again after that.
#pragma once

#include "base/model/store.h"

#include <array>
#include <string>

struct DOWNLOADCONTEXT;

namespace base {

struct BookDefaults;
struct BookEntry;

// The book of an instance or thread, or the one that a reference names.
struct WhichBook {
    WhichBook(CDBID handle) : instance(handle) {}
    WhichBook(VALUE book) : reference(book) {}

    CDBID instance = 0;
    VALUE reference = noValue;
};

// What a book is told to keep when it is saved: 0 or 1; any other value leaves it as it is.
struct SaveOptions {
    int optionA = -1, optionB = -1;
};

struct SaveAsRequest {
    const char* path = nullptr;
    bool overwrite = false;
    bool compact = false;
    int stubKind = 0;  // not 0: as a program (base/objfile/stubs.h)
    int checkLevel = 0;
    SaveOptions options = {};
};

struct MergeRequest {
    enum class Pages : uint16_t { All = 0, Range = 1, RangeWithoutBackground = 2 };

    Pages pages = Pages::All;
    const char* path = nullptr;
    uint16_t insertAt = 0, firstPage = 0, lastPage = 0;
};

// Whether the changes of a book can be saved.
enum class SaveKind : uint16_t { ReadOnly = 0, Writable = 1, OldVersion = 2, Remote = 3 };

enum class MultiSave : uint16_t {
    All = 0,
    Close = 1,      // and 2
    OfModule = 3,   // books that windows of that module show
    OfOwner = 4,    // ... and of those, the windows of viewers of one book
    Unsettled = 5,  // all but those that the user has given up: what he has agreed to save may not have been
};

// IDYES, IDNO or IDCANCEL.
using QuerySaveCallback = int (*)(const char* path, VALUE book, SaveKind kind);
// Not 0: save. The password is the one that the book asks for a save, or empty.
using SaveBookCallback = int (*)(const char* path, SaveKind kind, const char* password);

#pragma GCC visibility push(default)

// These three want an instance or thread without a book. The menu bar is the number of one of
// the system's, or 0.
void CdbFileNew(STATUS* status, CDBID handle, const BookDefaults* defaults, uint16_t menuBar);
// Answers the number of the book's entry.
uint16_t CdbFileOpen(STATUS* status, CDBID handle, const char* path);
void CdbFileClone(STATUS* status, CDBID handle, CDBID source);
// Nothing may be shown (CdbViewNone). The last one to leave saves, unless told to discard.
void CdbFileClose(STATUS* status, CDBID handle, int discard);

void CdbFileSave(STATUS* status, WhichBook book, HWND progress, SaveOptions options);
// A copy: the open book stays bound to its own file.
void CdbFileSaveAs(STATUS* status, WhichBook book, const SaveAsRequest& request);
// Whoever saves the book in place and then moves its file alone says first where to.
void CdbWillLieAt(STATUS* status, WhichBook book, const char* path);
// All references that lead into the instance's book lead into that copy of it from now on. The instance
// keeps the old file until it closes it.
Result<void> followCopy(CDBID handle, const char* path);
// Length + 1. Status 18 for a new book or a short buffer.
int CdbFilePath(STATUS* status, WhichBook book, char* buffer, int size);
int CdbFileMerge(STATUS* status, CDBID handle, const MergeRequest* request);
// The work of a merge, between the locked records of two books.
int CdbImportPages(STATUS* status, OP book, OP sourceBook, const MergeRequest* request);

// Asks about each changed book; 0 when the user cancelled.
int CdbQueryMultiSave(STATUS* status, QuerySaveCallback ask, MultiSave mode, HMODULE module, VALUE ownerBook);
// Does what was answered, or only forgets the answers.
int CdbMultiSave(STATUS* status, int carryOut, MultiSave mode, HWND progress, SaveOptions options);

// A new reference of the book with that path, or with null of the instance's own.
VALUE CdbCreateBookRef(STATUS* status, CDBID handle, const char* path);
// Of a file in the folder of the book at that URL, or below. "": the name means another place.
std::string urlBeside(const std::string& book, const std::string& name);
// To which the server has led whoever opened the book with that path by its URL, without a password; else "".
std::string urlOfBookCopy(std::string_view path);
// The path of the copy, if there is one, of what was asked for by that URL, or to which the server has led.
std::string copyOfUrl(std::string_view url);
// Where a copy of the book with that path may lie that the user hasn't saved, and nothing else is there: beside it, or
// in his home when none can be written there or the book has gone. "": a new book.
std::array<std::string, 2> freePathsForUnsaved(const std::string& book);
// While the program is asked to end: it may be ended any moment, and the user may not be there to answer. Copies of
// what he hadn't saved lie beside his books until then.
class [[nodiscard]] KeepsUnsaved {
public:
    KeepsUnsaved();
    ~KeepsUnsaved();
    KeepsUnsaved(const KeepsUnsaved&) = delete;
    KeepsUnsaved& operator=(const KeepsUnsaved&) = delete;
};
// Closes the books that nobody shows. Without a call-back, those that have changes stay.
int CdbClearBookRefs(STATUS* status, SaveBookCallback ask);
// Whether that may help.
constexpr bool isShortOfRoom(Status status)
{
    return status == Status::NoMemory || status == Status::TableFull || status == Status::TooManyNetworkBooks;
}
// The counts of the media engine.
void TesselRefBook(uint16_t entry);
void TesselDerefBook(uint16_t entry);

// Adds the bound system books of a class table (or null) to a list, and those of all books that somebody uses. One from
// a URL brings them only if the user trusts it.
int CdbAddBoundSysBooks(ENVPACKET* packet, VALUE* list, CLASSTABLE* table);
// From where names count. A script of a served book means what lies beside that, whoever has called it; one of the user's
// own means no file of a server.
DOWNLOADCONTEXT contextForNames(const BookEntry* onShow);
// Lets the process find files as the instance's book does.
void CdbSetTaskDownloadContext(STATUS* status, CDBID handle);

#pragma GCC visibility pop

}
