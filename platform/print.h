// Printers. "PDF" on the port "FILE:" is always there; the others are the desktop's. The user's profile lists them
// ("devices": name=VLPRINT,port) and names the one in use ("windows", "device": name,VLPRINT,port). A port with a folder is
// itself the PDF that any of them writes, and nobody is asked for its name. CreateDC makes a context of one, with 300 pixels
// to the inch, whose corner is that of the printable area.
//
// A document reaches its file or the desktop's spooler at EndDoc, whole or not at all.
#pragma once

#include "platform/draw.h"

#include <string>
#include <vector>

#pragma GCC visibility push(default)

namespace platform {

constexpr int16_t DMORIENT_PORTRAIT = 1, DMORIENT_LANDSCAPE = 2;
constexpr int16_t DMPAPER_LETTER = 1, DMPAPER_LEGAL = 5, DMPAPER_A3 = 8, DMPAPER_A4 = 9, DMPAPER_A5 = 11;
constexpr int16_t DMCOLOR_MONOCHROME = 1, DMCOLOR_COLOR = 2;

// The settings of a printer; what CreateDC takes last.
struct DEVMODE {
    char dmDeviceName[128] = {};
    int16_t dmOrientation = DMORIENT_PORTRAIT;
    int16_t dmPaperSize = DMPAPER_A4;
    int16_t dmCopies = 1;
    int16_t dmColor = DMCOLOR_COLOR;
};

struct DOCINFO {
    const char* lpszDocName = nullptr;
    const char* lpszOutput = nullptr;  // a PDF file; without one, the port decides
};

// The user always chooses a printer, never pages or a file.
struct PRINTDLG {
    HWND hwndOwner = 0;
    uint32_t Flags = 0;
    DEVMODE settings;  // out
    HDC hDC = 0;       // out, with PD_RETURNDC; the caller deletes it
};

// False cancels the document.
using ABORTPROC = bool (*)(HDC printer, int code);

constexpr uint32_t PD_NOSELECTION = 4, PD_NOPAGENUMS = 8, PD_RETURNDC = 0x100, PD_RETURNDEFAULT = 0x400,
                   PD_HIDEPRINTTOFILE = 0x100000;
constexpr uint32_t PDERR_NODEFAULTPRN = 0x1008;

constexpr uint32_t DM_OUT_BUFFER = 2, DM_IN_PROMPT = 4, DM_IN_BUFFER = 8;

constexpr int RC_OP_DX_OUTPUT = 0x4000;  // of RASTERCAPS

// How the functions of a document fail; they answer a positive number when they don't.
constexpr int SP_ERROR = -1, SP_APPABORT = -2, SP_USERABORT = -3, SP_OUTOFDISK = -4, SP_OUTOFMEMORY = -5;

// What the profile calls a printer: "name,driver,port".
struct PrinterEntry {
    std::string name, driver, port;

    // Blanks behind the first two commas are skipped; further commas stay in the port.
    static PrinterEntry parse(std::string_view text);
    // The one in use; without a name when there is none.
    static PrinterEntry current();
    // Until the program ends, in place of the profile's. Its name is enough; "" gives that of the profile back.
    static void choose(std::string_view text);
    std::string text() const { return name + ',' + driver + ',' + port; }
};

// Whether a port is the file itself, and whether it is that or "FILE:". All that lies on sheets in a file is in it, also
// beyond the printable area.
bool NamesFile(std::string_view port);
bool PrintsToFile(std::string_view port);

// Windows hear of a list that has changed since the last call: WM_WININICHANGE with "devices".
std::vector<std::string> PrinterNames();

bool OpenPrinter(const char* name, HANDLE* printer);
bool ClosePrinter(HANDLE printer);
// Without a mode: the size of the settings. Else the printer's defaults, or with DM_IN_BUFFER the
// given ones, which DM_IN_PROMPT lets the user change. IDOK, IDCANCEL, or -1.
int DocumentProperties(HWND owner, HANDLE printer, DEVMODE* out, const DEVMODE* in, uint32_t mode);

// It is called at the start and at the end of each page, and while a spooler takes the document.
int SetAbortProc(HDC printer, ABORTPROC procedure);
// The work of such a procedure: carries out the thread's messages, the dialog's keys too, until none is left or
// the job is cancelled. The end of the program cancels it.
void ReadMessagesWhilePrinting(HWND dialog, bool& cancelled);
int StartDoc(HDC printer, const DOCINFO* document);
int StartPage(HDC printer);
int EndPage(HDC printer);
// A document without pages leaves nothing behind.
int EndDoc(HDC printer);
int AbortDoc(HDC printer);

}

#pragma GCC visibility pop
