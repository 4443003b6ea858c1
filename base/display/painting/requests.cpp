// Asking clients to paint: after changes, and when a window or a printer wants pixels.

#include "base/display/paint.h"

#include "base/display/damage.h"
#include "base/display/inner/images.h"
#include "base/display/inner/rects.h"
#include "base/display/inner/views.h"
#include "base/model/context.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/tables/notice.h"
#include "common/guards.h"

#include <ranges>

namespace base {
namespace {

Status ViewNotifyPaint(CDBINSTANCE& view, HDC hdc, PAINTPROC callback, PaintRequest request, const RECT& rect)
{
    const DRAWLISTS& lists = *view.view->lists;
    // The record points to this function's own copy of the request, so it is valid only during the
    // notice. If the client never calls back, the outcome stays Ok.
    PAINTREC record{.hdc = hdc,
                    .rect = rect,
                    .callback = callback,
                    .data = &request,
                    .upperLevels = lists.has(Level::BackgroundDirect) || lists.has(Level::PageDirect),
                    .printing = modeOfPrinting() != 0};
    InstNotifyClient(&view, Notice::Paint, &record);
    return request.outcome;
}

// Of the window: all that the next pass will paint, in pixels.
RECT ViewDamageClientBox(const View& view)
{
    if (view.refreshAll)
        return rectOfSize(view.lists->sizePixels);
    // An empty box is passed over. Boxes {10, 10, 50, 50} and {40, 0, 60, 20} give {10, 0, 60,
    // 50}.
    return around(view.evenDamage.accumulated.box(), view.oddDamage.accumulated.box());
}

// Asks the client to have the damage painted, if there is any. Without a device context it takes its window's.
Status ViewRepaint(CDBINSTANCE& view, HDC hdc)
{
    // Without damage the client isn't called at all.
    const RECT box = ViewDamageClientBox(*view.view);
    return isEmpty(box) ? Status::Ok : ViewNotifyPaint(view, hdc, IMDrawLevels, {.view = view.handle}, box);
}

void copyImageToWindow(CDBINSTANCE& view, HDC hdc, int image, const RECT& pixels)
{
    // The client hears of the copied part and of damage still waiting, while the request keeps
    // only the part to copy, for a call-back without a rectangle.
    ViewNotifyPaint(view, hdc, IMBitBlt, {view.handle, image, pixels}, around(pixels, ViewDamageClientBox(*view.view)));
}

void syncViews(ObjFile file, OH background)
{
    // Null is let through to showsSomething, which refuses it, so a handle whose instance is gone
    // needs no test of its own.
    const auto paints = [&](const CDBINSTANCE* view) {
        return showsSomething(view) && showsLayer(*view, file, background) && !view->view->paintingHeld
            && !view->view->waitsForWindow;
    };
    const auto isDue = [&](const CDBINSTANCE* view) {
        return paints(view) && !isEmpty(ViewDamageClientBox(*view->view));
    };
    // Asking first whether any view is due saves making the list of handles when nothing has
    // changed.
    if (storeIsSaving || std::ranges::none_of(allInstances(), isDue))
        return;
    // The one in which the change was made comes first.
    std::vector<CDBID> handles = handlesOfAllViews();
    // The partition is stable: the other views keep their order.
    std::ranges::stable_partition(handles, [](CDBID handle) { return findInstance(handle) == storeContext.instance; });
    for (const CDBID handle : handles) {
        // Painting one view runs its client, which may destroy or hold others. So each is looked
        // up and tested again just before its turn, and a failure in one doesn't keep the next
        // from being painted.
        CDBINSTANCE* const view = findInstance(handle);
        if (paints(view))
            ViewRepaint(*view, 0);
    }
}

// With objects on show, the levels above the images may need drawing too.
bool copySuffices(const CDBINSTANCE& view)
{
    const DRAWLISTS& lists = *view.view->lists;
    return !view.view->paintingHeld && imagesAreCurrent(view)
        && std::ranges::none_of(allLevels, [&](Level level) { return lists.has(level); });
}

Status paintWindow(CDBINSTANCE& instance, const RECT& twips, HDC hdc, HRGN region)
{
    View& view = *instance.view;
    // While this is set, syncViews passes over the view. Now that the window has asked, changes
    // may be painted again.
    view.waitsForWindow = false;
    if (copySuffices(instance)) {
        // Index 0 is the composed image, 1 the other one.
        copyImageToWindow(instance, hdc, imageToShow(view) == view.images->composed.get() ? 0 : 1, toPixels(twips));
        return Status::Ok;
    }
    // The older damage is copied before the uncovered part is added, so that only what was owed
    // already is put back after painting.
    GdiRegion waiting;
    waiting.add(view.evenDamage.accumulated);
    waiting.add(view.oddDamage.accumulated);
    // A region, in pixels, takes the place of the rectangle in page units. BackgroundDirect is the
    // lowest level that goes straight into the window and not into an image.
    if (region)
        DamageAddRgn(&instance, Level::BackgroundDirect, region);
    else
        DamageAddRect(&instance, Level::BackgroundDirect, &twips);
    // The damage stays noted, for the time when painting is no longer held.
    if (view.paintingHeld)
        return Status::Ok;

    // The client runs during the repaint and may destroy the instance, so it is found again by its
    // handle.
    const CDBID handle = instance.handle;
    const Status painted = ViewRepaint(instance, hdc);
    // This device context may reach only the part of the window that was uncovered.
    DamageAddRgn(findInstance(handle), Level::BackgroundDirect, waiting);
    return painted;
}

Result<void> paintClient(CDBID handle, const RECT& rect, HDC hdc, uint16_t printMode, HRGN region)
{
    const SavedContext saved;
    TRY_SET(CDBINSTANCE* const view, enterViewContext(handle));
    // The mode holds until the return, and is 0 when drawing on the screen. Only a real print job
    // has its printer probed.
    const Replaced mode(modeOfPrinting(), printMode ? PrinterProbe(printMode, hdc) : printMode);
    const RECT page = rectOfSize(view->view->lists->sizeTwips);
    // Printing takes the whole page, whatever rectangle or region was given. On the screen the
    // rectangle is cut to the page: {-200, 0, 5000, 7000} on a page of 9000 by 6000 becomes {0, 0,
    // 5000, 6000}.
    return printMode ? ViewNotifyPaint(*view, hdc, IMPrintDrawLevels, {.view = handle}, toPixels(page))
                     : paintWindow(*view, common(rect, page), hdc, region);
}

void fillCurrentImage(int index, uint32_t operation)
{
    // Without a current instance or such an image nothing happens. The window shows the change
    // only after a copy.
    const CDBINSTANCE* view = storeContext.instance;
    if (const LevelImage* image = view ? imageOfIndex(*view->view->images, index) : nullptr)
        PatBlt(image->hdc(), 0, 0, image->size().cx, image->size().cy, operation);
}

}

void CdbSyncScreens(STATUS* status, uint16_t instance)
{
    answer(status, [&]() -> Result<void> {
        if (storeIsSaving)
            return Status::Ok;
        const SavedContext saved;
        TRY(enterContext(instance, HandleKind::Instance));
        // All views on the same background are brought up to date, not just the one given.
        if (const DRAWLISTS* lists = storeContext.instance->view->lists.get())
            syncViews(lists->file, lists->background);
        return Status::Ok;
    });
}

void SyncScreensCore(LAYERENTRY* background, LAYERENTRY* page)
{
    // A page alone is enough, as it leads to its background. With neither, nothing is painted.
    if (!background && page)
        background = page->background;
    STATUS unheard;  // a lack of memory must not make a failure of the change that is to be shown
    answer(&unheard, [&]() -> Result<void> {
        if (background)
            syncViews(background->book->file, background->handle);
        return Status::Ok;
    });
}

void CdbPaintClient(STATUS* status, uint16_t instance, const RECT* rect, HDC hdc, uint16_t printMode, HRGN region)
{
    // The rectangle is read even when a region is given or a page is printed, so it may not be
    // null.
    answer(status, [&] { return paintClient(instance, *rect, hdc, printMode, region); });
}

void CdbSetImageMemoryModel(STATUS* status, uint16_t instance, uint16_t model)
{
    answer(status, [&]() -> Result<void> {
        const SavedContext saved;
        TRY(enterContext(instance));
        LEVELIMAGES& images = *storeContext.instance->view->images;
        images.requested = modelOfNumber(model);
        // Images of another model can't be used further. Freeing them loses their pixels, so the
        // whole level is marked for drawing again.
        if (images.model != images.requested) {
            freeImages(images);
            DamageWholeLevel(storeContext.instance, Level::Background);
        }
        return Status::Ok;
    });
}

void IMBitBlt(PAINTREC* record, const RECT* rect, uint32_t operation)
{
    const auto& request = *static_cast<const PaintRequest*>(record->data);
    // The view is looked up by its handle; if it or the image is gone, nothing is copied.
    const CDBINSTANCE* view = findInstance(request.view);
    if (const LevelImage* image = view ? imageOfIndex(*view->view->images, request.image) : nullptr) {
        const auto [left, top, right, bottom] = rect ? *rect : request.rect;
        // Image and page share their corner, so source and target have the same position: {10, 20,
        // 110, 70} copies 100 by 50 pixels from 10, 20 to 10, 20.
        BitBlt(record->hdc, left, top, right - left, bottom - top, image->hdc(), left, top, operation);
    }
}

void IMShowBmp(int index)
{
    for (const CDBID handle : handlesOfAllViews() | std::views::reverse) {
        CDBINSTANCE* const view = findInstance(handle);
        if (const LevelImage* image = showsSomething(view) ? imageOfIndex(*view->view->images, index) : nullptr)
            copyImageToWindow(*view, 0, index, rectOfSize(image->size()));
    }
}

void IMBlackOutBmp(int index) { fillCurrentImage(index, BLACKNESS); }

void IMInvertBmp(int index) { fillCurrentImage(index, DSTINVERT); }

void IMDraw()
{
    // All views are damaged before the first is painted, because one synchronizing paints every
    // view with the same background. Those that come later in the loop then have nothing left to
    // do.
    for (CDBINSTANCE* view : allInstances())
        DamageWholeLevel(view, Level::Background);
    STATUS unheard;
    for (const CDBID handle : handlesOfAllViews())
        CdbSyncScreens(&unheard, handle);
}

ScrollBarStrip& cachedScrollBarStrip()
{
    static ScrollBarStrip strip;
    return strip;
}

int IMDeleteCachedSBBitmap()
{
    ScrollBarStrip& strip = cachedScrollBarStrip();
    if (strip.hdc) {
        // GDI doesn't delete a bitmap that is still selected into a device context, so the earlier
        // one goes back in first.
        SelectObject(strip.hdc, strip.bitmapBefore);
        DeleteDC(strip.hdc);
        DeleteObject(strip.bitmap);
    }
    // Only the height outlives the strip. The cleared hdc makes a second call harmless.
    strip = {.tallestPagePixels = strip.tallestPagePixels};
    return 1;
}

}
