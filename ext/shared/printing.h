// Printing plain text without the runtime's pages: a text or a file as one document, or a report line
// by line. There is one job in a process. It reads the thread's messages while it prints.
//
// A setup text has up to five lines: the document's name; a face; styles ("bold,italic"); points;
// the margins left, top, right and bottom in inches.
#pragma once

#include "common/types.h"

// Besides these the functions answer 1 when they are done.
enum PrintFailure : int {
    PrintBadArgument = -20,
    PrintCancelled = -100,
    PrintNotStarted = -110,
    PrintNoPrinter = -111,
    PrintNoAbortProcedure = -112,
    PrintNoFirstPage = -113,
    PrintJobOpen = -114,
    PrintNeedsJob = -115,
    PrintNotEnded = -120,
    PrintNoFile = -140,
};

#pragma GCC visibility push(default)

int StartDocument(HWND owner, const char* setup, int choosesPrinter, int showsAbortDialog);
// Wraps its lines; one that begins with a form feed starts a page. Answers how far down it has come, in inches.
double PrintText(const char* text);
// 0: there is no job.
int EndDocument(HWND owner);

int TextToPrinter(const char* text, const char* setup, HWND owner, int showsAbortDialog);
int FileToPrinter(const char* file, const char* setup, HWND owner, int showsAbortDialog);

// OPEN, CLOSE, ABORT, INFO, PRINTLINE, NEWPAGE, SETCOLUMNS, SETFONT or SETMARGINS, and its argument.
int PrinterCommand(const char* command);

bool PrintAbortProc(HDC printer, int code);
intptr_t PrintAbortDlg(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);

#pragma GCC visibility pop
