// The filter of bitmaps. A bitmap file of the usual kind is kept byte for byte; any other picture
// that the platform can read is turned into one.

#include "filter/inner/filters.h"

#include "filter/inner/pixels.h"
#include "platform/image.h"
#include "platform/metafile.h"

namespace filter {
namespace {

constexpr ARG wantsPackedDib = 1;

Result<GlobalBlock> packedDibOf(const IndexedPicture& picture)
{
    DibHeader header;
    header.width = picture.size.cx;
    header.height = picture.size.cy;
    header.bitCount = 8;
    header.colorsUsed = uint32_t(picture.table.size());
    std::vector<RGBQUAD> table;
    for (const COLORREF color : picture.table)
        table.push_back({GetBValue(color), GetGValue(color), GetRValue(color)});

    const size_t width = size_t(picture.size.cx), height = size_t(picture.size.cy),
                 rowBytes = dibRowBytes(int(width), 8);
    std::vector<uint8_t> rows(rowBytes * height);
    for (size_t y = 0; y < height; y++)
        std::copy_n(&picture.indexes[y * width], width, &rows[(height - 1 - y) * rowBytes]);
    header.imageSize = uint32_t(rows.size());
    return joinInBlock({bytesOfRecord(header), std::as_bytes(std::span(table)), std::as_bytes(std::span(rows))});
}

Result<GlobalBlock> withoutRuns(const DibView& dib)
{
    if (!dib.isRunLengthEncoded)
        return joinInBlock({dib.info, dib.bits});
    TRY_SET(const Pixels pixels, pixelsOf(dib));
    return packedDibOf(withTable(pixels, dib.colors));
}

Result<GlobalBlock> packedDibOf(HBITMAP bitmap)
{
    BITMAP description;
    if (GetObjectType(bitmap) != OBJ_BITMAP || !GetObject(bitmap, sizeof description, &description))
        return Status::BadResource;
    DibHeader header;
    header.width = description.bmWidth;
    header.height = description.bmHeight;
    header.bitCount = 24;
    std::vector<std::byte> rows(dibRowBytes(header.width, header.bitCount) * size_t(header.height));
    if (!GetDIBits(0, bitmap, 0, uint32_t(header.height), rows.data(), &header, DIB_RGB_COLORS))
        return Status::NoDrawingMemory;
    return joinInBlock({bytesOfRecord(header), rows});
}

Result<GlobalBlock> dataOfPacked(Bytes packed, PictureForm form)
{
    TRY_SET(const DibView dib, readDib(packed));
    const Bytes behind = packed.subspan(dib.info.size() + dib.bits.size());
    return makeBitmapData(dib, form == PictureForm::DibWithChromaKey ? findChromaKey(behind) : std::nullopt);
}

Result<GlobalBlock> import(const FILTERPARAM& call)
{
    TRY_SET(const std::vector<std::byte> file, readFile(call));
    // Runs are only known to be sound when they have been unpacked.
    if (const Result<BitmapData> plain = readBitmapFile(file);
        plain && plain->dib.headerSize == sizeof(DibHeader) && !plain->dib.isTopDown && !plain->dib.isRunLengthEncoded)
        return call.first == wantsPackedDib ? joinInBlock({plain->dib.info, plain->dib.bits})
                                            : makeResourceData(call.type, {plain->file});

    GlobalBlock packed(ReadPictureFile(pointerIn<const char>(call.data)));
    TRY(readDib(packed.bytes()));
    return call.first == wantsPackedDib ? std::move(packed) : dataOfPacked(packed.bytes(), PictureForm::Dib);
}

Result<GlobalBlock> convert(HANDLE source, PictureForm form)
{
    if (form != PictureForm::Handle)
        return dataOfPacked(LockedGlobal(source).bytes(), form);
    TRY_SET(const GlobalBlock packed, packedDibOf(source));
    return dataOfPacked(packed.bytes(), form);
}

Result<GlobalBlock> fromDib(const DibView& given, const CHROMAKEYINFO& key)
{
    TRY_SET(const GlobalBlock packed, withoutRuns(given));
    TRY_SET(const DibView dib, readDib(packed.bytes()));
    return makeBitmapData(dib, key.isUsed ? std::optional(key) : std::nullopt);
}

std::vector<COLORREF> colorsOf(HPALETTE palette)
{
    std::vector<COLORREF> colors;
    for (const PALETTEENTRY& entry : entriesOf(palette))
        colors.push_back(RGB(entry.peRed, entry.peGreen, entry.peBlue));
    return colors;
}

Result<ARG> exportFile(const FILTERPARAM& call, const BitmapData& bitmap)
{
    const ResourceExport& file = *pointerIn<const ResourceExport>(call.first);
    if (!file.isGif())
        return writeFile(call, {bitmap.file});
    TRY_SET(const Pixels pixels, pixelsOf(bitmap.dib));
    std::vector<COLORREF> table = colorsOf(HPALETTE(call.second));
    if (table.empty())
        table = bestColorsFor(pixels);
    return writeFile(call, {gifFileOf(withTable(pixels, std::move(table)), Interlaced(file.interlaced))});
}

Result<ARG> answerQuestion(ResourceQuestion question, const DibView& dib)
{
    switch (question) {
    case ResourceQuestion::Size:
        return MAKELONG(dib.size.cx, dib.size.cy);
    case ResourceQuestion::ColorDepth:
        return dib.bitCount;
    case ResourceQuestion::HotSpot:
        return 0;
    case ResourceQuestion::HasOwnColors:
        return dib.bitCount > 1;
    default:
        return notHandled;
    }
}

Result<ARG> answerAbout(const FILTERPARAM& call)
{
    TRY_SET(const BitmapData bitmap, readBitmapData(call.resource));
    if (call.message == FilterMessage::Ask)
        return answerQuestion(questionOf(call), bitmap.dib);
    if (call.message == FilterMessage::Export)
        return exportFile(call, bitmap);
    const bool draws = isDrawing(call.message);
    TRY_SET(const MaskedBitmap made,
            makeMaskedBitmap(bitmap.dib, bitmap.dib.size, draws ? bitmap.keyColor() : std::nullopt));
    return draws ? render(call, made, bitmap.dib.size, SRCPAINT) : made.image;
}

// The first bitmap that it stretches, with the colours that it has there.
Result<GlobalBlock> fromMetafile(HMETAFILE metafile)
{
    const MFENUMPROC look = [](HDC, HANDLETABLE*, METARECORD* record, int, LPARAM found) {
        constexpr size_t argumentBytes = 22;
        const Bytes parameters = parametersOf(*record);
        if (MetaFunction(record->rdFunction) != MetaFunction::StretchPicture || parameters.size() < argumentBytes)
            return 1;
        const Result<DibView> dib = readDib(parameters.subspan(argumentBytes));
        *pointerIn<Result<GlobalBlock>>(found) = dib ? makeBitmapData(*dib, std::nullopt) : dib.status();
        return 0;
    };
    Result<GlobalBlock> data = Status::EmptyPicture;
    EnumMetaFile(0, metafile, look, toArg(&data));
    return data;
}

}

Result<ARG> bitmapFilter(const FILTERPARAM& call)
{
    switch (call.message) {
    case FilterMessage::Import:
        return handOver(import(call));
    case FilterMessage::Convert:
        return handOver(convert(HANDLE(call.data), PictureForm(call.first)));
    case FilterMessage::FromMetafile:
        return handOver(fromMetafile(HMETAFILE(call.data)));
    case FilterMessage::ExpandRuns: {
        const LockedGlobal packed{HGLOBAL(call.data)};
        TRY_SET(const DibView dib, readDib(packed.bytes()));
        return handOver(withoutRuns(dib));
    }
    case FilterMessage::FromDib:
        return handOver(fromDib(*pointerIn<const DibView>(call.data), *pointerIn<const CHROMAKEYINFO>(call.second)));
    case FilterMessage::Ask:
    case FilterMessage::Export:
    case FilterMessage::MakeObject:
        return answerAbout(call);
    default:
        return isDrawing(call.message) ? answerAbout(call) : notHandled;
    }
}

}
