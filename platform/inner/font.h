// Fonts as they are drawn, and text drawn for the other areas of the layer.
#pragma once

#include "platform/font.h"
#include "platform/inner/surface.h"

#include <QRawFont>

#include <array>
#include <bitset>

namespace platform {

// As a program described it; what it looks like depends on the context's scale.
struct FontShape {
    LOGFONT description;
};

// A font at one size in pixels.
struct Typeface {
    std::string name;               // that GetTextFace answers
    QRawFont smooth, sharp;         // sharp: two colours only
    QRawFont soft;                  // for those that the others draw too high
    std::bitset<256> lifted;
    std::array<uint32_t, 256> glyphs;
    std::array<int, 256> widths;
    int ascent = 0, descent = 0, leading = 0, average = 0, widest = 0;
    bool fixed = false;
    uint8_t family = 0;

    int height() const { return ascent + descent; }
};

template<> Selected<FontShape> stockObject(int which);

#pragma GCC visibility push(default)

// Null for a dead handle.
std::shared_ptr<const FontShape> fontOf(HFONT font);
// Of the selected font. Valid on this thread until fonts are added or removed.
const Typeface& typefaceOf(const Context& context);

// Typefaces made so far are out of date.
void fontsChanged();

// On the surface; x and y are the cell's top left. Without advances the font's
// own widths hold.
void DrawRun(Context& context, int x, int y, std::string_view bytes, const int* advances);

#pragma GCC visibility pop

}
