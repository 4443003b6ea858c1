// What a status bar shows, and whether it shows. While the screen is locked and during the
// start nothing is drawn: the viewer's bars are marked stale, and whoever ends that asks again.

#include "runtime/viewers/statusbar.h"

#include "base/model/store.h"
#include "pcode/property.h"
#include "platform/process.h"
#include "platform/text.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/inner/menus.h"
#include "runtime/viewers/inner/statusbar.h"
#include "runtime/viewers/inner/windows.h"

namespace runtime {
namespace {

constexpr HMENU statusBarId = 60;
constexpr size_t longestText = 261;

bool hasToWait(VIEWER& viewer)
{
    const bool waits = isScreenLocked(viewer) || state.starting;
    // Or-ing keeps a mark that was set earlier; StatusBarRefreshPage clears it once the page text
    // could be read.
    viewer.barsStale |= waits;
    return waits;
}

// At once: a script may be running, and nobody reads the messages then.
void repaint(HWND bar, const RECT* part = nullptr)
{
    InvalidateRect(bar, part, true);
    UpdateWindow(bar);
}

// StatusBarLayout only invalidates the bar, so UpdateWindow is needed to paint it at once. Without
// a bar nothing happens, and callers needn't check.
void rearrange(const VIEWER& viewer)
{
    if (StatusBar* const bar = statusBarOf(viewer)) {
        StatusBarLayout(*bar);
        UpdateWindow(viewer.statusBar.window);
    }
}

// Returns a reference, so the same choice serves reading and setting.
bool& flagOf(VIEWER& viewer, StatusPane pane)
{
    StatusBarState& bar = viewer.statusBar;
    return pane == StatusPane::PageNumber ? bar.showPageNumber
        : pane == StatusPane::PageButtons ? bar.showPageButtons
                                          : bar.showPosition;
}

// Nothing while the viewer shows no page.
std::optional<std::string> pageTextOf(VIEWER& viewer)
{
    const Result<ARG> count = getProperty(viewer.instance, viewer.bookRef, Property::PageCount);
    ObjectFacts page;
    if (!count || !ask(CdbQueryVALUE, viewer.pageRef, &page))
        return {};
    // A side effect that callers rely on nowhere here: the viewer also remembers the index of its
    // page.
    viewer.pageIndex = page.layerIndex;
    // The index counts from 0: index 2 in a book of 10 pages gives 3, the words between, then 10.
    // Away from a page, the word for the background stands there instead.
    return viewer.onPage
        ? Format("%u%s%u", page.layerIndex + 1, runtimeText(RuntimeText::PageOfCount), uint32_t(*count))
        : runtimeText(RuntimeText::Background);
}

}

// May be called again at will: an existing window is kept. A new one lacks WS_VISIBLE, so making
// it for a pane's sake doesn't show it.
bool CreateStatusBar(VIEWER& viewer)
{
    StatusBarState& bar = viewer.statusBar;
    if (bar.window)
        return true;
    // Its border shows at the top only.
    const SIZE room = clientSizeOf(viewer.hwndFrame);
    // One pixel too far left, two too wide and one too low, so the frame clips the other three
    // borders. In a frame 400 wide the bar runs from -1 to 401, and 400 remain inside its borders.
    bar.window = CreateWindowEx(0, statusBarClass, "", WS_CHILD | WS_CLIPSIBLINGS | WS_CLIPCHILDREN | WS_BORDER, -1,
                                room.cy - statusBarHeight + 1, room.cx + 2, statusBarHeight, viewer.hwndFrame,
                                statusBarId, state.module, nullptr);
    if (!bar.window)
        return false;
    bar.width = room.cx;
    bar.height = statusBarHeight;
    return true;
}

bool ShowStatusBar(VIEWER& viewer, bool show, bool now)
{
    // In a preview UpdateViewerStatusBar forces the main viewer's bar on; that must not overwrite
    // what was chosen for the reader.
    if (!state.previewed || !isMainViewer(viewer))
        viewer.readerStatusBar = show;
    // The wish is already kept in readerStatusBar. StatusBarRefresh, asked with this same setting,
    // takes it from there through UpdateViewerStatusBar. True here means noted, not shown.
    if (!now && isScreenLocked(viewer)) {
        viewer.barsStale = true;
        PostMessage(viewer.hwndFrame, ShellRefreshBars, statusBarSetting, 0);
        return true;
    }
    // Only showing needs a window; hiding a bar that was not made yet succeeds without one.
    if (show && !CreateStatusBar(viewer))
        return false;
    const HWND window = viewer.statusBar.window;
    // The layout of the viewer is redone only if the visibility really changes.
    if (window && show != bool(GetWindowLong(window, GWL_STYLE) & WS_VISIBLE)) {
        if (!now && viewer.wasShown)
            ViewerRelayout(viewer);
        ShowWindow(window, show ? SW_SHOWNA : SW_HIDE);
    }
    // Also done when the bar was visible already. The page text comes second and arranges the
    // parts again only if it differs.
    if (show) {
        rearrange(viewer);
        StatusBarRefreshPage(viewer);
    }
    return true;
}

bool UpdateViewerStatusBar(VIEWER& viewer, bool now)
{
    const bool shown = ShowStatusBar(viewer, (state.previewed && isMainViewer(viewer)) || viewer.readerStatusBar, now);
    // Only the ordinary text is dropped; one set by a script stays in paneTextOverride.
    viewer.statusBar.paneText.clear();
    return shown;
}

void StatusBarRefresh(VIEWER& viewer, uint32_t pane)
{
    if (hasToWait(viewer))
        return;
    if (pane == statusBarSetting)
        UpdateViewerStatusBar(viewer, false);
    else if (viewer.statusBar.window)
        InvalidateRect(viewer.statusBar.window, nullptr, true);
}

void StatusBarRefreshPage(VIEWER& viewer)
{
    StatusBar* const bar = statusBarOf(viewer);
    // hasToWait is asked first, so the mark is set even for a viewer without a bar.
    if (hasToWait(viewer) || !bar)
        return;
    const std::optional<std::string> text = pageTextOf(viewer);
    // If the text can't be read, the mark stays and a later refresh tries again.
    viewer.barsStale = !text;
    // The pane is as wide as its text, so a new text moves the parts to its left; repainting alone
    // would not do.
    if (text && std::exchange(bar->pageText, *text) != *text)
        rearrange(viewer);
}

bool IsGoToMode(HWND frame)
{
    const VIEWER* const viewer = ViewerFromWindow(frame);
    const StatusBar* const bar = viewer ? statusBarOf(*viewer) : nullptr;
    // False for a window that is no viewer's and for a viewer without a bar.
    return bar && bar->editing;
}

bool SetStatusPaneFlag(VIEWER& viewer, StatusPane pane, bool show)
{
    if (show && !CreateStatusBar(viewer))
        return false;
    // The switch is stored even without a bar, and layoutOf reads it when there is one.
    if (std::exchange(flagOf(viewer, pane), show) != show)
        rearrange(viewer);
    return true;
}

bool GetStatusPaneFlag(VIEWER& viewer, StatusPane pane) { return flagOf(viewer, pane); }

void SetStatusPaneText(VIEWER& viewer, std::string_view text, StatusTextOf whose)
{
    // A text of 261 characters is kept whole, one of 262 is cut to 260.
    if (text.size() > longestText)
        text = text.substr(0, longestText - 1);
    std::string& kept = whose == StatusTextOf::Script ? viewer.statusBar.paneTextOverride : viewer.statusBar.paneText;
    const StatusBar* const bar = statusBarOf(viewer);
    // The text is stored before the bar is looked for, so one set too early is there when a bar is
    // drawn. An unchanged text costs no repaint.
    if (std::exchange(kept, text) == text || !bar)
        return;
    repaint(bar->window, &bar->layout.text);
    // Such a text often announces long work: what was drawn must reach the screen before that.
    Sleep(0);
}

void SetStatusText(VIEWER& viewer, const char* text)
{
    StatusBar* const bar = statusBarOf(viewer);
    // Null ends the whole-bar text, and if there was none the layout is left alone. An empty
    // string is not null: it blanks the bar and hides its controls.
    if (!bar || (!text && !bar->wholeText))
        return;
    bar->wholeText = text ? std::optional(std::string(text).substr(0, longestText)) : std::nullopt;
    rearrange(viewer);
}

void ShowPointerPosition(VIEWER& viewer, POINT point)
{
    StatusBar* const bar = statusBarOf(viewer);
    // An empty rectangle means that the position isn't shown now, as while a page number is typed.
    if (!bar || IsRectEmpty(&bar->layout.position))
        return;
    ENVPACKET& packet = environment;
    // The country's settings are loaded at the first need; if that fails, the comma separates.
    const bool hasDecimalComma = (packet.intl || VALUELoadIntlPkt(&packet)) && packet.intl->decimal[0] == ',';
    // The point 12, 40 reads 12,40, or 12;40 where the comma already marks decimals.
    const std::string text = Format(hasDecimalComma ? "%d;%d" : "%d,%d", point.x, point.y);
    if (std::exchange(bar->positionText, text) != text)
        repaint(bar->window, &bar->layout.position);
}

void MenuHelpText(VIEWER& viewer, WPARAM wParam, HMENU menu)
{
    constexpr uint16_t closed = 0xFFFF;
    // Tested before the menu, which is null when the menu closes; the bar's usual parts then
    // return.
    if (HIWORD(wParam) == closed)
        SetStatusText(viewer, nullptr);
    else if (menu && viewer.statusBar.window)
        SetStatusText(viewer, GetMenuPromptText(viewer, menu, LOWORD(wParam), HIWORD(wParam)).c_str());
}

}
