// The records of a metafile that clip to an area or fill one: regions and floods.
//
// Regions lie in the metafile's units, so that they grow and move with its picture.
// The clip of the context is what it was at the start, cut by the metafile's own.

#include "platform/inner/metafileplay.h"

#include "platform/inner/draw.h"
#include "platform/inner/outline.h"

namespace platform::metafile {
namespace {

constexpr uint8_t invertsTarget = 0x55;

// That which the first word names, as far as it lies within the limit.
Region regionOnSurface(const Play& p, const QRect& limit)
{
    Pixels pixels;
    for (const QRect& logical : RegionOf(p.object(0))) {
        const QRect rect = p.context.deviceRect(rectOf(logical)) & limit;
        for (int y = rect.top(); y <= rect.bottom(); y++)
            pixels.add(y, rect.left(), rect.right() + 1);
    }
    return pixels.region();
}

Region shownRegion(const Play& p) { return regionOnSurface(p, p.context.clip.boundingRect()); }

void paintWith(const Play& p, const Region& area, const std::shared_ptr<const BrushShape>& brush)
{
    if (const std::optional<Ink> ink = brush ? inkOf(p.context, *brush) : std::nullopt)
        platform::paintRegion(p.context, area, *ink, RasterOperation::ofPenMode(p.context.rop2));
}

enum class Flood { ToBorder, OverColour };

// The colour, then y and x. Like all drawing, it knows nothing of what lies outside the clip.
void flood(const Play& p, size_t index, Flood kind)
{
    const QRect box = p.context.clip.boundingRect();
    const uint32_t colour = p.context.pixel(p.colour(index));
    std::vector<bool> open(size_t(box.width()) * size_t(box.height()));
    const auto at = [&](int x, int y) {
        return open[size_t(y - box.top()) * size_t(box.width()) + size_t(x - box.left())];
    };
    for (const QRect& rect : p.context.clip)
        for (int y = rect.top(); y <= rect.bottom(); y++)
            for (int x = rect.left(); x <= rect.right(); x++)
                at(x, y) = (p.context.surface->row(y)[x] == colour) == (kind == Flood::OverColour);
    const auto isOpen = [&](int x, int y) { return box.contains(x, y) && at(x, y); };

    Pixels reached;
    for (std::vector seeds{p.context.device({p[index + 3], p[index + 2]})}; !seeds.empty();) {
        auto [left, y] = seeds.back();
        seeds.pop_back();
        if (!isOpen(left, y))
            continue;
        while (isOpen(left - 1, y))
            left--;
        int x = left;
        for (; isOpen(x, y); x++) {
            at(x, y) = false;
            for (const int beside : {y - 1, y + 1})
                if (isOpen(x, beside) && (x == left || !isOpen(x - 1, beside)))
                    seeds.push_back({x, beside});
        }
        reached.add(y, left, x);
    }
    paintWith(p, reached.region(), p.context.brush.object);
}

void setOwnClip(const Play& p, const std::optional<Region>& own)
{
    p.stage.own.clip = own;
    p.context.chosen = p.stage.clip;
    if (own) {
        const Region fromCorner = own->translated(-p.context.origin.x, -p.context.origin.y);
        p.context.chosen = p.stage.clip ? *p.stage.clip & fromCorner : fromCorner;
    }
    p.context.updateClip();
}

// No clip is kept beyond it, so that none has more rectangles than the context has pixels.
QRect room(const Play& p) { return p.context.visible.boundingRect(); }

Region ownClip(const Play& p) { return p.stage.own.clip.value_or(room(p)); }

QRect rectOnSurface(const Play& p) { return p.context.deviceRect({p[3], p[2], p[1], p[0]}); }

}

// Bands from the top down. Each has a count, top and bottom, so many sides from the left, and the count again.
HRGN makeRegion(const Play& p)
{
    constexpr size_t bandCountAt = 5, firstBandAt = 11, wordsBesideSides = 4;
    if (p.count() < firstBandAt)
        return 0;
    std::vector<QRect> rects;
    int lowest = INT16_MIN;
    size_t at = firstBandAt;
    for (size_t band = 0; band < p.word(bandCountAt); band++, at += p.word(at) + wordsBesideSides) {
        if (at >= p.count() || at + p.word(at) + wordsBesideSides > p.count())
            return 0;
        // What is out of order is cut off: the rectangles of a region never overlap.
        const int top = std::max(p[at + 1], lowest), bottom = p[at + 2];
        int rightmost = INT16_MIN;
        for (size_t side = 0; side + 1 < p.word(at) && top < bottom; side += 2) {
            const int left = std::max(p[at + 3 + side], rightmost), right = p[at + 4 + side];
            if (left < right)
                rects.emplace_back(left, top, right - left, bottom - top);
            rightmost = std::max(rightmost, right);
        }
        lowest = std::max(lowest, bottom);
    }
    Region region;
    region.setRects(rects.data(), int(rects.size()));
    return MakeRegion(region);
}

void fillRegion(const Play& p) { paintWith(p, shownRegion(p), brushOf(p.object(1))); }

void paintRegion(const Play& p) { paintWith(p, shownRegion(p), p.context.brush.object); }

void frameRegion(const Play& p)
{
    constexpr int widestPixels = 1024;
    const int across = std::clamp(std::abs(p.context.deviceWidth(p[3])), 1, widestPixels);
    const int down = std::clamp(std::abs(p.context.deviceHeight(p[2])), 1, widestPixels);
    // Where the clip cuts it, it has no edge.
    const Region whole = regionOnSurface(p, p.context.clip.boundingRect().adjusted(-across, -down, across, down));
    Region inside = whole & whole.translated(across, 0) & whole.translated(-across, 0);
    inside &= inside.translated(0, down) & inside.translated(0, -down);
    paintWith(p, whole - inside, brushOf(p.object(1)));
}

void invertRegion(const Play& p)
{
    platform::paintRegion(p.context, shownRegion(p), Ink(), RasterOperation(invertsTarget));
}

void floodToBorder(const Play& p) { flood(p, 0, Flood::ToBorder); }

void floodByMode(const Play& p) { flood(p, 1, p[0] == 0 ? Flood::ToBorder : Flood::OverColour); }

void selectClip(const Play& p)
{
    if (p.count() > 0 && GetObjectType(p.object(0)) == OBJ_REGION)
        setOwnClip(p, regionOnSurface(p, room(p)));
    else
        setOwnClip(p, std::nullopt);
}

void intersectClip(const Play& p) { setOwnClip(p, ownClip(p) & rectOnSurface(p)); }

void excludeClip(const Play& p) { setOwnClip(p, ownClip(p) - rectOnSurface(p)); }

void offsetClip(const Play& p)
{
    if (p.stage.own.clip)
        setOwnClip(p, ownClip(p).translated(p.context.deviceWidth(p[1]), p.context.deviceHeight(p[0])) & room(p));
}

}
