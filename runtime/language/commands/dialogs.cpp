// Commands that do nothing but open a dialog.

#include "base/value/convert.h"
#include "runtime/books/books.h"
#include "runtime/dialogs/commanddialogs.h"
#include "runtime/language/inner/arguments.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

namespace runtime {
namespace {

HWND ownerWindow() { return currentViewer().hwndFrame; }

uint32_t about(const CommandCall&)
{
    runAboutDialog(ownerWindow());
    return 1;
}

uint32_t history(const CommandCall&)
{
    PrepareViewersForCommand();
    runHistoryDialog();
    return 0;
}

template<SearchKind kind> uint32_t search(const CommandCall&)
{
    SearchDialog(ownerWindow(), kind);
    return 0;
}

template<TextTransfer direction> uint32_t transferText(const CommandCall&)
{
    PrepareViewersForCommand();
    return ImportExportTextCommand(ownerWindow(), direction);
}

uint32_t printSetup(const CommandCall&)
{
    PrepareViewersForCommand();
    runPrintSetupCommand(ownerWindow());
    return 1;
}

template<PrintKind kind> uint32_t print(const CommandCall&)
{
    PrepareViewersForCommand();
    PrintCommand(currentViewer(), kind);
    return 1;
}

// The dialog opens for each object that comes with the message.
uint32_t format(const CommandCall& call, decltype(runCharacterDialogFor) dialog, bool selectedTextFirst)
{
    if (call.arguments.empty())
        dialog(ownerWindow(), currentViewer().instance, emptyValue);
    forEachArgument(call, [&](VALUE value) {
        VALUE object;
        if (!VALUEas(&environment, TypeCode::Object, &object, value)
            || kindOf(storeReference(object)) != KindCdbGraphic) {
            ResetScriptError();
            return raiseError(SeverityValue, ScriptError::ValueNotValidHere, value), false;
        }
        const Reference kept(CdbRefVALUE(storeReference(object)));
        const bool meansText = selectedTextFirst && currentViewer().focus.selectionLength != 0;
        dialog(ownerWindow(), currentViewer().instance, meansText ? emptyValue : *kept);
        return true;
    });
    return 1;
}

uint32_t character(const CommandCall& call) { return format(call, runCharacterDialogFor, true); }
uint32_t paragraph(const CommandCall& call) { return format(call, ParagraphDialogFor, false); }

}

COMMAND(AboutVellumia, about)
COMMAND(PrintSetup, printSetup)
COMMAND(PrintPages, print<PrintKind::Pages>)
COMMAND(PrintReport, print<PrintKind::Report>)
COMMAND(History, history)
COMMAND(Find, search<SearchKind::Find>)
COMMAND(Character, character)
COMMAND(Paragraph, paragraph)
COMMAND(Import, transferText<TextTransfer::Import>)
COMMAND(Export, transferText<TextTransfer::Export>)
COMMAND(Replace, search<SearchKind::Replace>)

}
