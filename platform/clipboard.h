// The clipboard, for the thread of the user interface. What is put there while it is open
// reaches other programs when it is closed.
//
// Data are global blocks, except a bitmap and a palette, which are handles. They belong to the
// clipboard; those that it hands out are good until it is closed.
#pragma once

#include "platform/window.h"

namespace platform {

// CF_TEXT ends with a NUL, and its lines with CR LF. CF_DIB is header, colour table and rows.
constexpr uint16_t CF_TEXT = 1, CF_BITMAP = 2, CF_METAFILEPICT = 3, CF_DIB = 8, CF_PALETTE = 9;

// The block of CF_METAFILEPICT.
struct METAFILEPICT {
    LONG mm = 0;              // mapping mode
    LONG xExt = 0, yExt = 0;  // hundredths of a millimetre
    HMETAFILE hMF = 0;
};

#pragma GCC visibility push(default)

// The same number, from 0xC000 on, for all processes of the user that give this name.
uint32_t RegisterClipboardFormat(const char* name);
// "" for the formats that have a constant.
std::string GetClipboardFormatName(uint32_t format);

// False while it is open for another window.
bool OpenClipboard(HWND window);
bool CloseClipboard();
bool EmptyClipboard();
// After it has been emptied. 0: refused, and the data stay the caller's.
HANDLE SetClipboardData(uint32_t format, HANDLE data);
// CF_BITMAP and CF_DIB are made from each other.
HANDLE GetClipboardData(uint32_t format);

// These work also while it is closed.
bool IsClipboardFormatAvailable(uint32_t format);
// The one that follows, in the order of preference; the first for 0, and 0 behind the last.
uint32_t EnumClipboardFormats(uint32_t format);

#pragma GCC visibility pop

class [[nodiscard]] OpenedClipboard {
public:
    explicit OpenedClipboard(HWND window) : open_(OpenClipboard(window)) {}
    ~OpenedClipboard()
    {
        if (open_)
            CloseClipboard();
    }
    OpenedClipboard(const OpenedClipboard&) = delete;
    OpenedClipboard& operator=(const OpenedClipboard&) = delete;

    explicit operator bool() const { return open_; }

private:
    bool open_;
};

}
