// Menus at work: one loop that has the mouse and the keyboard until the user has
// chosen or turned away. Painting, timers and sent messages go on meanwhile.
//
// While it runs:
// - The first level is the frame's menu line or a pop-up; each other level is the
//   pop-up of an item of the level before it.
// - The owner holds the capture. Whoever takes it away ends the menu.
// - Procedures may change or destroy menus at any time, so items are looked up
//   again after each message that was sent.

#include "platform/inner/menu.h"

#include "platform/inner/answer.h"
#include "platform/inner/bar.h"
#include "platform/inner/native.h"
#include "platform/input.h"

#include <QGuiApplication>
#include <QScreen>

namespace platform {

namespace {

// Runs a menu for an owner window and posts what was chosen as WM_COMMAND, or as WM_SYSCOMMAND
// from a system menu. The entry points at the end put a MenuLoop on the stack, call begin(), bring
// up, press or select something in the first level, and then call run(). That pulls messages and
// hands them to mouse(), key(), letter() or pause(), which work on the vector of levels and set
// done_ when the menu should end. The keyboard goes to the last level, the mouse to whichever
// level lies under it. Nested loops are chained through running and before, so that painting finds
// the levels of them all.
constexpr const char* className = "#32768";         // scripts look for it
constexpr uint32_t openDelay = 250;                 // the pointer may cut a corner on its way into a pop-up
// Pixels in each direction; a release this near to start_ may still belong to the press that
// opened the menu.
constexpr int stillNear = 4;
constexpr int overlap = 3;                          // of a pop-up and the one it belongs to
constexpr uint32_t closed = 0xFFFF;                 // flags of the last WM_MENUSELECT

// The rectangles in layout count from corner, so a screen point has to be shifted before it is
// compared with them. While the pointer rests on one item and the pop-up of another is still up,
// selected and opened differ.
struct Level {
    HMENU menu = 0;
    HWND window = 0;                // 0: the frame's menu line
    MenuLayout layout;
    POINT corner;                   // on the screen
    int selected = -1;
    int opened = -1;                // item that the next level belongs to
};

// The monitor under the point if desktopFrames() holds. A point on no monitor, and the other case,
// give the whole screen from 0, 0.
RECT screenAround(POINT at)
{
    if (desktopFrames())
        if (const QScreen* screen = QGuiApplication::screenAt(QPoint(at.x, at.y)))
            return rectOf(screen->geometry());
    const SIZE size = screenSize();
    return {0, 0, size.cx, size.cy};
}

// Climbs out of child windows, because the pop-ups are to be owned by a top-level window.
HWND topOf(HWND window)
{
    while (GetWindowLong(window, GWL_STYLE) & WS_CHILD)
        window = GetParent(window);
    return window;
}

// What the owner does with a letter that no item has.
LRESULT offerLetter(HWND owner, HMENU menu, char letter, uint32_t flags)
{
    // Without uint8_t a signed char such as 0xE4 would fill the low word as 0xFFE4. In the answer
    // the high word says what to do and the low word may name a position.
    const LRESULT answer = SendMessage(owner, WM_MENUCHAR, MAKELONG(uint8_t(letter), flags), menu);
    if (HIWORD(uintptr_t(answer)) == MNC_IGNORE)
        MessageBeep(0);
    return answer;
}

// The constructor puts the loop on top of running and the destructor takes it off, so loops have
// to end in the reverse order of their start; living on the stack sees to that. There is at least
// one level except inside openAt(), which takes the first one out and lets show() put it back.
class MenuLoop {
public:
    // Bar starts on a line that has no window of its own, the others as a pop-up at a point.
    // System differs from Popup in the flags that the owner is told and in the message that is
    // posted at the end.
    enum class Kind { Bar, Popup, System };

    MenuLoop(HWND owner, HMENU menu, Kind kind, uint32_t flags);
    ~MenuLoop();
    MenuLoop(const MenuLoop&) = delete;
    MenuLoop& operator=(const MenuLoop&) = delete;

    bool begin();
    bool openAt(POINT corner, uint32_t flags, const RECT* keptFree);
    void press(POINT at) { mouse(WM_LBUTTONDOWN, at); }
    void selectFirst();
    void letter(char letter);
    int levelAt(POINT at) const;    // -1: beside the menus
    // Runs to the end and posts what was chosen.
    void run();

    const HWND owner;
    const Kind kind;
    std::vector<Level> levels;
    MenuLoop* const before;         // one that a procedure started this one from

private:
    const MenuItem* item(size_t level, int position) const;
    size_t deepest() const { return levels.size() - 1; }
    bool isBar(size_t level) const { return kind == Kind::Bar && level == 0; }
    bool onlyBar() const { return kind == Kind::Bar && levels.size() == 1; }
    // With the capture the owner gets the mouse messages, so this also covers a pointer that is
    // over a pop-up.
    bool isOurs(const MSG& m) const { return m.hwnd == owner && m.message >= WM_MOUSEFIRST && m.message <= WM_MOUSELAST; }

    void placeBar();
    void redraw(size_t level) const;
    void select(size_t level, int position, uint32_t how = 0);
    void tell(size_t level, uint32_t how = 0) const;
    void open(size_t level, int position);
    void show(Level next, POINT corner);
    void closeBelow(size_t level);
    void work(size_t level, int position);

    int itemAt(size_t level, POINT at) const;
    void mouse(uint32_t message, POINT at);
    void hover(POINT at);
    void release(POINT at);
    void pause(Level& level);

    void key(const MSG& m);
    void step(int by);
    void goAcross(int by);
    void back();

    const uint32_t flags_;
    const HWND activeBefore_;
    std::optional<POINT> start_;    // where the pointer was first seen
    POINT last_;
    bool pressed_ = false;          // since the menu came up
    // A button is down since a press in the menu: moving along the line then opens pop-ups even if
    // none was open.
    bool held_ = false;
    // Set by a press on the item of the line whose pop-up is open already. The release then ends
    // the menu, unless the pointer went to another item in between.
    bool closesOnRelease_ = false;
    bool done_ = false;
    uint16_t chosen_ = 0;
    // Kept apart from chosen_, because 0 there can't tell an item numbered 0 from no choice.
    bool hasChosen_ = false;
};

MenuLoop* running = nullptr;

// The window holds no data about its menu: painting searches the levels of the running loops for
// the one with this window. A window that is in no level stays unpainted.
LRESULT popupProcedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    switch (message) {
    case WM_PAINT: {
        PAINTSTRUCT paint;
        const HDC dc = BeginPaint(window, &paint);
        for (const MenuLoop* loop = running; loop; loop = loop->before)
            for (const Level& level : loop->levels)
                if (level.window == window)
                    if (const std::shared_ptr<Menu> menu = menuOf(level.menu))
                        drawPopup(dc, *menu, level.layout, level.selected);
        EndPaint(window, &paint);
        return 0;
    }
    case WM_ERASEBKGND: return 1;
    // A click into a pop-up must leave the active window as it is.
    case WM_MOUSEACTIVATE: return MA_NOACTIVATE;
    }
    return DefWindowProc(window, message, wParam, lParam);
}

const WNDCLASS description{.style = CS_SAVEBITS | CS_GLOBALCLASS,
                           .lpfnWndProc = popupProcedure,
                           .hCursor = IDC_ARROW,
                           .lpszClassName = className};
// Runs while the program's statics are set up, from top to bottom, so description has to stay
// above it.
const ATOM registered = RegisterClass(&description);

MenuLoop::MenuLoop(HWND menuOwner, HMENU menu, Kind which, uint32_t flags)
    : owner(menuOwner), kind(which), before(running), flags_(flags), activeBefore_(GetActiveWindow()), last_(lastPointer())
{
    running = this;
    levels.push_back({.menu = menu, .layout = {}, .corner = {}});
}

// running goes back first, so the line that is drawn at the end no longer finds this loop and
// shows no selection from it. The capture is let go only if the owner still has it; by now it may
// be somebody else's.
MenuLoop::~MenuLoop()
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

// False when the owner is gone or busy with something else.
bool MenuLoop::begin()
{
    // Taken before the owner hears of the menu. If its procedure gives the capture to something
    // else, the check at the end notices and the menu doesn't come up.
    SetCapture(owner);
    SetCursor(LoadCursor(0, IDC_ARROW));
    SendMessage(owner, WM_INITMENU, levels[0].menu, 0);
    // After WM_INITMENU, where procedures add and remove items; a layout from before might not fit
    // the menu any more.
    placeBar();
    return GetCapture() == owner && menuOf(levels[0].menu);
}

// Gives null for a closed level, a destroyed menu, -1 and a position past the end, so callers need
// no checks of their own. Use the pointer only until the next message is sent, as a procedure may
// change the menu that holds the item.
const MenuItem* MenuLoop::item(size_t level, int position) const
{
    const std::shared_ptr<Menu> menu = level < levels.size() ? menuOf(levels[level].menu) : nullptr;
    return menu && position >= 0 && size_t(position) < menu->items.size() ? &menu->items[size_t(position)] : nullptr;
}

void MenuLoop::placeBar()
{
    const Window* const frame = ownWindow(owner);
    if (kind != Kind::Bar || !frame)
        return;
    const RECT place = barPlace(*frame);
    if (const std::shared_ptr<Menu> menu = menuOf(levels[0].menu))
        levels[0].layout = layOutBar(*menu, place.right - place.left);
    // From the frame to the screen: its corner, its shift and the place of the line within it are
    // added up.
    levels[0].corner = {frame->rect.left + frame->shift.x + place.left, frame->rect.top + frame->shift.y + place.top};
}

void MenuLoop::redraw(size_t level) const
{
    if (isBar(level)) {
        drawBarNow(owner);
    } else {
        // UpdateWindow paints at once, so the highlight doesn't wait until the queue is empty.
        InvalidateRect(levels[level].window, nullptr, false);
        UpdateWindow(levels[level].window);
    }
}

// The owner hears of a change once, and of no change not at all. Code that has set selected to -1
// by itself, as selectFirst() does, gets the message even if the same item is selected again.
void MenuLoop::select(size_t level, int position, uint32_t how)
{
    if (levels[level].selected == position)
        return;
    levels[level].selected = position;
    redraw(level);
    tell(level, how);
}

void MenuLoop::tell(size_t level, uint32_t how) const
{
    // Example: a pop-up at level 1 with nothing selected was opened from item 2 of the line. Then
    // level becomes 0 and position 2, and the owner is told about that item. With nothing selected
    // in the first level, item() gives null and no message is sent.
    int position = levels[level].selected;
    // Without an item of its own, a pop-up stands for the one it belongs to.
    if (position < 0 && level > 0)
        position = levels[--level].opened;
    if (const MenuItem* selected = item(level, position)) {
        // WM_MENUSELECT names an item that has a pop-up by its position and others by their
        // number.
        const uint32_t number = selected->isPopup() ? uint32_t(position) : selected->number;
        const uint32_t flags = selected->flags | MF_HILITE | how | (kind == Kind::System ? MF_SYSMENU : 0);
        SendMessage(owner, WM_MENUSELECT, MAKELONG(number, flags), levels[level].menu);
    }
}

void MenuLoop::open(size_t level, int position)
{
    // Comes before the checks on purpose of the callers: moving to an item without a pop-up, or to
    // a disabled one, still closes the pop-up of its neighbour.
    closeBelow(level);
    const MenuItem* const opener = item(level, position);
    if (!opener || !opener->isPopup() || !opener->isEnabled())
        return;
    // The handle is copied here because opener may point to nothing once the procedure has had the
    // message.
    Level next{.menu = opener->popup, .layout = {}, .corner = {}};
    SendMessage(owner, WM_INITMENUPOPUP, next.menu, MAKELONG(uintptr_t(position), kind == Kind::System));
    placeBar();                     // the procedure may have changed it
    const std::shared_ptr<Menu> menu = menuOf(next.menu);
    // Each of these can follow from the message: the menu was destroyed or emptied, the capture
    // went away, or the line was laid out again with fewer items.
    if (!menu || menu->items.empty() || GetCapture() != owner || size_t(position) >= levels[level].layout.items.size())
        return;

    RECT from = levels[level].layout.items[size_t(position)];
    OffsetRect(&from, levels[level].corner.x, levels[level].corner.y);
    const RECT screen = screenAround({from.left, from.top});
    next.layout = layOutPopup(*menu, screen.bottom - screen.top);
    const SIZE size = next.layout.size;
    // Below an item of the line, or to the right of an item in a pop-up with a little overlap: an
    // item with right 200 and top 50 gives the corner 198, 47.
    POINT corner = isBar(level) ? POINT{from.left, from.bottom} : POINT{from.right - overlap + 1, from.top - overlap};
    // Upwards only if there is no room below and enough above. If neither is true, show() moves
    // the pop-up up until it is on the screen.
    if (isBar(level) && corner.y + size.cy > screen.bottom && from.top - size.cy >= screen.top)
        corner.y = from.top - size.cy;
    // To the other side, with the same overlap: left 100 and a width of 80 give 100 - 80 + 3 - 1 =
    // 22.
    if (!isBar(level) && corner.x + size.cx > screen.right)
        corner.x = from.left - size.cx + overlap - 1;
    levels[level].opened = position;
    show(std::move(next), corner);
}

void MenuLoop::show(Level next, POINT corner)
{
    const RECT screen = screenAround(corner);
    const SIZE size = next.layout.size;
    // A pop-up 300 wide that is wanted at 800 on a screen from 0 to 1000 comes up at 700. One that
    // is larger than the screen keeps its upper left corner visible, because max is applied last.
    next.corner = {std::max(screen.left, std::min(corner.x, screen.right - size.cx)),
                   std::max(screen.top, std::min(corner.y, screen.bottom - size.cy))};
    next.window = CreateWindowEx(WS_EX_TOOLWINDOW | WS_EX_TOPMOST, className, "", WS_POPUP, next.corner.x, next.corner.y, size.cx, size.cy,
                                 topOf(owner), 0, 0, nullptr);
    // Has to happen before the window is shown: popupProcedure finds what to paint by looking
    // through levels.
    levels.push_back(std::move(next));
    const HWND window = levels.back().window;
    ShowWindow(window, SW_SHOWNOACTIVATE);
    UpdateWindow(window);
    // An owner that isn't on the desktop can't watch the pointer there.
    if (QWindow* const native = NativeOf(window); native && desktopFrames() && !NativeOf(owner))
        native->setMouseGrabEnabled(true);
}

// A pop-up menu of its own, at a point and beside what must stay free.
bool MenuLoop::openAt(POINT corner, uint32_t flags, const RECT* keptFree)
{
    SendMessage(owner, WM_INITMENUPOPUP, levels[0].menu, MAKELONG(0, kind == Kind::System));
    const std::shared_ptr<Menu> menu = menuOf(levels[0].menu);
    // The procedure may have emptied or destroyed the menu or taken the capture.
    if (!menu || menu->items.empty() || GetCapture() != owner)
        return false;
    const RECT screen = screenAround(corner);
    // Taken out since show() appends the level again, then with its window and corner.
    Level first = std::move(levels[0]);
    levels.clear();
    first.layout = layOutPopup(*menu, screen.bottom - screen.top);
    const SIZE size = first.layout.size;
    // With both flags the right alignment wins. At x 500 a pop-up 120 wide starts at 380 with it,
    // and at 440 when centred.
    if (flags & (TPM_CENTERALIGN | TPM_RIGHTALIGN))
        corner.x -= flags & TPM_RIGHTALIGN ? size.cx : size.cx / 2;
    if (keptFree) {
        // In order of preference: as asked, then below, above, right and left of the free
        // rectangle. If no place will do, corner stays as it was asked for, and the pop-up may
        // cover the rectangle.
        const POINT places[] = {corner, {corner.x, keptFree->bottom}, {corner.x, keptFree->top - size.cy}, {keptFree->right, corner.y},
                                {keptFree->left - size.cx, corner.y}};
        for (const POINT& place : places) {
            const RECT covered = {place.x, place.y, place.x + size.cx, place.y + size.cy};
            RECT common;
            // The first test wants no overlap with the free rectangle. The second wants the part
            // on the screen to be the whole pop-up, so that nothing sticks out.
            if (!IntersectRect(&common, &covered, keptFree) && IntersectRect(&common, &covered, &screen) && common == covered) {
                corner = place;
                break;
            }
        }
    }
    show(std::move(first), corner);
    return true;
}

// Closes from the deepest level upwards and keeps the given one, which must exist. A level leaves
// the list before its window is destroyed, so messages sent by DestroyWindow find no level with a
// dying window.
void MenuLoop::closeBelow(size_t level)
{
    while (levels.size() > level + 1) {
        const HWND window = levels.back().window;
        levels.pop_back();
        DestroyWindow(window);
    }
    levels[level].opened = -1;
}

void MenuLoop::selectFirst()
{
    // From -1 one step forward is position 0, and step() goes on from there if that is a
    // separator.
    levels[deepest()].selected = -1;
    step(1);
}

// The user decided for an item.
void MenuLoop::work(size_t level, int position)
{
    const MenuItem* const decided = item(level, position);
    // On a gap, a separator or a disabled item nothing happens and the menu stays up.
    if (!decided || !decided->isEnabled())
        return;
    // An item with a pop-up is never the choice itself; the loop goes on with one more level.
    if (decided->isPopup()) {
        if (levels[level].opened != position)
            open(level, position);
        return;
    }
    chosen_ = decided->number;
    hasChosen_ = done_ = true;
}

// Goes from the deepest level upwards, since later pop-ups lie over earlier ones. The line counts
// only where it has an item; the empty rest of it is beside the menu.
int MenuLoop::levelAt(POINT at) const
{
    for (size_t i = levels.size(); i-- > 0;) {
        const Level& level = levels[i];
        const RECT place = {level.corner.x, level.corner.y, level.corner.x + level.layout.size.cx, level.corner.y + level.layout.size.cy};
        if (PtInRect(&place, at) && (!isBar(i) || itemAt(i, at) >= 0))
            return int(i);
    }
    return -1;
}

int MenuLoop::itemAt(size_t level, POINT at) const
{
    const std::vector<RECT>& items = levels[level].layout.items;
    at = {at.x - levels[level].corner.x, at.y - levels[level].corner.y};
    for (size_t i = 0; i < items.size(); i++)
        if (PtInRect(&items[i], at)) {
            const MenuItem* const found = item(level, int(i));
            // The layout can be older than the menu, so an item that is no longer there counts as
            // none, like a separator.
            return found && !found->isSeparator() ? int(i) : -1;
        }
    return -1;
}

void MenuLoop::mouse(uint32_t message, POINT at)
{
    // release() measures from this point and relies on its being set, so it comes before anything
    // else.
    if (!start_)
        start_ = at;
    // The numbers of the right button's down, up and double click follow each other, so a range is
    // enough.
    const bool isRight = message >= WM_RBUTTONDOWN && message <= WM_RBUTTONDBLCLK;
    switch (message) {
    case WM_MOUSEMOVE:
        // Windows that appear under a resting pointer can cause a move message. It must not take
        // the selection away from the keyboard.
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
        const int position = itemAt(size_t(level), at);
        // Has to be read before open() below makes this the opened item; otherwise a first press
        // on the line would close the menu with its release.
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
    // The next move is compared with this, and WM_SYSCOMMAND carries it as the place of the
    // pointer.
    last_ = at;
}

void MenuLoop::hover(POINT at)
{
    const int found = levelAt(at);
    if (found < 0) {
        // Beside the menus the deepest pop-up loses its highlight, while a line without pop-ups
        // keeps it for the keyboard.
        if (!onlyBar())
            select(deepest(), -1, MF_MOUSESELECT);
        return;
    }
    const auto level = size_t(found);
    const int position = itemAt(level, at);
    // On the way into a pop-up the pointer may have touched other items.
    for (size_t i = 0; i < level; i++)
        if (levels[i].selected != levels[i].opened) {
            // Example: the pop-up of item 2 is open and the pointer crosses item 3 on its way
            // there. Item 3 was selected and its timer started; now 2 is selected again and the
            // timer stopped, as it would close the pop-up that the pointer has just reached. The
            // owner isn't told, because select() isn't used.
            levels[i].selected = levels[i].opened;
            redraw(i);
            if (levels[i].window)
                KillTimer(levels[i].window, 1);
        }
    if (position == levels[level].selected)
        return;
    closesOnRelease_ = false;
    const bool wasOpen = levels.size() > 1;
    select(level, position, MF_MOUSESELECT);
    // In a pop-up the pointer must rest first: setting timer 1 of the window again starts its time
    // afresh. The line opens at once, but only when a pop-up was open or the button is down.
    if (!isBar(level))
        SetTimer(levels[level].window, 1, openDelay, nullptr);
    else if (wasOpen || held_)
        open(level, position);
}

// The pointer has rested on an item.
void MenuLoop::pause(Level& resting)
{
    // Timers repeat until they are killed, and this one is wanted once.
    KillTimer(resting.window, 1);
    // The level must be an element of levels, as its index comes from its address. For an item
    // without a pop-up, open() merely closes the one that is still up.
    if (resting.selected != resting.opened && resting.selected >= 0)
        open(size_t(&resting - levels.data()), resting.selected);
}

void MenuLoop::release(POINT at)
{
    held_ = false;
    // With a start at 100, 100 a release at 104, 96 is near and one at 105, 100 is not.
    const bool isNear = std::abs(at.x - start_->x) <= stillNear && std::abs(at.y - start_->y) <= stillNear;
    const int level = levelAt(at);
    // The order matters. A near release without a press in this loop only ends the opening click,
    // and the menu stays; a far one counts, so the user can press, drag and choose in one go. A
    // release on the line leaves the menu open, unless it closes the item pressed twice.
    if (closesOnRelease_ && level == 0)
        done_ = true;
    else if (!pressed_ && isNear)
        pressed_ = true;            // of the press that brought the menu up
    else if (level < 0)
        done_ = true;
    else if (!isBar(size_t(level)))
        work(size_t(level), itemAt(size_t(level), at));
    closesOnRelease_ = false;
}

void MenuLoop::key(const MSG& m)
{
    // Bit 30 is set if the key was down already. The repeats of the Alt or F10 that opened the
    // menu must not close it again.
    const bool again = m.lParam & 1 << 30;
    const size_t level = deepest();
    const int selected = levels[level].selected;
    switch (m.wParam) {
    case VK_MENU:
    case VK_F10:
        if (!again)
            done_ = true;
        break;
    case VK_ESCAPE: back(); break;
    case VK_UP:
    case VK_DOWN:
        // On the line alone both keys open the pop-up of the selected item.
        if (onlyBar()) {
            open(0, selected);
            if (levels.size() > 1)
                selectFirst();
        } else {
            step(m.wParam == VK_DOWN ? 1 : -1);
        }
        break;
    case VK_HOME:
    case VK_END:
        // From -1, step() comes to the first item forwards and to the last one backwards.
        levels[level].selected = -1;
        step(m.wParam == VK_HOME ? 1 : -1);
        break;
    case VK_LEFT: goAcross(-1); break;
    case VK_RIGHT: goAcross(1); break;
    case VK_RETURN:
        work(level, selected);
        // level was the deepest before the call, so one more means that work() opened a pop-up.
        if (levels.size() > level + 1)
            selectFirst();
        break;
    // TranslateMessage posts the character as a message of its own, which run() later passes to
    // letter().
    default:
        // A key that is still held from opening the menu must not choose in it.
        if (!again)
            TranslateMessage(&m);
    }
}

// To the next item that is no separator, round the ends.
void MenuLoop::step(int by)
{
    const size_t level = deepest();
    const std::shared_ptr<Menu> menu = menuOf(levels[level].menu);
    const int count = menu ? int(menu->items.size()) : 0;
    int position = levels[level].selected;
    // Going back from nothing has to end at the last item: with five items (0 - 1 + 5) % 5 is 4,
    // while -1 would lead to 3.
    if (position < 0 && by < 0)
        position = 0;
    // At most one round, so a menu of nothing but separators leaves the selection alone. An empty
    // or destroyed menu never gets to the division.
    for (int i = 0; i < count; i++) {
        position = (position + by + count) % count;
        if (!menu->items[size_t(position)].isSeparator()) {
            select(level, position);
            return;
        }
    }
}

// The cases are tried in turn: along the line if it is alone, into the pop-up of the selected
// item, to another column, out to the level before, and at last to the neighbour on the line.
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
        work(level, selected);
        if (levels.size() > level + 1)
            selectFirst();
        return;
    }
    // Another column of the same menu, at about the same height.
    if (selected >= 0 && size_t(selected) < levels[level].layout.items.size()) {
        const std::vector<RECT>& items = levels[level].layout.items;
        const RECT from = items[size_t(selected)];
        int best = -1;
        for (size_t i = 0; i < items.size(); i++) {
            const bool beside = by > 0 ? items[i].left >= from.right : items[i].right <= from.left;
            // Sideways distance weighs far more than height: 150 pixels across and 20 down make
            // 1500020, less than 3000000 for 300 straight across. So the nearest column wins, and
            // in it the nearest row.
            const auto distance = [&](const RECT& r) { return std::abs(r.left - from.left) * 10000 + std::abs(r.top - from.top); };
            if (beside && item(level, int(i)) && !item(level, int(i))->isSeparator()
                && (best < 0 || distance(items[i]) < distance(items[size_t(best)])))
                best = int(i);
        }
        if (best >= 0) {
            select(level, best);
            return;
        }
    }
    // Under a line, level 1 is the pop-up of one of its items, where left means the neighbouring
    // item; only deeper ones go back. Without a line each level but the first does.
    if (by < 0 && level > (kind == Kind::Bar ? 1u : 0u)) {
        back();
    } else if (kind == Kind::Bar) {
        // Closed first, because step() works on the deepest level and that must be the line now.
        closeBelow(0);
        step(by);
        open(0, levels[0].selected);
        if (levels.size() > 1)
            selectFirst();
    }
}

void MenuLoop::back()
{
    if (levels.size() == 1) {
        done_ = true;
        return;
    }
    const size_t above = deepest() - 1;
    closeBelow(above);
    // The item above is selected again without a change of its own, so select() would say nothing;
    // the owner is told here.
    tell(above);
}

void MenuLoop::letter(char letter)
{
    const size_t level = deepest();
    const std::shared_ptr<Menu> menu = menuOf(levels[level].menu);
    // Begins behind the selected item, or at 0 when there is none.
    Found found = menu ? findByLetter(*menu, letter, levels[level].selected + 1) : Found{};
    if (found.position < 0) {
        const LRESULT answer = offerLetter(owner, levels[level].menu, letter,
                                           (isBar(level) ? 0 : MF_POPUP) | (kind == Kind::System ? MF_SYSMENU : 0));
        switch (HIWORD(uintptr_t(answer))) {
        case MNC_IGNORE: return;
        case MNC_CLOSE: done_ = true; return;
        }
        // MNC_EXECUTE has the same effect as a letter with a single item: it is worked at once,
        // otherwise it is just selected. The owner may name a position that doesn't exist, hence
        // the check.
        found = {LOWORD(uintptr_t(answer)), HIWORD(uintptr_t(answer)) == MNC_EXECUTE};
        if (!item(level, found.position))
            return;
    }
    select(level, found.position);
    if (!found.isOnly)
        return;
    work(level, found.position);
    if (levels.size() > level + 1)
        selectFirst();
}

void MenuLoop::run()
{
    // A program whose active window went away during the menu has been left by the user. If there
    // was none at the start, that says nothing and the menu may go on.
    while (!done_ && GetCapture() == owner && (GetActiveWindow() || !activeBefore_)) {
        MSG m;
        // Looks without taking, so that a message which ends the loop remains in the queue.
        if (!PeekMessage(&m, 0, 0, 0, PM_NOREMOVE)) {
            WaitMessage();
            continue;
        }
        // Both are for whoever runs outside: the end, and a press beside the menu.
        const bool isPress = m.message == WM_LBUTTONDOWN || m.message == WM_RBUTTONDOWN || m.message == WM_MBUTTONDOWN
            || m.message == WM_LBUTTONDBLCLK || m.message == WM_RBUTTONDBLCLK;
        if (m.message == WM_QUIT || (isOurs(m) && isPress && levelAt(m.pt) < 0))
            break;
        // The message seen may be gone by now; then the loop looks again.
        if (!PeekMessage(&m, 0, m.message, m.message, PM_REMOVE))
            continue;
        if (isOurs(m))
            mouse(m.message, m.pt);
        else if (m.message == WM_KEYDOWN || m.message == WM_SYSKEYDOWN)
            key(m);
        else if (m.message == WM_CHAR || m.message == WM_SYSCHAR)
            letter(char(m.wParam));
        else if (m.message == WM_KEYUP || m.message == WM_SYSKEYUP)
            continue;
        else if (const auto resting = std::ranges::find(levels, m.hwnd, &Level::window);
                 m.message == WM_TIMER && m.hwnd && resting != levels.end())
            pause(*resting);
        else
            DispatchMessage(&m);
    }
    while (levels.size() > 1)
        closeBelow(levels.size() - 2);
    // closeBelow() never closes the first level. The handle is cleared before the window goes, so
    // the destructor won't destroy it again.
    if (levels[0].window)
        DestroyWindow(std::exchange(levels[0].window, 0));
    levels[0].selected = -1;
    if (GetCapture() == owner)
        ReleaseCapture();
    SendMessage(owner, WM_MENUSELECT, MAKELONG(0, closed), 0);
    if (!hasChosen_)
        return;
    // Posted and not sent, so the command is worked when this loop is over and its windows are
    // gone. For sizing, 17 - 10 + 1 = 8 is added to SC_SIZE, which makes 0xF008.
    if (kind == Kind::System)
        // Sizing by the menu pulls at the lower right corner.
        PostMessage(owner, WM_SYSCOMMAND, chosen_ == SC_SIZE ? SC_SIZE | (HTBOTTOMRIGHT - HTLEFT + 1) : chosen_,
                    LPARAM(MAKELONG(uintptr_t(last_.x), uintptr_t(last_.y))));
    else
        PostMessage(owner, WM_COMMAND, chosen_, 0);
}

}

// Goes from the innermost loop outwards, and gives -1 if the frame has no loop on its line.
int selectedInBar(HWND frame)
{
    for (const MenuLoop* loop = running; loop; loop = loop->before)
        if (loop->owner == frame && loop->kind == MenuLoop::Kind::Bar)
            return loop->levels[0].selected;
    return -1;
}

// False means that the press hit no item or the menu couldn't start, and the destructor has then
// given the capture back. The press is handed in by hand, as it has left the queue already.
bool BarPress(HWND frame, POINT screen)
{
    MenuLoop loop(frame, GetMenu(frame), MenuLoop::Kind::Bar, 0);
    if (!loop.begin() || loop.levelAt(screen) < 0)
        return false;
    loop.press(screen);
    loop.run();
    return true;
}

bool BarKey(HWND frame, uint32_t key)
{
    const HMENU menu = GetMenu(frame);
    // A key of 0 stands for no letter. Space, and no letter in a frame without a line, lead to the
    // system menu.
    if (key == ' ' || (!key && !menu))
        return SystemMenu(frame);
    if (!menu) {
        offerLetter(frame, 0, char(key), 0);
        return false;
    }
    if (IsIconic(frame))
        return false;
    MenuLoop loop(frame, menu, MenuLoop::Kind::Bar, 0);
    if (!loop.begin())
        return false;
    if (key)
        loop.letter(char(key));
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
    MenuLoop loop(window, systemMenuOf(window), MenuLoop::Kind::System, 0);
    RECT r;
    GetWindowRect(window, &r);
    const int border = w->has(WS_THICKFRAME) ? GetSystemMetrics(SM_CXFRAME) : GetSystemMetrics(SM_CXDLGFRAME);
    // Under the caption and one pixel up into it: a window at 100, 50 with a border of 4 and a
    // caption of 20 gives 104, 73.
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
    // A test's answer replaces the whole loop. 0 means turned away: nothing is posted, but the
    // call has still succeeded.
    if (const std::optional<int> answer = answerOfTest({.kind = TestQuestion::Kind::Menu, .title = {}, .text = {}, .menu = menu})) {
        if (*answer)
            PostMessage(owner, WM_COMMAND, uint16_t(*answer), 0);
        return true;
    }
    MenuLoop loop(owner, menu, MenuLoop::Kind::Popup, flags);
    if (!loop.begin() || !loop.openAt({x, y}, flags, keptFree))
        return false;
    // The result says that the menu came up, not that something was chosen; the choice arrives as
    // WM_COMMAND.
    loop.run();
    return true;
}

}
