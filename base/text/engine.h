// The text engine. It works on one field, record field or combo box at a time, its
// current text; whoever makes one current ends that before the next.
#pragma once

#include "common/types.h"

enum class LayerNotice : uint16_t;
struct HITINFO;

#pragma GCC visibility push(default)

// 0 on failure. With relayout, lines that are stale are broken again.
int wwLockText(STATUS* status, OP record, int relayout);
void wwUnlockText();

// Inside the border and beside the scroll bar, in page units. Answers its argument.
RECT* wwGetTextRect(RECT* rect);
// Whether parts of the text have formats of their own, as hotwords do.
bool wwHasRuns();
// 1 when a hotword lies at the point: its class, its id and its flags replace those in the record.
int wwHitTestPoint(int x, int y, HITINFO* hit);

// Needs no current text.
void FieldOnLayerNotify(OP field, LayerNotice notice);

#pragma GCC visibility pop

// False when the record could not be made current.
class [[nodiscard]] CurrentText {
public:
    explicit CurrentText(OP record) : locked_(wwLockText(&status_, record, 0)) {}
    ~CurrentText()
    {
        if (locked_)
            wwUnlockText();
    }
    CurrentText(const CurrentText&) = delete;
    CurrentText& operator=(const CurrentText&) = delete;

    explicit operator bool() const { return locked_; }

private:
    STATUS status_ = 0;
    bool locked_;
};
