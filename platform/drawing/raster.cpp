// The loops that combine whole pixels: every raster operation by one routine.

// The compiler makes vector code of these loops at this level only, whatever the
// rest of the layer is built with.
#if defined(__GNUC__) && !defined(__clang__)
#pragma GCC optimize("O3")
#endif

#include "platform/inner/draw.h"

#include "platform/inner/coverage.h"

#include <QPainter>

#include <cstring>

namespace platform {
namespace {

// Puts ink on pixels, from single rows up to whole regions. A RasterOperation turns its table into
// masks for one formula without branches, InkRows lays a pattern out across a box, and RowPainter
// joins the two for pieces of rows, mixing where cover is partial. paintRegion, paintPixels and
// paintCovered each build a painter with ink, brush origin and box enlarged to the surface's
// scale, and cut their pieces to the clip or area first. paintRegion follows the chain of finer
// pictures itself; the other two paint the one they are given.
template<bool usesPattern, bool usesSource>
[[gnu::always_inline]] inline void combine(uint32_t* __restrict target, const uint32_t* __restrict pattern,
                                           const uint32_t* __restrict source, int count, const uint32_t (&terms)[8])
{
    // Copies in locals cannot be changed by writes to the target, so the loop need not read them
    // again for each pixel.
    const uint32_t t0 = terms[0], t1 = terms[1], t2 = terms[2], t3 = terms[3];
    const uint32_t t4 = terms[4], t5 = terms[5], t6 = terms[6], t7 = terms[7];
    for (int i = 0; i < count; i++) {
        const uint32_t d = target[i];
        // The terms are the factors of an exclusive-or sum: 1, target, source, source and target,
        // and then the same four with the pattern.
        uint32_t result = t0 ^ (t1 & d);
        if constexpr (usesSource)
            result ^= source[i] & (t2 ^ (t3 & d));
        if constexpr (usesPattern)
            result ^= pattern[i] & (t4 ^ (t5 & d));
        if constexpr (usesPattern && usesSource)
            result ^= pattern[i] & source[i] & (t6 ^ (t7 & d));
        // An operation such as inverting would clear the top byte, which has to stay set in every
        // pixel.
        target[i] = result | 0xFF000000;
    }
}

// Newer processors work on twice as many pixels at a time. (The sanitizers cannot
// start a program that asks which processor it has.)
#if defined(__GNUC__) && !defined(__clang__) && defined(__x86_64__) && !defined(__SANITIZE_ADDRESS__)
[[gnu::target_clones("avx2", "default")]]
#endif
void combineAny(uint32_t* target, const uint32_t* pattern, const uint32_t* source, int count, const uint32_t (&terms)[8])
{
    // A null operand picks a loop without it, so its terms drop out as if its pixels were 0.
    if (pattern && source)
        combine<true, true>(target, pattern, source, count, terms);
    else if (pattern)
        combine<true, false>(target, pattern, source, count, terms);
    else if (source)
        combine<false, true>(target, pattern, source, count, terms);
    else
        combine<false, false>(target, pattern, source, count, terms);
}

}

RasterOperation::RasterOperation(uint8_t table) : table_(table)
{
    int bits[8];
    for (int i = 0; i < 8; i++)
        bits[i] = table >> i & 1;
    // Turns the table, whose index has bit 0 for the target, 1 for the source and 2 for the
    // pattern, into the factors of the sum. Table 0x66, true at 1, 2, 5 and 6, leaves just terms 1
    // and 2: target xor source.
    for (int step = 1; step < 8; step <<= 1)
        for (int i = 0; i < 8; i++)
            if (i & step)
                bits[i] ^= bits[i ^ step];
    for (int i = 0; i < 8; i++)
        terms_[i] = bits[i] ? ~0u : 0;
}

bool RasterOperation::isVoid(const Ink& ink) const
{
    constexpr uint32_t white = 0xFFFFFFFF, black = 0xFF000000;
    if (copiesPattern() || usesSource() || !ink.isSolid())
        return false;
    // The operation treats each bit by itself, so trying a set and a clear one under this ink
    // settles it for all pixels. An "and" with white comes out void.
    uint32_t pixels[] = {white, black};
    const uint32_t pattern[] = {ink.colour, ink.colour};
    run(pixels, pattern, nullptr, 2);
    return pixels[0] == white && pixels[1] == black;
}

void RasterOperation::run(uint32_t* target, const uint32_t* pattern, const uint32_t* source, int count) const
{
    // Plain copies skip the formula. Here and in the loops, the target must not overlap what is
    // read.
    if (copiesSource() && source)
        std::memcpy(target, source, size_t(count) * 4);
    else if (copiesPattern() && pattern)
        std::memcpy(target, pattern, size_t(count) * 4);
    else
        combineAny(target, usesPattern() ? pattern : nullptr, usesSource() ? source : nullptr, count, terms_);
}

InkRows::InkRows(const Ink& ink, POINT brushOrigin, const QRect& rect)
    : width_(rect.width()), height_(ink.isSolid() ? 1 : ink.height)
{
    // The remainder in C++ takes the sign of the value: -3 by 8 gives -3, which this makes 5.
    const auto within = [](int value, int size) { return (value % size + size) % size; };
    if (ink.isSolid()) {
        phase_ = 0;
        pixels_.assign(size_t(width_), ink.colour);
        return;
    }
    // Makes y + phase_ non-negative from the box's top down, so that a plain remainder finds the
    // row. With top 10, origin 3 and height 8 the phase is -3: row 10 takes pattern row 7, row 11
    // row 0.
    phase_ = within(rect.top() - brushOrigin.y, height_) - rect.top();
    const int first = within(rect.left() - brushOrigin.x, ink.width);
    // A box lower than the pattern needs only some of its rows. The others stay unfilled, so row
    // may be asked only for rows of the box.
    const int rows = std::min(height_, rect.height());
    pixels_.resize(size_t(width_) * size_t(height_));
    for (int y = rect.top(); y < rect.top() + rows; y++) {
        const uint32_t* const cells = &ink.cells[size_t((y + phase_) % height_) * size_t(ink.width)];
        uint32_t* const to = &pixels_[size_t((y + phase_) % height_) * size_t(width_)];
        for (int x = 0, from = first; x < width_; x++) {
            to[x] = cells[from];
            from = from + 1 == ink.width ? 0 : from + 1;
        }
    }
}

Ink enlarged(const Ink& ink, int scale)
{
    if (ink.isSolid() || scale == 1)
        return ink;
    Ink result{ink.colour, ink.width * scale, ink.height * scale, {}, ink.gaps};
    result.cells.resize(size_t(result.width) * size_t(result.height));
    // Each cell becomes a square: at scale 3, rows 0 to 2 all come from the cells' row 0. Cells of
    // 0 stay 0, so gaps survive.
    for (int y = 0; y < result.height; y++)
        repeatPixels(&result.cells[size_t(y) * size_t(result.width)], &ink.cells[size_t(y / scale) * size_t(ink.width)],
                     result.width, scale);
    return result;
}

// count is the number of pixels written, not read, and has to be a multiple of times, or the end
// is left out or overrun.
void repeatPixels(uint32_t* to, const uint32_t* from, int count, int times)
{
    // Nearly all: plain loops, so that the compiler makes quick work of them.
    if (times == 1)
        std::copy_n(from, count, to);
    else if (times == 2)
        for (int x = 0; x < count / 2; x++)
            to[2 * x] = to[2 * x + 1] = from[x];
    else
        for (int x = 0; x < count; x += times)
            std::fill_n(to + x, times, *from++);
}

const uint32_t* InkRows::row(int y) const { return &pixels_[size_t((y + phase_) % height_) * size_t(width_)]; }

namespace {

// Puts an ink on pieces of rows that lie within a box.
class RowPainter {
public:
    // Surface, ink and operation are held by reference, so they must outlive the painter; callers
    // keep the enlarged ink in a variable for this.
    RowPainter(Surface& surface, POINT brushOrigin, const Ink& ink, const RasterOperation& operation, const QRect& box)
        : surface_(surface), ink_(ink), operation_(operation), left_(box.left())
    {
        if (!ink.isSolid() || !operation.copiesPattern())
            rows_.emplace(ink, brushOrigin, box);
    }

    // Pixels that are covered in part get so much of the new colour. It can come of another ground than what is there.
    void paint(int y, const Coverage::Piece& piece, const uint32_t* ground)
    {
        const auto [left, right, parts] = piece;
        uint32_t* const target = surface_.row(y);
        if (parts == Coverage::whole && !ground) {
            paint(y, left, right);
        } else if (!rows_) {
            // The ground plays no part here: without rows the operation just copies the ink,
            // whatever lies below. The loop runs at least once, so a piece must not be empty.
            int x = left;  // nearly always a single one
            do
                target[x] = mixed(target[x], ink_.colour, parts);
            while (++x < right);
        } else {
            // Keeps what is there, paints in full on the other ground if one is given, and then
            // mixes the result into the kept pixels.
            below_.assign(target + left, target + right);
            if (ground)
                std::copy(ground + left, ground + right, target + left);
            paint(y, left, right);
            for (int x = left; x < right; x++)
                target[x] = mixed(below_[size_t(x - left)], target[x], parts);
        }
    }

    void paint(int y, int left, int right)
    {
        uint32_t* const target = surface_.row(y) + left;
        const int count = right - left;
        if (!rows_) {
            std::fill_n(target, count, ink_.colour);
            return;
        }
        const uint32_t* const pattern = rows_->row(y) + (left - left_);
        // The operation knows nothing of gaps and would combine their 0 as black, so the pixels
        // under them are kept and put back.
        if (ink_.gaps)
            before_.assign(target, target + count);
        operation_.run(target, pattern, nullptr, count);
        for (int x = 0; ink_.gaps && x < count; x++)
            target[x] = pattern[x] ? target[x] : before_[size_t(x)];
    }

private:
    // Two channels at a time.
    static uint32_t mixed(uint32_t from, uint32_t to, int parts)
    {
        constexpr uint32_t even = 0xFF00FF;
        const auto b = uint32_t(parts), a = Coverage::whole - b;
        // Each channel has 8 free bits above it, and the two weights add up to 256, so the sum is
        // at most 255 * 256 and cannot spill into the next channel. Halfway from 0 to 255 gives
        // 127.
        const uint32_t low = (from & even) * a + (to & even) * b;
        // The other two channels are shifted down before multiplying, which leaves the products in
        // their places.
        return (low >> 8 & even) | (((from >> 8 & even) * a + (to >> 8 & even) * b) & ~even);
    }

    Surface& surface_;
    const Ink& ink_;
    const RasterOperation& operation_;
    int left_;
    std::optional<InkRows> rows_;  // none for a plain fill
    // Members, so that rows share the memory. There are two because the partial paint still needs
    // below_ while the full one fills before_.
    std::vector<uint32_t> before_, below_;
};

// The parts of a row that lie in a region. Its rectangles lie in bands, from the top down.
template<class Visit> void forParts(std::span<const QRect> region, int y, Visit visit)
{
    const QRect* const behind = region.data() + region.size();
    // Finds the first rectangle that reaches down to y by halving; the order of the bands makes
    // this possible. The loop stops at the first that starts below.
    const QRect* r = std::partition_point(region.data(), behind, [y](const QRect& band) { return band.bottom() < y; });
    for (; r != behind && r->top() <= y; r++)
        visit(r->left(), r->right() + 1);
}

}

bool sheetShows(const Context& context, uint32_t colour, const Region& area)
{
    if (!context.surface->page)
        return false;
    for (const QRect& r : area)
        for (int y = r.top(); y <= r.bottom(); y++) {
            const uint32_t* const row = context.surface->row(y) + r.left();
            if (std::any_of(row, row + r.width(), [colour](uint32_t pixel) { return pixel != colour; }))
                return false;
        }
    return true;
}

void paintRegion(Context& context, const Region& region, const Ink& ink, const RasterOperation& operation)
{
    const Region area = region & context.clip;
    if (area.isEmpty() || operation.isVoid(ink))
        return;
    // The same area is painted on each picture of the chain, with pattern and brush origin
    // enlarged alike so that they match.
    for (Surface* picture = context.surface.get(); picture; picture = picture->fine.get()) {
        const int scale = picture->scale;
        const Ink cells = enlarged(ink, scale);
        RowPainter painter(*picture, enlarged(context.brushOrigin, scale), cells, operation,
                           enlarged(area.boundingRect(), scale));
        for (const QRect& part : area) {
            const QRect r = enlarged(part, scale);
            for (int y = r.top(); y <= r.bottom(); y++)
                painter.paint(y, r.left(), r.right() + 1);
        }
    }
    // Asked after painting, since sheetShows looks at the result: an operation that left the whole
    // area in the ink's colour can be drawn as a plain fill. Otherwise only the area is reported.
    if (!ink.isSolid() || !(operation.copiesPattern() || sheetShows(context, ink.colour, area))) {
        context.drawn(area);
        return;
    }
    context.drawn(area, [&](QPainter& sheet) {
        for (const QRect& r : area)
            sheet.fillRect(r, QColor::fromRgb(ink.colour));
    });
}

QRect paintPixels(const Context& context, Surface& picture, const Pixels& pixels, const Ink& ink,
                  const RasterOperation& operation)
{
    const QRect box = pixels.box() & context.clip.boundingRect();
    if (box.isEmpty())
        return {};
    const int scale = picture.scale;
    const Ink cells = enlarged(ink, scale);
    RowPainter painter(picture, enlarged(context.brushOrigin, scale), cells, operation, enlarged(box, scale));
    const std::span clip(context.clip.begin(), context.clip.end());
    // A pixel in two runs would be combined twice, and an inverting operation would then undo
    // itself.
    for (const auto [y, left, right] : pixels.runs())
        forParts(clip, y, [&](int from, int to) {
            from = std::max(left, from);
            to = std::min(right, to);
            // At scale 3, row 5 becomes rows 15 to 17. The box returned stays in unscaled
            // coordinates.
            for (int row = y * scale; from < to && row < (y + 1) * scale; row++)
                painter.paint(row, from * scale, to * scale);
        });
    return box;
}

void paintCovered(const Context& context, Surface& picture, const Region& area, const std::vector<Layer>& layers,
                  const RasterOperation& operation, bool blends)
{
    const int scale = picture.scale;
    const QRect box = enlarged(area.boundingRect(), scale);
    const std::span parts(area.begin(), area.end());
    // What lies above is combined with the ground as well, not with what lies below.
    const QImage ground = layers.size() > 1 && !operation.copiesPattern() ? picture.image.copy(box) : QImage();
    for (const Layer& layer : layers) {
        const Ink cells = enlarged(layer.ink, scale);
        RowPainter painter(picture, enlarged(context.brushOrigin, scale), cells, operation, box);
        // The first layer needs no copy, since the picture itself is still the untouched ground
        // then.
        const bool isAbove = !ground.isNull() && &layer != layers.data();
        layer.coverage.visit(box, blends, [&](int y, const std::vector<Coverage::Piece>& pieces) {
            const auto* const row =
                isAbove ? reinterpret_cast<const uint32_t*>(ground.constScanLine(y - box.top())) - box.left() : nullptr;
            // Cover comes in the picture's fine rows but the area in unscaled ones, so y is
            // divided to look up the parts, and their ends are multiplied before meeting the
            // pieces.
            forParts(parts, y / scale, [&](int from, int to) {
                for (const auto& [left, right, cover] : pieces)
                    if (const int first = std::max(left, from * scale), last = std::min(right, to * scale);
                        first < last)
                        painter.paint(y, {first, last, cover}, row);
            });
        });
    }
}

}
