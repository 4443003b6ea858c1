// Drawing the objects that show a bitmap or a metafile.

#include "base/display/pictures.h"

#include "base/display/bitmaps.h"
#include "base/display/damage.h"
#include "base/display/draw.h"
#include "base/display/endabledrawing.h"
#include "base/display/geometry.h"
#include "base/display/inner/metafileimages.h"
#include "base/display/inner/rects.h"
#include "base/display/paint.h"
#include "base/model/instance.h"
#include "base/model/picturedata.h"
#include "base/store/screen.h"
#include "common/guards.h"
#include "common/records.h"
#include "platform/memory.h"
#include "platform/metafile.h"

namespace base {
namespace {

// Its function and its size come first, in words.
constexpr uint32_t wordsUpToOperation = 5;

// What lies under a transparent picture is only darkened.
uint32_t operationFor(const PictureRecord& picture) { return picture.transparent ? SRCAND : SRCCOPY; }

// Paper gets the picture from a packed DIB made for this call, not from the bitmaps that
// showBitmap keeps. The bounds are passed on without the conversion to pixels that the screen
// needs.
Result<void> printBitmap(PictureRecord& picture, HDC printer)
{
    TRY_SET(const HGLOBAL block, PictureDIBToGlobal(&picture));
    const AtExit free([&] { GlobalFree(block); });
    const auto* header = static_cast<const std::byte*>(GlobalLock(block));
    if (!header)
        return Status::NoMemory;
    // In a packed DIB the bits follow the header and its colours directly, so one block holds all
    // that the drawing calls need.
    const std::byte* bits = header + DIBHeaderSize(header);
    const RECT rect = widened(picture.bounds);
    const SIZE size{picture.width, picture.height};
    if (picture.useChromakey)
        return DrawDIBTransparent(printer, header, bits, Stretch::No, size, &rect, picture.fill());
    return DIBStretchToDC(printer, header, bits, Stretch::No, size, &rect, operationFor(picture));
}

// Copies pixel for pixel from the bitmap's top left corner. Nothing is stretched, so the bitmap
// must already have the size of the target.
Result<void> copyBitmap(HDC to, const RECT& pixels, HBITMAP bitmap, uint32_t operation)
{
    const HDC from = CreateCompatibleDC(to);
    const AtExit release([&] { DeleteDC(from); });
    // A bitmap can be selected into only one memory context at a time, so this also fails while
    // another one holds it.
    if (!from || !SelectObject(from, bitmap))
        return Status::NoDrawingMemory;
    BitBlt(to, pixels.left, pixels.top, pixels.right - pixels.left, pixels.bottom - pixels.top, from, 0, 0, operation);
    return Status::Ok;
}

Result<void> showBitmap(PictureRecord& picture, DRAWCTX* ctx)
{
    TRY(ensurePictureBitmaps(&picture));
    const RECT pixels = toPixels(widened(picture.bounds));
    // Read only after the bitmaps are ensured. The handle is a plain bitmap or, with a chroma key,
    // a memory block that names a mask and an image.
    const HANDLE held = gdiRegistry.handleAt(picture.gdiIndex);
    if (!picture.useChromakey)
        return copyBitmap(ctx->hdc, pixels, held, operationFor(picture));

    const auto* locked = static_cast<const MaskedBitmap*>(GlobalLock(held));
    if (!locked)
        return Status::NoDrawingMemory;
    // Only the two handles are needed, so they are copied out and the block is unlocked before any
    // drawing can return early.
    const MaskedBitmap bitmaps = *locked;
    GlobalUnlock(held);
    const PushedDrawCtx pushed(ctx);
    // BitBlt turns set bits of a monochrome mask into the background colour and clear ones into
    // the text colour. With SRCAND, white then keeps what is there and black clears it.
    DrawCtxSetBkColor(ctx, RGB(255, 255, 255));
    DrawCtxSetTextColor(ctx, RGB(0, 0, 0));
    // The mask has to go first. Where it is black the target becomes 0, and 0 OR 0x123456 gives
    // the image's own colour; over uncleared pixels the two would mix.
    TRY(copyBitmap(ctx->hdc, pixels, bitmaps.mask, SRCAND));
    return copyBitmap(ctx->hdc, pixels, bitmaps.image, SRCPAINT);
}

void drawFrame(const PictureRecord& picture, DRAWCTX* ctx)
{
    const RECT frame = PageRect16ToClient(picture.bounds);
    // Without the null brush, Rectangle would paint over the picture just drawn.
    DrawCtxSelectBrush(ctx, storeScreen.nullBrush);
    Rectangle(ctx->hdc, frame.left, frame.top, frame.right, frame.bottom);
}

// Neither on paper nor in a magnified view, where the metafile has more to show.
bool showsPixelForPixel(HDC hdc, const RECT& pixels)
{
    POINT corners[] = {{pixels.left, pixels.top}, {pixels.right, pixels.bottom}};
    // Compares the size before and after the mapping: 100 units that become 200 device pixels mean
    // a magnified view.
    LPtoDP(hdc, corners, 2);
    return !isPrinting() && corners[1].x - corners[0].x == pixels.right - pixels.left
        && corners[1].y - corners[0].y == pixels.bottom - pixels.top;
}

// False: the user didn't want to wait for the rest of it.
bool showMetafile(const PictureRecord& picture, HMETAFILE metafile, const DRAWPASS& pass)
{
    const HDC hdc = pass.ctx->hdc;
    const int level = SaveDC(hdc);
    // Not a wish of the user, so it isn't reported as one: the caller just goes on to draw the
    // frame.
    if (level == 0)
        return true;
    const AtExit restore([&] { RestoreDC(hdc, level); });
    if (const RECT frame = PageRect16ToClient(picture.bounds); pass.view)
        PushLevelClip(pass.view, pass.level, hdc, &frame);
    const RECT pixels = toPixels(widened(picture.bounds));
    const HBITMAP image = showsPixelForPixel(hdc, pixels) ? imageOfMetafile(picture, metafile, pixels) : 0;
    // When there is no image, or it can't be copied, the records are played instead.
    if (image && copyBitmap(hdc, pixels, image, operationFor(picture)))
        return true;
    // Changes the mapping only now, since the clip and the image above are placed in the former
    // coordinates. The guard brings those back.
    mapToBounds(picture, hdc);
    MetafilePlayback playback{.transparent = bool(picture.transparent)};
    return EnumMetaFile(hdc, metafile, DrawPictureCallback, toArg(&playback));
}

}

void mapToBounds(const PictureRecord& picture, HDC hdc)
{
    const RECT bounds = widened(picture.bounds), pixels = toPixels(bounds), source = widened(picture.source);
    // For a metafile that doesn't set its window itself.
    const RECT window = isEmpty(source) ? rectOfSize(sizeOf(bounds)) : source;
    POINT corners[] = {{pixels.left, pixels.top}, {pixels.right, pixels.bottom}};
    // The viewport is measured in device units, so the corners are converted while the old mapping
    // still holds.
    LPtoDP(hdc, corners, 2);
    // The mode comes first, because the extents set next have an effect only in the isotropic and
    // anisotropic modes.
    SetMapMode(hdc, picture.mapMode);
    // In isotropic mode the window must be set before the viewport, which is adjusted to its
    // proportions.
    SetWindowExtEx(hdc, window.right - window.left, window.bottom - window.top, nullptr);
    SetViewportExtEx(hdc, corners[1].x - corners[0].x, corners[1].y - corners[0].y, nullptr);
    SetWindowOrgEx(hdc, window.left, window.top, nullptr);
    // With a window of 0 to 200 on device pixels 10 to 110, an anisotropic x of 50 lands at 10 +
    // 50 * 100 / 200 = 35.
    SetViewportOrgEx(hdc, corners[0].x, corners[0].y, nullptr);
}

void DrawPictureObject(OP object, DRAWPASS* pass)
{
    PictureRecord& picture = pictureOf(object);
    // One that can't be shown, or is too large for the memory, is a filled rectangle.
    STATUS status;
    answer(&status,
           [&] { return isPrinting() ? printBitmap(picture, pass->ctx->hdc) : showBitmap(picture, pass->ctx); });
    const RECT frame = PageRect16ToClient(picture.bounds);
    // On success only the outline is drawn, over the picture. Otherwise the brush already selected
    // in the context fills the rectangle.
    if (status == 0)
        drawFrame(picture, pass->ctx);
    else
        Rectangle(pass->ctx->hdc, frame.left, frame.top, frame.right, frame.bottom);
}

void DrawMetafileObject(OP object, DRAWPASS* pass)
{
    const PictureRecord& picture = pictureOf(object);
    // DrawFocusRect inverts pixels, so drawing it a second time in the same place removes it.
    // Neither the metafile nor the usual frame is drawn.
    if (!picture.showsContents) {
        const RECT frame = PageRect16ToClient(picture.bounds);
        DrawFocusRect(pass->ctx->hdc, &frame);
        return;
    }
    // Without a handle nothing is played, and the picture gets just its frame.
    if (const HMETAFILE metafile = gdiRegistry.handleAt(picture.gdiIndex);
        metafile && !showMetafile(picture, metafile, *pass)) {
        // In a window it is its frame from now on, until its page is shown anew. Elsewhere nothing is of use without
        // it.
        if (pass->view && pass->view->window)
            PictureReleaseGDI(object);
        else
            EndableDrawing::end();
    }
    drawFrame(picture, pass->ctx);
}

// Plays one record, with changes where the picture's surroundings need them. It answers 1 for
// skipped records too, because 0 would end the enumeration.
int DrawPictureCallback(HDC hdc, HANDLETABLE* objects, METARECORD* record, int objectCount, LPARAM parameter)
{
    MetafilePlayback& playback = *pointerIn<MetafilePlayback>(parameter);
    const auto play = [&] { PlayMetaFileRecord(hdc, objects, record, uint32_t(objectCount)); };
    switch (MetaFunction(record->rdFunction)) {
    case MetaFunction::SaveState:
        playback.savedStates++;
        play();
        break;
    case MetaFunction::RestoreState:
        // One too many would undo our own mapping and clip.
        if (playback.savedStates > 0) {
            playback.savedStates--;
            play();
        }
        break;
    // Skipped, so that the palette chosen for the context stays in place.
    case MetaFunction::RealizePalette:
    case MetaFunction::SelectPalette:
        break;
    case MetaFunction::CopyBits:
    case MetaFunction::StretchBitmap:
    case MetaFunction::StretchBits:
    case MetaFunction::StretchPicture:
        // The size counts words: three for size and function, two for the operation. A shorter
        // record has no operation to replace and is played as it is.
        if (playback.transparent && record->rdSize >= wordsUpToOperation) {
            const auto own = loadNumber<uint32_t>(record->rdParm);
            // White AND the target leaves the target, so white paper in the picture disappears.
            // The record's own operation is put back after playing, so the change doesn't stay in
            // its data.
            storeNumber<uint32_t>(record->rdParm, SRCAND);
            play();
            storeNumber<uint32_t>(record->rdParm, own);
            break;
        }
        [[fallthrough]];
    default:
        play();
    }
    return 1;
}

}
