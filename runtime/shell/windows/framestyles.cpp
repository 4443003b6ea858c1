// Frames that the runtime paints itself. All coordinates count from the window's corner.

#include "runtime/shell/framestyles.h"

#include "platform/font.h"
#include "platform/image.h"
#include "platform/input.h"
#include "runtime/shell/inner/windows.h"
#include "runtime/shell/messagebox.h"
#include "util/language.h"

using shell::sizeOf;

namespace {

constexpr int buttonWidth = 14;

// A context for the frame around the client area.
class FrameContext {
public:
    // The context spans the whole window, border and caption included. The destructor gives it
    // back, so it can't be used once this object is gone.
    explicit FrameContext(HWND window) : window_(window), context_(GetWindowDC(window))
    {
        RECT frame, client;
        GetWindowRect(window, &frame);
        GetClientRect(window, &client);
        POINT inside;
        ClientToScreen(window, &inside);
        // Afterwards the client rectangle counts from the window's corner: with the window at
        // 100,50 and its client area at 104,70 on the screen, it starts at 4,20.
        OffsetRect(&client, inside.x - frame.left, inside.y - frame.top);
        // The painting functions fill rectangles as large as the window and rely on this clip to
        // leave the client area alone.
        ExcludeClipRect(context_, client.left, client.top, client.right, client.bottom);
        size = sizeOf(frame);
    }
    ~FrameContext() { ReleaseDC(window_, context_); }
    FrameContext(const FrameContext&) = delete;
    FrameContext& operator=(const FrameContext&) = delete;

    operator HDC() const { return context_; }
    void fill(RECT rect, int colour) const { FillRect(context_, &rect, GetSysColorBrush(colour)); }
    void outline(RECT rect) const { FrameRect(context_, &rect, GetSysColorBrush(COLOR_WINDOWFRAME)); }

    SIZE size;

private:
    HWND window_;
    HDC context_;
};

// One matching bit is enough, so a style made of several bits would count as present when only
// part of it is set.
bool hasStyle(HWND window, uint32_t style) { return GetWindowLong(window, GWL_STYLE) & style; }

// One width for all four sides. Painting, client area and hit test share it; if one of them
// measured differently, clicks would miss what is painted.
int borderOf(HWND window) { return GetSystemMetrics(hasStyle(window, WS_THICKFRAME) ? SM_CXFRAME : SM_CXBORDER); }

// Without the line below it.
RECT captionOf(HWND window)
{
    RECT frame;
    GetWindowRect(window, &frame);
    const int border = borderOf(window);
    // One row short of paletteCaptionHeight: the row at bottom holds the dividing line, and the
    // client area begins right below that.
    return {border, border, sizeOf(frame).cx - border, border + paletteCaptionHeight - 1};
}

struct CaptionButton {
    int part;  // as WM_NCHITTEST answers
    RECT rect;
};

// They take their room off the caption.
std::vector<CaptionButton> buttonsOf(HWND window, RECT& caption)
{
    // With all three styles and a caption from 1 to 199, the system button gets 1 to 15, maximize
    // 185 to 199 and minimize 171 to 185; 15 to 171 remains. A missing style leaves no gap.
    std::vector<CaptionButton> buttons;
    if (hasStyle(window, WS_SYSMENU)) {
        buttons.push_back({HTSYSMENU, {caption.left, caption.top, caption.left + buttonWidth, caption.bottom}});
        caption.left += buttonWidth;
    }
    for (const auto& [style, part] : {std::pair(WS_MAXIMIZEBOX, HTMAXBUTTON), std::pair(WS_MINIMIZEBOX, HTMINBUTTON)}) {
        if (hasStyle(window, style)) {
            buttons.push_back({part, {caption.right - buttonWidth, caption.top, caption.right, caption.bottom}});
            caption.right -= buttonWidth;
        }
    }
    return buttons;
}

void DrawCaptionButton(const FrameContext& context, HWND window, const CaptionButton& button, bool pressed)
{
    RECT rect = button.rect;
    context.fill(rect, pressed ? COLOR_BTNSHADOW : COLOR_BTNFACE);
    // The dividing line lies on the side towards the title: right for the system button at the
    // left end, left for the others.
    const int edge = button.part == HTSYSMENU ? rect.right - 1 : rect.left;
    context.fill({edge, rect.top, edge + 1, rect.bottom}, COLOR_WINDOWFRAME);

    const int x = rect.left + buttonWidth / 2, y = rect.top + 5;
    // Three rows of 1, 3 and 5 pixels, widening away from the tip. With direction 1 the arrow
    // points up, with -1 down.
    const auto arrow = [&](int tip, int direction) {
        for (int row = 0; row < 3; row++)
            context.fill({x - row, tip + row * direction, x + row + 1, tip + row * direction + 1}, COLOR_BTNTEXT);
    };
    if (button.part == HTSYSMENU) {
        context.outline({x - 4, y - 1, x + 3, y + 2});
    } else if (button.part == HTMINBUTTON) {
        arrow(y + 1, -1);
    } else if (!IsZoomed(window)) {
        arrow(y - 1, 1);
    } else {
        // Two arrows for a maximized window: the upper takes rows y - 3 to y - 1, the lower y + 1
        // to y + 3, and row y stays free.
        arrow(y - 3, 1);
        arrow(y + 3, -1);
    }
}

void drawSizingBorder(const FrameContext& context, int border, bool active)
{
    const auto [width, height] = context.size;
    // This covers the caption's place too, so the caption has to be painted after it.
    context.fill({0, 0, width, height}, active ? COLOR_ACTIVEBORDER : COLOR_INACTIVEBORDER);
    context.outline({border - 1, border - 1, width - border + 1, height - border + 1});
    // Where the corners end, by which both width and height change.
    const int corner = GetSystemMetrics(SM_CXSIZE) + border;
    // The marks mirror each other: with a width of 200 and a corner of 22 they stand at 22 and
    // 177, each 22 pixels from its edge.
    for (const int x : {corner, width - corner - 1})
        for (const int y : {0, height - border})
            context.fill({x, y, x + 1, y + border}, COLOR_WINDOWFRAME);
    for (const int y : {corner, height - corner - 1})
        for (const int x : {0, width - border})
            context.fill({x, y, x + border, y + 1}, COLOR_WINDOWFRAME);
}

void drawTitle(HDC context, std::string title, const RECT& room, bool active)
{
    LOGFONT description{.lfHeight = -9, .lfWeight = FW_BOLD, .lfPitchAndFamily = 0x26};
    // copy appends no NUL. The last byte is zero already, because the initializer clears what it
    // doesn't name.
    runtimeText(RuntimeText::DefaultFace).copy(description.lfFaceName, sizeof description.lfFaceName - 1);
    LocalizeLogFont(13, &description);
    const HFONT font = CreateFontIndirect(&description);
    const HGDIOBJ before = SelectObject(context, font);
    SIZE extent;
    // Shortens the title from its end until it fits, down to nothing if need be. The extent left
    // over is that of the shortened text, by which it is centred below.
    while (GetTextExtentPoint(context, title.data(), int(title.size()), &extent) && extent.cx > sizeOf(room).cx
           && !title.empty())
        title.pop_back();
    SetBkMode(context, TRANSPARENT);
    SetTextColor(context, GetSysColor(active ? COLOR_CAPTIONTEXT : COLOR_INACTIVECAPTIONTEXT));
    TextOut(context, room.left + (sizeOf(room).cx - extent.cx) / 2, room.top, title.data(), int(title.size()));
    // A font can't be deleted properly while it is selected, so the former one goes back first.
    SelectObject(context, before);
    DeleteObject(font);
}

POINT inFrame(HWND window, POINT screen)
{
    RECT frame;
    GetWindowRect(window, &frame);
    return {screen.x - frame.left, screen.y - frame.top};
}

// The button that is held down.
std::optional<CaptionButton> held;
bool heldLooksPressed = false;

void showHeld(HWND window, bool pressed)
{
    // Draws only on a change, so that moving the mouse within the button repaints nothing. A
    // button must be held, as held is dereferenced.
    if (std::exchange(heldLooksPressed, pressed) != pressed)
        DrawCaptionButton(FrameContext(window), window, *held, pressed);
}

}

void PaintShadowFrame(HWND window)
{
    constexpr int depth = 12, inset = 8;
    constexpr uint32_t patternAndTarget = 0x00A000C9;
    // Rows of a monochrome bitmap are padded to 16 bits, hence one uint16_t for each row of 8
    // pixels.
    constexpr uint16_t halftone[] = {0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55, 0xAA, 0x55};
    const FrameContext context(window);
    const auto [width, height] = context.size;
    context.fill({0, 0, width - depth, height - depth}, COLOR_WINDOWFRAME);

    const HBITMAP pattern = CreateBitmap(8, 8, 1, 1, halftone);
    const HBRUSH brush = CreatePatternBrush(pattern);
    const HGDIOBJ before = SelectObject(context, brush);
    // Both strips cover the lower right corner. Combining the same pattern by AND a second time
    // changes nothing there, so the corner gets no darker.
    PatBlt(context, inset, height - depth, width - inset, depth, patternAndTarget);
    PatBlt(context, width - depth, inset, depth, height - inset, patternAndTarget);
    SelectObject(context, before);
    DeleteObject(brush);
    DeleteObject(pattern);
}

void ShadowFrameNcCalcSize(RECT* rect)
{
    *rect = {rect->left + shadowedBorders.left, rect->top + shadowedBorders.top, rect->right - shadowedBorders.right,
             rect->bottom - shadowedBorders.bottom};
}

void PaintPaletteCaption(HWND window, bool active)
{
    const FrameContext context(window);
    if (hasStyle(window, WS_THICKFRAME))
        drawSizingBorder(context, borderOf(window), active);
    context.outline({0, 0, context.size.cx, context.size.cy});
    RECT caption = captionOf(window);
    context.fill(caption, active ? COLOR_ACTIVECAPTION : COLOR_INACTIVECAPTION);
    context.fill({caption.left, caption.bottom, caption.right, caption.bottom + 1}, COLOR_WINDOWFRAME);
    // buttonsOf runs once, before the first round, and narrows caption through its reference. The
    // title below is fitted into what remains.
    for (const CaptionButton& button : buttonsOf(window, caption))
        DrawCaptionButton(context, window, button, false);
    drawTitle(context, GetWindowText(window), caption, active);
}

void PaletteCaptionNcCalcSize(HWND window, RECT* rect)
{
    InflateRect(rect, -borderOf(window), -borderOf(window));
    rect->top += paletteCaptionHeight;
}

LRESULT PaletteCaptionHitTest(HWND window, POINT screen)
{
    RECT frame;
    GetWindowRect(window, &frame);
    if (!PtInRect(&frame, screen))
        return HTNOWHERE;
    RECT client = frame;
    // The same calculation as for the layout, so the answer agrees with where the client area
    // really lies.
    PaletteCaptionNcCalcSize(window, &client);
    if (PtInRect(&client, screen))
        return HTCLIENT;
    InflateRect(&frame, -borderOf(window), -borderOf(window));
    // The system tells the sides and corners of a sizing border apart. A thin border can't be
    // dragged and falls through to HTCAPTION.
    if (hasStyle(window, WS_THICKFRAME) && !PtInRect(&frame, screen))
        return DefWindowProc(window, WM_NCHITTEST, 0, packed(screen));
    RECT caption = captionOf(window);
    for (const CaptionButton& button : buttonsOf(window, caption))
        if (PtInRect(&button.rect, inFrame(window, screen)))
            return button.part;
    return HTCAPTION;
}

bool PaletteCaptionButtonDown(HWND window, int hit)
{
    RECT caption = captionOf(window);
    for (const CaptionButton& button : buttonsOf(window, caption)) {
        if (button.part == hit) {
            held = button;
            // Without this, a value left from before could make showHeld see no change and draw
            // nothing.
            heldLooksPressed = false;
            showHeld(window, true);
            // Moves and the release have to arrive here even when the mouse has left the window.
            SetCapture(window);
            return false;
        }
    }
    return true;
}

bool PaletteCaptionTrack(HWND window, uint32_t message, POINT client)
{
    if (!held)
        return true;
    ClientToScreen(window, &client);
    const bool inside = PtInRect(&held->rect, inFrame(window, client));
    // Needs held, so it comes before held is emptied. On release the button is drawn raised
    // wherever the mouse is.
    showHeld(window, inside && message != WM_LBUTTONUP);
    if (message != WM_LBUTTONUP)
        return false;

    // Emptied before the capture is released and the command sent: both can run other window code,
    // which must find no button held.
    const int part = std::exchange(held, {})->part;
    ReleaseCapture();
    const uint32_t command = part == HTSYSMENU ? SC_CLOSE
        : part == HTMINBUTTON                  ? SC_MINIMIZE
        : IsZoomed(window)                     ? SC_RESTORE
                                               : SC_MAXIMIZE;
    // Letting go outside the button cancels it. The command comes last because it may destroy the
    // window.
    if (inside)
        SendMessage(window, WM_SYSCOMMAND, command, 0);
    return false;
}
