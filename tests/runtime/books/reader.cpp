// What no script can reach, in a reader that runs: dialogs, and requests as other programs
// send them. A process has one reader, so all of it happens at its first idle moment.

#include "base/books/check.h"
#include "base/display/resourcerequests.h"
#include "base/model/arguments.h"
#include "base/model/client.h"
#include "base/model/loaded.h"
#include "base/model/picture.h"
#include "base/model/resourcedata.h"
#include "base/store/sources.h"
#include "base/tables/notice.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "base/value/typecodes.h"
#include "common/globalblock.h"
#include "common/guards.h"
#include "common/records.h"
#include "launch/start/program.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "platform/draw.h"
#include "platform/file.h"
#include "platform/input.h"
#include "platform/module.h"
#include "platform/test.h"
#include "runtime/books/graphicimport.h"
#include "runtime/books/mediapaths.h"
#include "runtime/dialogs/authordialogs.h"
#include "runtime/machine/bridge.h"
#include "runtime/programs/remotecontrol.h"
#include "runtime/programs/scriptrequests.h"
#include "runtime/resourcedialogs/resourcedialogs.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/modaldialogs.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/notices.h"
#include "runtime/viewers/viewerprops.h"
#include "runtime/viewers/windowprocs.h"
#include "util/config.h"
#include "util/help.h"
#include "util/language.h"
#include "util/scriptdialogs.h"

#include <doctest/doctest.h>

#include <fstream>

using namespace runtime;
using namespace std::literals;

namespace {

// While a dialog runs, its template's number is also the help context, which nestingDialog checks.
constexpr uint16_t anyTemplate = 10540;

// Filled by takeReply, and cleared by checkRequests before each request.
std::string reply;

// The result of an evaluation comes back as a message of its own, while the asker's SendMessage is
// still waiting. The data is looked at only after the message is known to be WM_COPYDATA, since
// lParam is no pointer in others.
LRESULT takeReply(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (const auto* data = pointerIn<const COPYDATASTRUCT>(lParam);
        message == WM_COPYDATA && data->dwData == CopyDataResult)
        reply.assign(static_cast<const char*>(data->lpData), data->cbData);
    return DefWindowProc(window, message, wParam, lParam);
}

// Sends requests as another program would. Four bytes lead each of them; an evaluation has two
// more for the kind of result, low byte first, and then comes the text with its NUL. A malformed
// request must be answered with 0 and run nothing.
void checkRequests()
{
    const WNDCLASS description{.lpfnWndProc = takeReply, .lpszClassName = "Asker"};
    RegisterClass(&description);
    const HWND asker = CreateWindowEx(0, "Asker", "", WS_POPUP, 0, 0, 0, 0, 0, 0, 0, nullptr);
    const struct {
        CopyDataKind kind;
        std::string_view bytes;
        bool secure;
        LRESULT answer;
        std::string_view reply;
    } cases[] = {
        {CopyDataExecute, "\0\0\0\0send newPage\0"sv, false, 1, ""},
        {CopyDataExecute, "\0\0\0\0get 1\0"sv, true, 1, ""},        // from our own process
        {CopyDataExecute, "\0\0\0\0send newPage"sv, false, 0, ""},  // no NUL
        {CopyDataExecute, "\0\0"sv, false, 0, ""},
        {CopyDataExecute, "\0\0\0\0end end\0"sv, false, 0, ""},
        {CopyDataEvaluate,
         "\0\0\0\0\2\0"
         "0 - 2\0"sv,
         false, 1, "\xFE\xFF"},
        {CopyDataEvaluate,
         "\0\0\0\0\1\0"
         "256\0"sv,
         false, 0, ""},  // no byte
        {CopyDataEvaluate,
         "\0\0\0\0\x08\0"
         "\"1,2\"\0"sv,
         false, 0, ""},
        {CopyDataEvaluate,
         "\0\0\0\0\x09\0"
         "1 & \"a\"\0"sv,
         false, 1, "1a"},
    };
    for (const auto& c : cases) {
        CAPTURE(&c - cases);
        // Holds only for this turn of the loop, so each case begins with the reader's own setting.
        const Replaced secure(environment.secureMode, c.secure);
        const COPYDATASTRUCT data{c.kind, uint32_t(c.bytes.size()), c.bytes.data()};
        reply.clear();
        CHECK(SendMessage(mainViewer().hwndFrame, WM_COPYDATA, asker, toArg(&data)) == c.answer);
        // Compared as C strings, so a NUL at the end of the reply doesn't count. For 0 - 2 as a
        // 16-bit number the bytes are FE FF, the low one first.
        CHECK(reply.c_str() == c.reply);
        CHECK(environment.severity == 0);
    }
    // Only the well-formed "send newPage" may have added a page. Had the one without a NUL run as
    // well, the index would be higher.
    CHECK(mainViewer().pageIndex == 1);
    DestroyWindow(asker);
}

// Evaluates an expression in the reader and gives its value as text. It is empty when the
// evaluation fails, which some checks rely on.
std::string valueOf(const char* expression) { return OleRemoteGetCallback(expression); }

void checkLinkedLibrary()
{
    const std::string link =
        "linkDLL \"VLTESTMODULE\"; DOUBLE half = 7(DOUBLE); INT run = Execute(DWORD, STRING); end; ";
    const std::string window = std::to_string(mainViewer().hwndFrame);
    const auto execute = [](const std::string& text) { return RunExecuteRequest(0, text.c_str()); };
    // Links are counted: after linking twice and unlinking once, half can still be called in the
    // next request. The second unlink, made from inside run, is the one that lets the library go.
    REQUIRE(execute(link + link + "system seen; seen = half(5)"));
    CHECK(valueOf("half(5)") == "2.5");
    CHECK(execute("unlinkDLL \"VLTESTMODULE\"; get half(1)"));

    // The library goes while its function runs.
    CHECK(execute("system seen; seen = run(" + window
                  + ", \"unlinkDLL \"\"VLTESTMODULE\"\"\") + 1; name of this page = seen"));
    // The inner request returned 1, and the script added 1 to it. So the call came back properly
    // although its library was unlinked on the way.
    CHECK(valueOf("name of this page") == "2");
    CHECK(GetModuleHandle("VLTESTMODULE") == 0);
    CHECK(valueOf("half(5)") == "");

    // With this flag set, linking has to fail and must not load the library either.
    const Replaced guests(environment.isGuests, true);
    CHECK(!execute(link));
    CHECK(GetModuleHandle("VLTESTMODULE") == 0);
}

// Only books of long ago call these routines.
void checkClassicTranslation()
{
    // The window leaves traces of what reaches it: WM_USER + 7 answers with a number made of both
    // parameters, and WM_KEYUP adds "window " to the trail.
    const WNDCLASS description{
        .lpfnWndProc = [](HWND window, uint32_t message, WPARAM wParam, LPARAM lParam) -> LRESULT {
            if (message == WM_USER + 7)
                return LRESULT(10 * wParam + LOWORD(lParam));
            if (message != WM_KEYUP)
                return DefWindowProc(window, message, wParam, lParam);
            return RunExecuteRequest(0, "put \"window \" after trail of this book");
        },
        .lpszClassName = "Classic"};
    RegisterClass(&description);
    const HWND window = CreateWindowEx(0, "Classic", "", WS_POPUP, 0, 0, 0, 0, 0, 0, 0, nullptr);
    // Calls a routine as compiled scripts do, through the table of routines and with its arguments
    // as 32-bit words. The words last only for the call.
    const auto call = [](pcode::Routine routine, std::initializer_list<uint32_t> words) {
        pcode::RoutineCall arguments{words.begin()};
        pcode::routineFunctions[size_t(routine)](arguments);
    };
    // Handler a writes what it was given and answers 7. Handler b passes the message on to the
    // window and then removes all translations.
    REQUIRE(
        RunExecuteRequest(0,
                          "script of this page = \"to get a w, m, k, l, h, p; put k && h && p & space after trail of "
                          "this book; return 7; end; to handle b; forward; untranslateAllWindowMessages; end\""));
    // The trail shows the order: mode 0 runs the script and then the window, mode 1 the window
    // first, and mode 2 the script alone. The lParam of 2 and 0xFFFF appears both as its high
    // word, 65535, and as the signed point 2,-1.
    const struct {
        char handler;
        uint32_t kind, mode;
        LRESULT answer;
        const char* trail;
    } cases[] = {
        {'a', 2, 0, 7, "5 65535 2,-1 window "},
        {'a', 2, 1, 7, "window 5 65535 2,-1 "},
        {'a', 2, 2, 7, "5 65535 2,-1 "},
        {'b', 10, 3, 0, "window "},
    };
    // The block is zeroed, so the second byte ends a name of one letter, and the loop need only
    // replace the first.
    const GlobalBlock name(GlobalAlloc(GHND, 2));
    for (const auto& c : cases) {
        CAPTURE(c.mode);
        name.bytes()[0] = std::byte(c.handler);
        RunExecuteRequest(0, "clear trail of this book");
        // The next call has no argument for the window, so it must be chosen right before.
        call(pcode::Routine::SelectTranslatedWindow, {window});
        call(pcode::Routine::TranslateMessageClassic,
             {emptyValue.word, WM_KEYUP, AddrOf(name.bytes().data()), c.kind, c.mode});
        CHECK(SendMessage(window, WM_KEYUP, 5, MAKELONG(2, 0xFFFF)) == c.answer);
        CHECK(valueOf("trail of this book") == c.trail);
    }
    // Handler b, which ran last, removed every translation, so the window must have its own
    // procedure back.
    CHECK(GetWindowLong(window, GWL_WNDPROC) == reinterpret_cast<intptr_t>(description.lpfnWndProc));

    // The main frame runs a handler when it is asked to, until the translation is removed.
    name.bytes()[0] = std::byte('a');
    call(pcode::Routine::SelectTranslatedWindow, {window});
    call(pcode::Routine::TranslateMessageClassic, {emptyValue.word, WM_KEYUP, AddrOf(name.bytes().data()), 2, 2});
    const MSG asked{window, WM_KEYUP, 5, 0, 0, {}};
    CHECK(SendMessage(state.mainFrame, ShellTranslated, 0, toArg(&asked)) == 7);
    call(pcode::Routine::UntranslateMessageClassic, {window, WM_KEYUP});
    CHECK(SendMessage(state.mainFrame, ShellTranslated, 0, toArg(&asked)) == 0);

    // Of a message that only its window knows, a script changes what has come as a number.
    REQUIRE(
        RunExecuteRequest(0,
                          Format("script of this page = \"to get c w, m, k, p; k = 8; p = 9; forward; return it; end\";"
                                 "translateWindowMessage for %u; on 1031 get c return LONG; end",
                                 window)
                              .c_str()));
    // The script changed both parameters before passing them on: 10 * 8 + 9 = 89. Message 1031 in
    // the script is WM_USER + 7.
    CHECK(SendMessage(window, WM_USER + 7, 1, 2) == 89);
    const MSG own{window, WM_USER + 7, 1, 0, 0, {}};
    // 80 is 10 * 8 + 0: the wParam was replaced, while an lParam of 0 stayed as it was.
    CHECK(SendMessage(state.mainFrame, ShellTranslated32, 0, toArg(&own)) == 80);
    // An lParam that doesn't fit in 32 bits reaches the window with nothing changed: 10 * 1 plus
    // its low word, which is 0.
    CHECK(SendMessage(window, WM_USER + 7, 1, LPARAM{1} << 40) == 10);
    DestroyWindow(window);
}

// A value is stored as plain text even with a semicolon in it, but a name must be a single
// expression. Names that bring a further statement, a line break or a comment have to change
// nothing.
void checkRemoteControl()
{
    OleRemoteSetCallback("name of this page", "a; b");
    CHECK(valueOf("name of this page") == "a; b");
    TestAnswers before = TestAnswer([](const TestQuestion&) { return IDOK; });
    for (const char* const name :
         {"x to 1; set name of this page", "x to 1\r\nset name of this page", "name of this page to 1 --"})
        OleRemoteSetCallback(name, "c");
    {
        // Commands from outside have no effect while this flag is set, so the name is still the
        // first one below.
        const Replaced guests(environment.isGuests, true);
        OleRemoteCommandCallback("name of this page = \"d\"");
    }
    TestAnswer(std::move(before));
    CHECK(valueOf("name of this page") == "a; b");
    CHECK(environment.severity == 0);
}

void checkScriptRequests()
{
    const VALUE page = mainViewer().pageRef;
    REQUIRE(CompileAndSetScript(page, "to handle event; name of self = argList; end"));
    // Arguments are passed as pointers, with a parallel table that says what each points to. The
    // point has its y in the high word, so 5 << 16 | 3 is read as 3,5.
    const int16_t small = -3;
    const uint32_t point = 5 << 16 | 3, yes = 0xFFFF;
    const double real = 1.5;
    const void* arguments[] = {&small, &point, &yes, &real, "text"};
    VLXARGINFO types[] = {{TypeCode::Int}, {KindPoint}, {TypeCode::Logical}, {KindDouble}, {KindString}};
    const auto statusOfRequest = [&] {
        STATUS status = 0;
        const ScriptRequest request{"event", 0, MessageHandle, arguments, types, page, &status};
        RunScriptRequest(&request, &mainViewer());
        return Status(status);
    };
    // More than may nest: none of them leaves anything behind.
    types[0].type = 201;
    for (int n = 0; n < 11; n++)
        CHECK(statusOfRequest() == Status::WrongKind);
    types[0].type = TypeCode::Int;
    // The same request works once its kinds are right, so the eleven refused ones did not use up
    // the nesting.
    CHECK(statusOfRequest() == Status::Ok);
    CHECK(valueOf("name of this page") == "-3,3,5,true,1.5,text");
    // A missing argument is reported as a failure and not read.
    arguments[1] = nullptr;
    CHECK(statusOfRequest() == Status::Failed);
}

// The user acts when the next dialog is open.
void whenDialogOpens(std::function<void(HWND)> user)
{
    // The timer's callback can't capture anything, so the action waits in a static variable, one
    // at a time. Call this before opening the dialog: the timer's message is handled by the
    // dialog's own loop, when it is the active window.
    static std::function<void(HWND)> pending;
    pending = std::move(user);
    SetTimer(0, 0, 0, [](HWND, uint32_t, uintptr_t timer, uint32_t) {
        // The timer is stopped first, because the action may run messages itself and would
        // otherwise be started again.
        KillTimer(0, timer);
        pending(GetActiveWindow());
    });
}

void click(HWND dialog, int button) { SendDlgItemMessage(dialog, button, BM_CLICK, 0, 0); }

// Whether the old script still has its source text, from which it could be compiled again.
enum class Text { Kept, Removed };

// The page gets a script of an older version that answers 42, as its own or as the shared one "s".
void giveOldScript(bool shared, Text text)
{
    const VALUE page = mainViewer().pageRef;
    REQUIRE(CompileAndSetScript(page, "to get answer; return 42; end"));
    SCRIPTDATA script;
    REQUIRE(ReadObjectScriptData(page, &script));
    // The compiled script begins with its version. Overwriting only that makes it an old one, and
    // the rest still fits the text.
    storeNumber<uint16_t>(LockedGlobal(script.compiled).bytes().data(), 567);
    if (text == Text::Removed) {
        // The handle is set to 0 as the text is freed, so that freeScriptData below doesn't free
        // it again.
        GlobalFree(std::exchange(script.source, 0));
        script.sourceSize = 0;
    }
    if (shared) {
        // The page's own script is taken away, so that only the shared one can answer.
        REQUIRE(RunExecuteRequest(0, "script of this page = null; sharedScript of this page = sharedScript \"s\""));
        RESREF resource;
        REQUIRE(getProperty(0, page, Property::SharedScript, &resource));
        REQUIRE(sendRequest(requestAbout(resource, ResourceRequest::Edit, 0, 0, toArg(&script))));
    } else {
        REQUIRE(SetObjectScriptData(page, &script) == ScriptStored::Done);
    }
    freeScriptData(&script);
}

// A script of an older version is compiled again when a message meets it. One without a text can only go.
void checkRecompiling()
{
    constexpr int remove = 5006, goOn = 5007, reason = 5008;
    const std::string path = std::getenv("VELLUMIA_HOME") + "/shared.txt"s;
    // The stream is a temporary, so the file is complete and closed before the import reads it.
    std::ofstream(path) << "to handle nothing; end";
    REQUIRE(RunExecuteRequest(0, ("import sharedScript resource \"" + path + "\" as \"s\"").c_str()));
    // The book answers 1 when the page has no script to answer, which shows below that the page's
    // script is gone.
    REQUIRE(CompileAndSetScript(mainViewer().bookRef, "to get answer; return 1; end"));
    for (const bool shared : {false, true}) {
        CAPTURE(shared);
        giveOldScript(shared, Text::Kept);
        CHECK(valueOf("answer()") == "42");

        giveOldScript(shared, Text::Removed);
        // Going on must be tried first: it gives no value and keeps the script, so the dialog
        // comes again. After removal the message passes on to the book.
        for (const int button : {goOn, remove}) {
            whenDialogOpens([button](HWND dialog) {
                CHECK(GetDlgItemText(dialog, reason).starts_with("Cannot access script"));
                click(dialog, button);
            });
            CHECK(valueOf("answer()") == (button == remove ? "1" : ""));
        }
        // No dialog is prepared here, as the script is gone and none may come.
        CHECK(valueOf("answer()") == "1");
    }
}

// With Ctrl held as the box of a script error closes.
void checkExpandedError()
{
    constexpr int why = 5000, where = 5001, close = 5005;
    const std::string longName(32, 'W');
    // The failing handler stands on the third line of the script, after a line for another handler
    // and an empty one; hence the 3. The first case needs the shared script "s" that
    // checkRecompiling imported and gave to the page.
    const struct {
        std::string holder, pageName, handler, place;
    } cases[] = {
        {"sharedScript \"s\"", "p", "fail", "3 - fail in Page \"p\""},
        {"this page", "p", "failToo", "3 - failToo in Page \"p\""},
        {"this page", longName, "fail", "W...\""},
    };
    // Presses Ctrl while the message box is being answered, which makes the fuller dialog follow.
    TestAnswers before = TestAnswer([](const TestQuestion&) { return TestKey(VK_CONTROL, true), IDOK; });
    for (const auto& c : cases) {
        CAPTURE(c.place);
        const std::string setUp = "name of this page = \"" + c.pageName + "\"; script of " + c.holder
            + " = \"to handle a; end\" & CRLF & CRLF & \"to handle " + c.handler + "; get 1 / self; end\"";
        REQUIRE(RunExecuteRequest(0, setUp.c_str()));
        std::string shown;
        whenDialogOpens([&](HWND dialog) {
            CHECK(GetDlgItemText(dialog, why).starts_with("Not a number"));
            shown = GetDlgItemText(dialog, where);
            // Ctrl is let go before the dialog closes, so that it isn't still held in the next
            // case.
            TestKey(VK_CONTROL, false);
            click(dialog, close);
        });
        // The dialog runs inside this call, so the text it showed has been copied when the call
        // returns.
        CHECK(!RunExecuteRequest(0, ("send " + c.handler).c_str()));
        CHECK_MESSAGE(shown.ends_with(c.place), shown);
    }
    TestAnswer(std::move(before));
}

void checkDamagedPrintSettings()
{
    // Stores blocks filled with one byte value and expects the same usable settings from both. The
    // list of fields has no NUL in its 100 characters, and only the first 32 are taken as a name.
    const VALUE book = mainViewer().bookRef;
    const std::string fields(100, 'x');  // no end, and a name without one
    for (const char filling : {'\0', '\xFF'}) {
        const std::string block(114, filling);
        REQUIRE(storeSet(book, Property::PrintSettings, block.data(), block.size()));
        REQUIRE(storeSet(book, Property::PrintCondition, "true", 4));
        REQUIRE(storeSet(book, Property::ReportFields, fields.data(), fields.size()));
        CHECK(valueOf("printerArrangement && printerGroupsAcross && printerStyle && printerScaling")
              == "1,1 1 pages custom");
        CHECK(valueOf("printerConditions && printerFields") == "true " + fields.substr(0, 32));
    }
    // Checked after the loop, so these are the values for a block full of 0xFF. They are in page
    // units: margins of 1440 are one inch.
    CHECK(valueOf("printerMargins && printerGutters && printerLabelWidth") == "1440,1440,1440,1440 360,360 2160");
}

// The store's classes send none of these, but those of extensions may.
void checkNoticesOfExtensions()
{
    // Hands a notice straight to the reader's procedure, with the main viewer's client window as
    // its target.
    const auto notify = [](Notice notice, const void* argument) {
        const NoticeBlock block{0, mainViewer().hwndClient};
        return ZarandNotifyProc(notice, toArg(argument), &block);
    };
    REQUIRE(RunExecuteRequest(0, "draw rectangle from 0,0 to 90,90"));
    ObjectBounds request{{150, 300, 450, 900}, ObjectClass::Rectangle, 0};
    CHECK(notify(Notice::SetObjectBounds, &request) == 1);
    CHECK(valueOf("bounds of rectangle id 0") == "150,300,450,900");
    // No object has this id, so the notice must be answered with 0.
    request.id = 7;
    CHECK(notify(Notice::SetObjectBounds, &request) == 0);
}

// The page's real procedure, to which notePaints passes each message on; checkPaintingUnderLock
// puts it back.
WNDPROC pageWindowProc;
std::vector<RECT> painted;

LRESULT notePaints(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    // Only paints with the screen unlocked are noted. The area has to be read before the real
    // procedure paints, because painting empties it.
    if (message == WM_PAINT && !mainViewer().lockScreen)
        GetUpdateRect(window, &painted.emplace_back(), false);
    return pageWindowProc(window, message, wParam, lParam);
}

void checkPaintingUnderLock()
{
    VIEWER& viewer = mainViewer();
    // Settles paints that are still waiting, so that they aren't counted with those of the test.
    UpdateWindow(viewer.hwndClient);
    pageWindowProc = WNDPROC(SetWindowLong(viewer.hwndClient, GWL_WNDPROC, ARG(notePaints)));
    ViewerLockScreen(viewer, ScreenLock::ByScript);
    for (const RECT area : {RECT{10, 20, 30, 40}, RECT{50, 5, 60, 25}}) {
        InvalidateRect(viewer.hwndClient, &area, false);
        UpdateWindow(viewer.hwndClient);
    }
    ViewerUnlockScreen(viewer);
    SetWindowLong(viewer.hwndClient, GWL_WNDPROC, ARG(pageWindowProc));
    // The two areas come as one paint when the lock ends, over the smallest rectangle around both:
    // left and top are the smaller values, 10 and 5, right and bottom the larger, 60 and 40.
    CHECK((painted == std::vector<RECT>{{10, 5, 60, 40}}));
}

void checkMagnifiedPainting()
{
    // Compares two pictures of the same corner. At magnification 1 each pixel is read twice in
    // both directions, at 2 each once, so both lists have 60 * 60 entries and must be equal.
    constexpr int side = 60;
    const auto shown = [](const std::string& power, int step) {
        REQUIRE(RunExecuteRequest(
            0, ("magnification of mainWindow = " + power + "; pageScroll of mainWindow = 150,75").c_str()));
        // The change only marks the window for painting; it must be painted before its pixels are
        // read.
        UpdateWindow(mainViewer().hwndClient);
        const HDC context = GetDC(mainViewer().hwndClient);
        std::vector<COLORREF> pixels;
        for (int y = 0; y < side; y++)
            for (int x = 0; x < side; x++)
                pixels.push_back(GetPixel(context, x / step, y / step));
        ReleaseDC(mainViewer().hwndClient, context);
        return pixels;
    };
    REQUIRE(RunExecuteRequest(0,
                              "draw ellipse from 200,100 to 560,480; rgbFill of selection = 0,0,255; "
                              "clientSize of mainWindow = 3000,3000"));
    const std::vector<COLORREF> doubled = shown("1", 2);
    // Without some blue from the ellipse, two empty pictures would pass as equal.
    CHECK(std::ranges::count(doubled, RGB(0, 0, 255)) > 0);
    CHECK(shown("2", 1) == doubled);
}

void checkDeactivation()
{
    // Deactivating hides only the viewer that allows it. The one made last, with hideOnDeactivate
    // false, is item 1 and stays; the other goes and must come back on activation.
    const auto activate = [](bool active) { SendMessage(mainViewer().hwndFrame, ShellActivated, active, 0); };
    REQUIRE(RunExecuteRequest(0, "new viewer; show it; new viewer; hideOnDeactivate of it = false; show it"));
    const char* const visible = "visible of item 1 of sysOpenWindows && visible of item 2 of sysOpenWindows";
    activate(false);
    CHECK(valueOf(visible) == "true false");
    activate(true);
    CHECK(valueOf(visible) == "true true");
}

// With a depth above 0 it opens one more of its kind.
intptr_t nestingDialog(HWND dialog, uint32_t message, WPARAM, LPARAM depth)
{
    // The work is posted and not done here, so that it runs in the dialog's own loop once the
    // dialog is open.
    if (message == WM_INITDIALOG)
        PostMessage(dialog, WM_USER + 100, 0, depth);
    if (message != WM_USER + 100)
        return message == WM_INITDIALOG;
    HelpContext help;
    CxtHelpGetContext(&help);
    CHECK(help.word == anyTemplate);
    // The inner dialog gets depth 0 and so ends with 10 + 0; the outer one ends with 11.
    if (depth > 0)
        CHECK(RuntimeDialogBox(dialog, nestingDialog, 0, anyTemplate, GetRuntimeLocalizedDLL(), depth - 1) == 10);
    // Closing the inner dialog must enable this one again, but not yet the main frame, which has
    // to wait for the outermost.
    CHECK(IsWindowEnabled(dialog));
    CHECK_FALSE(IsWindowEnabled(mainViewer().hwndFrame));
    // Requests from outside are refused while a dialog is open.
    CHECK(RunExecuteRequest(0, "send newPage") == 0);
    EndDialog(dialog, 10 + depth);
    return 1;
}

void checkDialogs()
{
    const HWND frame = mainViewer().hwndFrame, focus = GetFocus();
    // Sets a context that the dialogs replace while they run, to see below that it comes back.
    CxtHelpSetContext(7, 8);
    CHECK(RuntimeDialogBox(0, nestingDialog, 0, anyTemplate, GetRuntimeLocalizedDLL(), 1) == 11);
    // This template doesn't exist. The call must return 0 and leave the frame enabled, as the
    // checks below confirm.
    CHECK(RuntimeDialogBox(frame, nestingDialog, 0, 1, GetRuntimeLocalizedDLL(), 0) == 0);
    HelpContext help;
    CxtHelpGetContext(&help);
    CHECK(help.word == 8);
    CHECK(IsWindowEnabled(frame));
    CHECK(GetFocus() == focus);
}

// Runs a dialog whose procedure only authors use.
uint16_t runAuthorDialog(DLGPROC procedure, uint16_t number, void* data, std::function<void(HWND)> user)
{
    // The action is prepared first, since the next call returns only when the dialog has been
    // closed.
    whenDialogOpens(std::move(user));
    return RuntimeDialogBox(0, procedure, 0, number, GetRuntimeLocalizedDLL(), toArg(data));
}

void checkCacheFileOptions()
{
    constexpr int permanent = 103, extended = 107, minimalSize = 108, showSizes = 111;
    CHECK(runAuthorDialog(CacheFileOptionsDialogProc, 764, nullptr, [](HWND dialog) {
        CHECK(!IsWindowEnabled(GetDlgItem(dialog, showSizes)));
        // The order counts: the button for the sizes is disabled until a permanent file has been
        // chosen.
        for (const int button : {permanent, extended, showSizes})
            click(dialog, button);
        CHECK(GetDlgItemText(dialog, minimalSize).ends_with("K)"));
        click(dialog, IDOK);
    }));
    CHECK(valueOf("buildCacheFile of this book && cacheFileType of this book") == "permanent extended");

    const HWND status = CreateDialogParam(GetRuntimeLocalizedDLL(), 765, 0, OptimizedSaveStatusDialogProc, 0);
    SendMessage(status, SAVE_TELLS_PATH, 0,
                toArg("C:\\a\\rather\\long\\way\\down\\to\\where\\the\\books\\are\\kept\\a.vlk"));
    CHECK(GetDlgItemText(status, 101).find("...") != std::string::npos);
    SaveProgress progress{.percent = 42};
    // Cancelling doesn't close the dialog. It is passed back in the next report of progress, so
    // the click must come before that message.
    click(status, IDCANCEL);
    SendMessage(status, SAVE_TELLS_PROGRESS, 0, toArg(&progress));
    CHECK((progress.cancelled && GetDlgItemText(status, 115) == "42"));
    DestroyWindow(status);
}

void checkSaveForDisc()
{
    constexpr int optimize = 100, options = 101, bits32 = 103;
    // Puts the setting back at the end, as the dialog changes it.
    const Replaced kept(state.optimizedSave, false);
    // A timer of its own, because the controls are not in the active window but in the part that
    // the template adds to the dialog for files.
    SetTimer(0, 0, 0, [](HWND, uint32_t, uintptr_t timer, uint32_t) {
        KillTimer(0, timer);
        const HWND dialog = TestLookAtFiles()->added;
        CHECK(!IsWindowEnabled(GetDlgItem(dialog, options)));
        click(dialog, optimize);
        CHECK(IsWindowEnabled(GetDlgItem(dialog, options)));
        click(dialog, bits32);
        TestKey(VK_RETURN, true);
        TestKey(VK_RETURN, false);
    });
    char path[MAX_PATH] = "disc.exe";
    OPENFILENAME request{.hInstance = state.module,
                         .lpstrFile = path,
                         .nMaxFile = sizeof path,
                         .Flags = OFN_ENABLETEMPLATE | OFN_ENABLEHOOK,
                         .lpfnHook = CDROMSaveAsHook,
                         .lpTemplateName = "#767"};
    CHECK(GetSaveFileName(&request));
    CHECK((state.optimizedSave && programChoice == ProgramChoice::Bits32));
}

// Only an author's tools ask these.
void checkClipQueries()
{
    const std::string folder = GetFullPathName("C:" TEST_FOLDER "/../../filter/files");
    REQUIRE(RunExecuteRequest(0, ("HDMediaPath of this book = \"" + folder + "\"").c_str()));
    CLIPDEF definition{};
    definition.isFile = 1;
    const char source[] = "plain.bmp";
    // The definition goes in without its header. The name follows with its NUL, which the array's
    // size includes.
    auto data = makeResourceData(
        ResourceType::Clip,
        {bytesOfRecord(definition).subspan(sizeof definition.header), std::as_bytes(std::span(source))});
    const ResourceConversion finished{.source = data->handle(), .form = PictureForm::Finished};
    RESREF clip;
    const uint16_t book = bookEntryOf(mainViewer().bookRef)->number;
    REQUIRE(ask(ResMgrImport, &clip, book, ResourceType::Clip, "c", ResourceSource::Converted, toArg(&finished)));

    using enum ClipResourceRequest::Kind;
    // Sends one query and makes sure that it was handled, so that an answer of 0 can't be mistaken
    // for no answer.
    const auto answerTo = [&](ClipResourceRequest::Kind kind, uint32_t flag) {
        ClipResourceRequest query{&clip, kind, {}, flag};
        const ARG answer = ClipResourceQuery(&query);
        CHECK(query.handled);
        return answer;
    };
    const auto found = [&] { return std::string(textOf(&environment, valueIn(answerTo(GetSource, 1)))); };
    // The folder is set, but searching the hard disc isn't switched on yet, so nothing is found.
    CHECK(found() == "");
    answerTo(SetSearchHD, 1);
    CHECK((answerTo(GetSearchHD, 0) == 1 && answerTo(GetSearchCD, 0) == 0));
    CHECK(found() == CharLower(folder + "\\plain.bmp"));
    {
        // As between a save under a new name and the viewer's move to it.
        const Replaced moving(mainViewer().bookRef, noValue);
        CHECK(found() == CharLower(folder + "\\plain.bmp"));
    }
    // Tries both values, so that a block with a fixed setting could not pass.
    for (const uint32_t confirms : {0u, 1u}) {
        REQUIRE(storeSet(mainViewer().bookRef, Property::ShowConfirm, &confirms));
        CHECK(BuildMediaPathBlock(book)->showConfirm == confirms);
    }
}

void checkGraphicFilters()
{
    GRAPHICIMPORT picture;
    // Makes the entry the only one under this key, creates the file anew and returns what loading
    // it reports.
    const auto load = [&](const char* entry) {
        WriteBrisIniProfileString("Graphic Filters", "First", entry);
        std::ofstream("a.PCX") << "none";
        return ScriptError(LoadGraphicFile("a.PCX", &picture));
    };
    // The pattern p?x fits PCX in any case of letters, so the library is looked for, and is
    // missing. With "pc" below the type doesn't fit, and the library is never the reason.
    CHECK(load("MISSING.DLL,p?x") == ScriptError::CannotLoadFilter);
    CHECK(load("VLGRAPH.DLL,pcx") == ScriptError::NotAFilter);
    CHECK(load("MISSING.DLL,pc") == ScriptError::TypeNotInFilter);
    DeleteFile("a.PCX");

    for (int key = 0; key < 120; key++)
        WriteBrisIniProfileString("Graphic Filters", Format("Kind %d", key).c_str(), "MISSING.DLL,kkk");
    const std::vector<GraphicFilterEntry> table = BuildGraphicFilterTable();
    // The table has room for 100 kinds and two closing entries. Four come before "Kind 0", so 96
    // of the 120 new ones fit and the rest are dropped. Entry 100 joins all patterns, naming the
    // repeated kkk after the others, and 101 takes any file.
    REQUIRE(table.size() == 102);
    CHECK((table[2].description == "Windows Metafile (*.wmf)" && table[4].description == "Kind 0"));
    CHECK(table[100].pattern.starts_with("*.bmp;*.dib;*.wmf;*.pc;*.kkk;"));
    CHECK(table[101].pattern == "*.*");
}

void checkRemoveExtension()
{
    constexpr int fileList = 4575, remove = 4578, details = 4579;
    const SourceDescription meter{.file = "METER.DLL"};
    // The book needs a link to a library, or the dialog would have nothing to list.
    REQUIRE(storeSend(mainViewer().bookRef, StoreMessage::LinkClassSource, &meter, mainViewer().instance));
    RemovalResult result;
    runAuthorDialog(DeinstallDialogProc, 2950, &result, [](HWND dialog) {
        SendDlgItemMessage(dialog, fileList, LB_SETCURSEL, 0, 0);
        // Selecting by message doesn't notify the dialog, so the notice that a click would cause
        // is sent by hand.
        SendMessage(dialog, WM_COMMAND, MAKELONG(fileList, LBN_SELCHANGE), 0);
        CHECK(!IsWindowEnabled(GetDlgItem(dialog, IDOK)));
        click(dialog, details);
        click(dialog, remove);
        click(dialog, IDOK);
    });
    char name[32] = "";
    // The list window outlives the dialog, so that the result can still be read; it has to be
    // destroyed here.
    SendMessage(result.filesToRemove, LB_GETTEXT, 0, toArg(name));
    CHECK((result.confirmed && name == "METER.DLL"s));
    DestroyWindow(result.filesToRemove);
}

}

// The reader runs its whole life inside this case. An idle function first dismisses the dialog for
// a book, then runs all checks one after another on the same reader, and finally closes it. Later
// checks find the state that earlier ones left, so their order matters.
TEST_CASE("a reader without a book serves requests and runs dialogs")
{
    bool checked = false;
    TestWhenIdle([&] {
        // It begins by asking for one.
        if (IsCommonDlgLaunched()) {
            TestKey(VK_ESCAPE, true);
            return TestKey(VK_ESCAPE, false);
        }
        // Set before the checks begin, because they open dialogs and run messages, and so meet
        // idle moments themselves. Otherwise they would start again inside one another.
        if (std::exchange(checked, true))
            return;
        checkRequests();
        checkDialogs();
        checkCacheFileOptions();
        checkSaveForDisc();
        checkClipQueries();
        checkGraphicFilters();
        checkRemoveExtension();
        checkLinkedLibrary();
        checkRemoteControl();
        checkClassicTranslation();
        checkScriptRequests();
        checkRecompiling();
        checkExpandedError();
        checkDamagedPrintSettings();
        checkNoticesOfExtensions();
        checkPaintingUnderLock();
        checkMagnifiedPainting();
        checkDeactivation();
        // The checks have changed the book; with this cleared, closing doesn't stop to ask about
        // saving.
        state.changesDb = false;
        // Posted, so that the reader closes only after this function has returned to its loop.
        PostMessage(mainViewer().hwndFrame, WM_CLOSE, 0, 0);
    });
    CHECK(runStartProgram(readerProgram, GetModuleHandle(nullptr), "", SW_SHOWNORMAL) == 0);
    // The idle function refers to the local variable, so it is removed before that goes.
    TestWhenIdle(nullptr);
    // Fails if the reader ended before the checks were reached.
    CHECK(checked);
}
