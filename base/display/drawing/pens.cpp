// The shared pens and brushes: one for each look, however many objects have it.
//
// Each lives in the handle registry from its first lock to its last unlock, and
// keeps its index all that time.

#include "base/display/pens.h"

#include "base/display/inner/pens.h"
#include "base/display/inner/stockpatterns.h"
#include "base/display/paint.h"
#include "base/store/screen.h"
#include "platform/image.h"
#include "util/config.h"
#include "util/units.h"

#include <cmath>
#include <map>
#include <optional>

namespace base {
namespace {

// Gives out registry indexes for pens and brushes and counts their users. A lock first reduces the
// request to what the output can tell apart and then looks it up, so equal looks share one index;
// a release counts down and deletes the object after its last use. Each successful lock needs one
// release. Stock brushes are answered by index without being counted, and releasing them does
// nothing. Brushes made while printing aren't shared.
constexpr int patternSide = 8;

// The entry by index holds the count, and the map by look leads to it. An object with a look
// stands in both maps, and leaves both together.
class SharedObjects {
public:
    struct Look {
        int styleOrPattern;
        COLORREF foreground, background;
        friend auto operator<=>(const Look&, const Look&) = default;
    };

    explicit SharedObjects(GdiKind kind) : kind_(kind) {}

    // Without a look nobody else gets it.
    uint16_t lock(std::optional<Look> look, auto make)
    {
        // This can also find an object with no users left that couldn't be deleted; its count then
        // goes from 0 back to 1.
        if (const auto known = look ? byLook_.find(*look) : byLook_.end(); known != byLook_.end()) {
            byIndex_.at(known->second).uses++;
            return known->second;
        }
        const HGDIOBJ object = make();
        const uint16_t index = object ? GdiRegAdd(gdiRegistry, object, kind_) : 0;
        // An object that the registry didn't take has no other owner, so it is deleted here.
        // Callers get 0, which is never a valid index.
        if (index == 0) {
            DeleteObject(object);
            return 0;
        }
        byIndex_[index] = {look, 1};
        if (look)
            byLook_[*look] = index;
        return index;
    }

    void unlock(uint16_t index)
    {
        const auto entry = byIndex_.find(index);
        // An index that isn't counted here, such as 0 or a stock brush, ends at the first test.
        // With two users the count drops to 1 and the object stays.
        if (entry == byIndex_.end() || --entry->second.uses > 0)
            return;
        // One that is still selected somewhere can't go: it waits for its next lock.
        if (!GdiRegDeleteObject(gdiRegistry, index))
            return;
        // The look is read out of the entry, so this has to come before the entry is erased.
        if (entry->second.look)
            byLook_.erase(*entry->second.look);
        byIndex_.erase(entry);
    }

private:
    struct Entry {
        std::optional<Look> look;
        int uses;
    };

    GdiKind kind_;
    std::map<Look, uint16_t> byLook_;
    std::map<uint16_t, Entry> byIndex_;
};

SharedObjects pens(GdiKind::Pen), brushes(GdiKind::Brush);

uint16_t indexOfStockBrush(HBRUSH brush)
{
    const auto& entries = gdiRegistry.entries;
    const auto found = std::ranges::find(entries, brush, &GdiRegistry::Entry::handle);
    // Indexes count from 1: the first entry is index 1, and 0 is free to mean none.
    return found == entries.end() ? 0 : uint16_t(found - entries.begin() + 1);
}

HBRUSH brushOfBitmap(HBITMAP bitmap)
{
    const HBRUSH brush = bitmap ? CreatePatternBrush(bitmap) : 0;
    // The bitmap is taken over, and goes whether or not a brush came of it.
    DeleteObject(bitmap);
    return brush;
}

// Dots of one colour, on paper as large as a pixel of the screen is there. The platform would enlarge a pattern of
// eight pixels by itself, whatever the zoom.
HBITMAP makeDots(const std::array<uint8_t, 16>& rows)
{
    // Doubling before the conversion rounds to the nearest pixel: if two screen pixels become 13
    // on paper, a dot is (13 + 1) / 2 = 7.
    const int dot = isPrinting() ? std::max((FmPXTtoCXT(2 * storeScreen.onePixelX) + 1) / 2, 1) : 1;
    // Rows of a bitmap are padded to 16 bits: a side of 56 needs (56 + 15) / 16 * 2 = 8 bytes. On
    // paper the side is at least 16, so it never has the eight pixels that would be enlarged.
    const int side = patternSide * std::max(dot, isPrinting() ? 2 : 1), stride = (side + 15) / 16 * 2;
    std::vector<uint8_t> bits(size_t(stride * side));
    // Every dot by dot block repeats one bit of the pattern. With dots of 7, x = 20 lies in column
    // 2 and reads bit 5 of its row.
    for (int y = 0; y < side; y++)
        for (int x = 0; x < side; x++)
            if (rows[size_t(2 * (y / dot % patternSide))] >> (patternSide - 1 - x / dot % patternSide) & 1)
                bits[size_t(y * stride + x / 8)] |= uint8_t(0x80 >> x % 8);
    return CreateBitmap(side, side, 1, 1, bits.data());
}

HBRUSH makePatternBrush(int pattern, COLORREF foreground, COLORREF background)
{
    // For the solid patterns LockPattern has already made both colours the same, so the background
    // serves for either.
    if (pattern > PATTERN_LAST_STOCK)
        return CreateSolidBrush(background);
    // A monochrome brush takes the colours of the text and its background when it is used.
    if (std::array<uint8_t, 16> rows; (!storeScreen.systemColors || isPrinting()) && GetPatternBits(pattern, &rows))
        return brushOfBitmap(makeDots(rows));

    std::array<RGBQUAD, patternSide * patternSide> pixels;
    for (size_t i = 0; i < pixels.size(); i++) {
        // The first pixel takes the highest bit. A set bit is background and a clear one
        // foreground, as in a monochrome brush.
        const COLORREF colour = stockPatterns[pattern - 1] >> (pixels.size() - 1 - i) & 1 ? background : foreground;
        pixels[i] = {GetBValue(colour), GetGValue(colour), GetRValue(colour)};
    }
    return brushOfBitmap(CreateBitmap(patternSide, patternSide, 1, 32, pixels.data()));
}

int gammaFactor()
{
    constexpr int usual = 125;
    // Read once, at first use; a value outside 0 to 255 gives way to the usual one.
    static const int set = GetVlkIniProfileInt("Vellumia", "GammaFactor", usual);
    return set >= 0 && set <= 255 ? set : usual;
}

}

HPEN makeStylePen(int style, int widthPixels, COLORREF colour)
{
    // Wider pens use PS_INSIDEFRAME, which keeps the line within the bounds of the shape instead
    // of centring it on the edge.
    constexpr int thinStyles[] = {0, PS_NULL, PS_DOT, PS_DASH, PS_SOLID};
    return IsValidPenStyle(style)
        ? CreatePen(style <= PEN_THIN ? thinStyles[style] : PS_INSIDEFRAME, widthPixels, colour)
        : 0;
}

void releasePen(uint16_t index) { pens.unlock(index); }

void releasePattern(uint16_t index) { brushes.unlock(index); }

COLORREF forOutput(COLORREF colour)
{
    return (modeOfPrinting() & (PRINT_ON | PRINT_COLOURS)) == PRINT_ON ? GammaGreyColor(colour) : colour;
}

uint16_t LockPen(int style, COLORREF colour)
{
    if (!IsValidPenStyle(style))
        return 0;
    // Without colours all pens are black, so requests that differ only in colour share one.
    if (!storeScreen.systemColors)
        colour = 0;
    return pens.lock({{style, colour, 0}}, [&] { return makeStylePen(style, PenStyleWidth(style), colour); });
}

void UnlockPen(int style, uint16_t index)
{
    if (IsValidPenStyle(style))
        releasePen(index);
}

uint16_t LockPattern(int pattern, COLORREF foreground, COLORREF background)
{
    if (!IsValidPatternIndex(pattern))
        return 0;
    if (pattern == PATTERN_NONE)
        return indexOfStockBrush(storeScreen.nullBrush);
    if (!storeScreen.systemColors && pattern > PATTERN_LAST_STOCK)
        return indexOfStockBrush(pattern == PATTERN_SOLID_FILL ? storeScreen.whiteBrush : storeScreen.blackBrush);

    // Only one colour shows in a solid pattern. Making the other equal lets fills that differ only
    // in their stroke colour share a brush.
    if (pattern == PATTERN_SOLID_FILL)
        foreground = background;
    else if (pattern == PATTERN_SOLID_STROKE)
        background = foreground;
    // The size of the dots follows the output being printed, so a brush kept by its look could be
    // wrong for the next one.
    const auto look =
        isPrinting() ? std::nullopt : std::optional<SharedObjects::Look>({pattern, foreground, background});
    return brushes.lock(look, [&] { return makePatternBrush(pattern, foreground, background); });
}

void UnlockPattern(int pattern, uint16_t index)
{
    if (IsValidPatternIndex(pattern))
        releasePattern(index);
}

int PenStyleWidth(int style) { return IsValidPenStyle(style) ? std::max(1, displayWidthOfPen(style)) : 0; }

int PenStyleClientWidth(int style) { return FmPXTtoCXT(storeScreen.onePixelX * displayWidthOfPen(style)); }

bool GetPatternBits(int pattern, std::array<uint8_t, 16>* rows)
{
    if (!IsValidPatternIndex(pattern))
        return false;
    const uint64_t plain = pattern == PATTERN_SOLID_STROKE ? 0 : UINT64_MAX;
    const uint64_t bits = pattern <= PATTERN_LAST_STOCK ? stockPatterns[pattern - 1] : plain;
    *rows = {};
    // Each row takes two bytes, of which the second stays 0. The top row is the highest byte: row
    // 0 is shifted by 56, row 1 by 48.
    for (size_t row = 0; row < patternSide; row++)
        (*rows)[2 * row] = uint8_t(bits >> 8 * (patternSide - 1 - row));
    return true;
}

COLORREF GammaGreyColor(COLORREF colour)
{
    const int red = GetRValue(colour), green = GetGValue(colour), blue = GetBValue(colour);
    if (red == green && green == blue)
        return colour;
    // Pure red has a brightness of 30 * 255 / 100 = 76, which a factor of 125 lifts to 141. A
    // factor of 255 would leave it at 76.
    const int brightness = (30 * red + 59 * green + 11 * blue) / 100;
    const int level = int(255 * std::pow(brightness / 255.0, gammaFactor() / 255.0) + 0.5);
    return RGB(level, level, level);
}

}
