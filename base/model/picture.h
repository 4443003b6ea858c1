// The stored record of paint objects and pictures. The kind of its data, not its
// class, decides how it is drawn.
// The bodies lie in base/graphics/pictures/.
#pragma once

#include "base/model/shapes.h"
#include "common/result.h"

namespace base {

enum class PictureKind : uint16_t { None, Bitmap, Metafile };

struct PictureRecord : GraphicRecord {
    uint8_t dataIsHuge : 1;
    uint8_t showsContents : 1;  // not while it is dragged
    uint8_t hasColourTable : 1;
    uint8_t packed : 1;
    uint8_t useChromakey : 1;  // pixels in the fill colour are left out
    uint8_t solidColours : 2, : 1;
    ShapePen pen;
    ShapePattern brush;
    Stored<uint32_t> dataSize, packedSize;
    Stored<int16_t> width, height;  // of the image, in page units
    Stored<uint16_t> border;
    Stored<uint16_t> format;  // 3 for a metafile, 0 for a bitmap
    Stored<PictureKind> kind;
    // In the handle registry: a bitmap, a metafile or, with useChromakey, a global block with a MaskedBitmap.
    Stored<uint16_t> gdiIndex;
    Stored<RECT16> source;
    Stored<uint16_t> mapMode;
    uint8_t kept[6];
    Stored<uint16_t> data;  // near block or huge data
    Stored<uint16_t> colourCount, header;
    uint8_t keptToo[4];
};
static_assert(liesInPlace<PictureRecord>(87));

// Where the mask is white, the image is black and the ground shows.
struct MaskedBitmap {
    HBITMAP image = 0, mask = 0;
};

// A picture that has been read from a file.
struct GRAPHICIMPORT {
    enum class Kind : uint16_t { Metafile = 1, Bitmap = 2, FilteredMetafile = 3 };

    Kind kind = Kind::Metafile;
    HMETAFILE metafile = 0;
    RECT frame;  // in the metafile's own units
    uint32_t unitsPerInch = 0;
    HGLOBAL bitmap = 0;  // header, colours and bits, or a whole bitmap file
};

inline PictureRecord& pictureOf(OP picture) { return *static_cast<PictureRecord*>(picture); }

#pragma GCC visibility push(default)

// A new global block with a bitmap picture's header, colour table and bits.
Result<HGLOBAL> PictureDIBToGlobal(OP picture);

// Initialised records in the layer's segment, without an id and in no list yet.
Result<OH> NewPictureFromMetaFile(OP layer, const GRAPHICIMPORT* source);
Result<OH> NewPaintObject(OP layer, HGLOBAL bitmap);

#pragma GCC visibility pop

}
