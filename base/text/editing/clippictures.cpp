// What a text puts onto the clipboard, and the pictures that it takes from there.

#include "base/text/inner/clippictures.h"

#include "base/display/resourcerequests.h"
#include "base/model/context.h"
#include "base/model/dib.h"
#include "base/model/loaded.h"
#include "base/model/resourcedata.h"
#include "base/model/stored.h"
#include "base/store/screen.h"
#include "common/globalblock.h"
#include "common/guards.h"
#include "platform/clipboard.h"
#include "platform/draw.h"
#include "platform/image.h"
#include "platform/picturefile.h"
#include "util/units.h"

namespace base {
namespace {

// Carries pictures between a text and the clipboard. Outward, wwSelectionPictures gathers bitmap
// and metafile formats in a ClipFormats, which owns their handles until handOver gives them to the
// clipboard. Inward, importTextPicture sorts by format; metafiles, like the picture files of
// importPictureFile, are drawn on a bitmap by importDrawn, and importBitmap stores the result as a
// resource. The import goes into the book of storeContext.file, so that must be set beforehand.
// Bitmaps made on the way are deleted here after the import.
HPALETTE paletteOf(const DibView& dib)
{
    std::array<COLORREF, 256> colors;
    std::vector<PALETTEENTRY> entries;
    for (const COLORREF color : std::span(colors).first(DIBGetColors(dib, colors)))
        entries.push_back({GetRValue(color), GetGValue(color), GetBValue(color), 0});
    return CreatePalette(entries);
}

// A failure can leave some formats added already; wwSelectionPictures then takes them out again.
Status addBitmapFormats(ClipFormats& formats, const RESREF& resource)
{
    TRY_SET(const HGLOBAL extracted, ask(ResMgrExtract, resource.type, resource.id, resource.book));
    const GlobalBlock data(extracted);
    TRY_SET(const BitmapData bitmap, readBitmapData(data.bytes()));
    // CF_DIB wants the header, its colours and the bits in a single block, one behind the other.
    TRY_SET(GlobalBlock packed, joinInBlock({bitmap.dib.info, bitmap.dib.bits}));
    formats.add(CF_DIB, packed.release());
    TRY_SET(const HBITMAP handle, CreateDDBFromDIB(bitmap.dib, bitmap.dib.size));
    formats.add(CF_BITMAP, handle);
    return formats.add(CF_PALETTE, paletteOf(bitmap.dib)) ? Status::Ok : Status::NoDrawingMemory;
}

HGLOBAL metafileOf(const RESREF& resource, const RESSLOT& graphic)
{
    // The block is allocated before anything is recorded, so that no metafile is left without an
    // owner when memory runs out. If the recording fails, the block goes with this function.
    GlobalBlock block(GlobalAlloc(GHND | GMEM_DDESHARE, sizeof(METAFILEPICT)));
    const METAFILEPICT picture = block ? recordMetafile(resource, graphic) : METAFILEPICT();
    if (!picture.hMF)
        return 0;
    *reinterpret_cast<METAFILEPICT*>(block.bytes().data()) = picture;
    return block.release();
}

Result<RESREF> importBitmap(const ResourceConversion& source)
{
    RESREF made;
    TRY(ask(ResMgrImport, &made, BookFindByNumber(storeContext.file)->number, ResourceType::Bitmap, nullptr,
            ResourceSource::Converted, toArg(&source)));
    return made;
}

// On white.
Result<RESREF> importDrawn(SIZE size, auto draw)
{
    // Sizes of zero or less end here, as when cropping takes away the whole picture.
    const HBITMAP bitmap = size.cx > 0 && size.cy > 0 ? CreateBitmap(size.cx, size.cy, 1, 32, nullptr) : 0;
    if (!bitmap)
        return Status::PictureNotStored;
    // Runs after importBitmap has returned, so the handle is still good during the import.
    const AtExit free([&] { DeleteObject(bitmap); });
    const HDC context = CreateCompatibleDC(0);
    SelectObject(context, bitmap);
    PatBlt(context, 0, 0, size.cx, size.cy, WHITENESS);
    const bool drawn = draw(context);
    // A bitmap can be selected into only one context at a time, so this one has to let go of it
    // before the import uses it.
    DeleteDC(context);
    return drawn ? importBitmap({.source = bitmap, .form = PictureForm::Handle}) : Status::PictureNotStored;
}

}

// Takes over the handle. Null is not added but answered with false, so callers may pass on a
// failed result and decide whether it matters.
bool ClipFormats::add(uint32_t format, HANDLE data)
{
    if (data)
        formats_.emplace_back(format, data);
    return data != 0;
}

// With a NUL behind them.
bool ClipFormats::addBytes(uint32_t format, std::string_view bytes)
{
    // GHND fills the block with zeros, and the extra byte stays one: five bytes of text make a
    // block of six, the last of them the NUL.
    GlobalBlock block(GlobalAlloc(GHND, bytes.size() + 1));
    if (block)
        bytes.copy(reinterpret_cast<char*>(block.bytes().data()), bytes.size());
    return add(format, block.release());
}

void ClipFormats::truncate(size_t count)
{
    for (; formats_.size() > count; formats_.pop_back()) {
        const auto [format, data] = formats_.back();
        // Bitmaps and palettes are GDI objects; the other formats are global memory, which the
        // GlobalBlock frees. A metafile hangs on a handle inside its block, so it must be deleted
        // while the block is still there.
        if (format == CF_BITMAP || format == CF_PALETTE)
            DeleteObject(data);
        else if (const GlobalBlock block(data); format == CF_METAFILEPICT)
            DeleteMetaFile(reinterpret_cast<const METAFILEPICT*>(block.bytes().data())->hMF);
    }
}

Status ClipFormats::handOver(HWND window)
{
    const OpenedClipboard clipboard(window);
    if (!clipboard)
        return Status::ClipboardFailed;
    // Until this has succeeded formats_ keeps its handles. Emptying also makes the window the
    // clipboard's owner.
    if (!EmptyClipboard())
        return Status::ClipboardNotEmptied;
    // The list is emptied as it is handed over, because the system owns the handles from now on
    // and they must not be freed here.
    for (const auto& [format, data] : std::exchange(formats_, {}))
        SetClipboardData(format, data);
    return Status::Ok;
}

// On success the caller owns the metafile; on failure the result is all zeros, which metafileOf
// recognizes by its hMF.
METAFILEPICT recordMetafile(const RESREF& resource, const RESSLOT& graphic)
{
    const HDC recorder = CreateMetaFile(nullptr);
    if (!recorder)
        return {};
    const RECT pixels{0, 0, PXTtoCXT(graphic.width), PYTtoCYT(graphic.height)};
    SetWindowOrgEx(recorder, 0, 0, nullptr);
    // The recording is made in pixels with a window of the picture's size, so that whoever plays
    // it can stretch it by setting a viewport.
    SetWindowExtEx(recorder, pixels.right, pixels.bottom, nullptr);
    const bool drawn = bool(sendRequest(requestAbout(resource, ResourceRequest::Render, recorder, toArg(&pixels))));
    // Closed even when nothing was drawn, since that is what ends the recording context and yields
    // the handle to delete.
    const HMETAFILE metafile = CloseMetaFile(recorder);
    if (!drawn || !metafile) {
        DeleteMetaFile(metafile);
        return {};
    }
    return {MM_ANISOTROPIC, inHundredthsOfMillimetre(graphic.width), inHundredthsOfMillimetre(graphic.height),
            metafile};
}

Result<RESREF> wwImportMetafile(const METAFILEPICT& picture, POINT cropTwips)
{
    const auto inTwips = [](int64_t extent) {
        // Extents may be negative, so only their size counts: plus or minus metricPerInch both
        // give twipsPerInch. The 64 bits keep the product from overflowing, and the result stops
        // at 32767.
        return int(std::min<int64_t>(std::abs(extent) * twipsPerInch / metricPerInch, INT16_MAX));
    };
    const SIZE size{PXTtoCXT(inTwips(picture.xExt)), PYTtoCYT(inTwips(picture.yExt))};
    return importDrawn(size, [&](HDC context) {
        // The mapping mode comes first, since setting it can reset the extents, and the viewport's
        // extent is ignored in modes of fixed scale.
        SetMapMode(context, picture.mm);
        SetViewportOrgEx(context, -PXTtoCXT(cropTwips.x), -PYTtoCYT(cropTwips.y), nullptr);
        SetViewportExtEx(context, size.cx, size.cy, nullptr);
        return PlayMetaFile(context, picture.hMF);
    });
}

Result<RESREF> importPictureFile(std::string_view bytes, SIZE sizeTwips, const RECT& cropTwips)
{
    const GlobalBlock packed(ReadPictureBytes(bytes));
    if (!packed)
        return Status::PictureNotStored;
    TRY_SET(const DibView dib, readDib(packed.bytes()));
    // Both sides must be given; otherwise the picture keeps its own size in pixels.
    const bool hasSize = sizeTwips.cx > 0 && sizeTwips.cy > 0;
    const SIZE whole = hasSize ? SIZE{PXTtoCXT(sizeTwips.cx), PYTtoCYT(sizeTwips.cy)} : dib.size;
    const auto cropped = [](int first, int second) { return std::max(first, 0) + std::max(second, 0); };
    // Negative crops take nothing off. With a whole width of 200 pixels and crops worth 30 and 20,
    // a width of 150 is shown.
    const SIZE shown{whole.cx - PXTtoCXT(cropped(cropTwips.left, cropTwips.right)),
                     whole.cy - PYTtoCYT(cropped(cropTwips.top, cropTwips.bottom))};
    return importDrawn(shown, [&](HDC context) {
        // The whole picture is drawn, shifted by the left and top crop, and the edges of the
        // smaller bitmap cut it.
        return StretchDIBits(context, -PXTtoCXT(cropTwips.left), -PYTtoCYT(cropTwips.top), whole.cx, whole.cy, 0, 0,
                             dib.size.cx, dib.size.cy, dib.bits.data(), dib.info.data(), DIB_RGB_COLORS, SRCCOPY)
            != 0;
    });
}

void wwSelectionPictures(ClipFormats& formats, const RESSLOT& graphic)
{
    RESREF resource;
    if (!ResMgrMakeRef(fileOfRecord(&graphic), graphic.type, graphic.storedId, &resource))
        return;
    const bool isBitmap = resource.type == ResourceType::Bitmap;
    // The bitmap formats go in together or not at all, and without them the metafile is left out
    // too.
    if (const size_t before = formats.size(); isBitmap && addBitmapFormats(formats, resource) != Status::Ok)
        return formats.truncate(before);
    formats.add(CF_METAFILEPICT, metafileOf(resource, graphic));
    // Only its presence counts.
    if (isBitmap)
        formats.add(storeFormats.hasChromaKey, GlobalAlloc(GHND, 16));
}

// The clipboard must be open, for more of its data may be fetched here. The handle remains the
// clipboard's and isn't freed.
Result<RESREF> importTextPicture(uint32_t format, HANDLE data)
{
    if (format == CF_METAFILEPICT) {
        const LockedGlobal block(data);
        // The block may come from another program, so its size is checked before it is read as a
        // METAFILEPICT.
        if (block.bytes().size() < sizeof(METAFILEPICT))
            return Status::PictureNotStored;
        return wwImportMetafile(*reinterpret_cast<const METAFILEPICT*>(block.bytes().data()), {});
    }
    // A bitmap handle carries no colours of its own, so the palette beside it is fetched as well.
    if (format == CF_BITMAP)
        return importBitmap({data, GetClipboardData(CF_PALETTE), PictureForm::Handle});
    // The mark that wwSelectionPictures puts beside its bitmaps.
    const bool hasKey = IsClipboardFormatAvailable(storeFormats.hasChromaKey);
    return importBitmap({.source = data, .form = hasKey ? PictureForm::DibWithChromaKey : PictureForm::Dib});
}

}
