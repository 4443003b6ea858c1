// The damage of one level of one view.
//
// Levels 0 and 1 have theirs with the images, which views may share. The levels
// above them share the two records of the view: the even ones, and the odd ones.

#include "base/display/damage.h"

#include "base/display/geometry.h"
#include "base/display/inner/images.h"
#include "base/display/inner/rects.h"
#include "base/display/inner/views.h"
#include "base/model/context.h"
#include "util/numbers.h"

namespace base {
namespace {

// One level for each record: higher levels share the last two, and would only extend the same
// boxes again.
constexpr Level levelsWithOwnDamage[] = {Level::Background, Level::Page, Level::BackgroundDirect, Level::PageDirect};

// Takes the edges in either order and cuts off what lies outside the page.
RECT pixelsOnPage(const CDBINSTANCE& view, RECT twips)
{
    return toPixels(common(*OrientRect(&twips), rectOfSize(view.view->lists->sizeTwips)));
}

// What changes in an image must reach the window.
void damageWindowToo(CDBINSTANCE& view, Level level, HRGN region)
{
    if (isImageLevel(level))
        add(view.view->evenDamage, region);
}

}

void clear(DAMAGE& damage)
{
    damage.whole = damage.deferred = false;
    damage.pending.set(RECT{});
    damage.accumulated.set(RECT{});
}

// Accumulated is filled as well, since DamageBox and propagate read that and not pending.
void makeWhole(DAMAGE& damage, SIZE pagePixels)
{
    damage.whole = true;
    damage.deferred = false;
    damage.pending.set(rectOfSize(pagePixels));
    damage.accumulated.set(damage.pending);
}

// Keeps accumulated equal to pending unless damage is deferred. Whole damage already covers the
// page, so it returns at once.
void add(DAMAGE& damage, HRGN region)
{
    if (damage.whole)
        return;
    damage.pending.add(region);
    // Many small pieces are slower to add to, and to draw through, than all that lies between them.
    constexpr int mostParts = 300;
    if (damage.pending.parts() > mostParts)
        damage.pending.set(damage.pending.box());
    if (damage.deferred)
        damage.accumulated.add(region);
    else
        damage.accumulated.set(damage.pending);
}

void undefer(DAMAGE& damage)
{
    if (std::exchange(damage.deferred, false))
        damage.pending.set(damage.accumulated);
}

// Looks at accumulated so that deferred damage is passed on too. The whole flag must be set last:
// add ignores a record that is already whole, and its regions would never be filled.
void propagate(const DAMAGE& from, DAMAGE& to)
{
    if (from.accumulated.empty())
        return;
    undefer(to);
    add(to, from.accumulated);
    to.whole |= from.whole;
}

// Null only without an instance. An instance must have its images for the two image levels, unless
// paperDamage stands in for all records.
DAMAGE* ViewGetDamage(CDBINSTANCE* instance, Level level)
{
    if (!instance)
        return nullptr;
    View& view = *instance->view;
    if (view.paperDamage)
        return view.paperDamage;
    if (isImageLevel(level))
        return isPageLevel(level) ? &view.images->pageDamage : &view.images->backgroundDamage;
    return isPageLevel(level) ? &view.oddDamage : &view.evenDamage;
}

void DamageAddRect(CDBINSTANCE* view, Level level, const RECT* rect)
{
    if (showsSomething(view))
        DamageAddRgn(view, level, GdiRegion(pixelsOnPage(*view, *rect)));
}

// Only accumulated grows; pending gets the area when BeginLevelClip claims it for an object or
// undefer moves it over. The window's record has no such delay and takes the region at once.
void DamageAddRectDeferred(CDBINSTANCE* view, Level level, const RECT* rect)
{
    if (!showsSomething(view))
        return;
    const GdiRegion region(pixelsOnPage(*view, *rect));
    if (DAMAGE& damage = *ViewGetDamage(view, level); !damage.whole) {
        damage.deferred = true;
        damage.accumulated.add(region);
    }
    damageWindowToo(*view, level, region);
}

void DamageAddRgn(CDBINSTANCE* view, Level level, HRGN region)
{
    if (!showsSomething(view))
        return;
    add(*ViewGetDamage(view, level), region);
    damageWindowToo(*view, level, region);
}

// Fills the gaps as well: a box from x 0 to 10 and a rectangle from 90 to 100 damage all of 0 to
// 100.
void DamageExtendBox(CDBINSTANCE* view, Level level, const RECT* rect)
{
    if (!showsSomething(view))
        return;
    const RECT box = around(ViewGetDamage(view, level)->accumulated.box(), pixelsOnPage(*view, *rect));
    DamageAddRgn(view, level, GdiRegion(box));
}

void CdbUnionDamage(STATUS* status, uint16_t instance)
{
    answer(status, [&]() -> Result<void> {
        const SavedContext saved;
        TRY(enterContext(instance));
        // Being empty, it adds no area, so each record is just filled out to its own box.
        const RECT nothingMore;
        for (const Level level : levelsWithOwnDamage)
            DamageExtendBox(storeContext.instance, level, &nothingMore);
        return Status::Ok;
    });
}

RECT DamageBox(CDBINSTANCE* view, Level level)
{
    return view ? toTwips(ViewGetDamage(view, level)->accumulated.box()) : RECT{};
}

// Tests pending, not accumulated. As BeginLevelClip adds to pending while lower objects are drawn,
// the answer for an object above them can change during a pass, so ask just before drawing it.
// Without a view everything is drawn; with one, anything narrower or lower than a pixel is
// skipped.
bool ObjectNeedsDraw(CDBINSTANCE* view, Level level, OP object)
{
    if (!view)
        return true;
    const RECT bounds = GraphicGetBounds(object);
    const SIZE pixel = pixelInPageUnits();
    if (bounds.right - bounds.left < pixel.cx || bounds.bottom - bounds.top < pixel.cy)
        return false;
    const DAMAGE& damage = *ViewGetDamage(view, level);
    return damage.whole ? meet(bounds, rectOfSize(view->view->lists->sizeTwips))
                        : damage.pending.touches(toPixels(bounds));
}

}
