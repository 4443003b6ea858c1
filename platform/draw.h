// Drawing: contexts, the objects selected into them, regions, shapes and bits.
// font.h has text, image.h bitmaps, palettes and icons.
//
// A context draws on a window, a bitmap or a printed page. It starts with a
// white brush, a black pen, black text on an opaque white background and one unit
// for each pixel. Right and bottom of rectangles lie outside.
//
// Wherever a brush is taken, a system colour + 1 is one too.
#pragma once

#include "platform/types.h"

namespace platform {

struct LOGPEN {
    uint32_t lopnStyle = 0;
    POINT lopnWidth;  // x counts
    COLORREF lopnColor = 0;
};

struct LOGBRUSH {
    uint32_t lbStyle = 0;
    COLORREF lbColor = 0;
    uintptr_t lbHatch = 0;  // HS_..., or the bitmap of a pattern
};

struct BITMAP {
    LONG bmType = 0, bmWidth = 0, bmHeight = 0, bmWidthBytes = 0;
    uint16_t bmPlanes = 0, bmBitsPixel = 0;
    void* bmBits = nullptr;  // of a section
};

using LINEDDAPROC = void (*)(int x, int y, LPARAM parameter);

constexpr uint32_t PS_SOLID = 0, PS_DASH = 1, PS_DOT = 2, PS_DASHDOT = 3, PS_DASHDOTDOT = 4, PS_NULL = 5,
                   PS_INSIDEFRAME = 6;
constexpr uint32_t BS_SOLID = 0, BS_NULL = 1, BS_HOLLOW = 1, BS_HATCHED = 2, BS_PATTERN = 3;
constexpr uint32_t HS_HORIZONTAL = 0, HS_VERTICAL = 1, HS_FDIAGONAL = 2, HS_BDIAGONAL = 3, HS_CROSS = 4,
                   HS_DIAGCROSS = 5;

constexpr int WHITE_BRUSH = 0, LTGRAY_BRUSH = 1, GRAY_BRUSH = 2, DKGRAY_BRUSH = 3, BLACK_BRUSH = 4, NULL_BRUSH = 5,
              HOLLOW_BRUSH = 5, WHITE_PEN = 6, BLACK_PEN = 7, NULL_PEN = 8, OEM_FIXED_FONT = 10, ANSI_FIXED_FONT = 11,
              ANSI_VAR_FONT = 12, SYSTEM_FONT = 13, DEVICE_DEFAULT_FONT = 14, DEFAULT_PALETTE = 15,
              SYSTEM_FIXED_FONT = 16, DEFAULT_GUI_FONT = 17;

// GetObjectType, GetCurrentObject
constexpr uint32_t OBJ_PEN = 1, OBJ_BRUSH = 2, OBJ_DC = 3, OBJ_METADC = 4, OBJ_PAL = 5, OBJ_FONT = 6, OBJ_BITMAP = 7,
                   OBJ_REGION = 8, OBJ_METAFILE = 9, OBJ_MEMDC = 10;

// What regions and clips answer.
constexpr int NULLREGION = 1, SIMPLEREGION = 2, COMPLEXREGION = 3;
constexpr int RGN_AND = 1, RGN_OR = 2, RGN_XOR = 3, RGN_DIFF = 4, RGN_COPY = 5;

constexpr int R2_BLACK = 1, R2_NOTMERGEPEN = 2, R2_MASKNOTPEN = 3, R2_NOTCOPYPEN = 4, R2_MASKPENNOT = 5, R2_NOT = 6,
              R2_XORPEN = 7, R2_NOTMASKPEN = 8, R2_MASKPEN = 9, R2_NOTXORPEN = 10, R2_NOP = 11, R2_MERGENOTPEN = 12,
              R2_COPYPEN = 13, R2_MERGEPENNOT = 14, R2_MERGEPEN = 15, R2_WHITE = 16;
constexpr int TRANSPARENT = 1, OPAQUE = 2;
constexpr int BLACKONWHITE = 1, WHITEONBLACK = 2, COLORONCOLOR = 3;
constexpr int MM_TEXT = 1, MM_TWIPS = 6, MM_ISOTROPIC = 7, MM_ANISOTROPIC = 8;

// Bits 16 to 23 are the truth table over pattern, source and target.
constexpr uint32_t SRCCOPY = 0x00CC0020, SRCPAINT = 0x00EE0086, SRCAND = 0x008800C6, SRCINVERT = 0x00660046,
                   SRCERASE = 0x00440328, NOTSRCCOPY = 0x00330008, NOTSRCERASE = 0x001100A6, MERGECOPY = 0x00C000CA,
                   MERGEPAINT = 0x00BB0226, PATCOPY = 0x00F00021, PATPAINT = 0x00FB0A09, PATINVERT = 0x005A0049,
                   DSTINVERT = 0x00550009, BLACKNESS = 0x00000042, WHITENESS = 0x00FF0062;

// GetDeviceCaps
constexpr int TECHNOLOGY = 2, HORZSIZE = 4, VERTSIZE = 6, HORZRES = 8, VERTRES = 10, BITSPIXEL = 12, PLANES = 14,
              NUMCOLORS = 24, CLIPCAPS = 36, RASTERCAPS = 38, ASPECTX = 40, ASPECTY = 42, ASPECTXY = 44,
              LOGPIXELSX = 88, LOGPIXELSY = 90, SIZEPALETTE = 104, NUMRESERVED = 106, COLORRES = 108,
              PHYSICALWIDTH = 110, PHYSICALHEIGHT = 111, PHYSICALOFFSETX = 112, PHYSICALOFFSETY = 113;
constexpr int RC_BITBLT = 1, RC_PALETTE = 0x100, RC_STRETCHBLT = 0x800, RC_STRETCHDIB = 0x2000;

// Escape
constexpr int NEWFRAME = 1, QUERYESCSUPPORT = 8, GETPHYSPAGESIZE = 12, GETPRINTINGOFFSET = 13, GETTECHNOLOGY = 20;

#pragma GCC visibility push(default)

// "DISPLAY" measures and may be read; drawing on it does nothing. Any other name
// is a printer's.
HDC CreateDC(const char* driver, const char* device, const char* port, const void* settings);
HDC CreateIC(const char* driver, const char* device, const char* port, const void* settings);
// Draws on the bitmap that is selected into it, at first a monochrome one of one
// pixel.
HDC CreateCompatibleDC(HDC like);
bool DeleteDC(HDC context);
// The level for RestoreDC, from 1. Negative levels count from the last.
int SaveDC(HDC context);
bool RestoreDC(HDC context, int level);
int GetDeviceCaps(HDC context, int index);
int Escape(HDC context, int escape, int inputSize, const void* input, void* output);

// The object before. A bitmap is in one context at a time: else 0. A region: how
// complex the clip is.
HGDIOBJ SelectObject(HDC context, HGDIOBJ object);
HGDIOBJ GetCurrentObject(HDC context, uint32_t type);
// Description as it was given: LOGPEN, LOGBRUSH, LOGFONT or BITMAP, for a palette
// its number of colours (16 bits). The bytes written or, without a buffer, needed.
int GetObject(HGDIOBJ object, int size, void* buffer);
// 0 for a dead handle.
uint32_t GetObjectType(HGDIOBJ object);
HGDIOBJ GetStockObject(int which);
// Fails while it is selected.
bool DeleteObject(HGDIOBJ object);

HPEN CreatePen(int style, int width, COLORREF colour);
HPEN CreatePenIndirect(const LOGPEN* description);
HBRUSH CreateSolidBrush(COLORREF colour);
HBRUSH CreateHatchBrush(int hatch, COLORREF colour);
HBRUSH CreatePatternBrush(HBITMAP pattern);
HBRUSH CreateBrushIndirect(const LOGBRUSH* description);
// Where patterns begin, in pixels from the context's corner.
bool SetBrushOrgEx(HDC context, int x, int y, POINT* before);

// Each answers the value before, 0 (a colour: 0xFFFFFFFF) for a dead context.
int SetROP2(HDC context, int mode);
int SetBkMode(HDC context, int mode);
COLORREF SetBkColor(HDC context, COLORREF colour);
COLORREF SetTextColor(HDC context, COLORREF colour);
COLORREF GetTextColor(HDC context);
int SetStretchBltMode(HDC context, int mode);
int GetStretchBltMode(HDC context);

// Logical units: pixel = (unit - window origin) * viewport extent / window extent
// + viewport origin.
int SetMapMode(HDC context, int mode);
int GetMapMode(HDC context);
bool SetWindowOrgEx(HDC context, int x, int y, POINT* before);
bool SetViewportOrgEx(HDC context, int x, int y, POINT* before);
bool SetWindowExtEx(HDC context, int width, int height, SIZE* before);
bool SetViewportExtEx(HDC context, int width, int height, SIZE* before);
bool GetWindowOrgEx(HDC context, POINT* origin);
bool GetViewportOrgEx(HDC context, POINT* origin);
bool GetWindowExtEx(HDC context, SIZE* extent);
bool GetViewportExtEx(HDC context, SIZE* extent);
bool LPtoDP(HDC context, POINT* points, int count);
bool DPtoLP(HDC context, POINT* points, int count);

HRGN CreateRectRgn(int left, int top, int right, int bottom);
HRGN CreateRectRgnIndirect(const RECT* rect);
bool SetRectRgn(HRGN region, int left, int top, int right, int bottom);
// The result may be one of the sources. 0 for a dead handle.
int CombineRgn(HRGN result, HRGN a, HRGN b, int how);
int GetRgnBox(HRGN region, RECT* box);
bool RectInRegion(HRGN region, const RECT* rect);  // any common pixel
// Of how many rectangles it is made.
int CountRegionParts(HRGN region);
bool PtInRegion(HRGN region, int x, int y);

// The clip is kept in pixels from the context's corner, and never reaches beyond
// what shows of the window. No region: all of that.
int SelectClipRgn(HDC context, HRGN region);
int OffsetClipRgn(HDC context, int dx, int dy);
int IntersectClipRect(HDC context, int left, int top, int right, int bottom);
int ExcludeClipRect(HDC context, int left, int top, int right, int bottom);
int GetClipBox(HDC context, RECT* box);
// The region lies in logical units.
bool FillRgn(HDC context, HRGN region, HBRUSH brush);

// Lines leave out their last pixel.
bool MoveToEx(HDC context, int x, int y, POINT* before);
bool LineTo(HDC context, int x, int y);
bool Polyline(HDC context, const POINT* points, int count);
bool LineDDA(int x1, int y1, int x2, int y2, LINEDDAPROC call, LPARAM parameter);
bool Polygon(HDC context, const POINT* points, int count);
bool Rectangle(HDC context, int left, int top, int right, int bottom);
// Width and height of the ellipse that the corners are quarters of.
bool RoundRect(HDC context, int left, int top, int right, int bottom, int width, int height);
bool Ellipse(HDC context, int left, int top, int right, int bottom);
// Counter-clockwise from the direction of the first point to that of the second.
bool Arc(HDC context, int left, int top, int right, int bottom, int x1, int y1, int x2, int y2);
bool Pie(HDC context, int left, int top, int right, int bottom, int x1, int y1, int x2, int y2);

// The colour drawn; 0xFFFFFFFF outside the clip.
COLORREF SetPixel(HDC context, int x, int y, COLORREF colour);
COLORREF GetPixel(HDC context, int x, int y);
bool FillRect(HDC context, const RECT* rect, HBRUSH brush);
bool FrameRect(HDC context, const RECT* rect, HBRUSH brush);  // one pixel wide
bool InvertRect(HDC context, const RECT* rect);
bool DrawFocusRect(HDC context, const RECT* rect);  // the second time restores it

bool PatBlt(HDC context, int x, int y, int width, int height, uint32_t operation);
bool BitBlt(HDC to, int x, int y, int width, int height, HDC from, int fromX, int fromY, uint32_t operation);
// Negative sizes mirror.
bool StretchBlt(HDC to, int x, int y, int width, int height, HDC from, int fromX, int fromY, int fromWidth,
                int fromHeight, uint32_t operation);
// Moves what shows of the area within the clip; tells what it uncovered.
bool ScrollDC(HDC context, int dx, int dy, const RECT* area, const RECT* clip, HRGN uncovered, RECT* uncoveredBox);

#pragma GCC visibility pop

}
