// The dialog "Remove Extension". It only collects the files that are to go: its caller removes them.

#include "runtime/dialogs/authordialogs.h"

#include "base/store/sources.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"
#include "platform/file.h"
#include "platform/input.h"
#include "runtime/machine/plainvalues.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/filenames.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/modaldialogs.h"
#include "util/systemfolders.h"

namespace runtime {
namespace {

// Moves the names of extensions from a visible list to a hidden one, and on OK hands that hidden
// list window to the caller. Selecting a file asks the current book how it is used, which decides
// whether it may be removed and whether details can be shown. The dialog has a compact and an
// expanded size; which one it has is kept nowhere but in the visibility of one button.
constexpr int fileList = 4575, locationText = 4576, controlList = 4577, removeButton = 4578, moreButton = 4579,
              lessButton = 4580, separator = 4581, nameText = 4582, locationLabel = 4583, controlsLabel = 4584,
              removedList = 4585;
constexpr int fileTab = 20, controlTab = 100;  // dialog units
constexpr size_t longestLocation = 17, longestControlName = 20;

enum class View : bool { Compact, Expanded };

// Reads the button's own style bit, which does not depend on whether the dialog itself is on
// screen yet, as IsWindowVisible would.
View viewOf(HWND dialog) { return View((GetWindowLong(GetDlgItem(dialog, lessButton), GWL_STYLE) & WS_VISIBLE) != 0); }

void showItem(HWND dialog, int item, bool shown) { ShowWindow(GetDlgItem(dialog, item), shown ? SW_SHOW : SW_HIDE); }

// Disables the button that it hides, but does not enable the one that it shows: the callers decide
// that, since there may be no details to open.
void showView(HWND dialog, View view)
{
    const bool expanded = view == View::Expanded;
    for (const int item : {lessButton, locationLabel, locationText, controlsLabel, nameText, controlList})
        showItem(dialog, item, expanded);
    showItem(dialog, moreButton, !expanded);
    showItem(dialog, separator, false);
    enableItem(dialog, controlList, expanded);
    enableItem(dialog, expanded ? moreButton : lessButton, false);

    RECT whole, end;
    GetWindowRect(dialog, &whole);
    // The dialog is cut off at the top of a control that marks the end of the view. With the
    // dialog's top at 100 and the separator's at 340, the expanded height is 240. The separator
    // stays hidden and serves as a mark.
    GetWindowRect(GetDlgItem(dialog, expanded ? separator : locationText), &end);
    SetWindowPos(dialog, 0, 0, 0, whole.right - whole.left, end.top - whole.top, SWP_NOMOVE | SWP_NOZORDER);
}

void changeView(HWND dialog, View view)
{
    const int next = view == View::Expanded ? lessButton : moreButton;
    // The sum less one button's id is the other's: with next 4580 this is 4579. It has to be asked
    // before showView hides and disables that button; the focus then moves on to the one that
    // takes its place.
    const bool hadFocus = GetDlgCtrlID(GetFocus()) == moreButton + lessButton - next;
    enableItem(dialog, next, true);
    showView(dialog, view);
    if (hadFocus)
        SetFocus(GetDlgItem(dialog, next));
}

// The dialog ends when the list has no room.
bool addLine(HWND dialog, int list, const std::string& line)
{
    // A list box answers with a negative number when it fails. After false the dialog is ending,
    // so callers stop at once.
    if (SendDlgItemMessage(dialog, list, LB_ADDSTRING, 0, toArg(line.c_str())) >= 0)
        return true;
    raiseError(SeverityNumber, ScriptError::NoMemory);
    EndDialog(dialog, 0);
    return false;
}

void begin(HWND dialog)
{
    SendDlgItemMessage(dialog, fileList, LB_SETTABSTOPS, 1, toArg(&fileTab));
    SendDlgItemMessage(dialog, controlList, LB_SETTABSTOPS, 1, toArg(&controlTab));
    // A failed read gives noValue, and the list stays empty if that has no elements.
    const VALUE names =
        valueIn(storeGet(environment.currentBook, Property::ClassSources, &environment).value_or(toArg(noValue)));
    for (const VALUE name : elementsOf(names).value_or(std::vector<VALUE>()))
        if (!addLine(dialog, fileList, std::string(textOf(&environment, name))))
            return;
    // Nothing is selected yet, so there is nothing to remove, to show or to confirm.
    for (const int item : {removeButton, moreButton, IDOK, removedList})
        enableItem(dialog, item, false);
    showItem(dialog, removedList, false);
    showView(dialog, View::Compact);
}

// "" when none is selected.
std::string selectedFile(HWND dialog)
{
    const auto line = WPARAM(SendDlgItemMessage(dialog, fileList, LB_GETCURSEL, 0, 0));
    // With no selection the line is LB_ERR, the length comes back negative and is raised to 0. The
    // string has room for the end mark that LB_GETTEXT writes after the text.
    std::string name(size_t(std::max<LRESULT>(SendDlgItemMessage(dialog, fileList, LB_GETTEXTLEN, line, 0), 0)), '\0');
    SendDlgItemMessage(dialog, fileList, LB_GETTEXT, line, toArg(name.data()));
    return name;
}

std::string locationOf(const std::string& name)
{
    char path[MAX_PATH + 1] = "";
    if (!FileInWinPath(name.c_str(), nullptr, path))
        return "";
    std::string folder = SplitPath(path).folder;
    if (folder.size() <= longestLocation)
        return folder;
    // Without its last backslash the path's last folder counts as a name:
    // "C:\Programs\Tools\Extensions\" becomes "C:\...\Extensions".
    folder.pop_back();
    return folder.substr(0, 1) + ":\\...\\" + SplitPath(folder).name;
}

void showDetails(HWND dialog, const std::string& name, const SourceUse& use)
{
    SetDlgItemText(dialog, locationText, locationOf(name).c_str());
    SetDlgItemText(dialog, nameText, name.c_str());
    SendDlgItemMessage(dialog, controlList, LB_RESETCONTENT, 0, 0);
    if (!addLine(dialog, controlList, "Control                  Reference Count"))
        return;
    // Names are cut to 20 characters so that the count after the tab stays in its column.
    for (const SourceUse::Class& used : use.classes)
        if (!addLine(dialog, controlList, Format("%s\t%lu", used.name.substr(0, longestControlName), used.objects)))
            return;
    // The button that leads out of the present view is enabled; the view itself stays as it is.
    enableItem(dialog, viewOf(dialog) == View::Expanded ? lessButton : moreButton, true);
}

void showSelected(HWND dialog)
{
    const SourceRecord source{.kind = SourceKind::Library, .name = selectedFile(dialog), .path = selectedFile(dialog)};
    SourceUse use;
    // With no selection, or when the book does not answer, the dialog is left as it was.
    if (source.name.empty() || !storeSend(environment.currentBook, StoreMessage::GetClassSourceUse, &source, &use))
        return;
    enableItem(dialog, removeButton, use.mayRemove);
    // Files set aside earlier keep OK enabled, whatever is selected now.
    enableItem(dialog, IDOK, SendDlgItemMessage(dialog, removedList, LB_GETCOUNT, 0, 0) > 0);
    if (use.loaded)
        return showDetails(dialog, source.name, use);
    // For a source that is not loaded there are no details, so an expanded dialog shrinks and
    // cannot be opened again until another file is selected.
    showView(dialog, View::Compact);
    enableItem(dialog, moreButton, false);
}

void removeSelected(HWND dialog)
{
    // The name goes into the hidden list before it leaves the visible one, so a lack of room loses
    // no file.
    if (const std::string name = selectedFile(dialog); name.empty() || !addLine(dialog, removedList, name))
        return;
    SendDlgItemMessage(dialog, fileList, LB_DELETESTRING,
                       WPARAM(SendDlgItemMessage(dialog, fileList, LB_GETCURSEL, 0, 0)), 0);
    SetDlgItemText(dialog, locationText, "");
    SetDlgItemText(dialog, nameText, "");
    SendDlgItemMessage(dialog, controlList, LB_RESETCONTENT, 0, 0);
    enableItem(dialog, IDOK, true);
    // The focus leaves the remove button before that is disabled, as a disabled control would hold
    // on to it and keep the keyboard from working. OK also becomes the button for Enter.
    SetFocus(GetDlgItem(dialog, IDOK));
    SendMessage(dialog, DM_SETDEFID, IDOK, 0);
    for (const int item : {removeButton, moreButton, lessButton})
        enableItem(dialog, item, false);
}

}

intptr_t DeinstallDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    RemovalResult* const result = dataOf<RemovalResult>(dialog, message, lParam);
    if (message == WM_INITDIALOG)
        begin(dialog);
    if (message != WM_COMMAND)
        return message == WM_INITDIALOG;
    const int item = LOWORD(wParam);
    if (item == IDOK || item == IDCANCEL) {
        result->confirmed = item == IDOK;
        // Ending the dialog destroys its child windows, so the list must be detached before
        // EndDialog. From here on the caller is responsible for it.
        if (item == IDOK)
            SetParent(result->filesToRemove = GetDlgItem(dialog, removedList), 0);
        // The result is 1 for Cancel too, and 0 when a list had no room; the confirmed field tells
        // OK from Cancel.
        EndDialog(dialog, 1);
    } else if (item == moreButton || item == lessButton) {
        changeView(dialog, item == moreButton ? View::Expanded : View::Compact);
    } else if (item == removeButton) {
        removeSelected(dialog);
    } else if (item == fileList && HIWORD(wParam) == LBN_SELCHANGE) {
        showSelected(dialog);
    }
    return 1;
}

}
