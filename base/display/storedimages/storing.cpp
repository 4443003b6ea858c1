// Drawing a layer as readers see it, to keep it as a stored image. That is done beside
// the level images: what the view owes its window stays as it is.

#include "base/display/inner/imagelist.h"

#include "base/display/bytepacking.h"
#include "base/display/inner/drawing.h"
#include "base/display/inner/images.h"
#include "base/model/context.h"
#include "base/model/layer.h"
#include "base/model/loaded.h"
#include "base/model/store.h"
#include "base/store/files.h"
#include "common/guards.h"
#include "platform/image.h"
#include "platform/screenscale.h"

namespace base {
namespace {

// The callback and the argument it gets back. A null tell is allowed: storeLevel then counts every
// step as agreed to.
struct Progress {
    ImageProgress tell;
    ARG data;
};

// Up to that level; what is drawn straight into the window is no part of it.
Result<std::vector<std::byte>> render(CDBINSTANCE& instance, const ShownLayers& layers, Level top)
{
    View& view = *instance.view;
    const SIZE pixels = view.lists->sizePixels;
    const std::unique_ptr<LevelImage> image = LevelImage::make(pixels);
    if (!image)
        return Status::NoMemory;
    undeferOtherViews(nullptr, *view.lists);
    DAMAGE all;
    makeWhole(all, pixels);
    // While this stands, ViewGetDamage answers the one whole record for every level, so everything
    // is drawn and the view's own records are neither read nor cleared. The record is declared
    // first so that it outlives the pointer to it.
    const Replaced<DAMAGE*> whole(view.paperDamage, &all);
    const Replaced asReader(view.authorMode, false);

    const OP background = layers.background.op();
    DRAWPASS pass{.view = &instance, .ctx = image->ctx()};
    pass.mode = top == Level::Page ? DrawMode::Everything : DrawMode::WithoutText;
    // The background's objects go first, because those of the page must lie over them.
    TRY(DrawLevelObjects(pass, layers, background));
    pass.level = pass.column = Level::Page;
    if (top == Level::Page)
        TRY(DrawLevelObjects(pass, layers, nullptr));

    KeepShownPixels(image->bitmap());
    std::vector<std::byte> bits(imageRowBytes(pixels.cx) * size_t(pixels.cy));
    GetBitmapBits(image->bitmap(), LONG(bits.size()), bits.data());
    return bits;
}

// Settles the layers, takes the stamp, draws, packs, and enters the result last, so a failure on
// the way enters nothing. The stamp comes from the background even when the image is that of a
// page.
Result<void> storeLevel(CDBID handle, Level top, Progress progress)
{
    TRY_SET(CDBINSTANCE* const view, enterViewContext(handle));
    TRY_SET(const ShownLayers layers, prepareLayers(*view));
    const OP layer = layers.of(top), background = layers.background.op();
    settleChanges(layer, background);
    const DRAWLISTS& lists = *view->view->lists;
    const SIZE pixels = lists.sizePixels;
    const uint32_t stamp = imageStamp(background);
    const bool hasObjects = lists.has(Level::Background) || lists.has(top);
    // With nothing to draw, or a view that works without images, no image is made. One already
    // stored is discarded only if it is out of date; either way this counts as success.
    if (!hasObjects || requestedImageModel(*view) == uint8_t(ImageModel::NoImage)) {
        if (ImageListCheck(layer, pixels.cx, pixels.cy, stamp) == StoredImage::OutOfDate)
            ImageListDiscard(layer, 0);
        return {};
    }

    TRY_SET(const std::vector<std::byte> bits, render(*view, layers, top));
    const auto goesOn = [&](size_t done) {
        return !progress.tell || progress.tell(progress.data, uint32_t(bits.size()), uint32_t(done));
    };
    // The callback runs during packing and may enter another context. The inner scope ends the
    // saving before the outcome is looked at.
    const Result<std::vector<std::byte>> packed = [&] {
        const SavedContext saved;
        return ImageLzPack(bits, goesOn);
    }();
    TRY(packed);
    // Whoever was told may have closed the book.
    TRY(enterViewContext(handle));
    return enterImage(layer, stamp, pixels, *packed);
}

// For a view that shows only the background.
Result<void> storePageThroughClone(CDBID handle, uint32_t pageId, Progress progress)
{
    // Answers 1 to every notice about the clone, so that none of them reaches the real client.
    const auto deaf = [](Notice, ARG, const NoticeBlock*) -> ARG { return 1; };
    TRY_SET(const CDBID clone, ask(CdbCloneInstance, handle, +deaf));
    // Set up as soon as the clone exists, so that it also goes when turning the page or storing
    // fails.
    const AtExit destroy([&] {
        (void)ask(CdbViewNone, clone);
        (void)ask(CdbFileClose, clone, 0);
        (void)ask(CdbDestroyInstance, clone);
    });
    // Must come before the page is turned, or the clone could paint.
    findInstance(clone)->view->paintingHeld = true;
    TRY(ask(CdbViewPage, clone, PageBy::Id, ARG(pageId)));
    return storeLevel(clone, Level::Page, progress);
}

}

void CdbImageStore(STATUS* status, uint16_t instance, int background, int store, ImageProgress progress, ARG data)
{
    answer(status, [&]() -> Result<void> {
        TRY_SET(const CDBINSTANCE* const view, enterViewContext(instance));
        const LAYERENTRY* const layer = background ? view->thread->background : view->thread->page;
        if (!layer)
            return Status::WrongState;
        if (!store) {
            ImageListDiscard(layer->record, 0);
            return {};
        }
        // The lists of such a view hold the background in place of the page, so render would find
        // no page objects in them.
        if (!background && view->view->backgroundOnly())
            return storePageThroughClone(instance, layerOf(layer->record).id, {progress, data});
        return storeLevel(instance, background ? Level::Background : Level::Page, {progress, data});
    });
}

}
