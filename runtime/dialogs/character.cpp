// The dialog "Character": the platform's font dialog, with a choice of subscript and superscript.

#include "runtime/dialogs/commanddialogs.h"

#include "base/tables/objectclass.h"
#include "common/guards.h"
#include "platform/commondialogs.h"
#include "platform/font.h"
#include "runtime/dialogs/procedures.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/state.h"
#include "runtime/shared/storecalls.h"
#include "runtime/viewers/characterformat.h"
#include "runtime/viewers/modaldialogs.h"
#include "util/help.h"
#include "util/language.h"

namespace runtime {
namespace {

// Extends the platform's font dialog with a box for subscript and superscript, and writes the
// outcome to a target. runCharacterDialogFor turns the target's format into a LOGFONT and passes a
// Choice to the hook through lCustData. The hook notes the chosen position at Apply and at OK.
// Apply then writes from inside the hook, OK only after the dialog has returned, and both go
// through ApplyChosenFont.
constexpr uint16_t characterTemplate = 762, characterHelp = 1000;
constexpr int scriptBox = 101;
// 1440 units to the inch are 20 to the point, hence 2 to a tenth of a point.
constexpr int leastPoints = 4, mostPoints = 1024, unitsPerInch = 1440, unitsPerTenth = 2;

// The lines of the script box.
constexpr struct {
    RuntimeText name;
    uint8_t style;
} positions[] = {{RuntimeText::NormalScript, 0},
                 {RuntimeText::Subscript, FDESC::Subscript},
                 {RuntimeText::Superscript, FDESC::Superscript}};

// Keeps a second dialog from opening over the first, as the dialog runs its own message loop.
bool isOpen = false;

// Lives in the frame of runCharacterDialogFor. The hook updates position, which is how the choice
// outlasts the controls of the dialog.
struct Choice {
    VALUE target;
    uint8_t position;  // bits of FDESC::ScriptPosition
};

LOGFONT FontToLogFont(const FDESC& font)
{
    // A negative height asks for the size of the characters, not of the whole line. 10 points are
    // stored as -200, which at 96 pixels to the inch gives -13.
    LOGFONT result{.lfHeight = MulDiv(font.size, state.display.perInch.cy, unitsPerInch),
                   .lfWeight = font.style & FDESC::Bold ? FW_BOLD : FW_NORMAL,
                   .lfItalic = (font.style & FDESC::Italic) != 0,
                   .lfUnderline = (font.style & FDESC::Underline) != 0,
                   .lfStrikeOut = (font.style & FDESC::Strikeout) != 0,
                   .lfCharSet = font.charset,
                   .lfPitchAndFamily = font.pitchAndFamily};
    CopyText(result.lfFaceName, sizeof result.lfFaceName, font.face());
    return result;
}

// The size comes in tenths of a point: whole pixels would turn 10 points into 9.75.
bool ApplyChosenFont(const Choice& choice, const LOGFONT& chosen, int tenths)
{
    // A face without a name, or with a quotation mark in it, is refused before anything is
    // written.
    if (!*chosen.lfFaceName || std::strchr(chosen.lfFaceName, '"')) {
        complain(RuntimeText::NoFontChosen);
        return false;
    }
    CharFormat format;
    format.keepsColors = true;  // the dialog offers none
    // 10 points come as 100 and become -200. The largest size offered, 1024 points, becomes -20480
    // and still fits into 16 bits.
    format.font.size = int16_t(-tenths * unitsPerTenth);
    // The position comes from the script box, the other bits from the LOGFONT. Weights are reduced
    // to bold or not: 800 counts as bold, 600 doesn't.
    format.font.style =
        uint8_t(choice.position | (chosen.lfWeight >= FW_BOLD ? FDESC::Bold : 0) | (chosen.lfItalic ? FDESC::Italic : 0)
                | (chosen.lfUnderline ? FDESC::Underline : 0) | (chosen.lfStrikeOut ? FDESC::Strikeout : 0));
    // A face that isn't installed keeps its name: another stands in for it here.
    if (succeeded(ask(wwFontFaceLookup, &format.font, chosen.lfFaceName, HWND{}).status())
        && WriteCharFormat(format, choice.target))
        return true;
    complainOfScriptError();
    return false;
}

void fill(HWND dialog, const Choice& choice)
{
    SetWindowText(dialog, runtimeText(RuntimeText::CharacterTitle).c_str());
    for (const auto& [name, style] : positions) {
        const LRESULT line = SendDlgItemMessage(dialog, scriptBox, CB_ADDSTRING, 0, toArg(runtimeText(name).c_str()));
        if (style == choice.position)
            SendDlgItemMessage(dialog, scriptBox, CB_SETCURSEL, WPARAM(line), 0);
    }
}

uint8_t chosenPosition(HWND dialog)
{
    // With no line selected, the text in the box is looked up as the beginning of a line, through
    // the whole list. If that fails too, the position is normal.
    LRESULT line = SendDlgItemMessage(dialog, scriptBox, CB_GETCURSEL, 0, 0);
    if (line == CB_ERR)
        line = SendDlgItemMessage(dialog, scriptBox, CB_FINDSTRING, WPARAM(-1),
                                  toArg(GetDlgItemText(dialog, scriptBox).c_str()));
    // The number of the line is used as an index, so the box must keep the order of the table and
    // not sort.
    return line == CB_ERR ? 0 : positions[line].style;
}

void workApply(HWND dialog, const Choice& choice)
{
    LOGFONT font;
    const int tenths = int(SendMessage(dialog, WM_CHOOSEFONT_GETLOGFONT, 0, toArg(&font)));
    if (tenths == 0)
        return complain(Status::OutOfRange);
    // What has been applied stays when the dialog is closed, so the button no longer promises to
    // cancel.
    if (ApplyChosenFont(choice, font, tenths))
        SetDlgItemText(dialog, IDCANCEL, runtimeText(RuntimeText::Close).c_str());
    showChanges();
}

bool runFontDialog(HWND owner, CHOOSEFONT& request)
{
    // Without the modal scope nothing is opened, and the caller sees the same false as after
    // Cancel.
    const ModalScope modal(owner);
    if (!modal)
        return false;
    const Replaced open(isOpen, true);
    const HelpContextKept help;
    CxtHelpDialogDll(characterHelp);
    request.hwndOwner = modal.owner();
    return ChooseFont(&request);
}

}

void runCharacterDialogFor(HWND owner, CDBID instance, VALUE target)
{
    if (isOpen)
        return;
    CharFormat format;
    // For other targets the function ends here and leaves the error standing.
    if (!ScriptRequestFocusProps(&format, target)) {
        // Several objects have no one font: the dialog begins with that of new text.
        if (target != emptyValue && classOfReference(target) != ObjectClass::Group)
            return;
        // The dialog goes on, so the error of the failed request mustn't remain.
        ResetScriptError();
    }
    Choice choice{target, uint8_t(format.font.style & FDESC::ScriptPosition)};
    LOGFONT font = FontToLogFont(format.font);
    CHOOSEFONT request{.lpLogFont = &font,
                       .Flags = CF_BOTH | CF_SHOWHELP | CF_ENABLEHOOK | CF_ENABLETEMPLATE | CF_INITTOLOGFONTSTRUCT
                           | CF_EFFECTS | CF_APPLY | CF_LIMITSIZE,
                       .rgbColors = GetSysColor(COLOR_WINDOWTEXT),
                       .lCustData = toArg(&choice),
                       .lpfnHook = FontDlgHookProc,
                       .templateId = characterTemplate,
                       .hInstance = GetRuntimeLocalizedDLL(),
                       .nSizeMin = leastPoints,
                       .nSizeMax = mostPoints};
    // The step spans the dialog and the write after it, so what Apply has done and what OK does
    // belong to the same step. If it can't begin, no dialog opens.
    if (const OneUndoStep step(instance); step && runFontDialog(owner, request))
        ApplyChosenFont(choice, font, request.iPointSize);
}

intptr_t FontDlgHookProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    Choice& choice = *pointerIn<Choice>(dataOf<CHOOSEFONT>(dialog, message, lParam)->lCustData);
    if (message == WM_INITDIALOG)
        fill(dialog, choice);
    const int command = message == WM_COMMAND ? LOWORD(wParam) : 0;
    // The position has to be read now: when runCharacterDialogFor continues after OK, the box is
    // gone.
    if (command == IDOK || command == IDC_APPLY)
        choice.position = chosenPosition(dialog);
    if (command == IDC_APPLY)
        workApply(dialog, choice);
    // Apply counts as handled and ends here. OK is passed on, so that the platform can close the
    // dialog.
    return command == IDC_APPLY || DefHelpHook(dialog, message, wParam, lParam);
}

}
