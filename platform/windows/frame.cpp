// Borders, caption and bars that the layer puts around a client area: of child
// windows, and of top-level windows that don't wear the desktop's frame. (Those
// that do keep their menu line and scroll bars here.)

#include "platform/inner/tree.h"

#include "platform/inner/bar.h"
#include "platform/inner/filenames.h"
#include "platform/inner/handle.h"
#include "platform/inner/image.h"
#include "platform/inner/look.h"
#include "platform/inner/scroll.h"
#include "platform/inner/wide.h"

#include "common/guards.h"

#include <QPainter>

namespace platform {
namespace {

// One layout routine cuts a window's rectangle into border, caption, buttons, menu line, scroll
// bars and client area; painting, hit tests and the places handed to other parts read from it.
// defaultClientArea repeats the same arithmetic for a rectangle it is given, so both must change
// together or drawing and client area drift apart. A press travels from hitFrame's part code to
// pressFrame, which sends the window a WM_SYSCOMMAND, and frameCommand carries out moving, sizing
// and scrolling. Dragging and the caption buttons share followMouse, a message loop of its own
// that lasts as long as the mouse is captured.
constexpr int captionHeight = 18, barSize = 17, cornerSize = 16;
constexpr int buttonWidth = 16, buttonHeight = 14, iconSize = 16;
constexpr int edgeWidth = 2;  // of the sunken client edge

// The first match wins. A caption without a sizing frame gives 3, not 1, because WS_CAPTION
// contains the bit of WS_DLGFRAME.
int borderOf(const Window& w)
{
    if (!w.parent && w.has(WS_MAXIMIZE) && !w.has(WS_CAPTION) && desktopFrames())
        return 0;  // it has the whole screen
    return w.has(WS_THICKFRAME)                                    ? 4
        : w.style & WS_DLGFRAME || w.exStyle & WS_EX_DLGMODALFRAME ? 3
        : w.has(WS_BORDER)                                         ? 1
                                                                   : 0;
}

int edgeOf(const Window& w) { return w.exStyle & WS_EX_CLIENTEDGE ? edgeWidth : 0; }

// All from the window's corner on.
struct Parts {
    RECT inside;  // without the border
    // Readers take an empty rectangle to mean that the window lacks this part.
    RECT caption, system, close, most, least, menu;
    RECT across, down;  // scroll bars
    RECT client;
};

// Works from the outside in, each part taking its strip off what is left. A window of 200 by 100
// with a sizing frame, caption, client edge and vertical bar has its inside at 4, 4, 196, 96, its
// caption down to 22, the bar at 177, 24, 194, 94 and the client area at 6, 24, 177, 94.
Parts partsOf(const Window& w)
{
    Parts p;
    RECT r = {0, 0, w.width(), w.height()};
    const int border = borderOf(w);
    InflateRect(&r, -border, -border);
    p.inside = r;
    if (w.has(WS_CAPTION)) {
        p.caption = {r.left, r.top, r.right, r.top + captionHeight};
        r.top += captionHeight;
        RECT button = {r.right - 2 - buttonWidth, p.caption.top + 2, r.right - 2, p.caption.top + 2 + buttonHeight};
        // Moves on to the left only after a button has been placed, so a missing one leaves no
        // hole.
        const auto next = [&](bool wanted, RECT& place) {
            if (wanted) {
                place = button;
                OffsetRect(&button, -buttonWidth, 0);
            }
        };
        // Tool windows and dialog frames go without the icon but keep their close button.
        if (w.has(WS_SYSMENU) && !(w.exStyle & (WS_EX_TOOLWINDOW | WS_EX_DLGMODALFRAME)))
            p.system = {r.left + 2, p.caption.top + 1, r.left + 2 + iconSize, p.caption.top + 1 + iconSize};
        next(w.has(WS_SYSMENU), p.close);
        // Sets close apart from the other two. In a window 200 wide with a border of 4, close
        // spans 178 to 194, most 160 to 176 and least 144 to 160.
        OffsetRect(&button, -2, 0);
        next(w.has(WS_MAXIMIZEBOX), p.most);
        next(w.has(WS_MINIMIZEBOX), p.least);
    }
    // A minimized window has nothing below its caption; defaultClientArea gives it an empty client
    // area to match.
    if (w.has(WS_MINIMIZE))
        return p;
    // The number stands for a menu in windows without a parent; in Win32 a child keeps its
    // identifier in that place.
    if (!w.parent && w.number) {
        p.menu = {r.left, r.top, r.right, r.top + BarHeight(w.number, r.right - r.left)};
        r.top = p.menu.bottom;
    }
    const int edge = edgeOf(w);
    InflateRect(&r, -edge, -edge);
    // Both tests use the room before either bar is taken off. A vertical bar may use up the whole
    // width of 17, while a horizontal one needs a height of at least 18. defaultClientArea must
    // keep the same limits.
    const bool down = w.has(WS_VSCROLL) && r.right - r.left >= barSize;
    const bool across = w.has(WS_HSCROLL) && r.bottom - r.top > barSize;
    if (down)
        p.down = {r.right - barSize, r.top, r.right, r.bottom - (across ? barSize : 0)};
    if (across)
        p.across = {r.left, r.bottom - barSize, r.right - (down ? barSize : 0), r.bottom};
    r.right -= down ? barSize : 0;
    r.bottom -= across ? barSize : 0;
    p.client = r;
    return p;
}

// Fills in the colours of the system, from the window's corner on.
struct Pen {
    Context& context;

    void fill(RECT r, int colour) const
    {
        context.fill(rectangleOf(r).translated(context.origin.x, context.origin.y), GetSysColor(colour));
    }
    // One pixel wide: left and top in the first colour, right and bottom in the second.
    RECT box(RECT r, int first, int second) const
    {
        // The first two strips stop one pixel short, so the top right and bottom left corners get
        // the second colour.
        fill({r.left, r.top, r.right - 1, r.top + 1}, first);
        fill({r.left, r.top, r.left + 1, r.bottom - 1}, first);
        fill({r.right - 1, r.top, r.right, r.bottom}, second);
        fill({r.left, r.bottom - 1, r.right, r.bottom}, second);
        // Returning what lies inside lets calls be nested, each ring within the last.
        InflateRect(&r, -1, -1);
        return r;
    }
    // Two rings, so a button of 16 by 14 leaves a face of 12 by 10.
    RECT raised(RECT r) const
    {
        return box(box(r, COLOR_BTNHIGHLIGHT, COLOR_3DDKSHADOW), COLOR_3DLIGHT, COLOR_BTNSHADOW);
    }
    // Moves the painter's origin to the rectangle's corner: callers draw from 0, 0.
    void calls(RECT r, const std::function<void(QPainter&)>& draw) const
    {
        OffsetRect(&r, context.origin.x, context.origin.y);
        context.paint(r, [&](QPainter& painter) {
            painter.translate(r.left, r.top);
            draw(painter);
        });
    }
};

// A border of 1 is a plain line. Wider ones get two raised rings and then the face colour for the
// rest: one ring of it for 3, two for 4.
void drawBorder(const Pen& pen, const Window& w)
{
    RECT r = {0, 0, w.width(), w.height()};
    int rest = borderOf(w);
    if (rest == 1) {
        pen.box(r, COLOR_WINDOWFRAME, COLOR_WINDOWFRAME);
        return;
    }
    if (rest >= 2) {
        r = pen.box(r, COLOR_3DLIGHT, COLOR_3DDKSHADOW);
        r = pen.box(r, COLOR_BTNHIGHLIGHT, COLOR_BTNSHADOW);
        for (rest -= 2; rest > 0; rest--)
            r = pen.box(r, COLOR_BTNFACE, COLOR_BTNFACE);
    }
}

void drawButton(const Pen& pen, RECT place, int part)
{
    if (IsRectEmpty(&place))
        return;
    const RECT face = pen.raised(place);
    pen.fill(face, COLOR_BTNFACE);
    const int x = face.left + 2, y = face.top + 1, width = 8, height = 8;
    switch (part) {
    case HTMINBUTTON:
        pen.fill({x, y + 6, x + 6, y + 8}, COLOR_BTNTEXT);
        break;
    case HTMAXBUTTON:
        pen.box({x, y, x + width + 1, y + height + 1}, COLOR_BTNTEXT, COLOR_BTNTEXT);
        pen.fill({x, y, x + width + 1, y + 2}, COLOR_BTNTEXT);
        break;
    default:
        // Two strokes, each two pixels wide in a row, run down and up and cross at i = 3, which
        // makes an X 8 wide and 7 high.
        for (int i = 0; i < 7; i++) {
            pen.fill({x + i, y + i, x + i + 2, y + i + 1}, COLOR_BTNTEXT);
            pen.fill({x + i, y + 6 - i, x + i + 2, y + 7 - i}, COLOR_BTNTEXT);
        }
    }
}

void drawCaption(const Pen& pen, const Window& w, const Parts& p)
{
    pen.fill(p.caption, w.lit ? COLOR_ACTIVECAPTION : COLOR_INACTIVECAPTION);
    drawButton(pen, p.close, HTCLOSE);
    drawButton(pen, p.most, HTMAXBUTTON);
    drawButton(pen, p.least, HTMINBUTTON);
    if (!IsRectEmpty(&p.system)) {
        // The window's own icons come before that of its class. If none yields a picture, a small
        // sheet with a coloured title strip is drawn instead.
        const HICON icon = w.icons[0] ? w.icons[0] : w.icons[1] ? w.icons[1] : w.kind->description.hIcon;
        const QImage picture = icon ? PictureOf(icon) : QImage();
        if (!picture.isNull()) {
            pen.calls(p.system,
                      [&](QPainter& painter) { painter.drawImage(QRect(0, 0, iconSize, iconSize), picture); });
        } else {
            const RECT sheet = {p.system.left + 1, p.system.top + 3, p.system.right - 1, p.system.bottom - 2};
            pen.fill(pen.box(sheet, COLOR_BTNTEXT, COLOR_BTNTEXT), COLOR_WINDOW);
            pen.fill({sheet.left + 1, sheet.top + 1, sheet.right - 1, sheet.top + 4}, COLOR_ACTIVECAPTION);
        }
    }
    RECT room = p.caption;
    if (!IsRectEmpty(&p.system))
        room.left = p.system.right;
    // Any of the buttons may be missing, so the title ends at the leftmost one that is there.
    for (const RECT& button : {p.close, p.most, p.least})
        if (!IsRectEmpty(&button))
            room.right = std::min(room.right, button.left);
    const COLORREF colour = GetSysColor(w.lit ? COLOR_CAPTIONTEXT : COLOR_INACTIVECAPTIONTEXT);
    const QString text = WithTrueNames(w.text);
    pen.calls(room, [&](QPainter& painter) {
        static const QFont font = [] {
            QFont f("Liberation Sans");
            f.setPixelSize(11);
            f.setBold(true);
            f.setStyleStrategy(QFont::NoAntialias);
            return f;
        }();
        painter.setFont(font);
        painter.setPen(QColor(GetRValue(colour), GetGValue(colour), GetBValue(colour)));
        painter.drawText(QRect(3, 0, room.right - room.left - 5, captionHeight), Qt::AlignVCenter | Qt::TextSingleLine,
                         text);
    });
}

// Edge 0 moves the window, others size it. Each step is reckoned from the starting point and the
// first rectangle, not from the step before, so a limit that held the window back leaves no offset
// when the mouse returns.
void moveOrSize(Window& w, int edge, POINT start)
{
    if (w.has(WS_MAXIMIZE) || (edge && !w.has(WS_THICKFRAME)))
        return;
    const HWND window = w.id;
    const RECT before = w.rect;
    // The numbers are those of pressFrame, counted from HTLEFT as 1: left, right, top, top left,
    // top right, bottom, bottom left, bottom right. So 7 moves the left and the bottom edge.
    const bool left = edge == 1 || edge == 4 || edge == 7, right = edge == 2 || edge == 5 || edge == 8;
    const bool top = edge >= 3 && edge <= 5, bottom = edge >= 6;
    const bool kept = followMouse(w, [&](const MSG& m) {
        const POINT at = m.pt;
        const int dx = at.x - start.x, dy = at.y - start.y;
        RECT r = before;
        if (!edge)
            OffsetRect(&r, dx, dy);
        r.left += left ? dx : 0;
        r.right += right ? dx : 0;
        r.top += top ? dy : 0;
        r.bottom += bottom ? dy : 0;
        // Messages are handled between two steps and may destroy the window, so it is looked up by
        // its handle each time.
        Window* const now = ownWindow(window);
        if (!now || r == now->rect)
            return;
        // The edge that stands still must do so at the least size, too.
        if (edge && asksLimits(now->style)) {
            const MINMAXINFO limits = askLimits(*now);
            // With the left edge dragged from 100 to 350, the right one at 400 and a least width
            // of 112, the width of 50 becomes 112 and the left edge stops at 288.
            const int width = std::clamp(r.right - r.left, limits.ptMinTrackSize.x, limits.ptMaxTrackSize.x);
            const int height = std::clamp(r.bottom - r.top, limits.ptMinTrackSize.y, limits.ptMaxTrackSize.y);
            (left ? r.left : r.right) = left ? r.right - width : r.left + width;
            (top ? r.top : r.bottom) = top ? r.bottom - height : r.top + height;
        }
        if (now->alive())
            place(*now, 0, r, SWP_NOZORDER | SWP_NOACTIVATE);
    });
    // Unless the button was released in the ordinary way, the window goes back to where it was, if
    // it still exists.
    if (Window* now = ownWindow(window); now && !kept)
        place(*now, 0, before, SWP_NOZORDER | SWP_NOACTIVATE);
}

}

// True means that the left button was released; Escape, the end of the program or a lost capture
// give false. The release itself reaches the callback first if it is for this window, so the last
// position counts.
bool followMouse(Window& w, const std::function<void(const MSG& message)>& seen)
{
    const HWND window = w.id;
    Queue& queue = *w.queue;
    queue.depth++;  // callers go on with the window's record
    SetCapture(window);
    // Runs on every way out, exceptions included. Capture that has meanwhile gone to another
    // window is left there.
    AtExit release([&] {
        queue.depth--;
        if (GetCapture() == window)
            ReleaseCapture();
    });
    MSG m;
    while (GetCapture() == window) {
        if (GetMessage(&m, 0, 0, 0) == 0) {
            // This loop has taken the quit message out of the queue; it is posted again so that
            // the loop outside ends, too.
            PostQuitMessage(int(m.wParam));
            return false;
        }
        const bool mouse = m.message >= WM_MOUSEFIRST && m.message <= WM_MOUSELAST;
        if (m.hwnd == window && (mouse || m.message == WM_TIMER))
            seen(m);
        if (m.message == WM_LBUTTONUP)
            return true;
        if (m.message == WM_KEYDOWN && m.wParam == VK_ESCAPE)
            return false;
        // Mouse and key messages stop here, so nothing else reacts to them during a drag. The rest
        // is dispatched, which keeps painting and timers going.
        if (!mouse && !(m.message >= WM_KEYFIRST && m.message <= WM_KEYLAST))
            DispatchMessage(&m);
    }
    return false;
}

// Shrinks the rectangle in place, in whatever coordinates it comes. With a sizing frame and
// caption, 100, 100, 300, 200 becomes 104, 122, 296, 196.
void defaultClientArea(const Window& w, RECT& rect)
{
    // Any rectangle may be asked about, not only the present one.
    if (w.has(WS_MINIMIZE)) {
        rect.right = rect.left;
        rect.bottom = rect.top;
        return;
    }
    const int border = borderOf(w), edge = edgeOf(w);
    InflateRect(&rect, -border, -border);
    if (w.has(WS_CAPTION))
        rect.top += captionHeight;
    if (!w.parent && w.number)
        rect.top += BarHeight(w.number, rect.right - rect.left);
    InflateRect(&rect, -edge, -edge);
    const bool down = w.has(WS_VSCROLL) && rect.right - rect.left >= barSize;
    const bool across = w.has(WS_HSCROLL) && rect.bottom - rect.top > barSize;
    rect.right -= down ? barSize : 0;
    rect.bottom -= across ? barSize : 0;
}

RECT barPlace(const Window& w) { return partsOf(w).menu; }

// Counted from the window's corner, not from the client area or the screen.
RECT scrollPlace(const Window& w, int bar)
{
    const Parts p = partsOf(w);
    return bar == SB_VERT ? p.down : p.across;
}

void paintDefaultFrame(Window& w)
{
    const Parts p = partsOf(w);
    // The client area cut out here is the one in the window's record, not the one that partsOf
    // works out.
    const Region frame = wholeVisible(w)
        - rectangleOf({0, 0, w.client.right - w.client.left, w.client.bottom - w.client.top})
              .translated(clientOnSurface(w).x, clientOnSurface(w).y);
    const HDC handle = makeContext(w, false, &frame);
    AtExit release([&] { CloseAny(handle); });
    const std::shared_ptr<Context> context = ContextOf(handle);
    const Pen pen{*context};
    // A window in the desktop's frame has its border and caption drawn there.
    if (!w.framed) {
        drawBorder(pen, w);
        if (w.has(WS_CAPTION))
            drawCaption(pen, w, p);
    }
    if (edgeOf(w)) {
        // Grows the client area back over the bars and the edge: 6, 24, 177, 94 with a vertical
        // bar becomes 4, 22, 196, 96, the outer ring of the edge.
        RECT r = p.client;
        r.right += IsRectEmpty(&p.down) ? 0 : barSize;
        r.bottom += IsRectEmpty(&p.across) ? 0 : barSize;
        InflateRect(&r, edgeWidth, edgeWidth);
        pen.box(pen.box(r, COLOR_BTNFACE, COLOR_BTNFACE), COLOR_WINDOW, COLOR_WINDOW);
        QStyleOptionFrame option;
        option.lineWidth = 1;
        drawPart(handle, QStyle::PE_FrameLineEdit, std::move(option), r, stateOf(w.id));
    }
    if (!IsRectEmpty(&p.across))
        drawScrollBar(handle, w, SB_HORZ);
    if (!IsRectEmpty(&p.down))
        drawScrollBar(handle, w, SB_VERT);
    // Each bar stops short of the other, which leaves a square in the corner that neither paints.
    if (!IsRectEmpty(&p.across) && !IsRectEmpty(&p.down))
        pen.fill({p.down.left, p.across.top, p.down.right, p.across.bottom}, COLOR_BTNFACE);
}

// The order decides: the recorded client area comes first, then menu and scroll bars, which exist
// in the desktop's frame as well, and last the parts that the layer draws itself.
int hitFrame(const Window& w, POINT screen)
{
    RECT whole;
    GetWindowRect(w.id, &whole);
    const POINT at = {screen.x - whole.left - w.shift.x, screen.y - whole.top - w.shift.y};
    const RECT client = {w.client.left - w.rect.left, w.client.top - w.rect.top, w.client.right - w.rect.left,
                         w.client.bottom - w.rect.top};
    if (PtInRect(&client, at))
        return HTCLIENT;
    const RECT own = {0, 0, w.width(), w.height()};
    if (!PtInRect(&own, at))
        return HTNOWHERE;
    const Parts p = partsOf(w);
    if (PtInRect(&p.menu, at))
        return HTMENU;
    if (PtInRect(&p.across, at))
        return HTHSCROLL;
    if (PtInRect(&p.down, at))
        return HTVSCROLL;
    if (w.framed)
        return HTNOWHERE;
    if (!PtInRect(&p.inside, at)) {
        // pressFrame does nothing for HTBORDER, so such a border can't be dragged.
        if (!w.has(WS_THICKFRAME) || w.has(WS_MINIMIZE))
            return HTBORDER;
        // Corners reach 16 pixels along the edges, further than the border is thick, to be easier
        // to catch. In a window of 200 by 100, the point 10, 2 is the top left corner, 100, 2 the
        // top and 2, 50 the left edge.
        const bool left = at.x < cornerSize, right = at.x >= own.right - cornerSize;
        const bool top = at.y < cornerSize, bottom = at.y >= own.bottom - cornerSize;
        return top   ? (left        ? HTTOPLEFT
                            : right ? HTTOPRIGHT
                                    : HTTOP)
            : bottom ? (left        ? HTBOTTOMLEFT
                            : right ? HTBOTTOMRIGHT
                                    : HTBOTTOM)
            : left   ? HTLEFT
                     : HTRIGHT;
    }
    if (PtInRect(&p.system, at))
        return HTSYSMENU;
    if (PtInRect(&p.close, at))
        return HTCLOSE;
    if (PtInRect(&p.most, at))
        return HTMAXBUTTON;
    if (PtInRect(&p.least, at))
        return HTMINBUTTON;
    return PtInRect(&p.caption, at) ? HTCAPTION : HTBORDER;
}

// Turns the part into a command and sends it instead of acting, so the window's own procedure gets
// to see it first. The low four bits tell the part or edge.
void pressFrame(Window& w, int part, POINT screen)
{
    const HWND window = w.id;
    // Each coordinate keeps its low 16 bits; whoever unpacks them must extend the sign, as points
    // left of or above the main screen are negative.
    const LPARAM at = LPARAM(MAKELONG(uintptr_t(screen.x), uintptr_t(screen.y)));
    uint32_t command = 0;
    switch (part) {
    case HTCAPTION:
        command = SC_MOVE | HTCAPTION;
        break;
    case HTHSCROLL:
        command = SC_HSCROLL | HTHSCROLL;
        break;
    case HTVSCROLL:
        command = SC_VSCROLL | HTVSCROLL;
        break;
    case HTMENU:
        BarPress(window, screen);
        return;
    case HTSYSMENU:
        command = SC_MOUSEMENU | HTSYSMENU;
        break;
    case HTMINBUTTON:
    case HTMAXBUTTON:
    case HTCLOSE: {
        // Only a release on the same button counts.
        POINT last = screen;
        // The callback records where the mouse was last, and that point is tested again after the
        // release. By then the window may have gone.
        if (!followMouse(w, [&](const MSG& m) { last = m.pt; }) || !w.alive() || hitFrame(w, last) != part)
            return;
        command = part == HTCLOSE ? SC_CLOSE
            : part == HTMINBUTTON ? SC_MINIMIZE
            : w.has(WS_MAXIMIZE)  ? SC_RESTORE
                                  : SC_MAXIMIZE;
        break;
    }
    default:
        if (part < HTLEFT || part > HTBOTTOMRIGHT)
            return;
        // HTTOPLEFT, for example, gives SC_SIZE with 4, which moveOrSize reads as left and top.
        command = SC_SIZE | uint32_t(part - HTLEFT + 1);
    }
    send(w, WM_SYSCOMMAND, command, at);
}

void frameCommand(Window& w, uint32_t command, POINT screen)
{
    // The low four bits are masked off to find the command; sizing reads its edge from them.
    switch (command & 0xFFF0) {
    case SC_MOVE:
        moveOrSize(w, 0, screen);
        break;
    case SC_SIZE:
        moveOrSize(w, int(command & 0xF), screen);
        break;
    case SC_HSCROLL:
        trackScrollBar(w, SB_HORZ, screen);
        break;
    case SC_VSCROLL:
        trackScrollBar(w, SB_VERT, screen);
        break;
    }
}

}
