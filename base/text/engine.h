// The text engine. It works on one field, record field or combo box at a time, its
// current text. Whoever makes one current while another is, puts that one aside
// until he has ended.
//
// The classes of this folder use more of it. Read next, in inner/: storage.h
// (characters and runs), formats.h, lines.h, caret.h, scrolling.h, painting.h, snapshots.h.
#pragma once

#include "common/types.h"

enum class LayerNotice : uint16_t;
struct HITINFO;

#pragma GCC visibility push(default)

// 0 on failure, and nothing is to be ended. With relayout, lines that are stale are broken again.
// A null record makes no text current.
int wwLockText(STATUS* status, OP record, int relayout);
void wwUnlockText();

// Inside the border and beside the scroll bar, in page units. Answers its argument.
RECT* wwGetTextRect(RECT* rect);
// Whether parts of the text have formats of their own, as hotwords do.
bool wwHasRuns();
// 1 when a hotword lies at the point: its class, its id and its flags replace those in the record.
int wwHitTestPoint(int x, int y, HITINFO* hit);

// These need no current text.
void FieldOnLayerNotify(OP field, LayerNotice notice);
// Scripts hear of a hotword's end in the middle of a change to its field, which must outlive that. Whether this is
// such a field or a group round one; for null, whether there is any.
bool wwIsInMidChange(OP object);

#pragma GCC visibility pop

enum class WithLayout : bool { No, Yes };

// False when the record could not be made current.
class [[nodiscard]] CurrentText {
public:
    explicit CurrentText(OP record, WithLayout layout = WithLayout::No)
        : locked_(wwLockText(&status_, record, layout == WithLayout::Yes))
    {
    }
    ~CurrentText()
    {
        if (locked_)
            wwUnlockText();
    }
    CurrentText(const CurrentText&) = delete;
    CurrentText& operator=(const CurrentText&) = delete;

    explicit operator bool() const { return locked_; }
    Status status() const { return Status(status_); }

private:
    STATUS status_ = 0;
    bool locked_;
};
