// Undo for texts: a snapshot of its characters, runs and selection before each step.
#pragma once

#include "base/model/undo.h"
#include "base/text/inner/storage.h"

#include <functional>
#include <vector>

namespace base {

enum class TextStep : uint16_t {
    Typing = 20,
    Paste = 21,
    Clear = 22,
    Replace = 23,
    CharFormat = 24,
    Cut = 28,
    MakeHotword = 50,
    RemoveHotword = 51,
    InsertGraphic = 65,
};

// Before the change; a failure refuses it. Typing joins the step before it, until a pause or the end of the group.
Status undoSnapshot(const StoredText& text, TextStep step);
// For a change that leaves the text as it was when it fails: what could be undone before stays then.
Result<int> undoOnceDone(const StoredText& text, TextStep step, const std::function<Result<int>()>& change);
void wwUndoEndGroup();
// There is one step of undo, and one more letter after it makes that final: it must not cost the user pages. But one
// that has taken words away goes on, over a pause too, for these come back only by it.
void undoEndParagraph(const StoredText& text);
// The answers to PlayTextUndo and FreeTextUndo.
Status undoRestore(CurrentText& text, UNDOENTRY& entry);
void wwUndoFree(UNDOENTRY& entry);

// Also for taking back a step that fails half way, whether undo is on or not. Reading leaves the lines stale.
using TextSnapshot = std::vector<std::byte>;
Result<TextSnapshot> writeSnapshot(const StoredText& text);
Status readSnapshot(StoredText& text, const TextSnapshot& snapshot);
// For an insertion that can fail half way, or bring too many hotwords: the text is then as it was.
Result<int> allOrNothing(StoredText& text, const std::function<Result<int>()>& insert);

// The runs of a range with their fonts, graphics and hotwords, in a form that another book can read.
Status XferWriteItemTable(const StoredText& text, XFERSTREAM* stream, int from, int to);
// Gives them to that many characters that textInsert has just put at the position, and shifts the runs
// behind. What doesn't fit the characters is EndOfStream. After a failure the runs are as they were. Inside a hotword,
// the surrounding, there are no others.
Status XferReadItemTable(StoredText& text, XFERSTREAM* stream, int position, int count, uint16_t surrounding = 0);

}
