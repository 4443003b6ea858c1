// VLWIN: what a script asks about the desktop around it, and the two things that it does to it: typing keys and
// showing a menu. Any text may be null; texts come back as results (util/resultblocks.h).
#pragma once

#include "ext/shared/pointtexts.h"
#include "ext/shared/poptext.h"
#include "ext/shared/printing.h"
#include "ext/shared/waiting.h"

namespace platform {
struct ENUMLOGFONT;
struct TEXTMETRIC;
}

#pragma GCC visibility push(default)

// The screen (display.cpp). Sizes are millimetres, resolutions pixels.

int HorizontalDisplaySize();
int VerticalDisplaySize();
int HorizontalDisplayRes();
int VerticalDisplayRes();
int DisplayLogPixelsX();
int DisplayLogPixelsY();
int DisplayBitsPerPixel();
int DisplayColorPlanes();
int DisplayAspectX();
int DisplayAspectY();
int DisplayAspectXY();
int xPixelsFromUnits(int units);
int yPixelsFromUnits(int units);
int xUnitsFromPixels(int16_t pixels);
int yUnitsFromPixels(int16_t pixels);

// Colours (colors.cpp): degrees and per cent on one side, 0 to 255 on the other. -99: out of range.

OSSTRING32 RGBtoHLS(uint16_t red, uint16_t green, uint16_t blue);
OSSTRING32 HLStoRGB(double hue, double lightness, double saturation);

// Fonts (fontlists.cpp): a line for the family, or for each: its name and its sizes in points.

OSSTRING32 DisplayFonts(const char* family);
OSSTRING32 PrinterFonts(const char* family);
int IterateName(const ENUMLOGFONT* font, const TEXTMETRIC* metrics, uint32_t type, LPARAM);
int IterateAll(const ENUMLOGFONT* font, const TEXTMETRIC* metrics, uint32_t type, LPARAM);

// Profiles (profiles.cpp). Without a key the getters list the keys; without a value the setters remove the key, and
// they answer 1 or 0.

OSSTRING32 GetWininiVar(const char* section, const char* key);
int SetWininiVar(const char* section, const char* key, const char* value);
OSSTRING32 GetIniVar(const char* section, const char* key, const char* file);
int SetIniVar(const char* section, const char* key, const char* value, const char* file);
// Beside the program that a key of the registry names, beside this library, in a folder below the system's, or in
// the system's.
OSSTRING32 GetIniFilePathname(const char* file, const char* programKey, const char* subfolder);

// The libraries that are loaded (modules.cpp)

OSSTRING32 GetModulePath(const char* name);
OSSTRING32 GetModuleList();

// Types into whichever window of this program has the focus; inner/keytext.h tells the form of the text, and the
// codes. It begins when the keys of an earlier call are through.
int SendKeys(const char* keys, int wait);
LRESULT JrnlPlayBackHook(int code, WPARAM wParam, LPARAM lParam);

// The number of the item that the user has chosen, 0, or a negative code; popmenu.cpp tells the form of the items.
// Places are page units: the window shows the page from the origin on, magnified by the factor.
int PopMenu(HWND window, const char* origin, int16_t factor, const char* position, const char* items,
            const char* keptFree);

#pragma GCC visibility pop
