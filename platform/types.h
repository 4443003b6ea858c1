// Types, numbers and small functions of the platform layer that every other
// header of it uses. Read next: memory.h for the address region, window.h for
// windows and messages.
//
// All functions of the layer take and answer texts in the system code page,
// never throw on their own account, and answer a failing value for a handle
// that is no longer alive; GetLastError then tells the reason.
#pragma once

#include <algorithm>
#include <cstdint>
#include <string>
#include <string_view>

namespace platform {

// Handles are small numbers from tables, never addresses; 0 is none.
using HANDLE = uint32_t;
using HWND = uint32_t;
using HDC = uint32_t;
using HGDIOBJ = uint32_t;
using HPEN = uint32_t;
using HBRUSH = uint32_t;
using HFONT = uint32_t;
using HBITMAP = uint32_t;
using HRGN = uint32_t;
using HPALETTE = uint32_t;
using HICON = uint32_t;
using HCURSOR = uint32_t;
using HMETAFILE = uint32_t;
using HMENU = uint32_t;
using HACCEL = uint32_t;
using HHOOK = uint32_t;
using HMODULE = uint32_t;
using HRSRC = uint32_t;
using HGLOBAL = uint32_t;
using HLOCAL = uint32_t;
using HKEY = uint32_t;
using HINTERNET = uint32_t;
constexpr HANDLE INVALID_HANDLE_VALUE = 0xFFFFFFFF;  // files and searches

using BYTE = uint8_t;
using WORD = uint16_t;
using DWORD = uint32_t;
using LONG = int32_t;
using ATOM = uint16_t;
using LANGID = uint16_t;
using COLORREF = uint32_t;  // 0x00BBGGRR

// Arguments and results of messages, handlers and notices hold a pointer.
using ARG = intptr_t;
using WPARAM = uintptr_t;
using LPARAM = intptr_t;
using LRESULT = intptr_t;

// Offset in the address region: 4 bytes that name memory. 0 is null.
using Addr32 = uint32_t;

struct POINT {
    LONG x = 0, y = 0;
    friend constexpr bool operator==(const POINT&, const POINT&) = default;
};

struct SIZE {
    LONG cx = 0, cy = 0;
    friend constexpr bool operator==(const SIZE&, const SIZE&) = default;
};

// Right and bottom lie outside.
struct RECT {
    LONG left = 0, top = 0, right = 0, bottom = 0;
    friend constexpr bool operator==(const RECT&, const RECT&) = default;
};

// Description of a font. Height below 0: of the characters without the space
// above them.
struct LOGFONT {
    LONG lfHeight = 0, lfWidth = 0, lfEscapement = 0, lfOrientation = 0, lfWeight = 0;
    uint8_t lfItalic = 0, lfUnderline = 0, lfStrikeOut = 0, lfCharSet = 0;
    uint8_t lfOutPrecision = 0, lfClipPrecision = 0, lfQuality = 0, lfPitchAndFamily = 0;
    char lfFaceName[32] = {};
};

constexpr uint16_t LOWORD(uintptr_t value) { return uint16_t(value); }
constexpr uint16_t HIWORD(uintptr_t value) { return uint16_t(value >> 16); }
constexpr uint8_t LOBYTE(uintptr_t value) { return uint8_t(value); }
constexpr uint8_t HIBYTE(uintptr_t value) { return uint8_t(value >> 8); }
constexpr uint16_t MAKEWORD(uintptr_t low, uintptr_t high) { return uint16_t(uint8_t(low) | uint8_t(high) << 8); }
constexpr uint32_t MAKELONG(uintptr_t low, uintptr_t high)
{
    return uint32_t(uint16_t(low)) | uint32_t(uint16_t(high)) << 16;
}

constexpr COLORREF RGB(int red, int green, int blue)
{
    return uint8_t(red) | uint8_t(green) << 8 | uint8_t(blue) << 16;
}
constexpr uint8_t GetRValue(COLORREF colour) { return uint8_t(colour); }
constexpr uint8_t GetGValue(COLORREF colour) { return uint8_t(colour >> 8); }
constexpr uint8_t GetBValue(COLORREF colour) { return uint8_t(colour >> 16); }

#pragma GCC visibility push(default)

// Rectangles. Those that answer bool say whether the result has an extent.
void OffsetRect(RECT* rect, int dx, int dy);
void InflateRect(RECT* rect, int dx, int dy);
bool IntersectRect(RECT* result, const RECT* a, const RECT* b);
bool UnionRect(RECT* result, const RECT* a, const RECT* b);
bool IsRectEmpty(const RECT* rect);
bool PtInRect(const RECT* rect, POINT point);

// a * b / c in 64 bits, halves rounded away from zero; -1 for overflow or c = 0.
int MulDiv(int a, int b, int c);

// Of the calling thread; successful calls may leave a number too.
uint32_t GetLastError();
void SetLastError(uint32_t error);

// To standard error when VELLUMIA_DEBUG is set, else nowhere.
void OutputDebugString(const char* text);

#pragma GCC visibility pop

// Numbers of GetLastError that callers compare with.
constexpr uint32_t ERROR_SUCCESS = 0;
constexpr uint32_t ERROR_INVALID_FUNCTION = 1;
constexpr uint32_t ERROR_FILE_NOT_FOUND = 2;
constexpr uint32_t ERROR_PATH_NOT_FOUND = 3;
constexpr uint32_t ERROR_TOO_MANY_OPEN_FILES = 4;
constexpr uint32_t ERROR_ACCESS_DENIED = 5;
constexpr uint32_t ERROR_INVALID_HANDLE = 6;
constexpr uint32_t ERROR_NOT_ENOUGH_MEMORY = 8;
constexpr uint32_t ERROR_INVALID_DATA = 13;
constexpr uint32_t ERROR_OUTOFMEMORY = 14;
constexpr uint32_t ERROR_NOT_SAME_DEVICE = 17;
constexpr uint32_t ERROR_NO_MORE_FILES = 18;
constexpr uint32_t ERROR_WRITE_PROTECT = 19;
constexpr uint32_t ERROR_SHARING_VIOLATION = 32;
constexpr uint32_t ERROR_HANDLE_EOF = 38;
constexpr uint32_t ERROR_NOT_SUPPORTED = 50;
constexpr uint32_t ERROR_BAD_NETPATH = 53;
constexpr uint32_t ERROR_FILE_EXISTS = 80;
constexpr uint32_t ERROR_INVALID_PARAMETER = 87;
constexpr uint32_t ERROR_DISK_FULL = 112;
constexpr uint32_t ERROR_CALL_NOT_IMPLEMENTED = 120;
constexpr uint32_t ERROR_INSUFFICIENT_BUFFER = 122;
constexpr uint32_t ERROR_INVALID_NAME = 123;
constexpr uint32_t ERROR_MOD_NOT_FOUND = 126;
constexpr uint32_t ERROR_PROC_NOT_FOUND = 127;
constexpr uint32_t ERROR_DIR_NOT_EMPTY = 145;
constexpr uint32_t ERROR_ALREADY_EXISTS = 183;
constexpr uint32_t ERROR_BAD_EXE_FORMAT = 193;
constexpr uint32_t ERROR_FILENAME_EXCED_RANGE = 206;
constexpr uint32_t ERROR_MORE_DATA = 234;
constexpr uint32_t ERROR_NO_MORE_ITEMS = 259;
constexpr uint32_t ERROR_DIRECTORY = 267;
constexpr uint32_t ERROR_DLL_INIT_FAILED = 1114;
constexpr uint32_t ERROR_PRIVILEGE_NOT_HELD = 1314;
constexpr uint32_t ERROR_INVALID_WINDOW_HANDLE = 1400;
constexpr uint32_t ERROR_RESOURCE_TYPE_NOT_FOUND = 1813;
constexpr uint32_t ERROR_RESOURCE_NAME_NOT_FOUND = 1814;

}
