// System menus: what a window's caption offers. Each window has a copy of its own
// as soon as somebody asks for it.

#include "platform/inner/menu.h"

#include "platform/window.h"

namespace platform {
namespace {

// A property, so that it goes with the window.
constexpr const char* property = "VellumiaSystemMenu";

struct Copy {
    HWND window;
    HMENU menu;

    bool isUsed() const { return HMENU(GetProp(window, property)) == menu; }
};

// Those of windows that are gone are destroyed when the next one is made.
std::vector<Copy>& copies()
{
    static std::vector<Copy> all;
    return all;
}

constexpr struct {
    uint32_t command;  // 0: a line between the others
    const char* text;
} standard[] = {
    {SC_RESTORE, "&Restore"},     {SC_MOVE, "&Move"},         {SC_SIZE, "&Size"},
    {SC_MINIMIZE, "Mi&nimize"},   {SC_MAXIMIZE, "Ma&ximize"}, {0, ""},
    {SC_CLOSE, "&Close\tAlt+F4"},
};

HMENU makeCopy(HWND window)
{
    std::erase_if(copies(), [](const Copy& copy) { return !copy.isUsed() && (DestroyMenu(copy.menu), true); });
    const HMENU menu = CreatePopupMenu();
    for (const auto& item : standard)
        AppendMenu(menu, item.command ? MF_STRING : MF_SEPARATOR, item.command, item.text);
    SetProp(window, property, menu);
    copies().push_back({window, menu});
    return menu;
}

}

HMENU GetSystemMenu(HWND window, bool toDefault)
{
    if (!IsWindow(window)) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return 0;
    }
    if (toDefault) {
        RemoveProp(window, property);
        return 0;
    }
    const auto menu = HMENU(GetProp(window, property));
    return IsMenu(menu) ? menu : makeCopy(window);
}

HMENU systemMenuOf(HWND window)
{
    const HMENU menu = GetSystemMenu(window, false);
    const auto style = uint32_t(GetWindowLong(window, GWL_STYLE));
    const bool least = style & WS_MINIMIZE, most = style & WS_MAXIMIZE;
    const auto enable = [&](uint32_t command, bool enabled) {
        EnableMenuItem(menu, command, enabled ? MF_ENABLED : MF_GRAYED);
    };
    enable(SC_RESTORE, least || most);
    enable(SC_MOVE, !most);
    enable(SC_SIZE, style & WS_THICKFRAME && !least && !most);
    enable(SC_MINIMIZE, style & WS_MINIMIZEBOX && !least);
    enable(SC_MAXIMIZE, style & WS_MAXIMIZEBOX && !most);
    return menu;
}

}
