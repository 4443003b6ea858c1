// What of viewers and their windows needs no book. tests/scenarios/ has the rest.

#include "runtime/viewers/inner/windows.h"
#include "base/model/pagerequests.h"
#include "platform/draw.h"
#include "platform/image.h"
#include "platform/input.h"
#include "platform/module.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/framestyles.h"
#include "runtime/viewers/notices.h"
#include "runtime/viewers/pathtext.h"
#include "runtime/viewers/viewerwindows.h"

#include <doctest/doctest.h>

#include <numeric>

using namespace runtime;

namespace {

// A frame of 120 by 60 pixels that the runtime paints. It notes its system commands instead of doing them.
struct PaintedFrame {
    // CreateWindowEx already sends messages, so the viewer's styles, the module with the buttons'
    // bitmap and the current pointer have to be set before it.
    PaintedFrame(ViewerBorder border, uint32_t style)
    {
        static const WNDCLASS description{.lpfnWndProc = procedure, .lpszClassName = "Painted"};
        RegisterClass(&description);
        state.module = GetModuleHandle("VLRUN.DLL");
        viewer.borderStyle = border;
        viewer.captionBar = CaptionBar::Thin;
        current = this;
        // The title of 40 wide letters can't fit into 120 pixels, which puts the clipping before
        // the buttons to the test.
        CreateWindowEx(0, "Painted", std::string(40, 'W').c_str(), WS_POPUP | WS_VISIBLE | style, corner, corner, 120,
                       60, 0, 0, 0, nullptr);
    }
    // The viewer still exists while the last messages come in, because members go after the
    // destructor's body.
    ~PaintedFrame() { DestroyWindow(viewer.hwndFrame); }

    static LRESULT procedure(HWND window, uint32_t number, WPARAM wParam, LPARAM lParam)
    {
        const FrameMessage message{window, number, wParam, lParam};
        // The handle is stored at each message and not taken from CreateWindowEx, since the first
        // messages need it before that call returns.
        current->viewer.hwndFrame = window;
        if (number == WM_SYSCOMMAND)
            return current->command = uint32_t(wParam), 0;
        // The range takes in hit tests, painting, activation and presses outside the client area.
        // The other three are what a button receives once it has captured the mouse.
        const bool isOfFrame = (number >= WM_NCCALCSIZE && number <= WM_NCLBUTTONDBLCLK) || number == WM_MOUSEMOVE
            || number == WM_LBUTTONUP || number == WM_CANCELMODE;
        return isOfFrame ? dispatchFrameMessage(message, &current->viewer) : message.byDefault();
    }

    LRESULT send(uint32_t message, WPARAM wParam = 0, LPARAM lParam = 0) const
    {
        return SendMessage(viewer.hwndFrame, message, wParam, lParam);
    }
    // Points count from the frame's corner.
    LRESULT partAt(int x, int y) const { return send(WM_NCHITTEST, 0, packed(POINT{corner + x, corner + y})); }
    // These messages carry client coordinates. The caption lies above the client area, so y
    // becomes negative for a point on a button.
    void mouse(uint32_t message, int x, int y) const
    {
        POINT point = {corner + x, corner + y};
        ScreenToClient(viewer.hwndFrame, &point);
        send(message, 0, packed(point));
    }
    // A window's context, unlike a client's, covers the caption and borders and has its origin at
    // the frame's corner.
    COLORREF pixel(int x, int y) const
    {
        const HDC context = GetWindowDC(viewer.hwndFrame);
        const COLORREF colour = GetPixel(context, x, y);
        ReleaseDC(viewer.hwndFrame, context);
        return colour;
    }
    // Which cell of the buttons' bitmap is painted there; -1: none.
    int cellAt(int left, int top) const
    {
        const HDC cells = CreateCompatibleDC(0);
        const HBITMAP bitmap = LoadBitmap(state.module, 1883);
        SelectObject(cells, bitmap);
        // The cells are 14 by 11 pixels and lie side by side. The search starts at the last,
        // number 7, and goes down.
        int cell = 7;
        for (int i = 0; cell >= 0 && i < 14 * 11; i++)
            if (pixel(left + i % 14, top + i / 14) != GetPixel(cells, cell * 14 + i % 14, i / 14))
                cell--, i = -1;
        // The context goes first, because a bitmap can't be deleted while it is selected into one.
        DeleteDC(cells);
        DeleteObject(bitmap);
        return cell;
    }

    static constexpr int corner = 100;
    // A window procedure gets no object, so it finds the frame here. That allows one PaintedFrame
    // at a time.
    static inline PaintedFrame* current;
    VIEWER viewer;
    uint32_t command = 0;
};

constexpr uint32_t allButtons = WS_BORDER | WS_SYSMENU | WS_MINIMIZEBOX | WS_MAXIMIZEBOX;

}

TEST_CASE("a thin caption has its buttons where they are painted, with either border")
{
    for (const int border : {1, 4}) {
        CAPTURE(border);
        const PaintedFrame frame({}, allButtons | (border == 4 ? WS_THICKFRAME : 0));
        // The painted cells are counted from the border, the parts for the mouse from edge, which
        // is 0 for the thin border.
        const int right = 120 - border, edge = border == 4 ? 4 : 0;
        // Windows takes the 1 as leave to deactivate, and ignores the result when it activates.
        CHECK(frame.send(WM_NCACTIVATE, false) == 1);
        // The first pixel to the right of the 14 wide system menu button, so it shows the
        // caption's own colour.
        CHECK(frame.pixel(border + 14, border) == GetSysColor(COLOR_INACTIVECAPTION));
        CHECK(frame.send(WM_NCACTIVATE, true) == 0);
        CHECK(frame.pixel(border + 14, border) == GetSysColor(COLOR_ACTIVECAPTION));
        // A black line closes the caption below, in its twelfth row. The innermost column of the
        // border is black too, and the pixel after that lies inside a thick border or just past a
        // thin one.
        CHECK(frame.pixel(60, border + 11) == 0);
        CHECK(frame.pixel(border - 1, 40) == 0);
        CHECK(frame.pixel(1, 30 + border) != 0);
        // The title is too long, and has not been drawn over them.
        CHECK(
            std::array{frame.cellAt(border, border), frame.cellAt(right - 28, border), frame.cellAt(right - 14, border)}
            == std::array{0, 2, 4});

        // Each part is tried at both ends. With the thin border the minimize part reaches from 93
        // to 106, with the thick one from 89 to 102.
        const std::pair<int, int> parts[] = {{edge + 12, HTSYSMENU},
                                             {edge + 13, HTCAPTION},
                                             {120 - edge - 28, HTCAPTION},
                                             {120 - edge - 27, HTMINBUTTON},
                                             {120 - edge - 14, HTMINBUTTON},
                                             {120 - edge - 13, HTMAXBUTTON},
                                             {120, HTNOWHERE}};
        for (const auto& [x, part] : parts)
            CHECK(frame.partAt(x, 8) == part);
        CHECK(frame.partAt(60, border + 12) == HTCLIENT);
        // A thick border sizes the window; a thin one counts as caption, so the frame can be
        // dragged by it.
        CHECK(frame.partAt(0, 30) == (border == 4 ? HTLEFT : HTCAPTION));
    }
}

TEST_CASE("a button of a thin caption follows the mouse, and acts only when it comes up there")
{
    PaintedFrame frame({}, allButtons & ~WS_MAXIMIZEBOX);
    // Without a maximize button the minimize button moves to the right end: 120 - 1 - 14 is 105.
    // Cell 2 is its raised look, cell 3 the pressed one.
    const auto looks = [&] { return frame.cellAt(105, 1); };
    // There is no maximize box, so a double click must give no command. The check for 0 further
    // down covers this as well.
    frame.send(WM_NCLBUTTONDBLCLK, HTCAPTION);
    frame.send(WM_NCLBUTTONDOWN, HTMINBUTTON);
    CHECK(looks() == 3);
    // While the button is held it is raised when the mouse leaves it and pressed again when the
    // mouse comes back.
    frame.mouse(WM_MOUSEMOVE, 50, 30);
    CHECK(looks() == 2);
    frame.mouse(WM_MOUSEMOVE, 110, 5);
    CHECK(looks() == 3);

    // The mouse is taken away, with a word and without.
    frame.send(WM_CANCELMODE);
    CHECK(looks() == 2);
    frame.mouse(WM_LBUTTONUP, 110, 5);
    frame.send(WM_NCLBUTTONDOWN, HTMINBUTTON);
    // The procedure above doesn't pass on the message that tells of lost capture, so the frame has
    // to notice the loss by itself when the button comes up.
    ReleaseCapture();
    frame.mouse(WM_LBUTTONUP, 110, 5);
    CHECK(frame.command == 0);

    frame.send(WM_NCLBUTTONDOWN, HTMINBUTTON);
    frame.mouse(WM_LBUTTONUP, 110, 5);
    // A full click gives the command, raises the button and lets go of the mouse.
    CHECK((frame.command == SC_MINIMIZE && looks() == 2 && !GetCapture()));
}

TEST_CASE("a viewer knows where its page lies, however the others are moved")
{
    constexpr uint16_t count = 4;
    for (uint16_t from = 0; from < count; from++) {
        for (uint16_t to = 0; to < count; to++) {
            std::vector<uint16_t> pages(count);
            std::iota(pages.begin(), pages.end(), 0);
            pages.erase(pages.begin() + from);
            // Three places are left after the removal. The removed page itself has no new place,
            // so it isn't asked about.
            for (uint16_t place = 0; place < count - 1; place++) {
                CHECK(pageIndexAfter(pages[place], PageListChange::Deleted, from) == place);
                CHECK(pageIndexAfter(place, PageListChange::Inserted, from) == pages[place]);
            }
            pages.insert(pages.begin() + to, from);
            // MAKELONG puts from into the low word and to into the high one. The target counts in
            // the list without the moved page, as insert does here.
            for (uint16_t place = 0; place < count; place++)
                CHECK(pageIndexAfter(pages[place], PageListChange::Moved, MAKELONG(from, to)) == place);
        }
    }
}

TEST_CASE("each level enables the windows that it disabled, and no others")
{
    const WNDCLASS description{.lpfnWndProc = DefWindowProc, .lpszClassName = "Plain"};
    RegisterClass(&description);
    const auto make = [] {
        return CreateWindowEx(0, "Plain", "", WS_POPUP | WS_VISIBLE, 0, 0, 9, 9, 0, 0, 0, nullptr);
    };
    const HWND below = make(), disabledBefore = make(), goes = make(), dialog = make();
    EnableWindow(disabledBefore, false);

    EnableTaskWindows(dialog, false);
    // A second level, as when another dialog opens over the first: the windows it finds already
    // disabled aren't its own to enable later.
    EnableTaskWindows(0, false);
    CHECK(!IsWindowEnabled(dialog));
    DestroyWindow(goes);
    EnableTaskWindows(0, true);
    CHECK((IsWindowEnabled(dialog) && !IsWindowEnabled(below)));
    EnableTaskWindows(dialog, true);
    // The window that was disabled before the first level stays so to the end, since no level had
    // disabled it.
    CHECK((IsWindowEnabled(below) && !IsWindowEnabled(disabledBefore)));
    for (const HWND window : {below, disabledBefore, dialog})
        DestroyWindow(window);
}

TEST_CASE("a path is shown in the room that there is")
{
    // The drive isn't shown but counts towards the limit: "C:\...\birds\heron.vlk" has 22
    // characters, so the folder is kept at 22 and dropped at 21, although the shown text has just
    // 20. Quotes and the blanks around them are removed first.
    const struct {
        std::string_view path;
        size_t limit;
        bool mayCutName;
        std::string_view shown;
    } cases[] = {
        {R"( "C:\a.vlk" )", 40, true, "/a.vlk"},
        {R"(C:\books\birds\heron.vlk)", 22, true, "/.../birds/heron.vlk"},
        {R"(C:\books\birds\heron.vlk)", 21, true, "/.../heron.vlk"},
        {R"(C:\books\a-long-name.vlk)", 9, true, "a-long..."},
        {R"(C:\books\a-long-name.vlk)", 9, false, "a-long-name.vlk"},
        {"http://example.org/books/a.vlk", 9, true, "http://example.org/books/a.vlk"},
        {R"("")", 9, true, ""},
    };
    for (const auto& c : cases) {
        CAPTURE(c.path);
        CHECK(ShortenPathText(c.path, c.limit, c.mayCutName) == c.shown);
    }
}
