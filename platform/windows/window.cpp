// The tree of windows: making and ending them, what they keep, finding them.

#include "platform/inner/tree.h"

#include "platform/desktoplook.h"
#include "platform/inner/class.h"
#include "platform/process.h"

#include "common/guards.h"

#include <unistd.h>

namespace platform {

// Keeps the windows of this process in a table whose index is the window's number, and links them
// into trees of parents and children. CreateWindowEx enters a record under a number from a block
// got through WindowNumbers, links it, asks its procedure and shows it; DestroyWindow takes leave
// by messages and hands the record to its queue's list of the destroyed. Numbers outside our
// blocks are sought in FarWindows. A thread looks up its own windows without treeLock, while work
// on the blocks, the list of top windows or other threads' windows takes it.
std::recursive_mutex treeLock;

namespace {

constexpr uint32_t ERROR_CANNOT_FIND_WND_CLASS = 1407;

// A thread finds its own windows here without a lock: an entry that bears its
// queue can be changed by nobody else.
struct Entry {
    // Atomic because other threads may write an entry while ownWindow compares it without the
    // lock.
    std::atomic<Queue*> queue = nullptr;
    Window* window = nullptr;
};
constinit Entry entries[65536];  // untouched memory costs nothing at the start

// farWindow rounds a number down to a multiple of this to find its block, so the first numbers in
// blocks must be such multiples.
constexpr size_t blockSize = 1024;
// First numbers. A thread that ends while the program does still asks for its windows.
auto& blocks = *new std::vector<uint16_t>;

// Those of other processes' numbers are never touched.
template<class Call> void forEachEntry(Call call)
{
    // The list is copied so that the calls run without this hold on the lock, and a block added
    // meanwhile can't move the list under the loop.
    std::unique_lock hold(treeLock);
    const std::vector<uint16_t> own = blocks;
    hold.unlock();
    for (const size_t first : own)
        for (size_t number = first; number < first + blockSize; number++)
            call(entries[number]);
}

// A number comes back only after all others of the blocks.
HWND freeNumber()
{
    // A place in all blocks laid end to end, not a window number: with blocks from 4096 and 9216,
    // place 1030 is the seventh number of the second, 9222. The caller must hold treeLock.
    static size_t next = 0;
    const auto take = [&]() -> HWND {
        const HWND number = blocks[next / blockSize] + HWND(next % blockSize);
        next = (next + 1) % (blocks.size() * blockSize);
        // 0, 1 and 65,535 have a meaning of their own among window numbers.
        return number > HWND_BOTTOM && number < HWND_BROADCAST && !entries[number].window ? number : 0;
    };
    // One full round over the blocks we have. With no block yet it makes no try, so take never
    // divides by a size of zero.
    for (size_t tries = blocks.size() * blockSize; tries > 0; tries--)
        if (const HWND number = take())
            return number;
    const uint16_t first = WindowNumbers();
    if (!first)
        return 0;
    // The first place of the block that is about to be added, so the size must be read before
    // push_back.
    next = blocks.size() * blockSize;
    blocks.push_back(first);
    HWND number = 0;
    // Ends because nothing has been entered in a new block yet: only the few reserved numbers can
    // be refused.
    while (!number)
        number = take();
    return number;
}

// Takes over the record. On failure it is freed on return, and the caller's references to it are
// dead.
bool enterWindow(std::unique_ptr<Window> record)
{
    // Held from the search to the entry, or two threads could choose the same free number.
    std::lock_guard hold(treeLock);
    const HWND number = freeNumber();
    if (!number) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return false;
    }
    record->id = number;
    entries[number].window = record.get();
    entries[number].queue = record->queue.get();
    // From here the table's plain pointer stands for the record, until leaveWindow passes it to
    // queue.destroyed.
    record.release();
    return true;
}

// The record stays for those who are still at work with it.
void leaveWindow(Window& w)
{
    // Kept because w.id becomes 0 below, while the queue must still be searched for the old
    // number.
    const HWND window = w.id;
    Queue& queue = *w.queue;
    {
        std::lock_guard hold(treeLock);
        unlinkWindow(w);
        entries[window].queue = nullptr;
        entries[window].window = nullptr;
        w.id = 0;
    }
    if (w.published)
        Withdraw(window);
    forgetUpdate(w);
    w.native = nullptr;
    w.surface = nullptr;
    if (queue.caret.window == window)
        queue.caret = {};
    for (HWND* held : {&queue.active, &queue.focus, &queue.capture})
        if (*held == window)
            *held = 0;
    forgetWindow(queue, window);
    // Must happen once for each record, so callers that have sent messages check alive() first.
    queue.destroyed.emplace_back(&w);
}

// Numbers instead of pointers: a message may end any window of the list, and looking the number up
// again shows that it is gone.
std::vector<HWND> idsOf(const std::vector<Window*>& windows)
{
    std::vector<HWND> result;
    for (const Window* w : windows)
        result.push_back(w->id);
    return result;
}

// What was hidden with its owner waits no longer where the new one isn't minimised.
HWND changeOwner(Window& w, HWND owner)
{
    const HWND before = std::exchange(w.owner, owner);
    if (before != owner)
        ownerChanged(w);
    // Climbs from owner to owner and stops at the first minimised one. If it gets to the end,
    // which a missing owner or one of another thread also is, nothing above keeps w hidden.
    const Window* above = ownWindow(owner);
    while (above && !above->has(WS_MINIMIZE))
        above = ownWindow(above->owner);
    if (w.alive() && !above)
        followOwner(w, true);
    return before;
}

void tellParents(const Window& w, uint32_t event)
{
    // The event is in the low half and the window's own number in the high one: WM_CREATE, which
    // is 1, from child 5 gives 0x00050001. Both this and the handle are taken before the first
    // send, as a parent may end the window while it is told.
    const WPARAM what = MAKELONG(event, w.number);
    const HWND window = w.id;
    // The first window with WS_EX_NOPARENTNOTIFY ends the climb, so nobody above it hears either.
    // A top window has no parent and tells nobody.
    for (const Window* child = &w; child->parent && !(child->exStyle & WS_EX_NOPARENTNOTIFY); child = child->parent)
        send(*child->parent, WM_PARENTNOTIFY, what, window);
}

// Parents hear WM_DESTROY before their children, and endRecords sends WM_NCDESTROY the other way
// round. For P with a child C that makes: WM_DESTROY to P, to C, then WM_NCDESTROY to C, to P.
void sendDestroy(Window& w)
{
    send(w, WM_DESTROY, 0, 0);
    // Listed only after the send, so children that the procedure has ended itself are left out.
    for (const HWND child : idsOf(w.children))
        if (Window* c = ownWindow(child))
            sendDestroy(*c);
}

void endRecords(Window& w)
{
    for (const HWND child : idsOf(w.children))
        if (Window* c = ownWindow(child))
            endRecords(*c);
    send(w, WM_NCDESTROY, 0, 0);
    // The procedure may have ended the window during the message; a second leaveWindow would put
    // the record into the list of the destroyed twice.
    if (w.alive())
        leaveWindow(w);
}

// Ends a whole branch without a single message, for windows whose procedure can't or mustn't be
// asked any more.
void dropRecords(Window& w)
{
    // Comes to an end only because leaveWindow unlinks each child from this list.
    while (!w.children.empty())
        dropRecords(*w.children.back());
    leaveWindow(w);
}

// Of other processes. On the desktop they must not hide each other.
int windowsLike(const CREATESTRUCT& made)
{
    const std::vector<FarWindow> others = desktopFrames() ? FarWindows() : std::vector<FarWindow>();
    return int(std::ranges::count(others, made.lpszClass, &FarWindow::className));
}

// Places that the caller left to us: each new window a bit lower than the last.
void defaultPlace(CREATESTRUCT& made)
{
    // Counted once, at the first call. If two windows of that class stand on the desktop already,
    // our first one starts two steps in; after the eighth step the places begin again at the
    // corner of the work area.
    static int cascade = windowsLike(made);
    const bool overlapped = !(made.style & (WS_CHILD | WS_POPUP));
    const int width = GetSystemMetrics(SM_CXSCREEN), height = GetSystemMetrics(SM_CYSCREEN);
    // A default x settles y too, whatever y was given. Children and popups land at 0, 0.
    if (made.x == CW_USEDEFAULT) {
        const int step = GetSystemMetrics(SM_CYCAPTION) + GetSystemMetrics(SM_CYFRAME);
        const RECT work = overlapped ? workArea() : RECT();
        const int offset = overlapped ? cascade++ % 8 * step : 0;
        made.x = work.left + offset;
        made.y = work.top + offset;
    }
    // A default width settles the height too: on a screen of 1920 by 1080 an overlapped window
    // gets 1440 by 810, others get nothing.
    if (made.cx == CW_USEDEFAULT) {
        made.cx = overlapped ? width * 3 / 4 : 0;
        made.cy = overlapped ? height * 3 / 4 : 0;
    }
    // Reached with the default still in place only if x was given and y was not.
    if (made.y == CW_USEDEFAULT)
        made.y = 0;
    if (made.cy == CW_USEDEFAULT)
        made.cy = 0;
}

}

std::optional<FarWindow> farWindow(HWND window)
{
    if (window <= HWND_BOTTOM || window >= HWND_BROADCAST)
        return std::nullopt;
    {
        std::lock_guard hold(treeLock);
        // A number of our own blocks can't belong to another process, even if no window bears it
        // now. 5000 belongs to the block from 4096, as 5000 / 1024 is 4. This spares the question
        // to FarWindows.
        if (std::find(blocks.begin(), blocks.end(), window / blockSize * blockSize) != blocks.end())
            return std::nullopt;
    }
    for (FarWindow& far : FarWindows())
        if (far.window == window)
            return std::move(far);
    return std::nullopt;
}

void publish(const Window& w)
{
    if (w.published)
        Publish(w.id, w.kind->name, w.text);
}

// Runs from the topmost window at the front to the lowest at the back. Use it under treeLock where
// other threads may make or end windows.
std::vector<Window*>& topWindows()
{
    static std::vector<Window*> all;
    return all;
}

// Only those owned directly. DestroyWindow gets to the deeper ones by calling itself for each.
std::vector<HWND> ownedBy(HWND owner)
{
    std::lock_guard hold(treeLock);
    std::vector<HWND> result;
    for (const Window* w : topWindows())
        if (w->owner == owner)
            result.push_back(w->id);
    return result;
}

// Null for windows of other threads too, so a null doesn't mean that the window is gone; IsWindow
// tells that.
Window* ownWindow(HWND window)
{
    // A thread without a queue must stop here, as its null would match the null queue of empty
    // entries.
    if (window >= std::size(entries) || !queueHere)
        return nullptr;
    const Entry& entry = entries[window];
    return entry.queue.load(std::memory_order_relaxed) == queueHere ? entry.window : nullptr;
}

// Finds windows of every thread of this process. Hold treeLock for as long as the pointer is used,
// or its thread may end the window meanwhile.
Window* anyWindow(HWND window) { return window < std::size(entries) ? entries[window].window : nullptr; }

bool classInUse(const Class& kind)
{
    bool used = false;
    forEachEntry([&](const Entry& e) { used |= e.window && e.window->kind.get() == &kind; });
    return used;
}

void dropWindowsOf(Queue& queue)
{
    // Goes by whole trees from their top. Entries of windows dropped along with an earlier one are
    // empty by the time the loop gets to them.
    forEachEntry([&](const Entry& entry) {
        if (entry.queue == &queue)
            dropRecords(topOf(*entry.window));
    });
    // Frees the records just dropped along with those that were still waiting.
    queue.destroyed.clear();
}

// The procedure can refuse by 0 to WM_NCCREATE or -1 to WM_CREATE, and can end the window during
// any message, hence the checks of alive(). Until refuse is cancelled, every return and every
// exception takes the window away again.
HWND CreateWindowEx(uint32_t exStyle, const char* className, const char* title, uint32_t style, int x, int y, int width,
                    int height, HWND parent, HMENU menuOrNumber, HMODULE module, void* parameter)
{
    const std::shared_ptr<Class> kind = findClass(className);
    if (!kind) {
        SetLastError(ERROR_CANNOT_FIND_WND_CLASS);
        return 0;
    }
    Queue& queue = queueOfThread();
    const bool child = style & WS_CHILD;
    if (parent && !IsWindow(parent)) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return 0;
    }
    Window* const above = child ? ownWindow(parent) : nullptr;
    // No parent at all is a wrong handle; one that exists but belongs to another thread or process
    // is denied.
    if (child && !above) {
        // A child is drawn and worked together with its parent.
        SetLastError(parent ? ERROR_ACCESS_DENIED : ERROR_INVALID_WINDOW_HANDLE);
        return 0;
    }

    // The structure has height before width and y before x. Swapped numbers would still compile.
    CREATESTRUCT made{parameter, module, menuOrNumber, parent, height, width, y, x, style, title, className, exStyle};
    defaultPlace(made);

    auto record = std::make_unique<Window>();
    Window& w = *record;
    w.kind = kind;
    w.procedure = kind->description.lpfnWndProc;
    w.queue = findQueue(queue.thread);
    w.owner = !child && parent ? GetTopLevelWindow(parent) : 0;
    // These three are held back and go through ShowWindow at the end, when the procedure has
    // accepted the window.
    w.style = style & ~(WS_VISIBLE | WS_MINIMIZE | WS_MAXIMIZE);
    if (!child)
        w.style |= WS_CLIPSIBLINGS | (style & WS_POPUP ? 0 : WS_CAPTION);
    w.exStyle = exStyle;
    w.number = menuOrNumber;
    w.module = module;
    const Window* const near = ownWindow(parent);
    w.hasDesktopLook = kind->description.style & CS_DESKTOPLOOK || (near && near->hasDesktopLook);
    // One element for every four bytes begun: 10 bytes give 3, at the offsets 0, 4 and 8.
    w.extra.resize(size_t(std::max(0, kind->description.cbWndExtra) + 3) / 4);
    w.text = title ? title : "";
    w.rect = {made.x, made.y, made.x + std::max(0, made.cx), made.y + std::max(0, made.cy)};
    w.client = w.rect;
    // The record doesn't move in memory, so w stays good after this, but only if it succeeds.
    if (!enterWindow(std::move(record)))
        return 0;
    const HWND window = w.id;
    // Refused, or left by a script error: the caller never learns of the window.
    bool known = false;  // to its procedure
    // A window refused at WM_NCCREATE is dropped in silence; one refused later gets the full
    // farewell by DestroyWindow.
    AtExit refuse([&] {
        try {
            if (known)
                DestroyWindow(window);
        } catch (...) {
            // The first error is on its way already.
        }
        if (w.alive())
            dropRecords(w);
    });

    // Children are made in the order in which the keyboard visits them.
    linkWindow(w, above, child ? HWND_BOTTOM : HWND_TOP);
    // Done before WM_NCCREATE, and written back to made, so the procedure hears the size that the
    // window really gets: a width of 50 with a minimum of 120 arrives as 120.
    if (asksLimits(w.style)) {
        const MINMAXINFO limits = askLimits(w);
        w.rect.right = w.rect.left + std::clamp(w.width(), limits.ptMinTrackSize.x, limits.ptMaxTrackSize.x);
        w.rect.bottom = w.rect.top + std::clamp(w.height(), limits.ptMinTrackSize.y, limits.ptMaxTrackSize.y);
        made.cx = w.width();
        made.cy = w.height();
    }
    // Only windows that stand by themselves: lists and menus come and go too quickly.
    w.published = !child && !w.owner && !(exStyle & WS_EX_TOOLWINDOW);
    publish(w);
    if (!send(w, WM_NCCREATE, 0, addressOf(&made)) || !w.alive())
        return 0;
    known = true;
    askClientArea(w, true);
    if (send(w, WM_CREATE, 0, addressOf(&made)) == -1 || !w.alive())
        return 0;

    // The first size and place are told here unless that has been marked as done during creation.
    // The mark is set before sending, so that nothing started by these messages repeats them.
    if (!w.sized) {
        w.sized = true;
        send(w, WM_SIZE, SIZE_RESTORED, MAKELONG(w.client.right - w.client.left, w.client.bottom - w.client.top));
        send(w, WM_MOVE, 0, MAKELONG(w.client.left, w.client.top));
    }
    if (child)
        tellParents(w, WM_CREATE);
    if (w.alive() && style & (WS_VISIBLE | WS_MINIMIZE | WS_MAXIMIZE)) {
        // Minimised wins over maximised. This reads the caller's style, since w.style has lost
        // these bits above.
        const int how = style & WS_MINIMIZE ? SW_SHOWMINNOACTIVE
            : style & WS_MAXIMIZE           ? SW_SHOWMAXIMIZED
            : child                         ? SW_SHOWNA
                                            : SW_SHOW;
        ShowWindow(window, how);
        // One wanted minimised or maximised but not visible takes on that state first and is then
        // hidden.
        if (!(style & WS_VISIBLE))
            ShowWindow(window, SW_HIDE);
    }
    refuse.cancel();
    return w.alive() ? window : 0;
}

// Works only for windows of the calling thread. Procedures may end the window at each step, which
// counts as success.
bool DestroyWindow(HWND window)
{
    Window* const w = ownWindow(window);
    if (!w || w->dying) {
        SetLastError(IsWindow(window) ? ERROR_ACCESS_DENIED : ERROR_INVALID_WINDOW_HANDLE);
        return false;
    }
    // A procedure that calls DestroyWindow again for the same window during its farewell gets
    // false instead of a second round.
    w->dying = true;
    queueHere->depth++;  // the record is needed to the end
    AtExit end([&] {
        // A script error may have cut the farewell short; the window is gone all the same.
        if (w->alive())
            dropRecords(*w);
        queueHere->depth--;
    });

    tellParents(*w, WM_DESTROY);
    if (!w->alive())
        return true;
    hideWindow(*w);
    if (!w->alive())
        return true;
    leaveActive(*w);  // a hidden one may have been active too
    // Owned windows go completely, with all their messages, before this one gets its own
    // WM_DESTROY.
    if (!w->parent)
        for (const HWND owned : ownedBy(window))
            DestroyWindow(owned);
    if (w->alive())
        sendDestroy(*w);
    if (w->alive())
        endRecords(*w);
    return true;
}

LRESULT CallWindowProc(WNDPROC procedure, HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    return procedure ? callProcedure(queueOfThread(), procedure, window, message, wParam, lParam) : 0;
}

intptr_t GetWindowLong(HWND window, int index)
{
    return look(window, [&](const Window& w) -> intptr_t {
        // From 0 on, the index is an offset in bytes into the extra memory, rounded down to its
        // element: 4 to 7 all mean the second one. Negative ones name the fields below.
        if (index >= 0 && size_t(index) / 4 < w.extra.size())
            return w.extra[size_t(index) / 4];
        switch (index) {
        case GWL_WNDPROC:
            return reinterpret_cast<intptr_t>(w.procedure);
        case GWL_HINSTANCE:
            return w.module;
        case GWL_HWNDPARENT:
            return w.parent ? w.parent->id : w.owner;
        case GWL_ID:
            return w.number;
        case GWL_STYLE:
            return w.style;
        case GWL_EXSTYLE:
            return w.exStyle;
        case GWL_USERDATA:
            return w.userData;
        }
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    });
}

intptr_t SetWindowLong(HWND window, int index, intptr_t value)
{
    // The same index means the parent for a child and the owner for a top window, as in
    // GetWindowLong.
    if (index == GWL_HWNDPARENT)
        return change(
            window, [&](Window& w) { return w.parent ? SetParent(window, HWND(value)) : changeOwner(w, HWND(value)); });
    return look(window, [&](Window& w) -> intptr_t {
        if (index >= 0 && size_t(index) / 4 < w.extra.size())
            return std::exchange(w.extra[size_t(index) / 4], value);
        switch (index) {
        case GWL_WNDPROC:
            return reinterpret_cast<intptr_t>(std::exchange(w.procedure, reinterpret_cast<WNDPROC>(value)));
        case GWL_HINSTANCE:
            return std::exchange(w.module, HMODULE(value));
        case GWL_ID:
            return std::exchange(w.number, uint32_t(value));
        case GWL_STYLE:
            // Only the bits are exchanged: WS_VISIBLE or WS_MINIMIZE set this way doesn't pass
            // through ShowWindow.
            layoutChanged();
            return std::exchange(w.style, uint32_t(value));
        case GWL_EXSTYLE:
            layoutChanged();
            return std::exchange(w.exStyle, uint32_t(value));
        case GWL_USERDATA:
            return std::exchange(w.userData, value);
        }
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    });
}

intptr_t GetProp(HWND window, const char* name)
{
    std::lock_guard hold(treeLock);
    return look(window, [&](const Window& w) -> intptr_t {
        const auto found = w.properties.find(foldedName(name));
        // A missing property and one that holds 0 look the same to the caller.
        return found == w.properties.end() ? 0 : found->second;
    });
}

bool SetProp(HWND window, const char* name, intptr_t value)
{
    std::lock_guard hold(treeLock);
    return look(window, [&](Window& w) {
        w.properties[foldedName(name)] = value;
        return true;
    });
}

intptr_t RemoveProp(HWND window, const char* name)
{
    std::lock_guard hold(treeLock);
    return look(window, [&](Window& w) -> intptr_t {
        auto node = w.properties.extract(foldedName(name));
        return node ? node.mapped() : 0;
    });
}

// Atoms are turned into their text, so a property set by name is found by atom and the other way
// round.
intptr_t GetProp(HWND window, ATOM name) { return GetProp(window, GlobalGetAtomName(name).c_str()); }

bool SetProp(HWND window, ATOM name, intptr_t value) { return SetProp(window, GlobalGetAtomName(name).c_str(), value); }

intptr_t RemoveProp(HWND window, ATOM name) { return RemoveProp(window, GlobalGetAtomName(name).c_str()); }

// Asks the cheapest source first: the thread's own windows without a lock, then the process, then
// the other processes.
bool IsWindow(HWND window)
{
    if (ownWindow(window))
        return true;
    {
        std::lock_guard hold(treeLock);
        if (anyWindow(window))
            return true;
    }
    return farWindow(window).has_value();
}

bool IsChild(HWND parent, HWND window)
{
    if (parent == 0 || window == 0)
        return false;
    // Finds parents at any depth. Owners don't count, and no window is its own child.
    return look(window, [&](const Window& w) {
        for (const Window* above = w.parent; above; above = above->parent)
            if (above->id == parent)
                return true;
        return false;
    });
}

bool IsGoneWithOwner(HWND window)
{
    return look(window, [](const Window& w) { return w.goneWithOwner; });
}

bool IsWindowVisible(HWND window)
{
    return look(window, [](const Window& w) {
        // Every window above must be visible and not minimised. The window itself may be minimised
        // and still count as visible.
        for (const Window* each = &w; each; each = each->parent)
            if (!each->has(WS_VISIBLE) || (each != &w && each->has(WS_MINIMIZE)))
                return false;
        return true;
    });
}

bool IsWindowEnabled(HWND window)
{
    return look(window, [](const Window& w) { return !w.has(WS_DISABLED); });
}

bool IsIconic(HWND window)
{
    return look(window, [](const Window& w) { return w.has(WS_MINIMIZE); });
}

bool IsZoomed(HWND window)
{
    return look(window, [](const Window& w) { return w.has(WS_MAXIMIZE); });
}

HWND GetParent(HWND window)
{
    return look(window, [](const Window& w) { return w.parent ? w.parent->id : w.owner; });
}

HWND GetTopLevelWindow(HWND window)
{
    return look(window, [](const Window& w) { return topOf(w).id; });
}

HWND GetWindow(HWND window, uint32_t which)
{
    std::lock_guard hold(treeLock);
    return look(window, [&](Window& w) -> HWND {
        if (which == GW_OWNER)
            return w.owner;
        if (which == GW_CHILD)
            return w.children.empty() ? 0 : w.children.front()->id;
        // The list holds w itself, so it is never empty here and the search always finds it. Next
        // means lower, previous higher.
        const std::vector<Window*>& all = siblingsOf(w);
        const auto here = std::find(all.begin(), all.end(), &w);
        switch (which) {
        case GW_HWNDFIRST:
            return all.front()->id;
        case GW_HWNDLAST:
            return all.back()->id;
        case GW_HWNDNEXT:
            return here + 1 == all.end() ? 0 : here[1]->id;
        case GW_HWNDPREV:
            return here == all.begin() ? 0 : here[-1]->id;
        }
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    });
}

HWND GetTopWindow(HWND parent)
{
    if (parent)
        return GetWindow(parent, GW_CHILD);
    std::lock_guard hold(treeLock);
    return topWindows().empty() ? 0 : topWindows().front()->id;
}

HWND FindWindow(const char* className, const char* title)
{
    const std::string wantedClass = foldedName(className), wantedTitle = foldedName(title);
    // A null class or title fits every window.
    const auto fits = [&](const std::string& itsClass, const std::string& itsTitle) {
        return (!className || foldedName(itsClass.c_str()) == wantedClass)
            && (!title || foldedName(itsTitle.c_str()) == wantedTitle);
    };
    {
        std::lock_guard hold(treeLock);
        // Our own windows come first, from the top down, so one of ours wins over one of another
        // process.
        for (const Window* w : topWindows())
            if (fits(w->kind->name, w->text))
                return w->id;
    }
    for (const FarWindow& far : FarWindows())
        if (fits(far.className, far.title))
            return far.window;
    return 0;
}

namespace {

// Windows that an earlier call destroyed are passed over.
bool enumerate(const std::vector<HWND>& windows, WNDENUMPROC call, LPARAM parameter)
{
    // Callers collect the numbers first and let go of the lock, so the call may make and end
    // windows freely. Windows made meanwhile aren't visited.
    for (const HWND window : windows)
        if (IsWindow(window) && !call(window, parameter))
            return false;
    return true;
}

void addDescendants(const Window& w, std::vector<HWND>& result)
{
    for (const Window* child : w.children) {
        // Each child comes right before its own descendants.
        result.push_back(child->id);
        addDescendants(*child, result);
    }
}

}

bool EnumWindows(WNDENUMPROC call, LPARAM parameter)
{
    std::vector<HWND> all;
    {
        std::lock_guard hold(treeLock);
        all = idsOf(topWindows());
    }
    for (const FarWindow& far : FarWindows())
        all.push_back(far.window);
    return enumerate(all, call, parameter);
}

bool EnumThreadWindows(uint32_t thread, WNDENUMPROC call, LPARAM parameter)
{
    std::vector<HWND> all;
    {
        std::lock_guard hold(treeLock);
        for (const Window* w : topWindows())
            if (w->queue->thread == thread)
                all.push_back(w->id);
    }
    return enumerate(all, call, parameter);
}

bool EnumChildWindows(HWND parent, WNDENUMPROC call, LPARAM parameter)
{
    if (parent == 0)
        return EnumWindows(call, parameter);
    std::vector<HWND> all;
    {
        std::lock_guard hold(treeLock);
        // The parent may belong to another thread, but one of another process isn't found and
        // gives false.
        const Window* w = anyWindow(parent);
        if (!w)
            return false;
        addDescendants(*w, all);
    }
    return enumerate(all, call, parameter);
}

uint32_t GetWindowThreadProcessId(HWND window, uint32_t* process)
{
    if (const std::optional<FarWindow> far = farWindow(window)) {
        if (process)
            *process = far->process;
        return far->process;  // its first thread bears the number of the process
    }
    const uint32_t thread = look(window, [](const Window& w) { return w.queue->thread; });
    // A window that doesn't exist gives 0 for both thread and process.
    if (process)
        *process = thread ? uint32_t(getpid()) : 0;
    return thread;
}

bool SetWindowText(HWND window, const char* text)
{
    if (!IsWindow(window)) {
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
        return false;
    }
    return SendMessage(window, WM_SETTEXT, 0, addressOf(text)) != 0;
}

int GetWindowText(HWND window, char* buffer, int size)
{
    if (!buffer || size <= 0)
        return 0;
    // Leaves an empty string if the procedure writes nothing.
    buffer[0] = 0;
    return int(SendMessage(window, WM_GETTEXT, WPARAM(size), addressOf(buffer)));
}

std::string GetWindowText(HWND window)
{
    if (const std::optional<FarWindow> far = farWindow(window))
        return far->title;
    std::string text(size_t(std::max<LRESULT>(0, SendMessage(window, WM_GETTEXTLENGTH, 0, 0))), 0);
    // The size counts the closing zero: five letters ask for 6, and the zero falls on the one that
    // the string keeps behind its end.
    const int length = GetWindowText(window, text.data(), int(text.size()) + 1);
    // Procedures answer both messages themselves, so the length may be negative or longer than the
    // room given.
    text.resize(size_t(std::clamp(length, 0, int(text.size()))));
    return text;
}

}
