// What the monkey can do, and how often it does so in each scene. The mouse and the keys are native input; windows are
// changed as a desktop would. An event lets go of all that it has pressed.

#include "tests/monkey/monkey.h"

#include "common/globalblock.h"
#include "platform/clipboard.h"
#include "platform/control.h"
#include "platform/image.h"
#include "platform/input.h"
#include "platform/menu.h"
#include "platform/text.h"

namespace monkey {
namespace {

// More than the 500 ms that Windows allows for a double click by default. thenClick lets them
// pass, so that two clicks in a row stay two.
constexpr int longerThanADoubleClick = 600;              // milliseconds
// Bits above the low byte, so that one int holds a key and what is held with it: ctrl | 'Z' is
// 0x15A, and LOBYTE gives back 0x5A, the Z.
constexpr int ctrl = 0x100, alt = 0x200, shift = 0x400;  // beside a key

// The keyboard.

void thenHold(int keys, bool down)
{
    // Called with true and later with false for the same keys, or a key would stay down for the
    // events that follow. The step keeps copies, since the loop is over when it runs.
    for (const auto& [bit, key] : {std::pair{ctrl, VK_LCONTROL}, {alt, VK_LMENU}, {shift, VK_LSHIFT}})
        if (keys & bit)
            thenDo([key = key, down] { TestKey(key, down); });
}

std::string namesOfHeld(int keys)
{
    return Format("%s%s%s", keys & ctrl ? "ctrl+" : "", keys & alt ? "alt+" : "", keys & shift ? "shift+" : "");
}

// 0 in two of three cases; otherwise shift most often, as it selects.
int anyHeld() { return oneIn(3) ? anyOf(std::array{shift, shift, shift, ctrl, ctrl, ctrl | shift, alt}) : 0; }

// The low byte is the key and the bits above it are held around all its presses, not pressed anew
// for each.
std::string thenPress(int keys, int times = 1)
{
    thenHold(keys, true);
    for (int i = 0; i < times; i++)
        thenDo([=] { pressKey(LOBYTE(keys)); });
    thenHold(keys, false);
    return Format("key %s%d, %d times", namesOfHeld(keys), LOBYTE(keys), times);
}

std::string editingKey()
{
    constexpr int keys[] = {VK_LEFT, VK_RIGHT, VK_UP,     VK_DOWN,   VK_HOME,   VK_END,   VK_PRIOR, VK_NEXT,
                            VK_BACK, VK_BACK,  VK_DELETE, VK_INSERT, VK_RETURN, VK_SPACE, VK_TAB,   VK_TAB};
    const int held = anyHeld(), key = anyOf(keys);
    // Two to six presses in a row move or delete further. Enter and Space come once, as they may
    // set off a button.
    return thenPress(held | key, oneIn(4) && key != VK_RETURN && key != VK_SPACE ? between(2, 6) : 1);
}

std::string accelerator()
{
    constexpr int f6 = VK_F1 + 5, f7 = VK_F1 + 6;
    constexpr int editing[] = {ctrl | 'Z',       ctrl | 'X',        ctrl | 'C',        ctrl | 'V',   ctrl | 'V',
                               ctrl | VK_INSERT, shift | VK_INSERT, shift | VK_DELETE, alt | VK_BACK};
    constexpr int others[] = {ctrl | 'O', ctrl | 'P', VK_F1, f6, f7, VK_F10, alt | VK_SPACE, ctrl | VK_CANCEL};
    // Undo and the clipboard in four of five cases, as the others open dialogs, menus or help.
    return thenPress(oneIn(5) ? anyOf(others) : anyOf(editing));
}

// In an open menu the letter alone chooses an item; elsewhere Alt has to go with it.
std::string mnemonic() { return thenPress((sceneNow() == Scene::Menu ? 0 : alt) | between('A', 'Z')); }

std::string anyKey()
{
    const int held = anyHeld();
    // Begins at VK_BACK, behind the codes of the mouse buttons. Codes that belong to no key are
    // among them.
    return thenPress(held | between(VK_BACK, VK_SCROLL));
}

std::string escape() { return thenPress(VK_ESCAPE); }

// Printing is slow.
std::string enter()
{
    return GetWindowText(frontWindow()) == "Print Pages" && !oneIn(10) ? escape() : thenPress(VK_RETURN);
}

// In the system's code page.
std::string anyText()
{
    // clang-format off
    constexpr const char* texts[] = {
        "0", "1", "2", "3", "12", "72", "0.5", "2.25", "-1", "99999", "4294967296", "1e9",
        " ", "the ", "Mars", "rings", "Earth ", "\"", ",", "~P ~D", "*.*", "copy", bookName, "Gr\xFC\xDF" "e \x80",
    };
    // clang-format on
    if (!oneIn(5))
        return anyOf(texts);
    // Long texts, up to 300 letters, come only where text is edited, and there in one of ten
    // cases.
    std::string text(size_t(between(1, sceneNow() == Scene::Text && oneIn(10) ? 300 : 12)), 0);
    // About a sixth are blanks, which make words. Of the rest a tenth are bytes from 161 on, which
    // depend on the code page, and the others are visible ASCII.
    std::ranges::generate(text, [] {
        return char(oneIn(6) ? ' ' : oneIn(10) ? between(161, 255) : between('!', '~'));
    });
    return text;
}

// Elsewhere than in a text each letter may be a command.
std::string type()
{
    const bool inText = sceneNow() == Scene::Text || sceneNow() == Scene::Dialog;
    const std::string text = anyText().substr(0, inText ? std::string::npos : 1);
    thenDo([=] { TestText(text.c_str()); });
    // The bytes are typed as they are and turned into UTF-8 just for the report.
    return "type " + toUtf8(text);
}

// The mouse.

std::string thenMouse(POINT at, std::initializer_list<uint32_t> messages)
{
    // One step for each message, in the order given, so a button goes down before it comes up.
    for (const uint32_t message : messages)
        thenDo([=] { TestMouse(message, at.x, at.y); });
    return Format("%d,%d", at.x, at.y);
}

std::string thenClick(POINT at, std::initializer_list<uint32_t> messages = {WM_LBUTTONDOWN, WM_LBUTTONUP}, int held = 0)
{
    // Without this pause a click soon after another at the same place could count as a double
    // click.
    thenDo([] { TestClock(longerThanADoubleClick); });
    thenMouse(at, {WM_MOUSEMOVE});
    // Held just around the buttons: the mouse is in place before, and the keys are let go after
    // the last message.
    thenHold(held, true);
    const std::string place = thenMouse(at, messages);
    thenHold(held, false);
    return Format("%sclick %s", namesOfHeld(held), place);
}

std::string move() { return "move " + thenMouse(aim(), {WM_MOUSEMOVE}); }

std::string click()
{
    // anyHeld gives nothing in two of three cases itself, so about one click in nine has a key
    // held.
    const int held = oneIn(3) ? anyHeld() : 0;
    return thenClick(aim(), {WM_LBUTTONDOWN, WM_LBUTTONUP}, held);
}

std::string doubleClick()
{
    // The clock is moved before the first press and not between the two, so that they belong
    // together.
    return "double " + thenClick(aim(), {WM_LBUTTONDOWN, WM_LBUTTONUP, WM_LBUTTONDOWN, WM_LBUTTONUP});
}

std::string rightClick() { return "right " + thenClick(aim(), {WM_RBUTTONDOWN, WM_RBUTTONUP}); }

std::string turnWheel()
{
    const POINT at = aim();
    const int notches = between(-5, 5);
    thenDo([=] { TestWheel(notches, at.x, at.y); });
    return Format("wheel %d at %d,%d", notches, at.x, at.y);
}

// Declared here because drag may put them between its press and its release.
std::string wait();
std::string changeWindow();
std::string goAway();

// Now and then something else happens while the button is down.
std::string drag()
{
    // A third of the drags stay near their start, as when a word is selected or an object nudged.
    // The others end at a target of their own.
    const POINT from = aim(), to = oneIn(3) ? POINT{from.x + between(-200, 200), from.y + between(-30, 30)} : aim();
    std::string told = "drag " + thenMouse(from, {WM_MOUSEMOVE, WM_LBUTTONDOWN});
    // A stop half way, so that the drag is under way before anything else happens.
    thenMouse({(from.x + to.x) / 2, (from.y + to.y) / 2}, {WM_MOUSEMOVE});
    // The chosen function is called at once, so its steps line up behind the press and before the
    // release below. The release is planned in any case.
    if (oneIn(4))
        told += ", "
            + anyOf(std::array{escape, editingKey, accelerator, mnemonic, rightClick, wait, changeWindow, goAway})();
    return told + ", to " + thenMouse(to, {WM_MOUSEMOVE, WM_LBUTTONUP});
}

// Menus and dialogs.

// With the arrow key from the first item on, then Enter.
void chooseIn(HMENU menu, int arrow)
{
    // These would end most sittings before they have come far, leave few pages to them, or take most of their time.
    constexpr std::string_view drastic[] = {"E&xit\tAlt+F4", "Select Pa&ge", "&Print\tCtrl+P", "&Print the card index"};
    // Positions and not identifiers, since separators and items with a popup have no identifier to
    // go by.
    const auto stateOf = [=](int position) { return GetMenuState(menu, uint32_t(position), MF_BYPOSITION); };
    const auto isSeparator = [=](int position) {
        return !GetSubMenu(menu, position) && stateOf(position) & MF_SEPARATOR;
    };
    std::vector<int> choices;
    for (int position = 0; position < GetMenuItemCount(menu); position++) {
        const bool shunned = std::ranges::count(drastic, GetMenuString(menu, uint32_t(position), MF_BYPOSITION));
        // An item with a popup counts as often as the popup has items, so that commands in long
        // menus aren't rarer than those in short ones. A plain item has no popup and counts once.
        const int items = std::max(1, GetMenuItemCount(GetSubMenu(menu, position)));
        if (!isSeparator(position) && !(stateOf(position) & MF_GRAYED) && (!shunned || oneIn(10)))
            choices.insert(choices.end(), size_t(items), position);
    }
    // The menu was to be opened by an earlier step. If it didn't open, the arrows and Enter would
    // go to the page or a dialog instead.
    if (sceneNow() != Scene::Menu || choices.empty())
        return;
    const int chosen = anyOf(choices);
    for (int position = 0; position < chosen; position++)
        if (!isSeparator(position))
            pressKey(arrow);
    pressKey(VK_RETURN);
    // Enter has opened a popup, and the choice goes on in it as a step of its own, with the first
    // item marked. Otherwise a command was given, and it is counted by its name.
    if (const HMENU popup = GetSubMenu(menu, chosen))
        thenDo([=] { chooseIn(popup, VK_DOWN); });
    else
        noteMet("commands", toUtf8(GetMenuString(menu, uint32_t(chosen), MF_BYPOSITION)));
}

std::string command()
{
    // F10 goes to the active window, so the frame has to be active first. It leads into the menu
    // bar, where the right arrow moves on.
    thenDo([] { SetActiveWindow(mainFrame()); });
    thenPress(VK_F10);
    thenDo([] { chooseIn(GetMenu(mainFrame()), VK_RIGHT); });
    return "choose from the menus";
}

std::vector<HWND> editBoxes()
{
    std::vector<HWND> boxes = shownWindows(frontWindow());
    // Disabled boxes are left out, since they take neither clicks nor keys.
    std::erase_if(boxes, [](HWND box) { return GetClassName(box) != "Edit" || !IsWindowEnabled(box); });
    return boxes;
}

void thenSelectAllOf(HWND box)
{
    thenClick(anywhereIn(box));
    // From the end back to the start with shift held, so that the text typed next replaces the old
    // one.
    thenPress(VK_END);
    thenPress(shift | VK_HOME);
}

std::string fillIn()
{
    // Some dialogs have no boxes, and then the event becomes a click.
    if (editBoxes().empty())
        return click();
    const HWND box = anyOf(editBoxes());
    thenSelectAllOf(box);
    // type() plans its step while this text is put together, which is after the box has been
    // selected.
    return Format("in box %d, %s", GetDlgCtrlID(box), type());
}

// Some dialogs let nobody go before all their boxes make sense.
std::string fillInSensibly()
{
    const char* const text = anyOf(std::array{"1", "2", "0.5"});
    for (const HWND box : editBoxes()) {
        thenSelectAllOf(box);
        thenDo([=] { TestText(text); });
    }
    // enter() is called when the boxes are done, so its key comes last.
    return Format("%s in all boxes, %s", text, enter());
}

// Windows and time.

std::string systemCommand(HWND window, uint32_t command, const char* name)
{
    // By now a dialog may have disabled the window, and then a desktop would not let it be closed
    // or moved either. Posted and not sent, so that the step doesn't wait until a box that the
    // command opens is answered.
    thenDo([=] { IsWindowEnabled(window) && PostMessage(window, WM_SYSCOMMAND, command, 0); });
    return name;
}

std::string changeWindow()
{
    const HWND window = frontWindow();
    const auto has = [=](uint32_t style) { return GetWindowLong(window, GWL_STYLE) & style; };
    // A window that fills the screen or is an icon is brought back before anything else is done to
    // it.
    if (has(WS_MAXIMIZE | WS_MINIMIZE))
        return systemCommand(window, SC_RESTORE, "restore");
    if (has(WS_MAXIMIZEBOX) && oneIn(5))
        return systemCommand(window, SC_MAXIMIZE, "maximise");
    if (has(WS_MINIMIZEBOX) && oneIn(5))
        return systemCommand(window, SC_MINIMIZE, "minimise");
    // Closing the main frame ends the sitting, so it comes once in 200 cases, but once in five for
    // dialogs, other windows and the preview.
    if (oneIn(window == mainFrame() && sceneNow() != Scene::Preview ? 200 : 5))
        return systemCommand(window, SC_CLOSE, "close");

    const POINT corner{between(-50, 200), between(-10, 150)};
    // A third of the sizes go down to a single pixel, the others leave room to work in.
    const SIZE size = oneIn(3) ? SIZE{between(1, 800), between(1, 600)} : SIZE{between(700, 900), between(500, 650)};
    // A window without a thick frame can't be sized by hand, so it is just moved.
    const uint32_t flags = SWP_NOZORDER | SWP_NOACTIVATE | (has(WS_THICKFRAME) ? 0 : SWP_NOSIZE);
    thenDo([=] { SetWindowPos(window, 0, corner.x, corner.y, size.cx, size.cy, flags); });
    return Format("place at %d,%d, %d by %d", corner.x, corner.y, size.cx, size.cy);
}

std::string goAway()
{
    thenDo([] { SetActiveWindow(0); });
    return "go to another program";
}

std::string comeBack()
{
    // The desktop does so also while a dialog is open.
    if (const HWND window = IsIconic(mainFrame()) ? mainFrame() : frontWindow(); IsIconic(window)) {
        // An icon has to be restored; to activate it would leave it an icon.
        thenDo([=] { ShowWindow(window, SW_RESTORE); });
        return "restore";
    }
    thenDo([] { SetActiveWindow(frontWindow()); });
    return "come back";
}

// In slices, so that timers, clips and idle handlers get their turns.
std::string wait()
{
    // From 1 ms to 40 seconds in all.
    const int slices = between(1, 8), milliseconds = anyOf(std::array{1, 20, 50, 300, 1000, 5000});
    for (int i = 0; i < slices; i++)
        thenDo([=] { TestClock(milliseconds); });
    return Format("wait %d times %d ms", slices, milliseconds);
}

// As another program does.
void thenPutOnClipboard(uint16_t format, const std::string& bytes)
{
    thenDo([=] {
        GlobalBlock block(GlobalAlloc(GHND, bytes.size()));
        bytes.copy(reinterpret_cast<char*>(block.bytes().data()), bytes.size());
        // After SetClipboardData the system owns the memory, so release gives it away. If the
        // clipboard can't be opened or emptied, the block keeps it.
        if (const OpenedClipboard clipboard(0); clipboard && EmptyClipboard())
            SetClipboardData(format, block.release());
    });
}

std::string copyElsewhere()
{
    if (oneIn(3)) {
        constexpr BITMAPINFOHEADER header{.biWidth = 20, .biHeight = 10, .biBitCount = 32};
        std::string picture(reinterpret_cast<const char*>(&header), sizeof header);
        // A packed bitmap has its pixels right behind the header: 20 * 10 * 4 = 800 bytes, here of
        // an even grey.
        picture.resize(picture.size() + size_t(header.biWidth * header.biHeight) * 4, 0x55);
        thenPutOnClipboard(CF_DIB, picture);
        return "copy a picture elsewhere";
    }
    const std::string text = anyText();
    // CF_TEXT ends at a zero byte, which a std::string doesn't count in its size and which is
    // therefore added.
    thenPutOnClipboard(CF_TEXT, text + '\0');
    return "copy elsewhere: " + toUtf8(text);
}

// The columns follow the order of Scene, whose value is the index. A weight is a share of its
// column: on a page click has 25 of 106, and when the program is away comeBack has 20 of 38. With
// 0 an event isn't planned in that scene.
constexpr struct {
    std::string (*plan)();
    int weights[6];  // by Scene
} events[] = {
    // clang-format off
    //                page  text  preview  dialog  menu  away
    {click,          { 25,    8,    25,     35,     25,    5}},
    {doubleClick,    {  4,    4,     5,      4,      2,    1}},
    {rightClick,     {  3,    1,     3,      1,      2,    1}},
    {drag,           { 12,    8,    20,      4,      5,    1}},
    {move,           { 12,    3,     3,      1,     10,    1}},
    {turnWheel,      {  6,    3,     6,      4,      1,    0}},
    {type,           {  3,   22,     1,      4,      2,    1}},
    {editingKey,     { 10,   35,     8,     10,     20,    1}},
    {accelerator,    {  4,   12,     2,      3,      1,    1}},
    {mnemonic,       {  2,    1,     3,      4,      8,    0}},
    {anyKey,         {  2,    2,     2,      1,      2,    1}},
    {escape,         {  1,    1,     1,      5,     25,    0}},
    {enter,          {  1,    1,     1,      8,      5,    0}},
    {command,        { 12,    8,    15,      0,      0,    0}},
    {fillIn,         {  0,    0,     0,     12,      0,    0}},
    {fillInSensibly, {  0,    0,     0,      3,      0,    0}},
    {changeWindow,   {  2,    1,     4,      2,      1,    0}},
    {goAway,         {  1,    1,     1,      1,      2,    0}},
    {comeBack,       {  0,    0,     0,      0,      0,   20}},
    {copyElsewhere,  {  1,    3,     0,      1,      0,    2}},
    {wait,           {  5,    2,     1,      1,      4,    3}},
    // clang-format on
};

}

// Chooses an event and plans its steps; the text returned tells what they will do.
std::string planEvent()
{
    // A dialog for files takes names and not the events below, so it is answered before anything
    // else is thought of.
    if (const std::optional<TestFileDialog> dialog = TestLookAtFiles()) {
        // Also left half the time when there are files, so that cancelling is tried too.
        const bool leaves = dialog->files.empty() || oneIn(2);
        const std::string name = leaves ? "" : anyOf(dialog->files);
        thenDo([=] {
            TestText(name.c_str());
            pressKey(leaves ? VK_ESCAPE : VK_RETURN);
        });
        return leaves ? "leave a dialog for files" : "choose the file " + name;
    }
    // Scripts run at rest alone, and half of an author's turns still go to the mouse and the keys.
    if (isAuthor() && isAtRest() && oneIn(2))
        return planAuthoring();
    std::vector<std::string (*)()> choices;
    const auto scene = size_t(sceneNow());
    for (const auto& event : events)
        choices.insert(choices.end(), size_t(event.weights[scene]), event.plan);
    return anyOf(choices)();
}

// Presses at once instead of planning a step, so it is to be called from within one.
void pressKey(int key)
{
    TestKey(key, true);
    TestKey(key, false);
}

}
