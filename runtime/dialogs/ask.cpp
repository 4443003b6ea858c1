// The box of the command ask, which also asks for the passwords of books.

#include "runtime/dialogs/prompts.h"

#include "platform/file.h"
#include "platform/font.h"
#include "platform/input.h"
#include "platform/monitor.h"
#include "runtime/books/passwords.h"
#include "runtime/dialogs/procedures.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/references.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/modaldialogs.h"
#include "runtime/viewers/pathtext.h"
#include "util/scramble.h"

#include <algorithm>

namespace runtime {
namespace {

// Runs a modal box with a prompt and one entry, and gives back what was typed. AskPrompt hands the
// dialog procedure a Question; begin fills the box from its arguments, and workOk stores the
// answer there before the dialog ends. AskPassword builds on this: it tries the passwords in state
// first and asks only when none fits. Passwords leave the box scrambled, other answers as they
// were typed.
constexpr uint16_t askTemplate = 724, wideAskTemplate = 786;
constexpr int promptLabel = 3806, entryField = 3807, closeEntry = 4;

// Lives in the frame of AskPrompt while the box is open. It only refers to the arguments, so these
// must outlast the box.
struct Question {
    const AskArguments& arguments;
    std::string answer;
};

// Only these come back from scrambling as they were.
bool suitsPasswords(char c) { return uint8_t(c) >= 'a' || (c >= 'A' && c <= 'Z'); }

// "" when the password is for nothing in particular.
std::string subjectOf(const AskArguments& arguments, HWND label)
{
    // A name given as text goes before the object. An object without a path counts as untitled.
    if (!arguments.objectText && arguments.object == noValue)
        return "";
    const std::string path = arguments.objectText ? arguments.objectText : bookPathOf(arguments.object);
    if (path.empty())
        return runtimeText(RuntimeText::Untitled);
    const std::string spelled = GetLongPathName(path);
    return EllipsizePathToControl(label, spelled.empty() ? path : spelled, true);
}

RECT placeOf(HWND control)
{
    RECT place;
    GetWindowRect(control, &place);
    // The rectangle is mapped as two points, from the screen to the client area of the parent,
    // because SetWindowPos places a child by those coordinates.
    MapWindowPoints(0, GetParent(control), reinterpret_cast<POINT*>(&place), 2);
    return place;
}

// The dialog grows with its prompt, as far as the screen lets it.
void showPrompt(HWND dialog, const std::string& prompt)
{
    const HWND label = GetDlgItem(dialog, promptLabel);
    SetWindowText(label, prompt.c_str());
    RECT room, needed, whole;
    GetClientRect(label, &room);
    GetWindowRect(dialog, &whole);
    const HDC dc = GetDC(label);
    // A fresh DC has the system font. Without the label's own font the height would be measured
    // wrongly.
    SelectObject(dc, HFONT(SendMessage(label, WM_GETFONT, 0, 0)));
    // This only measures: needed starts as a copy of room, so the lines break at the label's width
    // and the bottom moves down as far as the text needs.
    DrawText(dc, prompt.c_str(), -1, &(needed = room), DT_CALCRECT | DT_WORDBREAK | DT_EXPANDTABS | DT_NOPREFIX);
    ReleaseDC(label, dc);

    const RECT work = WorkAreaOf(dialog);
    const int height = whole.bottom - whole.top;
    // The growth is what the prompt lacks, but no more than the work area has left. A prompt of
    // 140 in a label of 60 lacks 80; a dialog 200 high in a work area of 250 can grow by only 50,
    // so more is 50.
    const int more = std::min(needed.bottom - room.bottom, work.bottom - work.top - height);
    if (more <= 0)
        return;
    SetWindowPos(label, 0, 0, 0, room.right, room.bottom + more, SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
    // The entry and the buttons move down by what the label has gained and keep their sizes.
    for (const int id : {entryField, IDOK, IDCANCEL}) {
        const RECT place = placeOf(GetDlgItem(dialog, id));
        SetWindowPos(GetDlgItem(dialog, id), 0, place.left, place.top + more, 0, 0,
                     SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
    }
    // Moving up by half the growth keeps the middle of the dialog where it was, unless it would
    // leave the work area. As more never exceeds the room left, the upper limit of clamp can't
    // fall below the lower one.
    MoveWindow(dialog, whole.left, std::clamp(whole.top - more / 2, work.top, work.bottom - height - more),
               whole.right - whole.left, height + more, false);
}

void begin(HWND dialog, const AskArguments& arguments)
{
    std::string prompt = arguments.prompt ? arguments.prompt : "";
    if (arguments.isPassword) {
        SetWindowText(dialog, runtimeText(RuntimeText::PasswordTitle).c_str());
        if (const std::string subject = subjectOf(arguments, GetDlgItem(dialog, promptLabel)); !subject.empty())
            prompt += "\r\n\r\n" + subject;
        SendDlgItemMessage(dialog, entryField, EM_LIMITTEXT, longestPassword, 0);
        SendDlgItemMessage(dialog, entryField, EM_SETPASSWORDCHAR, '+', 0);
    }
    showPrompt(dialog, prompt);
    SetDlgItemText(dialog, entryField, arguments.answer ? arguments.answer : "");
    closeWithBothShiftKeys(dialog);
}

void workOk(HWND dialog, Question& question)
{
    const std::string typed = GetDlgItemText(dialog, entryField);
    // One unsuitable character refuses the whole entry: "Key7" fails for its digit. The box then
    // stays open with an empty entry, and question.answer isn't touched.
    if (question.arguments.isPassword && !std::ranges::all_of(typed, suitsPasswords)) {
        complain(RuntimeText::BadPasswordCharacters);
        SetDlgItemText(dialog, entryField, "");
        SetFocus(GetDlgItem(dialog, entryField));
        return;
    }
    question.answer = question.arguments.isPassword ? ScramblePassword(typed) : typed;
    EndDialog(dialog, 1);
}

bool isSamePassword(std::string_view scrambled, std::string_view other)
{
    // Both sides come scrambled. They are compared unscrambled and in lower case, so "Secret" and
    // "SECRET" are the same password.
    return CharLower(UnscramblePassword(scrambled)) == CharLower(UnscramblePassword(other));
}

void abortWith(RuntimeText reason)
{
    // The reset has to come first: after raiseError it would wipe out the abort that is meant to
    // stop the script.
    ResetScriptError();
    ScriptMessageBox(reason, MB_ICONEXCLAMATION, InScript::Show);
    raiseError(SeverityAbort, ScriptError::None);
}

}

bool hasDoubleBytes(const char* text)
{
    // A null text has none, so callers may pass an optional argument as it is.
    return text && std::ranges::any_of(std::string_view(text), [](char c) { return IsDBCSLeadByte(uint8_t(c)); });
}

Result<std::string> AskPrompt(const AskArguments& arguments)
{
    Question question{arguments, ""};
    // One double-byte character in the prompt or in the preset answer is enough for the wide
    // template.
    const bool isWide = hasDoubleBytes(arguments.prompt) || hasDoubleBytes(arguments.answer);
    TRY(runPrompt(PLAskDialogProc, isWide ? wideAskTemplate : askTemplate, &question));
    return question.answer;
}

PasswordAnswer AskPassword(PasswordKind kind, std::string_view scrambled, VALUE book, const char* bookName)
{
    // The known passwords are kept scrambled too, and are cut to the length that the entry field
    // accepts. A password typed correctly below isn't added to them here.
    for (const std::string& known : state.passwords)
        if (!known.empty() && isSamePassword(scrambled, std::string_view(known).substr(0, longestPassword)))
            return PasswordAnswer::Right;

    const RuntimeText purpose = kind == PasswordKind::Author ? RuntimeText::ToAuthor
        : kind == PasswordKind::Save                         ? RuntimeText::ToSave
                                                             : RuntimeText::ToOpen;
    const std::string prompt = runtimeText(RuntimeText::EnterPassword, {runtimeText(purpose)});
    if (prompt.empty()) {
        raiseError(SeverityNumber, ScriptError::NoMemory);
        return PasswordAnswer::NotAsked;
    }
    const Result<std::string> typed =
        AskPrompt(AskArguments{.prompt = prompt.c_str(), .isPassword = true, .object = book, .objectText = bookName});
    // A cancelled box is told apart from a failure, because only the failure and a wrong password
    // go through abortWith.
    if (typed.status() == Status::Cancelled)
        return PasswordAnswer::Cancelled;
    if (!typed) {
        abortWith(RuntimeText::MemoryTooLow);
        return PasswordAnswer::NotAsked;
    }
    if (!isSamePassword(scrambled, *typed)) {
        abortWith(RuntimeText::WrongPassword);
        return PasswordAnswer::Wrong;
    }
    ResetScriptError();  // of a wrong answer before
    return PasswordAnswer::Right;
}

intptr_t PLAskDialogProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    Question* const question = dataOf<Question>(dialog, message, lParam);
    if (message == WM_INITDIALOG)
        begin(dialog, question->arguments);
    if (message != WM_COMMAND)
        return message == WM_INITDIALOG;  // the entry gets the focus, with all of it selected
    switch (LOWORD(wParam)) {
    case IDOK:
        workOk(dialog, *question);
        break;
    case IDCANCEL:
        EndDialog(dialog, 0);
        break;
    case closeEntry:
        // The focus moves to OK before the entry is disabled; a disabled control that kept it
        // would leave the keyboard without a target. The 1 says that a window handle is passed.
        SendMessage(dialog, WM_NEXTDLGCTL, GetDlgItem(dialog, IDOK), 1);
        enableItem(dialog, entryField, false);
        break;
    }
    return 1;
}

}
