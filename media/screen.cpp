// The window of a media. As a child it covers just the part of the picture that lies in the given rectangle,
// and leaves the mouse to its parent.

#include "media/inner/screen.h"

#include "common/guards.h"
#include "media/effects.h"
#include "platform/attention.h"
#include "platform/endrequest.h"
#include "platform/image.h"
#include "platform/input.h"
#include "platform/monitor.h"
#include "platform/smoothing.h"
#include "platform/text.h"
#include "platform/window.h"

#include <cstdio>

namespace media {
namespace {

SIZE extentOf(const RECT& rect) { return {rect.right - rect.left, rect.bottom - rect.top}; }

// `atFrom` wins if both are set, and neither means centred. A length greater than the room sticks
// out on both sides: 300 in 0 to 100 begins at -100.
int aligned(int from, int to, int length, bool atFrom, bool atTo)
{
    return atFrom ? from : atTo ? to - length : from + (to - from - length) / 2;
}

// "wipe left color 255,0,0"
std::optional<Effect> effectOf(const std::string& description)
{
    const std::string words = AsciiLower(description);
    const size_t colorAt = words.find("color");
    // Without "color" the position is npos and the whole text is parsed as the effect.
    std::optional<Effect> effect = parseEffect(words.substr(0, colorAt));
    // The colour is replaced only if all three numbers can be read; otherwise the effect keeps the
    // one it has.
    if (int red, green, blue; effect && colorAt != words.npos
        && std::sscanf(&words[colorAt], "color %3d ,%3d ,%3d", &red, &green, &blue) == 3)
        effect->color = RGB(red, green, blue);
    return effect;
}

}

Screen::Screen(SIZE size, std::string title, Source source, std::function<void()> closedByUser)
    : size_(size), title_(std::move(title)), source_(std::move(source)), closedByUser_(std::move(closedByUser))
{
}

// The window must lose its pointer to this object before the object goes; dropWindow sees to that
// on both of its ways.
Screen::~Screen() { dropWindow(); }

void Screen::setParameters(const MPVIDEOPARMS& parameters)
{
    // Style and parent are given when the window is created, so a change of either needs a new
    // window. Other changes keep it.
    if (parameters.flags != parameters_.flags || parameters.window != parameters_.window)
        dropWindow();
    parameters_ = parameters;
    // Only a child is moved; a window of its own stays where the user has put it.
    if (const RECT place = windowRect(); window_ && isChild()) {
        MoveWindow(window_, place.left, place.top, extentOf(place).cx, extentOf(place).cy, true);
        // Alignment or stretching can change the picture while the window's rectangle stays the
        // same, so the move alone may not repaint it.
        InvalidateRect(window_, nullptr, false);
    }
    if (isShown_)
        ShowWindow(ensureWindow(), SW_SHOWNA);
}

HWND Screen::ensureWindow()
{
    if (window_ || (isChild() && !IsWindow(parameters_.window)))
        return window_;
    const WNDCLASS description{.lpfnWndProc = procedure, .lpszClassName = mediaWindowClass};
    // Registering the class again fails without harm, so the result isn't looked at.
    RegisterClass(&description);
    const RECT place = windowRect();
    window_ = CreateWindowEx(isChild() ? 0 : WS_EX_TOPMOST, mediaWindowClass, TitleWithOrigin(title_).c_str(),
                             isChild() ? parameters_.flags | WS_CLIPSIBLINGS : parameters_.flags | WS_SYSMENU,
                             place.left, place.top, extentOf(place).cx, extentOf(place).cy,
                             isChild() ? parameters_.window : 0, 0, 0, nullptr);
    // Messages sent during the creation come before this and find no Screen; the procedure then
    // leaves them to DefWindowProc.
    SetWindowLong(window_, GWL_USERDATA, reinterpret_cast<intptr_t>(this));
    return window_;
}

void Screen::show(WithEffect effect)
{
    // A second show does nothing, so the effect isn't repeated. The flag is set even if no window
    // can be made; setParameters with a living parent then brings the picture up.
    if (std::exchange(isShown_, true) || !ensureWindow())
        return;
    // What the effect begins with.
    if (isChild() && effect == WithEffect::Yes && effectOf(parameters_.preEffect))
        UpdateWindow(parameters_.window);
    // Before the effect, because playEffect draws only in a visible window. The window is shown
    // without being activated.
    ShowWindow(window_, SW_SHOWNA);
    if (effect == WithEffect::Yes)
        playEffect(parameters_.preEffect);
    redraw();
}

void Screen::hide(WithEffect effect)
{
    if (!std::exchange(isShown_, false) || !window_)
        return;
    // Played while the window can still be seen.
    if (effect == WithEffect::Yes)
        playEffect(parameters_.postEffect);
    // Hiding an active window would activate another one at once. Dropping it puts that off to the
    // message loop, and the next show creates a new window.
    if (window_ == GetActiveWindow())
        dropWindow();
    else
        ShowWindow(window_, SW_HIDE);
}

void Screen::redraw()
{
    // Nothing is lost here: show draws the current picture when the window appears.
    if (!window_ || !IsWindowVisible(window_))
        return;
    const HDC context = GetDC(window_);
    draw(context);
    ReleaseDC(window_, context);
    // The picture has just been drawn, so a paint that is still pending would only repeat it.
    ValidateRect(window_, nullptr);
}

LRESULT Screen::procedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // Null while the window is being created and after dropWindow has let go of it.
    auto* const screen = reinterpret_cast<Screen*>(GetWindowLong(window, GWL_USERDATA));
    if (screen && message == WM_PAINT) {
        PAINTSTRUCT paint;
        screen->draw(BeginPaint(window, &paint));
        EndPaint(window, &paint);
        return 0;
    }
    if (screen && message == WM_CLOSE) {
        CountClosedWindow();
        // The message ends here, so the window isn't destroyed by default; what happens is up to
        // the callback. The Screen isn't used after the call, as it may be gone by then.
        return screen->closedByUser_(), 0;
    }
    if (screen && message == WM_NCHITTEST && screen->isChild())
        return HTTRANSPARENT;
    // Also comes when the parent is destroyed and takes its child along, so that window_ never
    // names a window that went that way.
    if (screen && message == WM_DESTROY)
        screen->window_ = 0;
    return DefWindowProc(window, message, wParam, lParam);
}

// An active one goes later, from the message loop: the window that takes over may run scripts, and those may
// close the media that is being worked on.
void Screen::dropWindow()
{
    if (window_ && window_ == GetActiveWindow()) {
        // Without its pointer the window passes the posted WM_CLOSE to DefWindowProc, which
        // destroys it, even if the Screen no longer exists. window_ is cleared by hand because
        // WM_DESTROY won't find the Screen either.
        SetWindowLong(window_, GWL_USERDATA, 0);
        PostMessage(std::exchange(window_, 0), WM_CLOSE, 0, 0);
    } else {
        // Sends WM_DESTROY within the call, and the procedure clears window_. Without a window the
        // call just fails.
        DestroyWindow(window_);
    }
}

// In the parent; in a window of its own, from its corner.
RECT Screen::pictureRect() const
{
    using P = MPVIDEOPARMS;
    const RECT& room = parameters_.rect;
    // A window of its own takes the picture's size; rectangle, alignment, stretching and
    // magnification count only for a child.
    if (!isChild())
        return {0, 0, size_.cx, size_.cy};
    if (parameters_.stretch)
        return room;
    const uint16_t sides = parameters_.alignment;
    // A 320 by 240 film magnified twice and centred in 50,50 to 450,450 is 640 by 480 and lies at
    // x = 50 + (400 - 640) / 2 = -70 and y = 50 + (400 - 480) / 2 = 10.
    const int width = size_.cx * parameters_.magnification, height = size_.cy * parameters_.magnification;
    const int x = aligned(room.left, room.right, width, sides & P::left, sides & P::right);
    const int y = aligned(room.top, room.bottom, height, sides & P::top, sides & P::bottom);
    return {x, y, x + width, y + height};
}

RECT Screen::windowRect() const
{
    RECT place = pictureRect();
    // A picture wholly outside the rectangle gives an empty window.
    if (isChild())
        return IntersectRect(&place, &place, &parameters_.rect) ? place : RECT();
    // The picture is to fill the client area, so borders and caption are added around it.
    place.right += 2 * GetSystemMetrics(SM_CXBORDER);
    place.bottom += GetSystemMetrics(SM_CYCAPTION) + GetSystemMetrics(SM_CYBORDER);
    const RECT monitor = MonitorOf(GetActiveWindow());
    // Centred on the monitor of the active window. One larger than the monitor starts at its top
    // left corner, so that the caption stays in view.
    OffsetRect(&place, monitor.left + std::max(extentOf(monitor).cx - place.right, 0) / 2,
               monitor.top + std::max(extentOf(monitor).cy - place.bottom, 0) / 2);
    return place;
}

void Screen::draw(HDC context)
{
    RECT place = pictureRect();
    // From the parent's coordinates to the child's own. A picture at x = -70 in a window that
    // begins at 50 is drawn at -120, and its left 120 pixels are cut off.
    if (const RECT window = windowRect(); isChild())
        OffsetRect(&place, -window.left, -window.top);
    drawPicture(context, place, extentOf(place));
}

bool Screen::copyTo(HDC context, const RECT& place)
{
    const RECT &room = parameters_.rect, picture = pictureRect();
    // The test for an empty rectangle also keeps the divisions below from dividing by zero.
    if (!isShown_ || !isChild() || IsRectEmpty(&room))
        return false;
    const SIZE before = extentOf(room), now = extentOf(place);
    // Maps a point of the parent's rectangle to `place`. From a room of 0 to 400 into a place of
    // 1000 to 3000, x = 100 becomes 1000 + 100 * 2000 / 400 = 1500. The product is taken in 64
    // bits, as it could overflow an int.
    const auto moved = [&](int x, int y) {
        return POINT{place.left + int(int64_t{x - room.left} * now.cx / before.cx),
                     place.top + int(int64_t{y - room.top} * now.cy / before.cy)};
    };
    const POINT from = moved(picture.left, picture.top), to = moved(picture.right, picture.bottom);
    const SIZE size = {to.x - from.x, to.y - from.y};
    const int level = SaveDC(context);
    // The picture may stick out of its rectangle, and here no child window cuts it off. RestoreDC
    // takes the clipping away again.
    IntersectClipRect(context, place.left, place.top, place.right, place.bottom);
    // Paper has many more pixels than the film.
    drawPicture(context, {from.x, from.y, to.x, to.y}, size.cx > size_.cx || size.cy > size_.cy ? size_ : size);
    return RestoreDC(context, level);
}

void Screen::drawPicture(HDC context, const RECT& place, SIZE wanted)
{
    const SIZE size = extentOf(place);
    // The source may give another size than wanted; StretchBlt below evens that out. Without a
    // context the target keeps what it shows.
    const Picture picture = source_(wanted);
    if (!picture.context)
        return;
    SetStretchBltMode(context, stretchModeForPhotos(size, picture.size));
    StretchBlt(context, place.left, place.top, size.cx, size.cy, picture.context, 0, 0, picture.size.cx,
               picture.size.cy, SRCCOPY);
}

void Screen::playEffect(const std::string& description)
{
    const std::optional<Effect> effect = effectOf(description);
    // An empty or unknown description shows no effect, and the callers go on as usual.
    if (!effect || !IsWindowVisible(window_))
        return;
    RECT client;
    GetClientRect(window_, &client);
    // The context has to be released with the window it came from, even if window_ has changed by
    // then.
    const HWND window = window_;
    const HDC context = GetDC(window), picture = CreateCompatibleDC(context);
    // Made to match the window's context: a new memory context is monochrome, and so would be a
    // bitmap made from it.
    const HBITMAP bitmap = CreateCompatibleBitmap(context, client.right, client.bottom);
    const AtExit release([&] {
        // The context goes first, because a bitmap can't be deleted while it is selected into one.
        DeleteDC(picture);
        DeleteObject(bitmap);
        ReleaseDC(window, context);
    });
    SelectObject(picture, bitmap);
    // The same drawing as in redraw, so the picture the effect works with lies exactly where the
    // later one does.
    draw(picture);
    showEffect(*effect, context, picture, extentOf(client));
}

}
