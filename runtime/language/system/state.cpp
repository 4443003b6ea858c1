// Properties of the system that tell or steer how the reader and its scripts run.

#include "runtime/language/inner/systemproperty.h"

#include "base/display/view.h"
#include "base/model/resources.h"
#include "base/value/convert.h"
#include "pcode/property.h"
#include "platform/input.h"
#include "platform/window.h"
#include "runtime/books/history.h"
#include "runtime/books/saving.h"
#include "runtime/books/systembooks.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/variables.h"
#include "runtime/shared/cursors.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/viewerprops.h"

namespace runtime {
namespace {

using enum SystemProperty;
using S = SystemProperty;

// Fixed answers for SysLevel and SysTool, which never change in this reader.
constexpr ARG readerLevel = 1, readerTool = 100;
// Both refuse every change and differ in the error: the first says that the property is for
// authors, the second raises an internal error.
constexpr auto forAuthors = refuseToSet<ScriptError::OnlyForAuthors>;
constexpr auto notThere = refuseToSet<ScriptError::Internal>;

// Only passes the present flag on to the viewers, so the flag must be set before the call.
void followHotwordsShown()
{
    SetAllViewersDisplayState((state.hotwordsShown ? DISPLAY_SET : DISPLAY_CLEAR) | DISPLAY_HOTWORDS_SHOWN);
}

void showHotwords(S, ARG shown)
{
    // The exchange stores the new state and gives the old one. The viewers are touched only if the
    // two differ. Any nonzero number counts as true, so going from 1 to 5 is no change.
    if (std::exchange(state.hotwordsShown, shown != 0) != (shown != 0))
        followHotwordsShown();
}

void lockScreen(S, ARG locked)
{
    // While printing, the request is dropped entirely; not even the flag changes.
    if (state.printing)
        return;
    // Setting the same state twice does nothing, so locks don't add up: one unlock ends any number
    // of them.
    if (std::exchange(state.lockScreen, locked != 0) == (locked != 0))
        return;
    // Locking just holds back painting. Unlocking goes through its own function, not through the
    // opposite flag.
    if (locked)
        SetAllViewersDisplayState(DISPLAY_SET | DISPLAY_PAINTING_HELD);
    else
        UnlockMainAndViewers();
}

// One setter for both suspend properties. An error still pending is forgotten only at the step
// from off to on; setting it on again, or off, leaves that error alone.
template<uint32_t Environment::*setting> void suspend(S, ARG on)
{
    if (on && !(environment.*setting))
        environment.errorPending = false;
    environment.*setting = uint32_t(on);
}

ARG argumentCount(S)
{
    // The count comes from the same list that ArgList gives, so the two agree. Without a list it
    // is 0.
    const auto arguments = elementsOf(HandlerArgsToList(environment.framePointer));
    return arguments ? std::ssize(*arguments) : 0;
}

ARG cursor(S)
{
    const ViewerCursor& shown = currentViewer().cursor;
    // Two places may hold the cursor: the shared one if the viewer shows a custom cursor now, else
    // the viewer's own choice.
    const CursorChoice& choice = shown.customActive ? state.cursor : shown.custom;
    if (const auto* const resource = std::get_if<CursorResource>(&choice))
        return resourceValue({ResourceType::Cursor, resource->id, resource->book}).word;
    // What isn't a resource must be a cursor code here, since std::get throws for anything else.
    return makeKeyword(TypeCode::Cursor, uint16_t(std::get<CursorCode>(choice))).word;
}

// Tries a conversion without leaving an error behind, so that setCursor can test one reading after
// another.
std::optional<CDatum> quietlyAs(TypeCode type, VALUE value)
{
    const ErrorsOff quietly;
    return datumOf(type, value);
}

// A word or number, a resource, or the name of a file that holds one.
void setCursor(S, ARG given)
{
    const VALUE value = valueIn(given);
    // The order of the attempts matters. A valid cursor word or number is taken at once. Any other
    // number is out of range and must be caught next, or it would go on and be taken for a file
    // name.
    if (const auto code = quietlyAs(TypeCode::Cursor, value)) {
        SetAllViewersCursor(CursorCode(code->number));
        return;
    }
    if (const auto number = quietlyAs(TypeCode::Long, value)) {
        raiseError(SeverityNumber, ScriptError::CursorOutOfRange, int(number->number));
        return;
    }
    // Filled either from a resource value or by importing a file. Below, it is used only if
    // neither way has raised an error.
    RESREF cursor;
    if (VALUE resource; VALUEas(&environment, KindResource, &resource, value)) {
        cursor = resourceOfValue(&environment, resource);
        if (cursor.type != ResourceType::Cursor)
            raiseError(SeverityValue, ScriptError::NotAResourceType, value);
    } else {
        // The failed conversion to a resource was not done quietly, so its error has to go before
        // the value is tried as a file name. Otherwise the test at the end would always refuse the
        // file.
        ResetScriptError();
        if (const auto path = asText(value); path && path->empty())
            raiseError(SeverityValue, ScriptError::NotACursor, value);
        else if (path)
            importPicture(&cursor, environment.currentBook, ResourceType::Cursor, path->c_str());
    }
    if (!environment.severity)
        SetAllViewersCursor(CursorResource{cursor.id, cursor.book});
}

ARG mousePosition(S)
{
    // Stays 0 if the viewer doesn't fill it in.
    ARG at = 0;
    ViewerGetProp(&at, currentViewer().viewerRef, Property::MousePosition);
    return at;
}

void moveMouse(S, ARG position)
{
    ViewerSetProp(nullptr, currentViewer().viewerRef, Property::MousePosition, position);
}

// No viewer reads as 0. That matters for FocusWindow, where there may be no last active viewer.
ARG windowOf(const VIEWER* viewer) { return viewer ? scriptValue(viewer->viewerRef).word : 0; }

void setFocusWindow(S, ARG window)
{
    if (const VIEWER* const viewer = ViewerFromVALUE(storeReference(valueIn(window)))) {
        // The mark must be set before SetFocus, which sends its messages to the windows before it
        // returns. Their handlers then already see that a builtin moved the focus.
        state.focusWasSet = FocusSet::ByBuiltin;
        SetFocus(viewer->hwndFrame);
    } else {
        raiseError(SeverityValue, ScriptError::WindowNotOpen, valueIn(window));
    }
}

// Windows answers here for the calling thread only: 0 if none of its windows is active, even while
// another program's window is.
ARG activeWindow(S) { return GetActiveWindow(); }

void activateWindow(S, ARG window)
{
    // The number comes straight from a script, so it is tested before it is used as a handle. A
    // window that exists but can't be activated raises the same error.
    if (!IsWindow(HWND(window)) || !SetActiveWindow(HWND(window)))
        raiseError(SeverityNumber, ScriptError::NotAWindowHandle, uint32_t(window));
}

ARG history(S)
{
    VALUE pages;
    // The list is used only if the call succeeds, since the variable has no value before that.
    return PageHistoryToStack(&pages) ? pages.word : 0;
}

ARG systemVariables(S) { return NamedValueNames(environment.systemVariables).word; }

// Reads the slots from the last to the first and skips empty ones, each password ending in a line
// break. Slots holding "a", "" and "b" give "b", then "a".
ARG passwords(S)
{
    std::string text;
    for (auto password = state.passwords.rbegin(); password != state.passwords.rend(); ++password)
        if (!password->empty())
            text += *password + "\r\n";
    return textValue(text).word;
}

// Fills the slots in the same order in which passwords reads them, so a text that was read can be
// set again. Lines beyond the last free slot are dropped, and slots without a line become empty.
void setPasswords(S, ARG lines)
{
    std::string_view rest = textIn(lines);
    for (auto password = state.passwords.rbegin(); password != state.passwords.rend(); ++password) {
        // Skips the break left by the round before, and blank lines with it. From "x", a blank
        // line and "y", the last slot gets "x" and the one before it "y".
        while (rest.starts_with("\r\n"))
            rest.remove_prefix(2);
        *password = rest.substr(0, rest.find("\r\n"));
        // Takes off the password but not the line break after it, which the next round skips.
        rest.remove_prefix(password->size());
    }
}

// The lambda captures nothing, so it can be a template argument and hand the place to the
// accessors while the table is still built at compile time.
#define VARIABLE(property, place) variable<[] { return &place; }>(property)

// An entry without a setter gives a getter alone. Some setters limit the value instead of refusing
// it: safeSave takes at most 2, so 7 becomes 2, and idleDelay at least -1, so -5 becomes -1.
// SysLevel refuses only 0; other levels are accepted and change nothing. Both active window
// properties share their functions. Properties that belong to authoring mostly answer a fixed
// value, so that scripts asking for them still run.
constexpr SystemAccess properties[] = {
    VARIABLE(SysCentered, state.centered),
    VARIABLE(SysHistoryRecord, state.historyRecord),
    VARIABLE(SysDrawDirect, state.drawDirect),
    VARIABLE(SysTransparent, state.transparent),
    VARIABLE(SysUseWindowsColors, state.useWindowsColors),
    VARIABLE(SysOptimizedSave, state.optimizedSave),
    VARIABLE(SysGifInterlaced, state.gifInterlaced),
    VARIABLE(SysErrorStackFull, state.errorStackFull),
    VARIABLE(SysSendVellumiaMessages, state.sendVellumiaMessages),
    VARIABLE(SysSafePaletteManager, state.safePaletteManager),
    VARIABLE(SysOverrideParentPalette, state.overrideParentPalette),
    VARIABLE(SysSuspendMessages, environment.suspendMessages),
    VARIABLE(SysMediaSuspend, environment.mediaSuspend),
    VARIABLE(SysErrorNumber, environment.sysErrorNumber),
    {SysSuspend, [](S) -> ARG { return environment.suspend; }, suspend<&Environment::suspend>},
    {SysSuspendStackFull, [](S) -> ARG { return environment.suspendStackFull; },
     suspend<&Environment::suspendStackFull>},
    {SysHotwordsShown, [](S) -> ARG { return state.hotwordsShown; }, showHotwords},
    {SysLockScreen, [](S) -> ARG { return state.lockScreen; }, lockScreen},
    {SysChangesDB, [](S) -> ARG { return offersToSave(); }, [](S, ARG on) { state.changesDb = on; }},
    {SysSafeSave, [](S) -> ARG { return state.safeSave; },
     [](S, ARG level) { state.safeSave = uint16_t(std::min<ARG>(level, 2)); }},
    {SysIdleDelay, [](S) -> ARG { return state.idleDelay; },
     [](S, ARG delay) { state.idleDelay = std::max<int16_t>(int16_t(delay), -1); }},
    {SysPasswords, passwords, setPasswords},
    {SysPluginMode, [](S) -> ARG { return state.launched; }},
    {SysSecureMode, [](S) -> ARG { return environment.secureMode; }},

    // Scripts
    {ArgCount, argumentCount},
    {ArgList, [](S) -> ARG { return HandlerArgsToList(environment.framePointer).word; }},
    {SysHistory, history, [](S, ARG pages) { PageHistoryFromStack(valueIn(pages)); }},
    {SysBooks, [](S) -> ARG { return listOfSystemBooks().word; }, [](S, ARG books) { SetSystemBooks(valueIn(books)); }},
    {SysLinkedDLLs, [](S) -> ARG { return LinkedLibraryNames().word; }},
    {SysSystemVariables, systemVariables},

    // Windows
    {SysCursor, cursor, setCursor},
    {SysMousePosition, mousePosition, moveMouse},
    {SysPageScroll, [](S) { return packed(ViewerExtentToPage(currentViewer())); },
     [](S, ARG origin) { ScrollViewerTo(currentViewer(), pointIn(origin)); }},
    {SysMagnification, [](S) -> ARG { return currentViewer().magnification; }},
    {FocusWindow, [](S) { return windowOf(lastActiveViewer()); }, setFocusWindow},
    {TargetWindow, [](S) { return windowOf(&currentViewer()); }},
    {MainWindow, [](S) { return windowOf(&mainViewer()); }},
    {SysOpenWindows, [](S) -> ARG { return openViewerList().word; }},
    {ActiveWindowHandle, activeWindow, activateWindow},
    {ActiveWindowHandle32, activeWindow, activateWindow},
    {SysWindowHandle, refuseToGet<Status::NoLongerSupported>},
    {SysClientHandle, refuseToGet<Status::NoLongerSupported>},

    // What only authors have
    {SysRuntime, always<1>},
    {SysLevel, always<readerLevel>, [](S property, ARG level) { level == 0 ? forAuthors(property, level) : void(); }},
    {SysTool, always<readerTool>, forAuthors},
    {SysGridSpacing, refuseToGet<ScriptError::OnlyForAuthors>, forAuthors},
    {SysFocusGroup, always<emptyValue.word>},
    {SysGrid, always<0>, forAuthors},
    {SysGridSnap, always<0>, forAuthors},
    {SysRuler, always<0>, forAuthors},
    {SysShowMRUFiles, always<0>, forAuthors},
    {SysReaderRightClick, always<0>, forAuthors},
    {SysAuthorRightClick, always<0>, forAuthors},
    {SysCatalogPresent, always<0>, notThere},
    {SysCatalogShown, always<0>, notThere},
    {SysExtPropertiesPresent, always<0>, notThere},
    {SysExtPropertiesShown, always<0>, notThere},
    {SysBookExplorerPresent, always<0>, notThere},
    {SysBookExplorerShown, always<0>, notThere},
    {SysToolTips, always<0>, notThere},
    {SysActionsPresent, always<0>, notThere},
    {SysActionsShown, always<0>, notThere},
    {SysSimPresent, always<0>, notThere},
    {SysSimShown, always<0>, notThere},
};

}

// Handed out like the tables of the other groups of properties. The table is constant and static,
// so the span stays valid.
std::span<const SystemAccess> stateProperties() { return properties; }

}
