// The icon of an embedded object's class: a global block with a METAFILEPICT, which draws the icon and
// below it a label. And what dialogs with controls ask about the looks of the system.
#pragma once

#include "common/types.h"

#pragma GCC visibility push(default)

// Without the label; 0 when it can't be drawn.
HBITMAP BRIS_CreateBitmapFromOleIcon(HGLOBAL icon, int width, int height);
// In its own size, at the middle of the top of the rectangle.
int BRIS_OleIconDraw(HDC context, const RECT* rect, HGLOBAL icon, int withoutLabel);
void BRIS_FreeOleIcon(HGLOBAL icon);

// From hundredths of a millimetre. Without a context: on the screen.
int BRIS_XformWidthInHimetricToPixels(HDC context, int width);
int BRIS_XformHeightInHimetricToPixels(HDC context, int height);

int ControlsSupportThemes();
// Deletes the brush. 1 when there is a new one, which only a window with a theme needs; ours have none.
int UpdateBackgroundBrush(HBRUSH* brush, HWND window);

#pragma GCC visibility pop
