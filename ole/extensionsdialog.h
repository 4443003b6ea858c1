// The dialog in which an author chooses the extensions of a book.
#pragma once

#include "common/types.h"

#include <vector>

namespace base {
struct SourceRecord;
}

#pragma GCC visibility push(default)

// IDOK, IDCANCEL, or -1 when there was no dialog. Only with IDOK is the list changed; its system books stay. The
// owner is a viewer's frame, which is asked how many objects an extension has.
int OLEAddExtensionsDialogBox(HWND owner, std::vector<SourceRecord>* sources);
intptr_t OLEAddExtensionsDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);
intptr_t DetailsDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam);

#pragma GCC visibility pop
