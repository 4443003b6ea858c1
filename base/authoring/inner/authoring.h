// What focus, selection, undo and creation share.
#pragma once

#include "base/model/classes.h"
#include "base/model/containers.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"

namespace base {

struct GRAPHICIMPORT;
struct OBJATTRS;

// threads.cpp

// Enters the handle, with the record fields showing its page's texts. Null while it shows nothing.
Result<THREADREC*> enterShown(CDBID handle);
// Pointers to threads don't outlive a notice unless this says so.
bool isAlive(const THREADREC* thread);

// Makes a thread current for as long as it lives, also while the store is locked to another.
class [[nodiscard]] InThread {
public:
    explicit InThread(THREADREC& thread);

private:
    SavedContext saved_;
};

// focussearch.cpp

// Null when it has none, or its layer isn't loaded.
OP focusedObject(const CDBINSTANCE& instance);
Result<OP> findNextFocus(const CDBINSTANCE& instance, FocusMode mode);
// Null: there is no such object.
Result<OP> findFocusById(const CDBINSTANCE& instance, FocusMode where, uint32_t id, bool forced);
Status findMnemonic(const CDBINSTANCE& instance, MnemonicSearch& search);

// selection.cpp

enum class GroupRule : bool { Ignore, Apply };
Status addToSelection(THREADREC& thread, uint16_t object, GroupRule rule);

// newobject.cpp
Status placePicture(THREADREC& thread, const GRAPHICIMPORT& picture, const OBJATTRS& attributes);

// undo.cpp

// The data of the store's own entries.
struct UndoStep : UndoData {
    // The record is what the entry names.
    virtual Status play(THREADREC& thread, OP record, const UNDOENTRY& entry) = 0;
    // The entry goes without having been played. The record that it names may have gone before it.
    virtual void discard(OP /*layer*/, const UNDOENTRY&) {}
};

// Its step takes objects away or brings them back just now, and its log doesn't know them meanwhile.
extern const THREADREC* steppingThread;

// The thread that would record a change to this record (null: its book) just now, if any.
THREADREC* recorderOf(THREADREC* given, OP record);
enum class OldEntries : bool { Keep, Replace };
Status addUndoEntry(THREADREC& thread, OP record, UNDOENTRY entry, OldEntries old = OldEntries::Replace);
// Asks the client whether the change goes on without undo.
Status undoOutOfMemory(THREADREC& thread);
// Objects that undo can bring back still take their room in the layer. False: no thread has a step that holds any there.
bool dropWhatUndoKeeps(OP layer);

}
