// New pictures of metafiles, and paint objects of bitmaps.

#include "base/model/picturedata.h"

#include "base/display/dibforms.h"
#include "base/display/metafiles.h"
#include "base/display/pens.h"
#include "base/graphics/pictures.h"
#include "base/model/blocks.h"
#include "base/model/classes.h"
#include "base/model/handlers.h"
#include "base/store/screen.h"
#include "base/tables/storemessage.h"
#include "common/globalblock.h"
#include "platform/image.h"
#include "platform/input.h"
#include "platform/text.h"

namespace base {
namespace {

using Bytes = std::span<const std::byte>;

constexpr COLORREF white = RGB(255, 255, 255);
// The units of an inch in twips and in hundredths of a millimetre, the unit of a METAFILEPICT's
// extents.
constexpr int twipsPerInch = 1440, metricPerInch = 2540;
// Up to this size, and including it, data are stored without showing the wait cursor.
constexpr size_t mostQuickBytes = 8192;

// Programs that give a bitmap on the clipboard the wrong extents are known by their own formats.
constexpr std::string_view wrongSizeFormats[] = {"Jasc Paint Shop Pro", "PSP Clipboard Image"};

Status storeShowingWait(OP picture, Bytes data)
{
    const bool isSlow = data.size() > mostQuickBytes;
    // The cursor changes while the guard is being built, before the packing and storing below. For
    // short data it is touched neither here nor at the end.
    const AtExit restoreCursor([isSlow, before = isSlow ? SetCursor(LoadCursor(0, IDC_WAIT)) : 0] {
        if (isSlow)
            SetCursor(before);
    });
    return PictureStoreData(picture, data, PackData::Yes);
}

Status giveHeaderAndData(OP picture, Bytes header, Bytes data, size_t colourCount)
{
    // This holds the new block until the exchange below and the old one after it, so the one guard
    // frees the right block on each path: the new one if storing the data fails, the old one on
    // success.
    TRY_SET(uint16_t unused, newNearBlock(picture, header.size()));
    const AtExit freeUnused([&] {
        if (unused)
            (void)freeNearBlock(picture, unused);
    });
    TRY(storeShowingWait(picture, data));
    // The address is worked out from the offset only now, after the data have been stored, because
    // storing may itself allocate a near block.
    std::ranges::copy(header, static_cast<std::byte*>(ObjNearToOP(picture, unused)));
    PictureRecord& record = pictureOf(picture);
    // If the header was at 64 and the new block is at 144, the record now has 144 and the guard
    // frees 64. A new picture had 0 there, and nothing is freed.
    unused = std::exchange(record.header, unused);
    record.colourCount = uint16_t(colourCount);
    record.hasColourTable = colourCount > 0;
    return Status::Ok;
}

// What is too large for a page becomes smaller, and keeps its shape.
SIZE fitted(int64_t width, int64_t height)
{
    // Having INT16_MAX among the candidates makes the factor 1 for whatever fits. 65534 by 1000
    // becomes 32767 by 500, while 300 by 200 stays. Negative sizes lose their sign, and the
    // results fit the record's 16 bits.
    const int64_t longest = std::max<int64_t>({std::abs(width), std::abs(height), INT16_MAX});
    return {LONG(std::abs(width) * INT16_MAX / longest), LONG(std::abs(height) * INT16_MAX / longest)};
}

// Makes the record with its defaults, lets the base class initialise it, and has the caller's
// function put in the data. That function runs last, so it may overrule the defaults.
Result<OH> makePicture(OP layer, ObjectClass objectClass, auto fill)
{
    TRY_SET(const OH handle, GraphicNewRecord(layer, objectClass, uint16_t(sizeof(PictureRecord))));
    const OP picture = ObjNearToOP(layer, LOWORD(handle));
    // From here on a failure frees the new record again. Only the cancel at the end lets it stay,
    // so new steps that can fail belong before that.
    AtExit giveUp([&] { (void)ask(ObjFreeNear, layer, LOWORD(handle)); });
    PictureRecord& record = pictureOf(picture);
    record.pen.style = PEN_THIN;
    record.brush.pattern = PATTERN_SOLID_FILL;
    record.fillColor = white;
    record.showsContents = true;
    TRY(ask(GraphicMsgProc, picture, StoreMessage::Initialise, 0, 0));
    TRY(fill(picture));
    touch(picture);
    giveUp.cancel();
    return handle;
}

Result<OH> makePaintObject(OP layer, const Result<DibView>& dib)
{
    // Callers pass on the reader's answer unopened. Whatever made it fail, they get this one
    // status.
    if (!dib)
        return Status::WrongResourceType;
    return makePicture(layer, ObjectClass::PaintObject, [&](OP picture) {
        TRY(givePictureDib(picture, *dib));
        PictureRecord& record = pictureOf(picture);
        // givePictureDib sets width and height but leaves the bounds alone, so a new object has to
        // get its own, starting at the origin.
        record.bounds = RECT16{0, 0, record.width, record.height};
        return Status::Ok;
    });
}

// The metafile's bits are copied, and the handle remains the caller's.
Result<OH> makeMetafilePicture(OP layer, HMETAFILE metafile, int mapMode, const RECT& frame, SIZE twips)
{
    // Called without a buffer, the function tells the size needed. The second call fills the
    // buffer, and a size of 0 means that the handle gave nothing.
    std::vector<std::byte> bytes(GetMetaFileBitsEx(metafile, 0, nullptr));
    if (bytes.empty() || !GetMetaFileBitsEx(metafile, uint32_t(bytes.size()), bytes.data()))
        return Status::EmptyPicture;
    const std::vector<COLORREF> colours = MetaGetPaletteInfo(metafile, WhichPalette::First);
    // The bitmap header in front stays zero, as only the colours behind it are of use for a
    // metafile. There is room for one entry even without colours. The entries are COLORREFs, which
    // collectColours relies on.
    std::vector<std::byte> header(sizeof(DibHeader) + std::max<size_t>(colours.size(), 1) * sizeof(COLORREF));
    std::ranges::copy(std::as_bytes(std::span(colours)), header.begin() + sizeof(DibHeader));

    return makePicture(layer, ObjectClass::Picture, [&](OP picture) {
        TRY(giveHeaderAndData(picture, header, bytes, colours.size()));
        PictureRecord& record = pictureOf(picture);
        RECT16 source = clamped(frame);
        // A frame may have its sides the wrong way round. They are put in order here because
        // walkPicture rejects a source whose left is beyond its right.
        record.source = *OrientRect16(&source);
        // Modes outside the range that walkPicture accepts become anisotropic, so that the record
        // passes its check.
        record.mapMode = uint16_t(mapMode >= MM_TEXT && mapMode <= MM_ANISOTROPIC ? mapMode : MM_ANISOTROPIC);
        record.bounds = clamped(RECT{0, 0, twips.cx, twips.cy});
        record.strokeColor = white;
        record.kind = PictureKind::Metafile;
        record.format = metafileFormat;
        return Status::Ok;
    });
}

bool clipboardHasWrongSizes()
{
    // Enumeration starts with 0 and also ends with it. Windows requires that the clipboard be open
    // for this.
    for (uint32_t format = 0; (format = EnumClipboardFormats(format)) != 0;) {
        const std::string name = GetClipboardFormatName(format);
        // Only the start of the name is compared, without regard to case, so a longer name with
        // the same start matches. A predefined format has no name, and an empty one matches none
        // of these.
        for (const std::string_view start : wrongSizeFormats)
            if (lstrcmpi(std::string_view(name).substr(0, start.size()), start) == 0)
                return true;
    }
    return false;
}

SIZE trueExtent(const METAFILEPICT& source)
{
    // The cheap tests come first, and the clipboard is searched only for an anisotropic metafile
    // with real extents. For one that is a plain bitmap the extent then follows from its pixels:
    // 192 of them at 96 to the inch give 5080.
    if (source.mm == MM_ANISOTROPIC && source.xExt > 0 && source.yExt > 0 && clipboardHasWrongSizes())
        if (const std::optional<SIZE> pixels = plainBitmapSizeOfMetafile(source.hMF))
            return {MulDiv(pixels->cx, metricPerInch, storeScreen.pixelsPerInchX),
                    MulDiv(pixels->cy, metricPerInch, storeScreen.pixelsPerInchY)};
    return {source.xExt, source.yExt};
}

}

Status givePictureDib(OP picture, const DibView& dib)
{
    const std::vector<std::byte> info = plainDibInfo(dib);
    // The only step that can fail. The record's kind and size are set after it, so that on failure
    // they still describe the old data.
    TRY(giveHeaderAndData(picture, info, dib.bits, reinterpret_cast<const DibHeader*>(info.data())->colorsUsed));
    // Pixels become page units: where a pixel is 15 units wide, 100 pixels make 1500. fitted keeps
    // the results within what the casts below can hold.
    const SIZE size = fitted(dib.size.cx * storeScreen.onePixelX, dib.size.cy * storeScreen.onePixelY);
    PictureRecord& record = pictureOf(picture);
    record.width = int16_t(size.cx);
    record.height = int16_t(size.cy);
    record.kind = PictureKind::Bitmap;
    record.format = bitmapFormat;
    return Status::Ok;
}

Result<OH> NewPictureFromMetaFile(OP layer, const GRAPHICIMPORT* source)
{
    // With 0 units to the inch the size counts as pixels, which also keeps the division below from
    // having a zero divisor.
    const int64_t perInch = source->unitsPerInch;
    // A pixel of a bitmap in it stays a pixel.
    const bool inPixels = perInch == 0 || (perInch <= storeScreen.pixelsPerInchX && MetaHasBitmaps(source->metafile));
    const auto inTwips = [&](int64_t from, int64_t to) {
        const int64_t units = std::abs(to - from);
        // Half the divisor is added so that the result is rounded: 6 units at 1000 to the inch are
        // 8.64 twips and become 9.
        return inPixels ? units * storeScreen.onePixelX : (units * twipsPerInch + perInch / 2) / perInch;
    };
    const RECT& frame = source->frame;
    return makeMetafilePicture(layer, source->metafile, MM_ANISOTROPIC, frame,
                               fitted(inTwips(frame.left, frame.right), inTwips(frame.top, frame.bottom)));
}

Result<OH> NewPictureFromMetaFilePict(OP layer, const METAFILEPICT* source)
{
    // The extent is used twice, in its own units as the frame and converted to those of the page
    // for the bounds.
    const SIZE extent = trueExtent(*source), twips = MetaPictExtentToPage(source->mm, extent);
    return makeMetafilePicture(layer, source->hMF, source->mm, {0, 0, extent.cx, extent.cy},
                               fitted(twips.cx, twips.cy));
}

Result<OH> NewPaintObject(OP layer, HGLOBAL bitmap)
{
    // The lock lasts until the object has been made, because the view that is read from the block
    // refers to its bytes.
    const LockedGlobal block(bitmap);
    return makePaintObject(layer, readDibOrFile(block.bytes()));
}

Result<OH> newPaintObjectFromBitmap(OP layer, HBITMAP bitmap)
{
    BITMAP description;
    // An image that a page can't hold at full size is refused here, where givePictureDib would
    // shrink it. At 15 units to the pixel, 2184 pixels still fit as 32760, and 2185 do not. What
    // can't be described skips this test and is left to packedDibOf.
    if (GetObjectType(bitmap) == OBJ_BITMAP && GetObject(bitmap, sizeof description, &description)
        && !(fits16(description.bmWidth * storeScreen.onePixelX)
             && fits16(description.bmHeight * storeScreen.onePixelY)))
        return Status::BeyondLimits;
    TRY_SET(const std::vector<std::byte> packed, packedDibOf(bitmap));
    return makePaintObject(layer, readDib(packed));
}

}
