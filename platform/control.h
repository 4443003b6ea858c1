// Dialogs and the standard controls: the window classes "Button", "Static",
// "Edit", "ListBox", "ComboBox" and "BRIS_BMPBTN" ("ScrollBar" is in window.h).
//
// A dialog template is a text, the dialog on its first line and a control on each
// other. Places are dialog units: quarters and eighths of a letter of its font.
//
//     dialog 0 0 210 90 "Find" style=0x80C800C0 font=8,"MS Shell Dlg"
//     static -1    8  9 40  8 "Fi&nd what:"
//     edit   3506 52  7 94 12 "" style=0x10080
//     button 1    150  7 50 14 "OK" style=0x10001
//
// Any registered class may stand there. Controls are always visible children; a
// style adds to that. Edits and lists get a sunken edge unless exstyle= says
// otherwise. A dialog at 0 0 comes up in the middle of its owner. Inside quotes
// \\ \" \n \r \t stand for one character.
#pragma once

#include "platform/window.h"

namespace platform {

// Non-zero: the message is done, and slot DWL_MSGRESULT holds its result.
// WM_INITDIALOG, colour messages and WM_COMPAREITEM answer directly.
using DLGPROC = intptr_t (*)(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);

struct DRAWITEMSTRUCT {
    uint32_t CtlType, CtlID;
    uint32_t itemID;  // 0xFFFFFFFF: a list without items has the focus
    uint32_t itemAction, itemState;
    HWND hwndItem;
    HDC hDC;
    RECT rcItem;
    uintptr_t itemData;
};

struct MEASUREITEMSTRUCT {
    uint32_t CtlType, CtlID, itemID, itemWidth, itemHeight;
    uintptr_t itemData;
};

struct DELETEITEMSTRUCT {
    uint32_t CtlType, CtlID, itemID;
    HWND hwndItem;
    uintptr_t itemData;
};

struct COMPAREITEMSTRUCT {
    uint32_t CtlType, CtlID;
    HWND hwndItem;
    uint32_t itemID1;
    uintptr_t itemData1;
    uint32_t itemID2;
    uintptr_t itemData2;
};

constexpr int IDOK = 1, IDCANCEL = 2, IDABORT = 3, IDRETRY = 4, IDIGNORE = 5, IDYES = 6, IDNO = 7;

// GetWindowLong of a dialog
constexpr int DWL_MSGRESULT = 0, DWL_DLGPROC = 4, DWL_USER = 8;
// Dialog styles
constexpr uint32_t DS_SETFONT = 0x40, DS_MODALFRAME = 0x80, DS_CENTER = 0x800;
// Messages to a dialog; DM_GETDEFID answers the number, with DC_HASDEFID above it
constexpr uint32_t DM_GETDEFID = WM_USER, DM_SETDEFID = WM_USER + 1, DC_HASDEFID = 0x534B;
// Answers of WM_GETDLGCODE
constexpr int DLGC_WANTARROWS = 1, DLGC_WANTTAB = 2, DLGC_WANTALLKEYS = 4, DLGC_HASSETSEL = 8,
              DLGC_DEFPUSHBUTTON = 0x10, DLGC_UNDEFPUSHBUTTON = 0x20, DLGC_RADIOBUTTON = 0x40, DLGC_WANTCHARS = 0x80,
              DLGC_STATIC = 0x100, DLGC_BUTTON = 0x2000;

// Owner-drawn controls
constexpr uint32_t ODT_LISTBOX = 2, ODT_BUTTON = 4;
constexpr uint32_t ODA_DRAWENTIRE = 1, ODA_SELECT = 2, ODA_FOCUS = 4;
constexpr uint32_t ODS_SELECTED = 1, ODS_GRAYED = 2, ODS_DISABLED = 4, ODS_CHECKED = 8, ODS_FOCUS = 0x10;

constexpr uint32_t BS_PUSHBUTTON = 0, BS_DEFPUSHBUTTON = 1, BS_CHECKBOX = 2, BS_AUTOCHECKBOX = 3, BS_RADIOBUTTON = 4,
                   BS_GROUPBOX = 7, BS_AUTORADIOBUTTON = 9, BS_OWNERDRAW = 11, BS_TYPEMASK = 15;
constexpr uint32_t BM_GETCHECK = 0xF0, BM_SETCHECK = 0xF1, BM_GETSTATE = 0xF2, BM_SETSTATE = 0xF3, BM_SETSTYLE = 0xF4,
                   BM_CLICK = 0xF5;
constexpr int BN_CLICKED = 0;
constexpr uint32_t BST_CHECKED = 1, BST_PUSHED = 4, BST_FOCUS = 8;

constexpr uint32_t SS_LEFT = 0, SS_CENTER = 1, SS_RIGHT = 2, SS_ICON = 3, SS_BLACKRECT = 4, SS_GRAYRECT = 5,
                   SS_WHITERECT = 6, SS_BLACKFRAME = 7, SS_GRAYFRAME = 8, SS_WHITEFRAME = 9, SS_SIMPLE = 11,
                   SS_LEFTNOWORDWRAP = 12, SS_BITMAP = 14, SS_ETCHEDHORZ = 16, SS_ETCHEDVERT = 17, SS_ETCHEDFRAME = 18,
                   SS_TYPEMASK = 31, SS_NOPREFIX = 0x80, SS_NOTIFY = 0x100, SS_CENTERIMAGE = 0x200;
constexpr uint32_t STM_SETICON = 0x170, STM_GETICON = 0x171, STM_SETIMAGE = 0x172, STM_GETIMAGE = 0x173;
constexpr int STN_CLICKED = 0, STN_DBLCLK = 1;
constexpr uint32_t IMAGE_BITMAP = 0, IMAGE_ICON = 1;

constexpr uint32_t ES_LEFT = 0, ES_CENTER = 1, ES_RIGHT = 2, ES_MULTILINE = 4, ES_UPPERCASE = 8, ES_LOWERCASE = 0x10,
                   ES_PASSWORD = 0x20, ES_AUTOVSCROLL = 0x40, ES_AUTOHSCROLL = 0x80, ES_NOHIDESEL = 0x100,
                   ES_READONLY = 0x800, ES_WANTRETURN = 0x1000, ES_NUMBER = 0x2000;
// Places are bytes from the text's beginning; a line ends with \r\n.
constexpr uint32_t EM_GETSEL = 0xB0, EM_SETSEL = 0xB1, EM_LINESCROLL = 0xB6, EM_SCROLLCARET = 0xB7, EM_GETMODIFY = 0xB8,
                   EM_SETMODIFY = 0xB9, EM_GETLINECOUNT = 0xBA, EM_LINEINDEX = 0xBB, EM_LINELENGTH = 0xC1,
                   EM_REPLACESEL = 0xC2, EM_GETLINE = 0xC4, EM_LIMITTEXT = 0xC5, EM_CANUNDO = 0xC6, EM_UNDO = 0xC7,
                   EM_LINEFROMCHAR = 0xC9, EM_SETPASSWORDCHAR = 0xCC, EM_EMPTYUNDOBUFFER = 0xCD,
                   EM_GETFIRSTVISIBLELINE = 0xCE, EM_SETREADONLY = 0xCF, EM_GETPASSWORDCHAR = 0xD2,
                   EM_GETLIMITTEXT = 0xD5;
constexpr int EN_SETFOCUS = 0x100, EN_KILLFOCUS = 0x200, EN_CHANGE = 0x300, EN_UPDATE = 0x400, EN_MAXTEXT = 0x501;

constexpr uint32_t LBS_NOTIFY = 1, LBS_SORT = 2, LBS_NOREDRAW = 4, LBS_MULTIPLESEL = 8, LBS_OWNERDRAWFIXED = 0x10,
                   LBS_OWNERDRAWVARIABLE = 0x20, LBS_HASSTRINGS = 0x40, LBS_USETABSTOPS = 0x80,
                   LBS_NOINTEGRALHEIGHT = 0x100, LBS_MULTICOLUMN = 0x200, LBS_EXTENDEDSEL = 0x800,
                   LBS_DISABLENOSCROLL = 0x1000;
constexpr uint32_t LB_ADDSTRING = 0x180, LB_INSERTSTRING = 0x181, LB_DELETESTRING = 0x182, LB_SELITEMRANGEEX = 0x183,
                   LB_RESETCONTENT = 0x184, LB_SETSEL = 0x185, LB_SETCURSEL = 0x186, LB_GETSEL = 0x187,
                   LB_GETCURSEL = 0x188, LB_GETTEXT = 0x189, LB_GETTEXTLEN = 0x18A, LB_GETCOUNT = 0x18B,
                   LB_SELECTSTRING = 0x18C, LB_GETTOPINDEX = 0x18E, LB_FINDSTRING = 0x18F, LB_GETSELCOUNT = 0x190,
                   LB_GETSELITEMS = 0x191, LB_SETTABSTOPS = 0x192, LB_SETCOLUMNWIDTH = 0x195, LB_SETTOPINDEX = 0x197,
                   LB_GETITEMRECT = 0x198, LB_GETITEMDATA = 0x199, LB_SETITEMDATA = 0x19A, LB_SELITEMRANGE = 0x19B,
                   LB_SETANCHORINDEX = 0x19C, LB_GETANCHORINDEX = 0x19D, LB_SETCARETINDEX = 0x19E,
                   LB_GETCARETINDEX = 0x19F, LB_SETITEMHEIGHT = 0x1A0, LB_GETITEMHEIGHT = 0x1A1,
                   LB_FINDSTRINGEXACT = 0x1A2, LB_ITEMFROMPOINT = 0x1A9;
constexpr int LB_ERR = -1, LB_ERRSPACE = -2;
constexpr int LBN_SELCHANGE = 1, LBN_DBLCLK = 2, LBN_SELCANCEL = 3, LBN_SETFOCUS = 4, LBN_KILLFOCUS = 5;

constexpr uint32_t CBS_SIMPLE = 1, CBS_DROPDOWN = 2, CBS_DROPDOWNLIST = 3, CBS_AUTOHSCROLL = 0x40, CBS_SORT = 0x100;
constexpr uint32_t CB_GETEDITSEL = 0x140, CB_LIMITTEXT = 0x141, CB_SETEDITSEL = 0x142, CB_ADDSTRING = 0x143,
                   CB_DELETESTRING = 0x144, CB_GETCOUNT = 0x146, CB_GETCURSEL = 0x147, CB_GETLBTEXT = 0x148,
                   CB_GETLBTEXTLEN = 0x149, CB_INSERTSTRING = 0x14A, CB_RESETCONTENT = 0x14B, CB_FINDSTRING = 0x14C,
                   CB_SELECTSTRING = 0x14D, CB_SETCURSEL = 0x14E, CB_SHOWDROPDOWN = 0x14F, CB_GETITEMDATA = 0x150,
                   CB_SETITEMDATA = 0x151, CB_GETDROPPEDCONTROLRECT = 0x152, CB_GETDROPPEDSTATE = 0x157,
                   CB_FINDSTRINGEXACT = 0x158;
constexpr int CB_ERR = -1, CB_ERRSPACE = -2;
constexpr int CBN_SELCHANGE = 1, CBN_DBLCLK = 2, CBN_SETFOCUS = 3, CBN_KILLFOCUS = 4, CBN_EDITCHANGE = 5,
              CBN_EDITUPDATE = 6, CBN_DROPDOWN = 7, CBN_CLOSEUP = 8, CBN_SELENDOK = 9, CBN_SELENDCANCEL = 10;

#pragma GCC visibility push(default)

// Modal: the owner is disabled until EndDialog, whose value is answered. -1: the
// dialog could not be made. The template is read during the call only.
intptr_t DialogBoxParam(HMODULE module, int id, HWND owner, DLGPROC procedure, LPARAM parameter);
intptr_t DialogBoxIndirectParam(HMODULE module, const void* text, HWND owner, DLGPROC procedure, LPARAM parameter);
// Modeless: shown when its style says so; its keys need IsDialogMessage.
HWND CreateDialogParam(HMODULE module, int id, HWND owner, DLGPROC procedure, LPARAM parameter);
HWND CreateDialogParam(HMODULE module, const char* name, HWND owner, DLGPROC procedure, LPARAM parameter);
HWND CreateDialogIndirectParam(HMODULE module, const void* text, HWND owner, DLGPROC procedure, LPARAM parameter);
bool EndDialog(HWND dialog, intptr_t result);
LRESULT DefDlgProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
// Whether the message was for the dialog; then it has been carried out.
bool IsDialogMessage(HWND dialog, MSG* message);

// Pixels of the system font's unit, packed.
uint32_t GetDialogBaseUnits();

HWND GetDlgItem(HWND dialog, int id);
int GetDlgCtrlID(HWND control);
bool SetDlgItemText(HWND dialog, int id, const char* text);
int GetDlgItemText(HWND dialog, int id, char* buffer, int size);
std::string GetDlgItemText(HWND dialog, int id);
bool SetDlgItemInt(HWND dialog, int id, uint32_t value, bool isSigned);
// 0 and *translated false when the text is no number or too large.
uint32_t GetDlgItemInt(HWND dialog, int id, bool* translated, bool isSigned);
LRESULT SendDlgItemMessage(HWND dialog, int id, uint32_t message, WPARAM wParam, LPARAM lParam);
bool CheckDlgButton(HWND dialog, int id, uint32_t check);
// Checks one of the radio buttons with numbers from first to last.
bool CheckRadioButton(HWND dialog, int first, int last, int id);
uint32_t IsDlgButtonChecked(HWND dialog, int id);
// The next that the Tab or an arrow key goes to; 0 asks for the first.
HWND GetNextDlgTabItem(HWND dialog, HWND control, bool previous);
HWND GetNextDlgGroupItem(HWND dialog, HWND control, bool previous);

#pragma GCC visibility pop

}
