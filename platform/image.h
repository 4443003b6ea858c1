// Bitmaps, palettes, cursors, icons, and pictures as files and programs hold them.
//
// A bitmap has 1 or 32 bits for each pixel. Pictures come and go as a header, a
// colour table and rows: the bottom row first unless the height is negative, each
// a multiple of 4 bytes. The header may lie at any address. What lies in the
// address region must lie in one live block there: a picture that claims more
// than its block holds is refused before anything is read.
#pragma once

#include "platform/draw.h"

#include <span>

namespace platform {

struct RGBQUAD {
    uint8_t rgbBlue = 0, rgbGreen = 0, rgbRed = 0, rgbReserved = 0;
    friend constexpr bool operator==(const RGBQUAD&, const RGBQUAD&) = default;
};

struct RGBTRIPLE {
    uint8_t rgbtBlue = 0, rgbtGreen = 0, rgbtRed = 0;
};

struct BITMAPINFOHEADER {
    uint32_t biSize = 40;
    LONG biWidth = 0, biHeight = 0;
    uint16_t biPlanes = 1, biBitCount = 0;
    uint32_t biCompression = 0, biSizeImage = 0;
    LONG biXPelsPerMeter = 0, biYPelsPerMeter = 0;
    uint32_t biClrUsed = 0, biClrImportant = 0;
};
static_assert(sizeof(BITMAPINFOHEADER) == 40);

struct BITMAPCOREHEADER {
    uint32_t bcSize = 12;
    uint16_t bcWidth = 0, bcHeight = 0, bcPlanes = 1, bcBitCount = 0;
};
static_assert(sizeof(BITMAPCOREHEADER) == 12);

struct BITMAPINFO {
    BITMAPINFOHEADER bmiHeader;
    RGBQUAD bmiColors[1];
};

constexpr uint32_t BI_RGB = 0, BI_RLE8 = 1, BI_RLE4 = 2, BI_BITFIELDS = 3;
constexpr uint32_t DIB_RGB_COLORS = 0;

struct PALETTEENTRY {
    uint8_t peRed = 0, peGreen = 0, peBlue = 0, peFlags = 0;
    friend constexpr bool operator==(const PALETTEENTRY&, const PALETTEENTRY&) = default;
};

struct LOGPALETTE {
    uint16_t palVersion = 0x300, palNumEntries = 0;
    PALETTEENTRY palPalEntry[1];
};

constexpr uint32_t CLR_INVALID = 0xFFFFFFFF;

// Without a colour bitmap the mask is twice as high: the mask above the picture.
struct ICONINFO {
    bool fIcon = true;  // else a cursor, whose hot spot counts
    uint32_t xHotspot = 0, yHotspot = 0;
    HBITMAP hbmMask = 0, hbmColor = 0;
};

struct METARECORD {
    uint32_t rdSize;  // in words
    uint16_t rdFunction;
    uint16_t rdParm[1];
};

struct HANDLETABLE {
    HGDIOBJ objectHandle[1];
};

using MFENUMPROC = int (*)(HDC context, HANDLETABLE* objects, METARECORD* record, int objectCount, LPARAM parameter);

// The arrow of combo boxes; LoadBitmap has it without a module.
constexpr uint32_t OBM_COMBO = 32738;

#pragma GCC visibility push(default)

// 1 plane of 1 bit, else 32 bits whatever is asked for. Rows of bits are padded to
// 16 bits, the top row first; pixels of 32 bits are blue, green, red, unused. Black
// without them. An empty size gives one monochrome pixel.
HBITMAP CreateBitmap(int width, int height, uint32_t planes, uint32_t bitsPerPixel, const void* bits);
// Like what the context draws on: monochrome for a new memory context.
HBITMAP CreateCompatibleBitmap(HDC like, int width, int height);
// The resource may be a whole bitmap file, or one without the file's header. A
// picture of black and white alone becomes monochrome.
HBITMAP LoadBitmap(HMODULE module, uint32_t id);
HBITMAP LoadBitmap(HMODULE module, const char* name);
// Rows as CreateBitmap takes them. The bytes copied; without a buffer all there are.
LONG GetBitmapBits(HBITMAP bitmap, LONG size, void* bits);

// These answer how many rows they did, 0 when they refuse. Rows are counted from
// the first in memory; bits begin with row "first". Only DIB_RGB_COLORS is taken.
//
// Up to 8 bits GetDIBits writes a colour table of its own and picks the nearest
// colours. Without bits it only fills the header.
int GetDIBits(HDC context, HBITMAP bitmap, uint32_t first, uint32_t rows, void* bits, void* info, uint32_t colourUse);
int SetDIBits(HDC context, HBITMAP bitmap, uint32_t first, uint32_t rows, const void* bits, const void* info,
              uint32_t colourUse);
// One pixel of the picture is one of the device. The part is counted from the
// picture's bottom, or from its top when the height is negative.
int SetDIBitsToDevice(HDC to, int x, int y, uint32_t width, uint32_t height, int fromX, int fromY, uint32_t first,
                      uint32_t rows, const void* bits, const void* info, uint32_t colourUse);
int StretchDIBits(HDC to, int x, int y, int width, int height, int fromX, int fromY, int fromWidth, int fromHeight,
                  const void* bits, const void* info, uint32_t colourUse, uint32_t operation);
// A bitmap whose rows the program reads at *bits, in the format of the header,
// until it is deleted. SetDIBits writes them; drawing doesn't reach them.
HBITMAP CreateDIBSection(HDC context, const void* info, uint32_t colourUse, void** bits, HANDLE file, uint32_t offset);

// Palettes are lists of 1 to 256 colours. Screens show all colours, so nothing is
// ever looked up in them.
HPALETTE CreatePalette(const LOGPALETTE* description);
HPALETTE CreatePalette(std::span<const PALETTEENTRY> entries);
bool ResizePalette(HPALETTE palette, uint32_t count);
// Entries copied; without a buffer all there are.
uint32_t GetPaletteEntries(HPALETTE palette, uint32_t first, uint32_t count, PALETTEENTRY* entries);
uint32_t SetPaletteEntries(HPALETTE palette, uint32_t first, uint32_t count, const PALETTEENTRY* entries);

// Where the mask is 1 the ground stays and the picture is XORed onto it. Rows lie
// as CreateBitmap takes them, of 1 or 32 bits.
HICON CreateIcon(HMODULE module, int width, int height, uint32_t planes, uint32_t bitsPerPixel, const void* mask,
                 const void* picture);
HICON CreateIconIndirect(const ICONINFO* description);
// Of the bytes of an icon or cursor file: its image that is nearest to that size.
HICON CreateIconFromFile(std::span<const std::byte> file, SIZE wanted);
// Icons and cursors (LoadCursor, input.h) of a module are whole files under the
// types RT_GROUP_ICON and RT_GROUP_CURSOR. Each is made once and stays.
HICON LoadIcon(HMODULE module, uint32_t id);
HICON LoadIcon(HMODULE module, const char* name);
// 32 × 32 pixels at any scale.
bool DrawIcon(HDC context, int x, int y, HICON icon);
// The bitmaps are copies and the caller's.
bool GetIconInfo(HICON icon, ICONINFO* description);
bool DestroyIcon(HICON icon);
bool DestroyCursor(HCURSOR cursor);

// Metafiles (metafile.h) live in memory: a file is refused. A context that records is given its
// window's extent first, and closes as a picture of what was drawn. Damaged bytes are refused. Playing
// and enumerating leave the context as it was; the second needs none, and is false when a call answers 0.
// Drawing that takes long ends, and is false, when the user wants what keeps the program busy to end.
HDC CreateMetaFile(const char* file);
HMETAFILE CloseMetaFile(HDC context);
HMETAFILE SetMetaFileBitsEx(uint32_t size, const void* bytes);
uint32_t GetMetaFileBitsEx(HMETAFILE metafile, uint32_t size, void* bytes);
HMETAFILE CopyMetaFile(HMETAFILE metafile, const char* file);
bool DeleteMetaFile(HMETAFILE metafile);
bool PlayMetaFile(HDC context, HMETAFILE metafile);
bool EnumMetaFile(HDC context, HMETAFILE metafile, MFENUMPROC call, LPARAM parameter);
bool PlayMetaFileRecord(HDC context, HANDLETABLE* objects, METARECORD* record, uint32_t objectCount);

// BMP, PNG, JPEG and GIF (its first picture) as header, colour table and rows in
// one global block. 0: another format, damaged, or above 256 MB unpacked.
HGLOBAL ReadPictureFile(std::string_view path);

#pragma GCC visibility pop

}
