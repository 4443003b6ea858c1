// Moving bits: from one surface to another, within one, stretched, and through
// any raster operation.

#include "platform/inner/draw.h"

#include "platform/inner/pdf.h"
#include "platform/inner/tree.h"
#include "platform/screenscale.h"
#include "platform/smoothing.h"

#include <QPainter>

#include <algorithm>
#include <cstring>

namespace platform {
namespace {

// The layer's own windows as they lie on the screen.
void readScreen(Context& context)
{
    const SIZE size = screenSize();
    std::shared_ptr<Surface> all = MakeSurface(size.cx, size.cy, false);
    if (!all)
        return;
    // Opaque black is what shows wherever no window lies.
    std::fill(all->bits.begin(), all->bits.end(), 0xFF000000);
    // Goes through the list from its end, so that windows nearer its beginning are painted later
    // and cover the others.
    for (auto top = topWindows().rbegin(); top != topWindows().rend(); ++top) {
        const Window& w = **top;
        if (!w.surface || !w.has(WS_VISIBLE) || w.has(WS_MINIMIZE))
            continue;
        const RECT place = shownPlace(w);
        const QRect seen = w.surface->rect().translated(place.left, place.top) & all->rect();
        copyPixels(*all, seen, *w.surface, {place.left, place.top});
    }
    // The context gets the finished picture as its surface. It doesn't follow later changes, so
    // GetPixel and StretchBlt call this again before each read from a screen.
    context.surface = std::move(all);
}

// How the pixels of one surface become those of another kind.
struct Conversion {
    enum { None, ToColours, ToMono } kind = None;
    uint32_t zero = 0, one = 0;  // ToColours
    uint32_t ground = 0;         // ToMono: becomes white

    Conversion() = default;
    Conversion(const Context& to, const Context& from)
    {
        // Two surfaces of the same kind need no conversion: kind stays None, and run only copies.
        if (to.surface->mono == from.surface->mono)
            return;
        kind = to.surface->mono ? ToMono : ToColours;
        // A monochrome source takes its colours from the target: 0 becomes the text colour, 1 the
        // background. In the other direction the source's background colour decides what becomes
        // white, and all else becomes black.
        zero = to.pixel(to.text);
        one = to.pixel(to.back);
        ground = from.pixel(from.back);
    }

    // The two rows must not overlap, as __restrict promises the compiler. combine therefore lets
    // it write only into a buffer of its own.
    void run(uint32_t* __restrict to, const uint32_t* __restrict from, int count) const
    {
        if (kind == ToColours)
            for (int i = 0; i < count; i++)
                to[i] = zero ^ ((zero ^ one) & -(from[i] & 1));
        else if (kind == ToMono)
            for (int i = 0; i < count; i++)
                to[i] = 0xFF000000 | -uint32_t(from[i] == ground);
        else
            std::memcpy(to, from, size_t(count) * 4);
    }
};

// Rectangles in the order in which none overwrites what a later one still reads.
std::vector<QRect> inOrder(const Region& area, QPoint way)
{
    // Say rows 0 to 19 and 20 to 39 move down by 10. The second rectangle reads rows 10 to 29, so
    // it has to be written before the first one overwrites 10 to 19. Hence the lower ones come
    // first when moving down, and the right ones first when moving right within equal tops.
    std::vector<QRect> result(area.begin(), area.end());
    std::sort(result.begin(), result.end(), [&](const QRect& a, const QRect& b) {
        if (a.top() != b.top())
            return way.y() > 0 ? a.top() > b.top() : a.top() < b.top();
        return way.x() > 0 ? a.left() > b.left() : a.left() < b.left();
    });
    return result;
}

// What combine does to each pixel. The ink must be there if the operation uses a pattern, since
// combine takes it without asking. The origin is in pixels of scale 1.
struct Combination {
    RasterOperation operation;
    Conversion conversion;
    std::optional<Ink> ink;
    POINT brushOrigin;
};

// The pixels of a source that is coarser than the target repeat.
void combine(Surface& target, const Region& area, Surface& source, QPoint way, const Combination& how)
{
    // Area and way are in pixels of scale 1, and each surface enlarges them by its own scale. With
    // a target of scale 2 and a source of scale 1, a part 10 wide reads 10 pixels, writes 20, and
    // times is 2. The target's scale has to be a multiple of the source's.
    const int scale = target.scale, times = scale / source.scale;
    const bool within = &target == &source;
    // Compares bounding boxes only, so it may be true without need; that costs a copy of each row,
    // no more.
    const bool overlaps = within && area.boundingRect().intersects(area.boundingRect().translated(-way));
    const bool converts = how.conversion.kind != Conversion::None, patterned = how.operation.usesPattern();
    const bool copies = !converts && times == 1 && how.operation.copiesSource();
    const Ink ink = patterned ? enlarged(*how.ink, scale) : Ink();
    std::vector<uint32_t> converted, repeated;
    for (const QRect& part : within ? inOrder(area, way) : std::vector<QRect>(area.begin(), area.end())) {
        const QRect r = enlarged(part, scale), from = enlarged(part.translated(-way), source.scale);
        // Without a pattern no row is asked of it, and one pixel is enough.
        const InkRows pattern(ink, enlarged(how.brushOrigin, scale), patterned ? r : QRect(0, 0, 1, 1));
        converted.resize(size_t(from.width()));
        repeated.resize(size_t(r.width()));
        const uint32_t* bits = nullptr;
        for (int i = 0; i < r.height(); i++) {
            // Within one surface, moving down goes from the bottom row up, so that no row is
            // overwritten before it has been read.
            const int down = within && way.y() > 0 ? r.height() - 1 - i : i;
            uint32_t* const pixels = target.row(r.top() + down) + r.left();
            // Equal rows are made once. They come in order: a coarser source is never the target itself.
            if (down % times == 0) {
                bits = source.row(from.top() + down / times) + from.left();
                // An operation would otherwise read pixels that it has just written in the same
                // row. Plain copies need no buffer, because memmove copes with overlap.
                if (!copies && (overlaps || converts)) {
                    how.conversion.run(converted.data(), bits, from.width());
                    bits = converted.data();
                }
                if (times > 1) {
                    repeatPixels(repeated.data(), bits, r.width(), times);
                    bits = repeated.data();
                }
            }
            if (copies)
                std::memmove(pixels, bits, size_t(r.width()) * 4);
            else
                how.operation.run(pixels, patterned ? pattern.row(r.top() + down) : nullptr, bits, r.width());
        }
    }
}

// A surface may have a finer version of itself, and both must get the same operation to show the
// same picture. A source without one serves the fine target too, its pixels repeated. If source
// and target are one surface, so are their fine versions, and combine notices the overlap there as
// well.
void combineAll(Surface& target, const Region& area, Surface& source, QPoint way, const Combination& how)
{
    if (source.fine)
        target.refine();
    combine(target, area, source, way, how);
    if (target.fine)
        combine(*target.fine, area, source.fine ? *source.fine : source, way, how);
}

// The source lies at the same place of the target, moved by way.
void copyBits(Context& to, const Region& wanted, Context& from, QPoint way, const RasterOperation& operation,
              const std::function<void(QPainter&)>& onSheet = {})
{
    // Target pixels whose source would lie outside the source surface are left alone, and combine
    // itself checks no bounds.
    const Region area = wanted & to.clip & from.surface->rect().translated(way);
    if (area.isEmpty())
        return;
    // An operation with a pattern needs a brush that has ink; StretchBlt returns before this when
    // there is none.
    const auto ink = operation.usesPattern() ? inkOf(to, *to.brush.object) : std::nullopt;
    combineAll(*to.surface, area, *from.surface, way, {operation, Conversion(to, from), ink, to.brushOrigin});
    to.drawn(area, onSheet);
}

// The part of the source that a target's pixel stands for.
struct Share {
    // In source pixels along one axis; behind is the first that no longer belongs to it.
    int first, behind;
};

// Tells for each target pixel along one axis which source pixels it stands for. Between first and
// behind lie the target pixels whose shares are wholly inside the surface; others must not be used
// for reading. The target's size must be above 0, as it is divided by.
class Shares {
public:
    // Only those that lie within the source surface, which has so many pixels.
    Shares(int target, int source, int from, int surface, bool mirrored, bool joins)
        : target_(target), source_(source), from_(from), mirrored_(mirrored), joins_(joins)
    {
        const int start = search([&](Share share) { return share.first >= 0; });
        const int end = search([&](Share share) { return share.behind > surface; });
        // Mirroring turns the range around: of 10 pixels, 2 up to 9 become 1 up to 8.
        first = mirrored ? target - end : start;
        behind = mirrored ? target - start : end;
    }

    Share operator[](int i) const { return plain(mirrored_ ? target_ - 1 - i : i); }

    int first = 0, behind = 0;

private:
    Share plain(int i) const
    {
        if (!joins_) {
            // Takes the source pixel under the middle of the target pixel. From 6 to 3 pixels
            // these are 1, 3 and 5; from 2 to 4 they are 0, 0, 1 and 1. 64 bits keep the products
            // from overflowing.
            const int pixel = from_ + int((2 * int64_t(i) + 1) * source_ / (2 * int64_t(target_)));
            return {pixel, pixel + 1};
        }
        const int pixel = from_ + int(int64_t(i) * source_ / target_);
        // Joined shares follow each other without gaps: from 8 to 3 pixels they are 0 to 1, 2 to 4
        // and 5 to 7. When enlarging, the maximum keeps at least one pixel in each.
        return {pixel, std::max(pixel + 1, from_ + int((int64_t(i) + 1) * source_ / target_))};
    }

    // The first whose share is far enough to the right.
    template<class Test> int search(Test test) const
    {
        int low = 0, high = target_;
        while (low < high) {
            const int middle = low + (high - low) / 2;
            if (test(plain(middle)))
                high = middle;
            else
                low = middle + 1;
        }
        return low;
    }

    int target_, source_, from_;
    bool mirrored_, joins_;
};

// The wanted part of the source in another size, from the top left of the part on.
std::shared_ptr<Surface> stretched(const Surface& source, const Shares& columns, const Shares& rows,
                                   const QRect& wanted, int mode)
{
    const std::shared_ptr<Surface> result = MakeSurface(wanted.width(), wanted.height(), source.mono);
    if (!result)
        return nullptr;
    const bool joins = mode == BLACKONWHITE || mode == WHITEONBLACK;
    std::vector<Share> across;
    for (int x = 0; x < wanted.width(); x++)
        across.push_back(columns[x + wanted.left()]);
    // No share in use begins at -1, so the first row is never taken for a repetition.
    int lastRow = -1;
    for (int y = 0; y < wanted.height(); y++) {
        const Share down = rows[y + wanted.top()];
        uint32_t* const to = result->row(y);
        const uint32_t* const from = &source.bits[size_t(down.first) * size_t(source.width)];
        if (!joins && down.first == lastRow) {
            // The same source row again: the row just made is copied. It lies directly before this
            // one, as the result is exactly as wide as wanted.
            std::copy_n(to - wanted.width(), wanted.width(), to);
        } else if (!joins) {
            for (size_t x = 0; x < across.size(); x++)
                to[x] = from[across[x].first];
        } else {
            for (size_t x = 0; x < across.size(); x++) {
                uint32_t joined = from[across[x].first];
                for (int v = down.first; v < down.behind; v++)
                    for (int u = across[x].first; u < across[x].behind; u++) {
                        const uint32_t pixel = source.bits[size_t(v) * size_t(source.width) + size_t(u)];
                        // With BLACKONWHITE a bit stays set only if all pixels of the share have
                        // it, so black wins; with WHITEONBLACK white wins. The first pixel is
                        // joined with itself, which changes nothing.
                        joined = mode == BLACKONWHITE ? joined & pixel : joined | pixel;
                    }
                to[x] = joined;
            }
        }
        lastRow = down.first;
    }
    return result;
}

// size is that of the whole stretched picture, of which only wanted is kept. A source of 1000 by
// 10 for 100 by 40 is first scaled to 100 by 10, and the painter then enlarges it to 40 rows.
std::shared_ptr<Surface> blended(const QImage& source, QSize size, const QRect& wanted)
{
    const std::shared_ptr<Surface> result = MakeSurface(wanted.width(), wanted.height(), false);
    if (!result)
        return nullptr;
    // First what becomes smaller: the painter would pass over pixels. All of a larger one might be more than the
    // memory.
    QPainter painter(&result->image);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(QRect(-wanted.topLeft(), size),
                      source.scaled(size.boundedTo(source.size()), Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
    return result;
}

// A rectangle in pixels with its size made positive; the flags keep what that loses.
struct Place {
    QRect rect;
    bool mirrorX, mirrorY;
};

Place placeOf(const Context& context, int x, int y, int width, int height)
{
    const auto behind = [](int place, int size) {
        // The far edge may lie beyond an int, so it is added in 64 bits and clamped.
        return int(std::clamp<int64_t>(int64_t(place) + size, INT32_MIN, INT32_MAX));
    };
    const POINT a = context.device(POINT{x, y}), b = context.device(POINT{behind(x, width), behind(y, height)});
    // Both a negative size and a mapping that runs backwards swap the corners; together they
    // cancel out.
    return {{std::min(a.x, b.x), std::min(a.y, b.y), std::abs(b.x - a.x), std::abs(b.y - a.y)}, b.x < a.x, b.y < a.y};
}

}

void copyPixels(Surface& to, const Region& area, Surface& from, QPoint way)
{
    // 0xCC is the truth table of SRCCOPY. The empty conversion moves the pixels as they are,
    // whatever the kinds of the surfaces, and no context is told of the change.
    combineAll(to, area & to.rect() & from.rect().translated(way), from, way, {RasterOperation(0xCC), {}, {}, {}});
}

COLORREF GetPixel(HDC handle, int x, int y)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context || context->kind == Context::Kind::Information)
        return 0xFFFFFFFF;
    const bool screen = context->kind == Context::Kind::Screen;
    if (screen)
        readScreen(*context);
    const POINT at = context->device(POINT{x, y});
    const Surface& surface = *context->surface;
    // A screen is bounded by its picture alone, any other context by its clip.
    if (screen ? !surface.rect().contains(at.x, at.y) : !context->clip.contains(QPoint(at.x, at.y)))
        return 0xFFFFFFFF;
    const uint32_t pixel = surface.bits[size_t(at.y) * size_t(surface.width) + size_t(at.x)];
    // Pixels have red in bits 16 to 23, a COLORREF has it lowest: 0xFF102030 becomes 0x00302010.
    return RGB(int(pixel >> 16), int(pixel >> 8), int(pixel));
}

bool PatBlt(HDC handle, int x, int y, int width, int height, uint32_t code)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    // Only bits 16 to 23 count: PATCOPY, 0x00F00021, gives 0xF0.
    const RasterOperation operation{uint8_t(code >> 16)};
    if (!context || operation.usesSource())
        return false;
    const std::optional<Ink> ink = inkOf(*context, *context->brush.object);
    // A brush without ink draws nothing, and that is a success. An operation that needs no
    // pattern, such as DSTINVERT, runs all the same.
    if (ink || !operation.usesPattern())
        paintRegion(*context, placeOf(*context, x, y, width, height).rect, ink.value_or(Ink()), operation);
    return true;
}

bool BitBlt(HDC to, int x, int y, int width, int height, HDC from, int fromX, int fromY, uint32_t code)
{
    // Equal sizes are in the logical units of each context, so different mappings can still make
    // this a stretch.
    return StretchBlt(to, x, y, width, height, from, fromX, fromY, width, height, code);
}

bool StretchBlt(HDC to, int x, int y, int width, int height, HDC from, int fromX, int fromY, int fromWidth,
                int fromHeight, uint32_t code)
{
    const RasterOperation operation{uint8_t(code >> 16)};
    // Without a source in the operation, the source context isn't looked at and may be 0.
    if (!operation.usesSource())
        return PatBlt(to, x, y, width, height, code);
    const std::shared_ptr<Context> target = ContextOf(to), source = ContextOf(from);
    if (!target || !source || source->kind == Context::Kind::Information)
        return false;
    if (operation.usesPattern() && !inkOf(*target, *target->brush.object))
        return true;
    if (source->kind == Context::Kind::Screen)
        readScreen(*source);
    const Place t = placeOf(*target, x, y, width, height);
    const Place s = placeOf(*source, fromX, fromY, fromWidth, fromHeight);
    // Mirrored on both sides is not mirrored at all.
    const bool mirrorX = t.mirrorX != s.mirrorX, mirrorY = t.mirrorY != s.mirrorY;
    if (t.rect.size() == s.rect.size() && !mirrorX && !mirrorY) {
        copyBits(*target, t.rect, *source, t.rect.topLeft() - s.rect.topLeft(), operation);
        return true;
    }
    // Must come before Shares, which divides by the target's size.
    if (t.rect.isEmpty() || s.rect.isEmpty())
        return true;
    Surface& bits = *source->surface;
    const bool joins = target->stretch == BLACKONWHITE || target->stretch == WHITEONBLACK;
    // The target's size is in pixels of the given scale, the source's in those of its own surface,
    // so the same mapping serves coarse and fine versions.
    const auto columnsOf = [&](const Surface& from, int scale) {
        return Shares(t.rect.width() * scale, s.rect.width() * from.scale, s.rect.left() * from.scale, from.width,
                      mirrorX, joins);
    };
    const auto rowsOf = [&](const Surface& from, int scale) {
        return Shares(t.rect.height() * scale, s.rect.height() * from.scale, s.rect.top() * from.scale, from.height,
                      mirrorY, joins);
    };
    const Shares columns = columnsOf(bits, 1), rows = rowsOf(bits, 1);
    // Only the part that shows is made.
    const QRect known(t.rect.left() + columns.first, t.rect.top() + rows.first, columns.behind - columns.first,
                      rows.behind - rows.first);
    // One rectangle around all that shows; copyBits applies the exact clip afterwards.
    const QRect wanted = (target->clip & known).boundingRect();
    if (wanted.isEmpty())
        return true;
    // Holds the stretched picture as if it were a source of its own, so that copyBits can convert
    // and combine it like any other.
    Context middle;
    // Blending and finer versions need a source rectangle that lies wholly in its surface.
    // Otherwise, or for a monochrome source, HALFTONE falls back to picking single pixels.
    const bool whole = bits.rect().contains(s.rect), wholeInColours = whole && !bits.mono;
    const auto picture = [&](const Surface& from) {
        const QRect part = enlarged(s.rect, from.scale);
        return (part == from.image.rect() ? from.image : from.image.copy(part)).mirrored(mirrorX, mirrorY);
    };
    const auto make = [&](const Surface& from, int scale) {
        const QRect part = enlarged(wanted.translated(-t.rect.topLeft()), scale);
        const std::shared_ptr<Surface> made = target->stretch == HALFTONE && wholeInColours
            ? blended(picture(from), t.rect.size() * scale, part)
            : stretched(from, columnsOf(from, scale), rowsOf(from, scale), part, target->stretch);
        // combine works out from the scale how often pixels repeat; this one matches the target's,
        // so they don't.
        if (made)
            made->scale = scale;
        return made;
    };
    middle.surface = make(bits, 1);
    if (!middle.surface) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return false;
    }
    // On a finer screen even a coarse source gains: 100 pixels drawn 50 wide keep all their
    // columns at scale 2. This has to precede the next step, which looks for the target's fine
    // version.
    if (whole && (bits.fine || ScreenScale() > 1))
        target->surface->refine();
    if (whole && target->surface->fine)
        middle.surface->fine = make(bits.finest(), target->surface->fine->scale);
    // Converting to a monochrome target asks the source context for its background colour.
    middle.back = source->back;
    // A sheet stretches by itself, and so keeps only the source's pixels; of a photo, as many as the paper can show.
    std::function<void(QPainter&)> onSheet;
    if (target->surface->page && operation.copiesSource() && wholeInColours)
        onSheet = [&](QPainter& sheet) {
            // A picture of 3000 by 2000 on 600 by 400 is reduced to that; one of 32 by 32 on 200
            // by 200 keeps its 32 by 32 and is asked to be stored without loss.
            const bool isFiner = s.rect.width() > t.rect.width() && s.rect.height() > t.rect.height();
            const QSize size = isFiner ? t.rect.size() : s.rect.size();
            sheet.setRenderHint(QPainter::LosslessImageRendering, !isFiner);
            drawOnSheet(sheet, t.rect, picture(bits).scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
        };
    // The first pixel of the middle picture belongs at the top left of wanted, hence the way.
    copyBits(*target, wanted, middle, wanted.topLeft(), operation, onSheet);
    return true;
}

bool ScrollDC(HDC handle, int dx, int dy, const RECT* area, const RECT* clip, HRGN uncovered, RECT* uncoveredBox)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return false;
    Region part = context->clip;
    if (area)
        part &= context->deviceRect(*area);
    const Region limit = clip ? context->clip & context->deviceRect(*clip) : context->clip;
    const QPoint way(context->deviceWidth(dx), context->deviceHeight(dy));
    // Only pixels from the visible part are moved, and only to places inside the limit.
    const Region moved = part.translated(way) & limit;
    copyBits(*context, moved, *context, way, RasterOperation(0xCC));
    // What lay in the part and got no new pixels. With 100 rows moved up by 10, rows 0 to 89 are
    // filled and 90 to 99 are open. Places whose source was outside the clip count as open too.
    const Region open = (part & limit) - moved;
    // The region is handed out in pixels from the context's corner, the box in logical units.
    if (uncovered)
        SetRegion(uncovered, open.translated(-context->origin.x, -context->origin.y));
    if (uncoveredBox)
        *uncoveredBox = context->logicalRect(open.boundingRect());
    return true;
}

}
