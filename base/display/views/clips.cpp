// Keeping what is drawn within the damage of its level.

#include "base/display/damage.h"

#include "base/display/geometry.h"
#include "base/display/inner/rects.h"
#include "base/display/inner/views.h"
#include "base/display/paint.h"

namespace base {

// Limits drawing to the pending damage. Under deferred damage, the part of the rectangle that lies
// in accumulated becomes pending first: if accumulated spans x 0 to 100 and the object 80 to 150,
// then 80 to 100 is claimed. It stays pending, so objects higher up are drawn there too.
void BeginLevelClip(CDBINSTANCE* view, Level level, HDC hdc, const RECT* rect)
{
    DAMAGE* const damage = ViewGetDamage(view, level);
    if (!damage)
        return;
    if (rect && damage->deferred) {
        GdiRegion claimed(toPixels(*rect));
        claimed.keepWithin(damage->accumulated);
        damage->pending.add(claimed);
    }
    SelectLevelClip(hdc, damage->pending);
}

// False means that the object lies wholly off the page and the clip was left alone. Whole damage
// needs no narrowing, so the clip stays as it is then, too.
bool BeginObjectClip(CDBINSTANCE* view, Level level, HDC hdc, OP object)
{
    if (!showsSomething(view) || ViewGetDamage(view, level)->whole)
        return true;
    const RECT onPage = common(GraphicGetBounds(object), rectOfSize(view->view->lists->sizeTwips));
    if (isEmpty(onPage))
        return false;
    BeginLevelClip(view, level, hdc, &onPage);
    return true;
}

// Narrows only the clip, not the damage, which is why PopLevelClip can select pending again.
void PushLevelClip(CDBINSTANCE* view, Level level, HDC hdc, const RECT* pixels)
{
    GdiRegion clip(*pixels);
    if (view)
        clip.keepWithin(ViewGetDamage(view, level)->pending);
    SelectLevelClip(hdc, clip);
}

void PopLevelClip(CDBINSTANCE* view, Level level, HDC hdc)
{
    SelectLevelClip(hdc, view ? HRGN(ViewGetDamage(view, level)->pending) : 0);
}

void SelectLevelClip(HDC hdc, HRGN region)
{
    if (!isPrinting()) {
        // Clips are counted from the corner of the window, and the page may be scrolled.
        POINT corner;
        LPtoDP(hdc, &corner, 1);
        SelectClipRgn(hdc, region);
        if (region && corner != POINT{})
            OffsetClipRgn(hdc, corner.x, corner.y);
    } else if (modeOfPrinting() & PRINT_CLIPS_REGIONS) {
        SelectClipRgn(hdc, region);
    } else if (modeOfPrinting() & PRINT_CLIPS_RECTS) {
        // IntersectClipRect can only shrink a clip, so the old one must go first.
        SelectClipRgn(hdc, 0);
        if (RECT box; region && GetRgnBox(region, &box))
            IntersectClipRect(hdc, box.left, box.top, box.right, box.bottom);
    }
}

}
