// Pens and pattern brushes that objects share. Each is counted and named by its
// index in the handle registry; 0 is none.
#pragma once

#include "common/result.h"
#include "common/types.h"

#include <array>

namespace base {

// As objects store them.
enum PenStyles : uint8_t {
    PEN_NONE = 1,
    PEN_DOTTED,
    PEN_DASHED,
    PEN_THIN,  // those behind it are 2, 3, 4, 6 and 8 pixels wide
    PEN_WIDEST = 9,
};

enum Patterns : uint8_t {
    PATTERN_LAST_STOCK = 128,  // from 1: pictures of 8 by 8 pixels
    PATTERN_NONE = 253,
    PATTERN_SOLID_FILL,
    PATTERN_SOLID_STROKE,
};

enum class ColorRole { Fill, Stroke };

constexpr bool IsValidPenStyle(int style) { return style >= PEN_NONE && style <= PEN_WIDEST; }
constexpr bool IsValidPatternIndex(int pattern)
{
    return (pattern >= 1 && pattern <= PATTERN_LAST_STOCK)
        || (pattern >= PATTERN_NONE && pattern <= PATTERN_SOLID_STROKE);
}

// The pixels that a line of the style covers on the screen; 0 for none and for what is no style.
constexpr int displayWidthOfPen(int style)
{
    constexpr uint8_t widths[] = {0, 0, 1, 1, 1, 2, 3, 4, 6, 8};
    return IsValidPenStyle(style) ? widths[style] : 0;
}

#pragma GCC visibility push(default)

uint16_t LockPen(int style, COLORREF colour);
void UnlockPen(int style, uint16_t index);
// The foreground is an object's stroke colour, the background its fill colour.
uint16_t LockPattern(int pattern, COLORREF foreground, COLORREF background);
void UnlockPattern(int pattern, uint16_t index);

// What the style's pen is made with: at least 1.
int PenStyleWidth(int style);
// In pixels of the present output, at its zoom.
int PenStyleClientWidth(int style);
// As CreateBitmap takes them; 0 bits are foreground.
bool GetPatternBits(int pattern, std::array<uint8_t, 16>* rows);
// What a printer without colours is given.
COLORREF GammaGreyColor(COLORREF colour);

// Stores a style and a pattern (0: it stays) in a drawn object or a background,
// and exchanges the pen and brush that it holds. A failure changes nothing.
Result<void> GraphicUpdatePenBrush(OP record, int style, int pattern);
Result<void> GraphicSetColor(OP object, COLORREF colour, ColorRole role);

#pragma GCC visibility pop

}
