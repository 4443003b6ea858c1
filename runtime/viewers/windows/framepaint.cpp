// What shows of a frame: the mat around the page, and borders and captions that the window
// system doesn't have.

#include "runtime/viewers/inner/windows.h"

#include "platform/desktoplook.h"
#include "platform/draw.h"
#include "platform/input.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/framestyles.h"
#include "runtime/viewers/geometry.h"

namespace runtime {
namespace {

void paintMat(const VIEWER& viewer)
{
    PAINTSTRUCT paint;
    BeginPaint(viewer.hwndFrame, &paint);
    const HBRUSH brush =
        CreateSolidBrush(viewer.useWorkspaceColour ? GetSysColor(COLOR_APPWORKSPACE) : viewer.frameColour & 0xFFFFFF);
    FillRect(paint.hdc, &paint.rcPaint, brush);
    DeleteObject(brush);
    if (const RECT corner = cornerOfScrollBars(viewer); !IsRectEmpty(&corner)) {
        const DesktopColours users(true);
        FillRect(paint.hdc, &corner, GetSysColorBrush(COLOR_BTNFACE));
    }
    EndPaint(viewer.hwndFrame, &paint);
}

// Where the menu line of a frame without a caption lies.
void paintMenuGround(const VIEWER& viewer)
{
    RECT frame;
    GetWindowRect(viewer.hwndFrame, &frame);
    const RECT border = FrameBorderSize(viewer);
    RECT strip{border.left, border.top, sizeOf(frame).cx - border.right, clientInFrame(viewer.hwndFrame).top};
    if (IsRectEmpty(&strip))
        return;
    const HDC context = GetWindowDC(viewer.hwndFrame);
    FillRect(context, &strip, GetSysColorBrush(COLOR_MENU));
    strip.top = strip.bottom - 1;
    FillRect(context, &strip, GetSysColorBrush(COLOR_WINDOWFRAME));
    ReleaseDC(viewer.hwndFrame, context);
}

LRESULT paintBorders(const FrameMessage& message, const VIEWER& viewer)
{
    if (IsIconic(message.window))
        return message.byDefault();
    if (hasPaletteCaption(viewer))
        return PaintPaletteCaption(message.window, WM_NCPAINT, false);
    if (FrameStyleOf(viewer) == FrameStyle::Shadowed) {
        PaintShadowFrame(message.window);
    } else {
        message.byDefault();
        if ((GetWindowLong(message.window, GWL_STYLE) & WS_CAPTION) != WS_CAPTION)
            paintMenuGround(viewer);
    }
    return 0;
}

}

std::optional<LRESULT> answerFramePainting(const FrameMessage& message, VIEWER& viewer)
{
    const auto [window, number, wParam, lParam] = message;
    switch (number) {
    case WM_PAINT:
        if (!state.quitting && !isScreenLocked(viewer))
            paintMat(viewer);
        else
            viewer.pending.mat = true;
        break;
    case WM_NCPAINT:
        return state.quitting ? 0 : paintBorders(message, viewer);
    case WM_NCACTIVATE:
        if (!state.quitting && !hasPaletteCaption(viewer))
            break;
        return state.quitting ? 1 : PaintPaletteCaption(window, number, wParam != 0);
    case WM_NCCALCSIZE:
        // The new rectangle comes first in either form of the message.
        if (FrameStyleOf(viewer) == FrameStyle::Shadowed)
            ShadowFrameNcCalcSize(pointerIn<RECT>(lParam));
        else if (hasPaletteCaption(viewer))
            PaletteCaptionNcCalcSize(window, pointerIn<RECT>(lParam));
        else
            break;
        return 0;
    case WM_NCHITTEST:
        if (hasPaletteCaption(viewer))
            return PaletteCaptionHitTest(window, pointIn(lParam));
        break;
    case WM_SETTEXT:
        if (hasPaletteCaption(viewer) && IsWindowVisible(window)) {
            LockWindowUpdate(window);
            const LRESULT answer = message.byDefault();
            SendMessage(window, WM_NCPAINT, 1, 0);
            LockWindowUpdate(0);
            return answer;
        }
    }
    return {};
}

}
