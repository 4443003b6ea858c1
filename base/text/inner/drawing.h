// For the engine's own files: drawing the parts of a text.
#pragma once

#include "base/display/draw.h"
#include "base/text/inner/button.h"
#include "base/text/inner/painting.h"

namespace base {

// Pixels; of a rectangle in page units whose right and bottom lie outside.
RECT pixelsBetween(const RECT& rect);
// Over what is there, or in a transparent field into it.
void fillGround(const StoredText& text, DRAWCTX* ctx, const RECT& pixels, COLORREF color);

// Onto its background, which has been filled: highlight, letters, hotword marks and selection.
Status drawLine(const CurrentText& text, DRAWCTX* ctx, int line, int top);
// Pixels of a line of a list.
RECT lineHighlightRect(const TextLines& text, int top, int height);

// With the background inside it.
void paintBorder(const StoredText& text, DRAWCTX* ctx);
// Or the button of a combo box; also on paper.
void drawScrollBar(const CurrentText& text, DRAWCTX* ctx);

}
