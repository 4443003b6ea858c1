// The dialogs "Find" and "Replace". Each press of Find runs the search to its next match;
// texts, options and the dialog's place stay for the next time.

#include "runtime/dialogs/commanddialogs.h"

#include "base/tables/classkinds.h"
#include "base/text/replacement.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "platform/input.h"
#include "platform/monitor.h"
#include "runtime/dialogs/procedures.h"
#include "runtime/printing/printreport.h"
#include "runtime/search/search.h"
#include "runtime/search/searchmatch.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/modaldialogs.h"

namespace runtime {
namespace {

// Runs the search dialogs on settings that scripts share. SearchDialogProc passes messages to a
// Search object, which fills the controls from searchState, copies them back at each press of Find
// and then calls SearchRun. A changed text or option sets a mark, and the next press begins a new
// search at the reader's place instead of going on after the last match. Replace works on the
// selection that a match has left in the focused field, then tells the search where to continue.
// While a run is under way, commands are turned away.
constexpr int findText = 3506, replaceText = 3507, findButton = 3503, replaceButton = 3504;
constexpr int wholeWordBox = 3501, matchCaseBox = 3502, thisPageBox = 3509, recordsOnlyBox = 3508,
              noBackgroundBox = 3513;
constexpr int recordFieldList = 3512;
// Limits both edit fields, and cuts a longer pattern that a script may have set: of 300 bytes 255
// are shown, and the next Find writes those 255 back to the shared state.
constexpr WPARAM longestText = 255;

std::string lastReplacement;
// Without a value until the dialog has been closed once; begin then leaves the window where it was
// created.
std::optional<POINT> lastPlace;

bool isFieldFocused() { return isField(currentViewer().focus.objectClass); }

// A field of the background can't be changed from its pages.
bool mayEditFocus()
{
    const VIEWER& viewer = currentViewer();
    const FocusInfo& focus = viewer.focus;
    // Just the class Field is refused on the background. A record field also lies there, but its
    // text belongs to the page and may be replaced.
    return !focus.textLocked
        && !(focus.objectClass == ObjectClass::Field && focus.layerClass == ObjectClass::Background && viewer.onPage);
}

// A record field of the current background in which the reader can work.
bool IsListedRecordField(uint32_t id)
{
    // The lookup is confined to the current background. A property that can't be read counts as 0,
    // so a doubtful field is left out of the list.
    const Reference field = findGraphic(currentViewer().bkgndRef, ObjectClass::RecordField, ObjectBy::Id, id);
    return field && quietlyGet(*field, Property::Visible).value_or(0)
        && quietlyGet(*field, Property::Enabled).value_or(0);
}

void fillRecordFieldList(HWND list)
{
    // Each line carries its field's id as item data, set at the index that LB_ADDSTRING returns,
    // because a sorted list may put the line anywhere. readOptions collects the ids from there.
    if (const auto fields = CollectReportFields())
        for (const ReportField& field : *fields)
            if (IsListedRecordField(field.id))
                SendMessage(list, LB_SETITEMDATA,
                            WPARAM(SendMessage(list, LB_ADDSTRING, 0, toArg(field.name().c_str()))), field.id);
    ResetScriptError();  // a background may have none
}

// Lives for one showing of the dialog. begin has to run first, since the other methods reach the
// controls through the window that it stores.
class Search {
public:
    void begin(HWND dialog);
    void command(int id, int code);
    // Can switch the button off but not on: while another application was in front, the field with
    // the match may have lost the focus.
    void activated() const { enable(replaceButton, isEnabled(replaceButton) && isFieldFocused()); }

private:
    HWND item(int id) const { return GetDlgItem(dialog_, id); }
    bool isChecked(int id) const { return IsDlgButtonChecked(dialog_, id); }
    bool isEnabled(int id) const { return IsWindowEnabled(item(id)); }
    void enable(int id, bool enabled) const { enableItem(dialog_, id, enabled); }

    void listRecordFields() const;
    void followOptions() const;
    void toggle(int box);
    void startOver();
    void readOptions();
    void find();
    void uncoverMatch() const;
    void replace() const;
    void close() const;

    HWND dialog_ = 0;
    // Set when the next press of Find has to begin anew; readOptions takes it back.
    bool optionsChanged_ = false;
    bool noBackground_ = false;  // as the user has set it, whatever recordsOnlyBox makes of it
};

void Search::begin(HWND dialog)
{
    dialog_ = dialog;
    if (lastPlace)
        SetWindowPos(dialog, 0, lastPlace->x, lastPlace->y, 0, 0, SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
    SendMessage(item(findText), EM_LIMITTEXT, longestText, 0);
    SendMessage(item(replaceText), EM_LIMITTEXT, longestText, 0);
    SetWindowText(item(findText), searchState.pattern.substr(0, longestText).c_str());
    SetWindowText(item(replaceText), lastReplacement.c_str());
    CheckDlgButton(dialog, wholeWordBox, searchState.wholeWord);
    CheckDlgButton(dialog, matchCaseBox, searchState.matchCase);

    const bool onPage = currentViewer().onPage;
    // Record fields and single pages are choices for a reader on a page. While the background is
    // edited, recordsOnly is cleared in the shared state itself, but thisPageOnly just in its box,
    // until the next Find reads it.
    searchState.recordsOnly = searchState.recordsOnly && onPage;
    searchState.recordIds.clear();
    // Kept apart from the check box, which followOptions may tick for a reason of its own.
    noBackground_ = onPage && !searchState.withBackground;
    CheckDlgButton(dialog, thisPageBox, onPage && searchState.thisPageOnly);
    enable(thisPageBox, onPage);
    CheckDlgButton(dialog, recordsOnlyBox, searchState.recordsOnly);
    listRecordFields();
    startOver();

    searchState.noRepeat = true;
    SearchBegin();
    // startOver has just set this mark, but the search has begun here already; without the reset
    // the first press of Find would begin it once more.
    optionsChanged_ = false;
}

void Search::listRecordFields() const
{
    const HWND list = item(recordFieldList);
    SendMessage(list, LB_RESETCONTENT, 0, 0);
    if (currentViewer().onPage)
        fillRecordFieldList(list);
    SendMessage(list, LB_SETCARETINDEX, 0, 0);
    // With no record field to choose the option would find nothing, so it is dropped before the
    // other controls are brought into line.
    if (SendMessage(list, LB_GETCOUNT, 0, 0) == 0)
        CheckDlgButton(dialog_, recordsOnlyBox, false);
    followOptions();
}

// Searching record fields alone and leaving out the background are one choice or the other.
void Search::followOptions() const
{
    const bool records = isChecked(recordsOnlyBox);
    enable(recordFieldList, records);
    // With record fields alone, the box shows a tick and is greyed. Once that option is off, it
    // shows the user's own choice again.
    CheckDlgButton(dialog_, noBackgroundBox, records || noBackground_);
    enable(noBackgroundBox, !records && currentViewer().onPage);
    // A ticked box stays enabled, or the user couldn't get out of the option. An empty one needs
    // at least one listed field and a background that isn't left out.
    enable(recordsOnlyBox, records || (!noBackground_ && SendMessage(item(recordFieldList), LB_GETCOUNT, 0, 0) > 0));
}

void Search::toggle(int box)
{
    CheckDlgButton(dialog_, box, !isChecked(box));
    if (box == noBackgroundBox)
        noBackground_ = isChecked(box);
    // Index -1 addresses all lines of a list with multiple selection. Clearing them keeps fields
    // picked earlier from being passed on with an option that is off.
    if (!isChecked(recordsOnlyBox))
        SendMessage(item(recordFieldList), LB_SETSEL, false, -1);
    followOptions();
    optionsChanged_ = true;
}

// The buttons as they are before a first match.
void Search::startOver()
{
    // Takes back the caption "Find Next", which a match has put there.
    SetWindowText(item(findButton), runtimeText(RuntimeText::Find).c_str());
    enable(findButton, !GetWindowText(item(findText)).empty());
    enable(replaceButton, false);
    optionsChanged_ = true;
}

void Search::readOptions()
{
    searchState.pattern = GetWindowText(item(findText));
    lastReplacement = GetWindowText(item(replaceText));
    searchState.wholeWord = isChecked(wholeWordBox);
    searchState.matchCase = isChecked(matchCaseBox);
    searchState.thisPageOnly = isChecked(thisPageBox);
    searchState.recordsOnly = isChecked(recordsOnlyBox);
    searchState.withBackground = !isChecked(noBackgroundBox);
    searchState.recordIds.clear();
    const HWND list = item(recordFieldList);
    for (WPARAM line = 0; LRESULT(line) < SendMessage(list, LB_GETCOUNT, 0, 0); line++)
        if (SendMessage(list, LB_GETSEL, line, 0))
            searchState.recordIds.push_back(uint32_t(SendMessage(list, LB_GETITEMDATA, line, 0)));
    // Without a change nothing is begun, and the run goes on from where the last match ended.
    // exchange clears the mark in the same step, so one change causes one new beginning.
    if (std::exchange(optionsChanged_, false)) {
        searchState.noRepeat = true;
        SearchBegin();
    }
}

void Search::find()
{
    readOptions();
    if (searchState.pattern.empty())
        return complain(Status::NoSearchText, MB_ICONQUESTION);
    // Compared after the run: another background has other record fields, and the list must then
    // be filled again.
    const uint32_t pageBefore = currentViewer().pageQuery;
    // The lambda bounds the flag and the hourglass to the run itself; both are gone before a
    // message appears or the dialog takes commands again.
    const SearchResult result = [&] {
        const Replaced running(isSearching, true);
        const WaitCursor hourglass;
        return SearchRun(dialog_, true);
    }();
    showChanges();
    // A run that failed or was stopped leaves the buttons and the focus as they were.
    if (result != SearchResult::Found && result != SearchResult::NotFound)
        return;

    // Going to the match may have made its viewer the active window.
    if (GetActiveWindow() == currentViewer().hwndFrame)
        PageMouseDispatch(currentViewer(), MouseStop);
    if (result == SearchResult::NotFound) {
        complain(Status::TextNotFound, MB_ICONASTERISK);
        startOver();
    } else {
        SetWindowText(item(findButton), runtimeText(RuntimeText::FindNext).c_str());
        enable(replaceButton, mayEditFocus());
        // While only record fields are searched the walk keeps to pages of one background, and
        // refilling the list would lose the lines that the user has selected.
        if (!searchState.recordsOnly && currentViewer().pageQuery != pageBefore)
            listRecordFields();
    }
    SetActiveWindow(dialog_);
    if (result == SearchResult::Found)
        uncoverMatch();
    // The 1 says that the first argument is a window handle. After a match the focus is on Find,
    // so that Enter looks for the next; otherwise it is on the text, ready to be changed.
    SendMessage(dialog_, WM_NEXTDLGCTL, item(result == SearchResult::Found ? findButton : findText), 1);
}

void Search::uncoverMatch() const
{
    constexpr int titleHeight = 40;  // at most; the desktop's bar isn't part of the window
    const VIEWER& viewer = currentViewer();
    const RECT& match = lastSearchMatch().place;
    // The place is empty when the match wasn't shown, and then there is nothing to uncover.
    if (IsRectEmpty(&match))
        return;
    POINT from = clientPointOf(viewer, {match.left, match.top}),
          to = clientPointOf(viewer, {match.right, match.bottom});
    ClientToScreen(viewer.hwndClient, &from);
    ClientToScreen(viewer.hwndClient, &to);
    RECT place;
    GetWindowRect(dialog_, &place);
    // Both rectangles are in screen coordinates by now. The test reaches titleHeight above the
    // dialog, because its title bar covers text as well.
    if (from.x >= place.right || to.x < place.left || from.y >= place.bottom || to.y < place.top - titleHeight)
        return;
    const int height = place.bottom - place.top, below = to.y + titleHeight;
    // Below the match if the dialog fits there, otherwise above it. With a height of 200 and a
    // work area down to 1040, a match ending at 300 puts it at 340; one from 900 to 920 would need
    // 1160, so it goes to 700. max keeps it from leaving the screen at the top.
    const int y = below + height <= WorkAreaOf(dialog_).bottom ? below : std::max(from.y - height, 0);
    SetWindowPos(dialog_, 0, place.left, y, 0, 0, SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
}

void Search::replace() const
{
    if (!isFieldFocused())
        return complain(ScriptError::BadSearchFocus);
    // Read again here, since the user may have edited the replacement after the match was found.
    lastReplacement = GetWindowText(item(replaceText));
    const Replacement replacement{lastReplacement};
    const CDBID instance = currentViewer().instance;
    const Status status = ask(ZaCdbSendFocus, instance, FocusCommand::ReplaceMatch, toArg(&replacement), 0).status();
    if (status == Status::Failed)
        return;
    if (status != Status::Ok)
        return complain(status);
    // The high word is the end of the selection, as showMatch packs it. Going on from there keeps
    // the search from finding the pattern again inside the text just inserted.
    if (const Result<ARG> selection = ask(CdbGetFocusProp, instance, Property::CaretAndAnchor, ARG{0}, ARG{0}))
        continueSearchAt(HIWORD(*selection));
    showChanges();
}

void Search::close() const
{
    RECT place;
    GetWindowRect(dialog_, &place);
    lastPlace = {place.left, place.top};
    searchState.recordIds.clear();
    EndDialog(dialog_, 1);
}

void Search::command(int id, int code)
{
    // The search lets messages through.
    if (isSearching) {
        // Turns the focus back to Find and does nothing else: a second run or a closed dialog
        // would pull the state from under the run in progress.
        if (id == replaceButton || id == IDCANCEL || (id == findText && code == EN_SETFOCUS))
            SetFocus(item(findButton));
        return;
    }
    switch (id) {
    case findText:
        // Setting the mark here makes a new text start from the reader's place.
        if (code == EN_CHANGE && !GetWindowText(item(findText)).empty())
            startOver();
        break;
    case wholeWordBox:
    case matchCaseBox:
    case thisPageBox:
    case recordsOnlyBox:
    case noBackgroundBox:
        toggle(id);
        break;
    case findButton:
        find();
        break;
    case replaceButton:
        replace();
        // The focus moves before the button is disabled, for a disabled control that has it would
        // leave the keyboard without a target. One match allows one replacement.
        SetFocus(item(findButton));
        enable(replaceButton, false);
        break;
    case IDCANCEL:
        close();
        break;
    }
}

}

void SearchDialog(HWND owner, SearchKind kind)
{
    // On the stack, which suffices because runDialog returns after the dialog has ended. If a
    // search is running no dialog opens, and the object goes unused.
    Search search;
    if (!isSearching)
        runDialog(owner, SearchDialogProc, uint16_t(kind), &search);
}

intptr_t SearchDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    Search* const search = dataOf<Search>(dialog, message, lParam);
    if (message == WM_INITDIALOG)
        search->begin(dialog);
    else if (message == WM_COMMAND)
        search->command(LOWORD(wParam), HIWORD(wParam));
    else if (message == WM_ACTIVATEAPP && wParam && search)
        search->activated();
    // WM_INITDIALOG answered with true lets the system set the first focus; WM_ACTIVATEAPP is
    // reported as not handled, so its default treatment follows.
    return message == WM_INITDIALOG || message == WM_COMMAND;
}

}
