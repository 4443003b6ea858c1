// Writes letters where the layout has them, also with the printer's fonts.

#include "base/text/inner/drawing.h"

#include "base/display/endabledrawing.h"
#include "base/text/inner/walker.h"
#include "platform/font.h"

namespace base {

// Selects fonts, and gathers letters into a row that is written with one call. Adding a character
// turns its edges into one advance per byte; writing puts the row on its baseline, across or down,
// and empties it for the next. While printer fonts are active, the advances are first shared out
// anew by the device's own letter widths, so that the row still ends where the layout has it.
bool selectFont(DRAWCTX* ctx, uint16_t font)
{
    if (PrinterFontsActive())
        CreatePrinterFont(ctx->hdc, font, 0);
    const HFONT handle = GetFontHandle(font);
    DrawCtxSelectFont(ctx, handle);
    return handle != 0;
}

void LetterRow::add(std::string_view character, int from, int to, int stretch)
{
    if (letters_.empty())
        from_ = to_ = from;
    const int count = int(character.size());
    for (int i = 1; i <= count; i++) {
        // Edges are rounded, not widths, so errors do not add up: two bytes from 10 to 21 get
        // edges 15 and 21, advances 5 and 6.
        const int edge = from + (to - from) * i / count;
        advances_.push_back(edge - std::exchange(to_, edge));
        stretches_.push_back(stretch / count);
    }
    letters_ += character;
}

void LetterRow::add(const RunWalker& walker, int (*toDevice)(int))
{
    const TextCell& cell = walker.cell();
    const RunLook& run = walker.run();
    const int x = toDevice(cell.x);
    if (!run.format.specialKind)
        return add(walker.text().substr(size_t(cell.position), size_t(cell.length)), x, toDevice(cell.x + cell.width),
                   toDevice(cell.x + cell.stretch) - x);
    // One cell stands for several letters here, so each is placed by its own screen width.
    int from = cell.x;
    for (const char& letter : specialText(walker.lines(), run.format.specialKind)) {
        const int to = from + FontEntryGetCharWidth(run.font, &letter, WidthSet::Screen);
        add({&letter, 1}, toDevice(from), toDevice(to));
        from = to;
    }
}

bool LetterRow::write(HDC device, int baseline, Way way)
{
    bool written = true;
    // When drawing has ended, nothing is written, but the row is emptied and counts as written.
    if (!letters_.empty() && !EndableDrawing::isEnded()) {
        if (PrinterFontsActive())
            spread(device);
        const POINT at = way == Way::Across ? POINT{from_, baseline} : POINT{baseline, from_};
        const uint32_t before = SetTextAlign(device, TA_BASELINE);
        written =
            ExtTextOut(device, at.x, at.y, 0, nullptr, letters_.data(), uint32_t(letters_.size()), advances_.data());
        SetTextAlign(device, before);
    }
    letters_.clear();
    advances_.clear();
    stretches_.clear();
    return written;
}

// By the widths that the letters have in the device's own font.
void LetterRow::spread(HDC device)
{
    std::array<int, 256> widths;
    // Without the device's widths the advances of the layout stay.
    if (!GetCharWidth32(device, 0, 255, widths.data()))
        return;
    std::vector<int64_t> edges;
    int64_t own = 0;
    for (size_t i = 0; i < letters_.size(); i++)
        edges.push_back(own += widths[uint8_t(letters_[i])] + stretches_[i]);
    for (int64_t i = 0, before = 0; own > 0 && i < std::ssize(edges); i++) {
        // Own widths 10, 20 and 10 in a row of 60 give edges 15, 45 and 60. The last edge always
        // meets the row's end.
        const int64_t edge = (edges[size_t(i)] * (to_ - from_) + own / 2) / own;
        advances_[size_t(i)] = int(edge - std::exchange(before, edge));
    }
}

}
