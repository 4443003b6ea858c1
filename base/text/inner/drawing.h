// For the engine's own files: drawing the parts of the current text.
#pragma once

#include "base/display/draw.h"
#include "base/text/inner/button.h"
#include "base/text/inner/painting.h"

namespace text {

// Pixels; of a rectangle in page units whose right and bottom lie outside.
RECT pixelsBetween(const RECT& rect);
// Over what is there, or in a transparent field into it.
void fillGround(DRAWCTX* ctx, const RECT& pixels, COLORREF color);

// Onto its background, which has been filled: highlight, letters, hotword marks and selection.
Status wwDrawLine(DRAWCTX* ctx, int line, int top);
// Pixels of a line of a list.
RECT wwLineHighlightRect(int top, int height);

// With the background inside it.
void wwPaintBorder(DRAWCTX* ctx);
// Or the button of a combo box; also on paper.
void wwDrawScrollBar(DRAWCTX* ctx);

// A frame one pixel of the screen wide. Answers what lies inside.
RECT drawEdges(DRAWCTX* ctx, const RECT& pixels, COLORREF topLeft, COLORREF bottomRight);

}
