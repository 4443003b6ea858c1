// Surfaces, regions, and the contexts that draw on them.

#include "platform/inner/surface.h"

#include "platform/inner/handle.h"

#include <QPainter>

#include <new>

namespace platform {

namespace {

// Keeps contexts and regions in tables behind handles, and draws into surfaces whose pixels lie in
// plain memory. MakeSurface makes the pixels, and MakeContext ties a context to them and cuts its
// clip to their bounds. Context::fill and Context::paint stay inside that clip, and both add what
// they touched to the surface's dirty region.
Table<Context, Kind::Context>& contexts()
{
    static Table<Context, Kind::Context> table;
    return table;
}

Table<Region, Kind::Region>& regions()
{
    static Table<Region, Kind::Region> table;
    return table;
}

// A COLORREF has red in its lowest byte, the surface has blue there, with the top byte full:
// 0x0000FF becomes 0xFFFF0000.
uint32_t pixelOf(COLORREF colour)
{
    return 0xFF000000u | uint32_t(GetRValue(colour)) << 16 | uint32_t(GetGValue(colour)) << 8 | GetBValue(colour);
}

}

// Sizes below 1 become 1, and the pixels start out white. Null if memory runs out, which
// MakeContext doesn't check for.
std::shared_ptr<Surface> MakeSurface(int width, int height, bool mono)
{
    try {
        auto surface = std::make_shared<Surface>();
        surface->width = std::max(1, width);
        surface->height = std::max(1, height);
        surface->mono = mono;
        surface->bits.assign(size_t(surface->width) * size_t(surface->height), 0xFFFFFFFF);
        // The image draws into bits without owning them, so bits must be filled before this and
        // never reallocated while the image is in use.
        surface->image = QImage(reinterpret_cast<uchar*>(surface->bits.data()), surface->width, surface->height,
                                surface->width * 4, QImage::Format_RGB32);
        return surface;
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

HDC MakeContext(std::shared_ptr<Surface> surface, POINT origin, const Region& visible, const Measures& measures)
{
    auto context = std::make_shared<Context>();
    // Has to come before the surface is moved away. fill writes to rows without any check but this
    // clip.
    context->clip = visible & QRect(0, 0, surface->width, surface->height);
    context->surface = std::move(surface);
    context->origin = context->brushOrigin = origin;
    context->measures = measures;
    return contexts().add(std::move(context));
}

std::shared_ptr<Context> ContextOf(HDC context)
{
    return contexts().get(context);
}

// A copy, so later changes to it don't reach the handle's region; an unknown handle gives an empty
// one.
Region RegionOf(HRGN region)
{
    const std::shared_ptr<Region> found = regions().get(region);
    return found ? *found : Region();
}

HRGN MakeRegion(const Region& region)
{
    return regions().add(std::make_shared<Region>(region));
}

bool SetRegion(HRGN region, const Region& shape)
{
    const std::shared_ptr<Region> found = regions().get(region);
    if (found)
        *found = shape;
    return found != nullptr;
}

POINT Context::device(POINT logical) const
{
    return {logical.x + origin.x, logical.y + origin.y};
}

int Context::deviceWidth(int logical) const
{
    return logical;
}

int Context::deviceHeight(int logical) const
{
    return logical;
}

void Context::fill(const Region& region, COLORREF colour)
{
    const Region area = region & clip;
    for (const QRect& r : area)
        for (int y = r.top(); y <= r.bottom(); y++)
            std::fill_n(surface->row(y) + r.left(), r.width(), pixelOf(colour));
    surface->dirty |= area;
}

// touched is in device coordinates and must cover all that calls draws: the rest is clipped off.
// If nothing of it is visible, calls doesn't run at all.
void Context::paint(RECT touched, const std::function<void(QPainter&)>& calls)
{
    const Region area = clip & rectangleOf(touched);
    if (area.isEmpty())
        return;
    QPainter painter(&surface->image);
    painter.setClipRegion(area);
    calls(painter);
    painter.end();
    surface->dirty |= area;
}

}
