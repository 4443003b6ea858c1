// Pictures in other forms: as paint objects, as resources, and on the clipboard.

#include "base/graphics/pictures.h"

#include "base/display/damage.h"
#include "base/display/metafiles.h"
#include "base/display/resourcerequests.h"
#include "base/model/context.h"
#include "base/model/handlers.h"
#include "base/model/instance.h"
#include "base/model/layer.h"
#include "base/model/prepare.h"
#include "base/model/root.h"
#include "base/model/stored.h"
#include "base/tables/objectclass.h"
#include "common/globalblock.h"
#include "platform/input.h"
#include "platform/metafile.h"

#include <algorithm>

namespace base {
namespace {

// For those who know nothing of the picture's frame.
Result<HMETAFILE> loadWithWindow(OP picture)
{
    // The caller owns the copy and has to delete it. An empty source gives way to the size of the
    // bounds, moved to the origin: bounds of 100, 200, 500, 800 give a window of 0, 0, 400, 600.
    TRY_SET(const HMETAFILE stored, loadMetafile(picture));
    const AtExit free([&] { DeleteMetaFile(stored); });
    const RECT source = widened(pictureOf(picture).source), bounds = widened(pictureOf(picture).bounds);
    const HMETAFILE copy = CopyMetaFileWithWindow(
        stored, IsRectEmpty(&source) ? RECT{0, 0, bounds.right - bounds.left, bounds.bottom - bounds.top} : source);
    return copy ? Result(copy) : Status::NoMemory;
}

// As large as its bounds.
Result<std::vector<std::byte>> playIntoDib(OP picture)
{
    const PictureRecord& record = pictureOf(picture);
    TRY_SET(const HMETAFILE metafile, loadWithWindow(picture));
    const AtExit free([&] { DeleteMetaFile(metafile); });
    const RECT16 source = record.source;
    // The extents come from the source, the size of the bitmap from the bounds. The result is a
    // packed bitmap, header and bits in one run of bytes, which readDib can take apart.
    return MetafileToDIB({record.mapMode, source.right - source.left, source.bottom - source.top, metafile},
                         widened(record.bounds));
}

// The two classes have the same record, so it stays where it is with all that hangs on it. For scripts
// it is another object: references to the picture end.
Status becomePaintObject(OP picture)
{
    const OP layer = principalOf(picture);
    const uint32_t id = scriptedOf(picture).id;
    // The id leaves the table before the class changes and is entered again at the end under the
    // same number, so the table never lists the object while its class is in between.
    IdTableRemove(id, layer, nullptr);
    (void)RootReleaseClass(picture);
    // The old class is released while the tag still names it, and the new one gains a use only
    // after the tag has changed.
    ObjSetNearTag(picture, uint16_t(ObjectClass::PaintObject));
    (void)RootAddClassUse(picture);
    return ask(IdTableInsert, nearOffsetOf(picture), id, layer, nullptr, 1).status();
}

Result<HGLOBAL> metafileForClipboard(OP picture)
{
    const RECT16 bounds = graphicOf(picture).bounds;
    // The clipboard wants hundredths of a millimetre where the bounds are in twips: 1440 twips, an
    // inch, become 2540.
    const SIZE extent = hiMetricSizeOfPicture(MM_TWIPS, {bounds.right - bounds.left, bounds.bottom - bounds.top});
    GlobalBlock block(GlobalAlloc(GHND | GMEM_DDESHARE, sizeof(METAFILEPICT)));
    // The block comes before the metafile: once the metafile exists nothing more can fail, so no
    // path has to delete it.
    if (!block)
        return Status::NoMemory;
    TRY_SET(const HMETAFILE metafile, loadWithWindow(picture));
    new (block.bytes().data()) METAFILEPICT{MM_ANISOTROPIC, extent.cx, extent.cy, metafile};
    return block.release();
}

Result<HGLOBAL> bitmapForClipboard(OP picture)
{
    TRY_SET(const std::vector<std::byte> packed, playIntoDib(picture));
    GlobalBlock block(GlobalAlloc(GHND | GMEM_DDESHARE, packed.size()));
    if (!block)
        return Status::NoMemory;
    // GlobalAlloc may round the size up, so the copy goes by the length of the packed bytes and
    // not by that of the block.
    std::ranges::copy(packed, block.bytes().begin());
    return block.release();
}

}

Status convertToBitmap(OP picture)
{
    // The wait cursor is set while the guard is being built, and each way out puts the former one
    // back.
    const AtExit restoreCursor([before = SetCursor(LoadCursor(0, IDC_WAIT))] { SetCursor(before); });
    // Drawing and reading the bitmap come first. If either fails, the picture is still the
    // metafile it was and UndoFlush has not been called.
    TRY_SET(const std::vector<std::byte> packed, playIntoDib(picture));
    TRY_SET(const DibView dib, readDib(packed));
    THREADREC* const thread = storeContext.instance ? storeContext.instance->thread : nullptr;
    if (thread)
        UndoFlush(thread);
    TRY(givePictureDib(picture, dib));

    PictureRecord& record = pictureOf(picture);
    // The registry still holds the metafile's handle for this picture. With that index left in
    // place, ensurePictureBitmaps would take the picture as ready and make no bitmap.
    PictureReleaseGDI(picture);
    record.transparent = record.useWindowsColors = record.useChromakey = false;
    record.solidColours = 0;
    // Source and mapping mode matter to metafiles only. An empty rectangle also meets
    // walkPicture's demand that the sides be in order.
    record.source = RECT16{};
    record.mapMode = 0;
    // By now the record is wholly that of a bitmap, so the new class finds nothing of the metafile
    // in it.
    TRY(becomePaintObject(picture));
    ObjRedrawByFlags(picture, DAMAGE_OVERLAPS);
    return thread ? syncScreensOfSelection(thread) : Status::Ok;
}

Result<HGLOBAL> makeBitmapData(OP picture)
{
    const PictureRecord& record = pictureOf(picture);
    // A picture without data comes this way too, and loadDib refuses it because its kind is not
    // Bitmap.
    if (record.kind != PictureKind::Metafile) {
        TRY_SET(const LoadedDib dib, loadDib(picture));
        return DIBSendToBitmapHandler(&dib.view, record.fill(), int(record.useChromakey));
    }
    TRY_SET(const std::vector<std::byte> packed, playIntoDib(picture));
    TRY_SET(const DibView dib, readDib(packed));
    // Fill and key colour are not passed for a metafile, whose bits have just been drawn for this
    // call.
    return DIBSendToBitmapHandler(&dib, 0, 0);
}

Status offerPictureFormats(OP picture, const PictureFormatTaker& taker)
{
    const PictureRecord& record = pictureOf(picture);
    if (record.kind == PictureKind::Metafile) {
        // A metafile that has no entry in the registry, such as one that shows only as its frame,
        // offers nothing, and that counts as success.
        if (!record.gdiIndex)
            return Status::Ok;
        TRY_SET(const HGLOBAL metafile, metafileForClipboard(picture));
        // Each handle goes to the taker as soon as it is made. If the next format fails, the
        // caller gets an error although the first has already been handed over.
        taker(CF_METAFILEPICT, metafile);
        // Other programs of this system take no metafiles.
        TRY_SET(const HGLOBAL bitmap, bitmapForClipboard(picture));
        taker(CF_DIB, bitmap);
        return Status::Ok;
    }
    TRY_SET(const HBITMAP bitmap, PictureBitmapCopy(picture));
    taker(CF_BITMAP, bitmap);
    TRY_SET(const HGLOBAL block, PictureDIBToGlobal(picture));
    taker(CF_DIB, block);
    return Status::Ok;
}

}
