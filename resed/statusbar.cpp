// The status bar of the editor of menu bars: a text, or "Ready" once the pointer has been over it.

#include "resed/editorshell.h"

#include "base/model/arguments.h"
#include "platform/font.h"
#include "platform/input.h"
#include "resed/inner/texts.h"

using namespace resed;

namespace {

constexpr char barClass[] = "MenuStatusBar";

// The part behind the public MenuStatusBar. DeleteMenuStatusBar casts back to it, so a bar must
// come from CreateMenuStatusBar.
struct Bar : MenuStatusBar {
    // Belongs to whoever sent WM_SETFONT and is not deleted here. With 0, paint uses the system
    // font.
    HFONT font = 0;
    WPARAM mode = STATUS_SHOWS_TEXT;
    std::string text;

    void paint() const;
    bool setMode(WPARAM wanted);
    void setText(std::string wanted);
};

void Bar::paint() const
{
    PAINTSTRUCT painting;
    const HDC context = BeginPaint(window, &painting);
    RECT whole;
    GetClientRect(window, &whole);
    // Three nested areas make the raised edge. In a client area of 100 by 20, lit ends at 99 and
    // 19, leaving a shadow line at the right and bottom. The inside starts at 1 and 1, leaving a
    // light line at the left and top.
    const RECT lit{0, 0, whole.right - 1, whole.bottom - 1}, inside{1, 1, lit.right, lit.bottom};
    FillRect(context, &whole, GetSysColorBrush(COLOR_BTNSHADOW));
    FillRect(context, &lit, GetSysColorBrush(COLOR_BTNHIGHLIGHT));

    const HGDIOBJ before = SelectObject(context, font ? font : GetStockObject(SYSTEM_FONT));
    SetBkColor(context, GetSysColor(COLOR_BTNFACE));
    SetTextColor(context, GetSysColor(COLOR_BTNTEXT));
    SIZE letter;
    GetTextExtentPoint32(context, "X", 1, &letter);
    const std::string shown = mode == STATUS_SHOWS_READY ? textOf(Text::Ready) : text;
    // ETO_OPAQUE fills the inside with the face colour in the same call that draws the text. The
    // text starts half an X from the edge and is centred: a height of 20 and letters of 16 put it
    // at 2.
    ExtTextOut(context, inside.left + letter.cx / 2, (whole.bottom - letter.cy) / 2, ETO_OPAQUE | ETO_CLIPPED, &inside,
               shown.data(), uint32_t(shown.size()), nullptr);
    SelectObject(context, before);
    EndPaint(window, &painting);
}

bool Bar::setMode(WPARAM wanted)
{
    // exchange answers the old mode, so a repeated one causes no painting and answers false.
    return std::exchange(mode, wanted) != wanted && InvalidateRect(window, nullptr, false);
}

void Bar::setText(std::string wanted)
{
    // This comes before the comparison: an unchanged text must still replace "Ready".
    setMode(STATUS_SHOWS_TEXT);
    if (wanted == text)
        return;
    text = std::move(wanted);
    InvalidateRect(window, nullptr, false);
    UpdateWindow(window);
}

LRESULT barProc(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    Bar* const bar = pointerIn<Bar>(GetWindowLong(window, GWL_USERDATA));
    // Until CreateMenuStatusBar has stored the pointer, messages find no bar. WM_NULL matches no
    // case, so they go on to DefWindowProc under their own number.
    switch (bar ? message : WM_NULL) {
    case WM_PAINT:
        bar->paint();
        return 0;
    case WM_ERASEBKGND:
        // paint covers the whole client area, so erasing first would just flicker.
        return 0;
    case WM_SETFONT:
        bar->font = HFONT(wParam);
        break;
    case WM_MOUSEMOVE:
        bar->setMode(STATUS_SHOWS_READY);
        return 1;
    case STATUS_SET_MODE:
        return bar->setMode(wParam);
    case STATUS_SET_TEXT:
        // With a module, the low word of lParam is the string's number. Without one, lParam points
        // to the text, and 0 clears it.
        bar->setText(wParam       ? LoadString(HMODULE(wParam), LOWORD(lParam))
                         : lParam ? pointerIn<const char>(lParam)
                                  : "");
        return 1;
    case WM_SYSCOLORCHANGE:  // the colours are asked for at each painting
    case STATUS_UNUSED1:
    case STATUS_UNUSED2:
        return 1;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

}

MenuStatusBar* CreateMenuStatusBar(HWND parent, const RECT* place, ARG, uint32_t id)
{
    if (textOf(Text::Editing).empty() || textOf(Text::MenuLevel).empty() || textOf(Text::Ready).empty())
        return nullptr;
    WNDCLASS description;
    // The class stays registered after the first bar, so later ones find it here.
    if (!GetClassInfo(thisModule(), barClass, &description)) {
        description = {.style = CS_HREDRAW | CS_VREDRAW,
                       .lpfnWndProc = barProc,
                       .hInstance = thisModule(),
                       .hCursor = LoadCursor(0, IDC_ARROW),
                       .lpszClassName = barClass};
        RegisterClass(&description);
    }
    const HWND window =
        CreateWindowEx(0, barClass, "", WS_CHILD | WS_VISIBLE | WS_BORDER, place->left, place->top,
                       place->right - place->left, place->bottom - place->top, parent, id, thisModule(), nullptr);
    if (!window)
        return nullptr;
    Bar* const bar = new Bar;
    bar->window = window;
    SetWindowLong(window, GWL_USERDATA, toArg(bar));
    return bar;
}

void DeleteMenuStatusBar(MenuStatusBar* bar)
{
    // The window goes first: messages sent while it is destroyed still reach the bar through its
    // stored pointer.
    if (bar)
        DestroyWindow(bar->window);
    delete static_cast<Bar*>(bar);
}
