// The look of what belongs to the desktop and not to a book: dialogs, menus, scroll bars. Qt's style draws it, in the
// user's colours and letters.
//
// Windows have it whose class has CS_DESKTOPLOOK, and what lies in them. While such a window is being painted,
// GetSysColor and its brushes are the user's, too, so that all who draw parts of it fit in. Pages never see them.
#pragma once

#include "platform/desktoplook.h"
#include "platform/font.h"
#include "platform/inner/tree.h"

#include <QStyleOption>

namespace platform {

// Before any window, and whenever he chooses other colours. Qt's own dialogs get colours and letters, too.
void followLookOfDesktop();

// None while a page is drawn.
std::optional<COLORREF> desktopColour(int index);

const LOGFONT& desktopFont();
const QFont& desktopQtFont();

// Whether the pointer is there: over the client area, a part of the frame or an item of the menu line. Who has asked is
// painted again when that changes.
bool isLit(Window& w, int part = HTCLIENT, int item = -1);
void noteUnderPointer(HWND window, int part, POINT screen);

// Whether it is enabled, has the focus, lies under the pointer.
QStyle::State stateOf(HWND control);
void drawPart(HDC dc, QStyle::PrimitiveElement part, QStyleOption&& option, RECT r, QStyle::State state);
void drawPart(HDC dc, QStyle::ControlElement part, QStyleOption&& option, RECT r, QStyle::State state);
void drawPart(HDC dc, QStyle::ComplexControl part, QStyleOptionComplex&& option, RECT r, QStyle::State state);

}
