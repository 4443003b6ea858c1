// The dialog "Bound System Books". The book is changed only after OK.

#include "base/objfile/objfile.h"
#include "base/store/sources.h"
#include "base/tables/storemessage.h"
#include "base/value/stack.h"
#include "pcode/property.h"
#include "platform/file.h"
#include "platform/input.h"
#include "runtime/books/systembooks.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/filedialogs.h"
#include "runtime/viewers/modaldialogs.h"
#include "util/help.h"
#include "util/language.h"
#include "util/paths.h"

namespace runtime {
namespace {

constexpr uint16_t boundBooksDialog = 10540, browseHelp = 1132;
constexpr int removeButton = 4590, browseButton = 4591, bookList = 4593;

// Full paths, by line of the list.
using Paths = std::vector<std::string>;

bool holds(const Paths& paths, const std::string& path)
{
    return std::ranges::any_of(paths, [&](const std::string& other) { return lstrcmpi(other, path) == 0; });
}

Paths boundBooksOf(VALUE book)
{
    Paths paths;
    const std::optional<ARG> list = storeGet(book, Property::ClassSources, &environment);
    if (!list || kindOf(valueIn(*list)) != KindStack)
        return paths;
    for (uint32_t index = 0; index < STACKgetSize(&environment, valueIn(*list)); index++) {
        VALUE element;
        STACKelement(&environment, &element, valueIn(*list), index);
        const std::string name(textOf(&environment, element));
        char found[MAX_PATH + 1] = "";
        paths.push_back(BRIS_SearchPath(nullptr, name.c_str(), found, sizeof found, 0) ? GetLongPathName(found) : name);
    }
    return paths;
}

void addLine(HWND dialog, const std::string& path)
{
    SendDlgItemMessage(dialog, bookList, LB_ADDSTRING, 0, toArg(SplitPath(path).name.c_str()));
}

void removeSelected(HWND dialog, Paths& paths)
{
    const LRESULT line = SendDlgItemMessage(dialog, bookList, LB_GETCURSEL, 0, 0);
    if (line == LB_ERR)
        return;
    SendDlgItemMessage(dialog, bookList, LB_DELETESTRING, WPARAM(line), 0);
    paths.erase(paths.begin() + line);
    SetFocus(GetDlgItem(dialog, IDOK));
    EnableWindow(GetDlgItem(dialog, removeButton), false);
}

void browse(HWND dialog, Paths& paths)
{
    const HelpContextKept help;
    CxtHelpSetContext(HelpContext::ofOpenDialog, browseHelp);
    const std::optional<std::string> path =
        runOpenFileDialog(runtimeText(RuntimeText::AddSystemBookTitle).c_str(), RuntimeText::SystemBookPattern,
                          RuntimeText::SystemBookFilter);
    if (!path || holds(paths, *path))
        return;
    if (!ask(ObjBookVersion, path->c_str())) {
        MessageBox(dialog, runtimeText(RuntimeText::NotASystemBook, {*path}).c_str(),
                   runtimeText(RuntimeText::ErrorTitle).c_str(), MB_ICONASTERISK);
        return;
    }
    paths.push_back(*path);
    addLine(dialog, *path);
}

intptr_t boundBooksDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        SetWindowLong(dialog, DWL_USER, lParam);
        for (const std::string& path : *pointerIn<Paths>(lParam))
            addLine(dialog, path);
        EnableWindow(GetDlgItem(dialog, removeButton), false);
        return 1;
    }
    if (message != WM_COMMAND)
        return 0;
    Paths& paths = *pointerIn<Paths>(GetWindowLong(dialog, DWL_USER));
    const int item = LOWORD(wParam), notice = HIWORD(wParam);
    if (item == IDOK || item == IDCANCEL)
        EndDialog(dialog, item);
    else if (item == browseButton)
        browse(dialog, paths);
    else if (item == removeButton || (item == bookList && notice == LBN_DBLCLK))
        removeSelected(dialog, paths);
    else if (item == bookList && notice == LBN_SELCHANGE)
        EnableWindow(GetDlgItem(dialog, removeButton), true);
    return 1;
}

void tellBookOfEach(StoreMessage message, const Paths& paths, const Paths& except)
{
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
    storeSend(mainViewer().bookRef, StoreMessage::DiscardUndoLogs);
    const Paths before = boundBooksOf(environment.currentBook);
    Paths after = before;
    const uint16_t button = RuntimeDialogBox(mainViewer().hwndFrame, boundBooksDialogProc, 0, boundBooksDialog,
                                             GetRuntimeLocalizedDLL(), toArg(&after));
    if (button == dialogFailed)
        return raiseError(SeverityNumber, ScriptError::NoMemory), false;
    if (button == IDOK) {
        tellBookOfEach(StoreMessage::UnlinkClassSource, before, after);
        tellBookOfEach(StoreMessage::LinkClassSource, after, before);
    }
    return true;
}

}
