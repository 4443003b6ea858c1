// What no script can reach, in a reader that runs: dialogs, and requests as other programs
// send them. A process has one reader, so all of it happens at its first idle moment.

#include "base/store/arguments.h"
#include "common/guards.h"
#include "launch/start/program.h"
#include "platform/input.h"
#include "platform/module.h"
#include "platform/test.h"
#include "runtime/interp/environment.h"
#include "runtime/services/dialogs.h"
#include "runtime/shell/scriptrequests.h"
#include "runtime/shell/state.h"
#include "runtime/shell/viewer.h"
#include "util/help.h"
#include "util/language.h"

#include <doctest/doctest.h>

using namespace std::literals;

namespace {

// While a dialog from this template is open, the help context's word is this same number.
constexpr uint16_t anyTemplate = 10540;

// The window procedure has no other way to hand over what it got, so the answer is left here and
// cleared before each case.
std::string reply;

// The sender's bytes are valid only while WM_COPYDATA is being handled, so they are copied, zeros
// included.
LRESULT takeReply(HWND window, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (const auto* data = pointerIn<const COPYDATASTRUCT>(lParam);
        message == WM_COPYDATA && data->dwData == CopyDataResult)
        reply.assign(static_cast<const char*>(data->lpData), data->cbData);
    return DefWindowProc(window, message, wParam, lParam);
}

// The asker's window goes along as wParam, and the answer comes back to it as a WM_COPYDATA of its
// own, before the outer SendMessage returns.
void checkRequests()
{
    const WNDCLASS description{.lpfnWndProc = takeReply, .lpszClassName = "Asker"};
    RegisterClass(&description);
    const HWND asker = CreateWindowEx(0, "Asker", "", WS_POPUP, 0, 0, 0, 0, 0, 0, 0, nullptr);
    const struct {
        CopyDataKind kind;
        // Four zero bytes come first, then the text with its NUL. To evaluate, a word for the
        // wanted type stands between them, low byte first. The literals are split after that word
        // because "\0256" would be read as an octal escape.
        std::string_view bytes;
        bool secure;
        LRESULT answer;
        std::string_view reply;
    } cases[] = {
        {CopyDataExecute, "\0\0\0\0send newPage\0"sv, false, 1, ""},
        {CopyDataExecute, "\0\0\0\0send newPage\0"sv, true, 0, ""},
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
        const Replaced secure(interp::environment.secureMode, c.secure);
        // The size is that of the view, which counts the zeros inside but not the literal's own
        // terminator. That is how the third case arrives without a NUL.
        const COPYDATASTRUCT data{c.kind, uint32_t(c.bytes.size()), c.bytes.data()};
        reply.clear();
        CHECK(SendMessage(mainViewer().hwndFrame, WM_COPYDATA, asker, toArg(&data)) == c.answer);
        // The comparison stops at the first NUL of the reply. The number -2 is 0xFFFE as a word,
        // so its bytes are FE and FF.
        CHECK(reply.c_str() == c.reply);
        CHECK(interp::environment.severity == 0);
    }
    // Of the three requests for newPage just the first may have run.
    CHECK(mainViewer().pageIndex == 1);
    DestroyWindow(asker);
}

// With a depth above 0 it opens one more of its kind.
intptr_t nestingDialog(HWND dialog, uint32_t message, WPARAM, LPARAM depth)
{
    // The checks are posted, so they run from the dialog's own message loop, after WM_INITDIALOG
    // has returned. The depth travels along as lParam.
    if (message == WM_INITDIALOG)
        PostMessage(dialog, WM_USER + 100, 0, depth);
    if (message != WM_USER + 100)
        return message == WM_INITDIALOG;
    HELPCONTEXT help;
    CxtHelpGetContext(&help);
    CHECK(help.word == anyTemplate);
    // The outer dialog has depth 1 and opens one of depth 0, which ends with 10. The outer one
    // then ends with 11.
    if (depth > 0)
        CHECK(RuntimeDialogBox(dialog, nestingDialog, 0, anyTemplate, GetRuntimeLocalizedDLL(), depth - 1) == 10);
    // Closing the inner dialog must give back this one, but not yet the frame, which the outer
    // dialog still blocks. A request is refused meanwhile.
    CHECK(IsWindowEnabled(dialog));
    CHECK_FALSE(IsWindowEnabled(mainViewer().hwndFrame));
    CHECK(RunExecuteRequest(0, "send newPage") == 0);
    EndDialog(dialog, 10 + depth);
    return 1;
}

void checkDialogs()
{
    const HWND frame = mainViewer().hwndFrame, focus = GetFocus();
    CxtHelpSetContext(7, 8);
    CHECK(RuntimeDialogBox(0, nestingDialog, 0, anyTemplate, GetRuntimeLocalizedDLL(), 1) == 11);
    // There is no dialog to run here: nestingDialog would have ended with 10. The failed call too
    // must leave the help context, the frame and the focus as they were.
    CHECK(RuntimeDialogBox(frame, nestingDialog, 0, 1, GetRuntimeLocalizedDLL(), 0) == 0);
    HELPCONTEXT help;
    CxtHelpGetContext(&help);
    CHECK(help.word == 8);
    CHECK(IsWindowEnabled(frame));
    CHECK(GetFocus() == focus);
}

}

TEST_CASE("a reader without a book serves requests and runs dialogs")
{
    bool checked = false;
    TestWhenIdle([&] {
        // The flag is set before the checks begin, because the dialogs run message loops in which
        // the reader may be idle again and call this once more.
        if (std::exchange(checked, true))
            return;
        checkRequests();
        checkDialogs();
        shell::state.changesDb = false;
        // Posted, so that this callback has returned before the frame closes and RunStartProgram
        // comes to its end.
        PostMessage(mainViewer().hwndFrame, WM_CLOSE, 0, 0);
    });
    CHECK(RunStartProgram(readerProgram, GetModuleHandle(nullptr), "", SW_SHOWNORMAL) == 0);
    // The callback refers to a local of this test, so it is taken away before that goes. Without
    // the last check, a callback that never ran would pass unnoticed.
    TestWhenIdle(nullptr);
    CHECK(checked);
}
