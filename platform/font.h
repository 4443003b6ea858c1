// Fonts and text output.
//
// A text's extent is the sum of its characters' widths: no kerning, no ligatures.
// Widths come from the font's design, rounded to pixels, so that lines break at
// the same places on every machine.
#pragma once

#include "platform/draw.h"

namespace platform {

struct TEXTMETRIC {
    LONG tmHeight = 0, tmAscent = 0, tmDescent = 0, tmInternalLeading = 0, tmExternalLeading = 0;
    LONG tmAveCharWidth = 0, tmMaxCharWidth = 0, tmWeight = 0, tmOverhang = 0;
    LONG tmDigitizedAspectX = 0, tmDigitizedAspectY = 0;
    uint8_t tmFirstChar = 0, tmLastChar = 0, tmDefaultChar = 0, tmBreakChar = 0;
    uint8_t tmItalic = 0, tmUnderlined = 0, tmStruckOut = 0;
    uint8_t tmPitchAndFamily = 0;  // bit 0 set: widths vary
    uint8_t tmCharSet = 0;
};

struct ENUMLOGFONT {
    LOGFONT elfLogFont;
    char elfFullName[64] = {};
    char elfStyle[32] = {};
};

// 0 ends the listing.
using FONTENUMPROC = int (*)(const ENUMLOGFONT* font, const TEXTMETRIC* metrics, uint32_t type, LPARAM parameter);

constexpr uint32_t RASTER_FONTTYPE = 1, DEVICE_FONTTYPE = 2, TRUETYPE_FONTTYPE = 4;
constexpr int FW_DONTCARE = 0, FW_NORMAL = 400, FW_BOLD = 700;
constexpr uint8_t ANSI_CHARSET = 0, DEFAULT_CHARSET = 1, SYMBOL_CHARSET = 2, OEM_CHARSET = 255;
constexpr uint8_t DEFAULT_PITCH = 0, FIXED_PITCH = 1, VARIABLE_PITCH = 2;
constexpr uint8_t FF_DONTCARE = 0, FF_ROMAN = 0x10, FF_SWISS = 0x20, FF_MODERN = 0x30, FF_SCRIPT = 0x40,
                  FF_DECORATIVE = 0x50;
constexpr uint8_t TMPF_FIXED_PITCH = 1, TMPF_VECTOR = 2, TMPF_TRUETYPE = 4;

constexpr uint32_t TA_LEFT = 0, TA_TOP = 0, TA_NOUPDATECP = 0, TA_UPDATECP = 1, TA_RIGHT = 2, TA_CENTER = 6,
                   TA_BOTTOM = 8, TA_BASELINE = 24;
constexpr uint32_t ETO_OPAQUE = 2, ETO_CLIPPED = 4;
constexpr uint32_t DT_TOP = 0, DT_LEFT = 0, DT_CENTER = 1, DT_RIGHT = 2, DT_VCENTER = 4, DT_BOTTOM = 8,
                   DT_WORDBREAK = 0x10, DT_SINGLELINE = 0x20, DT_EXPANDTABS = 0x40, DT_NOCLIP = 0x100,
                   DT_CALCRECT = 0x400, DT_NOPREFIX = 0x800;

#pragma GCC visibility push(default)

// Never fail for a face that is missing: its pitch and family choose another.
HFONT CreateFont(int height, int width, int escapement, int orientation, int weight, uint32_t italic,
                 uint32_t underline, uint32_t strikeOut, uint32_t characterSet, uint32_t outPrecision,
                 uint32_t clipPrecision, uint32_t quality, uint32_t pitchAndFamily, const char* face);
HFONT CreateFontIndirect(const LOGFONT* description);

bool GetTextMetrics(HDC context, TEXTMETRIC* metrics);
// The name asked for when another face stands in for it by a table, else the
// face really used. Its length.
int GetTextFace(HDC context, int size, char* buffer);
std::string GetTextFace(HDC context);
bool GetCharWidth32(HDC context, uint32_t first, uint32_t last, int* widths);
bool GetTextExtentPoint32(HDC context, const char* text, int length, SIZE* extent);
bool GetTextExtentPoint(HDC context, const char* text, int length, SIZE* extent);

// Families by name; the fonts of one face when it is given. The last answer.
int EnumFontFamilies(HDC context, const char* face, FONTENUMPROC call, LPARAM parameter);
// Of a font file, or of the small file that names one: usable in this process at
// once. The number of fonts.
int AddFontResource(const char* path);
bool RemoveFontResource(const char* path);
bool CreateScalableFontResource(uint32_t hidden, const char* resource, const char* fontFile, const char* folder);

bool TextOut(HDC context, int x, int y, const char* text, int length);
// advances: distances from one character to the next.
bool ExtTextOut(HDC context, int x, int y, uint32_t options, const RECT* rect, const char* text, uint32_t length,
                const int* advances);
uint32_t SetTextAlign(HDC context, uint32_t align);
// Spreads extra over the next blanks, until both are 0 again.
bool SetTextJustification(HDC context, int extra, int blanks);
int SetTextCharacterExtra(HDC context, int extra);
// The height. Length -1: up to the NUL.
int DrawText(HDC context, const char* text, int length, RECT* rect, uint32_t format);
// Tab stops from the origin on; one stop repeats, none: every eight average
// characters. Height and width as packed halves.
uint32_t TabbedTextOut(HDC context, int x, int y, const char* text, int length, int tabCount, const int* tabs,
                       int tabOrigin);

#pragma GCC visibility pop

}
