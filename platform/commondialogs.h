// What callers and hooks of the common dialogs need beyond choose.h.
//
// Those for colours and fonts are ordinary dialogs. A caller's template is the whole dialog and places the
// controls below by their numbers: what it leaves out is not missed, what it adds
// belongs to the hook. The hook gets WM_INITDIALOG, with the request's address, when the
// controls are filled, and every later message before the dialog; non-zero means done.
#pragma once

#include "platform/choose.h"
#include "platform/control.h"

namespace platform {

constexpr int IDC_DIALOGHELP = 1038;

// CommDlgExtendedError
constexpr uint32_t CDERR_INITIALIZATION = 2, CDERR_FINDRESFAILURE = 6, CDERR_NOHOOK = 11,
                   FNERR_SUBCLASSFAILURE = 0x3001, FNERR_INVALIDFILENAME = 0x3002, FNERR_BUFFERTOOSMALL = 0x3003,
                   CDERR_DIALOGFAILURE = 0xFFFF;

// Files. The dialog is Qt's, or the desktop's own. What a caller's template has stands below its files: buttons, edits,
// combo boxes and labels. They belong to a dialog that doesn't show by itself, with the hook as its procedure:
// WM_INITDIALOG, with the request's address, may change what the request says.
// A file that can't be written is refused. A folder is asked for, not a file.
constexpr uint32_t OFN_NOREADONLYRETURN = 0x8000, OFN_CHOOSEFOLDER = 0x40000000;

struct NMHDR {
    HWND hwndFrom = 0;
    uintptr_t idFrom = 0;
    int code = 0;
};

// lParam of the WM_NOTIFY that the hook gets.
struct OFNOTIFY {
    NMHDR hdr;
    OPENFILENAME* lpOFN = nullptr;
};

// The request's path is what is selected, typed or chosen. A hook that answers non-zero refuses the choice at CDN_FILEOK,
// and at CDN_NAMETYPED takes what is typed as it stands, though it may be no file's name.
constexpr int CDN_INITDONE = -601, CDN_SELCHANGE = -602, CDN_FOLDERCHANGE = -603, CDN_HELP = -605, CDN_FILEOK = -606,
              CDN_TYPECHANGE = -607, CDN_NAMETYPED = -620;

// Folders. The dialog is the same one.
using BFFCALLBACK = int (*)(HWND dialog, uint32_t notice, LPARAM argument, LPARAM data);

struct BROWSEINFO {
    HWND hwndOwner = 0;
    const char* lpszTitle = nullptr;  // above the list
    BFFCALLBACK lpfn = nullptr;
    LPARAM lParam = 0;
};

// Notices; the second has the selected path.
constexpr uint32_t BFFM_INITIALIZED = 1, BFFM_SELCHANGED = 2;
// Messages to the dialog, with a flag and a path in lParam.
constexpr uint32_t BFFM_ENABLEOK = WM_USER + 101, BFFM_SETSELECTION = WM_USER + 102;

// Colours. The two areas are owner-drawn lists with several columns.
constexpr int IDC_BASICCOLORS = 720, IDC_CUSTOMCOLORS = 721, IDC_RED = 706, IDC_GREEN = 707, IDC_BLUE = 708,
              IDC_PRESENTCOLOR = 709, IDC_ADDCOLOR = 712;

struct CHOOSECOLOR {
    HWND hwndOwner = 0;
    HGLOBAL hInstance = 0;  // the loaded template
    COLORREF rgbResult = 0;
    COLORREF* lpCustColors = nullptr;  // 16; they change also when the user cancels
    uint32_t Flags = 0;
    LPARAM lCustData = 0;
    DLGPROC lpfnHook = nullptr;
};

constexpr uint32_t CC_RGBINIT = 1, CC_FULLOPEN = 2, CC_SHOWHELP = 8, CC_ENABLEHOOK = 0x10,
                   CC_ENABLETEMPLATEHANDLE = 0x40;

// Fonts. Every font here is scalable and serves screen and printer alike, so flags that
// ask for some kinds only leave none out.
constexpr int IDC_FONTFACE = 1136, IDC_FONTSTYLE = 1137, IDC_FONTSIZE = 1138, IDC_FONTCOLOR = 1139,
              IDC_STRIKEOUT = 1040, IDC_UNDERLINE = 1041, IDC_FONTSAMPLE = 1092, IDC_APPLY = 1026;

struct CHOOSEFONT {
    HWND hwndOwner = 0;
    LOGFONT* lpLogFont = nullptr;  // its height in pixels of the screen
    int iPointSize = 0;            // out: tenths
    uint32_t Flags = 0;
    COLORREF rgbColors = 0;
    LPARAM lCustData = 0;
    DLGPROC lpfnHook = nullptr;
    uint16_t templateId = 0;
    HANDLE hInstance = 0;    // its module; with CF_ENABLETEMPLATEHANDLE the loaded template
    uint16_t nFontType = 0;  // out
    int nSizeMin = 0, nSizeMax = 0;
};

constexpr uint32_t CF_SCREENFONTS = 1, CF_PRINTERFONTS = 2, CF_BOTH = 3, CF_SHOWHELP = 4, CF_ENABLEHOOK = 8,
                   CF_ENABLETEMPLATE = 0x10, CF_ENABLETEMPLATEHANDLE = 0x20, CF_INITTOLOGFONTSTRUCT = 0x40,
                   CF_EFFECTS = 0x100, CF_APPLY = 0x200, CF_LIMITSIZE = 0x2000, CF_FORCEFONTEXIST = 0x10000;
constexpr uint16_t BOLD_FONTTYPE = 0x100, ITALIC_FONTTYPE = 0x200, REGULAR_FONTTYPE = 0x400, SCREEN_FONTTYPE = 0x2000,
                   PRINTER_FONTTYPE = 0x4000;
// To the open dialog: fills the LOGFONT of lParam. Answers the size in tenths of a point,
// 0 when what is typed there is no size that OK would take.
constexpr uint32_t WM_CHOOSEFONT_GETLOGFONT = WM_USER + 1;

}
