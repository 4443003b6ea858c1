// Dialogs as users and their procedures meet them.

#include <doctest/doctest.h>

#include "common/guards.h"
#include "platform/choose.h"
#include "platform/control.h"
#include "platform/file.h"
#include "platform/font.h"
#include "platform/inner/dialog.h"
#include "platform/input.h"
#include "platform/listdialog.h"
#include "platform/module.h"
#include "platform/print.h"
#include "platform/test.h"
#include "platform/text.h"

#include <QApplication>
#include <QPalette>

#include <filesystem>
#include <set>
#include <sstream>
#include <stdexcept>

using namespace platform;

namespace {

// Makes dialogs from text templates, works them with synthetic keys and compares what their
// procedures heard with what was expected. The keys are given before a modal dialog opens and wait
// for its loop; a modeless dialog needs the test's own loop. The procedure "listening" writes its
// messages into the shared stream "heard", which takeHeard() empties, so a test has to take what
// it caused before it compares the next step. The later tests measure the controls of real dialogs
// with faultsOf(), which answers with one line for each fault and with an empty text for a sound
// dialog.
constexpr const char* sample = R"(dialog 0 0 220 110 "Sample" style=0x80C800C0 font=8,"MS Shell Dlg"
static -1 8 9 60 8 "Fi&nd what:"
button 1 160 7 50 14 "OK" style=0x10001
button 2 160 24 50 14 "Cancel" style=0x10000
button 3 160 41 50 14 "He&lp" style=0x08010000
button 10 8 24 100 10 "&Match case" style=0x10003
button 11 8 36 100 10 "Whole &words" style=0x10003
button -1 8 50 140 50 "Direction" style=0x20007
button 12 14 62 60 10 "&Up" style=0x30009
button 13 14 74 60 10 "&Down" style=0x10009
button 14 14 86 60 10 "Nowhere" style=0x08000009
static -1 80 62 60 30 "A longer text that goes over several lines" style=0x20001
static -1 160 70 50 1 "" style=0x10
)";

// Shared by the tests of this file; what one leaves here the next one would find.
std::ostringstream heard;

// Empties the stream as well, so each call gives what came since the last.
std::string takeHeard()
{
    std::string result = heard.str();
    heard.str("");
    return result;
}

// Shift is held around the key, pressed before it and released after it, as a user would.
void key(int code, bool shift = false)
{
    if (shift)
        TestKey(VK_LSHIFT, true);
    TestKey(code, true);
    TestKey(code, false);
    if (shift)
        TestKey(VK_LSHIFT, false);
}

// The key goes down and up while Alt is held, which makes it a mnemonic and not a letter.
void altKey(int code)
{
    TestKey(VK_LMENU, true);
    key(code);
    TestKey(VK_LMENU, false);
}

// The procedure of most tests here. It writes "first1,7 " when the focus is to go to control 1 and
// the parameter is 7, and "10:0 " for a command of control 10 with the code 0. OK and Cancel also
// end the dialog.
intptr_t listening(HWND dialog, uint32_t message, WPARAM wParam, LPARAM parameter)
{
    if (message == WM_INITDIALOG) {
        heard << "first" << GetDlgCtrlID(HWND(wParam)) << ',' << parameter << ' ';
        // Checks 12 without a command, since the expected texts hold no "12:0 " before a key is
        // pressed.
        CheckRadioButton(dialog, 12, 14, 12);
        // Leaves the focus to the dialog, which gives it to the control named in wParam.
        return 1;
    }
    if (message != WM_COMMAND)
        return 0;
    heard << LOWORD(wParam) << ':' << HIWORD(wParam) << ' ';
    // The result has more than 32 bits, so a test would notice if it were cut on its way to the
    // caller. Cancel gives 0x123456789A + 2.
    if (LOWORD(wParam) <= IDCANCEL)
        EndDialog(dialog, 0x123456789A + LOWORD(wParam));
    return 1;
}

HWND makeOwner() { return CreateWindowEx(0, "Static", "", WS_POPUP | WS_VISIBLE, 10, 10, 600, 400, 0, 0, 0, nullptr); }

}

// The dialog's erasing sends a paint message to another window, so one painting lies within the
// other. The colours have to change to the page's own for that time and back again afterwards.
TEST_CASE("a dialog is painted in the user's colours, and a page that is painted meanwhile in its own")
{
    // Static, as the procedures are plain function pointers and can't capture anything.
    static HWND page;
    static std::ostringstream colours;
    const WNDCLASS plain{.lpfnWndProc = [](HWND window, uint32_t message, WPARAM wParam, LPARAM lParam) -> LRESULT {
                             if (message == WM_PAINT)
                                 colours << "page " << GetSysColor(COLOR_BTNFACE) << ' ';
                             return DefWindowProc(window, message, wParam, lParam);
                         },
                         .lpszClassName = "Page"};
    RegisterClass(&plain);
    // Not visible, so that its paint message comes from the dialog's procedure and not from the
    // system.
    page = CreateWindowEx(0, "Page", "", WS_POPUP, 0, 0, 100, 100, 0, 0, 0, nullptr);
    const QPalette before = QApplication::palette();
    // Red is the lowest byte of a COLORREF, so this colour reads as the number 1 below.
    QApplication::setPalette(QColor(1, 0, 0));
    const HWND dialog = CreateDialogIndirectParam(
        0, "dialog 0 0 100 50 \"\" style=0x90000000", 0,
        [](HWND, uint32_t message, WPARAM, LPARAM) -> intptr_t {
            if (message == WM_ERASEBKGND) {
                colours << "dialog " << GetSysColor(COLOR_BTNFACE) << ' ';
                SendMessage(page, WM_PAINT, 0, 0);
                colours << "dialog " << GetSysColor(COLOR_BTNFACE) << ' ';
            }
            return 0;
        },
        0);
    TestPump(1000);
    // Asked outside of any painting, which gives the colour the page should see.
    const std::string usual = std::to_string(GetSysColor(COLOR_BTNFACE));
    // Just the beginning is compared, since the dialog may be erased more than once.
    CHECK(colours.str().starts_with("dialog 1 page " + usual + " dialog 1 "));
    // The palette belongs to the whole application and would colour the tests that follow.
    QApplication::setPalette(before);
    DestroyWindow(dialog);
    DestroyWindow(page);
}

// Each case queues its keys, then opens the dialog, whose own loop takes them. The last key ends
// it, or the call would not return.
TEST_CASE("keys alone work the buttons of a modal dialog")
{
    // In the fourth case two Tabs go from 1 over 2 to 10, past the disabled 3; the space bar
    // checks 10, and Return still presses the default button 1. In the fifth, Shift+Tab goes back
    // to the checked 12, and three arrows down give 13, 12, 13. In the last, L belongs to the
    // disabled 3 and is not heard.
    const struct {
        const char* reason;
        void (*type)();
        const char* heard;
        intptr_t result;
    } cases[] = {
        {"Return presses the default button", [] { key(VK_RETURN); }, "1:0 ", 1},
        {"Escape cancels", [] { key(VK_ESCAPE); }, "2:0 ", 2},
        {"Return presses the button with the focus", [] { key(VK_TAB), key(VK_RETURN); }, "2:0 ", 2},
        {"the Tab leaves out what is disabled, the space bar checks",
         [] { key(VK_TAB), key(VK_TAB), key(VK_SPACE), key(VK_RETURN); }, "10:0 1:0 ", 1},
        {"back to the checked one of a group, where arrows choose",
         [] { key(VK_TAB, true), key(VK_DOWN), key(VK_DOWN), key(VK_DOWN), key(VK_ESCAPE); }, "13:0 12:0 13:0 2:0 ", 2},
        {"a letter with Alt, or alone among buttons", [] { altKey('W'), key('M'), key('L'), key(VK_ESCAPE); },
         "11:0 10:0 2:0 ", 2},
    };
    const HWND owner = makeOwner();
    for (const auto& c : cases) {
        CAPTURE(c.reason);
        c.type();
        CHECK(DialogBoxIndirectParam(0, sample, owner, listening, 7) == 0x123456789A + c.result);
        CHECK(takeHeard() == std::string("first1,7 ") + c.heard);
        // A modal dialog disables its owner meanwhile; it must work again and be active once the
        // call returns.
        CHECK(IsWindowEnabled(owner));
        CHECK(GetActiveWindow() == owner);
        TestPump(100);
    }
    DestroyWindow(owner);
}

// A modeless dialog has no loop of its own, so press() runs one until no message is left.
TEST_CASE("programs choose the default button and the control with the focus")
{
    const HWND dialog = CreateDialogIndirectParam(0, sample, 0, listening, 0);
    REQUIRE(dialog);
    ShowWindow(dialog, SW_SHOW);
    // Drops what the dialog's first message wrote.
    takeHeard();
    const auto press = [&](int code) {
        key(code);
        for (MSG m; PeekMessage(&m, 0, 0, 0, PM_REMOVE);)
            if (!IsDialogMessage(dialog, &m))
                DispatchMessage(&m);
        return takeHeard();
    };
    // Posted, so it is handled in the loop of the next press(), before the space bar. The 1 says
    // that the other parameter is a window and not a direction.
    PostMessage(dialog, WM_NEXTDLGCTL, GetDlgItem(dialog, 11), 1);
    CHECK(press(VK_SPACE) == "11:0 ");
    SendMessage(dialog, DM_SETDEFID, 3, 0);
    // The answer holds the button's number in its low half and the mark that there is one in its
    // high half.
    CHECK(SendMessage(dialog, DM_GETDEFID, 0, 0) == MAKELONG(3, DC_HASDEFID));
    CHECK(press(VK_RETURN) == "");  // it is disabled
    EnableWindow(GetDlgItem(dialog, 3), true);
    CHECK(press(VK_RETURN) == "3:0 ");
    // The key is down already when press() sends it down again. Two presses without a release
    // between them count as one command.
    TestKey(VK_RETURN, true);
    CHECK(press(VK_RETURN) == "3:0 ");  // held, it could go on in the next dialog
    // Who loses the focus by being disabled leaves the keys to the dialog.
    EnableWindow(GetDlgItem(dialog, 11), false);
    // Control 11 had the focus when it was disabled. The Tab still has to reach the dialog, and
    // begins at its first button.
    press(VK_TAB);
    CHECK(GetFocus() == GetDlgItem(dialog, 1));
    DestroyWindow(dialog);
}

// The exception is thrown inside the modal loop and has to come out of the call that opened the
// dialog, after the window is gone and the owner is enabled.
TEST_CASE("a script error in the procedure leaves no dialog and an owner that works")
{
    const HWND owner = makeOwner();
    // Waits for the dialog and presses its default button, whose command throws.
    key(VK_RETURN);
    const auto failing = [](HWND, uint32_t message, WPARAM, LPARAM) -> intptr_t {
        if (message == WM_COMMAND)
            throw std::runtime_error("script");
        return message == WM_INITDIALOG;
    };
    CHECK_THROWS_AS(DialogBoxIndirectParam(0, sample, owner, failing, 0), std::runtime_error);
    CHECK(IsWindowEnabled(owner));
    // The class is that of dialogs, so this finds one that was left behind.
    CHECK(FindWindow("#32770", "Sample") == 0);
    DestroyWindow(owner);
}

// In turn: nothing at all, a control in place of the dialog, an open quote, a missing number, an
// unknown attribute, an unknown class and too large a size. The answer is -1, and the procedure
// hears nothing, not even the first message.
TEST_CASE("a template that can't be read makes no dialog")
{
    for (const char* text :
         {"", "edit 1 0 0 1 1 \"\"", "dialog 0 0 10 10 \"open", "dialog 0 0 10 \"\"", "dialog 0 0 10 10 \"\" styl=3",
          "dialog 0 0 10 10 \"\"\nunknown 1 0 0 5 5 \"\"", "dialog 0 0 99999 10 \"\""}) {
        CAPTURE(text);
        CHECK(DialogBoxIndirectParam(0, text, 0, listening, 0) == -1);
    }
    CHECK(takeHeard() == "");
}

namespace {

// Tab comes to it, or to a radio button from which the arrows lead to it and to nothing but its like.
bool isReached(HWND dialog, HWND control)
{
    // Callers pass only controls that are visible and enabled. The search for the next in a group
    // leaves out others, so the loop below would not come back to its start.
    bool hasStop = GetWindowLong(control, GWL_STYLE) & WS_TABSTOP;
    // Labels and group boxes take no keys and so count as reached.
    if (!(dialogCode(control) & DLGC_RADIOBUTTON))
        return hasStop || dialogCode(control) & DLGC_STATIC;
    for (HWND next = control; (next = GetNextDlgGroupItem(dialog, next, false)) != control;) {
        if (!(dialogCode(next) & DLGC_RADIOBUTTON))
            return false;
        // One tab stop in the group is enough, since the arrows do the rest.
        hasStop = hasStop || GetWindowLong(next, GWL_STYLE) & WS_TABSTOP;
    }
    return hasStop;
}

// The context must have the dialog's font selected, or the measures are those of another. Fields,
// pictures and controls without a text are not judged.
bool isCutOff(HDC dc, HWND control, const RECT& r)
{
    const std::string name = GetWindowText(control), kind = GetClassName(control);
    const uint32_t style = uint32_t(GetWindowLong(control, GWL_STYLE)), type = style & BS_TYPEMASK;
    const bool isButton = kind == "Button", isLabel = kind == "Static" && (style & SS_TYPEMASK) <= SS_RIGHT;
    if (name.empty() || !(isButton || isLabel))
        return false;
    // The width is given, as a label breaks its lines there; the height is what DrawText finds.
    RECT needed = {0, 0, r.right - r.left, 0};
    DrawText(dc, name.c_str(), -1, &needed, DT_CALCRECT | (isButton ? DT_SINGLELINE : DT_WORDBREAK));
    // A push button needs 8 pixels for its border, other buttons 18 for their mark and gap. A push
    // button 40 wide thus holds a text of 32, but not of 33.
    const int beside = !isButton ? 0 : type <= BS_DEFPUSHBUTTON ? 8 : 18;
    return needed.right + beside > r.right - r.left || needed.bottom > r.bottom - r.top;
}

// What users would find wrong in a dialog: controls that reach out of it or cover others, texts that are
// cut off, and what the keyboard can't reach or tell apart.
std::string faultsOf(HWND dialog)
{
    // "Remove Extension" hides these while others show in their place.
    const std::set alternates{4580, 4585};
    std::ostringstream faults;
    RECT inside;
    GetClientRect(dialog, &inside);
    const HDC dc = GetDC(dialog);
    SelectObject(dc, HFONT(SendMessage(dialog, WM_GETFONT, 0, 0)));
    std::set<char> mnemonics;
    std::vector<std::pair<RECT, bool>> before;  // and whether it is a group
    for (HWND control = GetWindow(dialog, GW_CHILD); control; control = GetWindow(control, GW_HWNDNEXT)) {
        const uint32_t style = uint32_t(GetWindowLong(control, GWL_STYLE));
        // Hidden and disabled controls are neither judged nor remembered, so another one may lie
        // over them.
        if (alternates.contains(GetDlgCtrlID(control)) || (style & (WS_VISIBLE | WS_DISABLED)) != WS_VISIBLE)
            continue;
        const std::string name = GetWindowText(control);
        const auto note = [&](bool isSo, const char* fault) {
            if (isSo)
                faults << GetDlgCtrlID(control) << " \"" << name << "\" " << fault << "\n";
        };
        RECT r, both;
        GetWindowRect(control, &r);
        // From the screen to the client area, the rectangle being taken as two points.
        MapWindowPoints(0, dialog, reinterpret_cast<POINT*>(&r), 2);
        // The part within the dialog has to be the whole control. Empty ones are let off.
        note(!IsRectEmpty(&r) && !(IntersectRect(&both, &r, &inside) && both == r), "lies outside");
        note(isCutOff(dc, control, r), "is cut off");
        note(!isReached(dialog, control), "is out of reach");
        const size_t mark = name.find('&');
        // Small letters are compared, so "&c" and "&Cancel" collide.
        note(mark != name.npos && !mnemonics.insert(CharLower(name[mark + 1])).second, "has another's letter");
        // A group box may be covered by what lies wholly inside it, but it has to come before its
        // content: only earlier controls are looked at.
        for (const auto& [other, isGroup] : before)
            note(IntersectRect(&both, &r, &other) && !(isGroup && both == r), "covers another");
        before.emplace_back(r, GetClassName(control) == "Button" && dialogCode(control) & DLGC_STATIC);
    }
    ReleaseDC(dialog, dc);
    return faults.str();
}

// Makes a dialog from the template and judges it. A template that fails gives a word instead of
// faults, so a comparison with the empty text fails too.
std::string faultsOf(HMODULE module, const char* text)
{
    const auto lines = readTemplate(text);
    if (!lines)
        return "unreadable";
    // Classes that the program registers later.
    for (size_t i = 1; i < lines->size(); i++) {
        const WNDCLASS standIn{.lpfnWndProc = DefWindowProc, .lpszClassName = (*lines)[i].className.c_str()};
        WNDCLASS known;
        if (!GetClassInfo(0, standIn.lpszClassName, &known))
            RegisterClass(&standIn);
    }
    // The pages of a wizard need a window to lie in.
    const HWND owner = CreateWindowEx(0, "Static", "", WS_POPUP, 0, 0, 800, 600, 0, 0, 0, nullptr);
    const AtExit destroy([&] { DestroyWindow(owner); });
    const HWND dialog = CreateDialogIndirectParam(
        module, text, owner, [](HWND, uint32_t, WPARAM, LPARAM) -> intptr_t { return 0; }, 0);
    // Declared after the owner's guard and therefore run before it: the dialog goes first.
    const AtExit close([&] { DestroyWindow(dialog); });
    return dialog ? faultsOf(dialog) : "refused";
}

}

// A template with known faults comes first, to show that faultsOf() finds them. Its label ends at
// 60 + 41 = 101 in a dialog 100 wide, and its field begins at 19, where the button reaches to 20.
TEST_CASE("in every dialog of the system the controls can be seen, read and reached")
{
    CHECK(faultsOf(0,
                   "dialog 0 0 100 50 \"\" font=8,\"MS Shell Dlg\"\nstatic 1 60 9 41 8 \"&c\"\n"
                   "button 2 0 0 20 14 \"&Cancel\" style=0x10000\nedit 3 19 0 20 14 \"\"")
          == "1 \"&c\" lies outside\n2 \"&Cancel\" is cut off\n2 \"&Cancel\" has another's letter\n"
             "3 \"\" is out of reach\n3 \"\" covers another\n");

    std::vector<HMODULE> modules;
    for (const auto& file :
         std::filesystem::directory_iterator(std::filesystem::read_symlink("/proc/self/exe").parent_path()))
        if (const std::string name = file.path().stem();
            name.starts_with("libvl") && name != "libvltestmodule" && file.path().extension() == ".so")
            if (const HMODULE module = LoadLibrary(name.substr(3).c_str()))
                modules.push_back(module);
    // Without this the test would pass when no library was found.
    CHECK(modules.size() > 5);
    for (const HMODULE module : modules) {
        for (const ResourceName& name : ResourceNames(module, RT_DIALOG)) {
            CAPTURE(GetModuleFileName(module));
            CAPTURE(name.id);
            CAPTURE(std::string(name.name ? name.name : ""));
            // A resource has either a name or a number, and is sought by the one it has.
            const HRSRC found =
                name.name ? FindResource(module, name.name, RT_DIALOG) : FindResource(module, name.id, RT_DIALOG);
            CHECK(faultsOf(module, static_cast<const char*>(LockResource(LoadResource(module, found)))) == "");
        }
        FreeLibrary(module);
    }
}

// The calls below return only when their dialog ends, so the judging and the Escape come from a
// function that runs while the dialog waits.
TEST_CASE("the platform's own dialogs are as sound, and Escape ends them")
{
    int seen = 0;
    TestWhenIdle([&] {
        INFO(GetWindowText(GetActiveWindow()));
        CHECK(faultsOf(GetActiveWindow()) == "");
        seen++;
        TestKey(VK_ESCAPE, true);
        TestKey(VK_ESCAPE, false);
    });
    char path[MAX_PATH] = "";
    COLORREF customColors[16] = {};
    LOGFONT face;
    // The flags ask for additional controls, so that these are judged as well.
    OPENFILENAME file{.lpstrFile = path, .nMaxFile = sizeof path, .Flags = OFN_SHOWHELP};
    CHOOSECOLOR color{.lpCustColors = customColors};
    CHOOSEFONT font{.lpLogFont = &face, .Flags = CF_SCREENFONTS | CF_EFFECTS | CF_APPLY | CF_SHOWHELP};
    PRINTDLG printer;
    const BROWSEINFO folder;
    const CHOOSELIST list;
    // A dialog that isn't cancelled would end the chain and leave out the rest; the count at the
    // end shows whether all six came.
    CHECK(!(GetOpenFileName(&file) || ChooseColor(&color) || ChooseFont(&font) || PrintDlg(&printer)));
    CHECK((SHBrowseForFolder(&folder).empty() && ChooseFromList(&list) == CL_NOTHING));
    // The function refers to variables of this test and must not outlive it.
    TestWhenIdle(nullptr);
    CHECK(seen == 6);
}

// The dialog's middle is the window's. It is 200 by 100 pixels, so its left edge is 40 + (400 -
// 200) / 2 = 140 and its top 60 + (300 - 100) / 2 = 160.
TEST_CASE("a dialog without an owner comes over the program's window")
{
    const HWND frame = CreateWindowEx(0, "Static", "", WS_POPUP | WS_VISIBLE, 40, 60, 400, 300, 0, 0, 0, nullptr);
    const HWND dialog = CreateDialogIndirectParam(0, "dialog 0 0 100 50 \"\" style=0x80000000", 0, listening, 0);
    RECT place;
    GetWindowRect(dialog, &place);
    CHECK(place == RECT{140, 160, 340, 260});
    DestroyWindow(dialog);
    DestroyWindow(frame);
}
