// What a metafile is made of; image.h plays and records them.
//
// A header, then records of 16-bit words, each with its size and a function. Most
// take their arguments from the last to the first. Pens, brushes, fonts and palettes
// take the first free place of a table when they are made, and are named by it.
#pragma once

#include "platform/image.h"

#include <optional>
#include <vector>

namespace platform {

enum class MetaFunction : uint16_t {
    End = 0x0000,
    SaveState = 0x001E,
    RealizePalette = 0x0035,
    CreatePalette = 0x00F7,
    CreateOldBrush = 0x00F8,
    SetBackMode = 0x0102,
    SetMapMode = 0x0103,
    SetPenMode = 0x0104,
    SetRelative = 0x0105,
    SetFillMode = 0x0106,
    SetStretchMode = 0x0107,
    SetCharacterExtra = 0x0108,
    RestoreState = 0x0127,
    InvertRegion = 0x012A,
    PaintRegion = 0x012B,
    SelectClipRegion = 0x012C,
    SelectObject = 0x012D,
    SetTextAlign = 0x012E,
    CreateDibBrush = 0x0142,
    DeleteObject = 0x01F0,
    CreatePatternBrush = 0x01F9,
    SetBackColor = 0x0201,
    SetTextColor = 0x0209,
    SetJustification = 0x020A,
    SetWindowOrigin = 0x020B,
    SetWindowExtent = 0x020C,
    SetViewportOrigin = 0x020D,
    SetViewportExtent = 0x020E,
    OffsetWindowOrigin = 0x020F,
    OffsetViewportOrigin = 0x0211,
    LineTo = 0x0213,
    MoveTo = 0x0214,
    OffsetClip = 0x0220,
    FillRegion = 0x0228,
    SetMapperFlags = 0x0231,
    SelectPalette = 0x0234,
    CreatePen = 0x02FA,
    CreateFont = 0x02FB,
    CreateBrush = 0x02FC,
    CreateOldBitmapIndirect = 0x02FD,
    Polygon = 0x0324,
    Polyline = 0x0325,
    ScaleWindowExtent = 0x0410,
    ScaleViewportExtent = 0x0412,
    ExcludeClip = 0x0415,
    IntersectClip = 0x0416,
    Ellipse = 0x0418,
    FloodFill = 0x0419,
    Rectangle = 0x041B,
    SetPixel = 0x041F,
    FrameRegion = 0x0429,
    TextOut = 0x0521,
    PolyPolygon = 0x0538,
    ExtFloodFill = 0x0548,
    RoundRect = 0x061C,
    PatternFill = 0x061D,
    Escape = 0x0626,
    CreateOldBitmap = 0x06FE,
    CreateRegion = 0x06FF,
    Arc = 0x0817,
    Pie = 0x081A,
    Chord = 0x0830,
    CopyBitmap = 0x0922,
    CopyBits = 0x0940,
    ExtTextOut = 0x0A32,
    StretchBitmap = 0x0B23,
    StretchBits = 0x0B41,
    BitsToDevice = 0x0D33,
    StretchPicture = 0x0F43,
};

// A file that begins with the place of its drawing.
struct PlaceableMetafile {
    RECT frame;  // in the metafile's own units
    uint32_t unitsPerInch = 0;
    std::span<const std::byte> metafile;  // for SetMetaFileBitsEx; a part of the file
};

#pragma GCC visibility push(default)

// Nothing for any other file, and for a frame or an inch that is empty.
std::optional<PlaceableMetafile> ReadPlaceableMetafile(std::span<const std::byte> file);
std::vector<std::byte> WritePlaceableMetafile(const PlaceableMetafile& picture);
// A copy that begins by setting its window, as far as the metafile leaves that to whoever plays it.
HMETAFILE CopyMetaFileWithWindow(HMETAFILE metafile, const RECT& window);

#pragma GCC visibility pop

// Of a record that EnumMetaFile has handed out.
inline std::span<const std::byte> parametersOf(const METARECORD& record)
{
    return {reinterpret_cast<const std::byte*>(record.rdParm), (size_t(record.rdSize) - 3) * 2};
}

}
