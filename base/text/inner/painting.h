// Painting a text, and what that needs of others.
#pragma once

#include "base/text/inner/lines.h"

namespace base {

struct DRAWCTX;
struct DRAWPASS;

// The answer to StoreMessage::Draw.
Status wwFieldPaint(OP field, DRAWPASS& pass);

// Of the record, and of the selected lines of a list.
struct TextColors {
    COLORREF text, background;
};
enum class Highlighted : bool { No, Yes };
TextColors textColor(const StoredText& text, Highlighted highlighted);
COLORREF wwComplementColor(COLORREF color);

// What drawing needs of inline graphics and of the texts that printing fills in.

// With its upper left corner there, in page units; cut at the right and bottom of the text rectangle.
void drawInlineGraphic(const TextLines& text, DRAWCTX* ctx, int x, int y, const RESSLOT& graphic);
// What a character of that special kind stands for in the text; none: character 0.
std::string_view specialText(const StoredText& text, int kind);

}
