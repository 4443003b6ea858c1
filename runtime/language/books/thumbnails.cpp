// Pictures of pages, backgrounds and objects. Taking one changes nothing: no viewer turns its page, no script hears
// of it, and the selection, the order of the objects and what can be undone stay as they are.

#include "runtime/language/inner/thumbnails.h"

#include "base/display/paint.h"
#include "base/display/view.h"
#include "base/model/instance.h"
#include "base/tables/notice.h"
#include "base/tables/objectclass.h"
#include "base/value/convert.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/image.h"
#include "platform/smoothing.h"
#include "platform/window.h"
#include "runtime/language/subject.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/notices.h"
#include "util/units.h"

#include <map>

namespace runtime {
namespace {

// Lends a bitmap to a drawing function through a memory context. A bitmap can be selected into one
// context at a time, so the context has to be gone before the bitmap is used elsewhere; the guard
// sees to that on failure too.
Status drawOn(HBITMAP bitmap, const std::function<Status(HDC)>& draw)
{
    const HDC context = CreateCompatibleDC(0);
    const AtExit release([&] { DeleteDC(context); });
    return context && SelectObject(context, bitmap) ? draw(context) : Status::NoDrawingMemory;
}

Result<OwnedBitmap> makeBitmap(SIZE size, const std::function<Status(HDC)>& draw)
{
    // A script can ask for a size that takes minutes and all memory to fill.
    constexpr int64_t mostPixels = 8192 * 8192;
    // The limit is 67,108,864 pixels: 8192 by 8192 passes, 8192 by 8193 doesn't. The product is
    // taken in 64 bits, because 65536 by 65536 would wrap to 0 in 32 and pass.
    if (int64_t{size.cx} * size.cy > mostPixels)
        return Status::NoMemory;
    // The bitmap is made to match the screen. A fresh memory context holds a monochrome bitmap,
    // and one made to match it would have no colours.
    const HDC screen = GetDC(0);
    OwnedBitmap bitmap(CreateCompatibleBitmap(screen, size.cx, size.cy));
    ReleaseDC(0, screen);
    if (!bitmap.handle())
        return Status::NoMemory;
    TRY(drawOn(bitmap.handle(), draw));
    return bitmap;
}

// The client of an instance without a window. It paints only when it is given something to paint on.
ARG paintOffScreen(Notice notice, ARG argument, const NoticeBlock* block)
{
    if (notice != Notice::Paint)
        return ZarandNotifyProc(notice, argument, block);
    // The argument is const, so the callback gets the address of a copy that it may change.
    if (PAINTREC record = *pointerIn<const PAINTREC>(argument); record.hdc)
        record.callback(&record, &record.rect, SRCCOPY);
    return 1;
}

// A book that has no file yet is on show in some viewer.
Status attachBook(CDBID instance, VALUE layer)
{
    // A viewer that shows the same book is preferred, and its instance is cloned. The file is
    // opened by its path only when no viewer has the book.
    for (const VIEWER& viewer : Viewers())
        if (CdbSameVALUEP(viewer.bookRef, layer, Same::Book))
            return ask(CdbFileClone, instance, viewer.instance).status();
    return ask(CdbFileOpen, instance, bookPathOf(layer).c_str()).status();
}

Status showLayer(CDBID instance, const Subject& layer)
{
    if (layer.objectClass() == ObjectClass::Page)
        return ask(CdbViewPageVALUE, instance, layer.reference, Repaint::No).status();
    // A background is reached in two steps: the view goes to a page by the background's id, then
    // from the page to the background itself.
    ObjectFacts facts;
    TRY(ask(CdbQueryVALUE, layer.reference, &facts));
    TRY(ask(CdbViewPage, instance, PageBy::BackgroundId, facts.layerId));
    return ask(CdbViewBkgnd, instance).status();
}

// Draws a page or background through an instance of its own, so the viewers stay where they are.
// The guards run in reverse order: the instance closes the book first and the lock is released
// last, which keeps the book in use throughout.
Result<OwnedBitmap> DrawLayerImage(const Subject& layer)
{
    constexpr uint8_t twoImages = 2;
    // When the last user of a book closes it, its changes are dropped; a script may have made some.
    TRY_SET(const Reference book, askReference(CdbBookOfVALUE, layer.reference));
    CdbLockVALUE(*book, true);
    const AtExit unlock([&] { CdbLockVALUE(*book, false); });

    TRY_SET(const CDBID instance, ask(CdbCreateInstance, paintOffScreen, true, twoImages));
    // Set up before the book is attached, so a failure in any later step also ends the instance.
    // It leaves the view, closes the file and goes, in that order, and the statuses are ignored
    // because the result is already settled.
    const AtExit destroy([&] {
        STATUS ignored;
        CdbViewNone(&ignored, instance);
        CdbFileClose(&ignored, instance, true);
        CdbDestroyInstance(&ignored, instance);
    });
    TRY(attachBook(instance, layer.reference));
    TRY(showLayer(instance, layer));

    // Known only after showLayer, as the size is that of the layer on view. The rectangle to paint
    // stays in twips, while the bitmap is measured in pixels.
    const SIZE twips = findInstance(instance)->view->lists->sizeTwips;
    const RECT page{0, 0, twips.cx, twips.cy};
    return makeBitmap({PXTtoCXT(twips.cx), PYTtoCYT(twips.cy)},
                      [&](HDC context) { return ask(CdbPaintClient, instance, &page, context, 0, 0).status(); });
}

// What a text names is an object, or else a layer. Anything else comes back as it is.
Subject subjectOf(VALUE value)
{
    // A value that names nothing is an ordinary case here, so the failed conversions must not
    // leave a script error.
    const ErrorsOff quietly;
    if (!Subject(value).isInStore())
        for (const KIND kind : {KindGraphic, KindLayer})
            if (VALUE named; VALUEas(&environment, kind, &named, value))
                return Subject(named);
    return Subject(value);
}

// Needs at least one object, since the first entry is taken out without a test. drawInOwnSize
// keeps to this: it starts with one value and takes over a list only if that has elements.
Result<OwnedBitmap> drawObjects(std::span<const VALUE> objects, COLORREF ground)
{
    // Sorted by layer number: objects on layers 5, 2 and 9 give 2 as the hindmost, then 5 and 9.
    // Equal numbers keep the order in which they were given, and an object that tells no layer
    // counts as 0.
    std::multimap<uint16_t, VALUE> backToFront;
    for (const VALUE given : objects) {
        const Subject object = subjectOf(given);
        if (kindOf(object.reference) != KindCdbGraphic || object.isViewer())
            return raiseError(SeverityNumber, ScriptError::NotAPageOrGraphic), Status::Failed;
        backToFront.emplace(quietlyGet(object.reference, Property::Layer).value_or(0), object.reference);
    }
    const VALUE hindmost = backToFront.extract(backToFront.begin()).mapped();
    std::vector<VALUE> others;
    for (const auto& [layer, object] : backToFront)
        others.push_back(object);
    // The hindmost object is asked for the picture and gets the others along, from back to front.
    // The handle that comes back is handed to an OwnedBitmap.
    const std::optional<ARG> bitmap = storeGet(hindmost, Property::RenderedBitmap, ground, &others);
    if (!bitmap)
        return Status::Failed;
    return OwnedBitmap(HBITMAP(*bitmap));
}

Result<OwnedBitmap> drawInOwnSize(VALUE value, COLORREF ground)
{
    std::vector<VALUE> objects{value};
    if (const ErrorsOff quietly; !Subject(value).isInStore())
        if (const auto elements = elementsOf(value); elements && !elements->empty())
            objects = *elements;
    // A page or background is drawn only when it stands alone, also as the one element of a list.
    // Among several it goes to drawObjects, which refuses it with an error.
    if (const Subject only = subjectOf(objects[0]); objects.size() == 1 && only.isLayer())
        return DrawLayerImage(only);
    return drawObjects(objects, ground);
}

Result<OwnedBitmap> ScaleImage(const OwnedBitmap& image, SIZE size, COLORREF ground)
{
    BITMAP own;
    if (!GetObject(image.handle(), sizeof own, &own))
        return Status::NoDrawingMemory;
    // The smaller ratio keeps the proportions, and 1.0 prevents enlarging. 800 by 600 into 200 by
    // 200 gives 0.25, so 200 by 150. A 2000 by 2 image into 100 by 100 would round to a height of
    // 0, which the lower bound makes 1.
    const double scale = std::min({double(size.cx) / own.bmWidth, double(size.cy) / own.bmHeight, 1.0});
    const int width = std::max(int(own.bmWidth * scale + 0.5), 1),
              height = std::max(int(own.bmHeight * scale + 0.5), 1);
    // The result has the size asked for, not the scaled one. The ground fills it first and the
    // image goes in the middle: 200 by 150 in 200 by 200 starts at 0, 25.
    return makeBitmap(size, [&](HDC target) {
        const RECT all{0, 0, size.cx, size.cy};
        const HBRUSH brush = CreateSolidBrush(ground);
        FillRect(target, &all, brush);
        DeleteObject(brush);
        // Averages the pixels when shrinking, where other modes drop or combine whole rows and
        // columns.
        SetStretchBltMode(target, HALFTONE);
        return drawOn(image.handle(), [&](HDC source) {
            StretchBlt(target, (size.cx - width) / 2, (size.cy - height) / 2, width, height, source, 0, 0, own.bmWidth,
                       own.bmHeight, SRCCOPY);
            return Status::Ok;
        });
    });
}

Result<OwnedBitmap> draw(VALUE subject, SIZE size, COLORREF ground)
{
    TRY_SET(OwnedBitmap image, drawInOwnSize(subject, ground));
    if (size == SIZE{})
        return image;
    return ScaleImage(image, size, ground);
}

}

std::optional<OwnedBitmap> makeThumbnail(VALUE subject, SIZE size, COLORREF ground)
{
    // Only 0 by 0 stands for the subject's own size; 0 by 50 or a negative side is an error. So
    // ScaleImage gets sizes of at least 1 by 1.
    if (size != SIZE{} && (size.cx <= 0 || size.cy <= 0))
        return raiseError(SeverityNumber, ScriptError::TooSmallToDraw), std::nullopt;
    Result<OwnedBitmap> image = draw(subject, size, ground);
    if (!succeeded(image.status()))
        return std::nullopt;
    return std::move(*image);
}

}
