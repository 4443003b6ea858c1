// What is current: the instance for which the store works, its book, page and
// background. An exported function begins by entering the handle that it was
// given; the classes read the rest here.
//
// Whatever may call back into the store (a notice, a box, work for another
// instance) runs inside a SavedContext. What is destroyed or closed meanwhile is
// null afterwards.
// The bodies lie in base/store/.
#pragma once

#include "base/model/arguments.h"
#include "base/objfile/objfile.h"

namespace base {

struct BookEntry;
struct CDBINSTANCE;
struct CLASSTABLE;
struct LAYERENTRY;
struct THREADREC;

struct StoreContext {
    CDBINSTANCE* instance = nullptr;
    THREADREC* thread = nullptr;   // null when the call came through a reference
    bool throughInstance = false;  // and not through one of its further threads

    ObjFile file = 0;
    OP book = nullptr;  // the records are locked by their entries
    CLASSTABLE* classes = nullptr;

    LAYERENTRY* layer = nullptr;  // the page, or a background that stands alone
    bool onBackground = false;
    OP page = nullptr;
    OP background = nullptr;

    THREADREC* undoThread = nullptr;  // whose log is being played back

    // Whose log notes a change.
    THREADREC* notingThread() const { return thread ? thread : undoThread; }
};

enum class HandleKind : uint8_t { Either = 1, Thread = 2, Instance = 3 };

// What CtxSave keeps. It stays where it is until CtxRestore.
struct ContextRecord {
    StoreContext values;
    bool instanceIsGone = false;
    ContextRecord* older = nullptr;
};

#pragma GCC visibility push(default)

extern StoreContext storeContext;
// While a book is being saved; screens wait.
extern bool storeIsSaving;
// As CdbSetInternalTestState has set it.
int32_t internalTestState();

// 1, or 0 with a status. Opens the book and loads the shown layers when they aren't.
int CtxEnter(STATUS* status, CDBID handle, HandleKind kind);
void CtxClear();
// Holds the current layer until the record is restored.
int CtxSave(ContextRecord* record);
int CtxRestore(ContextRecord* record);

// Make a book that is open, or a layer that is loaded and its book, current. The
// instance stays.
void setContextBook(const BookEntry& book);
void setContextLayer(LAYERENTRY& layer);
// Points the record fields of the current background at the texts of the current page.
void LayerSyncRecordFields();

#pragma GCC visibility pop

inline Result<void> enterContext(CDBID handle, HandleKind kind = HandleKind::Either)
{
    return ask(CtxEnter, handle, kind).status();
}

class [[nodiscard]] SavedContext {
public:
    SavedContext() { CtxSave(&record_); }
    ~SavedContext() { CtxRestore(&record_); }
    SavedContext(const SavedContext&) = delete;
    SavedContext& operator=(const SavedContext&) = delete;

private:
    ContextRecord record_;
};

}
