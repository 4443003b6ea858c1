// The dialog "Bound System Books". The book is changed only after OK.

#include "runtime/books/systembooks.h"

#include "base/objfile/objfile.h"
#include "base/store/sources.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"
#include "platform/desktoppath.h"
#include "platform/file.h"
#include "platform/input.h"
#include "runtime/machine/plainvalues.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/filedialogs.h"
#include "runtime/viewers/modaldialogs.h"
#include "util/help.h"
#include "util/paths.h"

namespace runtime {
namespace {

// Lets the user edit the list of system books that the main viewer's book is bound to. The dialog
// works on a copy of the paths, and afterwards SysBooksDialogRun compares it with the list from
// before and tells the store only the differences. While the dialog is open, the number of a line
// in the list box is also the index of its path, so each change has to be made to both.
constexpr uint16_t boundBooksTemplate = 10540, browseHelp = 1132;
constexpr int removeButton = 4590, browseButton = 4591, bookList = 4593;

// Full paths, by line of the list.
using Paths = std::vector<std::string>;

bool holds(const Paths& paths, const std::string& path)
{
    // Upper and lower case count as the same, so a file spelled in two ways isn't listed twice.
    return std::ranges::any_of(paths, [&](const std::string& other) { return lstrcmpi(other, path) == 0; });
}

Paths boundBooks()
{
    Paths paths;
    // When the sources can't be read, noValue stands in for them, and a value that has no elements
    // gives an empty list.
    const VALUE sources =
        valueIn(storeGet(mainViewer().bookRef, Property::ClassSources, &environment).value_or(toArg(noValue)));
    for (const VALUE source : elementsOf(sources).value_or(std::vector<VALUE>())) {
        const std::string name(textOf(&environment, source));
        char found[MAX_PATH + 1] = "";
        // A book that the search doesn't find keeps the name the source has, so that it still
        // appears and can be removed.
        paths.push_back(BRIS_SearchPath(nullptr, name.c_str(), found, sizeof found, 0) ? GetLongPathName(found) : name);
    }
    return paths;
}

void addLine(HWND dialog, const std::string& path)
{
    // The line shows the file name alone. It must land at the end, as its path does in Paths; a
    // list box that sorts would break the match of line and index.
    SendDlgItemMessage(dialog, bookList, LB_ADDSTRING, 0, toArg(SplitPath(path).name.c_str()));
}

void removeSelected(HWND dialog, Paths& paths)
{
    // No line is selected when, for example, an empty part of the list was double-clicked.
    const LRESULT line = SendDlgItemMessage(dialog, bookList, LB_GETCURSEL, 0, 0);
    if (line == LB_ERR)
        return;
    SendDlgItemMessage(dialog, bookList, LB_DELETESTRING, WPARAM(line), 0);
    paths.erase(paths.begin() + line);
    // The focus leaves the remove button before that is disabled. After the deletion no line is
    // selected, so there is nothing to remove until the next choice.
    SetFocus(GetDlgItem(dialog, IDOK));
    enableItem(dialog, removeButton, false);
}

void browse(HWND dialog, Paths& paths)
{
    const HelpContextKept help;
    CxtHelpSetContext(HelpContext::ofOpenDialog, browseHelp);
    const std::optional<std::string> path =
        runOpenFileDialog(runtimeText(RuntimeText::AddSystemBookTitle).c_str(), RuntimeText::SystemBookPattern,
                          RuntimeText::SystemBookFilter);
    // A cancelled choice and a book already in the list both end here without a message.
    if (!path || holds(paths, *path))
        return;
    // The version serves as the test: a file that gives none is named in a message and not added.
    if (!ask(ObjBookVersion, path->c_str())) {
        MessageBox(dialog, runtimeText(RuntimeText::NotASystemBook, {DesktopPath(*path)}).c_str(),
                   runtimeText(RuntimeText::ErrorTitle).c_str(), MB_ICONASTERISK);
        return;
    }
    paths.push_back(*path);
    addLine(dialog, *path);
}

intptr_t boundBooksDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    Paths* const paths = dataOf<Paths>(dialog, message, lParam);
    if (message == WM_INITDIALOG) {
        for (const std::string& path : *paths)
            addLine(dialog, path);
        enableItem(dialog, removeButton, false);
    }
    if (message != WM_COMMAND)
        return message == WM_INITDIALOG;
    const int item = LOWORD(wParam), notice = HIWORD(wParam);
    if (item == IDOK || item == IDCANCEL)
        EndDialog(dialog, item);
    else if (item == browseButton)
        browse(dialog, *paths);
    else if (item == removeButton || (item == bookList && notice == LBN_DBLCLK))
        removeSelected(dialog, *paths);
    else if (item == bookList && notice == LBN_SELCHANGE)
        enableItem(dialog, removeButton, true);
    return 1;
}

void tellBookOfEach(StoreMessage message, const Paths& paths, const Paths& except)
{
    // With A and B before and B and C after, the first call unlinks A and the second links C,
    // while B gets no message. A book removed and added again in one run of the dialog therefore
    // stays untouched.
    for (const std::string& path : paths) {
        SourceDescription source;
        source.file = path.c_str();
        source.kind = SourceKind::SystemBook;
        if (!holds(except, path))
            storeSend(mainViewer().bookRef, message, &source, mainViewer().instance);
    }
}

}

bool SysBooksDialogRun()
{
    // This is sent before the dialog opens, so it takes effect even if the user cancels.
    storeSend(mainViewer().bookRef, StoreMessage::DiscardUndoLogs);
    const Paths before = boundBooks();
    Paths after = before;
    const uint16_t button = runDialog(mainViewer().hwndFrame, boundBooksDialogProc, boundBooksTemplate, &after);
    // False is only for a dialog that couldn't be run. Cancel skips the messages below and still
    // gives true.
    if (button == dialogFailed)
        return raiseError(SeverityNumber, ScriptError::NoMemory), false;
    if (button == IDOK) {
        tellBookOfEach(StoreMessage::UnlinkClassSource, before, after);
        tellBookOfEach(StoreMessage::LinkClassSource, after, before);
    }
    return true;
}

}
