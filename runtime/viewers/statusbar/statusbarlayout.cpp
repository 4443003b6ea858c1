// Where the parts of a status bar lie: they are placed from the right, and the text gets
// what is left. All in pixels.

#include "runtime/viewers/inner/statusbar.h"

#include "platform/font.h"
#include "platform/window.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/state.h"

namespace runtime {
namespace {

constexpr int paneTop = 2, paneBottom = 17, paneGap = 6;

int widthOf(const StatusBar& bar, std::string_view text)
{
    const HDC context = GetDC(bar.window);
    const HGDIOBJ before = SelectObject(context, bar.font);
    SIZE extent;
    GetTextExtentPoint32(context, text.data(), int(text.size()), &extent);
    SelectObject(context, before);
    ReleaseDC(bar.window, context);
    return extent.cx + 2 * statusTextMargin;
}

// Hands out room from the right.
struct Room {
    int right;

    RECT pane(int width)
    {
        right -= width;
        return {right, paneTop, right + width, paneBottom};
    }
    // Its upper edge lies under the bar's border.
    RECT button()
    {
        right -= statusButtonSize.cx;
        return {right, -1, right + statusButtonSize.cx, statusButtonSize.cy - 1};
    }
};

void placePageParts(const StatusBar& bar, Room& room, StatusLayout& layout)
{
    const StatusBarState& wanted = bar.viewer.statusBar;
    if (wanted.showPageButtons)
        layout.controls[NextButton] = room.button();
    if (wanted.showPageNumber)
        layout.pageNumber = room.pane(widthOf(bar, bar.pageText) + 2);
    if (wanted.showPageButtons)
        layout.controls[PreviousButton] = room.button();
    if (wanted.showPosition) {
        room.right -= paneGap;
        layout.position = room.pane(widthOf(bar, "1234567890,") + 1);
    }
}

void placeEditor(const StatusBar& bar, Room& room, StatusLayout& layout)
{
    room.right--;
    layout.controls[PageEdit] = room.pane(widthOf(bar, "65535") + 8);
    layout.goToLabel = room.pane(widthOf(bar, runtimeText(RuntimeText::GoToPage)));
    layout.controls[GoButton] = room.button();
    room.right++;  // the two share an edge
    layout.controls[CancelButton] = room.button();
}

StatusLayout layoutOf(const StatusBar& bar)
{
    StatusLayout layout;
    if (bar.wholeText)
        return layout;
    Room room{bar.viewer.statusBar.width};
    if (bar.editing)
        placeEditor(bar, room, layout);
    else if (!state.previewed || !isMainViewer(bar.viewer))
        placePageParts(bar, room, layout);
    layout.text = {paneGap, paneTop, std::max(room.right - paneGap, paneGap), paneBottom};
    return layout;
}

}

void StatusBarLayout(StatusBar& bar)
{
    bar.layout = layoutOf(bar);
    InvalidateRect(bar.window, nullptr, true);
    // Copies: a control that is hidden gives the focus away, and scripts hear of that.
    const auto controls = bar.controls;
    const auto places = bar.layout.controls;
    for (size_t i = 0; i < controls.size(); i++) {
        const RECT& r = places[i];
        SetWindowPos(controls[i], 0, r.left, r.top, r.right - r.left, r.bottom - r.top,
                     SWP_NOZORDER | SWP_NOACTIVATE | (IsRectEmpty(&r) ? SWP_HIDEWINDOW : SWP_SHOWWINDOW));
    }
}

}
