// Menus as their users and the owners' procedures meet them.

#include <doctest/doctest.h>

#include "platform/menu.h"

#include "platform/draw.h"
#include "platform/image.h"
#include "platform/inner/menu.h"
#include "platform/inner/surface.h"

#include "tests/platform/asked.h"

#include <map>
#include <sstream>
#include <stdexcept>

using namespace platform;

namespace {

// The expected texts below use the plain numbers: 601 is Print, 611 Zoom, 612 Draft, 620 Paper.
enum : uint32_t { Setup = 600, Print, Exit, Header = 610, Zoom, Draft, Paper = 620, Help = 630 };

// A frame with a menu line, and what its procedure hears of it.
class Frame : public RealUser {
public:
    Frame()
    {
        const HMENU file = popup("file"), more = popup("more"), settings = popup("settings");
        AppendMenu(more, MF_STRING, Paper, "&Paper...");
        AppendMenu(file, MF_STRING, Setup, "Print Set&up...");
        AppendMenu(file, MF_STRING, Print, "&Print\tCtrl+P");
        AppendMenu(file, MF_POPUP, more, "&More");
        AppendMenu(file, MF_SEPARATOR, 0, nullptr);
        AppendMenu(file, MF_STRING, Exit, "E&xit Preview\tAlt+F4");
        AppendMenu(settings, MF_STRING, Header, "&Header...");
        AppendMenu(settings, MF_STRING | MF_GRAYED, Zoom, "&Zoom");
        AppendMenu(settings, MF_STRING | MF_CHECKED, Draft, "&Draft Mode");
        names[bar] = "bar";
        AppendMenu(bar, MF_POPUP, file, "&File");
        AppendMenu(bar, MF_POPUP, settings, "&Settings");
        AppendMenu(bar, MF_STRING, Help, "&Help");

        const WNDCLASS description{
            .lpfnWndProc = procedure, .hbrBackground = COLOR_WINDOW + 1, .lpszClassName = "MenuFrame"};
        RegisterClass(&description);
        // Set before the window is made, because CreateWindowEx already sends messages to
        // procedure, which reads current.
        current = this;
        window = CreateWindowEx(0, "MenuFrame", "Menus", WS_OVERLAPPEDWINDOW, 50, 40, 400, 300, 0, bar, 0, nullptr);
        ShowWindow(window, SW_SHOW);
        TestPump(200);
    }
    ~Frame()
    {
        DestroyWindow(window);
        DestroyMenu(bar);
        current = nullptr;
    }

    // Empties the log, lets work give its input, pumps messages so that the input takes effect,
    // and returns what procedure wrote. An exception from the hook passes through to the caller.
    std::string heardOf(void (*work)(Frame&))
    {
        heard.str("");
        work(*this);
        TestPump(2000);
        return heard.str();
    }

    // On the screen. The menu line ends where the client area begins.
    POINT inBar(int x) const
    {
        // Ten pixels above the client area, so inside the menu line. With this frame's titles, x =
        // 10 meets File and x = 45 meets Settings.
        POINT at{x, -10};
        ClientToScreen(window, &at);
        return at;
    }
    POINT below(int x, int y) const
    {
        POINT at{x, y};
        ClientToScreen(window, &at);
        return at;
    }

    // The static procedure finds its frame here, so one Frame may live at a time. Other windows of
    // the class MenuFrame write to the same log.
    static inline Frame* current = nullptr;
    HWND window = 0;
    const HMENU bar = CreateMenu();
    std::map<HMENU, std::string> names;
    std::ostringstream heard;
    // Lets a test act from inside procedure. It runs after a message is logged and before
    // DefWindowProc gets it, and just for the messages that are logged; it may be empty.
    std::function<void(uint32_t message, WPARAM wParam)> also;

private:
    HMENU popup(const char* name)
    {
        const HMENU menu = CreatePopupMenu();
        names[menu] = name;
        return menu;
    }

    static LRESULT procedure(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
    {
        Frame& frame = *current;
        std::ostringstream& out = frame.heard;
        switch (message) {
        case WM_INITMENU:
            out << "menu " << frame.names[HMENU(wParam)];
            break;
        case WM_INITMENUPOPUP:
            out << "opens " << frame.names[HMENU(wParam)] << ' ' << lParam;
            break;
        case WM_MENUSELECT:
            // A command is given by its number, a pop-up by its position, and the flags in
            // hexadecimal. So "on bar 1 90" is Settings: 0x80 for selected plus 0x10 for a pop-up.
            // 81 is selected and grey, 88 selected and checked. On leaving, the menu is 0, for
            // which names yields an empty text, hence the two spaces in "on  0 ffff".
            out << "on " << frame.names[HMENU(lParam)] << ' ' << LOWORD(wParam) << ' ' << std::hex << HIWORD(wParam)
                << std::dec;
            break;
        case WM_MENUCHAR:
            out << "letter " << char(wParam);
            break;
        case WM_COMMAND:
            out << "command " << wParam << ' ' << lParam;
            break;
        default:
            return DefWindowProc(window, message, wParam, lParam);
        }
        out << "; ";
        if (frame.also)
            frame.also(message, wParam);
        return DefWindowProc(window, message, wParam, lParam);
    }
};

}

TEST_CASE("a menu is opened by its letter, changed while it opens, and an item chosen by arrows")
{
    Frame frame;
    // New is put in at position 0 while the menu opens and must be the first item selected. Down
    // then goes to 610, the first Up back to 700, and the second Up wraps round to the last item,
    // 612.
    frame.also = [&](uint32_t message, WPARAM menu) {
        if (message == WM_INITMENUPOPUP)
            InsertMenu(HMENU(menu), 0, MF_BYPOSITION, 700, "New");
    };
    CHECK(frame.heardOf([](Frame& f) { f.altKey('S'), f.key(VK_DOWN), f.key(VK_UP), f.key(VK_UP), f.key(VK_RETURN); })
          == "menu bar; on bar 1 90; opens settings 1; on settings 700 80; on settings 610 80; on settings 700 80; "
             "on settings 612 88; on  0 ffff; command 612 0; ");
}

TEST_CASE("an open menu goes by what the user reads there, whatever its items are called meanwhile")
{
    Frame frame;
    const HMENU settings = GetSubMenu(frame.bar, 1);
    frame.also = [&](uint32_t message, WPARAM) {
        // Waits until a pop-up's window exists, found by the class name the system uses for menus,
        // so that the names change after the user could read them.
        if (message != WM_MENUSELECT || !FindWindow("#32768", nullptr))
            return;
        // Swaps the two texts. The letter D must still choose 612, which was shown as Draft Mode,
        // although 610 bears that name by now.
        ModifyMenu(settings, Header, MF_STRING, Header, "&Draft Mode");
        ModifyMenu(settings, Draft, MF_STRING, Draft, "&Header...");
    };
    CHECK(frame.heardOf([](Frame& f) { f.altKey('S'), f.key('D'); }).ends_with("command 612 0; "));
    CHECK(GetChosenMenuText() == "&Draft Mode");
}

TEST_CASE("keys lead through menus and out of them")
{
    const struct {
        std::string reason;
        void (*work)(Frame&);
        std::string heard;
    } cases[] = {
        {"cancelled, nothing is chosen", [](Frame& f) { f.altKey('S'), f.key(VK_ESCAPE), f.key(VK_ESCAPE); },
         "menu bar; on bar 1 90; opens settings 1; on settings 610 80; on bar 1 90; on  0 ffff; "},
        {"Alt alone selects the first menu, and leaves it again", [](Frame& f) { f.key(VK_LMENU), f.key(VK_LMENU); },
         "menu bar; on bar 0 90; on  0 ffff; "},
        {"F10 and a letter; a command may stand in the line itself", [](Frame& f) { f.key(VK_F10), f.key('H'); },
         "menu bar; on bar 0 90; on bar 630 80; on  0 ffff; command 630 0; "},
        {"arrows go into a pop-up of a pop-up, back, and on to the next menu",
         [](Frame& f) {
             // F opens File, M its entry More at position 2, and Left goes back to that entry. Up
             // steps over to 601. Right on a plain item leads to the next menu of the line,
             // Settings; Escape closes its pop-up but stays in the line, and Alt leaves.
             f.altKey('F'), f.key('M'), f.key(VK_LEFT), f.key(VK_UP), f.key(VK_RIGHT), f.key(VK_ESCAPE),
                 f.key(VK_LMENU);
         },
         "menu bar; on bar 0 90; opens file 0; on file 600 80; on file 2 90; opens more 2; on more 620 80; on file 2 "
         "90; "
         "on file 601 80; on bar 1 90; opens settings 1; on settings 610 80; on bar 1 90; on  0 ffff; "},
        {"what is grey can be selected but not chosen",
         [](Frame& f) { f.altKey('S'), f.key('Z'), f.key(VK_RETURN), f.key('D'); },
         "menu bar; on bar 1 90; opens settings 1; on settings 610 80; on settings 611 81; on settings 612 88; on  0 "
         "ffff; command 612 0; "},
        {"an unknown letter is offered to the owner", [](Frame& f) { f.altKey('F'), f.key('Q'), f.key(VK_F10); },
         "menu bar; on bar 0 90; opens file 0; on file 600 80; letter q; on  0 ffff; "},
        {"with Alt, too, and no menu opens", [](Frame& f) { f.altKey('Q'); }, "menu bar; letter q; "},
    };
    Frame frame;
    for (const auto& c : cases) {
        CAPTURE(c.reason);
        CHECK(frame.heardOf(c.work) == c.heard);
        CHECK(GetCapture() == 0);
    }
}

TEST_CASE("the mouse works menus by clicks and by dragging")
{
    const struct {
        std::string reason;
        void (*work)(Frame&);
        std::string chosen;  // "": nothing
    } cases[] = {
        {"click and click", [](Frame& f) { f.click(f.inBar(10)), f.click(f.below(40, 30)); }, "command 601 0; "},
        {"press, drag, release",
         [](Frame& f) {
             f.press(f.inBar(10)), f.move(f.below(40, 20)), f.move(f.below(40, 30)), f.release(f.below(40, 30));
         },
         "command 601 0; "},
        {"dragged over to the next menu",
         // A key in between, for moves in a row are joined.
         [](Frame& f) {
             // Were the two moves joined, the pointer would not be seen on Settings in the line,
             // and its pop-up would not open.
             f.press(f.inBar(10)), f.move(f.inBar(45)), f.key(VK_SHIFT), f.move(f.below(60, 12)),
                 f.release(f.below(60, 12));
         },
         "command 610 0; "},
        {"grey items and lines do nothing",
         [](Frame& f) { f.click(f.inBar(45)), f.click(f.below(60, 30)), f.key(VK_F10); }, ""},
        {"a second click on the menu closes it",
         [](Frame& f) { f.click(f.inBar(10)), f.click(f.inBar(10)), f.key('P'); }, ""},
        {"released beside all menus",
         [](Frame& f) { f.press(f.inBar(10)), f.move(f.below(300, 200)), f.release(f.below(300, 200)); }, ""},
        {"a pop-up of a pop-up",
         [](Frame& f) { f.click(f.inBar(10)), f.click(f.below(40, 45)), f.click(f.below(180, 50)); },
         "command 620 0; "},
    };
    Frame frame;
    for (const auto& c : cases) {
        CAPTURE(c.reason);
        const std::string heard = frame.heardOf(c.work);
        const size_t command = heard.find("command");
        // Compares from the first command to the end of the log, so a second command or a menu
        // message after it fails the case too.
        CHECK((command == heard.npos ? "" : heard.substr(command)) == c.chosen);
        CHECK(heard.find("on  0 ffff; ") != heard.npos);
        CHECK(GetCapture() == 0);
    }
}

TEST_CASE("the click that opens a menu as high and wide as the screen chooses nothing")
{
    Frame frame;
    // Two hundred long items make the pop-up cover the place of the click, so the button is
    // released over the menu it has just opened.
    for (uintptr_t number = 700; number < 900; number++)
        AppendMenu(GetSubMenu(frame.bar, 0), MF_STRING, number, "An item with a name that needs much room");
    CHECK(frame.heardOf([](Frame& f) { f.click(f.inBar(10)), f.key(VK_F10); }).find("command") == std::string::npos);
}

TEST_CASE("a press beside an open menu closes it and does its work there")
{
    Frame frame;
    const HWND button =
        CreateWindowEx(0, "Button", "Press", WS_CHILD | WS_VISIBLE, 250, 150, 75, 23, frame.window, 5, 0, nullptr);
    TestPump(100);
    // The menu is left before the button reports. In its command, 5 is the button's number and
    // lParam its window, where a menu's command has 0.
    CHECK(frame.heardOf([](Frame& f) { f.altKey('S'), f.click(f.below(260, 160)); })
              .ends_with("on  0 ffff; command 5 " + std::to_string(button) + "; "));
}

TEST_CASE("each state of a menu's item can be told by its look")
{
    const HDC dc = CreateCompatibleDC(0);
    SelectObject(dc, CreateBitmap(200, 100, 1, 32, nullptr));
    // Keyed by the picture itself: if two states draw the same pixels, emplace adds nothing and
    // like points to the earlier state, which the message names.
    std::map<std::vector<uint32_t>, std::string> known;
    for (const uint32_t flags : {MF_STRING, MF_GRAYED, MF_CHECKED, MF_GRAYED | MF_CHECKED, MF_POPUP})
        for (const int selected : {-1, 0}) {
            const Menu menu{{{.flags = flags, .text = "&Item\tF5"}}};
            drawPopup(dc, menu, layOutPopup(menu, 100), selected);
            // selected is an index, and -1 for no item counts as true here, so the word is added
            // for index 0.
            const std::string state = std::to_string(flags) + (selected ? "" : ", selected");
            const auto [like, isNew] = known.emplace(ContextOf(dc)->surface->bits, state);
            CHECK_MESSAGE(isNew, state, " looks as ", like->second);
        }
    DeleteDC(dc);
}

TEST_CASE("a menu that is too wide for its frame wraps and pushes the client area down")
{
    Frame frame;
    const auto clientTop = [&] { return frame.below(0, 0).y; };
    const int oneLine = clientTop();
    for (int i = 0; i < 10; i++)
        AppendMenu(frame.bar, MF_STRING, uintptr_t(800 + i), "A longer title");
    // Appending alone does not lay the frame out again; this call makes it take the longer menu
    // into account before the client area is measured.
    DrawMenuBar(frame.window);
    const int threeLines = clientTop();
    SetMenu(frame.window, 0);
    const int none = clientTop();
    CHECK(oneLine > none);
    // Measuring from the frame without a menu cancels out caption and border: if one line pushes
    // the client area down by h, three must push it by 3h.
    CHECK(threeLines - none == 3 * (oneLine - none));
}

TEST_CASE("a pop-up menu keeps its rectangle free, and its choice waits for the owner")
{
    Frame frame;
    const HMENU menu = CreatePopupMenu();
    AppendMenu(menu, MF_STRING, 7, "Seven");
    AppendMenu(menu, MF_STRING, 8, "Eight");
    const RECT keptFree = {200, 200, 260, 220};
    // Takes a waiting WM_COMMAND off the queue and gives its item number, or 0 if there is none.
    // The choice must be found here, in the queue, and not have gone straight to procedure.
    const auto waiting = [&] {
        MSG m;
        return PeekMessage(&m, frame.window, WM_COMMAND, WM_COMMAND, PM_REMOVE | PM_NOYIELD) ? int(m.wParam) : 0;
    };
    // The button that asked for it is still to be released, and chooses nothing.
    frame.press({205, 205}), frame.release({205, 205}), frame.click({215, 250});
    MSG m;
    // Takes the first press, as an owner would before it asks for the menu; its release stays
    // queued and meets the open menu. The later click at (215, 250) falls below the free
    // rectangle, which ends at y = 220, and hits Eight.
    REQUIRE(PeekMessage(&m, 0, WM_LBUTTONDOWN, WM_LBUTTONDOWN, PM_REMOVE));
    CHECK(TrackPopupMenu(menu, TPM_RIGHTBUTTON, 205, 205, 0, frame.window, &keptFree));
    CHECK(waiting() == 8);
    // Given before the menu opens, since TrackPopupMenu does not return until the menu is left. It
    // returns true for a cancelled menu as well.
    frame.key(VK_ESCAPE);
    CHECK(TrackPopupMenu(menu, 0, 205, 205, 0, frame.window, nullptr));
    CHECK(waiting() == 0);
    DestroyMenu(menu);
}

TEST_CASE("whatever the owner does to an open menu, it ends well")
{
    Frame frame;
    SUBCASE("destroys the menu")
    {
        frame.also = [&](uint32_t message, WPARAM menu) {
            if (message == WM_INITMENUPOPUP)
                DestroyMenu(HMENU(menu));
        };
        frame.heardOf([](Frame& f) { f.altKey('F'), f.key(VK_DOWN), f.key(VK_ESCAPE), f.key(VK_ESCAPE); });
    }
    SUBCASE("destroys itself")
    {
        frame.also = [&](uint32_t message, WPARAM) {
            if (message == WM_INITMENUPOPUP)
                DestroyWindow(frame.window);
        };
        frame.heardOf([](Frame& f) { f.altKey('F'); });
    }
    SUBCASE("has another window closed")
    {
        const HWND other = CreateWindowEx(0, "MenuFrame", "", WS_OVERLAPPEDWINDOW, 0, 0, 200, 100, 0, 0, 0, nullptr);
        frame.also = [&](uint32_t message, WPARAM) {
            // Posted, so that the close is carried out by the loop that runs while the menu is
            // open, not inside the hook.
            if (message == WM_INITMENUPOPUP)
                PostMessage(other, WM_SYSCOMMAND, SC_CLOSE, 0);
        };
        frame.heardOf([](Frame& f) { f.altKey('F'); });
        CHECK(!IsWindow(other));
    }
    SUBCASE("fails in a script")
    {
        frame.also = [&](uint32_t message, WPARAM) {
            // The exception travels out through the menu's loop and heardOf; the capture and the
            // pop-up's window must be given up on the way.
            if (message == WM_MENUSELECT)
                throw std::runtime_error("script");
        };
        CHECK_THROWS_AS(frame.heardOf([](Frame& f) { f.altKey('F'); }), std::runtime_error);
    }
    CHECK(GetCapture() == 0);
    CHECK(FindWindow("#32768", nullptr) == 0);
    // The frame's destructor still sends messages, and a hook left in place could throw there or
    // use a subcase's locals, which are gone.
    frame.also = {};
}

TEST_CASE("captions of the layer open the system menu, cut down to what the program left")
{
    Frame frame;
    const HWND child = CreateWindowEx(0, "MenuFrame", "Child", WS_CHILD | WS_VISIBLE | WS_CAPTION | WS_SYSMENU, 20, 20,
                                      200, 100, frame.window, 0, 0, nullptr);
    const HMENU menu = GetSystemMenu(child, false);
    CHECK(GetMenuItemCount(menu) == 7);
    // Counts down because a deletion moves the later items up. The separator matches neither
    // number and goes too, which leaves Move and Close.
    for (int i = GetMenuItemCount(menu); i-- > 0;)
        if (const uint32_t id = GetMenuItemID(menu, i); id != SC_MOVE && id != SC_CLOSE)
            DeleteMenu(menu, uint32_t(i), MF_BYPOSITION);
    TestPump(100);
    frame.heardOf([](Frame& f) { f.click(f.below(30, 30)), f.key('C'); });
    CHECK(!IsWindow(child));
}

TEST_CASE("items are found through all levels and keep their state when they change")
{
    const HMENU menu = CreateMenu(), popup = CreatePopupMenu(), other = CreateMenu();
    AppendMenu(menu, MF_POPUP, popup, "Pop-up");
    AppendMenu(other, MF_POPUP, popup, "The same");
    AppendMenu(popup, MF_STRING | MF_CHECKED, 5, "Five");
    // The item is found inside popup although menu is asked, and the result is the state before
    // the call.
    CHECK(EnableMenuItem(menu, 5, MF_GRAYED) == MF_ENABLED);
    // These flags name neither grey nor check, yet both must survive the change. The next line
    // reads them through the other menu that holds the same pop-up.
    CHECK(ModifyMenu(menu, 5, MF_STRING, 5, "Fifth"));
    CHECK(GetMenuState(other, 5, MF_BYCOMMAND) == (MF_GRAYED | MF_CHECKED));
    // Number 5 is in popup, so Four goes there in front of it, at position 0.
    CHECK(InsertMenu(menu, 5, MF_STRING, 4, "Four"));
    CHECK(GetMenuItemID(popup, 0) == 4);
    CHECK(CheckMenuItem(menu, 9, MF_CHECKED) == 0xFFFFFFFF);
    CHECK_MESSAGE(!AppendMenu(popup, MF_POPUP, menu, "Circle"), "a menu must not hold itself");
    // RemoveMenu takes the entry out and leaves the pop-up alive; DeleteMenu below destroys the
    // pop-up along with its entry.
    CHECK(RemoveMenu(menu, 0, MF_BYPOSITION));
    CHECK(IsMenu(popup));
    CHECK(DeleteMenu(other, 0, MF_BYPOSITION));
    CHECK(!IsMenu(popup));
    DestroyMenu(menu);
    DestroyMenu(other);
}
