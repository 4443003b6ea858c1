// Surfaces, and contexts as the areas of the layer use them.

#include "platform/inner/draw.h"

#include "platform/inner/handle.h"
#include "platform/inner/image.h"
#include "platform/inner/pdf.h"
#include "platform/inner/tree.h"
#include "platform/screenscale.h"

#include <QGuiApplication>
#include <QPainter>

#include <sys/mman.h>

#include <cmath>
#include <cstring>
#include <new>

namespace platform {
namespace {

// Hands out drawing contexts by handle and turns calls on them into pixels. A handle leads through
// ContextOf() to a context, whose mapping and origin carry logical places to the surface, where
// drawing stays inside the clip. What paint() changes goes on to drawn(), which gathers the dirty
// region, except for memory contexts, and repeats the drawing on a sheet if there is one. A
// surface can hold a second, finer picture, which has to get the same drawing as the coarse one.
Table<Context, Kind::Context>& contexts() { return Table<Context, Kind::Context>::lasting(); }

// A region of many small pieces costs more than the pixels between them.
constexpr int mostPieces = 64;

// Saturates instead of wrapping, so a place far outside stays on its own side.
int limited(int64_t value) { return int(std::clamp<int64_t>(value, INT32_MIN, INT32_MAX)); }

// Half a unit goes away from zero.
int64_t rounded(int64_t value, int64_t divisor)
{
    // The sign moves to the dividend, so that the half added below has the right direction: 5 by
    // -2 becomes -5 by 2, then -6 / 2 = -3. The divisor must not be 0.
    if (divisor < 0) {
        value = -value;
        divisor = -divisor;
    }
    return (value + (value < 0 ? -divisor / 2 : divisor / 2)) / divisor;
}

int onDevice(int64_t value) { return int(std::clamp<int64_t>(value, -farthestPixel, farthestPixel)); }

// New memory all at once: a fault for each page costs more than filling it. What
// can't be had now comes at the first touch.
void ensurePages(const void* start, size_t bytes)
{
    constexpr uintptr_t page = 4096;
    // Rounded inwards, so that only pages wholly inside the block are touched: 10000 bytes from
    // 4100 on give 8192 to 12288, a single page. For a small block last can lie below first; the
    // comparisons below then skip both calls.
    const uintptr_t first = (reinterpret_cast<uintptr_t>(start) + page - 1) & ~(page - 1);
    const uintptr_t last = (reinterpret_cast<uintptr_t>(start) + bytes) & ~(page - 1);
    constexpr uintptr_t hugePage = 2 << 20;
    // This has to come before the pages are filled in, or they would already be there as small
    // ones. Both calls are only hints, so their results don't matter.
    if (last >= first + 4 * hugePage)  // a printer's sheet
        madvise(reinterpret_cast<void*>(first), last - first, MADV_HUGEPAGE);
    if (last >= first + 16 * page)
        madvise(reinterpret_cast<void*>(first), last - first, MADV_POPULATE_WRITE);
}

// The colour at so many 255ths of the way.
uint32_t between(uint32_t from, uint32_t to, int part)
{
    // Both ends are returned untouched, without the rounding of the division.
    if (part == 0 || part == 255)
        return part ? to : from;
    const auto channel = [&](int shift) {
        // Signed, because the way may lead down: from 200 to 100 at 51 gives 200 - 20 = 180. The
        // result stays between both ends, so no channel spills into the next.
        const int low = int(from >> shift & 0xFF), high = int(to >> shift & 0xFF);
        return uint32_t(low + (high - low) * part / 255) << shift;
    };
    return 0xFF000000 | channel(16) | channel(8) | channel(0);
}

// The pixels of both that lie in the area, row by row, as long as the work answers true.
template<class Work> bool forRows(Surface& one, Surface& other, const Region& area, Work work)
{
    // Region parts are in pixels of both surfaces, so they must have the same size. QRect's bottom
    // is its last row, hence the <=.
    for (const QRect& r : area)
        for (int y = r.top(); y <= r.bottom(); y++)
            if (!work(one.row(y) + r.left(), other.row(y) + r.left(), size_t(r.width()) * sizeof(uint32_t)))
                return false;
    return true;
}

HDC add(std::shared_ptr<Context> context)
{
    // Set before there is a handle, since text output reads font.object without asking whether
    // there is one.
    context->pen = stockObject<PenShape>(BLACK_PEN);
    context->brush = stockObject<BrushShape>(WHITE_BRUSH);
    context->font = stockObject<FontShape>(DEVICE_DEFAULT_FONT);
    return contexts().add(std::move(context));
}

}

// Always whole, so that each pixel of a program's is a square: what is painted in parts then equals what is painted at
// once. A scale between gets its pixels from the next greater.
int ScreenScale()
{
    // Read at the first call and kept for good: a ratio of 1.25 gives 2, and without an
    // application it stays 1.
    static const int scale = qGuiApp ? int(std::ceil(qGuiApp->devicePixelRatio())) : 1;
    return scale;
}

std::shared_ptr<Surface> MakeSurface(int width, int height, bool mono)
{
    // Lack of memory becomes a null result, which refine() and MakeContext() check for.
    try {
        auto surface = std::make_shared<Surface>();
        surface->width = std::max(1, width);
        surface->height = std::max(1, height);
        surface->mono = mono;
        // Widened before multiplying, as the product of two ints could overflow.
        const size_t pixels = size_t(surface->width) * size_t(surface->height);
        // Reserving gets the memory without filling it, so the pages can be fetched in one go. The
        // assign below fits into that capacity and so writes to the same block.
        surface->bits.reserve(pixels);
        ensurePages(surface->bits.data(), pixels * sizeof(uint32_t));
        surface->bits.assign(pixels, 0xFFFFFFFF);
        // The image doesn't own the pixels but looks into bits, so that vector must not be
        // reallocated while the image is in use.
        surface->image = QImage(reinterpret_cast<uchar*>(surface->bits.data()), surface->width, surface->height,
                                surface->width * 4, QImage::Format_RGB32);
        return surface;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

void Surface::refine()
{
    // A metafile that is being recorded has more pixels than that, and none of them is for the screen.
    constexpr int64_t mostPixels = 8 << 20;
    // The limit itself is still allowed: 4096 by 2048 is exactly 8 << 20 pixels and gets refined.
    if (fine || page || int64_t{width} * height > mostPixels)
        return;
    const std::shared_ptr<Surface> made = MakeSurface(width * ScreenScale(), height * ScreenScale(), mono);
    if (!made)
        return;
    made->scale = ScreenScale();
    // What has been drawn so far is carried over enlarged: at scale 2, rows 4 and 5 both come from
    // row 2.
    for (int y = 0; y < made->height; y++)
        repeatPixels(made->row(y), row(y / made->scale), made->width, made->scale);
    // Set only once it is filled. If there was no memory for it, the surface goes on with its
    // coarse picture alone.
    fine = made;
}

HDC MakeContext(std::shared_ptr<Surface> surface, POINT origin, const Region& visible, const Measures& measures)
{
    // The result of MakeSurface() can thus be passed on unchecked; a failure there becomes handle
    // 0 here.
    if (!surface)
        return 0;
    auto context = std::make_shared<Context>();
    // The surface's bounds are needed here, before the pointer is moved away below.
    context->visible = visible & surface->rect();
    context->clip = context->visible;
    context->surface = std::move(surface);
    context->origin = context->brushOrigin = origin;
    context->measures = measures;
    return add(std::move(context));
}

HDC MakeScreenContext()
{
    auto context = std::make_shared<Context>();
    context->kind = Context::Kind::Screen;
    // A single pixel is enough here, while the measures are those of the whole screen.
    context->surface = MakeSurface(1, 1, false);
    context->measures = screenMeasures();
    return add(std::move(context));
}

std::shared_ptr<Context> ContextOf(HDC handle)
{
    // The caller shares ownership, so the context outlives its call even if the handle goes
    // meanwhile.
    std::shared_ptr<Context> context = contexts().get(handle);
    if (!context)
        SetLastError(ERROR_INVALID_HANDLE);
    return context;
}

POINT Mapping::toDevice(POINT p) const
{
    // In 64 bits, since neither the difference nor its product with an extent need fit into an
    // int. With window origin 10, window extent 100, viewport extent 200 and viewport origin 5, x
    // = 35 becomes 25, then 50, then 55.
    int64_t x = int64_t(p.x) - windowOrigin.x, y = int64_t(p.y) - windowOrigin.y;
    if (windowExtent != viewportExtent) {
        x = rounded(x * viewportExtent.cx, windowExtent.cx);
        y = rounded(y * viewportExtent.cy, windowExtent.cy);
    }
    return {onDevice(x + viewportOrigin.x), onDevice(y + viewportOrigin.y)};
}

POINT Mapping::toLogical(POINT p) const
{
    // The steps of toDevice() backwards: 55 gives 50, then 25, then 35 with the same numbers.
    // Rounding means that a round trip need not return the same place.
    int64_t x = int64_t(p.x) - viewportOrigin.x, y = int64_t(p.y) - viewportOrigin.y;
    if (windowExtent != viewportExtent) {
        x = rounded(x * windowExtent.cx, viewportExtent.cx);
        y = rounded(y * windowExtent.cy, viewportExtent.cy);
    }
    return {limited(x + windowOrigin.x), limited(y + windowOrigin.y)};
}

Context::~Context()
{
    // The picture notes where it is selected and would otherwise go on naming a context that is
    // gone.
    if (picture)
        picture->selectedIn = 0;
}

POINT Context::device(POINT logical) const
{
    // The mapping knows only the context's own area; origin is where that area begins on the
    // surface.
    const POINT p = mapping.toDevice(logical);
    return {p.x + origin.x, p.y + origin.y};
}

int Context::deviceWidth(int logical) const
{
    // A length takes only the extents, never the origins, and keeps its sign. With 96 pixels to
    // 1440 units, 10 units are 0.67 pixels and become 1.
    return onDevice(rounded(int64_t(logical) * mapping.viewportExtent.cx, mapping.windowExtent.cx));
}

int Context::deviceHeight(int logical) const
{
    return onDevice(rounded(int64_t(logical) * mapping.viewportExtent.cy, mapping.windowExtent.cy));
}

QRect Context::deviceRect(RECT logical) const
{
    // Either axis may run backwards, which swaps the corners: 0 to 10 may become 0 to -10, and the
    // rectangle then starts at -10 with width 10.
    const POINT a = device(POINT{logical.left, logical.top}), b = device(POINT{logical.right, logical.bottom});
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::abs(b.x - a.x), std::abs(b.y - a.y)};
}

RECT Context::logicalRect(const QRect& onSurface) const
{
    // Mapping an empty rectangle would move it to some other place; callers get all zeros instead.
    if (onSurface.isEmpty())
        return {};
    const RECT r = rectOf(onSurface.translated(-origin.x, -origin.y));
    const POINT a = mapping.toLogical({r.left, r.top}), b = mapping.toLogical({r.right, r.bottom});
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x), std::max(a.y, b.y)};
}

uint32_t Context::pixel(COLORREF colour) const
{
    const uint32_t red = GetRValue(colour), green = GetGValue(colour), blue = GetBValue(colour);
    // The weights add up to 10, so white is 2550 and the limit is half of it. Grey 127 gives 1270
    // and turns black, 128 gives 1280 and turns white.
    if (surface->mono)
        return red * 3 + green * 6 + blue >= 1275 ? 0xFFFFFFFF : 0xFF000000;
    return 0xFF000000 | red << 16 | green << 8 | blue;
}

// The chosen region is relative to the context and visible is on the surface, hence the shift.
// Call this after either of them or the origin changes, as clip is only a stored result.
void Context::updateClip() { clip = chosen ? visible & chosen->translated(origin.x, origin.y) : visible; }

void Context::drawn(const Region& area, const std::function<void(QPainter&)>& calls)
{
    if (kind == Kind::Memory)
        return;
    if (area.rectCount() > mostPieces)
        surface->dirty |= area.boundingRect();
    else
        surface->dirty |= area;
    if (surface->dirty.rectCount() > mostPieces) {
        // With room to spare: more pieces are likely to follow, as in a dissolve, and those inside cost nothing.
        const QRect box = surface->dirty.boundingRect();
        // A box of 100 by 40 grows by 20 on each side to 140 by 80, then is cut to the surface.
        const int spare = std::min(box.width(), box.height()) / 2;
        surface->dirty = box.adjusted(-spare, -spare, spare, spare) & surface->rect();
    }
    if (!surface->page || IsMemoryShort())
        return;
    // Saved and restored around the calls, so that neither the clip nor a pen set by them reaches
    // the next drawing on the sheet.
    surface->page->save();
    surface->page->setClipRegion(area);
    // Calls are repeated at the sheet's own fineness. Without them the finished pixels are copied,
    // so the surface must already be painted.
    if (calls)
        calls(*surface->page);
    else if (const QRect box = area.boundingRect(); !box.isEmpty())
        drawOnSheet(*surface->page, box, surface->image.copy(box));
    surface->page->restore();
}

void Context::fill(const Region& region, COLORREF colour)
{
    Ink ink;
    // Through pixel(), so that a mono surface gets only black or white.
    ink.colour = pixel(colour);
    paintRegion(*this, region, ink, RasterOperation(0xF0));
}

void Context::paint(RECT touched, const std::function<void(QPainter&)>& calls)
{
    // The caller's rectangle must cover all that the calls paint: what lies outside is cut off and
    // isn't marked as dirty.
    const Region area = clip & rectangleOf(touched);
    if (area.isEmpty())
        return;
    // Before anything is painted: the finer picture starts from the old pixels and then gets this
    // drawing at its own scale.
    if (ScreenScale() > 1)
        surface->refine();
    // Mostly texts, which take long: where both pictures are alike, they stay so.
    Surface* const fine = surface->fine.get();
    // Compared before the coarse picture changes. Only at scale 1 do the rows of both match in
    // length.
    const bool areAlike = fine && fine->scale == 1
        && forRows(*surface, *fine, area, [](auto* a, auto* b, size_t bytes) { return !std::memcmp(a, b, bytes); });
    paintPicture(*surface, area, rop2, calls);
    // The roles are swapped here, the finer picture being the target. memcpy returns that target,
    // which is never null, so the walk doesn't stop early.
    if (areAlike)
        forRows(*fine, *surface, area, [](auto* to, auto* from, size_t bytes) { return std::memcpy(to, from, bytes); });
    else if (fine)
        paintPicture(*fine, area, rop2, calls);
    // Other modes depend on what lies below, which a sheet can't combine in the same way, so there
    // the finished pixels are sent.
    drawn(area, rop2 == R2_COPYPEN ? calls : nullptr);
}

void paintPicture(Surface& picture, const Region& area, int rop2, const std::function<void(QPainter&)>& calls)
{
    if (area.isEmpty())
        return;
    if (rop2 == R2_COPYPEN) {
        QPainter painter(&picture.image);
        // The scale is set before the clip, so that the region, given in coarse pixels, is
        // enlarged with it.
        painter.scale(picture.scale, picture.scale);
        painter.setClipRegion(area);
        calls(painter);
        return;
    }
    // What the calls would paint is found apart, so that outline and inside meet
    // the ground once each.
    const QRect box = enlarged(area.boundingRect(), picture.scale);
    QImage apart(box.size(), QImage::Format_ARGB32_Premultiplied);
    apart.fill(0);
    QPainter painter(&apart);
    // The box is already in enlarged pixels, so the shift has to come before the scale.
    painter.translate(-box.topLeft());
    painter.scale(picture.scale, picture.scale);
    calls(painter);
    painter.end();
    const RasterOperation operation = RasterOperation::ofPenMode(rop2);
    std::vector<uint32_t> colours, result;
    for (const QRect& part : area) {
        const QRect r = enlarged(part, picture.scale);
        for (int y = r.top(); y <= r.bottom(); y++) {
            uint32_t* const target = picture.row(y) + r.left();
            const auto* const painted =
                reinterpret_cast<const uint32_t*>(apart.constScanLine(y - box.top())) + r.left() - box.left();
            colours.resize(size_t(r.width()));
            // The operation needs full colours; how much of a pixel is covered is applied only at
            // the end.
            std::transform(painted, painted + r.width(), colours.begin(), [](QRgb c) { return qUnpremultiply(c); });
            result.assign(target, target + r.width());
            operation.run(result.data(), colours.data(), nullptr, r.width());
            // Coverage 0 leaves the ground as it was, 255 takes the combined colour, and the soft
            // edges between get a share of both.
            for (int x = 0; x < r.width(); x++)
                target[x] = between(target[x], result[size_t(x)], qAlpha(painted[x]));
        }
    }
}

}
