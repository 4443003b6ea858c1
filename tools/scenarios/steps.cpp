// What each step of a case does. The mouse and the keys are native input; script text
// reaches the reader as requests to its main window.

#include "base/model/book.h"
#include "pcode/property.h"
#include "platform/control.h"
#include "platform/input.h"
#include "platform/menu.h"
#include "platform/process.h"
#include "platform/text.h"
#include "runtime/machine/protected.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/menubar.h"
#include "runtime/viewers/menus.h"
#include "tools/scenarios/desktop.h"
#include "tools/scenarios/driver.h"
#include "tools/scenarios/printed.h"
#include "tools/scenarios/user.h"
#include "util/names.h"
#include "util/scramble.h"

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <charconv>
#include <fstream>
#include <sstream>
#include <thread>

using namespace runtime;

namespace scenarios {
namespace {

// Finds the function for a step's word in the table at the end and runs it. The function acts at
// once, or puts actions off with thenDo; the driver takes these one at a time when the reader is
// idle, and begins the next step when none is left. Some steps work in pairs: a script statement
// looks ahead for a "result" or "error" step, and lastResult carries its value over. Checks
// compare two texts with expectEqual, which ends the process when they differ, and a step of an
// unknown form ends it too.
constexpr int unitsPerPixel = 15;
constexpr int longerThanADoubleClick = 600;  // milliseconds

// Reading a step.

[[noreturn]] void notUnderstood(std::string_view text) { fail("not understood: " + std::string(text)); }

// Both are views into the text that was split, so that text must outlive them. What is put off to
// a later idle moment needs copies, as chooseIn makes them.
struct Halves {
    std::string_view before, after;
};

// The first separator counts, and the rest may hold more of them: "a is b is c" at " is " gives
// "a" and "b is c".
std::optional<Halves> splitAt(std::string_view text, std::string_view separator)
{
    const size_t at = text.find(separator);
    if (at == text.npos)
        return std::nullopt;
    return Halves{trimmed(text.substr(0, at)), trimmed(text.substr(at + separator.size()))};
}

Halves halves(std::string_view text, std::string_view separator)
{
    const std::optional<Halves> found = splitAt(text, separator);
    if (!found)
        notUnderstood(text);
    return *found;
}

// "1,2" and the like.
template<size_t count> std::array<int, count> numbersOf(std::string_view text)
{
    // The added comma lets the last number be read like the others: "1,2" becomes "1,2,". Of
    // "1,2,3" read as two numbers "3," is left over, and the step is not understood.
    std::istringstream in{std::string(text) + ","};
    std::array<int, count> numbers{};
    for (int& number : numbers)
        if (char comma = 0; !(in >> number >> comma) || comma != ',')
            notUnderstood(text);
    if (in.peek() != EOF)
        notUnderstood(text);
    return numbers;
}

// Paired by position: the letter behind a backslash in the one is the character at the same place
// in the other. unquoted reads the pairs one way and shown the other, so both must grow together.
constexpr std::string_view escapeLetters = "\"\\rnt", escaped = "\"\\\r\n\t";

// Null unless the whole text is one quoted text. A bare quote inside ends the attempt, which is
// how expression can tell the right arrow from one that is part of a text.
std::optional<std::string> unquoted(std::string_view text)
{
    if (text.size() < 2 || text.front() != '"' || text.back() != '"')
        return std::nullopt;
    std::string result;
    for (size_t at = 1; at < text.size() - 1; at++) {
        if (text[at] == '"')
            return std::nullopt;
        if (text[at] != '\\') {
            result += text[at];
            continue;
        }
        // Two hexadecimal digits give one byte: \x41 is "A". The bound keeps the closing quote
        // from being taken for a digit, and the 3 added below plus the loop's own step pass over
        // all four characters.
        if (uint8_t byte = 0; text[at + 1] == 'x' && at + 4 < text.size()
            && std::from_chars(&text[at + 2], &text[at + 4], byte, 16).ptr == &text[at + 4]) {
            result += char(byte);
            at += 3;
            continue;
        }
        const size_t which = escapeLetters.find(text[++at]);
        // In "a\" the backslash takes the closing quote for itself, so the text has no end and is
        // refused, although a quote is among the letters.
        if (which == escapeLetters.npos || at == text.size() - 1)
            return std::nullopt;
        result += escaped[which];
    }
    return result;
}

std::string textIn(std::string_view quotedText)
{
    const std::optional<std::string> text = unquoted(quotedText);
    if (!text)
        notUnderstood(quotedText);
    return *text;
}

// Comparisons put both sides through this, so that it doesn't matter how a case has written a
// character, and a line break stays visible in the message of a failure.
std::string shown(std::string_view text)
{
    std::string result = "\"";
    for (const char c : text) {
        if (const size_t which = escaped.find(c); which != escaped.npos)
            result += {'\\', escapeLetters[which]};
        else
            result += c;
    }
    return result + '"';
}

// Script text.

// The active window when it is a dialog, else 0.
HWND openDialog() { return GetClassName(GetActiveWindow()) == "#32770" ? GetActiveWindow() : 0; }

// Of a request that the reader hasn't taken, no error tells.
std::string whyItFailed()
{
    return openDialog() || TestLookAtFiles() ? "no script runs for others while a dialog is open" : lastErrorText();
}

// Set by a script statement that a "result" step follows directly; other statements leave the old
// value here.
std::string lastResult;

// The driver counts on before it runs a step, so the next step is the one behind the step under
// way.
bool isFollowedBy(std::string_view word) { return nextStep() && nextStep()->word == word; }

void mustExecute(const std::string& statements)
{
    if (!execute(statements))
        fail("expected no error\ncame     " + whyItFailed());
}

std::string mustEvaluate(const std::string& expression)
{
    const std::optional<std::string> value = evaluate(expression);
    if (!value)
        fail(expression + ": " + whyItFailed());
    return *value;
}

// Replaces the object's whole script, so of several "script" and "watch" steps for one object the
// last one holds.
void setScript(std::string_view object, const std::vector<std::string>& lines)
{
    mustExecute("script of " + std::string(object) + " = " + literalOf(lines));
}

// What follows decides how the statements run: before "result" their result is kept, before
// "error" they must fail, and else they must succeed. Which error it was is left to the "error"
// step; here it is enough that one came.
void statements(const Step& step)
{
    if (isFollowedBy("result")) {
        const std::optional<std::string> result = resultOf(step.rest);
        if (!result)
            fail("expected no error\ncame     " + whyItFailed());
        lastResult = *result;
    } else if (!isFollowedBy("error"))
        mustExecute(step.rest);
    else if (const std::string expected = nextStep()->rest; execute(step.rest))
        fail("expected error " + expected + "\ncame     none");
}

void result(const Step& step) { expectEqual(shown(textIn(step.rest)), shown(lastResult)); }

void error(const Step& step)
{
    // The numbers decide. The texts are put together just for the message.
    if (numbersOf<1>(step.rest)[0] != lastError())
        expectEqual("error " + step.rest, lastError() ? lastErrorText() : "none");
}

void expression(const Step& step)
{
    // Either side may hold an arrow inside quotes.
    for (size_t at = step.rest.find("=>"); at != step.rest.npos; at = step.rest.find("=>", at + 1)) {
        // Each arrow is tried until what follows it is one quoted text or an error. In "a => b" =>
        // "a => b" the first arrow leaves b" => "a => b", which is neither, so the second one
        // splits the step.
        const std::string_view expected = trimmed(std::string_view(step.rest).substr(at + 2));
        const std::optional<std::string> text = unquoted(expected);
        if (!text && !expected.starts_with("error "))
            continue;
        // The error stands in this step itself, so runStep has not seen an "error" step and has
        // not prepared for the box.
        if (!text)
            expectError();
        const std::optional<std::string> value = evaluate(step.rest.substr(0, at));
        // The comparison is left out in one case: an error was expected, no value came, and the
        // number behind "error " is that of the last error.
        if (value || text || numbersOf<1>(expected.substr(6))[0] != lastError())
            expectEqual(text ? shown(*text) : expected, value ? shown(*value) : whyItFailed());
        return;
    }
    notUnderstood(step.rest);
}

void script(const Step& step) { setScript(step.rest, step.block); }

void watch(const Step& step)
{
    const auto [label, rest] = halves(step.rest, " ");
    // The last colon, as the object's name may hold others; the messages hold none.
    const size_t colon = rest.rfind(':');
    if (colon == rest.npos)
        notUnderstood(step.rest);
    std::vector<std::string> handlers;
    std::istringstream messages{std::string(rest.substr(colon + 1))};
    // With the label "p" and the message "enterPage" the handler adds "p.enterPage " to the trail.
    // It forwards the message, so that watching doesn't keep it from whoever else handles it.
    for (std::string message; messages >> message;)
        handlers.push_back(
            Format("to handle %s; put \"%s.%s \" after trail of this book; forward; end", message, label, message));
    setScript(rest.substr(0, colon), handlers);
}

void trail(const Step& step)
{
    expectEqual(shown(trimmed(textIn(step.rest))), shown(trimmed(mustEvaluate("trail of this book"))));
    // Emptied after each look, so that the next "trail" step tells what has come since this one.
    mustExecute("trail of this book = null");
}

// The mouse.

POINT onScreen(int xUnits, int yUnits)
{
    // From page units to pixels of the window: 1500,300 is the pixel 100,20. What remains of a
    // division is dropped.
    POINT point{xUnits / unitsPerPixel, yUnits / unitsPerPixel};
    ClientToScreen(pageWindow(), &point);
    return point;
}

HWND controlOf(std::string_view number)
{
    // Those in a dialog for files are Qt's copies.
    const std::optional<TestFileDialog> files = TestLookAtFiles();
    const HWND control = GetDlgItem(files ? files->added : openDialog(), numbersOf<1>(number)[0]);
    // What the user sees there is the copy, so the control itself has just to exist. In other
    // dialogs it must be visible, as a user couldn't reach it otherwise.
    if (files ? !control : !IsWindowVisible(control))
        fail("no dialog shows a control " + std::string(number));
    return control;
}

// "1120", or "1120 line 2" of a list.
POINT middleOfControl(std::string_view text)
{
    const std::optional<Halves> line = splitAt(text, " line ");
    const HWND control = controlOf(line ? line->before : text);
    RECT r;
    GetClientRect(control, &r);
    if (line)
        SendMessage(control, LB_GETITEMRECT, WPARAM(numbersOf<1>(line->after)[0] - 1), reinterpret_cast<LPARAM>(&r));
    POINT middle{(r.left + r.right) / 2, (r.top + r.bottom) / 2};
    ClientToScreen(control, &middle);
    return middle;
}

POINT placeOf(std::string_view text)
{
    if (text.starts_with("control "))
        return middleOfControl(text.substr(8));
    if (text.starts_with("on ")) {
        // The middle of the object: bounds of 1500,300,3000,600 give 2250,450, which is the pixel
        // 150,30. The bounds come from a script, so this form needs a reader that takes requests.
        const auto [left, top, right, bottom] = numbersOf<4>(mustEvaluate("bounds of " + std::string(text.substr(3))));
        return onScreen((left + right) / 2, (top + bottom) / 2);
    }
    const auto [x, y] = numbersOf<2>(text);
    return onScreen(x, y);
}

// The pointer goes there first; the reader answers each event before the next one comes.
void useMouse(std::string_view where, std::initializer_list<uint32_t> events)
{
    const int held = where.ends_with(" with shift") ? VK_LSHIFT : where.ends_with(" with ctrl") ? VK_LCONTROL : 0;
    const POINT place = placeOf(held ? where.substr(0, where.rfind(" with ")) : where);
    // Without this, two "click" steps at one place would come at the same time and count as a
    // double click. The four events of "doubleclick" follow each other without it, and a "release"
    // alone leaves the clock as it is.
    if (events.size() > 0 && *events.begin() != WM_LBUTTONUP)
        TestClock(longerThanADoubleClick);
    if (held)
        sendKey(held, true);
    // A pointer that is there already gets no second move, which the reader might answer as a new
    // one.
    if (POINT now; GetCursorPos(&now) && now != place)
        sendMouse(WM_MOUSEMOVE, place);
    for (const uint32_t event : events)
        thenDo([=] { sendMouse(event, place); });
    // Put off behind the events, so that the key is still down while the reader handles each of
    // them.
    if (held)
        thenDo([=] { sendKey(held, false); });
}

// The events are part of the type, which makes each kind of click a plain function for the table.
// Without events the pointer just moves.
template<uint32_t... events> void mouse(const Step& step) { useMouse(step.rest, {events...}); }

void wheel(const Step& step)
{
    const auto [where, notches] = halves(step.rest, " by ");
    sendWheel(numbersOf<1>(notches)[0], placeOf(where));
}

// The keyboard.

void pressKey(int key)
{
    sendKey(key, true);
    sendKey(key, false);
}

void key(const Step& step)
{
    // The search minds capitals, so "shift+" isn't found inside "rightShift+".
    constexpr std::pair<std::string_view, int> modifiers[] = {
        {"ctrl+", VK_LCONTROL}, {"alt+", VK_LMENU}, {"shift+", VK_LSHIFT}, {"rightShift+", VK_RSHIFT}};
    std::string name = step.rest;
    std::vector<int> held;
    for (const auto& [prefix, modifier] : modifiers) {
        // Each prefix is cut out wherever it stands, so their order in the step is free, and the
        // bare name of the key is left for the lookup.
        if (const size_t at = name.find(prefix); at != name.npos) {
            name.erase(at, prefix.size());
            held.push_back(modifier);
        }
    }
    const uint32_t number = SymLookupNumber(SYM_KEYS, name.c_str());
    if (!(number & SYM_FOUND))
        notUnderstood(step.rest);
    for (const int modifier : held)
        sendKey(modifier, true);
    pressKey(LOWORD(number));
    // Let go when the reader is idle again: it may ask for the state of these keys while it
    // handles the key itself.
    for (const int modifier : held)
        thenDo([=] { sendKey(modifier, false); });
}

void type(const Step& step)
{
    // Each letter waits for an idle moment of its own, so what one of them sets off is over before
    // the next comes.
    for (const char character : fromUtf8(textIn(step.rest)))
        thenDo([=] { sendLetter(character); });
}

// Menus.

// By its command or as it reads.
bool isNamed(HMENU menu, int position, const std::string& name)
{
    const MenuPlace place{menu, uint32_t(position)};
    const MENUITEMREC* const record = findMenuItemRecord(*GetMenuBar(mainViewer()), place);
    // Capitals don't count in either name. A position without a record has none.
    return record && (lstrcmpi(record->name, name) == 0 || lstrcmpi(MakeMenuItemName(place.caption()), name) == 0);
}

// With the arrow key from the first item on, then Enter.
void chooseIn(HMENU menu, int arrow, const std::string& names)
{
    // Names are parted by blanks, one for each level of the menu, so a name can't hold a blank
    // itself.
    const Halves path = splitAt(names, " ").value_or(Halves{names, ""});
    const std::string name(path.before), rest(path.after);
    int position = 0;
    for (; !isNamed(menu, position, name); position++) {
        if (position >= GetMenuItemCount(menu))
            fail("the menu has no item " + toUtf8(name));
        // The arrow passes over separators, so they get no key press. With a separator at position
        // 2, the item at position 3 is reached with two presses, for positions 0 and 1.
        if (!(MenuPlace{menu, uint32_t(position)}.flags() & MF_SEPARATOR))
            pressKey(arrow);
    }
    pressKey(VK_RETURN);
    // The menu below opens when the reader has handled Enter, so the rest of the path has to wait.
    // There the arrow points down, also when this level was the bar.
    if (!rest.empty())
        thenDo([=] { chooseIn(GetSubMenu(menu, position), VK_DOWN, rest); });
}

void choose(const Step& step)
{
    // Posted and not sent, because an open menu runs a message loop of its own: sending would come
    // back when the menu has closed, before the keys that choose in it could be queued.
    PostMessage(mainFrame(), WM_SYSCOMMAND, SC_KEYMENU, 0);
    thenDo([names = fromUtf8(step.rest)] { chooseIn(GetMenu(mainFrame()), VK_RIGHT, names); });
}

// Dialogs.

void dialog(const Step& step)
{
    if (const std::optional<TestFileDialog> files = TestLookAtFiles())
        return expectEqual(step.rest, shown(files->title));
    // A title is shown in quotes, so a dialog with the title "none" differs from no dialog. The
    // step's text is compared as it stands, and must be written the way shown writes it.
    expectEqual(step.rest, openDialog() ? shown(toUtf8(GetWindowText(openDialog()))) : "none");
}

// The lines of a list, the selected ones in brackets.
std::string textOfControl(HWND control)
{
    if (GetClassName(control) != "ListBox")
        return GetWindowText(control);
    std::string lines;
    for (WPARAM i = 0; LRESULT(i) < SendMessage(control, LB_GETCOUNT, 0, 0); i++) {
        // The length leaves out the closing zero that LB_GETTEXT writes as well; that one falls on
        // the string's own.
        std::string line(size_t(SendMessage(control, LB_GETTEXTLEN, i, 0)), 0);
        SendMessage(control, LB_GETTEXT, i, reinterpret_cast<LPARAM>(line.data()));
        // Three lines with the second selected read "a\n[b]\nc".
        lines += (i > 0 ? "\n" : "") + (SendMessage(control, LB_GETSEL, i, 0) ? '[' + line + ']' : line);
    }
    return lines;
}

void control(const Step& step)
{
    const auto [number, expected] = halves(step.rest, " is ");
    const HWND window = controlOf(number);
    // One ending covers both "enabled" and "disabled", and the next one both "checked" and
    // "unchecked". A quoted text ends with a quote, so it can't be taken for one of them.
    if (expected.ends_with("abled"))
        expectEqual(expected, IsWindowEnabled(window) ? "enabled" : "disabled");
    else if (expected.ends_with("checked"))
        expectEqual(expected, SendMessage(window, BM_GETCHECK, 0, 0) ? "checked" : "unchecked");
    else if (expected == "focused")
        expectEqual(number, std::to_string(GetDlgCtrlID(GetFocus())));
    else
        expectEqual(shown(textIn(expected)), shown(toUtf8(textOfControl(window))));
}

// Of the dialog for files that is open.
void fileDialog(const Step& step)
{
    const std::optional<TestFileDialog> dialog = TestLookAtFiles();
    if (!dialog)
        fail("no dialog for files is open");
    const auto [what, expected] = halves(step.rest, " is ");
    std::string files;
    for (const std::string& file : dialog->files)
        files += (files.empty() ? "" : "\n") + file;
    expectEqual(shown(textIn(expected)), shown(what == "name" ? dialog->name : what == "type" ? dialog->type : files));
}

// Boxes, time, pixels and files.

void answer(const Step& step)
{
    constexpr std::pair<std::string_view, int> buttons[] = {
        {"ok", IDOK}, {"cancel", IDCANCEL}, {"retry", IDRETRY}, {"yes", IDYES}, {"no", IDNO}};
    // The answer is only noted here, so this step stands before the one that brings the box.
    // Several in a row are used up in their order.
    const Halves parts = splitAt(step.rest, " to ").value_or(Halves{step.rest, "\"\""});
    for (const auto& [name, button] : buttons)
        if (name == parts.before)
            return expectBox(button, textIn(parts.after));
    notUnderstood(step.rest);
}

// In slices, so that timers and idle handlers get their turns.
void wait(const Step& step)
{
    constexpr int slice = 10, mostSlices = 6000;
    const int milliseconds = numbersOf<1>(step.rest)[0];
    // A dialog that nobody has asked for hears the user after a rest, which goes by the machine's clock.
    constexpr int longestRest = 1000;
    if (onDesktop() && openDialog())
        std::this_thread::sleep_for(std::chrono::milliseconds(std::min(milliseconds, longestRest)));
    // Long waits get longer slices, to keep their number near the limit: 120000 milliseconds go by
    // in slices of 120000 / 6000 = 20, and short ones in slices of 10.
    const int64_t length = std::max(slice, milliseconds / mostSlices);
    const auto pass = [length, start = GetTickCount(), milliseconds](const auto& again) -> void {
        // Taken from the clock each time, so that a sleep of the reader in between counts as part
        // of the wait. The last slice is cut to what is left: 25 milliseconds pass as 10, 10 and
        // 5.
        const int64_t left = milliseconds - int64_t{GetTickCount() - start};
        if (left <= 0)
            return;
        TestClock(std::min(left, length));
        thenDo([again] { again(again); });
    };
    pass(pass);
}

void pixel(const Step& step)
{
    const auto [place, colour] = halves(step.rest, " is ");
    const auto [xUnits, yUnits] = numbersOf<2>(place);
    const auto [red, green, blue] = numbersOf<3>(colour);
    const TestPicture picture = TestPixels(pageWindow());
    const int x = xUnits / unitsPerPixel, y = yUnits / unitsPerPixel;
    if (x < 0 || y < 0 || x >= picture.width || y >= picture.height)
        fail(Format("the page window has only %d by %d pixels", picture.width, picture.height));
    const uint32_t came = picture.at(x, y);
    // The picture packs red above green above blue: 0xFF8000 reads as 255,128,0. The expected
    // numbers are written anew too, so blanks between them in the step don't matter.
    expectEqual(Format("%d,%d,%d", red, green, blue),
                Format("%d,%d,%d", came >> 16 & 255, came >> 8 & 255, came & 255));
}

// A book's own picture has no number.
void pointer(const Step& step)
{
    // SetCursor gives back the shape it replaces; so the current one is read by taking it away and
    // putting it back.
    const HCURSOR shape = SetCursor(0);
    SetCursor(shape);
    constexpr int last = int(CursorCode::Hand);
    int number = int(CursorCode::Arrow);
    // The shapes are tried by number, and the first that matches counts. Going past the last means
    // that none did.
    while (number <= last && LoadCursorByCode(mainViewer(), CursorCode(number)) != shape)
        number++;
    expectEqual(step.rest, number > last ? "is a picture" : "is " + std::to_string(number));
}

void screenshot(const Step& step)
{
    // The current folder is the case's own and is removed at its end, so the picture goes to where
    // the runner was started.
    const std::filesystem::path path = std::filesystem::path(std::getenv(startFolderVariable)) / step.rest;
    if (!TestWritePicture(TestScreenPixels(openDialog() ? openDialog() : mainFrame()), path))
        fail("can't write " + path.string());
}

void file(const Step& step)
{
    const auto [name, text] = halves(step.rest, " holds ");
    std::ifstream in(std::string(name), std::ios::binary);
    if (!in)
        fail("there is no file " + std::string(name));
    expectEqual(shown(textIn(text)), shown(toUtf8(std::string(std::istreambuf_iterator<char>(in), {}))));
}

void writeFile(const Step& step)
{
    const auto [name, text] = halves(step.rest, " with ");
    // The bytes go out just as the step gives them, with \x for those that are no letters. An
    // older file of that name is replaced.
    if (!(std::ofstream(std::string(name), std::ios::binary) << textIn(text)))
        fail("can't write " + std::string(name));
}

// What the printer "PDF" has made, as poppler's programs read it back.
void printed(const Step& step)
{
    // The forms are "pixel 1,10,20 is 0,0,0", "words" or "sheet 2" with an expression, a quoted
    // word with "at" and its edges, and else the summary, such as "2 sheets of 595,842".
    const auto [what, rest] = splitAt(step.rest, " ").value_or(Halves{step.rest, ""});
    if (what == "pixel") {
        const auto [place, colour] = halves(rest, " is ");
        const auto [sheet, x, y] = numbersOf<3>(place);
        expectEqual(colour, printedPixel(sheet, x, y));
    } else if (what == "words" || what == "sheet") {
        const auto [sheet, expression] = what == "sheet" ? halves(rest, " ") : Halves{"0", rest};
        // Line breaks and runs of blanks count as one blank on both sides, since the printer
        // breaks lines where they fit.
        expectEqual(wordsOf(evaluate(expression).value_or("an error")), printedWords(numbersOf<1>(sheet)[0]));
    } else if (const std::optional<Halves> word = splitAt(step.rest, " at ")) {
        expectEqual(word->after, printedPlace(textIn(word->before)));
    } else {
        expectEqual(step.rest, printedSheets());
    }
}

// What other programs do on the same desktop. The reader goes on meanwhile, as they may need it.
void outside(const Step& step)
{
    if (!onDesktop())
        fail("needs a desktop: " + step.rest);
    // Several cases run beside this one, and an idle reader that only looks takes a processor from them.
    static constexpr std::chrono::milliseconds betweenLooks(10), betweenTries(50);
    constexpr int mostTries = 500;
    const auto start = [command = step.rest] {
        // The redirection holds for the whole command, so what it prints stays out of the log of
        // the case.
        std::string shell = "sh", option = "-c", text = "exec >/dev/null 2>&1; " + command;
        char* const arguments[] = {shell.data(), option.data(), text.data(), nullptr};
        pid_t program = -1;
        posix_spawn(&program, "/bin/sh", nullptr, nullptr, arguments, environ);
        return program;
    };
    // Looks once and returns to the reader's message loop, with the next look put off. A program
    // that ends with 0 finishes the step; any other end starts it again, since what it looks for
    // may come later. The count is of starts and not of looks: with 500 of them and the rests
    // between, it gives up after 25 seconds at the earliest.
    const auto await = [start, command = step.rest](const auto& again, pid_t program, int tries) -> void {
        std::this_thread::sleep_for(betweenLooks);
        int how = 0;
        if (waitpid(program, &how, WNOHANG) == 0)
            return thenDo([=] { again(again, program, tries); });
        if (how == 0)
            return;
        if (tries == mostTries)
            fail("fails again and again: " + command);
        std::this_thread::sleep_for(betweenTries);
        thenDo([=] { again(again, start(), tries + 1); });
    };
    await(await, start(), 1);
}

void disk(const Step& step) { TestFullDisk(step.rest == "full" ? 0 : -1); }

// No script can set one.
void password(const Step& step)
{
    const auto [kind, text] = halves(step.rest, " is ");
    const PasswordKind which = kind == "open" ? PasswordKind::Open
        : kind == "save"                      ? PasswordKind::Save
                                              : PasswordKind::Author;
    if (!storeSet(mainViewer().bookRef, Property::Password, which, ScramblePassword(fromUtf8(textIn(text))).c_str()))
        fail(lastErrorText());
}

// The desktop asks whether the session may end, and ends it if so, unless the user calls that off elsewhere.
void logout(const Step& step)
{
    // A reader that answers 0 objects to the end, and hears no more of it. After "called off" it
    // gets the second message with 0, which says that the session goes on.
    if (SendMessage(mainFrame(), WM_QUERYENDSESSION, 0, 0))
        SendMessage(mainFrame(), WM_ENDSESSION, step.rest != "called off", 0);
}

void reopen(const Step&)
{
    state.changesDb = false;
    // From now on idle moments begin no further step; after fifty of them the case fails.
    expectExit();
    mustExecute("send exit");
}

void beside(const Step& step)
{
    const std::string_view text = step.rest;
    // Asking also clears the note, so a reader that opened beside counts for one such step.
    expectEqual(shown(textIn(text)), shown(takeReaderBeside()));
}

// The word in a case and the function that gets the step. The search takes the first match, so a
// word should stand here once.
constexpr std::pair<std::string_view, void (*)(const Step&)> steps[] = {
    {">", statements},
    {"result", result},
    {"error", error},
    {"expr", expression},
    {"script", script},
    {"watch", watch},
    {"trail", trail},
    {"move", mouse<>},
    {"press", mouse<WM_LBUTTONDOWN>},
    {"release", mouse<WM_LBUTTONUP>},
    {"click", mouse<WM_LBUTTONDOWN, WM_LBUTTONUP>},
    {"doubleclick", mouse<WM_LBUTTONDOWN, WM_LBUTTONUP, WM_LBUTTONDOWN, WM_LBUTTONUP>},
    {"rightclick", mouse<WM_RBUTTONDOWN, WM_RBUTTONUP>},
    {"wheel", wheel},
    {"key", key},
    {"type", type},
    {"choose", choose},
    {"dialog", dialog},
    {"control", control},
    {"choice", fileDialog},
    {"answer", answer},
    {"wait", wait},
    {"pixel", pixel},
    {"pointer", pointer},
    {"screenshot", screenshot},
    {"file", file},
    {"write", writeFile},
    {"printed", printed},
    {"outside", outside},
    {"disk", disk},
    {"password", password},
    {"logout", logout},
    {"reopen", reopen},
    {"beside", beside},
};

}

void runStep(const Step& step)
{
    // Before the step runs, as the box of the error may come while it does. This also sets the
    // error number back to 0, so that an older error isn't taken for the expected one.
    if (isFollowedBy("error"))
        expectError();
    for (const auto& [word, run] : steps)
        if (word == step.word)
            return run(step);
    notUnderstood(step.word + " " + step.rest);
}

}
