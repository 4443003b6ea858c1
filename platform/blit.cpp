// Moving bits: from one surface to another, within one, stretched, and through
// any raster operation.

#include "platform/inner/draw.h"

#include "platform/inner/tree.h"

#include <algorithm>
#include <cstring>

namespace platform {

namespace {

// The error code is set here when there is no context, so the calls below just answer their own
// failure value.
std::shared_ptr<Context> contextOf(HDC handle)
{
    std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        SetLastError(ERROR_INVALID_HANDLE);
    return context;
}

// The layer's own windows as they lie on the screen.
void readScreen(Context& context)
{
    // If no surface can be made, the context keeps the one it had.
    const SIZE size = screenSize();
    std::shared_ptr<Surface> all = MakeSurface(size.cx, size.cy, false);
    if (!all)
        return;
    std::fill(all->bits.begin(), all->bits.end(), 0xFF000000);
    // The list is walked from its end, so where windows overlap, the one nearer its beginning is
    // copied last and stays visible.
    for (auto top = topWindows().rbegin(); top != topWindows().rend(); ++top) {
        const Window& w = **top;
        if (!w.surface || !w.has(WS_VISIBLE) || w.has(WS_MINIMIZE))
            continue;
        const RECT place = shownPlace(w);
        // Cut to the screen, since a window may hang over its edge; an empty overlap makes the
        // loop below run zero times.
        const QRect seen = w.surface->rect().translated(place.left, place.top) & all->rect();
        for (int y = seen.top(); y <= seen.bottom(); y++)
            std::copy_n(w.surface->row(y - place.top) + seen.left() - place.left, seen.width(), all->row(y) + seen.left());
    }
    context.surface = std::move(all);
}

// How the pixels of one surface become those of another kind.
struct Conversion {
    enum { None, ToColours, ToMono } kind = None;
    uint32_t zero = 0, one = 0;     // ToColours
    uint32_t ground = 0;            // ToMono: becomes white

    // Colours are taken from both contexts: a mono source is painted in the target's text and back
    // colours, while a mono target compares with the source's back colour. Between surfaces of one
    // kind they stay 0 and unread.
    Conversion(const Context& to, const Context& from)
    {
        if (to.surface->mono == from.surface->mono)
            return;
        kind = to.surface->mono ? ToMono : ToColours;
        zero = to.pixel(to.text);
        one = to.pixel(to.back);
        ground = from.pixel(from.back);
    }

    // The two rows must not overlap; copyBits gives a separate buffer as the target.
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
    // Moving down by 10, the rectangle at row 20 reads from row 10 on. It must be written before
    // the one at row 10 overwrites that, hence lower ones first. Going right, the same holds for
    // the columns of rectangles with the same top.
    std::vector<QRect> result(area.begin(), area.end());
    std::sort(result.begin(), result.end(), [&](const QRect& a, const QRect& b) {
        if (a.top() != b.top())
            return way.y() > 0 ? a.top() > b.top() : a.top() < b.top();
        return way.x() > 0 ? a.left() > b.left() : a.left() < b.left();
    });
    return result;
}

// The source lies at the same place of the target, moved by way.
void copyBits(Context& to, const Region& wanted, Context& from, QPoint way, const RasterOperation& operation)
{
    // Target pixels whose source would lie outside its surface are dropped and stay as they are.
    // On the target's side the clip is the one limit, so it must lie within the surface.
    const Region area = wanted & to.clip & from.surface->rect().translated(way);
    if (area.isEmpty())
        return;
    Surface& target = *to.surface;
    Surface& source = *from.surface;
    const bool within = &target == &source;
    const Conversion conversion(to, from);
    const bool patterned = operation.usesPattern();
    const std::optional<Ink> ink = patterned ? inkOf(to, *to.brush.object) : std::nullopt;
    std::vector<uint32_t> row;
    for (const QRect& r : within ? inOrder(area, way) : std::vector<QRect>(area.begin(), area.end())) {
        // Without a pattern the rows aren't read, so a single pixel is enough for the rectangle.
        const InkRows pattern(ink.value_or(Ink()), to.brushOrigin, patterned ? r : QRect(0, 0, 1, 1));
        row.resize(size_t(r.width()));
        for (int i = 0; i < r.height(); i++) {
            // Within one surface, a move down goes from the bottom row up. Moved by 1, row 8 reads
            // row 7 before row 7 is itself overwritten.
            const int y = within && way.y() > 0 ? r.bottom() - i : r.top() + i;
            uint32_t* const pixels = target.row(y) + r.left();
            const uint32_t* bits = source.row(y - way.y()) + r.left() - way.x();
            if (conversion.kind == Conversion::None && !within && operation.copiesSource()) {
                std::memcpy(pixels, bits, size_t(r.width()) * 4);
                continue;
            }
            // In a sideways move both ranges lie in the same row and may overlap, which memmove
            // allows and memcpy doesn't.
            if (within && operation.copiesSource()) {
                std::memmove(pixels, bits, size_t(r.width()) * 4);
                continue;
            }
            // Other operations within one surface also read from a copy of the row, as they would
            // otherwise write over source pixels still to be read.
            if (within || conversion.kind != Conversion::None) {
                conversion.run(row.data(), bits, r.width());
                bits = row.data();
            }
            operation.run(pixels, patterned ? pattern.row(y) : nullptr, bits, r.width());
        }
    }
    to.drawn(area);
}

// First pixel of the source for each of the target, and one behind the last.
std::vector<int> shares(int target, int source, bool mirrored, bool joins)
{
    std::vector<int> result(size_t(target) + 1);
    for (int i = 0; i <= target; i++)
        result[size_t(i)] = int(joins ? int64_t(i) * source / target : (int64_t(2 * i + 1) * source) / (2 * int64_t(target)));
    if (mirrored)
        std::reverse(result.begin(), result.end());
    return result;
}

// A picture of the source in the size of the target.
std::shared_ptr<Surface> stretched(const Context& from, const QRect& source, const QRect& wanted, QSize whole, bool mirrorX,
                                   bool mirrorY, int mode)
{
    // The picture stays mono if the source is; copyBits converts it afterwards, with the colours
    // of the contexts.
    const std::shared_ptr<Surface> result = MakeSurface(wanted.width(), wanted.height(), from.surface->mono);
    if (!result)
        return nullptr;
    const bool joins = mode == BLACKONWHITE || mode == WHITEONBLACK;
    const std::vector<int> columns = shares(whole.width(), source.width(), mirrorX, joins);
    const std::vector<int> rows = shares(whole.height(), source.height(), mirrorY, joins);
    const Surface& s = *from.surface;
    const QRect bounds = s.rect();
    const auto span = [&](const std::vector<int>& edges, int i, bool mirrored) {
        const int first = edges[size_t(mirrored ? i + 1 : i)];
        // When enlarging, neighbouring edges can be equal: 2 pixels on 4 give 0, 0, 1, 1, 2. Each
        // target pixel still gets at least one source pixel.
        const int behind = joins ? std::max(first + 1, edges[size_t(mirrored ? i : i + 1)]) : first + 1;
        return std::pair(first, behind);
    };
    // No row starts there, so the first one is made and not copied from a row before it.
    int lastRow = INT32_MIN;
    for (int y = 0; y < wanted.height(); y++) {
        const auto [top, bottom] = span(rows, y + wanted.top(), mirrorY);
        if (!joins && top == lastRow) {
            std::copy_n(result->row(y - 1), wanted.width(), result->row(y));
            continue;
        }
        lastRow = top;
        uint32_t* const to = result->row(y);
        for (int x = 0; x < wanted.width(); x++) {
            const auto [left, right] = span(columns, x + wanted.left(), mirrorX);
            if (!joins) {
                const QPoint at(source.left() + left, source.top() + top);
                to[x] = bounds.contains(at) ? s.bits[size_t(at.y()) * size_t(s.width) + size_t(at.x())] : 0xFFFFFFFF;
                continue;
            }
            // BLACKONWHITE starts white and joins by AND, so one black pixel darkens the result;
            // WHITEONBLACK starts black and joins by OR. Source pixels beyond the surface are
            // skipped, and if all are, the starting colour remains.
            uint32_t joined = mode == BLACKONWHITE ? 0xFFFFFFFF : 0xFF000000;
            for (int v = top; v < bottom; v++)
                for (int u = left; u < right; u++) {
                    const QPoint at(source.left() + u, source.top() + v);
                    if (!bounds.contains(at))
                        continue;
                    const uint32_t pixel = s.bits[size_t(at.y()) * size_t(s.width) + size_t(at.x())];
                    joined = mode == BLACKONWHITE ? joined & pixel : joined | pixel;
                }
            to[x] = joined;
        }
    }
    return result;
}

struct Place {
    QRect rect;
    bool mirrorX, mirrorY;
};

// Both corners are mapped, so a negative size or a reversed axis shows as swapped corners. If
// units map one to one, x 10 with width -4 gives left 6, width 4 and mirrorX.
Place placeOf(const Context& context, int x, int y, int width, int height)
{
    const POINT a = context.device(POINT{x, y}), b = context.device(POINT{x + width, y + height});
    return {{std::min(a.x, b.x), std::min(a.y, b.y), std::abs(b.x - a.x), std::abs(b.y - a.y)}, b.x < a.x, b.y < a.y};
}

}

// On the screen, each call puts together a new picture of all windows, so reading many pixels this
// way is slow.
COLORREF GetPixel(HDC handle, int x, int y)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    if (!context || context->kind == Context::Kind::Information)
        return 0xFFFFFFFF;
    const bool screen = context->kind == Context::Kind::Screen;
    if (screen)
        readScreen(*context);
    const POINT at = context->device(POINT{x, y});
    const Surface& surface = *context->surface;
    // This check also keeps negative coordinates from the index below, where they would become
    // huge.
    if (screen ? !surface.rect().contains(at.x, at.y) : !context->clip.contains(QPoint(at.x, at.y)))
        return 0xFFFFFFFF;
    const uint32_t pixel = surface.bits[size_t(at.y) * size_t(surface.width) + size_t(at.x)];
    return RGB(int(pixel >> 16), int(pixel >> 8), int(pixel));
}

bool PatBlt(HDC handle, int x, int y, int width, int height, uint32_t code)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    // The operation is in bits 16 to 23 of the code: SRCCOPY, 0x00CC0020, gives 0xCC.
    const RasterOperation operation{uint8_t(code >> 16)};
    if (!context || operation.usesSource())
        return false;
    const std::optional<Ink> ink = inkOf(*context, *context->brush.object);
    // A brush without ink draws nothing, and the call still succeeds. Operations that ignore the
    // pattern run all the same, with a default ink.
    if (ink || !operation.usesPattern())
        paintRegion(*context, placeOf(*context, x, y, width, height).rect, ink.value_or(Ink()), operation);
    return true;
}

bool BitBlt(HDC to, int x, int y, int width, int height, HDC from, int fromX, int fromY, uint32_t code)
{
    // The size is given in each context's own units, so contexts with different mappings can still
    // cause stretching.
    return StretchBlt(to, x, y, width, height, from, fromX, fromY, width, height, code);
}

bool StretchBlt(HDC to, int x, int y, int width, int height, HDC from, int fromX, int fromY, int fromWidth,
                int fromHeight, uint32_t code)
{
    const RasterOperation operation{uint8_t(code >> 16)};
    // Here the source handle isn't looked at, and may be 0.
    if (!operation.usesSource())
        return PatBlt(to, x, y, width, height, code);
    const std::shared_ptr<Context> target = contextOf(to), source = contextOf(from);
    if (!target || !source || source->kind == Context::Kind::Information)
        return false;
    if (operation.usesPattern() && !inkOf(*target, *target->brush.object))
        return true;
    if (source->kind == Context::Kind::Screen)
        readScreen(*source);
    const Place t = placeOf(*target, x, y, width, height);
    const Place s = placeOf(*source, fromX, fromY, fromWidth, fromHeight);
    // If both places are mirrored the same way, the effects cancel out.
    const bool mirrorX = t.mirrorX != s.mirrorX, mirrorY = t.mirrorY != s.mirrorY;
    if (t.rect.size() == s.rect.size() && !mirrorX && !mirrorY) {
        copyBits(*target, t.rect, *source, t.rect.topLeft() - s.rect.topLeft(), operation);
        return true;
    }
    // Besides saving work, this keeps a size of 0 from the divisions in shares.
    if (t.rect.isEmpty() || s.rect.isEmpty())
        return true;
    // Only the part that shows is made.
    const QRect wanted = (Region(t.rect) & target->clip).boundingRect();
    if (wanted.isEmpty())
        return true;
    Context middle;
    middle.surface = stretched(*source, s.rect, wanted.translated(-t.rect.topLeft()), t.rect.size(), mirrorX, mirrorY, target->stretch);
    if (!middle.surface) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return false;
    }
    // A mono target turns pixels of the source's back colour white, so the picture in between must
    // carry that colour.
    middle.back = source->back;
    // The picture begins at 0, 0, so the way is simply the corner of the wanted part. Its box can
    // be larger than the clip, which copyBits applies again.
    copyBits(*target, wanted, middle, wanted.topLeft(), operation);
    return true;
}

bool ScrollDC(HDC handle, int dx, int dy, const RECT* area, const RECT* clip, HRGN uncovered, RECT* uncoveredBox)
{
    const std::shared_ptr<Context> context = contextOf(handle);
    if (!context)
        return false;
    Region part = context->clip;
    if (area)
        part &= context->deviceRect(*area);
    const Region limit = clip ? context->clip & context->deviceRect(*clip) : context->clip;
    const QPoint way(context->deviceWidth(dx), context->deviceHeight(dy));
    const Region moved = part.translated(way) & limit;
    copyBits(*context, moved, *context, way, RasterOperation(0xCC));
    // What either position covers within the limit, less what was just filled. Columns 0 to 9
    // moved right by 3 within the same limit fill 3 to 9 and leave 0 to 2 open.
    const Region open = ((part | part.translated(way)) & limit) - moved;
    // The region goes out in device units counted from the context's origin, while the box below
    // is also turned into logical units.
    const Region told = open.translated(-context->origin.x, -context->origin.y);
    if (uncovered)
        SetRegion(uncovered, told);
    if (uncoveredBox) {
        *uncoveredBox = {};
        if (!told.isEmpty()) {
            const RECT box = rectOf(told.boundingRect());
            // A reversed axis swaps the corners, so they are sorted again afterwards. If nothing
            // is open, the box stays all 0.
            const POINT a = context->mapping.toLogical({box.left, box.top}), b = context->mapping.toLogical({box.right, box.bottom});
            *uncoveredBox = {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
        }
    }
    return true;
}

}
