// The dialogs around a save for CD-ROM: its options, the book's cache file, and the window that shows its progress.

#include "runtime/dialogs/authordialogs.h"

#include "base/books/check.h"
#include "pcode/property.h"
#include "platform/commondialogs.h"
#include "platform/desktoppath.h"
#include "platform/file.h"
#include "platform/font.h"
#include "platform/input.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/modaldialogs.h"
#include "util/ellipsis.h"
#include "util/help.h"
#include "util/language.h"

namespace runtime {

// Serves the dialogs around an optimized save. The hook of the save dialog carries the user's
// choices into state and programChoice when he accepts the file, and opens the options, which read
// and write two properties of the current viewer's book. The status procedure shows path, cache
// kind, cache type and progress as messages bring them, and answers through SaveProgress whether
// the user has cancelled. The options use that same procedure with another template while the
// cache sizes are worked out.
ProgramChoice programChoice = ProgramChoice::NotOffered;

namespace {

constexpr uint16_t optionsTemplate = 764, sizesTemplate = 766;
// Of the save dialogs.
constexpr int optimizeBox = 100, optionsButton = 101, bits16Button = 102, bits32Button = 103;
// Of the options: the first of three each, in the order of the properties' values.
constexpr int choiceCount = 3;
// Each group takes consecutive numbers: 101 to 103 for when to build, 105 to 107 for the type, 108
// to 110 for the sizes. Numbers repeat between the dialogs, so 101 means something only together
// with its dialog.
constexpr int neverButton = 101, minimalButton = 105, minimalSize = 108, sizesButton = 111;
// Of the status window.
constexpr int pathEdit = 101, kindLabel = 103, typeLabel = 105, passLabel = 111, passesLabel = 113, percentLabel = 115;

// These names and the ones below are indexed by the number that comes with the message, so their
// order is part of the protocol.
constexpr RuntimeText kindNames[choiceCount] = {RuntimeText::CacheNever, RuntimeText::CacheTemporary,
                                                RuntimeText::CachePermanent};
constexpr RuntimeText typeNames[choiceCount] = {RuntimeText::CacheMinimal, RuntimeText::CachePreferred,
                                                RuntimeText::CacheExtended};

ProgramChoice programChoiceIn(HWND dialog)
{
    // A dialog without this button doesn't offer the choice at all, which is different from
    // offering it with neither button checked.
    if (!GetDlgItem(dialog, bits16Button))
        return ProgramChoice::NotOffered;
    if (IsDlgButtonChecked(dialog, bits16Button))
        return ProgramChoice::Bits16;
    return IsDlgButtonChecked(dialog, bits32Button) ? ProgramChoice::Bits32 : ProgramChoice::Neither;
}

void showChoice(HWND dialog, int firstButton, Property property)
{
    // A property that can't be read shows as the first choice, and a value too large as the last:
    // 5 in the group from 101 checks 103.
    const ARG choice = quietlyGet(currentViewer().bookRef, property).value_or(0);
    CheckRadioButton(dialog, firstButton, firstButton + choiceCount - 1,
                     firstButton + std::min(int(choice), choiceCount - 1));
}

bool takeChoice(HWND dialog, int firstButton, Property property)
{
    int choice = 0;
    // The last button isn't tested: it is what remains when the first two are off. With 106
    // checked in the group from 105 the result is 1.
    while (choice < choiceCount - 1 && !IsDlgButtonChecked(dialog, firstButton + choice))
        choice++;
    return storeSet(currentViewer().bookRef, property, choice).has_value();
}

void enableTypes(HWND dialog)
{
    // The type means nothing without a cache file. The disabled buttons keep their marks, so OK
    // still stores the type that they show.
    for (const int item : {minimalButton, minimalButton + 1, minimalButton + 2, sizesButton})
        enableItem(dialog, item, !IsDlgButtonChecked(dialog, neverButton));
}

void showSizes(HWND dialog)
{
    // The store gets this window to report to while it works out the sizes; it exists only for
    // that one request.
    const HWND status =
        CreateDialogParam(GetRuntimeLocalizedDLL(), sizesTemplate, dialog, OptimizedSaveStatusDialogProc, 0);
    if (!status)
        return complain(Status::NoDrawingMemory, MB_ICONHAND);
    uint32_t bytes[choiceCount] = {};
    // If the request fails, the labels stay as they were. The size always goes up to the next
    // kilobyte: 2047 bytes show as 2K, 2048 as 3K and 0 as 1K.
    if (quietlyGet(currentViewer().bookRef, Property::CacheFileSizes, status, bytes))
        for (int type = 0; type < choiceCount; type++)
            SetDlgItemText(dialog, minimalSize + type, Format("(%uK)", bytes[type] / 1024 + 1).c_str());
    DestroyWindow(status);
    // Paints the frame at once where the window has covered it, without waiting for the next
    // messages.
    UpdateWindow(currentViewer().hwndFrame);
}

void showPath(HWND dialog, const char* file)
{
    const HWND edit = GetDlgItem(dialog, pathEdit);
    RECT inside;
    GetClientRect(edit, &inside);
    const HDC context = GetDC(edit);
    // The path is shortened to the width of the field in pixels, so it must be measured in the
    // field's own font, and the DC has to live until the shortening is done.
    SelectObject(context, HFONT(SendMessage(edit, WM_GETFONT, 0, 0)));
    const std::string known = GetLongPathName(file), path = known.empty() ? file : known;
    const auto shortened = util::shortenedPath(path, size_t(inside.right), {.keepFileName = true}, [&](auto text) {
        SIZE extent;
        GetTextExtentPoint32(context, text.data(), int(text.size()), &extent);
        return size_t(extent.cx);
    });
    ReleaseDC(edit, context);
    // If no shortened form is found, the full path goes in.
    SetWindowText(edit, DesktopPath(shortened.value_or(path)).c_str());
    SendMessage(edit, EM_SETSEL, 0, -1);
    // A window that is still hidden appears with its first path.
    ShowWindow(dialog, SW_SHOW);
}

void showName(HWND dialog, int label, std::span<const RuntimeText> names, LPARAM choice)
{
    // The cast turns a negative number into a huge one, so this one test catches both ends. An
    // unknown number leaves the label alone.
    if (size_t(choice) < names.size())
        SetDlgItemText(dialog, label, runtimeText(names[size_t(choice)]).c_str());
}

void showNumber(HWND dialog, int label, uint16_t number)
{
    // Progress comes often and mostly with the same numbers; a label that doesn't change isn't
    // redrawn.
    if (const std::string text = std::to_string(number); text != GetDlgItemText(dialog, label))
        SetDlgItemText(dialog, label, text.c_str());
}

}

intptr_t CDROMSaveAsHook(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        CheckDlgButton(dialog, optimizeBox, state.optimizedSave);
        enableItem(dialog, optionsButton, state.optimizedSave);
        // Without an earlier choice of 32 bits the 16-bit button is checked, also after NotOffered
        // and Neither.
        CheckDlgButton(dialog, bits16Button, programChoice != ProgramChoice::Bits32);
        CheckDlgButton(dialog, bits32Button, programChoice == ProgramChoice::Bits32);
        return 1;
    }
    const int notice = message == WM_NOTIFY ? pointerIn<OFNOTIFY>(lParam)->hdr.code : 0;
    if (notice == CDN_HELP)
        CxtHelpShowHelp(dialog);
    // Only here are the choices kept, so a cancelled save dialog leaves the earlier ones. The hook
    // then returns 0, which lets the dialog accept the file.
    if (notice == CDN_FILEOK) {
        state.optimizedSave = IsDlgButtonChecked(dialog, optimizeBox);
        programChoice = programChoiceIn(dialog);
    }
    switch (message == WM_COMMAND ? LOWORD(wParam) : 0) {
    case optimizeBox:
        enableItem(dialog, optionsButton, IsDlgButtonChecked(dialog, optimizeBox));
        return 1;
    case optionsButton:
        // The options write to the book at their own OK, whether or not the save dialog is
        // accepted later.
        runDialog(dialog, CacheFileOptionsDialogProc, optionsTemplate, nullptr);
        return 1;
    default:
        return 0;
    }
}

intptr_t CacheFileOptionsDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM)
{
    if (message == WM_INITDIALOG) {
        showChoice(dialog, neverButton, Property::BuildCacheFile);
        showChoice(dialog, minimalButton, Property::CacheFileType);
        enableTypes(dialog);
        return 1;
    }
    if (message != WM_COMMAND)
        return 0;
    const int item = LOWORD(wParam);
    // If the first property can't be stored, the second isn't tried. The dialog closes either way,
    // with 0 as after Cancel.
    if (item == IDOK)
        EndDialog(dialog,
                  takeChoice(dialog, neverButton, Property::BuildCacheFile)
                      && takeChoice(dialog, minimalButton, Property::CacheFileType));
    else if (item == IDCANCEL)
        EndDialog(dialog, 0);
    else if (item == sizesButton)
        showSizes(dialog);
    else if (item >= neverButton && item < neverButton + choiceCount)
        enableTypes(dialog);
    return 1;
}

// The dialog's own slot tells whether the user has cancelled.
intptr_t OptimizedSaveStatusDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    switch (message) {
    case WM_INITDIALOG:
        SetWindowLong(dialog, DWL_USER, 0);
        // Because the focus is set here, the procedure returns 0, or the dialog manager would set
        // its own.
        SetFocus(GetDlgItem(dialog, pathEdit));
        return 0;
    case WM_COMMAND:
        if (LOWORD(wParam) == IDCANCEL)
            SetWindowLong(dialog, DWL_USER, 1);
        return 1;
    case SAVE_TELLS_PATH:
        showPath(dialog, pointerIn<const char>(lParam));
        return 1;
    case SAVE_TELLS_CACHE_KIND:
        showName(dialog, kindLabel, kindNames, lParam);
        return 1;
    case SAVE_TELLS_CACHE_TYPE:
        showName(dialog, typeLabel, typeNames, lParam);
        return 1;
    case SAVE_TELLS_PROGRESS:
        showNumber(dialog, passLabel, pointerIn<SaveProgress>(lParam)->phase);
        showNumber(dialog, passesLabel, pointerIn<SaveProgress>(lParam)->phases);
        showNumber(dialog, percentLabel, pointerIn<SaveProgress>(lParam)->percent);
        [[fallthrough]];
    case SAVE_ASKS_CANCELLED:
        // A progress report falls through to here, so it brings the answer back too; both messages
        // must therefore point to a SaveProgress. Once set, the mark stays until the window is
        // created anew.
        pointerIn<SaveProgress>(lParam)->cancelled = uint16_t(GetWindowLong(dialog, DWL_USER));
        return 1;
    default:
        return 0;
    }
}

}
