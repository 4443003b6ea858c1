// The dialogs behind commands of the menus. Each does what the user asks for in it; failures are script errors.
#pragma once

#include "base/model/arguments.h"

namespace runtime {

struct VIEWER;

enum class TextTransfer { Import, Export };
enum class PrintKind { Pages = 1, Report = 2 };
// The numbers of their templates.
enum class SearchKind : uint16_t { Find = 737, Replace = 754 };

#pragma GCC visibility push(default)

void runAboutDialog(HWND owner);
// For the current viewer.
void runHistoryDialog();
void SearchDialog(HWND owner, SearchKind kind);
// False: cancelled or failed.
bool ImportExportTextCommand(HWND owner, TextTransfer direction);

// The printer and the settings that are chosen take the place of those before.
void runPrintSetupCommand(HWND owner);
bool PrintCommand(VIEWER& viewer, PrintKind kind);

// For an object, by its reference; with emptyValue for the text that has the focus, or else the selection.
void runCharacterDialogFor(HWND owner, CDBID instance, VALUE target);
void ParagraphDialogFor(HWND owner, CDBID instance, VALUE target);

#pragma GCC visibility pop

}
