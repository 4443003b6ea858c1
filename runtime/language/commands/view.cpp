// Commands for how pages are shown: the size of the current viewer, its status bar, and switches of the whole reader.

#include "runtime/machine/commands.h"

#include "base/display/view.h"
#include "pcode/property.h"
#include "runtime/books/books.h"
#include "runtime/language/inner/editing.h"
#include "runtime/language/subject.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/selection.h"
#include "runtime/viewers/statusbar.h"
#include "runtime/viewers/viewerprops.h"
#include "util/units.h"

namespace runtime {
namespace {

// What Property::DefaultPosition holds.
enum class DefaultPlace : uint16_t { AtPoint, AsItIs, Centred };

uint32_t sizeToPage(const CommandCall&)
{
    PrepareViewersForCommand();
    VIEWER& viewer = currentViewer();
    const auto word = storeGet(viewer.viewerRef, Property::DefaultPosition);
    if (!word)
        return 0;
    // A state that is still pending counts before the present one. A maximized viewer has to
    // become normal first, as it couldn't take the page's size.
    if (viewer.pending.state.value_or(viewer.state) == ViewerState::Maximized)
        SetViewerState(viewer, ViewerState::Normal, true);
    // Asked again here because changing the state may have ended with the viewer closed.
    if (viewer.closed)
        return 0;
    const auto place = DefaultPlace(*word);
    // A position that can't be read counts as 0, and the command goes on.
    if (place == DefaultPlace::AtPoint)
        viewer.pending.position = pointIn(storeGet(viewer.viewerRef, Property::DefaultPositionValue).value_or(0));
    // AtPoint is never centred, Centred always, and AsItIs only if the viewer is so already.
    ViewerSizeChanged(viewer, true,
                      place == DefaultPlace::Centred || (place == DefaultPlace::AsItIs && viewer.centred));
    return 1;
}

// Pixels, with those that scroll bars take now.
SIZE roomForPage(const VIEWER& viewer)
{
    // A size that waits to be applied is taken as it is, without taking off the extras, since the
    // window still has its old one.
    if (viewer.pending.clientSize)
        return *viewer.pending.clientSize;
    RECT inside;
    GetClientRect(viewer.hwndFrame, &inside);
    // With a client area of 640 by 480 and extras of 0 by 20, this leaves 640 by 460. A window
    // smaller than its extras gives 0, not a negative size.
    return {std::max(inside.right - viewer.extras.cx, 0), std::max(inside.bottom - viewer.extras.cy, 0)};
}

// The reverse of sizeToPage: the window stays and the page is fitted to it. Pixels become page
// units, separately across and down. Without a background there is nothing to do, and that counts
// as done.
uint32_t sizeToViewer(const CommandCall&)
{
    PrepareViewersForCommand();
    const VIEWER& viewer = currentViewer();
    const SIZE room = roomForPage(viewer);
    // A page has the size of its background.
    if (viewer.bkgndRef == noValue || storeSet(viewer.bkgndRef, Property::Size, CXTtoPXT(room.cx), CYTtoPYT(room.cy)))
        return 1;
    reportFailedCommand();
    return 0;
}

uint32_t toggleStatusBar(const CommandCall&)
{
    VIEWER& viewer = currentViewer();
    const HWND bar = viewer.statusBar.window;
    // A bar that was never made, or whose window is gone, counts as hidden, so the command shows
    // it.
    ShowStatusBar(viewer, !IsWindow(bar) || !IsWindowVisible(bar), false);
    return 1;
}

uint32_t toggleHotwords(const CommandCall&)
{
    state.hotwordsShown = !state.hotwordsShown;
    // The flag is switched first, for it decides whether the viewers are told to set or to clear.
    SetAllViewersDisplayState((state.hotwordsShown ? DISPLAY_SET : DISPLAY_CLEAR) | DISPLAY_HOTWORDS_SHOWN);
    return 1;
}

uint32_t toggleDrawCentred(const CommandCall&)
{
    // Changes the switch alone; nothing is redrawn from here.
    state.centered = !state.centered;
    return 1;
}

}

COMMAND(SizeToPage, sizeToPage)
COMMAND(DrawCentered, toggleDrawCentred)
COMMAND(ShowHotWords, toggleHotwords)
COMMAND(ToggleStatus, toggleStatusBar)
COMMAND(StatusBar, toggleStatusBar)
COMMAND(SizeToViewer, sizeToViewer)

}
