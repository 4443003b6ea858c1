// What extensions ask about views while they draw or place their windows.

#include "base/model/extension.h"

#include "base/display/damage.h"
#include "base/display/draw.h"
#include "base/display/fontcache.h"
#include "base/display/geometry.h"
#include "base/display/inner/images.h"
#include "base/model/transform.h"
#include "base/store/screen.h"
#include "pcode/property.h"
#include "util/units.h"

namespace base {
namespace {

// Lets extensions reach a view by its handle and passes their questions on to the drawing,
// geometry and damage code. What concerns a drawing pass goes to its context, and conversions of
// points take scroll and scale from the caller. The image calls go through imageOf, which gives
// null for an unknown handle or a view without images; they answer 0 then.
const LevelImage* imageOf(CDBID handle)
{
    const CDBINSTANCE* const instance = findInstance(handle);
    return instance && instance->view->images ? imageToShow(*instance->view) : nullptr;
}

}

HDC LinkGetHDC(const DRAWPASS* pass) { return pass->ctx->hdc; }

int LinkDrawCtxSetPen(ARG, DRAWPASS* pass, int style, COLORREF color) { return DrawCtxSetPen(pass->ctx, style, color); }

void LinkFixPenRect(RECT* pixels, const RECT* pageUnits) { *pixels = PageRectToClient(*pageUnits); }

void LinkClientToPage(POINT* point, int16_t scrollX, int16_t scrollY, uint16_t scale)
{
    *point = ClientToPage(point->x, point->y, scrollX, scrollY, scale);
}

void LinkPageToClient(POINT* point, int16_t scrollX, int16_t scrollY, uint16_t scale)
{
    *point = PageToClient(point->x, point->y, scrollX, scrollY, scale);
}

int LinkPixelSize(ARG, int16_t* width, int16_t* height)
{
    *width = storeScreen.onePixelX;
    *height = storeScreen.onePixelY;
    return 1;
}

int LinkImagingToPrinter() { return PrinterFontsActive(); }

void LinkDamagedObject(CDBID view, unsigned options, OP object)
{
    // Layer and plane are worked out from the object, so the caller names neither.
    DamageObject(findInstance(view), ObjectLayerIndex(object), ObjectOnUpperLevel(object), options, object);
}

HWND LinkGetHWNDInsertAfter(OP object, CDBID view)
{
    CDBINSTANCE* const instance = findInstance(view);
    return instance ? FindNextWindowedObject(object, instance) : 0;
}

int LinkGetBkgndRgbFillColor(STATUS* status, OP object, COLORREF* color)
{
    // The colour is asked of the object's principal. The mask keeps the low three bytes:
    // 0x02FF8000 becomes 0xFF8000.
    const ARG fill = LinkGet(status, principalOf(object), Property::BackgroundColor, 0, 0);
    *color = COLORREF(fill) & 0xFFFFFF;
    // Answers 1 only when LinkGet left the status at 0.
    return *status == 0;
}

HBITMAP LinkViewBitmap(RECT* rect, CDBID view, int level)
{
    // Level -1 means the whole image, which may be larger than this view's page; other levels give
    // their damage box. On a refusal the rectangle is left as it was. The bitmap still belongs to
    // the image, which deletes it at its end.
    const LevelImage* const image = imageOf(view);
    if (!image || level < -1 || level >= int(std::size(allLevels)))
        return 0;
    *rect = level == -1 ? RECT{0, 0, image->size().cx, image->size().cy} : DamageBox(findInstance(view), Level(level));
    return image->bitmap();
}

// An image is selected into its device context for as long as it lives.
int LinkViewSelectBitmap(CDBID view) { return imageOf(view) != nullptr; }

}
