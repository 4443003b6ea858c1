// Menus at work: one loop that has the mouse and the keyboard until the user has
// chosen or turned away. Painting, timers and sent messages go on meanwhile.
// Whoever takes the capture away ends the menu.

#include "platform/inner/openmenus.h"

#include "platform/inner/answer.h"
#include "platform/inner/attention.h"
#include "platform/inner/bar.h"
#include "platform/inner/keyboard.h"
#include "platform/inner/tree.h"

namespace platform {
namespace {

constexpr uint32_t openDelay = 250;  // the pointer may cut a corner on its way into a pop-up
constexpr int stillNear = 4;

std::string chosenText;  // what the user has chosen last

// What the owner does with a letter that no item has.
LRESULT offerLetter(HWND owner, HMENU menu, uint16_t letters, uint32_t flags)
{
    return SendMessage(owner, WM_MENUCHAR, MAKELONG(letters, flags), menu);
}

// The typed letter, and then that of its key, which stands above it; 0: it is the same.
bool isEitherTaken(uint16_t letters, const auto& isTaken)
{
    return isTaken(letters) || (HIBYTE(letters) && isTaken(HIBYTE(letters)));
}

void tryLetters(uint16_t letters, const auto& isTaken)
{
    if (!isEitherTaken(letters, isTaken))
        MessageBeep(0);
}

class MenuLoop : public OpenMenus {
public:
    MenuLoop(HWND owner, HMENU menu, Kind kind, uint32_t flags = 0)
        : OpenMenus(owner, menu, kind), flags_(flags), activeBefore_(GetActiveWindow()), last_(lastPointer())
    {
    }

    void press(POINT at) { mouse(WM_LBUTTONDOWN, at); }
    bool letter(uint16_t letters);  // the lower one; false: nobody has taken it
    void selectFirst();
    // Runs to the end and posts what was chosen.
    void run();

private:
    bool isOurs(const MSG& m) const
    {
        return m.hwnd == owner && m.message >= WM_MOUSEFIRST && m.message <= WM_MOUSELAST;
    }
    // The user, in another window than that of the menu or the one from which it came up.
    bool isElsewhere() const
    {
        const HWND active = GetActiveWindow();
        return active != activeBefore_ && active != owner && !IsChild(active, owner);
    }
    void work(size_t level, int position);
    void workByKey(size_t level, int position);

    void mouse(uint32_t message, POINT at);
    void hover(POINT at);
    void release(POINT at);
    void pause(OpenMenu& level);

    void key(const MSG& m);
    void goAcross(int by);
    int besideIn(size_t level, int by) const;
    void back();

    const uint32_t flags_;
    const HWND activeBefore_;
    std::optional<POINT> start_;  // where the pointer was first seen
    POINT last_;
    std::optional<POINT> pressedInBar_;
    bool pressed_ = false;  // since the menu came up
    bool held_ = false;
    bool closesOnRelease_ = false;
    bool done_ = false;
    std::optional<uint16_t> chosen_;
    std::string text_;  // of that item
};

void MenuLoop::selectFirst()
{
    levels[deepest()].selected = -1;
    step(1);
}

// The user decided for an item.
void MenuLoop::work(size_t level, int position)
{
    const MenuItem* const decided = item(level, position);
    if (!decided || !decided->isEnabled())
        return;
    if (decided->isPopup()) {
        if (levels[level].opened != position)
            open(level, position);
        return;
    }
    chosen_ = decided->number;
    const std::vector<std::string>& texts = levels[level].texts;
    text_ = size_t(position) < texts.size() ? texts[size_t(position)] : "";
    done_ = true;
}

// A pop-up that the keyboard opens has its first item selected.
void MenuLoop::workByKey(size_t level, int position)
{
    work(level, position);
    if (levels.size() > level + 1)
        selectFirst();
}

void MenuLoop::mouse(uint32_t message, POINT at)
{
    if (!start_)
        start_ = at;
    const bool isRight = message >= WM_RBUTTONDOWN && message <= WM_RBUTTONDBLCLK;
    switch (message) {
    case WM_MOUSEMOVE:
        if (at != last_)
            hover(at);
        break;
    case WM_RBUTTONDOWN:
    case WM_RBUTTONDBLCLK:
    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK: {
        const int level = levelAt(at);
        if (level < 0 || (isRight && !(flags_ & TPM_RIGHTBUTTON)))
            break;
        pressed_ = held_ = true;
        pressedInBar_ = isBar(size_t(level)) ? std::optional(at) : std::nullopt;
        const int position = itemAt(size_t(level), at);
        closesOnRelease_ = isBar(size_t(level)) && levels[0].opened == position;
        select(size_t(level), position, MF_MOUSESELECT);
        if (levels[size_t(level)].opened != position)
            open(size_t(level), position);
        break;
    }
    case WM_LBUTTONUP:
    case WM_RBUTTONUP:
        if (!isRight || flags_ & TPM_RIGHTBUTTON)
            release(at);
        break;
    }
    last_ = at;
}

void MenuLoop::hover(POINT at)
{
    const int found = levelAt(at);
    if (found < 0) {
        if (!onlyBar())
            select(deepest(), -1, MF_MOUSESELECT);
        return;
    }
    const auto level = size_t(found);
    const int position = itemAt(level, at);
    // On the way into a pop-up the pointer may have touched other items.
    bool strayed = false;
    for (size_t i = 0; i < level; i++)
        if (levels[i].selected != levels[i].opened) {
            strayed = true;
            levels[i].selected = levels[i].opened;
            redraw(i);
            if (levels[i].window)
                KillTimer(levels[i].window, 1);
        }
    if (position == levels[level].selected) {
        if (strayed)
            tell(level, MF_MOUSESELECT);
        return;
    }
    closesOnRelease_ = false;
    const bool wasOpen = levels.size() > 1;
    select(level, position, MF_MOUSESELECT);
    if (!isBar(level))
        SetTimer(levels[level].window, 1, openDelay, nullptr);
    else if (wasOpen || held_)
        open(level, position);
}

// The pointer has rested on an item.
void MenuLoop::pause(OpenMenu& resting)
{
    KillTimer(resting.window, 1);
    if (resting.selected != resting.opened && resting.selected >= 0)
        open(size_t(&resting - levels.data()), resting.selected);
}

void MenuLoop::release(POINT at)
{
    held_ = false;
    const auto isNear = [&](POINT p) { return std::abs(at.x - p.x) <= stillNear && std::abs(at.y - p.y) <= stillNear; };
    // A long pop-up may have opened over its own title.
    const bool endsClickOnTitle = pressedInBar_ && isNear(*pressedInBar_);
    const int level = levelAt(at);
    if (closesOnRelease_ && level == 0)
        done_ = true;
    else if (!pressed_ && isNear(*start_))
        pressed_ = true;  // of the press that brought the menu up
    else if (level < 0)
        done_ = true;
    else if (!isBar(size_t(level)) && !endsClickOnTitle)
        work(size_t(level), itemAt(size_t(level), at));
    closesOnRelease_ = false;
}

void MenuLoop::key(const MSG& m)
{
    keepReleaseBack(uint32_t(m.wParam));
    const bool again = m.lParam & 1 << 30;
    const size_t level = deepest();
    const int selected = levels[level].selected;
    switch (m.wParam) {
    case VK_MENU:
        if (m.message == WM_KEYDOWN)
            break;  // AltGr, for a letter
        [[fallthrough]];
    case VK_F10:
        if (!again)
            done_ = true;
        break;
    case VK_ESCAPE:
        back();
        break;
    case VK_UP:
    case VK_DOWN:
        if (onlyBar())
            workByKey(0, selected);
        else
            step(m.wParam == VK_DOWN ? 1 : -1);
        break;
    case VK_HOME:
    case VK_END:
        levels[level].selected = -1;
        step(m.wParam == VK_HOME ? 1 : -1);
        break;
    case VK_LEFT:
        goAcross(-1);
        break;
    case VK_RIGHT:
        goAcross(1);
        break;
    case VK_RETURN:
        workByKey(level, selected);
        break;
    default:
        // A key that is still held from opening the menu must not choose in it.
        if (!again)
            TranslateMessage(&m);
    }
}

void MenuLoop::goAcross(int by)
{
    const size_t level = deepest();
    if (onlyBar()) {
        step(by);
        return;
    }
    const int selected = levels[level].selected;
    const MenuItem* const here = item(level, selected);
    if (by > 0 && here && here->isPopup() && here->isEnabled()) {
        workByKey(level, selected);
        return;
    }
    if (const int beside = besideIn(level, by); beside >= 0) {
        select(level, beside);
        return;
    }
    if (by < 0 && level > (kind == Kind::Bar ? 1u : 0u)) {
        back();
    } else if (kind == Kind::Bar) {
        closeBelow(0);
        step(by);
        open(0, levels[0].selected);
        if (levels.size() > 1)
            selectFirst();
    }
}

// In another column of the same menu, at about the same height; -1: none.
int MenuLoop::besideIn(size_t level, int by) const
{
    const std::vector<RECT>& items = levels[level].layout.items;
    const int selected = levels[level].selected;
    if (selected < 0 || size_t(selected) >= items.size())
        return -1;
    const RECT from = items[size_t(selected)];
    const auto distance = [&](size_t i) {
        return std::abs(items[i].left - from.left) * 10000 + std::abs(items[i].top - from.top);
    };
    int best = -1;
    for (size_t i = 0; i < items.size(); i++) {
        const bool isBeside = by > 0 ? items[i].left >= from.right : items[i].right <= from.left;
        const MenuItem* const there = item(level, int(i));
        if (isBeside && there && !there->isSeparator() && (best < 0 || distance(i) < distance(size_t(best))))
            best = int(i);
    }
    return best;
}

void MenuLoop::back()
{
    if (levels.size() == 1) {
        done_ = true;
        return;
    }
    closeBelow(deepest() - 1);
    tell(deepest());
}

bool MenuLoop::letter(uint16_t letters)
{
    const size_t level = deepest();
    const std::optional<Menu> menu = levels[level].asShown();
    Found found = menu ? findByLetter(*menu, char(letters), levels[level].selected + 1) : Found{};
    if (found.position < 0) {
        const LRESULT answer = offerLetter(owner, levels[level].menu, letters,
                                           (isBar(level) ? 0 : MF_POPUP) | (kind == Kind::System ? MF_SYSMENU : 0));
        switch (HIWORD(uintptr_t(answer))) {
        case MNC_IGNORE:
            return false;
        case MNC_CLOSE:
            done_ = true;
            return true;
        }
        found = {LOWORD(uintptr_t(answer)), HIWORD(uintptr_t(answer)) == MNC_EXECUTE};
        if (!item(level, found.position))
            return true;
    }
    select(level, found.position);
    if (found.isOnly)
        workByKey(level, found.position);
    return true;
}

void MenuLoop::run()
{
    while (!done_ && GetCapture() == owner && (GetActiveWindow() || !activeBefore_)) {
        MSG m;
        if (!PeekMessage(&m, 0, 0, 0, PM_NOREMOVE)) {
            WaitMessage();
            continue;
        }
        // These are for whoever runs outside: the end, a press beside the menu, and keys in a window where the user has
        // gone.
        const bool isPress = m.message == WM_LBUTTONDOWN || m.message == WM_RBUTTONDOWN || m.message == WM_MBUTTONDOWN
            || m.message == WM_LBUTTONDBLCLK || m.message == WM_RBUTTONDBLCLK;
        const bool isKey = m.message >= WM_KEYFIRST && m.message <= WM_KEYLAST;
        if (m.message == WM_QUIT || (isKey && isElsewhere())
            || (isPress && (GetCapture() != owner || (isOurs(m) && levelAt(m.pt) < 0))))
            break;
        if (!PeekMessage(&m, 0, m.message, m.message, PM_REMOVE))
            continue;
        if (isOurs(m))
            mouse(m.message, m.pt);
        else if (m.message == WM_KEYDOWN || m.message == WM_SYSKEYDOWN)
            key(m);
        else if (m.message == WM_CHAR || m.message == WM_SYSCHAR)
            tryLetters(MAKEWORD(m.wParam, letterOfKey(m.wParam, m.lParam)),
                       [this](uint16_t all) { return letter(all); });
        else if (m.message == WM_KEYUP || m.message == WM_SYSKEYUP)
            continue;
        else if (const auto resting = std::ranges::find(levels, m.hwnd, &OpenMenu::window);
                 m.message == WM_TIMER && m.hwnd && resting != levels.end())
            pause(*resting);
        else if (m.message == WM_SYSCOMMAND && m.wParam == SC_CLOSE) {
            end();  // no menu stays above what the program asks then
            DispatchMessage(&m);
            return;
        } else {
            DispatchMessage(&m);
        }
    }
    end();
    if (!chosen_)
        return;
    noteAnswer();
    if (kind == Kind::Bar)
        chosenText = text_;
    if (kind == Kind::System)
        // Sizing by the menu pulls at the lower right corner.
        PostMessage(owner, WM_SYSCOMMAND, chosen_ == SC_SIZE ? SC_SIZE | (HTBOTTOMRIGHT - HTLEFT + 1) : *chosen_,
                    LPARAM(MAKELONG(uintptr_t(last_.x), uintptr_t(last_.y))));
    else
        PostMessage(owner, WM_COMMAND, *chosen_, 0);
}

}

std::string GetChosenMenuText() { return chosenText; }

bool BarPress(HWND frame, POINT screen)
{
    MenuLoop loop(frame, GetMenu(frame), MenuLoop::Kind::Bar);
    if (!loop.begin() || loop.levelAt(screen) < 0)
        return false;
    loop.press(screen);
    loop.run();
    return true;
}

bool BarKey(HWND frame, uint16_t letters)
{
    const HMENU menu = GetMenu(frame);
    if (letters == ' ' || (!letters && !menu))
        return SystemMenu(frame);
    const auto isMarked = [=](uint16_t all) {
        return HIWORD(uintptr_t(offerLetter(frame, menu, all, 0))) != MNC_IGNORE;
    };
    if (!menu) {
        tryLetters(letters, isMarked);
        return false;
    }
    if (IsIconic(frame))
        return false;
    MenuLoop loop(frame, menu, MenuLoop::Kind::Bar);
    if (!loop.begin())
        return false;
    if (letters)
        tryLetters(letters, [&](uint16_t all) { return loop.letter(all); });
    else
        loop.selectFirst();
    // A letter that no menu has leaves the line as it was.
    if (loop.levels[0].selected >= 0)
        loop.run();
    return true;
}

bool SystemMenu(HWND window)
{
    const Window* const w = ownWindow(window);
    if (!w || w->framed || !w->has(WS_CAPTION | WS_SYSMENU))
        return false;
    MenuLoop loop(window, systemMenuOf(window), MenuLoop::Kind::System);
    RECT r;
    GetWindowRect(window, &r);
    const int border = w->has(WS_THICKFRAME) ? GetSystemMetrics(SM_CXFRAME) : GetSystemMetrics(SM_CXDLGFRAME);
    const POINT corner = {r.left + border, r.top + border + GetSystemMetrics(SM_CYCAPTION) - 1};
    if (!loop.begin() || !loop.openAt(corner, 0, nullptr))
        return false;
    loop.run();
    return true;
}

bool TrackPopupMenu(HMENU menu, uint32_t flags, int x, int y, int, HWND owner, const RECT* keptFree)
{
    if (!IsMenu(menu) || !ownWindow(owner) || !isUiThread()) {
        SetLastError(IsMenu(menu) ? ERROR_INVALID_WINDOW_HANDLE : ERROR_INVALID_HANDLE);
        return false;
    }
    if (const std::optional<int> answer =
            answerOfTest({.kind = TestQuestion::Kind::Menu, .title = {}, .text = {}, .menu = menu})) {
        if (*answer)
            PostMessage(owner, WM_COMMAND, uint16_t(*answer), 0);
        return true;
    }
    MenuLoop loop(owner, menu, MenuLoop::Kind::Popup, flags);
    if (!loop.begin() || !loop.openAt({x, y}, flags, keptFree))
        return false;
    loop.run();
    return true;
}

}
