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

// Smooth letters are grey at their edges, sharp ones have two colours.
enum class Look { Smooth, Sharp };

constexpr int designSize = 2048;

// What a face looks like at any size, in units of which its height has so many.
struct Design {
    std::string name;  // that GetTextFace answers
    QString family;
    bool bold = false, italic = false, fixed = false;
    bool isThickened = false;  // Qt leaves bold out, so letters are drawn twice
    uint8_t group = 0;         // FF_...
    double ascent = 0, descent = 0, average = 0;
    std::array<uint32_t, 256> glyphs;
    std::array<double, 256> widths;
};

// A font at one size in pixels. Qt's fonts are made when text is
// drawn: most sizes are only measured.
class Typeface {
public:
    Typeface(const Design& design, int height);

    // Hinting lifts the accents of small capitals out of their cells, where they
    // would be cut off; those are drawn with plain outlines.
    const QRawFont& font(Look look) const;
    const QRawFont& plainFont(Look look) const;
    bool isLifted(uint8_t c) const;
    int height() const { return ascent + descent; }
    // How far a finer picture's letters must rise for their feet to stay in the cell, which has whole pixels. Never so
    // far that accents leave it.
    double rise(double scale) const;

    const Design& design;
    std::array<int, 256> widths;
    int size = 0, ascent = 0, descent = 0, leading = 0, average = 0, widest = 0;

private:
    mutable std::array<QRawFont, 2> fonts_, plainFonts_;
    mutable std::bitset<256> asked_, lifted_;
};

template<> Selected<FontShape> stockObject(int which);

#pragma GCC visibility push(default)

// Null for a dead handle.
std::shared_ptr<const FontShape> fontOf(HFONT font);
// Of the selected font. Valid on this thread until fonts are added or removed.
const Typeface& typefaceOf(const Context& context);

// The installed family that a face is drawn with, its own or one of equal widths; empty for an unknown face.
QString familyOfFace(const std::string& face);

// The user's choice.
bool smoothsText();
// Typefaces made so far are out of date.
void fontsChanged();
// Whether a file that this process has added holds that family.
bool isAddedFamily(const QString& family);

#pragma GCC visibility pop

}
