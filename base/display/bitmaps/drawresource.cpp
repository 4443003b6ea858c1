// Draws the bitmap, icon or cursor that a backdrop, a button or a text has locked.

#include "base/display/bitmaps.h"

#include "base/display/damage.h"
#include "base/display/draw.h"
#include "base/display/inner/rects.h"
#include "base/display/paint.h"
#include "base/display/resourcerequests.h"
#include "base/model/arguments.h"
#include "base/model/dib.h"
#include "platform/image.h"

namespace base {
namespace {

void drawIcon(HDC hdc, const LockedPicture& icon, const RECT& pixels, const DRAWPASS* pass)
{
    if (isPrinting()) {
        (void)sendRequest(requestAbout(icon.resource, ResourceRequest::Print, hdc, toArg(&pixels)));
        return;
    }
    const bool clips = pass && pass->view;
    if (clips)
        PushLevelClip(pass->view, pass->level, hdc, &pixels);
    DrawIcon(hdc, pixels.left, pixels.top, icon.image);
    if (clips)
        PopLevelClip(pass->view, pass->level, hdc);
}

void drawBitmap(HDC hdc, const RESSLOT* slot, const LockedPicture& picture, const RECT& rect, Stretch stretch)
{
    const MaskedBitmap bitmaps{picture.image, picture.mask};
    const SIZE own = picture.sizeTwips;
    if (stretch == Stretch::Yes && sizeOf(rect) != own) {
        const RECT pixels = toPixels(rect);
        const SIZE size = sizeOf(pixels);
        // To blend it takes all of its pixels, however little is to be painted.
        const bool isSmaller = !picture.mask && !isPrinting() && !isEmpty(pixels) && size != picture.pixels
            && size.cx <= picture.pixels.cx && size.cy <= picture.pixels.cy;
        if (const HBITMAP smaller = isSmaller ? smallerImage(slot, size) : 0)
            drawMaskedBitmap(hdc, pixels, {smaller}, size);
        else
            drawMaskedBitmap(hdc, pixels, bitmaps, picture.pixels);
        return;
    }
    // Cut to the rectangle. On the screen a pixel stays a pixel; on paper it has more dots.
    const RECT whole = toPixels({rect.left, rect.top, rect.left + own.cx, rect.top + own.cy});
    const RECT shown = common(whole, toPixels(rect));
    if (isEmpty(shown))
        return;
    const SIZE dots = sizeOf(whole);
    const SIZE part{MulDiv(shown.right - shown.left, picture.pixels.cx, dots.cx),
                    MulDiv(shown.bottom - shown.top, picture.pixels.cy, dots.cy)};
    drawMaskedBitmap(hdc, shown, bitmaps, part);
}

}

void DrawResource(HDC hdc, const RESSLOT* slot, const RECT* rect, Stretch stretch, const DRAWPASS* pass)
{
    const LockedPicture* const picture = lockedPicture(slot);
    if (picture && slot->type == ResourceType::Bitmap)
        drawBitmap(hdc, slot, *picture, *rect, stretch);
    else if (picture && slot->type <= ResourceType::Icon)
        drawIcon(hdc, *picture, toPixels(*rect), pass);
}

}
