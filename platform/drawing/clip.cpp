// Regions of pixels, and the clips of contexts.

#include "platform/inner/draw.h"

#include "platform/inner/handle.h"

namespace platform {
namespace {

// Region handles stand for Region objects in one lasting table, and functions work on the shared
// object or on a copy of it. Region changes run through change, which reports the resulting kind,
// so 0 is left free to mean failure. Clip changes run through changeClip: they edit a context's
// chosen region, and updateClip must follow before the kind of the clip is read. The chosen region
// is kept relative to the context's origin while the visible one is not, so helpers shift between
// the two.
Table<Region, Kind::Region>& regions() { return Table<Region, Kind::Region>::lasting(); }

int kindOf(const Region& region)
{
    return region.isEmpty() ? NULLREGION : region.rectCount() == 1 ? SIMPLEREGION : COMPLEXREGION;
}

// Changes a region; 0 for a dead handle.
template<class Change> int change(HRGN handle, Change act)
{
    const std::shared_ptr<Region> region = regions().get(handle);
    if (!region) {
        SetLastError(ERROR_INVALID_HANDLE);
        return 0;
    }
    act(*region);
    return kindOf(*region);
}

// Changes a clip that is kept from the context's corner on.
template<class Change> int changeClip(HDC handle, Change act)
{
    const std::shared_ptr<Context> context = ContextOf(handle);
    if (!context)
        return 0;
    act(*context);
    context->updateClip();
    return kindOf(context->clip);
}

// Corners may come in either order, and the right and bottom edges lie outside: left 10 and right
// 4 give x 4 and width 6, so pixels 4 to 9. Places are limited before the widths are taken, which
// keeps these within twice farthestPixel.
Region rectangle(int left, int top, int right, int bottom)
{
    const auto limited = [](int place) { return std::clamp(place, -farthestPixel, farthestPixel); };
    const auto [x1, x2] = std::minmax({limited(left), limited(right)});
    const auto [y1, y2] = std::minmax({limited(top), limited(bottom)});
    return QRect(x1, y1, x2 - x1, y2 - y1);
}

// Without a chosen region the whole visible area stands in for it, shifted back by the origin.
Region chosenOf(const Context& context)
{
    return context.chosen ? *context.chosen : context.visible.translated(-context.origin.x, -context.origin.y);
}

// With the origin at x 100, a device rectangle that starts at 130 comes out at 30.
QRect fromCorner(const Context& context, RECT logical)
{
    return context.deviceRect(logical).translated(-context.origin.x, -context.origin.y);
}

}

// A dead handle gives an empty region and sets no error here, so the hit tests below answer false
// for it.
Region RegionOf(HRGN region)
{
    const std::shared_ptr<Region> found = regions().get(region);
    return found ? *found : Region();
}

HRGN MakeRegion(const Region& region) { return regions().add(std::make_shared<Region>(region)); }

// An empty shape succeeds too, since NULLREGION is not 0.
bool SetRegion(HRGN region, const Region& shape)
{
    return change(region, [&](Region& r) { r = shape; }) != 0;
}

HRGN CreateRectRgn(int left, int top, int right, int bottom) { return MakeRegion(rectangle(left, top, right, bottom)); }

HRGN CreateRectRgnIndirect(const RECT* rect) { return CreateRectRgn(rect->left, rect->top, rect->right, rect->bottom); }

bool SetRectRgn(HRGN region, int left, int top, int right, int bottom)
{
    return SetRegion(region, rectangle(left, top, right, bottom));
}

int CombineRgn(HRGN result, HRGN a, HRGN b, int how)
{
    const std::shared_ptr<Region> first = regions().get(a), second = regions().get(b);
    // RGN_COPY reads no second region, so b may be null or dead there.
    if (!first || (!second && how != RGN_COPY)) {
        SetLastError(ERROR_INVALID_HANDLE);
        return 0;
    }
    // The result must already exist. An unknown mode leaves it as it was and still returns its
    // kind.
    return change(result, [&](Region& r) {
        switch (how) {
        case RGN_AND:
            r = *first & *second;
            break;
        case RGN_OR:
            r = *first | *second;
            break;
        case RGN_XOR:
            r = *first ^ *second;
            break;
        case RGN_DIFF:
            r = *first - *second;
            break;
        case RGN_COPY:
            r = *first;
            break;
        }
    });
}

int CountRegionParts(HRGN region) { return RegionOf(region).rectCount(); }

int GetRgnBox(HRGN region, RECT* box)
{
    *box = {};
    return change(region, [&](const Region& r) {
        if (!r.isEmpty())
            *box = rectOf(r.boundingRect());
    });
}

bool RectInRegion(HRGN region, const RECT* rect)
{
    return RegionOf(region).intersects(rectangle(rect->left, rect->top, rect->right, rect->bottom));
}

bool PtInRegion(HRGN region, int x, int y) { return RegionOf(region).contains(QPoint(x, y)); }

int SelectClipRgn(HDC context, HRGN region)
{
    // Checked first because RegionOf would turn a dead handle into an empty region, and that would
    // clip everything away. A null region is allowed and removes the chosen one.
    if (region && KindOf(region) != Kind::Region) {
        SetLastError(ERROR_INVALID_HANDLE);
        return 0;
    }
    return changeClip(context, [&](Context& c) {
        c.chosen.reset();
        if (region)
            c.chosen = RegionOf(region);
    });
}

int OffsetClipRgn(HDC context, int dx, int dy)
{
    return changeClip(context, [&](Context& c) {
        if (c.chosen)
            c.chosen->translate(c.deviceWidth(dx), c.deviceHeight(dy));
    });
}

// If nothing was chosen before, the visible area of this moment becomes part of the chosen region.
int IntersectClipRect(HDC context, int left, int top, int right, int bottom)
{
    return changeClip(context, [&](Context& c) { c.chosen = chosenOf(c) & fromCorner(c, {left, top, right, bottom}); });
}

int ExcludeClipRect(HDC context, int left, int top, int right, int bottom)
{
    return changeClip(context, [&](Context& c) { c.chosen = chosenOf(c) - fromCorner(c, {left, top, right, bottom}); });
}

int GetClipBox(HDC context, RECT* box)
{
    *box = {};
    return changeClip(context, [&](const Context& c) { *box = c.logicalRect(c.clip.boundingRect()); });
}

}
