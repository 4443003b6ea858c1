// Open menus: their windows, what is selected in them, and the messages about it.

#include "platform/inner/openmenus.h"

#include "platform/desktoplook.h"
#include "platform/inner/native.h"

#include <QGuiApplication>
#include <QScreen>

namespace platform {
namespace {

constexpr const char* className = "#32768";  // scripts look for it
constexpr int overlap = 3;                   // of a pop-up and the one it belongs to
constexpr uint32_t closed = 0xFFFF;          // flags of the last WM_MENUSELECT

OpenMenus* running = nullptr;

RECT screenAround(POINT at)
{
    if (desktopFrames())
        if (const QScreen* screen = QGuiApplication::screenAt(QPoint(at.x, at.y)))
            return rectOf(screen->geometry());
    const SIZE size = screenSize();
    return {0, 0, size.cx, size.cy};
}

LRESULT popupProcedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    switch (message) {
    case WM_PAINT: {
        PAINTSTRUCT paint;
        const HDC dc = BeginPaint(window, &paint);
        for (const OpenMenus* open = running; open; open = open->before)
            for (const OpenMenu& level : open->levels)
                if (level.window == window)
                    if (const std::optional<Menu> menu = level.asShown())
                        drawPopup(dc, *menu, level.layout, level.selected);
        EndPaint(window, &paint);
        return 0;
    }
    case WM_ERASEBKGND:
        return 1;
    case WM_MOUSEACTIVATE:
        return MA_NOACTIVATE;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

const WNDCLASS description{.style = CS_SAVEBITS | CS_GLOBALCLASS | CS_DESKTOPLOOK,
                           .lpfnWndProc = popupProcedure,
                           .hCursor = IDC_ARROW,
                           .lpszClassName = className};
const ATOM registered = RegisterClass(&description);

}

std::optional<Menu> OpenMenu::asShown() const
{
    const std::shared_ptr<Menu> now = menuOf(menu);
    if (!now)
        return {};
    Menu shown = *now;
    for (size_t i = 0; i < std::min(shown.items.size(), texts.size()); i++)
        shown.items[i].text = texts[i];
    return shown;
}

OpenMenus::OpenMenus(HWND menuOwner, HMENU menu, Kind which) : owner(menuOwner), kind(which), before(running)
{
    running = this;
    levels.push_back({.menu = menu, .layout = {}, .corner = {}});
}

OpenMenus::~OpenMenus()
{
    running = before;
    for (auto level = levels.rbegin(); level != levels.rend(); ++level)
        if (level->window)
            DestroyWindow(level->window);
    if (GetCapture() == owner)
        ReleaseCapture();
    if (kind == Kind::Bar)
        drawBarNow(owner);
}

bool OpenMenus::begin()
{
    SetCapture(owner);
    SetCursor(LoadCursor(0, IDC_ARROW));
    SendMessage(owner, WM_INITMENU, levels[0].menu, 0);
    placeBar();
    return GetCapture() == owner && menuOf(levels[0].menu);
}

void OpenMenus::end()
{
    closeBelow(0);
    if (levels[0].window)
        DestroyWindow(std::exchange(levels[0].window, 0));
    levels[0].selected = -1;
    if (GetCapture() == owner)
        ReleaseCapture();
    SendMessage(owner, WM_MENUSELECT, MAKELONG(0, closed), 0);
}

const MenuItem* OpenMenus::item(size_t level, int position) const
{
    const std::shared_ptr<Menu> menu = level < levels.size() ? menuOf(levels[level].menu) : nullptr;
    return menu && position >= 0 && size_t(position) < menu->items.size() ? &menu->items[size_t(position)] : nullptr;
}

void OpenMenus::placeBar()
{
    const Window* const frame = ownWindow(owner);
    if (kind != Kind::Bar || !frame)
        return;
    const RECT place = barPlace(*frame);
    if (const std::shared_ptr<Menu> menu = menuOf(levels[0].menu))
        levels[0].layout = layOutBar(*menu, place.right - place.left);
    levels[0].corner = {frame->rect.left + frame->shift.x + place.left, frame->rect.top + frame->shift.y + place.top};
}

void OpenMenus::redraw(size_t level) const
{
    if (isBar(level)) {
        drawBarNow(owner);
    } else {
        InvalidateRect(levels[level].window, nullptr, false);
        UpdateWindow(levels[level].window);
    }
}

void OpenMenus::select(size_t level, int position, uint32_t how)
{
    if (levels[level].selected == position)
        return;
    levels[level].selected = position;
    redraw(level);
    tell(level, how);
}

void OpenMenus::tell(size_t level, uint32_t how) const
{
    int position = levels[level].selected;
    // Without an item of its own, a pop-up stands for the one it belongs to.
    if (position < 0 && level > 0)
        position = levels[--level].opened;
    if (const MenuItem* selected = item(level, position)) {
        const uint32_t number = selected->isPopup() ? uint32_t(position) : selected->number;
        const uint32_t flags = selected->flags | MF_HILITE | how | (kind == Kind::System ? MF_SYSMENU : 0);
        SendMessage(owner, WM_MENUSELECT, MAKELONG(number, flags), levels[level].menu);
    }
}

void OpenMenus::step(int by)
{
    const size_t level = deepest();
    const std::shared_ptr<Menu> menu = menuOf(levels[level].menu);
    const int count = menu ? int(menu->items.size()) : 0;
    int position = levels[level].selected;
    if (position < 0 && by < 0)
        position = 0;
    for (int i = 0; i < count; i++) {
        position = (position + by + count) % count;
        if (!menu->items[size_t(position)].isSeparator()) {
            select(level, position);
            return;
        }
    }
}

void OpenMenus::open(size_t level, int position)
{
    closeBelow(level);
    const MenuItem* const opener = item(level, position);
    if (!opener || !opener->isPopup() || !opener->isEnabled())
        return;
    OpenMenu next{.menu = opener->popup, .layout = {}, .corner = {}};
    SendMessage(owner, WM_INITMENUPOPUP, next.menu, MAKELONG(uintptr_t(position), kind == Kind::System));
    placeBar();  // the procedure may have changed it
    const std::shared_ptr<Menu> menu = menuOf(next.menu);
    if (!menu || menu->items.empty() || GetCapture() != owner || size_t(position) >= levels[level].layout.items.size())
        return;

    RECT from = levels[level].layout.items[size_t(position)];
    OffsetRect(&from, levels[level].corner.x, levels[level].corner.y);
    const RECT screen = screenAround({from.left, from.top});
    next.layout = layOutPopup(*menu, screen.bottom - screen.top);
    const SIZE size = next.layout.size;
    POINT corner = isBar(level) ? POINT{from.left, from.bottom} : POINT{from.right - overlap + 1, from.top - overlap};
    if (isBar(level) && corner.y + size.cy > screen.bottom) {
        if (from.top - size.cy >= screen.top)
            corner.y = from.top - size.cy;
        else
            corner.x = from.right + size.cx <= screen.right ? from.right : from.left - size.cx;
    }
    if (!isBar(level) && corner.x + size.cx > screen.right)
        corner.x = from.left - size.cx + overlap - 1;
    levels[level].opened = position;
    show(std::move(next), corner);
}

void OpenMenus::show(OpenMenu next, POINT corner)
{
    const RECT screen = screenAround(corner);
    const SIZE size = next.layout.size;
    next.corner = {std::max(screen.left, std::min(corner.x, screen.right - size.cx)),
                   std::max(screen.top, std::min(corner.y, screen.bottom - size.cy))};
    if (const std::shared_ptr<Menu> menu = menuOf(next.menu))
        std::ranges::transform(menu->items, std::back_inserter(next.texts), &MenuItem::text);
    // A Wayland desktop may have put the menu that it belongs to elsewhere, and keeps it beside that.
    const HWND above = levels.empty() || !levels.back().window ? GetTopLevelWindow(owner) : levels.back().window;
    next.window = CreateWindowEx(WS_EX_TOOLWINDOW | WS_EX_TOPMOST, className, "", WS_POPUP, next.corner.x,
                                 next.corner.y, size.cx, size.cy, above, 0, 0, nullptr);
    levels.push_back(std::move(next));
    const HWND window = levels.back().window;
    ShowWindow(window, SW_SHOWNOACTIVATE);
    UpdateWindow(window);
    // An owner that isn't on the desktop can't watch the pointer there.
    if (QWindow* const native = NativeOf(window); native && desktopFrames() && !NativeOf(owner))
        native->setMouseGrabEnabled(true);
}

bool OpenMenus::openAt(POINT corner, uint32_t flags, const RECT* keptFree)
{
    SendMessage(owner, WM_INITMENUPOPUP, levels[0].menu, MAKELONG(0, kind == Kind::System));
    const std::shared_ptr<Menu> menu = menuOf(levels[0].menu);
    if (!menu || menu->items.empty() || GetCapture() != owner)
        return false;
    const RECT screen = screenAround(corner);
    OpenMenu first = std::move(levels[0]);
    levels.clear();
    first.layout = layOutPopup(*menu, screen.bottom - screen.top);
    const SIZE size = first.layout.size;
    if (flags & (TPM_CENTERALIGN | TPM_RIGHTALIGN))
        corner.x -= flags & TPM_RIGHTALIGN ? size.cx : size.cx / 2;
    if (keptFree) {
        const POINT places[] = {corner,
                                {corner.x, keptFree->bottom},
                                {corner.x, keptFree->top - size.cy},
                                {keptFree->right, corner.y},
                                {keptFree->left - size.cx, corner.y}};
        for (const POINT& place : places) {
            const RECT covered = {place.x, place.y, place.x + size.cx, place.y + size.cy};
            RECT common;
            if (!IntersectRect(&common, &covered, keptFree) && IntersectRect(&common, &covered, &screen)
                && common == covered) {
                corner = place;
                break;
            }
        }
    }
    show(std::move(first), corner);
    return true;
}

void OpenMenus::closeBelow(size_t level)
{
    while (levels.size() > level + 1) {
        const HWND window = levels.back().window;
        levels.pop_back();
        DestroyWindow(window);
    }
    levels[level].opened = -1;
}

int OpenMenus::levelAt(POINT at) const
{
    for (size_t i = levels.size(); i-- > 0;) {
        const OpenMenu& level = levels[i];
        const RECT place = {level.corner.x, level.corner.y, level.corner.x + level.layout.size.cx,
                            level.corner.y + level.layout.size.cy};
        if (PtInRect(&place, at) && (!isBar(i) || itemAt(i, at) >= 0))
            return int(i);
    }
    return -1;
}

int OpenMenus::itemAt(size_t level, POINT at) const
{
    const std::vector<RECT>& items = levels[level].layout.items;
    at = {at.x - levels[level].corner.x, at.y - levels[level].corner.y};
    for (size_t i = 0; i < items.size(); i++)
        if (PtInRect(&items[i], at)) {
            const MenuItem* const found = item(level, int(i));
            return found && !found->isSeparator() ? int(i) : -1;
        }
    return -1;
}

int selectedInBar(HWND frame)
{
    for (const OpenMenus* open = running; open; open = open->before)
        if (open->owner == frame && open->kind == OpenMenus::Kind::Bar)
            return open->levels[0].selected;
    return -1;
}

}
