// What of a window shows, what of it must be painted, and contexts to do it.
//
// Between calls:
// - Update areas are kept from the window's corner on, so they move with it.
// - queue.paintsDue counts the windows that have one, or an outdated frame.

#include "platform/inner/tree.h"

#include "platform/inner/bar.h"
#include "platform/inner/draw.h"
#include "platform/inner/handle.h"
#include "platform/inner/native.h"
#include "platform/test.h"
#include "platform/windowshape.h"

#include "common/guards.h"

#include <ctime>

namespace platform {
namespace {

constexpr uint32_t showEvery = 8;  // milliseconds between pictures while a program draws
// Each window keeps the number at which its visible area was worked out. One increment here
// therefore outdates the stored areas of the whole tree without visiting it.
std::atomic<uint64_t> layout = 1;  // number of the present one
uint32_t lastShown = 0;

bool isDue(const Window& w) { return w.frameDue || !w.update.isEmpty(); }

// Keeps the count right, whatever happens to the window's areas.
class DueChange {
public:
    // The state before is read here, so this must exist before an area or flag is touched. Two of
    // them alive for the same window would both count one change, so their blocks are kept short
    // and apart.
    explicit DueChange(Window& w) : w_(w), before_(isDue(w)) {}
    ~DueChange()
    {
        const bool now = isDue(w_);
        // When a window stops being due, 0 - 1 wraps round in 32 bits, and adding that takes one
        // off the count. A window that was due and still is adds 0.
        w_.queue->paintsDue += uint32_t(now) - uint32_t(before_);
        if (now)
            w_.queue->arrived();
    }
    DueChange(const DueChange&) = delete;
    DueChange& operator=(const DueChange&) = delete;

private:
    Window& w_;
    bool before_;
};

QPoint qt(POINT p) { return {p.x, p.y}; }

QRect windowRect(const Window& w) { return {qt(windowOnSurface(w)), QSize(w.width(), w.height())}; }

QRect clientRect(const Window& w)
{
    return {qt(clientOnSurface(w)), QSize(w.client.right - w.client.left, w.client.bottom - w.client.top)};
}

// A window's shape, when its corner lies there.
Region shapeAt(const Window& w, QPoint corner)
{
    const Region whole(QRect(corner, QSize(w.width(), w.height())));
    return w.leftOut.isEmpty() ? whole : whole - w.leftOut.translated(corner);
}

// Hidden and transparent windows take nothing away from what lies below them.
bool covers(const Window& w) { return w.has(WS_VISIBLE) && !(w.exStyle & WS_EX_TRANSPARENT); }

// Client coordinates to the window's own.
QPoint clientOffset(const Window& w) { return {w.client.left - w.rect.left, w.client.top - w.rect.top}; }

// The result counts from the window's corner, as the update area does. No rectangle means the
// whole client area, and a given one is cut to it.
Region fromClient(const Window& w, const RECT* rect)
{
    const QRect client(clientOffset(w), clientRect(w).size());
    return rect ? Region(rectangleOf(*rect).translated(clientOffset(w)) & client) : Region(client);
}

void validate(Window& w, const Region& part)
{
    DueChange change(w);
    w.update -= part;
    if (w.update.isEmpty())
        w.eraseDue = false;
}

// Whether the procedure has erased.
bool erase(Window& w, HDC context)
{
    // Cleared before the procedure runs: if that calls BeginPaint or GetUpdateRect while erasing,
    // it isn't asked to erase again.
    w.eraseDue = false;
    return send(w, WM_ERASEBKGND, context, 0) != 0;
}

// Erases ahead of painting and leaves the update area as it is. If the procedure answers 0, the
// flag stays set and BeginPaint asks once more.
void eraseNow(Window& w, bool wanted)
{
    if (!wanted || !w.eraseDue)
        return;
    const Region area = w.update.translated(qt(windowOnSurface(w)));
    const HDC context = makeContext(w, true, &area);
    w.eraseDue = !erase(w, context);
    CloseAny(context);
}

// A parent is found before its children, so they draw over it. Below a hidden window nothing is
// looked for, though windows there may still be counted in paintsDue.
Window* findDue(Window& w, const Filter& filter)
{
    if (!w.has(WS_VISIBLE))
        return nullptr;
    if (isDue(w) && filter.wants(w.id, WM_PAINT))
        return &w;
    // From below: siblings that don't clip draw over each other.
    for (auto child = w.children.rbegin(); child != w.children.rend(); ++child)
        if (Window* due = findDue(**child, filter))
            return due;
    return nullptr;
}

Window* findDue(const Queue& queue, const Filter& filter)
{
    // The top windows of other queues are in the same list. The lock covers the search and is gone
    // before a procedure is called.
    std::lock_guard hold(treeLock);
    for (Window* w : topWindows())
        if (w->queue.get() == &queue)
            if (Window* due = findDue(*w, filter))
                return due;
    return nullptr;
}

void paintNow(Window& w)
{
    if (w.frameDue)
        paintFrame(w);
    if (w.alive() && !w.update.isEmpty())
        send(w, WM_PAINT, 0, 0);
    if (!w.alive())
        return;
    // Painting runs the program, which may destroy or reorder the children. So their handles are
    // copied first, and each is looked up again when its turn comes.
    std::vector<HWND> children;
    for (const Window* child : w.children)
        children.push_back(child->id);
    for (const HWND child : children)
        if (Window* c = ownWindow(child); c && c->has(WS_VISIBLE))
            paintNow(*c);
}

}

// The surface of a top window begins inside its frame. With insets of 4 and 23 the window's corner
// lies at (-4, -23), and a client area that starts 4 and 23 further in begins at (0, 0). A child's
// place counts from its parent's client corner.
POINT windowOnSurface(const Window& w)
{
    if (!w.parent) {
        const RECT inset = frameInsets(w);
        return {-inset.left, -inset.top};
    }
    const POINT above = clientOnSurface(*w.parent);
    return {above.x + w.rect.left, above.y + w.rect.top};
}

POINT clientOnSurface(const Window& w)
{
    const POINT corner = windowOnSurface(w);
    return {corner.x + w.client.left - w.rect.left, corner.y + w.client.top - w.rect.top};
}

void layoutChanged() { layout++; }

// What a window can show at all, in the surface's coordinates: the parent's visible part, cut to
// the parent's client area and the window's own shape. Its children aren't taken out here;
// drawable does that.
Region wholeVisible(Window& w)
{
    if (!w.queue->ui || !w.has(WS_VISIBLE))
        return {};
    if (w.seenAt == layout)
        return w.seen;
    // Noted before the work. If the layout changes on another thread meanwhile, this number is
    // already old and the next call works the area out again.
    w.seenAt = layout;
    if (!w.parent)
        return w.seen = w.surface && !w.has(WS_MINIMIZE) ? Region(0, 0, w.surface->width, w.surface->height) : Region();
    const QRect own = windowRect(w);
    w.seen = wholeVisible(*w.parent) & clientRect(*w.parent) & shapeAt(w, own.topLeft());
    if (w.has(WS_CLIPSIBLINGS)) {
        const QPoint corner = qt(clientOnSurface(*w.parent));
        for (const Window* above : w.parent->children) {
            // Siblings are listed from the top down, so those after the window itself lie below it
            // and hide nothing.
            if (above == &w || w.seen.isEmpty())
                break;
            const QRect theirs = rectangleOf(above->rect).translated(corner);
            if (covers(*above) && theirs.intersects(own))
                w.seen -= shapeAt(*above, theirs.topLeft());
        }
    }
    return w.seen;
}

// Children are taken out within the client area alone, so one that reaches beyond it can't cut a
// hole in the frame.
Region drawable(Window& w, bool client)
{
    Region result = wholeVisible(w);
    if (client)
        result &= clientRect(w);
    if (w.has(WS_CLIPCHILDREN) && !result.isEmpty()) {
        const QPoint corner = qt(clientOnSurface(w));
        for (const Window* child : w.children)
            if (covers(*child))
                result -= shapeAt(*child, corner + QPoint(child->rect.left, child->rect.top)) & clientRect(w);
    }
    return result;
}

// Takes an area of the surface and shares it out: to this window's client area, to its frame, and
// down to the children as asked. Parts that can't be seen are dropped at once.
void addUpdate(Window& w, const Region& onSurface, bool erase, Children children)
{
    const Region part = onSurface & wholeVisible(w);
    if (part.isEmpty())
        return;
    const Region own = part & drawable(w, true);
    if (!own.isEmpty()) {
        DueChange change(w);
        // Kept from the window's corner on: with that corner at (10, 20), a part at (15, 30) is
        // stored at (5, 10).
        w.update |= own.translated(-qt(windowOnSurface(w)));
        // One request to erase holds for the whole area until it is painted, even if later ones
        // don't ask for it.
        w.eraseDue = w.eraseDue || erase;
    }
    if (!clientRect(w).contains(part.boundingRect()))
        frameOutdated(w);
    // The children get the full part, since with WS_CLIPCHILDREN the places they cover are missing
    // from this window's own share. Unclipped stops at a window that clips its children; All goes
    // on through it.
    if (children == Children::All || (children == Children::Unclipped && !w.has(WS_CLIPCHILDREN)))
        for (Window* child : w.children)
            addUpdate(*child, part, erase, children);
}

void frameOutdated(Window& w)
{
    // If the client area fills the window there is no frame to paint, unless number is set, which
    // paintFrame needs for its bar.
    if (!w.queue->ui || !w.has(WS_VISIBLE) || (!w.parent && w.has(WS_MINIMIZE)) || (w.client == w.rect && !w.number))
        return;
    DueChange change(w);
    w.frameDue = true;
}

bool LeaveOutShadowCorners(HWND window, int depth, int inset)
{
    return change(window, [&](Window& w) {
        // For a window of 100 by 50, a depth of 4 and an inset of 6 leave out 4 by 6 at the top
        // right, from (96, 0), and 6 by 4 at the bottom left, from (0, 46).
        const Region leftOut = Region(w.width() - depth, 0, depth, inset) + Region(0, w.height() - depth, inset, depth);
        if (leftOut == w.leftOut)
            return true;
        // Must be taken before leftOut changes. Without layoutChanged in between, the second call
        // would return the same stored area and both differences would be empty.
        const Region before = wholeVisible(w);
        w.leftOut = leftOut;
        layoutChanged();
        const Region now = wholeVisible(w);
        addUpdate(w, now - before, true, Children::All);
        // What the window no longer covers shows its parent or siblings. They are reached by going
        // down from the parent.
        if (w.parent)
            addUpdate(*w.parent, before - now, true, Children::All);
        else
            shapeChanged(w);
        return true;
    });
}

void forgetUpdate(Window& w)
{
    {
        DueChange change(w);
        w.update = {};
        w.eraseDue = w.frameDue = false;
    }
    for (Window* child : w.children)
        forgetUpdate(*child);
}

void paintFrame(Window& w)
{
    {
        // The flag is cleared, and the count settled, before the procedure runs. A frame outdated
        // during WM_NCPAINT is thus due again, and no reference is held to a window that may be
        // destroyed.
        DueChange change(w);
        w.frameDue = false;
    }
    send(w, WM_NCPAINT, 1, 0);
    if (!w.alive() || w.parent)
        return;
    // The menu line belongs to the layer, whoever painted the rest.
    if (const RECT place = barPlace(w); w.number && place.bottom > place.top) {
        const HDC context = makeContext(w, false, nullptr);
        DrawBar(w.id, context, place);
        CloseAny(context);
    }
}

// A top window and its children all draw into one surface; the visible region keeps them apart.
HDC makeContext(Window& w, bool client, const Region* within)
{
    std::shared_ptr<Surface> surface = topOf(w).surface;
    Region visible;
    if (surface && w.queue->ui) {
        visible = drawable(w, client);
        if (within)
            visible &= *within;
    } else {
        // Without a picture to draw into, the caller still gets a context. Its visible region
        // stays empty, so drawing has no effect.
        surface = MakeSurface(1, 1, false);
    }
    const HDC context =
        MakeContext(surface, client ? clientOnSurface(w) : windowOnSurface(w), visible, screenMeasures());
    // Patterns start at the client corner in both kinds of context, so they join up between frame
    // and client area.
    if (const auto made = ContextOf(context))
        made->brushOrigin = clientOnSurface(w);
    return context;
}

Measures screenMeasures()
{
    Measures result;
    result.width = screenSize().cx;
    result.height = screenSize().cy;
    return result;
}

// Frames are painted here on the way, without a message to the program. WM_PAINT isn't used up by
// being taken: the window is found again until its update area has been validated.
bool takePaint(Queue& queue, MSG* message, const Filter& filter)
{
    if (queue.paintsDue == 0 || !filter.wants(WM_PAINT))
        return false;
    while (Window* w = findDue(queue, filter)) {
        if (w->frameDue)
            paintFrame(*w);
        // Painting the frame ran the procedure, which may have destroyed the window or validated
        // its area. Then the search goes on.
        if (w->alive() && !w->update.isEmpty()) {
            *message = {w->id, WM_PAINT, 0, 0, milliseconds(), lastPointer()};
            return true;
        }
    }
    return false;
}

HDC GetDC(HWND window)
{
    if (window == 0)
        return MakeScreenContext();
    return change(window, [](Window& w) { return makeContext(w, true, nullptr); });
}

HDC GetWindowDC(HWND window)
{
    return window == 0 ? GetDC(0) : change(window, [](Window& w) { return makeContext(w, false, nullptr); });
}

int ReleaseDC(HWND, HDC context)
{
    if (KindOf(context) != Kind::Context || !CloseAny(context))
        return 0;
    // While a program draws, pictures are spaced out: if the last was finished at 1000, a release
    // at 1005 shows nothing and one at 1008 does. What is held back stays dirty for a later
    // ShowDrawn.
    if (isUiThread() && milliseconds() - lastShown >= showEvery) {
        ShowDrawn();
        lastShown = milliseconds();
    }
    return 1;
}

HDC BeginPaint(HWND window, PAINTSTRUCT* paint)
{
    *paint = {};
    Window* const own = ownWindow(window);
    if (!own)
        return 0;
    Window& w = *own;
    if (w.frameDue)
        paintFrame(w);
    if (!w.alive())
        return 0;
    // Area and flag are copied first because validate clears both. Validating comes before
    // erasing, so what the program invalidates while it erases is kept for the next WM_PAINT.
    const Region area = w.update.translated(qt(windowOnSurface(w)));
    const bool erases = w.eraseDue;
    // A copy is passed, as validate subtracts from the very region it would otherwise be reading.
    validate(w, Region(w.update));
    paint->hdc = makeContext(w, true, &area);
    // Closes the context if erasing is left by an exception. Once all has gone well, the caller
    // owns it until EndPaint.
    AtExit giveBack([&] { CloseAny(paint->hdc); });
    paint->rcPaint = rectOf((area & clientRect(w)).boundingRect().translated(-qt(clientOnSurface(w))));
    // Moving an empty rectangle to client coordinates would leave it at some odd place, such as
    // (-10, -20).
    if (area.isEmpty())
        paint->rcPaint = {};
    if (erases)
        paint->fErase = !erase(w, paint->hdc);
    giveBack.cancel();
    return paint->hdc;
}

// The update area was already emptied by BeginPaint, so giving the context back is all that
// remains.
bool EndPaint(HWND window, const PAINTSTRUCT* paint) { return ReleaseDC(window, paint->hdc) != 0; }

bool InvalidateRect(HWND window, const RECT* rect, bool erase)
{
    return change(window, [&](Window& w) {
        // Parts that are covered or hidden now aren't remembered. Whoever uncovers them later has
        // to add them then.
        addUpdate(w, fromClient(w, rect).translated(qt(windowOnSurface(w))), erase, Children::Unclipped);
        return true;
    });
}

bool ValidateRect(HWND window, const RECT* rect)
{
    return change(window, [&](Window& w) {
        validate(w, fromClient(w, rect));
        return true;
    });
}

bool ValidateRgn(HWND window, HRGN region)
{
    if (region == 0)
        return ValidateRect(window, nullptr);
    return change(window, [&](Window& w) {
        validate(w, RegionOf(region).translated(clientOffset(w)));
        return true;
    });
}

bool GetUpdateRect(HWND window, RECT* rect, bool erases)
{
    return change(window, [&](Window& w) {
        if (rect)
            *rect = w.update.isEmpty() ? RECT{} : rectOf(w.update.boundingRect().translated(-clientOffset(w)));
        eraseNow(w, erases);
        // Asked again after erasing, since the procedure may have changed the area.
        return !w.update.isEmpty();
    });
}

bool UpdateWindow(HWND window)
{
    return change(window, [](Window& w) {
        // The count is for the whole queue: 0 spares the walk through the tree, but more than 0
        // doesn't mean that this window is due.
        if (w.queue->paintsDue > 0)
            paintNow(w);
        return true;
    });
}

void TestPump(uint32_t limit)
{
    // The limit is in milliseconds: with 1,000,000 clocks a second, 50 becomes 50,000.
    const std::clock_t end = std::clock() + std::clock_t(limit) * (CLOCKS_PER_SEC / 1000);
    MSG message;
    while (PeekMessage(&message, 0, 0, 0, PM_REMOVE) && std::clock() < end) {
        TranslateMessage(&message);
        DispatchMessage(&message);
    }
    ShowDrawn();
}

namespace {

// Copies the window's part of the top window's surface, at the scale of the picture that pictureOf
// chooses. A frame outside the surface is cut off, and without a surface the result is empty.
TestPicture shownBy(HWND window, Surface& (*pictureOf)(Surface&))
{
    TestPicture picture;
    const Window* w = ownWindow(window);
    const Window* top = w ? &topOf(*w) : nullptr;
    if (!top || !top->surface)
        return picture;
    Surface& shown = pictureOf(*top->surface);
    const QRect place = enlarged(windowRect(*w) & top->surface->rect(), shown.scale);
    picture.width = place.width();
    picture.height = place.height();
    picture.pixels.resize(size_t(picture.width) * size_t(picture.height));
    const auto pixelAt = [&](int x, int y) {
        // Rows lie close together, from the corner of place on: with that at (20, 10) and a width
        // of 30, pixel (25, 12) is number 2 * 30 + 5 = 65.
        return picture.pixels.data() + (y - place.top()) * picture.width + (x - place.left());
    };
    for (int y = place.top(); y <= place.bottom(); y++) {
        const uint32_t* const row = shown.row(y) + place.left();
        std::transform(row, row + picture.width, pixelAt(place.left(), y),
                       [](uint32_t colour) { return colour | 0xFF000000; });
    }
    // The caret isn't in the surface; showDirty inverts it on the way to the screen, and the same
    // is done here. Without a native window the rectangle is empty and the loops don't run.
    const QRect caret = top->native ? enlarged(caretOn(*top->native), shown.scale) & place : QRect();
    for (int y = caret.top(); y <= caret.bottom(); y++)
        for (int x = caret.left(); x <= caret.right(); x++)
            *pixelAt(x, y) ^= 0xFFFFFF;
    return picture;
}

}

TestPicture TestPixels(HWND window)
{
    return shownBy(window, [](Surface& surface) -> Surface& { return surface; });
}

TestPicture TestScreenPixels(HWND window)
{
    return shownBy(window, [](Surface& surface) -> Surface& {
        surface.refine();
        return surface.finest();
    });
}

}
