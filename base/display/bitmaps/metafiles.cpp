// Measuring metafiles, looking through their records, and playing them into bitmaps.

#include "base/display/metafiles.h"

#include "base/display/dibforms.h"
#include "base/display/inner/rects.h"
#include "base/display/metafilequeries.h"
#include "base/model/arguments.h"
#include "base/store/screen.h"
#include "common/guards.h"
#include "common/records.h"

namespace base {
namespace {

using F = MetaFunction;

constexpr int64_t metricPerInch = 2540, twipsPerInch = 1440, defaultPixels = 128;

constexpr F bitmapRecords[] = {F::CopyBitmap, F::CopyBits, F::StretchBitmap, F::StretchBits, F::StretchPicture};

// With any of these a metafile is more than one stretched bitmap.
constexpr F drawingRecords[] = {
    F::SetRelative, F::InvertRegion, F::PaintRegion, F::CreateDibBrush, F::OffsetWindowOrigin,
    F::LineTo,      F::MoveTo,       F::FillRegion,  F::SetMapperFlags, F::Polygon,
    F::Polyline,    F::Ellipse,      F::FloodFill,   F::Rectangle,      F::SetPixel,
    F::FrameRegion, F::TextOut,      F::PolyPolygon, F::ExtFloodFill,   F::RoundRect,
    F::PatternFill, F::Arc,          F::Pie,         F::Chord,          F::CopyBitmap,
    F::ExtTextOut,  F::StretchBits,  F::BitsToDevice};

bool isAmong(std::span<const F> functions, F function) { return std::ranges::count(functions, function) > 0; }

bool stretchesBitmap(F function) { return function == F::StretchBitmap || function == F::StretchPicture; }

Result<DibView> stretchedDib(F function, std::span<const std::byte> parameters)
{
    // StretchPicture has one 16-bit parameter more before its DIB.
    const size_t dibAt = function == F::StretchPicture ? 22 : 20;
    // The min turns a record that is too short into an empty span, where subspan alone would go
    // out of range.
    return readDib(parameters.subspan(std::min(dibAt, parameters.size())));
}

// The second 16-bit number is the count. It is believed only up to 256 and to the record's end: 24
// bytes hold 5 colours, even if 300 are claimed.
std::vector<COLORREF> paletteColors(std::span<const std::byte> parameters)
{
    constexpr size_t headBytes = 4, mostColors = 256;
    std::vector<COLORREF> colors;
    const size_t count = parameters.size() < headBytes ? 0 : loadNumber<uint16_t>(parameters.data() + 2);
    for (size_t at = headBytes; colors.size() < std::min(count, mostColors) && at + 4 <= parameters.size(); at += 4)
        colors.push_back(loadNumber<COLORREF>(parameters.data() + at));
    return colors;
}

// INT32_MIN is never given, so the result can be negated without overflow.
LONG narrow(int64_t value) { return LONG(std::clamp<int64_t>(value, -INT32_MAX, INT32_MAX)); }

}

// From the extent of a METAFILEPICT to page units. For text mode it is in pixels; for the two
// scalable modes it is in hundredths of a millimetre, or only a hint of one.
SIZE MetaPictExtentToPage(int mapMode, SIZE extent)
{
    const StoreScreen& screen = storeScreen;
    if (mapMode == MM_TEXT)
        return {narrow(int64_t{extent.cx} * screen.onePixelX), narrow(int64_t{extent.cy} * screen.onePixelY)};
    // The other modes have fixed units, and their extent is handed back unchanged.
    if (mapMode != MM_ISOTROPIC && mapMode != MM_ANISOTROPIC)
        return extent;

    int64_t x = std::abs(int64_t{extent.cx}), y = std::abs(int64_t{extent.cy});
    // Without any extent the picture gets 128 pixels a side. At 96 per inch that is 3387 in metric
    // units, which at 15 page units a pixel comes to 1920, or 128 * 15, below.
    if (x == 0 && y == 0) {
        const auto ofDefault = [](int perInch) { return (perInch / 2 + defaultPixels * metricPerInch) / perInch; };
        x = ofDefault(screen.pixelsPerInchX);
        y = ofDefault(screen.pixelsPerInchY);
    } else if (x == 0 || y == 0) {
        // One of them is 0, so the sum is the other, and the picture becomes square.
        x = y = x + y;
    }
    const auto inTwips = [](int64_t metric, int perInch) {
        return narrow((metric * perInch + metricPerInch / 2) / metricPerInch);
    };
    // Page units per inch are made from those per pixel, to agree with the text mode above.
    return {inTwips(x, screen.onePixelX * screen.pixelsPerInchX), inTwips(y, screen.onePixelY * screen.pixelsPerInchY)};
}

SIZE hiMetricSizeOfPicture(int mapMode, SIZE extent)
{
    // Already metric, and handed back as it is, even if 0 or negative.
    if (mapMode == MM_ANISOTROPIC)
        return extent;
    const SIZE twips = MetaPictExtentToPage(mapMode, extent);
    const auto inMetric = [](int64_t value) {
        // Adding half the divisor rounds to the nearest: 1920 twips are 3386.67 and become 3387.
        return narrow((value * metricPerInch + twipsPerInch / 2) / twipsPerInch);
    };
    return {inMetric(twips.cx), inMetric(twips.cy)};
}

Result<HBITMAP> MetafileToBitmap(const METAFILEPICT& picture, const RECT& rect)
{
    const RECT pixels = toPixels(rect);
    // At least one pixel, so that a rectangle narrower than that still gives a bitmap.
    const int width = std::max(pixels.right - pixels.left, 1), height = std::max(pixels.bottom - pixels.top, 1);
    const HBITMAP bitmap = CreateBitmap(width, height, 1, 32, nullptr);
    AtExit undo([&] { DeleteObject(bitmap); });
    const HDC hdc = CreateCompatibleDC(0);
    // Guards run in reverse order, so the context goes before the bitmap, which can't be deleted
    // while selected.
    const AtExit release([&] { DeleteDC(hdc); });
    if (!bitmap || !SelectObject(hdc, bitmap))
        return Status::NoDrawingMemory;
    // A new bitmap has undefined contents, and a metafile needn't paint all of it.
    PatBlt(hdc, 0, 0, width, height, WHITENESS);
    // The extents below count only in a scalable mode, so it is set first. Together they stretch
    // the picture's extent over the whole bitmap.
    SetMapMode(hdc, MM_ANISOTROPIC);
    SetViewportExtEx(hdc, width, height, nullptr);
    SetWindowExtEx(hdc, picture.xExt, picture.yExt, nullptr);
    if (!PlayMetaFile(hdc, picture.hMF))
        return Status::NoDrawingMemory;
    undo.cancel();
    return bitmap;
}

Result<std::vector<std::byte>> MetafileToDIB(const METAFILEPICT& picture, const RECT& rect)
{
    TRY_SET(const HBITMAP bitmap, MetafileToBitmap(picture, rect));
    const AtExit free([&] { DeleteObject(bitmap); });
    // The context that MetafileToBitmap used is gone by now; GetDIBits wants a bitmap that is
    // selected nowhere.
    return packedDibOf(bitmap);
}

std::vector<COLORREF> MetaGetPaletteInfo(HMETAFILE metafile, WhichPalette which)
{
    PaletteQuery query{which, {}};
    // The result says nothing here, as the callback also ends the enumeration when it has found
    // its colours.
    EnumMetaFile(0, metafile, MetaEnumCallback1, toArg(&query));
    return query.colors;
}

bool MetaHasBitmaps(HMETAFILE metafile)
{
    bool found = false;
    EnumMetaFile(0, metafile, MetaEnumCallback2, toArg(&found));
    return found;
}

std::optional<SIZE> plainBitmapSizeOfMetafile(HMETAFILE metafile)
{
    std::optional<SIZE> size;
    // The size counts only if the enumeration reached the end; a record that stops it makes the
    // metafile more than one plain bitmap.
    return EnumMetaFile(0, metafile, GetBitmapInfoEnumMetaProc, toArg(&size)) ? size : std::nullopt;
}

// Each palette or readable DIB replaces the colours found before. Unless Last is asked for, the
// first such record ends the search, even when its DIB can't be read.
int MetaEnumCallback1(HDC, HANDLETABLE*, METARECORD* record, int, LPARAM parameter)
{
    PaletteQuery& query = *pointerIn<PaletteQuery>(parameter);
    const F function{record->rdFunction};
    if (function == F::CreatePalette)
        query.colors = paletteColors(parametersOf(*record));
    else if (!stretchesBitmap(function))
        return true;
    else if (const Result<DibView> dib = stretchedDib(function, parametersOf(*record)))
        query.colors = dib->colors;
    return query.which == WhichPalette::Last;
}

int MetaEnumCallback2(HDC, HANDLETABLE*, METARECORD* record, int, LPARAM parameter)
{
    bool& found = *pointerIn<bool>(parameter);
    // Overwritten for each record, but a true one ends the enumeration and so remains.
    found = isAmong(bitmapRecords, F{record->rdFunction});
    return !found;
}

// Returns 0, which ends the enumeration, at the first record that a plain bitmap wouldn't have.
int GetBitmapInfoEnumMetaProc(HDC, HANDLETABLE*, METARECORD* record, int, LPARAM parameter)
{
    const F function{record->rdFunction};
    const std::span<const std::byte> parameters = parametersOf(*record);
    if (function == F::SetWindowOrigin)
        return parameters.size() >= 4 && loadNumber<uint32_t>(parameters.data()) == 0;
    if (!stretchesBitmap(function))
        return !isAmong(drawingRecords, function);
    const Result<DibView> dib = stretchedDib(function, parameters);
    // exchange gives the size set before: none for the first bitmap, which goes on, while a second
    // one finds a size and ends it.
    return dib && !std::exchange(*pointerIn<std::optional<SIZE>>(parameter), dib->size);
}

}
