// The runtime's bars and windows by the numbers that scripts have for them.

#include "runtime/viewers/bars.h"

#include "base/store/keywords.h"
#include "pcode/routinecalls.h"
#include "platform/window.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/statusbar.h"

namespace runtime {
namespace {

constexpr uint16_t linePalette = 1, toolPalette = 4, lastPalette = 5, lineEndsPalette = 9, toolBar = 10,
                   lastAuthorsBar = 24;

// Of the numbers, 0 to 5 and 9 pass while 6 to 8 fail; bar is unsigned, so no lower bound is
// tested.
bool isPalette(uint16_t bar) { return bar <= lastPalette || bar == lineEndsPalette; }
bool isAuthorsTool(uint16_t bar) { return isPalette(bar) || bar == toolBar || bar == BarCommandWindow; }
bool isStatusBar(uint16_t bar) { return bar == BarStatus || bar == BarStatusOld; }

std::optional<StatusPane> paneOf(uint16_t bar)
{
    switch (bar) {
    case BarStatusPageNumber:
        return StatusPane::PageNumber;
    case BarStatusPageButtons:
        return StatusPane::PageButtons;
    case BarStatusPosition:
        return StatusPane::Position;
    default:
        return {};
    }
}

// Gives false so that a caller can raise the error and return in one expression.
bool refuse(ErrorCode error, ErrorArgument argument = {})
{
    raiseError(SeverityNumber, error, argument);
    return false;
}

void refuseProperty(uint16_t bar)
{
    raiseError(SeverityValue, ScriptError::PropertyNotSupported, makeKeyword(TypeCode::SystemWindow, bar));
}

}

bool GetBarVisible(uint16_t bar)
{
    VIEWER& viewer = currentViewer();
    // Has to come before the next test, which takes in the tool bar too: asking for number 10
    // raises an error, while palette 4 is just answered with false.
    if (bar == toolBar)
        return refuse(ScriptError::OnlyForAuthors);
    if (isAuthorsTool(bar))
        return false;
    // Reads the bar's own style bit; IsWindowVisible would also say no when only a window around
    // it is hidden.
    if (isStatusBar(bar))
        return viewer.statusBar.window && GetWindowLong(viewer.statusBar.window, GWL_STYLE) & WS_VISIBLE;
    if (bar == BarMainFrame)
        return IsWindowVisible(state.mainFrame);
    // The answer is the pane's switch, which can be on while the bar itself is hidden.
    const std::optional<StatusPane> pane = paneOf(bar);
    return pane ? GetStatusPaneFlag(viewer, *pane) : refuse(Status::UnknownWindow, bar);
}

bool SetBarProp(uint16_t bar, bool value)
{
    VIEWER& viewer = currentViewer();
    if (isAuthorsTool(bar) || bar == lastAuthorsBar)
        return refuse(ScriptError::OnlyForAuthors);
    if (isStatusBar(bar))
        return ShowStatusBar(viewer, value, false);
    // Both scroll bars share one switch, so setting either sets the other as well.
    if (bar == BarHorizontalScroll || bar == BarVerticalScroll) {
        viewer.scrollBarSwitch = value;
        ViewerSizeChanged(viewer, false, false);
        return true;
    }
    // Turning a pane on makes the bar's window if there is none, but leaves it hidden.
    const std::optional<StatusPane> pane = paneOf(bar);
    return pane ? SetStatusPaneFlag(viewer, *pane, value) : refuse(ScriptError::BadObjectReference);
}

// There is no value to hand out: every path ends in a script error, and the number decides which.
void GetBarProp(uint16_t bar)
{
    if (bar == BarStatus || paneOf(bar))
        refuseProperty(bar);
    else
        refuse(isAuthorsTool(bar) ? ScriptError::OnlyForAuthors : ScriptError::BadObjectReference);
}

bool CheckBarPosition(uint16_t bar)
{
    return bar == linePalette || bar == toolPalette || bar == toolBar || refuse(Status::UnknownWindow);
}

void setStatusBarCaption(VIEWER& viewer, std::string_view text)
{
    // The script's text is drawn in place of the ordinary one. A bar made here stays hidden until
    // ShowStatusBar shows it.
    if (CreateStatusBar(viewer))
        SetStatusPaneText(viewer, text, StatusTextOf::Script);
}

}
