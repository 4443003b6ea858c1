// VLDLG: the dialogs for files, colours and fonts with texts as their answers, and the sorting of lists. Any text
// may be null; texts come back as results (util/resultblocks.h). A dialog that is cancelled answers -1.
#pragma once

#include "util/resultblocks.h"

#pragma GCC visibility push(default)

// The path of one file; or the folder and the names of several, as items, or for the second as lines. That one
// answers -2 when it is cancelled. Commas or line ends part the names and patterns of the filter.
OSSTRING32 getFileListDlg(const char* title, const char* name, const char* folder, const char* filter, int filterIndex);
OSSTRING32 openMultiFileDlg(const char* title, const char* name, const char* folder, const char* filter,
                            int filterIndex);
// The filter that was chosen last in the window's process, or -1.
int getFileListDlgFilterIndex(HWND window);

// "red,green,blue"
OSSTRING32 ColorPaletteDlg(int red, int green, int blue);
OSSTRING32 ChooseColorDlg(int red, int green, int blue);
// The 16 colours that both dialogs keep for the user, a line for each.
OSSTRING32 GetCustomColors();
// From 1 on. Answers 1; -1 no such place; -2 the last colour is not whole; -3 there is text left over.
int SetCustomColors(int first, const char* colours);

// "Arial,12,255,0,0,Bold,Italic" both ways; -3 for a description of another form.
OSSTRING32 ChooseFontDlg(const char* description, const char* options);

// -2 for more than 5000.
OSSTRING32 SortList(const char* list);
OSSTRING32 SortTextlines(const char* lines);
OSSTRING32 listToTextline(const char* list);
OSSTRING32 TextlineToList(const char* lines);

#pragma GCC visibility pop
