// The dotted rectangle on the button that has the focus. There is one for all viewers. It is
// drawn by inverting, so it is never drawn or erased twice in a row, and not at all on a
// magnified page or while the screen is locked.

#include "runtime/viewers/notices.h"

#include "platform/draw.h"
#include "platform/input.h"
#include "runtime/viewers/inner/windows.h"

namespace runtime {
namespace {

// How a button asks. The last counts only with the level "active" in the upper half.
enum Operation : uint16_t { Hide, Show, Move };

HWND owner = 0;
RECT wanted;  // page pixels
bool drawn = false;

void askFrame(bool draw)
{
    const FocusRectangleRequest request{owner, &wanted};
    if (const HWND frame = GetParent(owner))
        SendMessage(frame, ShellFocusRectangle, draw, LPARAM(&request));
    else
        drawn = false;
}

bool mayShow(const VIEWER& viewer)
{
    const bool isCurrent = &viewer == &currentViewer();
    return (isCurrent || (GetFocus() == viewer.hwndClient && !scriptRuns())) && !isScreenLocked(viewer)
        && viewer.magnification == 1 && !IsRectEmpty(&wanted);
}

}

void changeFocusRectangle(VIEWER& viewer, const RECT* rectangle, uint32_t how)
{
    const bool shows = LOWORD(how) == Show || (LOWORD(how) == Move && FocusLevel{HIWORD(how)} == FocusLevel::WithCaret);
    const RECT next = shows && rectangle ? *rectangle : RECT{};
    if (IsRectEmpty(&next) && owner != viewer.hwndClient)
        return;
    if (drawn)
        askFrame(false);
    owner = viewer.hwndClient;
    wanted = next;
    if (mayShow(viewer))
        askFrame(true);
}

void drawFocusRectangle(bool draw, const FocusRectangleRequest& request)
{
    const VIEWER* const viewer = ViewerFromWindow(request.window);
    if (!viewer || draw == drawn)
        return;
    drawn = draw;
    RECT client = *request.rectangle;
    OffsetRect(&client, -viewer->scrollX, -viewer->scrollY);
    const HDC context = GetDC(viewer->hwndClient);
    DrawFocusRect(context, &client);
    ReleaseDC(viewer->hwndClient, context);
}

std::optional<RECT> shownFocusRectangle(const VIEWER& viewer)
{
    if (!drawn || owner != viewer.hwndClient || viewer.magnification != 1)
        return {};
    return wanted;
}

void restoreFocusRectangle(VIEWER& viewer)
{
    if (owner == viewer.hwndClient && !drawn && mayShow(viewer))
        askFrame(true);
}

void forgetDrawnFocusRectangle(const VIEWER& viewer)
{
    if (owner == viewer.hwndClient)
        drawn = false;
}

}
