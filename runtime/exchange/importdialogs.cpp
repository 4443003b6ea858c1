// The commands Import and Export: a file dialog, and behind its button "Format..." one for texts and one for books.

#include "runtime/dialogs/commanddialogs.h"

#include "platform/commondialogs.h"
#include "platform/input.h"
#include "runtime/books/books.h"
#include "runtime/dialogs/procedures.h"
#include "runtime/exchange/exchange.h"
#include "runtime/exchange/inner/textrecords.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/filedialogs.h"
#include "runtime/viewers/modaldialogs.h"
#include "util/filedialogs.h"
#include "util/help.h"
#include "util/language.h"
#include "util/scriptdialogs.h"

namespace runtime {
namespace {

// Runs the file dialog for either direction and then merges a book or transfers texts.
// ImportExportTextCommand has askForFile show the dialog, whose hook keeps FileChoice::isBook in
// step with the filter and opens a format dialog. The format procedures write to the shared
// choices when OK is accepted, and mergeBook or transferText then reads them. Since choices
// outlives a command, its values serve the next one as well. A failure ends in showFailure, which
// clears the script error.
constexpr uint16_t textFormatDialog = 784, bookFormatDialog = 785;
constexpr uint16_t importHelp = 6, exportHelp = 7, transferHelp = 1103;
constexpr int formatButton = 4250;
constexpr int fixedButton = 4203, delimitedButton = 4204, lengthsEdit = 4205, delimiterEdit = 4206;
constexpr int allButton = 4207, fromEdit = 4208, toEdit = 4209, backgroundBox = 4210, pagesButton = 4211;

// What the user has chosen last.
struct Choices {
    RecordForm form = RecordForm::Delimited;
    std::string delimiter = ",", lengths;
    uint16_t firstPage = 0, lastPage = 0;  // either is 0: all pages
    bool withBackground = true;
} choices;

struct FileChoice : FileDialogData {
    explicit FileChoice(TextTransfer way) : direction(way) {}

    OPENFILENAME request;
    TextTransfer direction;
    // Imports start with the book filter, exports are texts. The initializer reads direction,
    // which therefore has to be declared before it.
    bool isBook = direction == TextTransfer::Import;

    const char* extension() const { return isBook ? "vlk" : "txt"; }
};

void checkForm(HWND dialog, bool isFixed)
{
    CheckRadioButton(dialog, fixedButton, delimitedButton, isFixed ? fixedButton : delimitedButton);
}

// What the user types next takes the place of its text.
void focusEdit(HWND dialog, int edit) { SendMessage(dialog, WM_NEXTDLGCTL, GetDlgItem(dialog, edit), true); }

void focusEditOfForm(HWND dialog)
{
    focusEdit(dialog, IsDlgButtonChecked(dialog, fixedButton) ? lengthsEdit : delimiterEdit);
}

// Only the edit of the checked form must have text, but both are stored, so that the other one is
// there when the dialog opens again. With nothing in the needed edit the dialog stays open.
void takeTextFormat(HWND dialog)
{
    const bool isFixed = IsDlgButtonChecked(dialog, fixedButton);
    if (GetDlgItemText(dialog, isFixed ? lengthsEdit : delimiterEdit).empty()) {
        complain(isFixed ? Status::NoFieldLengths : Status::NoDelimiter);
        return focusEditOfForm(dialog);
    }
    choices.form = isFixed ? RecordForm::Fixed : RecordForm::Delimited;
    choices.delimiter = GetDlgItemText(dialog, delimiterEdit);
    choices.lengths = GetDlgItemText(dialog, lengthsEdit);
    EndDialog(dialog, 1);
}

// Keeps the two buttons opposite to each other. All pages implies their backgrounds, so the box is
// checked and locked; a range frees it but leaves its check as it was.
void checkRange(HWND dialog, bool isAll)
{
    CheckDlgButton(dialog, allButton, isAll);
    CheckDlgButton(dialog, pagesButton, !isAll);
    if (isAll)
        CheckDlgButton(dialog, backgroundBox, true);
    enableItem(dialog, backgroundBox, !isAll);
}

void takeBookFormat(HWND dialog)
{
    const bool isAll = IsDlgButtonChecked(dialog, allButton);
    // GetDlgItemInt gives 0 for an empty edit, and a 0 at either end makes mergeBook take the
    // whole book.
    const uint32_t first = isAll ? 0 : GetDlgItemInt(dialog, fromEdit, nullptr, false);
    const uint32_t last = isAll ? 0 : GetDlgItemInt(dialog, toEdit, nullptr, false);
    // Five digits reach 99999, so this comes before the narrowing: 70000 would turn into page
    // 4464. If both ends are too large, the first one gets the focus.
    if (std::max(first, last) > UINT16_MAX) {
        complain(Status::OutOfRange);
        focusEdit(dialog, first > UINT16_MAX ? fromEdit : toEdit);
        return;
    }
    choices.firstPage = uint16_t(first);
    choices.lastPage = uint16_t(last);
    choices.withBackground = IsDlgButtonChecked(dialog, backgroundBox);
    EndDialog(dialog, 1);
}

std::optional<std::string> askForFile(FileChoice& choice)
{
    const bool imports = choice.direction == TextTransfer::Import;
    const HelpContextKept help;
    CxtHelpSetContext(imports ? importHelp : exportHelp, transferHelp);
    const std::string title = runtimeText(imports ? RuntimeText::ImportTitle : RuntimeText::ExportTitle);
    // The request lives in the choice, so the hook can change its default extension while the
    // dialog runs. lCustData leads the hook back to the choice, and title must last until
    // runFileDialog returns.
    choice.request = {
        .hInstance = GetRuntimeLocalizedDLL(),
        .lpstrTitle = title.c_str(),
        .Flags = OFN_ENABLETEMPLATE | (imports ? OFN_FILEMUSTEXIST : OFN_OVERWRITEPROMPT),
        .lpstrDefExt = choice.extension(),
        .lCustData = toArg(&choice),
        .lpfnHook = AsciiFileDlgHookProc,
        .lpTemplateName = imports ? "RAZ_FILEIMPORT" : "RAZ_FILEEXPORT",
    };
    return runFileDialog(imports ? BRIS_GetOpenFileName : BRIS_GetSaveFileName, choice.request,
                         runtimeText(imports ? RuntimeText::ImportFilter : RuntimeText::TextFilter), "");
}

bool mergeBook(const std::string& path)
{
    const OnBehalf whose(OnBehalf::OfUser, path);
    VALUE book;
    if (!ZaCdbCreateBookRef(&book, currentViewer().instance, path.c_str()))
        return false;
    // Both ends must be other than 0 for a range: 3 to 0 merges the whole book, 3 to 5 only those
    // pages.
    const MergeOption option = choices.firstPage == 0 || choices.lastPage == 0 ? MergeOption::Book
        : choices.withBackground                                               ? MergeOption::PagesWithBackground
                                                                               : MergeOption::Pages;
    return MergeBookFile(*Reference(book), option, choices.firstPage, choices.lastPage);
}

bool transferText(const std::string& path, TextTransfer direction)
{
    const bool isFixed = choices.form == RecordForm::Fixed;
    const auto layout = parseLayout(choices.form, isFixed ? choices.lengths : choices.delimiter, direction);
    // A delimiter that parseLayout turns down gives way to the comma, so the next transfer doesn't
    // fail on it again; rejected widths are kept for correcting.
    if (!layout && !isFixed)
        choices.delimiter = Choices().delimiter;
    return layout && transferRecords(path, *layout, direction);
}

void showFailure(bool ofBook)
{
    const Environment& failed = environment;
    // Errors up to SeverityAbort get no box, but they are reset all the same.
    if (failed.severity > SeverityAbort) {
        const uint32_t icon = ofBook                          ? MB_ICONEXCLAMATION
            : failed.code == uint16_t(Status::NoRecordFields) ? MB_ICONHAND
                                                              : MB_ICONASTERISK;
        // The box resets the error, whose message has the argument in it.
        const std::string text(isString(failed.text) ? textOf(&environment, failed.text) : "");
        ResetScriptError();
        const ModalScope modal(currentViewer().hwndFrame);
        MessageBox(modal.owner(), text.c_str(), runtimeText(RuntimeText::ErrorTitle).c_str(), icon);
    }
    ResetScriptError();
}

}

bool ImportExportTextCommand(HWND, TextTransfer direction)
{
    FileChoice choice(direction);
    const std::optional<std::string> path = askForFile(choice);
    if (!path)
        return false;
    const bool done = choice.isBook ? mergeBook(*path) : transferText(*path, direction);
    // An import can succeed and still carry a script error, as when letters were lost, so severity
    // counts besides the result. The box may then appear although true is returned.
    if (!done || environment.severity)
        showFailure(choice.isBook);
    return done;
}

intptr_t AsciiFormatDlgProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM)
{
    if (message == WM_INITDIALOG) {
        SendDlgItemMessage(dialog, delimiterEdit, EM_LIMITTEXT, 2, 0);
        SetDlgItemText(dialog, delimiterEdit, choices.delimiter.c_str());
        SetDlgItemText(dialog, lengthsEdit, choices.lengths.c_str());
        // Setting the texts can send EN_CHANGE, which checks the button of the edit just filled;
        // the chosen form is therefore checked after both.
        checkForm(dialog, choices.form == RecordForm::Fixed);
        focusEditOfForm(dialog);
    }
    // WM_INITDIALOG ends here too: 0 keeps the dialog manager from moving the focus set above.
    if (message != WM_COMMAND)
        return 0;
    const int item = LOWORD(wParam);
    if (item == IDOK) {
        takeTextFormat(dialog);
    } else if (item == IDCANCEL) {
        EndDialog(dialog, 0);
    } else if (item == fixedButton || item == delimitedButton) {
        checkForm(dialog, item == fixedButton);
        focusEditOfForm(dialog);
    } else if ((item == lengthsEdit || item == delimiterEdit) && HIWORD(wParam) == EN_CHANGE) {
        checkForm(dialog, item == lengthsEdit);
    }
    return 1;
}

intptr_t BookFormatDlgProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM)
{
    constexpr WPARAM pageDigits = 5;
    if (message == WM_INITDIALOG) {
        for (const int edit : {fromEdit, toEdit})
            SendDlgItemMessage(dialog, edit, EM_LIMITTEXT, pageDigits, 0);
        checkRange(dialog, true);
        return 1;
    }
    if (message != WM_COMMAND)
        return 0;
    const int item = LOWORD(wParam);
    // Typing a page number picks the range, for item is then not allButton.
    const bool isTyped = (item == fromEdit || item == toEdit) && HIWORD(wParam) == EN_CHANGE;
    if (item == IDOK)
        takeBookFormat(dialog);
    else if (item == IDCANCEL)
        EndDialog(dialog, 0);
    else if (item == allButton || item == pagesButton || isTyped)
        checkRange(dialog, item == allButton);
    return 1;
}

intptr_t AsciiFileDlgHookProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    const OPENFILENAME* const request = dataOf<OPENFILENAME>(dialog, message, lParam);
    // Messages that come while there is no request are left to the default handling.
    if (message == WM_INITDIALOG || !request)
        return message == WM_INITDIALOG;
    FileChoice& choice = *pointerIn<FileChoice>(request->lCustData);
    const int notice = message == WM_NOTIFY ? pointerIn<OFNOTIFY>(lParam)->hdr.code : 0;
    if (notice == CDN_TYPECHANGE) {
        // Only the first filter of an import means a book; an export stays a text under whatever
        // filter. The default extension follows.
        choice.isBook = choice.direction == TextTransfer::Import && request->nFilterIndex == 1;
        choice.request.lpstrDefExt = choice.extension();
    }
    // A change of filter opens the matching format dialog at once, as the button does. isBook must
    // be up to date by then, since it picks the dialog.
    const bool asksForFormat = notice == CDN_TYPECHANGE || (message == WM_COMMAND && LOWORD(wParam) == formatButton);
    if (asksForFormat)
        runDialog(dialog, choice.isBook ? BookFormatDlgProc : AsciiFormatDlgProc,
                  choice.isBook ? bookFormatDialog : textFormatDialog, nullptr);
    else if (notice == CDN_HELP)
        CxtHelpShowHelp(dialog);
    return asksForFormat || notice == CDN_HELP;
}

}
