// The pass that repairs a view on the screen. Levels 0 and 1 are drawn where their
// images are damaged; the window's damage is copied from there; the levels above
// are drawn over that.
//
// Damage is cleared only by a pass that has succeeded.

#include "base/display/paint.h"

#include "base/display/damage.h"
#include "base/display/inner/drawing.h"
#include "base/display/inner/images.h"
#include "base/display/inner/rects.h"
#include "base/model/context.h"
#include "base/tables/notice.h"
#include "common/guards.h"
#include "platform/choose.h"
#include "platform/window.h"
#include "util/messages.h"

namespace base {
namespace {

// Repairs a view's window in one pass: damage is gathered first, then background and page are
// drawn into their images or straight into the window, the image is copied to the window, and the
// remaining levels are drawn over it. IMDrawLevels enters the view's context, runs repair, and
// turns its status into a notice, a warning or a note for later. ScreenPass passes damage from
// each stage to the next, so its stages can't change places. passIsRunning turns away a request
// that comes while a pass is under way, and warnedOfMemory lasts until a pass succeeds.
bool passIsRunning = false, warnedOfMemory = false;

// The blit covers the region's whole bounding box; the clip is what keeps pixels between the
// region's parts untouched. Source and target use the same coordinates.
void copyRegion(HDC to, const LevelImage& from, const GdiRegion& region)
{
    const auto [left, top, right, bottom] = region.box();
    SelectLevelClip(to, region);
    BitBlt(to, left, top, right - left, bottom - top, from.hdc(), left, top, SRCCOPY);
    SelectLevelClip(to, 0);
}

class ScreenPass {
public:
    ScreenPass(CDBINSTANCE& instance, const ShownLayers& layers, HDC window)
        : instance_(instance), view_(*instance.view), images_(*view_.images), layers_(layers), window_(window)
    {
    }

    // Each TRY leaves at the first failure, so the damage of later stages and refreshAll stay for
    // the next attempt.
    Result<void> run(const RECT* wanted)
    {
        prepareImages(instance_, background(), layers_.page.op());
        undeferOtherViews(&instance_, *view_.lists);
        gatherDamage(wanted);
        TRY(drawBackground());
        TRY(drawPage());
        // What is copied is the window's damage, not the image's. When a part of the window is
        // merely uncovered, both draws above find nothing to do, and this copy alone brings back
        // levels 0 and 1.
        if (const LevelImage* image = imageToShow(view_))
            copyRegion(window_.ctx()->hdc, *image, view_.evenDamage.pending);
        TRY(drawUpperLevels());
        view_.refreshAll = false;
        return Status::Ok;
    }

private:
    OP background() const { return layers_.background.op(); }
    // Without an image the level is drawn directly into the window.
    DRAWCTX* surface(const LevelImage* image) { return image ? image->ctx() : window_.ctx(); }

    // Afterwards each level is damaged wherever what lies under it will be wiped out.
    void gatherDamage(const RECT* wanted)
    {
        DAMAGE &even = view_.evenDamage, &odd = view_.oddDamage;
        DAMAGE &ground = images_.backgroundDamage, &page = images_.pageDamage;
        if (view_.refreshAll)
            makeWhole(even, view_.lists->sizePixels);
        if (wanted)
            add(even, GdiRegion(*wanted));
        // Copying the image wipes out the upper levels too, so damage to the odd ones has to be
        // repaired from the bottom up.
        add(even, odd.pending);
        // The rectangle asked for may reach beyond the view.
        even.pending.keepWithin(GdiRegion(rectOfSize(view_.lists->sizePixels)));

        // With no image to keep in order, the images' own damage means nothing; the window's
        // damage takes its place.
        if (images_.model == ImageModel::NoImage) {
            clear(ground);
            clear(page);
            propagate(even, ground);
        } else if (textsLieInBackground(background())) {
            propagate(page, ground);
        } else if (images_.model == ImageModel::OneImage) {
            // Background and page share the one image here, so the page can't be redrawn without
            // the background beneath it.
            add(ground, page.pending);
        }
        if (images_.model != ImageModel::TwoImages)
            undefer(ground);
        // In one image, what was under the page's marked objects is about to go.
        if (images_.model == ImageModel::OneImage && page.deferred && !ground.accumulated.empty())
            propagate(page, ground);
    }

    Result<void> draw(DRAWCTX* ctx, Level level, Level column, DrawMode mode, OP backdropOf = nullptr)
    {
        return DrawLevelObjects({.view = &instance_, .ctx = ctx, .level = level, .column = column, .mode = mode},
                                layers_, backdropOf);
    }

    Result<void> drawBackground()
    {
        DAMAGE& damage = images_.backgroundDamage;
        if (damage.accumulated.empty())
            return Status::Ok;
        // If the background isn't drawn by itself, its damage still goes on to the page, and
        // drawPage hands the background over as the backdrop.
        if (images_.backgroundIsDrawn) {
            TRY(draw(surface(imageOfBackground(images_)), Level::Background, Level::Background,
                     backgroundMode(background()), background()));
        }
        // This must come before the clearing, or the page would not learn that the ground beneath
        // it has changed.
        propagate(damage, images_.pageDamage);
        clear(damage);
        return Status::Ok;
    }

    Result<void> drawPage()
    {
        DAMAGE& damage = images_.pageDamage;
        // Two images keep the page's damage even while no page is shown; otherwise it is dropped.
        if (!layers_.page && images_.model != ImageModel::TwoImages)
            clear(damage);
        if (!layers_.page || damage.accumulated.empty())
            return Status::Ok;

        DRAWCTX* const ctx = surface(images_.composed.get());
        // The damaged part of the composed image first gets a fresh background from the image that
        // holds the background alone; the page's objects are then drawn over it.
        if (images_.backgroundIsDrawn && images_.backgroundAlone)
            copyRegion(ctx->hdc, *images_.backgroundAlone, damage.pending);
        // Texts that the background's own drawing left out are added now, so that they lie beneath
        // the page's objects.
        if (images_.backgroundIsDrawn && backgroundMode(background()) == DrawMode::WithoutText)
            TRY(draw(ctx, Level::Page, Level::Background, DrawMode::PageText));
        TRY(draw(ctx, Level::Page, Level::Page, DrawMode::Everything,
                 images_.backgroundIsDrawn ? nullptr : background()));
        clear(damage);
        return Status::Ok;
    }

    // Even and odd damage feed each other on the way up. A rectangle that is at first in even
    // alone is added to odd before the first page level is drawn, and what odd holds returns to
    // even before the next level that isn't a page level.
    Result<void> drawUpperLevels()
    {
        DAMAGE &even = view_.evenDamage, &odd = view_.oddDamage;
        for (const Level level : allLevels) {
            if (isImageLevel(level) || !view_.lists->has(level))
                continue;
            // Each draws over all that those before it have drawn.
            add(isPageLevel(level) ? odd : even, (isPageLevel(level) ? even : odd).pending);
            TRY(draw(window_.ctx(), level, level, DrawMode::Everything));
        }
        // Child windows that have just been drawn needn't be asked for again.
        if (instance_.window
            && (view_.lists->has(Level::PageLowerWindows) || view_.lists->has(Level::PageUpperWindows)))
            ValidateRgn(instance_.window, odd.pending);
        // Both are cleared after the last draw and after the validation, which still reads odd. A
        // failure in the loop leaves them as they are.
        clear(even);
        clear(odd);
        return Status::Ok;
    }

    // images_ is initialised through view_, so view_ must stay declared before it. The layers are
    // held by reference and must outlive the pass.
    CDBINSTANCE& instance_;
    View& view_;
    LEVELIMAGES& images_;
    const ShownLayers& layers_;
    BorrowedDevice window_;
};

Result<void> repair(CDBINSTANCE& view, HDC hdc, const RECT* wanted)
{
    // The flag is up before the layers are prepared, so a request that arrives during that work is
    // refused as well.
    const Replaced running(passIsRunning, true);
    TRY_SET(const ShownLayers layers, prepareLayers(view));
    return ScreenPass(view, layers, hdc).run(wanted);
}

// The user hears of it once, not at every attempt.
void showLackOfMemory(View& view, const PAINTREC& record)
{
    // The rectangles of failed attempts are joined, and the next pass that succeeds reports them
    // together.
    view.unpainted = around(view.unpainted, record.rect);
    FillRect(record.hdc, &record.rect, GetStockObject(DKGRAY_BRUSH));
    // The flag is set before the box opens. Painting that fails while the box is up therefore
    // doesn't open another.
    if (std::exchange(warnedOfMemory, true))
        return;
    constexpr uint16_t warnings = 6, pageTooLarge = 124, names = 10, product = 200;
    char text[256] = "", caption[64] = "";
    GetStrMgrString(warnings, pageTooLarge, text, sizeof text);
    GetStrMgrString(names, product, caption, sizeof caption);
    MessageBox(0, text, caption, MB_OK | MB_ICONEXCLAMATION | MB_SYSTEMMODAL);
}

}

void undeferOtherViews(const CDBINSTANCE* drawing, const DRAWLISTS& lists)
{
    for (const CDBINSTANCE* view : allInstances()) {
        LEVELIMAGES& images = *view->view->images;
        // Views that share the drawing view's images are passed over along with it. With no
        // drawing view, every view that shows the layer is treated.
        if (!showsLayer(*view, lists.file, lists.background) || (drawing && &images == drawing->view->images.get()))
            continue;
        undefer(images.backgroundDamage);
        undefer(images.pageDamage);
    }
}

void IMDrawLevels(PAINTREC* record, const RECT* rect, uint32_t)
{
    const SavedContext saved;
    auto& request = *static_cast<PaintRequest*>(record->data);
    const Result<CDBINSTANCE*> entered = enterViewContext(request.view);
    if (!entered || passIsRunning)
        return;
    CDBINSTANCE& view = **entered;

    STATUS status;
    answer(&status, [&] { return repair(view, record->hdc, rect); });
    if (status == Status::NoMemory || status == Status::TableFull) {
        showLackOfMemory(*view.view, *record);
    } else if (status == Status::Cancelled) {
        // He may stay.
        request.outcome = statusOf(status);
        view.view->waitsForWindow = true;
        InstNotifyClient(&view, Notice::AreaUnpainted, &record->rect);
    } else if (status == Status::Ok) {
        warnedOfMemory = false;
        // The rectangle is emptied before the notice goes out, so a pass started by the notice
        // doesn't report it again.
        if (RECT unpainted = std::exchange(view.view->unpainted, {}); !isEmpty(unpainted))
            InstNotifyClient(&view, Notice::AreaUnpainted, &unpainted);
    }
}

}
