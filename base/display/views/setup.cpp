// The life of a view: it is made with its instance, shows one page after another,
// and goes.

#include "base/display/view.h"

#include "base/display/damage.h"
#include "base/display/geometry.h"
#include "base/display/inner/drawing.h"
#include "base/display/inner/images.h"
#include "base/display/inner/objects.h"
#include "base/display/inner/rects.h"
#include "base/display/inner/views.h"
#include "base/display/paint.h"
#include "base/model/context.h"
#include "base/model/layer.h"
#include "base/model/loaded.h"
#include "base/model/store.h"
#include "base/store/screen.h"
#include "base/tables/notice.h"
#include "base/tables/objectclass.h"
#include "pcode/property.h"
#include "util/units.h"

namespace base {
namespace {

// No object lies beyond 16 bits. A page that claims more would have images of 76 MB in each window.
void setSize(DRAWLISTS& lists, SIZE twips)
{
    // Only the upper end is cut: a width of 40000 becomes 32767, one of 9000 stays. The pixels are
    // worked out from the cut size, so that both sizes agree.
    twips = {std::min<LONG>(twips.cx, INT16_MAX), std::min<LONG>(twips.cy, INT16_MAX)};
    lists.sizeTwips = twips;
    lists.sizePixels = {PXTtoCXT(twips.cx), PYTtoCYT(twips.cy)};
}

// 0 by 0 when it takes that of its book.
Result<SIZE> ownSizeOf(ObjFile file, OH background)
{
    // The lock ends with this function, so the numbers are copied out and no pointer into the
    // record leaves.
    TRY_SET(const RecordLock lock, lockRecord(file, background, ObjectClass::Background));
    return SIZE{backgroundOf(lock.op()).width, backgroundOf(lock.op()).height};
}

Result<SIZE> pageSizeOf(ObjFile file, OH background)
{
    TRY_SET(const SIZE own, ownSizeOf(file, background));
    // Either side being set is enough to make the size the background's own.
    if (own != SIZE{})
        return own;
    const OP book = BookRecordOfFile(file);
    if (!book)
        return Status::WrongState;
    TRY_SET(const ARG packed, getProperty(book, Property::Size));
    // Width in the low word, height in the high one: 0x21C02D00 is 11520 by 8640.
    return SIZE{LOWORD(packed), HIWORD(packed)};
}

// Views that show the same page on the same background share one set of lists, which is found
// through the views that hold it. So it goes with its last holder, and a new size set in it holds
// for all of them at once.
Result<std::shared_ptr<DRAWLISTS>> acquireLists(ObjFile file, OH page, OH background)
{
    for (const CDBINSTANCE* view : allInstances()) {
        const std::shared_ptr<DRAWLISTS>& lists = view->view->lists;
        if (lists && lists->file == file && lists->page == page && lists->background == background)
            return lists;
    }
    // Asked before anything is made, so a failure leaves no half-filled lists behind.
    TRY_SET(const SIZE size, pageSizeOf(file, background));
    auto lists = std::make_shared<DRAWLISTS>();
    lists->file = file;
    lists->page = page;
    lists->background = background;
    setSize(*lists, size);
    return lists;
}

// Round the objects of a layer that look different on each page.
RECT boxOfPageObjects(OP layer)
{
    const bool isPage = classOf(layer) == ObjectClass::Page;
    RECT box;
    for (const PlacedObject& placed : objectsOfLayer(layer)) {
        // On a page each visible object counts, on a background only those that depend on the
        // page.
        if (placed.shows && (isPage || placed.row->has(Behaviour::PageDependent)))
            box = around(box, GraphicGetBounds(placed.object));
    }
    return box;
}

// From one page of a background to another, most stays as it is. False: not this time.
bool damageWhatDiffers(CDBINSTANCE& view, const DRAWLISTS& left)
{
    const DRAWLISTS& shown = *view.view->lists;
    HeldLayers& held = view.view->images->held;
    // The short way is only for two different pages on one background. A view that shows the
    // background alone, before or now, has to be painted whole.
    if (left.file != shown.file || left.background != shown.background || left.page == left.background
        || view.view->backgroundOnly())
        return false;
    // The held layers must be just those of the page that is left. Otherwise parts outside the
    // damage could keep the picture of some other page.
    if (held.file != left.file || held.background != left.background || held.page != left.page || held.textsOf)
        return false;
    const Result<ShownLayers> before = lockShownLayers(left), now = lockShownLayers(shown);
    // Both pages are locked at once, since the boxes of both are needed below. A new page that
    // stores its image doesn't take the short way.
    if (!before || !now || layerOf(now->page.op()).storeImage)
        return false;

    // What the old page showed must vanish, what the new one shows must appear, and the
    // page-dependent objects of the background change in between. The background is the same
    // record for both pages, so it is walked once.
    for (const RecordLock* layer : {&before->page, &now->page, &now->background}) {
        const RECT box = boxOfPageObjects(layer->op());
        DamageAddRect(&view, Level::Page, &box);
    }
    // Only after the damage is noted, since from here on the held layers count as those of the new
    // page.
    held.page = shown.page;
    return true;
}

}

void createView(CDBINSTANCE& instance, CDBINSTANCE* shareImagesWith, uint8_t model)
{
    auto view = std::make_unique<View>();
    if (shareImagesWith) {
        // Sharing views hold the same images, so the model asked for here has no effect on them.
        view->images = shareImagesWith->view->images;
    } else {
        view->images = std::make_shared<LEVELIMAGES>();
        view->images->requested = modelOfNumber(model);
    }
    // From here the instance owns the view through a plain pointer, until destroyView deletes it.
    instance.view = view.release();
}

void destroyView(CDBINSTANCE& instance)
{
    // The levels go first, as letting them go still reads the view and its images.
    if (instance.view)
        ViewReleaseLevels(&instance);
    // The pointer is emptied before the delete, so a second call finds nothing to do.
    delete std::exchange(instance.view, nullptr);
}

uint8_t requestedImageModel(const CDBINSTANCE& instance) { return uint8_t(instance.view->images->requested); }

void ReleaseDisplayObjects()
{
    IMDeleteCachedSBBitmap();
    DeleteObject(std::exchange(storeScreen.greyPen, 0));
}

Result<ViewSetup> ViewSetupLevels(CDBINSTANCE* instance, ObjFile file, OH page, OH background)
{
    View& view = *instance->view;
    // When this fails, the view keeps the lists it had.
    TRY_SET(std::shared_ptr<DRAWLISTS> lists, acquireLists(file, page, background));
    // The exchange comes before the comparison, because damageWhatDiffers reads the new lists from
    // the view. The old ones stay alive in left until the end.
    const std::shared_ptr<DRAWLISTS> left = std::exchange(view.lists, std::move(lists));
    // The same lists again cause no new damage. A view that showed nothing before is always
    // damaged whole.
    if (left != view.lists && !(left && damageWhatDiffers(*instance, *left))) {
        // One area that covers the whole view takes the place of all earlier damage.
        clear(view.oddDamage);
        makeWhole(view.evenDamage, view.lists->sizePixels);
    }
    forgetUnshownLayers(*view.images);
    view.refreshAll = true;
    // A first page counts as a new size, since there is nothing to compare it with.
    return left && left->sizeTwips == view.lists->sizeTwips ? ViewSetup::SameSize : ViewSetup::NewSize;
}

void ViewReleaseLevels(CDBINSTANCE* instance)
{
    if (!showsSomething(instance))
        return;
    View& view = *instance->view;
    // The lists are dropped before the images are asked to forget, so that this view no longer
    // counts as showing its layers.
    view.lists = nullptr;
    clear(view.evenDamage);
    clear(view.oddDamage);
    forgetUnshownLayers(*view.images);
    if (handlesOfAllViews().empty())
        IMDeleteCachedSBBitmap();
}

Result<void> ViewRefresh(CDBINSTANCE* view)
{
    if (!showsSomething(view))
        return Status::WrongState;
    view->view->refreshAll = true;
    // While painting is held the flag alone is set, and that counts as success.
    return view->view->paintingHeld ? Status::Ok : ask(CdbSyncScreens, view->handle);
}

Result<void> ViewInvalidateAll(CDBINSTANCE* view)
{
    if (!showsSomething(view))
        return Status::WrongState;
    // Handle and size are copied because the view may be gone after the refresh or after a notice.
    // From there on the instance is looked up anew each time.
    const CDBID handle = view->handle;
    const SIZE size = view->view->lists->sizeTwips;
    DamageWholeLevel(view, Level::Background);
    TRY(ViewRefresh(view));
    InstNotifyClient(findInstance(handle), Notice::PageSizeChanged, size.cx, size.cy);
    InstNotifyClient(findInstance(handle), Notice::ViewChanged);
    return Status::Ok;
}

Result<void> RefreshViewsOfBook(ObjFile file, OH background, int widthTwips, int heightTwips)
{
    const SIZE size{widthTwips, heightTwips};
    // All sizes first: views share their lists, and one update paints them all.
    std::vector<std::pair<CDBID, SIZE>> resized;
    for (const CDBINSTANCE* view : allInstances()) {
        const DRAWLISTS* lists = view->view->lists.get();
        if (!lists || lists->file != file || (background && lists->background != background))
            continue;
        // Without a background, the given size is that of the book and replaces only a size of 0
        // by 0. If the book becomes 9000 by 6000, a background of 7200 by 4800 keeps its own and
        // its views are left out.
        TRY_SET(const SIZE own, background ? Result(size) : ownSizeOf(file, lists->background));
        if (const SIZE wanted = own != SIZE{} ? own : size; wanted != lists->sizeTwips)
            resized.push_back({view->handle, wanted});
    }
    // Nothing between these two loops can close a view, so the handles still hold. Views with
    // shared lists set the same size twice, which changes nothing.
    for (const auto& [handle, wanted] : resized)
        setSize(*findInstance(handle)->view->lists, wanted);
    for (const auto& [handle, wanted] : resized) {
        // Each round may run code of the client, which can close views further down the list. So
        // the handle is looked up again.
        if (CDBINSTANCE* view = findInstance(handle); showsSomething(view))
            TRY(ViewInvalidateAll(view));
    }
    return Status::Ok;
}

void ViewsForgetObject(ObjFile file, OH layer)
{
    for (const CDBINSTANCE* view : allInstances()) {
        HeldLayers& held = view->view->images->held;
        // Either layer is enough to drop the pair, since they are held together.
        if (held.file == file && (held.page == layer || held.background == layer))
            held = {};
    }
}

}
