// Cut, Copy, Clear, Paste and Duplicate: of the text that has the focus, or else of the selected objects
// or the selected page. What comes is sent "Make", what goes "Destroy".

#include "platform/clipboard.h"
#include "base/model/transfer.h"
#include "base/tables/objectclass.h"
#include "generated/scriptmessage.h"
#include "ole/objectdescriptor.h"
#include "pcode/property.h"
#include "platform/input.h"
#include "runtime/books/navigation.h"
#include "runtime/dialogs/controldialogs.h"
#include "runtime/language/inner/editing.h"
#include "runtime/machine/bridge.h"
#include "runtime/machine/errors.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/mouse.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/needs.h"

#include <algorithm>

namespace runtime {
namespace {

// Page units to the right of the original and below it.
constexpr int16_t duplicateOffset = 180;

bool RunFocusTextCommand(FocusCommand command, Argument request = {})
{
    const auto done = ask(ZaCdbSendFocus, currentViewer().instance, command, request.word, 0);
    return succeededOr(done.status(), ScriptError::ClipboardFailed);
}

bool runOnSelectedText(FocusCommand command)
{
    return currentViewer().focus.selectionLength != 0 && RunFocusTextCommand(command);
}

// A page that is selected is named by its id.
bool runRemoval(SelectCommand command, uint32_t pageId)
{
    return command == SelectCommand::Clear ? RunSelectCommand(command, pageId) : RunSelectCommand(command, 0, pageId);
}

bool RemovePageCommand(SelectCommand command)
{
    VIEWER& viewer = currentViewer();
    const auto pages = storeGet(viewer.bookRef, Property::PageCount),
               pagesOfBackground = storeGet(viewer.bkgndRef, Property::PageCount);
    if (!pages || !pagesOfBackground)
        return false;
    if (*pages < 2) {
        if (scriptRuns())
            return refuse(Status::OnlyPage);
        RuntimeMessageBox(RuntimeText::OnlyPage, MB_OK | MB_ICONEXCLAMATION);
        return false;
    }
    const bool withBackground = pagesOfBackground == 1;
    if ((withBackground && !isConfirmed(RuntimeText::RemovePageWithBackground, MB_YESNO))
        || !isConfirmed(RuntimeText::CannotUndo, MB_OKCANCEL))
        return false;

    // The scripts that are told may go elsewhere.
    const uint32_t id = viewer.pageQuery;
    const Reference page(CdbRefVALUE(viewer.pageRef));
    if (withBackground)
        tellScripts(*Reference(CdbRefVALUE(viewer.bkgndRef)), ScriptMessage::Destroy);
    tellScripts(*page, ScriptMessage::Destroy);
    if (viewer.closed || !CdbSameVALUEP(*page, viewer.bookRef, Same::Book))
        return false;
    // The store removes no page that is on show.
    const PageBy neighbour = viewer.pageIndex + 1 < *pages ? PageBy::Next : PageBy::Previous;
    if (viewer.pageRef == *page && !ViewerNavigate(neighbour, 0, viewer))
        return false;
    const bool removed = CdbSameVALUEP(*page, viewer.bookRef, Same::Book)
        && RunSelectCommand(SelectCommand::SelectLayer) && runRemoval(command, id);
    return UnselectAll(viewer) && removed;
}

bool RunSelectionDelete(SelectCommand command)
{
    const VIEWER& viewer = currentViewer();
    if (isLayerSelected(viewer.selection))
        return RemovePageCommand(command);
    if (viewer.selection.count == 0)
        return refuse(ScriptError::NoSelection);
    if (!RunSelectCommand(SelectCommand::CanDelete))
        return false;
    const auto recordFields =
        ask(CdbSendSelect, viewer.instance, SelectCommand::CountOfClass, toArg(ObjectClass::RecordField), 0);
    // With them go their texts on all pages.
    if (recordFields.valueOr(1) != 0 && !isConfirmed(RuntimeText::DeleteRecordFields, MB_YESNO))
        return false;
    return announceEndOfSelection() && RunSelectCommand(command);
}

// The clipboard is the user's: a script that he doesn't trust puts something else there only in answer to a click or
// key of his, and not while he works elsewhere.
bool mayFillClipboard(const CommandCall& call)
{
    const OnBehalf::Whose whose = OnBehalf::ofCommand(call.arguments);
    const bool isAnswer = isWindowFor(whose, 0) || AnsweringUser::isNow();
    return (isAnswer && isWindowFor(whose, GetFocusOfUser()))
        || mayReachByMessage(pcode::Reach::ByUser, call.arguments);
}

// Text that is selected goes before the object that the message names.
bool beginCopying(const CommandCall& call)
{
    return mayFillClipboard(call) && (currentViewer().focus.selectionLength != 0 || selectArgument(call));
}

uint32_t ClearCommand(const CommandCall& call)
{
    if (!selectArgument(call))
        return 0;
    return IsScriptCommandContext() ? RunFocusTextCommand(FocusCommand::ClearText)
                                    : RunSelectionDelete(SelectCommand::Clear);
}

uint32_t CutCommand(const CommandCall& call)
{
    if (!beginCopying(call))
        return 0;
    return IsScriptCommandContext() ? runOnSelectedText(FocusCommand::CutText) : RunSelectionDelete(SelectCommand::Cut);
}

uint32_t CopyCommand(const CommandCall& call)
{
    if (!beginCopying(call))
        return 0;
    return IsScriptCommandContext() ? runOnSelectedText(FocusCommand::CopyText)
                                    : RunSelectCommand(SelectCommand::Copy, 0, currentViewer().pageQuery);
}

uint32_t DuplicateCommand(const CommandCall& call)
{
    if (!selectArgument(call) || IsScriptCommandContext())
        return 0;
    VIEWER& viewer = currentViewer();
    const bool ofPage = isLayerSelected(viewer.selection);
    const DuplicateInfo request{duplicateOffset};
    if (!RunSelectCommand(SelectCommand::Duplicate, &request, viewer.pageQuery))
        return 0;
    return ofPage ? ShowNewPage(NewPageOn::SameBackground, viewer) : SendToSelection(ScriptMessage::Make);
}

bool isTextFormat(uint16_t format)
{
    const bool isPicture = format == CF_DIB || format == CF_BITMAP || format == CF_METAFILEPICT;
    return format == state.formats.text || format == CF_TEXT || format == state.formats.richText
        || (isPicture && IsScriptCommandContext());
}

bool pastePage(PASTEINFO& request)
{
    VIEWER& viewer = currentViewer();
    const Result<ARG> pasted = ask(CdbSendSelect, viewer.instance, SelectCommand::Paste, toArg(&request), 0);
    if (!pasted) {
        ScriptMessageBox(pasted.status(), MB_ICONHAND, InScript::Show);
        return false;
    }
    return ShowNewPage(request.madeBackground ? NewPageOn::NewBackground : NewPageOn::SameBackground, viewer);
}

bool PasteFormat(uint16_t format)
{
    VIEWER& viewer = currentViewer();
    PASTEINFO request{.window = viewer.hwndClient, .format = format};
    if (isTextFormat(format))
        return RunFocusTextCommand(FocusCommand::PasteText, &request);
    if (format == state.formats.pageAndBackground || format == state.formats.page)
        return pastePage(request);
    if (isLayerSelected(viewer.selection) && !UnselectAll(viewer))
        return false;
    const OBJATTRS defaults = newObjectAttributes();
    const SelectCommand command =
        format == state.formats.objectLink ? SelectCommand::PasteDescriptor : SelectCommand::Paste;
    if (!RunSelectCommand(command, &request, &defaults))
        return false;
    if (!SendToSelection(ScriptMessage::Make))
        settleError();
    return true;
}

uint32_t PasteCommand(const CommandCall&)
{
    const ClipboardFormats& own = state.formats;
    std::vector<uint16_t> wanted{own.pageAndBackground, own.page, own.window, own.object,
                                 CF_METAFILEPICT,       CF_DIB,   CF_BITMAP,  objectDescriptorFormat()};
    // The text of a header lies on no page, but in its editor.
    if (!IsChild(currentViewer().hwndFrame, currentViewer().hwndClient))
        wanted.clear();
    // A page that has just been turned may have given the focus to a text: that keeps no copied page out.
    if (IsScriptCommandContext())
        wanted.insert(wanted.begin(), {own.text, own.richText, CF_TEXT, CF_DIB, CF_BITMAP, CF_METAFILEPICT});
    const auto format = std::ranges::find_if(wanted, IsClipboardFormatAvailable);
    return format == wanted.end() ? refuse(ScriptError::ClipboardFailed) : PasteFormat(*format);
}

std::string nameOfFormat(uint16_t format)
{
    switch (format) {
    case CF_TEXT:
        return runtimeText(RuntimeText::PlainTextFormat);
    case CF_BITMAP:
        return runtimeText(RuntimeText::BitmapFormat);
    case CF_METAFILEPICT:
        return runtimeText(RuntimeText::PictureFormat);
    case CF_DIB:
        return runtimeText(RuntimeText::DibFormat);
    default:
        return GetClipboardFormatName(format);
    }
}

enum class PasteInto : uint8_t { Text, Page, Either };

std::vector<uint16_t> formatsFor(PasteInto place)
{
    const ClipboardFormats& own = state.formats;
    std::vector<uint16_t> formats{own.window, own.object};
    if (place != PasteInto::Page)
        formats.insert(formats.end(), {own.text, own.richText, CF_TEXT});
    formats.insert(formats.end(), {CF_BITMAP, CF_DIB, CF_METAFILEPICT, own.pageAndBackground, own.page});
    if (place != PasteInto::Text)
        formats.push_back(objectDescriptorFormat());
    return formats;
}

// 0: the user wants none.
uint16_t askForFormat()
{
    std::vector<PasteOffer> offers;
    for (const uint16_t format : formatsFor(IsScriptCommandContext() ? PasteInto::Text : PasteInto::Page))
        offers.push_back({format, nameOfFormat(format)});
    return runPasteSpecialDialog(currentViewer().hwndFrame, offers);
}

uint32_t PasteSpecialCommand(const CommandCall& call)
{
    if (call.arguments.empty()) {
        const uint16_t chosen = askForFormat();
        return chosen && PasteFormat(chosen);
    }
    const std::string name = textOfValue(call.argument(0));
    for (const uint16_t format : formatsFor(PasteInto::Either))
        if (IsClipboardFormatAvailable(format) && lstrcmpi(nameOfFormat(format), name) == 0)
            return PasteFormat(format);
    reportOutcome(Outcome::InvalidClipboardFormat);
    return 0;
}

}

COMMAND(Clear, ClearCommand)
COMMAND(Copy, CopyCommand)
COMMAND(Cut, CutCommand)
COMMAND(Paste, PasteCommand)
COMMAND(PasteSpecial, PasteSpecialCommand)
COMMAND(Duplicate, DuplicateCommand)

}
