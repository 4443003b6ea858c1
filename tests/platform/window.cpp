// Windows as their procedures see them.

#include <doctest/doctest.h>

#include "platform/inner/surface.h"
#include "platform/input.h"
#include "platform/test.h"

#include "tests/platform/picture.h"

#include <functional>
#include <map>
#include <sstream>
#include <stdexcept>

using namespace platform;

namespace {

// A window gets its name here after CreateWindowEx has returned, so what it receives during its
// creation is recorded as "new".
std::map<HWND, std::string> names;
std::ostringstream record;

// Writes down the messages in the table and hands every message to DefWindowProc, so the window
// behaves as usual. The entry is written before that call, so messages that DefWindowProc sends in
// turn stand behind the one that caused them.
LRESULT recording(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    static const std::map<uint32_t, const char*> shown = {
        {WM_GETMINMAXINFO, "limits"},
        {WM_NCCREATE, "nccreate"},
        {WM_NCCALCSIZE, "calcsize"},
        {WM_CREATE, "create"},
        {WM_SIZE, "size"},
        {WM_MOVE, "move"},
        {WM_SHOWWINDOW, "show"},
        {WM_WINDOWPOSCHANGED, "changed"},
        {WM_PARENTNOTIFY, "notify"},
        {WM_ENABLE, "enable"},
        {WM_CANCELMODE, "cancel"},
        {WM_DESTROY, "destroy"},
        {WM_NCDESTROY, "ncdestroy"},
        {WM_ACTIVATE, "activate"},
        {WM_NCACTIVATE, "ncactivate"},
        {WM_ACTIVATEAPP, "app"},
        {WM_SETFOCUS, "focus"},
        {WM_KILLFOCUS, "unfocus"},
        {WM_QUERYOPEN, "open?"},
        {WM_PAINT, "paint"},
        {WM_ERASEBKGND, "erase"},
        {WM_NCPAINT, "ncpaint"},
    };
    if (const auto found = shown.find(message); found != shown.end()) {
        record << (names.contains(window) ? names[window] : "new") << ':' << found->second;
        // wParam is the kind of change and lParam holds the client area's width and height, as in
        // "size0,392x274".
        if (message == WM_SIZE)
            record << wParam << ',' << LOWORD(uintptr_t(lParam)) << 'x' << HIWORD(uintptr_t(lParam));
        if (message == WM_SHOWWINDOW)
            record << wParam << ',' << lParam;
        // The halves are read as signed numbers, because a minimised window lies at -32000,-32000.
        if (message == WM_MOVE)
            record << int16_t(LOWORD(uintptr_t(lParam))) << ',' << int16_t(HIWORD(uintptr_t(lParam)));
        // The high word is left out, since in WM_ACTIVATE it tells whether the window is
        // minimised.
        if (message == WM_ACTIVATE || message == WM_NCACTIVATE || message == WM_ACTIVATEAPP)
            record << LOWORD(wParam);
        record << ' ';
    }
    return DefWindowProc(window, message, wParam, lParam);
}

// The statics register the class at the first call alone, so the test cases can each call this, in
// whatever order they run.
void registerRecording()
{
    static const WNDCLASS description{
        .lpfnWndProc = recording, .hbrBackground = COLOR_WINDOW + 1, .lpszClassName = "Recording"};
    static const ATOM registered = RegisterClass(&description);
    REQUIRE(registered != 0);
}

bool looksLike(HWND window, const char* name)
{
    // The QImage borrows these pixels without copying them, so they must live until the comparison
    // has returned.
    const TestPicture shown = TestPixels(window);
    return looksLike(
        QImage(reinterpret_cast<const uchar*>(shown.pixels.data()), shown.width, shown.height, QImage::Format_RGB32),
        name);
}

// The rectangle holds x, y, width and height here, not two corners: {40, 30, 320, 240} is 320 wide
// and 240 high.
HWND make(const char* className, const char* title, uint32_t style, RECT r, HWND parent)
{
    return CreateWindowEx(0, className, title, style, r.left, r.top, r.right, r.bottom, parent, 0, 0, nullptr);
}

// Draws its own caption, as palettes do.
LRESULT palette(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    switch (message) {
    // Turns the window's rectangle into that of its client area. A window of 100 by 60 keeps 96 by
    // 46: 2 pixels go at each side and below, 12 at the top.
    case WM_NCCALCSIZE: {
        RECT* rect = reinterpret_cast<RECT*>(lParam);
        *rect = {rect->left + 2, rect->top + 12, rect->right - 2, rect->bottom - 2};
        return 0;
    }
    case WM_NCPAINT: {
        const HDC context = GetWindowDC(window);
        // The width of 1000 is merely more than enough, as the clip cuts it down. Returning
        // without DefWindowProc keeps the usual frame from being drawn.
        ContextOf(context)->fill(ContextOf(context)->clip & QRect(0, 0, 1000, 12), RGB(0, 0, 255));
        ReleaseDC(window, context);
        return 0;
    }
    }
    return DefWindowProc(window, message, wParam, lParam);
}

}

TEST_CASE("frames, captions and bars are drawn in their places, clipped by what lies above")
{
    registerRecording();
    const WNDCLASS own{.lpfnWndProc = palette, .hbrBackground = COLOR_INFOBK + 1, .lpszClassName = "OwnCaption"};
    REQUIRE(RegisterClass(&own));
    const WNDCLASS dark{.lpfnWndProc = DefWindowProc, .hbrBackground = COLOR_APPWORKSPACE + 1, .lpszClassName = "Dark"};
    REQUIRE(RegisterClass(&dark));

    // The children of this frame overlap from 130 to 190 across and from 20 to 80 down, and there
    // one must be clipped by the other.
    const HWND frame =
        make("Recording", "", WS_OVERLAPPEDWINDOW | WS_HSCROLL | WS_VSCROLL | WS_CLIPCHILDREN, {40, 30, 320, 240}, 0);
    const HWND above = make("Dark", "", WS_CHILD | WS_VISIBLE | WS_BORDER | WS_CLIPSIBLINGS, {130, 20, 80, 60}, frame);
    const HWND below = make("Recording", "Child",
                            WS_CHILD | WS_VISIBLE | WS_CAPTION | WS_THICKFRAME | WS_SYSMENU | WS_MAXIMIZEBOX
                                | WS_MINIMIZEBOX | WS_CLIPSIBLINGS,
                            {10, 10, 180, 120}, frame);
    ShowWindow(frame, SW_SHOW);
    TestPump(500);
    CHECK(looksLike(below, "caption"));

    // Compares what partial repaints have left on the frame with the same frame hidden and shown
    // again, which has it all drawn anew. The first pump lets pending paints finish, or the
    // picture would be taken too early.
    const auto isAsPaintedAnew = [&] {
        TestPump(500);
        const TestPicture before = TestPixels(frame);
        ShowWindow(frame, SW_HIDE);
        ShowWindow(frame, SW_SHOW);
        TestPump(500);
        return TestPixels(frame).pixels == before.pixels;
    };
    // What is drawn below stays there when the window above goes.
    ShowWindow(above, SW_HIDE);
    MoveWindow(below, 60, 40, 180, 120, true);
    CHECK(isAsPaintedAnew());

    // The bars of a frame that shrinks lie over what its children showed there.
    MoveWindow(frame, 40, 30, 200, 150, true);
    CHECK(isAsPaintedAnew());

    // For a popup the last argument is its owner, not a parent. That is why destroying the frame
    // must take this window along.
    const HWND tool = make("OwnCaption", "", WS_POPUP | WS_CAPTION | WS_VISIBLE, {60, 60, 100, 60}, frame);
    TestPump(500);
    CHECK(looksLike(tool, "palette"));
    DestroyWindow(frame);
    CHECK_FALSE(IsWindow(tool));
}

TEST_CASE("each change of a window sends its messages in their order, and no change none")
{
    registerRecording();
    names.clear();
    HWND frame = 0, plain = 0, framed = 0;
    const auto named = [](const char* name, uint32_t style, RECT r, HWND parent) {
        const HWND made = make("Recording", name, style, r, parent);
        names[made] = name;
        return made;
    };
    // The steps build on each other: each one finds the windows as the step before left them, so
    // none can be moved or run alone.
    const struct {
        const char* step;
        std::function<void()> act;
        const char* messages;
    } steps[] = {
        {"create",
         [&] {
             // The frame takes 4 pixels on each side and the caption 18 more. So 400 by 300 leaves
             // 392 by 274 inside, and the client area of a window at 10,20 starts at 14,42.
             frame = named("f", WS_OVERLAPPEDWINDOW, {10, 20, 400, 300}, 0);
         },
         "new:limits new:nccreate new:calcsize new:create new:size0,392x274 new:move14,42"},
        {"create a child",
         [&] {
             // The child is visible by its style but its frame is still hidden, so its painting is
             // recorded in the later step "show".
             plain = named("a", WS_CHILD | WS_VISIBLE, {0, 0, 50, 40}, frame);
         },
         "new:nccreate new:calcsize new:create new:size0,50x40 new:move0,0 f:notify new:show1,0 new:calcsize "
         "new:changed"},
        {"create a framed child",
         [&] {
             // With caption and thick frame this child has a least size, which a later step meets:
             // asked for 50 by 10, it becomes 112 by 27, which is 104 by 1 inside.
             framed = named("b", WS_CHILD | WS_VISIBLE | WS_CAPTION | WS_THICKFRAME, {60, 0, 200, 140}, frame);
         },
         "new:limits new:nccreate new:calcsize new:create new:size0,192x114 new:move64,22 f:notify new:show1,0 "
         "new:calcsize new:changed"},
        {"show", [&] { ShowWindow(frame, SW_SHOW); },
         "f:show1,0 f:calcsize f:changed f:app1 f:ncactivate1 f:activate1 f:focus "
         "f:ncpaint f:paint f:erase b:ncpaint b:paint b:erase a:paint a:erase"},
        {"move", [&] { SetWindowPos(frame, 0, 30, 30, 0, 0, SWP_NOSIZE | SWP_NOZORDER); }, "f:changed f:move34,52"},
        {"size", [&] { SetWindowPos(frame, 0, 0, 0, 500, 350, SWP_NOMOVE | SWP_NOZORDER); },
         "f:limits f:calcsize f:changed f:size0,492x324 f:ncpaint f:paint f:erase"},
        {"size below the least", [&] { MoveWindow(framed, 60, 0, 50, 10, true); },
         "b:limits b:calcsize b:changed b:size0,104x1 f:paint f:erase b:ncpaint"},
        {"the same again", [&] { SetWindowPos(frame, 0, 30, 30, 500, 350, SWP_NOZORDER); }, ""},
        {"disable",
         [&] {
             // The second call changes nothing, so the messages are expected once.
             EnableWindow(frame, false);
             EnableWindow(frame, false);
         },
         "f:cancel f:unfocus f:enable"},
        {"enable", [&] { EnableWindow(frame, true); }, "f:enable"},
        {"minimise", [&] { ShowWindow(frame, SW_MINIMIZE); },
         "f:calcsize f:changed f:move-32000,-32000 f:size1,0x0 f:ncactivate0 f:activate0 f:app0"},
        {"restore", [&] { ShowWindow(frame, SW_RESTORE); },
         "f:open? f:limits f:calcsize f:changed f:move34,52 f:size0,492x324 f:app1 f:ncactivate1 f:activate1 f:focus "
         "f:ncpaint f:paint f:erase b:ncpaint b:paint b:erase a:paint a:erase"},
        {"destroy", [&] { DestroyWindow(frame); },
         "f:show0,0 f:ncactivate0 f:activate0 f:app0 f:unfocus f:changed "
         "f:destroy a:destroy b:destroy a:ncdestroy b:ncdestroy f:ncdestroy"},
    };
    for (const auto& s : steps) {
        CAPTURE(s.step);
        record.str("");
        s.act();
        // Messages that wait in the queue, such as paints, are handled here, so that they count
        // for this step and not for the next.
        TestPump(200);
        // Every entry in the record ends with a space, so one is added to the expected text unless
        // no message is expected at all.
        CHECK(record.str() == std::string(s.messages) + (*s.messages ? " " : ""));
    }
    // The children go with their frame. WM_DESTROY reaches the frame first, WM_NCDESTROY reaches
    // it last.
    CHECK_FALSE(IsWindow(plain));
}

namespace {

std::string notices;

// A frame that records what its bars and children tell it.
LRESULT noticing(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // The low word is the scroll code, the high word the position of the thumb.
    if (message == WM_HSCROLL || message == WM_VSCROLL)
        notices += std::to_string(LOWORD(wParam)) + ":" + std::to_string(HIWORD(wParam)) + " ";
    // The system uses the lowest four bits of wParam for itself, so they are masked out before the
    // command is recorded.
    if (message == WM_SYSCOMMAND)
        notices += "command" + std::to_string(wParam & 0xFFF0) + " ";
    return DefWindowProc(window, message, wParam, lParam);
}

// Presses, moves and lets go, in screen coordinates. With two equal points it is a plain click.
void drag(POINT from, POINT to)
{
    TestMouse(WM_LBUTTONDOWN, from.x, from.y);
    TestMouse(WM_MOUSEMOVE, to.x, to.y);
    TestMouse(WM_LBUTTONUP, to.x, to.y);
    TestPump(500);
}

RECT placeOf(HWND window)
{
    RECT r;
    GetWindowRect(window, &r);
    return r;
}

}

TEST_CASE("the mouse moves, sizes, scrolls and closes what the layer frames")
{
    const WNDCLASS description{.lpfnWndProc = noticing, .hbrBackground = COLOR_WINDOW + 1, .lpszClassName = "Noticing"};
    REQUIRE(RegisterClass(&description));
    const HWND parent = make("Noticing", "", WS_POPUP | WS_VISIBLE, {100, 100, 600, 500}, 0);
    const HWND child =
        make("Noticing", "", WS_CHILD | WS_VISIBLE | WS_CAPTION | WS_THICKFRAME | WS_SYSMENU | WS_VSCROLL,
             {10, 10, 200, 150}, parent);
    SetScrollRange(child, SB_VERT, 0, 74, false);
    TestPump(200);
    const RECT at = placeOf(child);
    // GetWindowRect answers in screen coordinates: the parent's 100,100 plus the child's 10,10.
    REQUIRE(at == RECT{110, 110, 310, 260});

    // The press is on the caption, so the window follows the mouse by 30 to the right and 10 up.
    drag({200, 120}, {230, 110});
    CHECK(placeOf(child) == RECT{140, 100, 340, 250});
    drag({141, 180}, {131, 180});  // the left edge
    CHECK(placeOf(child) == RECT{130, 100, 340, 250});
    // The right and bottom edges stay at 340 and 250. The least size of 112 by 27 then puts the
    // other corner at 228,223.
    drag({131, 101}, {400, 400});  // the corner stops at the least size
    CHECK(placeOf(child) == RECT{228, 223, 340, 250});
    // Goes back to 110,110 with the first size, because the points below are reckoned from there.
    SetWindowPos(child, 0, 10, 10, 200, 150, SWP_NOZORDER);
    TestPump(200);
    notices.clear();

    // Each press first gives command 61552, which is 0xF070 or SC_VSCROLL. Then come code and
    // position: 0 line up, 1 line down, 3 page down, 5 and 4 for the thumb while it is dragged and
    // when it is let go, and 8 for the end. The thumb stops at 74, the end of the range.
    drag({297, 140}, {297, 140});  // arrow up
    drag({297, 245}, {297, 245});  // arrow down
    drag({297, 220}, {297, 220});  // below the thumb
    drag({297, 155}, {297, 400});  // the thumb itself, as far as it goes
    CHECK(notices == "command61552 0:0 8:0 command61552 1:0 8:0 command61552 3:0 8:0 command61552 5:74 4:74 8:0 ");
    CHECK(GetScrollPos(child, SB_VERT) == 0);  // where it stays, the program says
    CHECK(GetCapture() == 0);

    notices.clear();
    // Letting go elsewhere takes the press back: the window stays and no command is recorded. The
    // click that follows gives 61536, which is 0xF060 or SC_CLOSE.
    drag({295, 122}, {200, 200});  // let go beside the button
    CHECK(IsWindow(child));
    drag({295, 122}, {295, 122});
    CHECK_FALSE(IsWindow(child));
    CHECK(notices == "command61536 ");
    DestroyWindow(parent);
}

TEST_CASE("drawing shows at any time, and stays inside its window")
{
    const WNDCLASS description{
        .lpfnWndProc = DefWindowProc, .hbrBackground = COLOR_WINDOW + 1, .lpszClassName = "DrawnOn"};
    REQUIRE(RegisterClass(&description));
    const HWND window = make("DrawnOn", "", WS_POPUP | WS_VISIBLE, {0, 0, 100, 80}, 0);
    const HWND child = make("DrawnOn", "", WS_CHILD | WS_VISIBLE | WS_BORDER, {60, 10, 20, 20}, window);
    TestPump(200);
    // Draws outside of any WM_PAINT. The rectangle is in client coordinates and is moved by the
    // context's origin before it is filled.
    const auto fill = [&](HWND target, QRect where, COLORREF colour) {
        const HDC context = GetDC(target);
        const auto c = ContextOf(context);
        c->fill(where.translated(c->origin.x, c->origin.y), colour);
        ReleaseDC(target, context);
    };
    fill(window, {10, 20, 5, 5}, RGB(255, 0, 0));
    fill(child, {-50, -50, 200, 200}, RGB(0, 0, 255));  // stays inside
    // Pixels are 0xAARRGGBB, while a COLORREF has red in its lowest byte, so RGB(255, 0, 0) is
    // read back as 0xFFFF0000.
    CHECK(TestPixels(window).at(10, 20) == 0xFFFF0000);
    // Column 59 lies just left of the child, which starts at 60. It would be blue if the child's
    // drawing had run over its edge.
    CHECK(TestPixels(window).at(59, 15) == 0xFFFFFFFF);
    DestroyWindow(window);
}

namespace {

uint32_t throwsAt = 0;

LRESULT throwing(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == throwsAt)
        throw std::runtime_error("script");
    return DefWindowProc(window, message, wParam, lParam);
}

}

TEST_CASE("a script error passes through whatever message it comes in, and nothing is left half done")
{
    const WNDCLASS description{.lpfnWndProc = throwing, .hbrBackground = COLOR_WINDOW + 1, .lpszClassName = "Throwing"};
    REQUIRE(RegisterClass(&description));
    const HWND before = GetActiveWindow();
    // Each message gets a round of its own, in which a window is created, shown, painted, clicked
    // and destroyed while the procedure throws at that message.
    for (const uint32_t message : {WM_NCCREATE, WM_CREATE, WM_SIZE, WM_SHOWWINDOW, WM_ACTIVATE, WM_SETFOCUS, WM_PAINT,
                                   WM_ERASEBKGND, WM_LBUTTONDOWN, WM_KILLFOCUS, WM_DESTROY, WM_NCDESTROY}) {
        CAPTURE(message);
        throwsAt = message;
        int errors = 0;
        // Stays 0 when the creation itself throws, and the steps after it then run with no window.
        HWND window = 0;
        // Catches just the error that the procedure throws, so that the next step still runs.
        // Anything else ends the test case.
        const auto attempt = [&](auto act) {
            try {
                act();
            } catch (const std::runtime_error&) {
                errors++;
            }
        };
        attempt([&] { window = make("Throwing", "", WS_POPUP, {0, 0, 100, 80}, 0); });
        attempt([&] { ShowWindow(window, SW_SHOW); });
        attempt([&] { UpdateWindow(window); });
        TestMouse(WM_LBUTTONDOWN, 50, 40);
        attempt([&] { TestPump(200); });
        TestMouse(WM_LBUTTONUP, 50, 40);
        attempt([&] { TestPump(200); });
        attempt([&] { DestroyWindow(window); });
        // One message may come in several of the steps, so the exact number is left open.
        CHECK(errors > 0);
        // Ends the throwing for the messages in the list, so that a window which outlived its
        // failed destruction can now go.
        throwsAt = 0;
        DestroyWindow(window);
        TestPump(200);
        CHECK_FALSE(IsWindow(window));
        // Finds a window left behind by a creation that threw, for which the handle above is still
        // 0. Class names are compared without regard to case.
        CHECK(FindWindow("throwing", nullptr) == 0);
        CHECK(GetActiveWindow() == before);
    }
}
