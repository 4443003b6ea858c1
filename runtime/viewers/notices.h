// The store neither draws into windows nor talks to the user by itself: it tells the
// call-back of the instance, which for every viewer is this one.
#pragma once

#include "common/types.h"

#include <functional>

namespace base {
enum class PageListChange : uint16_t;
struct NoticeBlock;
}

namespace runtime {

struct VIEWER;

// The argument of Notice::SetObjectBounds: an object of the current page or background.
struct ObjectBounds {
    RECT bounds;
    ObjectClass objectClass;
    uint32_t id;
};

// Brings the picture of the whole page window from one context to the other, at its leisure.
using PageEffect = std::function<void(HDC window, HDC picture, SIZE size)>;

#pragma GCC visibility push(default)

ARG ZarandNotifyProc(Notice code, ARG argument, const NoticeBlock* block);

// Where a page lies after Notice::PageListChanged, unless it is the one that was deleted.
uint16_t pageIndexAfter(uint16_t index, PageListChange change, uint32_t where);

// WM_PAINT of the page window. False: the store failed, and nobody was told.
bool PaintClient(VIEWER& viewer);

// The next drawing of any viewer shows by this effect. An empty one cancels.
void setNextPageEffect(PageEffect effect);

// Draws the focus rectangle of a button again that a screen lock has kept off this viewer.
void restoreFocusRectangle(VIEWER& viewer);

#pragma GCC visibility pop

}
