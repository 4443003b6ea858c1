// The standard controls, one by one and together in a dialog.

#include <doctest/doctest.h>

#include "platform/control.h"
#include "platform/font.h"
#include "platform/input.h"
#include "platform/menu.h"
#include "platform/module.h"
#include "platform/test.h"

#include <cstring>
#include <map>
#include <sstream>

using namespace platform;

namespace {

// The tests rely on these numbers, on the order of the lines, which is the order of Tab, and on
// the letters after &, which lead from a label to the control that follows it.
constexpr const char* sample = R"(dialog 0 0 260 150 "All" style=0x90C800C0 font=8,"MS Shell Dlg"
static -1 8 9 40 8 "&Name:"
edit 10 52 7 94 12 "Vellum" style=0x10080
static -1 8 25 40 8 "&Secret:"
edit 11 52 23 94 12 "abc" style=0x100A0
static -1 8 41 40 8 "N&otes:"
edit 12 52 39 94 40 "One\r\nTwo words that are longer than a line" style=0x211044
static -1 8 83 40 8 "&List:"
listbox 13 52 83 94 40 "" style=0x210003
static -1 154 9 34 8 "&Kind:"
combobox 14 190 7 60 80 "" style=0x10003
static -1 154 25 34 8 "&Unit:"
combobox 15 190 23 60 80 "" style=0x10042
listbox 16 154 41 96 40 "" style=0x10801
button 17 154 86 90 10 "&Check" style=0x10003
button 1 90 130 50 14 "OK" style=0x10001
button 2 146 130 50 14 "Cancel" style=0x10000
)";

// What the dialogs were told since it was last emptied. Both dialog procedures write to it, so a
// test has to empty it before it listens.
std::ostringstream heard;

// Fills the lists and writes down each WM_COMMAND as "control:notification ". The texts come
// unsorted on purpose: list 13 sorts them, while the combo boxes keep this order, so index 1 is
// "apple" in both combo boxes, but "Cherry" in list 13.
intptr_t listening(HWND dialog, uint32_t message, WPARAM wParam, LPARAM)
{
    if (message == WM_INITDIALOG) {
        for (const char* text : {"Pear", "apple", "Plum", "fig", "Cherry"}) {
            SendDlgItemMessage(dialog, 13, LB_ADDSTRING, 0, reinterpret_cast<LPARAM>(text));
            SendDlgItemMessage(dialog, 14, CB_ADDSTRING, 0, reinterpret_cast<LPARAM>(text));
            SendDlgItemMessage(dialog, 15, CB_ADDSTRING, 0, reinterpret_cast<LPARAM>(text));
            SendDlgItemMessage(dialog, 16, LB_ADDSTRING, 0, reinterpret_cast<LPARAM>(text));
        }
        // Index 2 is "Plum", the place from which the keys move on in the tests.
        SendDlgItemMessage(dialog, 14, CB_SETCURSEL, 2, 0);
        // With this answer the dialog itself gives the focus to its first control that can take
        // it.
        return 1;
    }
    if (message == WM_COMMAND)
        heard << LOWORD(wParam) << ':' << HIWORD(wParam) << ' ';
    return 0;
}

// Works off all that waits in the queue, so that input has had its effect when this returns.
// IsDialogMessage comes first, because it takes the keys that move between controls, such as Tab
// and Alt with a letter; they would otherwise reach the control as plain keys.
void pump(HWND dialog)
{
    for (MSG m; PeekMessage(&m, 0, 0, 0, PM_REMOVE);)
        if (!IsDialogMessage(dialog, &m)) {
            TranslateMessage(&m);
            DispatchMessage(&m);
        }
}

// "Tab Shift+Tab Alt+L x": keys by name, one after the other.
void type(HWND dialog, const char* keys)
{
    constexpr struct {
        const char* name;
        int key;
    } named[] = {{"Tab", VK_TAB},       {"Up", VK_UP},     {"Down", VK_DOWN},    {"Left", VK_LEFT},
                 {"Home", VK_HOME},     {"End", VK_END},   {"Space", VK_SPACE},  {"Return", VK_RETURN},
                 {"Escape", VK_ESCAPE}, {"Back", VK_BACK}, {"Delete", VK_DELETE}};
    std::istringstream words(keys);
    for (std::string word; words >> word;) {
        std::vector<int> held;
        // Cuts the prefix off the word and remembers its key. Each prefix is looked for once, in
        // the order of the calls, so a word must name them as Shift, Ctrl, Alt: "Alt+Shift+x"
        // would press S.
        const auto take = [&](const char* prefix, int key) {
            if (word.starts_with(prefix)) {
                word.erase(0, std::strlen(prefix));
                held.push_back(key);
            }
        };
        take("Shift+", VK_LSHIFT);
        take("Ctrl+", VK_LCONTROL);
        take("Alt+", VK_LMENU);
        // Letters and digits are their own key codes in upper case. A name from the table replaces
        // this, so "Tab" is T only until the loop finds it; a name that is not in the table would
        // press its first letter.
        int key = toupper(word[0]);
        for (const auto& n : named)
            if (word == n.name)
                key = n.key;
        // The held keys go down before the key and up after it, as a hand would do it.
        for (const int h : held)
            TestKey(h, true);
        TestKey(key, true);
        TestKey(key, false);
        for (const int h : held)
            TestKey(h, false);
        // Done after each word, since the next key has to go to the control that has the focus by
        // then.
        pump(dialog);
    }
}

// The sample dialog for the length of one test. What is heard while it is set up is thrown away,
// so the first notices() tells only of what the test did.
struct Sample {
    Sample() : dialog(CreateDialogIndirectParam(0, sample, 0, listening, 0))
    {
        REQUIRE(dialog);
        pump(dialog);
        heard.str("");
    }
    ~Sample() { DestroyWindow(dialog); }

    LRESULT ask(int id, uint32_t message, WPARAM wParam = 0, LPARAM lParam = 0) const
    {
        return SendDlgItemMessage(dialog, id, message, wParam, lParam);
    }
    // Taking the notices empties them, so each check sees what came since the last one.
    static std::string notices()
    {
        const std::string result = heard.str();
        heard.str("");
        return result;
    }

    const HWND dialog;
};

}

// Every state gets a dialog of its own, and its picture is looked up among those of the states
// before. Equal pixels mean that a user could not tell the two apart.
TEST_CASE("each state of a control can be told by its look")
{
    struct State {
        const char* name;
        void (*enter)(HWND control);
    };
    constexpr State plain{"plain", [](HWND) {}}, focused{"focused", [](HWND control) { SetFocus(control); }},
        disabled{"disabled", [](HWND control) { EnableWindow(control, false); }},
        pressed{"pressed", [](HWND control) { SendMessage(control, BM_SETSTATE, 1, 0); }},
        checked{"checked", [](HWND control) { SendMessage(control, BM_SETCHECK, 1, 0); }},
        underPointer{"under the pointer", [](HWND control) {
                         RECT r;
                         GetWindowRect(control, &r);
                         TestMouse(WM_MOUSEMOVE, r.left + 5, r.top + 5);
                     }};
    const struct {
        const char* control;
        std::vector<State> states;
    } cases[] = {
        {"button 9 8 30 50 14 \"Egypt\" style=0x10000", {plain, focused, disabled, pressed, underPointer}},
        {"button 9 8 30 50 10 \"Egypt\" style=0x10003", {plain, focused, disabled, pressed, checked}},
        {"button 9 8 30 50 10 \"Egypt\" style=0x10009", {plain, focused, disabled, checked}},
        {"edit 9 8 30 50 12 \"Egypt\" style=0x10080", {plain, focused, disabled}},
        {"combobox 9 8 30 50 50 \"\" style=0x10003", {plain, focused, disabled, underPointer}},
    };
    for (const auto& c : cases) {
        CAPTURE(c.control);
        // The pixels are the key, so a second state with the same picture is not inserted, and the
        // entry found names the state that it resembles.
        std::map<std::vector<uint32_t>, const char*> known;
        for (const State& state : c.states) {
            // The field 8 comes first and takes the focus when the dialog opens. Without it
            // control 9 would have the focus from the start, and "plain" would look like
            // "focused".
            const std::string lines =
                std::string("dialog 0 0 100 60 \"\" style=0x90C800C0 font=8,\"MS Shell Dlg\"\nedit 8 8 5 50 12 \"\" "
                            "style=0x10080\n")
                + c.control;
            const HWND dialog = CreateDialogIndirectParam(0, lines.c_str(), 0, listening, 0);
            const HWND control = GetDlgItem(dialog, 9);
            // Only the combo box understands these two messages; buttons and edit fields ignore
            // them.
            SendMessage(control, CB_ADDSTRING, 0, reinterpret_cast<LPARAM>("Egypt"));
            SendMessage(control, CB_SETCURSEL, 0, 0);
            state.enter(control);
            // The picture is taken after the queue is empty, so that a moved pointer has been
            // noticed.
            pump(dialog);
            const TestPicture shown = TestPixels(control);
            const auto [like, isNew] = known.emplace(shown.pixels, state.name);
            CHECK_MESSAGE(isNew, state.name, " looks as ", like->second);
            DestroyWindow(dialog);
        }
    }
}

// All rows work on one dialog, and each starts where the one before left the focus, the texts and
// the choices. A row cannot be moved or left out without changing those after it.
TEST_CASE("a dialog with all classes is worked by keys alone")
{
    const struct {
        const char* keys;
        // A typed letter gives two notices, so "x y" gives four, while Ctrl+z takes back both
        // letters at once and gives two. A list closed with Return tells of a choice with 14:1,
        // but with Escape it does not, and the old choice stays.
        const char* notices;
    } cases[] = {
        {"x y", "10:1024 10:768 10:1024 10:768 "},
        {"Ctrl+z", "10:1024 10:768 "},
        {"Tab", "10:512 11:256 "},
        {"Alt+o Ctrl+End Return", "11:512 12:256 12:1024 12:768 "},
        {"Alt+l Down Down", "12:512 13:4 13:1 13:1 "},
        {"p p p", "13:1 13:1 13:1 "},
        {"Alt+k Down c", "13:5 14:3 14:1 14:1 "},
        {"Alt+Down Up Return", "14:7 14:9 14:8 14:1 "},
        {"Alt+Down Up Escape", "14:7 14:10 14:8 "},
        {"Alt+u Down", "14:4 15:3 15:1 "},
        {"z", "15:6 15:5 "},
        {"Tab Down", "15:4 16:4 16:1 "},
        {"Shift+Down Ctrl+Down Ctrl+Space", "16:1 16:1 "},
        {"Tab Space", "16:5 17:0 "},
        {"c", "17:0 "},
        {"Alt+n Return", "10:256 1:0 "},
        {"Escape", "2:0 "},
    };
    const Sample s;
    for (const auto& c : cases) {
        CAPTURE(c.keys);
        type(s.dialog, c.keys);
        CHECK(s.notices() == c.notices);
    }
    // The two letters were undone, so the first text is back.
    CHECK(GetDlgItemText(s.dialog, 10) == "Vellum");
    // Return was pressed at the end of this field and made a new line there instead of pressing
    // OK.
    CHECK(GetDlgItemText(s.dialog, 12) == "One\r\nTwo words that are longer than a line\r\n");
    // From "Plum", Down and c led to "Cherry" and Up with Return to "fig"; the Up that ended in
    // Escape does not count.
    CHECK(GetDlgItemText(s.dialog, 14) == "fig");
    int chosen[5];
    // Down chose item 1 and Shift+Down added item 2. Ctrl+Down moved on without choosing, which is
    // why it gave no notice, and Ctrl+Space added item 3.
    REQUIRE(s.ask(16, LB_GETSELITEMS, 5, reinterpret_cast<LPARAM>(chosen)) == 3);
    CHECK(std::vector(chosen, chosen + 3) == std::vector{1, 2, 3});
}

TEST_CASE("programs hear of the texts that they set themselves")
{
    const Sample s;
    SetDlgItemText(s.dialog, 10, "by the program");
    CHECK(s.notices() == "10:1024 10:768 ");
    s.ask(12, EM_REPLACESEL, 0, reinterpret_cast<LPARAM>("more"));
    CHECK(s.notices() == "12:1024 12:768 ");
    // Not so choices in lists and combo boxes.
    SetDlgItemText(s.dialog, 15, "typed");
    s.ask(15, CB_SETCURSEL, 1);
    s.ask(13, LB_SETCURSEL, 1);
    CheckDlgButton(s.dialog, 17, 1);
    CHECK(s.notices() == "");
    // The choice of item 1 replaced the text that was set before it.
    CHECK(GetDlgItemText(s.dialog, 15) == "apple");
}

TEST_CASE("places in a text count the bytes of its line ends, and wrapped lines are lines")
{
    const Sample s;
    SetDlgItemText(s.dialog, 12, "ab\r\n\r\nSome words that need more room\r\nend");
    // "ab", the empty line, the long line in two parts, and "end".
    CHECK(s.ask(12, EM_GETLINECOUNT) == 5);
    // "ab" and its line end take four bytes and the empty line two more, so the third line starts
    // at 6. Byte 5 is the last of the empty line and still belongs to it.
    CHECK(s.ask(12, EM_LINEINDEX, 2) == 6);
    CHECK(s.ask(12, EM_LINEFROMCHAR, 5) == 1);
    CHECK(s.ask(12, EM_LINELENGTH, 0) == 2);
    // The message takes a place in the text and not the number of a line: 4 lies in the empty
    // line.
    CHECK(s.ask(12, EM_LINELENGTH, 4) == 0);
    // EM_GETLINE reads the size of the buffer from its first two bytes, low byte first. It need
    // not end the text with a zero, so the length it returns is used.
    char line[40] = {40, 0};
    const LRESULT length = s.ask(12, EM_GETLINE, 4, reinterpret_cast<LPARAM>(line));
    CHECK(std::string_view(line, size_t(length)) == "end");

    // From 1 to 7 the selection covers "b", both line ends and "S", which leaves "a" and "ome
    // words".
    s.ask(12, EM_SETSEL, 1, 7);
    CHECK(s.ask(12, EM_GETSEL) == MAKELONG(1, 7));
    // The 1 allows the replacement to be undone, which is tried next.
    s.ask(12, EM_REPLACESEL, 1, reinterpret_cast<LPARAM>("-"));
    CHECK(GetDlgItemText(s.dialog, 12).starts_with("a-ome words"));
    CHECK(s.ask(12, EM_UNDO));
    CHECK(GetDlgItemText(s.dialog, 12).starts_with("ab\r\n\r\nSome"));
    s.ask(12, EM_EMPTYUNDOBUFFER);
    CHECK_FALSE(s.ask(12, EM_CANUNDO));
}

// Every row replaces field 10 of a new dialog with one of the style in question, then types into
// it.
TEST_CASE("what is typed and pasted keeps to the rules of the field")
{
    const struct {
        const char* reason;
        uint32_t style;
        int limit;
        const char* keys;
        const char* text;
    } cases[] = {
        {"limit", ES_AUTOHSCROLL, 3, "a b c d e", "abc"},
        {"numbers", ES_NUMBER, 0, "a 1 b 2", "12"},
        {"read-only", ES_READONLY, 0, "a Back Delete", "old"},
        {"passwords are not copied", ES_PASSWORD, 0, "x y Ctrl+a Ctrl+c Alt+n Ctrl+a Ctrl+v", "xy"},
        {"words go with Ctrl", ES_AUTOHSCROLL, 0, "o n e Space t w o Ctrl+Left Shift+End Ctrl+x Home Ctrl+v",
         "twoone "},
        {"one line takes only the first", ES_AUTOHSCROLL, 0, "Alt+o Ctrl+a Ctrl+c Alt+n Ctrl+v", "One"},
    };
    for (const auto& c : cases) {
        CAPTURE(c.reason);
        const Sample s;
        const HWND field = GetDlgItem(s.dialog, 10);
        DestroyWindow(field);
        // A read-only field cannot be typed into, so it gets a text that the keys have to leave
        // alone.
        const HWND now =
            CreateWindowEx(0, "Edit", c.style == ES_READONLY ? "old" : "", WS_CHILD | WS_VISIBLE | WS_TABSTOP | c.style,
                           0, 0, 90, 20, s.dialog, 10, 0, nullptr);
        // The new field is put right behind the first child, the label "&Name:". Alt+n goes to the
        // control after the label, and the rows that come back from the notes with it depend on
        // this.
        SetWindowPos(now, GetWindow(s.dialog, GW_CHILD), 0, 0, 0, 0, SWP_NOMOVE | SWP_NOSIZE);
        // A limit of 0 stands for the largest possible length, not for an empty field.
        SendMessage(now, EM_LIMITTEXT, WPARAM(c.limit), 0);
        SetFocus(now);
        type(s.dialog, c.keys);
        // With Ctrl, the cursor goes from the end of "one two" to the start of "two", which is cut
        // and pasted in front; the space stays behind "one". In the last row all of the notes is
        // copied, but the paste ends at the first line break.
        CHECK(GetWindowText(now) == c.text);
    }
}

TEST_CASE("the mouse selects by dragging and by double click, and chooses from dropped lists")
{
    const Sample s;
    // Places are given inside the control. An id of 0 stands for the window that holds the mouse,
    // which is how a dropped list is reached, as it has no number in the dialog.
    const auto mouse = [&](int id, std::initializer_list<std::pair<uint32_t, POINT>> events) {
        // Each pair is copied, so ClientToScreen can change the place.
        for (auto [message, at] : events) {
            ClientToScreen(id ? GetDlgItem(s.dialog, id) : GetCapture(), &at);
            TestMouse(message, at.x, at.y);
            pump(s.dialog);
        }
    };
    constexpr uint32_t down = WM_LBUTTONDOWN, up = WM_LBUTTONUP, move = WM_MOUSEMOVE;
    mouse(12, {{down, {1, 5}}, {move, {60, 5}}, {up, {60, 5}}});
    // EM_GETSEL packs the start and the end into one number. The drag ends far behind "One", and
    // the selection stops at the end of the line.
    CHECK(s.ask(12, EM_GETSEL) == MAKELONG(0, 3));
    mouse(12, {{down, {30, 19}}, {up, {30, 19}}, {down, {30, 19}}, {up, {30, 19}}});
    // "One" and its line end take five bytes and "Two " four, so "words" lies from 9 to 14.
    CHECK(s.ask(12, EM_GETSEL) == MAKELONG(9, 14));
    s.notices();

    mouse(13, {{down, {10, 5}}, {move, {10, 32}}, {up, {10, 32}}});
    // The list tells of its choice once, when the button is released, and not for the lines passed
    // on the way.
    CHECK(s.notices() == "12:512 13:4 13:1 ");
    CHECK(s.ask(13, LB_GETCURSEL) == 2);
    // The first is the second half of a double click; the next tells of the same line again.
    mouse(13, {{down, {10, 5}}, {up, {10, 5}}, {down, {10, 5}}, {up, {10, 5}}});
    CHECK(s.notices() == "13:1 13:2 13:1 ");

    mouse(14, {{down, {50, 5}}, {up, {50, 5}}});
    // The second line of the open list is "apple", as this combo box does not sort.
    mouse(0, {{move, {10, 20}}, {down, {10, 20}}, {up, {10, 20}}});
    CHECK(s.notices() == "13:5 14:3 14:7 14:9 14:8 14:1 ");
    CHECK(GetDlgItemText(s.dialog, 14) == "apple");
    // A click elsewhere only closes the list.
    mouse(14, {{down, {50, 5}}, {up, {50, 5}}});
    // This click is used up by closing the list and must not reach the check box. If it did, the
    // click after it would clear the box again, and the last check would fail.
    mouse(17, {{down, {5, 5}}, {up, {5, 5}}});
    CHECK(s.notices() == "14:7 14:10 14:8 ");
    mouse(17, {{down, {5, 5}}, {up, {5, 5}}});
    CHECK(IsDlgButtonChecked(s.dialog, 17) == 1);
}

TEST_CASE("the right button offers what can be done with a field's text")
{
    const Sample s;
    s.ask(10, EM_SETSEL, 0, 3);
    uint32_t choice = 0;
    std::string offered;
    // Answers the menu in place of a user: it notes a letter for each command that is not greyed,
    // then returns the command of the current row. Both variables are captured by reference, so a
    // row only has to set choice before it clicks.
    const TestAnswers before = TestAnswer([&](const TestQuestion& question) {
        offered.clear();
        for (const auto& [letter, command] :
             {std::pair{'u', WM_UNDO}, {'t', WM_CUT}, {'c', WM_COPY}, {'d', WM_CLEAR}, {'a', EM_SETSEL}})
            if (!(GetMenuState(question.menu, command, MF_BYCOMMAND) & MF_GRAYED))
                offered += letter;
        return int(choice);
    });
    const struct {
        int field;
        uint32_t choice;
        // The rows build on each other. "Vel" is selected at first and gets cut, so undo is on
        // offer from the second row on; then all is selected, and the paste puts "Vel" in place of
        // "lum", which the fourth row takes back. In the secret field, cut and copy stay grey even
        // with all of it selected.
        const char *offered, *text;
    } cases[] = {
        // clang-format off
        {10, WM_CUT, "tcda", "lum"},    {10, EM_SETSEL, "ua", "lum"},
        {10, WM_PASTE, "utcda", "Vel"}, {10, WM_UNDO, "ua", "lum"},
        {11, EM_SETSEL, "a", "abc"},    {11, WM_COPY, "da", "abc"},  // what is secret stays here
        // clang-format on
    };
    for (const auto& c : cases) {
        choice = c.choice;
        POINT at = {10, 5};
        ClientToScreen(GetDlgItem(s.dialog, c.field), &at);
        TestMouse(WM_RBUTTONDOWN, at.x, at.y);
        TestMouse(WM_RBUTTONUP, at.x, at.y);
        pump(s.dialog);
        CHECK(offered == c.offered);
        CHECK(GetDlgItemText(s.dialog, c.field) == c.text);
    }
    // The earlier answers are put back, as the lambda refers to locals of this test.
    TestAnswer(before);
}

TEST_CASE("lists keep their items sorted, found and chosen while they change")
{
    const Sample s;
    CHECK(s.ask(13, LB_GETCURSEL) == LB_ERR);
    s.ask(13, LB_SETCURSEL, 2);
    // Wider than 32 bits, so a list that cuts its data short is found out.
    s.ask(13, LB_SETITEMDATA, 2, 0x123456789A);
    // Sorted, the list is apple, Cherry, fig, Pear, Plum. "banana" goes to place 1, and the chosen
    // "fig" moves from 2 to 3 together with its data.
    CHECK(s.ask(13, LB_ADDSTRING, 0, reinterpret_cast<LPARAM>("banana")) == 1);
    CHECK(s.ask(13, LB_GETCURSEL) == 3);
    CHECK(s.ask(13, LB_GETITEMDATA, 3) == 0x123456789A);
    // The search starts at the top with -1, ignores case and is content with a beginning, so "PL"
    // finds "Plum" at 5. The exact search wants the whole text.
    CHECK(s.ask(13, LB_FINDSTRING, WPARAM(-1), reinterpret_cast<LPARAM>("PL")) == 5);
    CHECK(s.ask(13, LB_FINDSTRINGEXACT, WPARAM(-1), reinterpret_cast<LPARAM>("PL")) == LB_ERR);
    // The result is the number of items left, and the choice moves up with its item.
    CHECK(s.ask(13, LB_DELETESTRING, 0) == 5);
    CHECK(s.ask(13, LB_GETCURSEL) == 2);
    CHECK(s.ask(13, LB_GETTEXTLEN, 9) == LB_ERR);

    // One that is taken out of its dialog lives on.
    const HWND list = GetDlgItem(s.dialog, 13);
    // Destroying a dialog destroys its children, so the list has to leave it first. After that
    // nobody else destroys it, which is why the test does so at the end.
    SetParent(list, 0);
    DestroyWindow(s.dialog);
    CHECK(SendMessage(list, LB_GETCOUNT, 0, 0) == 5);
    SendMessage(list, LB_RESETCONTENT, 0, 0);
    CHECK(SendMessage(list, LB_GETCOUNT, 0, 0) == 0);
    DestroyWindow(list);
}

namespace {

// Draws its items as grey plates with their number.
intptr_t drawing(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    switch (message) {
    case WM_INITDIALOG:
        for (int i = 0; i < 5; i++) {
            // Lists 3 and 4 keep no texts: the number passed in place of a text is the item's
            // data, and comes back as itemData.
            SendDlgItemMessage(dialog, 3, LB_ADDSTRING, 0, i);
            SendDlgItemMessage(dialog, 4, LB_ADDSTRING, 0, i);
            SendDlgItemMessage(dialog, 5, CB_ADDSTRING, 0, reinterpret_cast<LPARAM>("item"));
        }
        SendDlgItemMessage(dialog, 3, LB_SETCOLUMNWIDTH, 30, 0);
        SendDlgItemMessage(dialog, 3, LB_SETCURSEL, 1, 0);
        SendDlgItemMessage(dialog, 5, CB_SETCURSEL, 1, 0);
        return 1;
    case WM_MEASUREITEM: {
        auto& item = *reinterpret_cast<MEASUREITEMSTRUCT*>(lParam);
        heard << 'm' << item.CtlID << ',' << int(item.itemID) << ' ';
        // The height is returned through the structure. Items of list 4 grow with their number,
        // from 8 for the first to 24 for the fifth.
        item.itemHeight = item.CtlID == 3 ? 15 : uint32_t(8 + 4 * item.itemID);
        return 1;
    }
    case WM_DELETEITEM: {
        const auto& item = *reinterpret_cast<const DELETEITEMSTRUCT*>(lParam);
        heard << 'd' << item.CtlID << ',' << item.itemData << ' ';
        return 1;
    }
    case WM_DRAWITEM: {
        const auto& item = *reinterpret_cast<const DRAWITEMSTRUCT*>(lParam);
        // A change of the focus alone alters nothing in these plates, so it is not drawn.
        if (wParam != item.CtlID || item.itemAction == ODA_FOCUS)
            return 0;
        // A system colour plus one can stand for a brush, and such a brush is not to be deleted.
        FillRect(item.hDC, &item.rcItem, HBRUSH((item.itemState & ODS_SELECTED ? COLOR_HIGHLIGHT : COLOR_BTNFACE) + 1));
        FrameRect(item.hDC, &item.rcItem, HBRUSH(COLOR_BTNTEXT + 1));
        const std::string text = std::to_string(item.itemData);
        TextOut(item.hDC, item.rcItem.left + 8, item.rcItem.top, text.data(), int(text.size()));
        return 1;
    }
    }
    return 0;
}

}

TEST_CASE("a dialog of a module shows its pictures, and the program draws items of its own")
{
    // No Sample is used here, so what earlier tests left has to be removed by hand.
    heard.str("");
    const HMODULE module = LoadLibrary("VL90DEU1.DLL");
    REQUIRE(module);
    const HWND dialog = CreateDialogParam(module, 716, 0, drawing, 0);
    REQUIRE(dialog);
    SetFocus(GetDlgItem(dialog, 3));
    pump(dialog);
    // List 3 has one height for all items and asks once, while list 4 asks for each item as it is
    // added.
    CHECK(heard.str() == "m3,0 m4,0 m4,1 m4,2 m4,3 m4,4 ");

    // A click on a list that always stands open leaves the keys in the line above.
    const HWND simple = GetDlgItem(dialog, 5);
    SendMessage(simple, WM_SETTEXT, 0, reinterpret_cast<LPARAM>(""));
    POINT at = {20, 30};
    ClientToScreen(simple, &at);
    TestMouse(WM_LBUTTONDOWN, at.x, at.y);
    TestMouse(WM_LBUTTONUP, at.x, at.y);
    type(dialog, "End s");
    // The click put "item" into the line and left the focus there, so End and s make it "items".
    CHECK(GetWindowText(simple) == "items");
    heard.str("");
    SendDlgItemMessage(dialog, 4, LB_DELETESTRING, 1, 0);
    DestroyWindow(dialog);
    // The deleted item is told of at once. The others follow when the dialog goes, from the last
    // to the first in each list, and item 1 of list 4 does not come twice.
    CHECK(heard.str() == "d4,1 d3,4 d3,3 d3,2 d3,1 d3,0 d4,4 d4,3 d4,2 d4,0 ");
    heard.str("");
    // The dialog came from the module, so the module is freed after it.
    FreeLibrary(module);
}
