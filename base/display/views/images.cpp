// Making the level images, and keeping track of what they hold. Two are the
// fastest; when memory is short there is one, or none.

#include "base/display/inner/images.h"

#include "base/display/inner/drawing.h"
#include "base/display/inner/views.h"
#include "base/display/paint.h"
#include "base/display/storedimages.h"
#include "base/model/layer.h"
#include "base/store/screen.h"
#include "platform/image.h"
#include "platform/screenscale.h"

namespace base {
namespace {

// Keeps bitmaps in which levels are drawn, and a record of whose pixels they hold. Views may share
// one set of images, so what is held is compared with what a view shows before it is used.
// prepareImages makes the bitmaps, tries a stored image and otherwise marks as damaged whatever
// must be drawn; imagesAreCurrent tells whether anything is left to draw, and imageToShow picks
// the bitmap for the screen. Without system colours the bitmaps are monochrome.
HBITMAP makeScreenBitmap(SIZE pixels)
{
    if (!storeScreen.systemColors)
        return CreateBitmap(pixels.cx, pixels.cy, 1, 1, nullptr);
    const HDC screen = CreateDC("DISPLAY", nullptr, nullptr, nullptr);
    // Made from the screen's context to get its colour format; a fresh memory context would give a
    // monochrome bitmap.
    const HBITMAP bitmap = screen ? CreateCompatibleBitmap(screen, pixels.cx, pixels.cy) : 0;
    DeleteDC(screen);
    return bitmap;
}

// So that views which take turns don't make them anew each time.
SIZE largestPageOf(const LEVELIMAGES& images)
{
    // Starts at one pixel, so that a size of zero is never asked for.
    SIZE largest{1, 1};
    for (const CDBINSTANCE* view : allInstances()) {
        if (showsSomething(view) && view->view->images.get() == &images) {
            const SIZE page = view->view->lists->sizePixels;
            // Width and height grow apart from each other: pages of 640x480 and 480x600 give
            // 640x600.
            largest = {std::max(largest.cx, page.cx), std::max(largest.cy, page.cy)};
        }
    }
    return largest;
}

// After a failure the model is NoImage, not NotSetUp, so memory is not asked for again at each
// painting; freeImages opens the way for a new attempt. Images larger than needed are kept.
bool needsAllocation(const LEVELIMAGES& images, const DRAWLISTS& lists)
{
    if (!images.composed)
        return images.model == ImageModel::NotSetUp;
    const SIZE size = images.composed->size();
    return size.cx < lists.sizePixels.cx || size.cy < lists.sizePixels.cy;
}

void allocate(LEVELIMAGES& images)
{
    // Goes first, so that the old bitmaps' memory is free for the new ones.
    freeImages(images);
    const SIZE size = largestPageOf(images);
    if (images.requested != ImageModel::NoImage)
        images.composed = LevelImage::make(size);
    if (images.composed && images.requested == ImageModel::TwoImages)
        images.backgroundAlone = LevelImage::make(size);
    // Records what was obtained, not what was requested: if the second image of two fails, the
    // model is OneImage.
    images.model = images.backgroundAlone ? ImageModel::TwoImages
        : images.composed                 ? ImageModel::OneImage
                                          : ImageModel::NoImage;
    int& tallest = cachedScrollBarStrip().tallestPagePixels;
    tallest = std::max(tallest, size.cy);
}

// Author mode counts as well, because the same background looks different to authors.
bool holdsBackground(const LEVELIMAGES& images, const View& view)
{
    return images.held.file == view.lists->file && images.held.background == view.lists->background
        && images.held.authorMode == view.authorMode;
}

// With two images a background that is shown alone leaves the page's image to others.
bool usesComposedImage(const View& view)
{
    return !view.backgroundOnly() || view.images->model != ImageModel::TwoImages;
}

// Authors see objects that stored images leave out, and scaled screens show more pixels than those have.
bool restore(const View& view, OP layer, const LevelImage& image)
{
    if (view.authorMode || ScreenScale() > 1 || !layerOf(layer).storeImage || layerOf(layer).imagesOutOfDate)
        return false;
    // An error counts as "not restored"; the layer is then drawn in the usual way.
    const Result<bool> restored = LevelImageFromStored(image.hdc(), layer, view.lists->sizePixels);
    return restored && *restored;
}

// The background's own image is not drawn until something on the page changes.
bool showsRestoredPage(const LEVELIMAGES& images, const View& view)
{
    // A held page without a held background is the sign that prepareImages restored the page from
    // a stored image. Any damage since then ends this state.
    return images.held.file == view.lists->file && images.held.page == view.lists->page && !images.held.background
        && !view.authorMode && !images.held.authorMode && images.backgroundDamage.accumulated.empty()
        && images.pageDamage.accumulated.empty();
}

void takeBackground(LEVELIMAGES& images, const View& view, OP background, OH textsOf)
{
    const DRAWLISTS& lists = *view.lists;
    // The held page becomes 0, so that prepareImages finds the page changed and damages it too
    // where the composed image is used.
    images.held = {lists.file, lists.background, 0, textsOf, view.authorMode};
    makeWhole(images.backgroundDamage, lists.sizePixels);
    // A background with texts that belong to a page is not restored, as it differs from page to
    // page.
    if (images.backgroundIsDrawn && !textsOf && restore(view, background, *imageOfBackground(images)))
        clear(images.backgroundDamage);
}

}

// Gives null when the bitmap, the context or the selection fails; the destructor then clears away
// whatever had been made.
std::unique_ptr<LevelImage> LevelImage::make(SIZE pixels)
{
    auto image = std::make_unique<LevelImage>();
    image->size_ = pixels;
    image->bitmap_ = makeScreenBitmap(pixels);
    image->ctx_.reset(image->bitmap_ ? NewDrawCtx() : nullptr);
    if (!image->ctx_ || !SelectObject(image->hdc(), image->bitmap_))
        return nullptr;
    return image;
}

LevelImage::~LevelImage()
{
    // The context has to go first, since GDI does not delete a bitmap that is still selected into
    // one.
    ctx_.reset();
    DeleteObject(bitmap_);
}

// Numbers above 255 count as 255. Whatever is then neither two images nor none means one image.
ImageModel modelOfNumber(unsigned number)
{
    const ImageModel model = ImageModel(std::min(number, 0xFFu));
    return model == ImageModel::TwoImages || model == ImageModel::NoImage ? model : ImageModel::OneImage;
}

// Brings the images in line with the view's lists before drawing. A null page means that the
// background is shown alone. Nothing is drawn here except from stored images; the rest is left as
// damage.
void prepareImages(CDBINSTANCE& instance, OP background, OP page)
{
    const View& view = *instance.view;
    const DRAWLISTS& lists = *view.lists;
    LEVELIMAGES& images = *view.images;
    if (needsAllocation(images, lists))
        allocate(images);
    // Set ahead of the early returns, so that it is right for them as well. The old value shows
    // below whether the background has only now come to be drawn.
    const bool wasDrawn = std::exchange(images.backgroundIsDrawn, lists.has(Level::Background) || !page);
    if (images.model == ImageModel::NoImage || showsRestoredPage(images, view))
        return;

    const bool newPage = usesComposedImage(view) && (images.held.file != lists.file || images.held.page != lists.page);
    // A stored page has its background in it, so success settles both layers.
    if (newPage && page && restore(view, page, *images.composed)) {
        // Background, texts and author mode stay zero, which is what showsRestoredPage looks for.
        images.held = {.file = lists.file, .page = lists.page};
        clear(images.backgroundDamage);
        clear(images.pageDamage);
        return;
    }

    // Shown alone, a background has the scroll bars of its record fields, too.
    const bool hasTexts = page ? textsLieInBackground(background) : backgroundOf(background).recordFieldCount > 0;
    // Remembers whose texts are in the background. Turning to another page then makes the
    // background out of date although its own handle is the same.
    const OH textsOf = hasTexts ? lists.page : 0;
    // With one image the old page was drawn over the background, so a new page needs the
    // background again. With two, the background survives in its own image and only the page is
    // redone.
    if (!holdsBackground(images, view) || images.held.textsOf != textsOf || (images.backgroundIsDrawn && !wasDrawn)
        || (newPage && images.model == ImageModel::OneImage))
        takeBackground(images, view, background, textsOf);
    // "Whole" may have been said of another view's page, of another size.
    if (images.backgroundDamage.whole)
        makeWhole(images.backgroundDamage, lists.sizePixels);
    // The exchange has to stay on the left of the "or": it stores the new page even when the
    // damage is already whole.
    if (usesComposedImage(view)
        && (std::exchange(images.held.page, lists.page) != lists.page || images.pageDamage.whole))
        makeWhole(images.pageDamage, lists.sizePixels);
}

// A page restored from a stored image does not pass, because its held background is 0.
bool imagesAreCurrent(const CDBINSTANCE& instance)
{
    const View& view = *instance.view;
    const LEVELIMAGES& images = *view.images;
    if (!images.composed || view.lists->stale || !holdsBackground(images, view)
        || !images.backgroundDamage.accumulated.empty())
        return false;
    // For a background shown alone with two images, the state of the page's image doesn't matter,
    // but texts in the background must be this page's.
    if (!usesComposedImage(view))
        return images.backgroundIsDrawn && (!images.held.textsOf || images.held.textsOf == view.lists->page);
    return images.held.page == view.lists->page && images.pageDamage.accumulated.empty();
}

// Null when the image could not be made.
LevelImage* imageToShow(const View& view)
{
    return usesComposedImage(view) ? view.images->composed.get() : view.images->backgroundAlone.get();
}

// With one image, background and page share it.
LevelImage* imageOfBackground(const LEVELIMAGES& images)
{
    return images.backgroundAlone ? images.backgroundAlone.get() : images.composed.get();
}

LevelImage* imageOfIndex(const LEVELIMAGES& images, int index)
{
    return index == 0 ? images.composed.get() : index == 1 ? images.backgroundAlone.get() : nullptr;
}

void freeImages(LEVELIMAGES& images)
{
    images.composed = nullptr;
    images.backgroundAlone = nullptr;
    // Lets needsAllocation ask for memory again at the next prepareImages.
    images.model = ImageModel::NotSetUp;
    images.held = {};
    clear(images.backgroundDamage);
    clear(images.pageDamage);
}

// Looks through the views that share these images and drops what none of them shows any more. A
// zeroed handle matches no shown layer, so the layer is taken anew when it comes back.
void forgetUnshownLayers(LEVELIMAGES& images)
{
    bool inUse = false, backgroundShown = false, pageShown = false, textsShown = false;
    for (const CDBINSTANCE* view : allInstances()) {
        if (!showsSomething(view) || view->view->images.get() != &images)
            continue;
        inUse = true;
        backgroundShown |= showsLayer(*view, images.held.file, images.held.background);
        pageShown |= showsLayer(*view, images.held.file, images.held.page);
        textsShown |= showsLayer(*view, images.held.file, images.held.textsOf);
    }
    if (!inUse)
        freeImages(images);
    // A background is also given up when the page whose texts lie in it is no longer shown.
    if (!backgroundShown || (images.held.textsOf && !textsShown))
        images.held.background = 0;
    if (!pageShown)
        images.held.page = 0;
}

}
