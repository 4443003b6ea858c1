// Procedures of the runtime's dialogs and their windows, which others find by name. Each counts on what the
// function that opens its dialog has set up.
#pragma once

#include "base/books/installedfaces.h"  // FontEnumFunc is one of them
#include "common/types.h"

namespace runtime {

#pragma GCC visibility push(default)

intptr_t AboutDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
intptr_t HistoryDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
intptr_t PLAskDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
intptr_t PLRequestDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
intptr_t HandleRemoveScriptProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
intptr_t FontDlgHookProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
intptr_t ParagraphDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
intptr_t SearchDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);

// Import and export.
intptr_t AsciiFileDlgHookProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
intptr_t AsciiFormatDlgProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
intptr_t BookFormatDlgProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);

// Of all dialogs that change the print settings.
intptr_t PrintingDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
intptr_t AbortDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
// False: the user has cancelled the job.
bool PrintAbortProc(HDC printer, int code);
// The editor of headers and footers, and the status bar during the preview.
LRESULT HeadFootWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);
LRESULT FontStatusWndProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam);

#pragma GCC visibility pop

}
