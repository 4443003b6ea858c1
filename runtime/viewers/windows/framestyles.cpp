// Frames that the runtime paints itself. All coordinates count from the window's corner.

#include "runtime/viewers/framestyles.h"

#include "platform/font.h"
#include "platform/image.h"
#include "platform/input.h"
#include "platform/windowshape.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/inner/windows.h"
#include "util/language.h"

namespace runtime {
namespace {

constexpr int buttonWidth = 14, cellHeight = 11, shadowDepth = 12;

// Of the bitmap with the buttons. Each is followed by its pressed look.
enum Cell { CloseCell = 0, MinimiseCell = 2, MaximiseCell = 4, RestoreCell = 6 };

// A context for the frame around the client area.
class FrameContext {
public:
    explicit FrameContext(HWND window) : window_(window), context_(GetWindowDC(window))
    {
        RECT frame;
        GetWindowRect(window, &frame);
        size = sizeOf(frame);
        const RECT client = clientInFrame(window);
        ExcludeClipRect(context_, client.left, client.top, client.right, client.bottom);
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

bool hasStyle(HWND window, uint32_t style) { return GetWindowLong(window, GWL_STYLE) & style; }

int borderOf(HWND window) { return GetSystemMetrics(hasStyle(window, WS_THICKFRAME) ? SM_CXFRAME : SM_CXBORDER); }

// Without the line below it.
RECT captionOf(HWND window)
{
    RECT frame;
    GetWindowRect(window, &frame);
    const int border = borderOf(window);
    return {border, border, sizeOf(frame).cx - border, border + paletteCaptionHeight - 1};
}

struct CaptionButton {
    int part;  // as WM_NCHITTEST answers
    Cell cell;
    RECT rect;  // with the line below it
};

// They take their room off the caption.
std::vector<CaptionButton> buttonsOf(HWND window, RECT& caption)
{
    std::vector<CaptionButton> buttons;
    const auto add = [&](int part, Cell cell, LONG left) {
        buttons.push_back({part, cell, {left, caption.top, left + buttonWidth, caption.top + paletteCaptionHeight}});
    };
    if (hasStyle(window, WS_SYSMENU)) {
        add(HTSYSMENU, CloseCell, caption.left);
        caption.left += buttonWidth;
    }
    if (hasStyle(window, WS_MAXIMIZEBOX))
        add(HTMAXBUTTON, IsZoomed(window) ? RestoreCell : MaximiseCell, caption.right -= buttonWidth);
    if (hasStyle(window, WS_MINIMIZEBOX))
        add(HTMINBUTTON, MinimiseCell, caption.right -= buttonWidth);
    return buttons;
}

void DrawCaptionButton(HDC context, int cell, int x, int y)
{
    constexpr uint32_t resource = 1883;
    static const HBITMAP cells = LoadBitmap(state.module, resource);
    POINT sizes[] = {{}, {buttonWidth, cellHeight}};
    DPtoLP(context, sizes, std::size(sizes));
    const int width = sizes[1].x - sizes[0].x, height = sizes[1].y - sizes[0].y;
    const HDC source = CreateCompatibleDC(context);
    const HGDIOBJ before = SelectObject(source, cells);
    SetMapMode(source, GetMapMode(context));
    BitBlt(context, x, y, width, height, source, cell * width, 0, SRCCOPY);
    SelectObject(source, before);
    DeleteDC(source);
}

void drawSizingBorder(const FrameContext& context, int border, bool active)
{
    const auto [width, height] = context.size;
    context.fill({0, 0, width, height}, active ? COLOR_ACTIVEBORDER : COLOR_INACTIVEBORDER);
    context.outline({border - 1, border - 1, width - border + 1, height - border + 1});
    // Where the corners end, by which both width and height change.
    const int corner = GetSystemMetrics(SM_CXSIZE) + border;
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
    runtimeText(RuntimeText::DefaultFace).copy(description.lfFaceName, sizeof description.lfFaceName - 1);
    LocalizeLogFont(13, &description);
    const HFONT font = CreateFontIndirect(&description);
    const HGDIOBJ before = SelectObject(context, font);
    SIZE extent;
    while (GetTextExtentPoint(context, title.data(), int(title.size()), &extent) && extent.cx > sizeOf(room).cx
           && !title.empty())
        title.pop_back();
    SetBkMode(context, TRANSPARENT);
    SetTextColor(context, GetSysColor(active ? COLOR_CAPTIONTEXT : COLOR_INACTIVECAPTIONTEXT));
    TextOut(context, room.left + (sizeOf(room).cx - extent.cx) / 2, room.top + 1, title.data(), int(title.size()));
    SelectObject(context, before);
    DeleteObject(font);
}

POINT inFrame(HWND window, POINT screen)
{
    RECT frame;
    GetWindowRect(window, &frame);
    return {screen.x - frame.left, screen.y - frame.top};
}

// The button that is held down, while its window has the mouse.
struct HeldButton {
    HWND window;
    CaptionButton button;
    bool looksPressed = false;
};
std::optional<HeldButton> held;

void showHeld(bool pressed)
{
    const CaptionButton& button = held->button;
    if (std::exchange(held->looksPressed, pressed) != pressed && IsWindow(held->window))
        DrawCaptionButton(FrameContext(held->window), button.cell + pressed, button.rect.left, button.rect.top);
}

void letGo()
{
    showHeld(false);
    if (std::exchange(held, {})->window == GetCapture())
        ReleaseCapture();
}

std::optional<uint32_t> commandAt(HWND window, POINT screen)
{
    switch (SendMessage(window, WM_NCHITTEST, 0, packed(screen))) {
    case HTSYSMENU:
        return SC_CLOSE;
    case HTMINBUTTON:
        return SC_MINIMIZE;
    case HTMAXBUTTON:
        return IsZoomed(window) ? SC_RESTORE : SC_MAXIMIZE;
    default:
        return {};
    }
}

}

void PaintShadowFrame(HWND window)
{
    const FrameContext context(window);
    const auto [width, height] = context.size;
    const RECT whole{0, 0, width, height};
    const HBRUSH shadow = CreateSolidBrush(RGB(0x80, 0x80, 0x80));
    FillRect(context, &whole, shadow);
    DeleteObject(shadow);
    context.fill({0, 0, width - shadowDepth, height - shadowDepth}, COLOR_WINDOWFRAME);
}

void shapeFrame(const VIEWER& viewer)
{
    constexpr int inset = 8;
    const bool hasShadow = FrameStyleOf(viewer) == FrameStyle::Shadowed && !IsIconic(viewer.hwndFrame);
    LeaveOutShadowCorners(viewer.hwndFrame, hasShadow ? shadowDepth : 0, inset);
}

void ShadowFrameNcCalcSize(RECT* rect)
{
    *rect = {rect->left + shadowedBorders.left, rect->top + shadowedBorders.top, rect->right - shadowedBorders.right,
             rect->bottom - shadowedBorders.bottom};
}

LRESULT PaintPaletteCaption(HWND window, uint32_t message, bool becomesActive)
{
    const bool active = message == WM_NCACTIVATE ? becomesActive : GetActiveWindow() == window;
    const FrameContext context(window);
    if (hasStyle(window, WS_THICKFRAME))
        drawSizingBorder(context, borderOf(window), active);
    context.outline({0, 0, context.size.cx, context.size.cy});
    RECT caption = captionOf(window);
    context.fill(caption, active ? COLOR_ACTIVECAPTION : COLOR_INACTIVECAPTION);
    context.fill({caption.left, caption.bottom, caption.right, caption.bottom + 1}, COLOR_WINDOWFRAME);
    for (const CaptionButton& button : buttonsOf(window, caption))
        DrawCaptionButton(context, button.cell, button.rect.left, button.rect.top);
    drawTitle(context, GetWindowText(window), caption, active);
    return message == WM_NCACTIVATE && !active;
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
    PaletteCaptionNcCalcSize(window, &client);
    if (PtInRect(&client, screen))
        return HTCLIENT;
    if (hasStyle(window, WS_THICKFRAME)) {
        InflateRect(&frame, -borderOf(window), -borderOf(window));
        if (!PtInRect(&frame, screen))
            return DefWindowProc(window, WM_NCHITTEST, 0, packed(screen));
    }
    // A thin border beside or below the page is no button.
    if (screen.y >= client.top)
        return HTCAPTION;
    if (hasStyle(window, WS_SYSMENU) && screen.x - frame.left < buttonWidth - 1)
        return HTSYSMENU;
    for (const auto& [style, part] : {std::pair(WS_MAXIMIZEBOX, HTMAXBUTTON), std::pair(WS_MINIMIZEBOX, HTMINBUTTON)})
        if (hasStyle(window, style) && screen.x > (frame.right -= buttonWidth))
            return part;
    return HTCAPTION;
}

bool PaletteCaptionButtonDown(HWND window, int hit)
{
    RECT caption = captionOf(window);
    const std::vector<CaptionButton> buttons = buttonsOf(window, caption);
    const auto button = std::ranges::find(buttons, hit, &CaptionButton::part);
    if (button == buttons.end())
        return true;
    if (held)
        letGo();
    held = {window, *button};
    showHeld(true);
    SetCapture(window);
    return false;
}

bool PaletteCaptionTrack(HWND window, uint32_t message, POINT client)
{
    // Whoever has taken the mouse may have got the release too.
    if (held && (message == WM_CANCELMODE || GetCapture() != held->window))
        letGo();
    if (!held || held->window != window)
        return true;
    POINT screen = client;
    ClientToScreen(window, &screen);
    const bool inside = PtInRect(&held->button.rect, inFrame(window, screen));
    if (message != WM_LBUTTONUP) {
        showHeld(inside);
        return false;
    }
    letGo();
    if (const std::optional<uint32_t> command = inside ? commandAt(window, screen) : std::nullopt)
        SendMessage(window, WM_SYSCOMMAND, *command, 0);
    return false;
}

}
