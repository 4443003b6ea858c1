// The pointer's shape, and the caret. Over a page the shape is the first there is of:
// the top of a stack of temporary cursors, what scripts have set as sysCursor, and what
// the mouse code chose for the object under the pointer.
#pragma once

#include "common/types.h"

#include <variant>

namespace runtime {

struct VIEWER;

// The numbers of sysCursor; those between have shapes too.
enum class CursorCode : uint16_t { None = 0, Default = 1, Arrow = 2, IBeam = 3, Wait = 4, Hand = 44 };

// A cursor among the resources of a book.
struct CursorResource {
    uint16_t id = 0, book = 0;
    friend bool operator==(CursorResource, CursorResource) = default;
};

using CursorChoice = std::variant<CursorCode, CursorResource>;

struct ViewerCursor {
    HCURSOR handle = 0;                         // its own when `custom` is a resource
    CursorCode code = CursorCode::None;         // the mouse code's choice
    CursorChoice custom = CursorCode::Default;  // what sysCursor reads
    bool customActive = false;                  // a script chose it
};

#pragma GCC visibility push(default)

// The first answers the top before, which the second wants back.
HCURSOR PushCursor(HCURSOR cursor);
HCURSOR PopCursor(HCURSOR previous);
void ChangePushedCursor(HCURSOR cursor);

void SetViewerCursorCode(VIEWER& viewer, CursorCode code);
HCURSOR RefreshViewerCursor(VIEWER& viewer);
HCURSOR LoadCursorByCode(VIEWER& viewer, CursorCode code);
void SetViewerCustomCursor(VIEWER& viewer, CursorChoice choice);
// sysCursor. False: see the script error.
bool SetAllViewersCursor(CursorChoice choice);

// Page units. An empty size removes the caret.
void SetCaret(VIEWER& viewer, POINT position, SIZE size);
void DestroyViewerCaret(VIEWER& viewer);
// Makes it anew, as it was: there is one caret for all windows.
void restoreCaret(VIEWER& viewer);

// The hourglass shows while any of these lives.
class [[nodiscard]] WaitCursor {
public:
    WaitCursor();
    ~WaitCursor();
    WaitCursor(const WaitCursor&) = delete;
    WaitCursor& operator=(const WaitCursor&) = delete;
};

#pragma GCC visibility pop

}
