// Damaging and painting the current text. A paint draws whatever lies in the damage of its
// view as the text is then, so damage may be recorded in any order, and DamageObject will always do.
#pragma once

#include "base/text/inner/lines.h"

struct DRAWCTX;
struct DRAWPASS;

namespace text {

// Ends in either order. A last line behind the text reaches the bottom of the field.
void wwDamageLines(int firstLine, int lastLine);
void wwDamageChars(int from, int to);
void wwDamageSelection(int oldAnchor, int oldCaret, int newAnchor, int newCaret);
// The highlight or the focus frame of a list went from one line to the other.
void wwDamageFocusLine(int oldLine, int newLine);
// Only the top line has changed: the paint may move the pixels.
void wwDamageScrollLines();
void wwDamageScrollBar();
// The text and the scroll bar.
void wwDamageAll();
// With its border. The options are DamageOptions.
void wwDamageObject(unsigned options = 0);

// The answer to StoreMessage::Draw. Needs no current text.
Status wwFieldPaint(OP field, DRAWPASS& pass);

// Of the record, and of the selected lines of a list.
struct TextColors {
    COLORREF text, background;
};
enum class Highlighted : bool { No, Yes };
TextColors wwTextColor(Highlighted highlighted);
COLORREF wwComplementColor(COLORREF color);

// What drawing needs of inline graphics and of the texts that printing fills in.

// With its upper left corner there, in page units; cut at the right and bottom of the text rectangle.
void wwDrawInlineGraphic(DRAWCTX* ctx, int x, int y, const RESSLOT& graphic);
// What a character of that special kind stands for in the current text; none: character 0.
std::string_view wwSpecialText(int kind);

}
