// What becomes of a menu item that no script takes care of, and the commands that a reader doesn't have.

#include "generated/scriptmessage.h"
#include "runtime/interp/bridge.h"
#include "runtime/interp/inner/editing.h"
#include "runtime/interp/reach.h"
#include "runtime/interp/routines.h"
#include "runtime/shell/viewer.h"
#include "util/names.h"

#include <algorithm>

namespace interp {

namespace {

using enum ScriptMessage;

// These change the text that the user is in, which may be one of a viewer within the menu's.
constexpr ScriptMessage ofFocus[] = {
    Undo,   Redo,      Cut,       Copy,    Paste,        PasteSpecial, Clear,       SelectAll, Bold,
    Italic, Underline, StrikeOut, Regular, NormalScript, SubScript,    SuperScript, Character, Paragraph,
};

// With the item's caption and the name of its command, which it need not have.
uint32_t MenuItemSelectedCommand(const CommandCall& call)
{
    // The command's name goes before the caption. An argument that is absent reads as emptyValue,
    // so a message with the caption alone falls back to argument 0.
    const std::string name = textOfValue(call.argument(call.argument(1) == emptyValue ? 0 : 1));
    if (name.empty())
        return 0;
    const uint32_t number = SymLookupNumber(SYM_MESSAGES, name.c_str());
    const CurrentViewerKept before;
    // The switch has to come before the check and before the page is read below. For Paste, say,
    // the last active viewer becomes the current one; if there is none, the current viewer stays.
    if (number != SYM_MISSING && std::ranges::count(ofFocus, ScriptMessage(LOWORD(number))) && lastActiveViewer())
        SetCurrentViewer(lastActiveViewer());
    if (!mayReachByMessage(pcode::Reach::OnShow, call.arguments))
        return 0;
    // Lives until the function returns, so it spans the sending of the message.
    const OnBehalf whose(OnBehalf::ofCommand(call.arguments));
    const Reference page(CdbRefVALUE(environment.currentPage));
    // A name found in the table is sent by its number, which is in the low word. Any other name is
    // sent as it stands, so that scripts can handle messages of their own.
    if (number != SYM_MISSING)
        SendScriptMessage(*page, ScriptMessage(LOWORD(number)));
    else
        SendScriptMessageByName(*page, name.c_str());
    // Tells only that no error was left, not whether a script has handled the message.
    return !environment.severity;
}

// This and the next function are entered by enterRefusal for whole lists of messages. They differ
// only in the error that they record.
uint32_t NotInRuntimeFrameCommand(const CommandCall&) { return refuse(ScriptError::OnlyForAuthors); }
uint32_t NotInThisVersionCommand(const CommandCall&) { return refuse(ScriptError::NotSupported); }

// clang-format off
constexpr ScriptMessage forAuthors[] = {
    Reshape, Author, StartRecording, StopRecording, Command, Sort, Tutorial, Properties, BackgroundProperties,
    BookProperties, PageProperties, Grid, Rulers, ImportGraphic, Reserved143, Reserved145, Reserved146, Reserved147,
    ShowGrid, SnapGrid, Viewers, Color, Pattern, Line, Polygon, ToolBar, DebugScript, Resources, SaveAsExe, AutoScript,
    EditScript, ButtonGraphics, EditBookScript, EditBackgroundScript, EditPageScript, DebugBookScript,
    DebugBackgroundScript, DebugPageScript, LineEnds, Tool, InsertGraphic, NewViewer, CustomViewer, ViewerTemplate1,
    ViewerTemplate2, ViewerTemplate3, ViewerTemplate4, ViewerTemplate5, ViewerTemplate6, ViewerTemplate7,
    ViewerTemplate8, ShowAll, HideSelected, MoreTemplates, DragDrop, PageSize, File1, File2, File3, File4,
    ImportPhotoCD, Spelling, Clips, CheckLinks, MediaPaths, HyperLink, BRISA_Catalog, BRISA_WidProperties,
    ToolbarHelpText, BRIS_BookExplorer, Passwords, EditSharedScript, BRIS_Actions, IsRCButtonEnabled, File5, File6,
    File7, File8, File9, File10,
};
constexpr ScriptMessage ofOtherVersions[] = {
    Align, Reserved124, SpectrumPalette, OleAction, Reserved255, Reserved263, Reserved269, Reserved270, Reserved294,
    Reserved299,
};
// Help, going to reader level, and the switches of an editor that a reader doesn't have.
constexpr ScriptMessage withoutEffect[] = {
    Reader, UsingHelp, Contents, KeyboardShortcuts, DoHelp, Commands, SearchForHelpOn, Procedures, MenuCommands,
    LexoraReference, Stepbystep, LearningVellumia, TechnicalSupport, PreviewHelp, BRIS_SIM_ShowSimEditor,
    BRIS_SIM_InsertSimulation,
};
// clang-format on

void enterRefusal(ScriptMessage message, size_t command)
{
    // The lists are searched in this order, so a message in two of them would get the first
    // refusal. One that is in none leaves the table alone. The entry is written without the check
    // that COMMAND makes: a command that has a function of its own must not belong to a listed
    // message, or whichever is initialised later decides between a silent overwrite and a failed
    // assertion.
    if (std::ranges::count(forAuthors, message))
        commandFunctions[command] = NotInRuntimeFrameCommand;
    else if (std::ranges::count(ofOtherVersions, message))
        commandFunctions[command] = NotInThisVersionCommand;
    else if (std::ranges::count(withoutEffect, message))
        commandFunctions[command] = [](const CommandCall&) { return uint32_t{1}; };
}

// Fills the table while statics are initialised, by going through behaviours.def with BEHAVIOUR as
// a call. The table itself is constant-initialised, so it is ready by then. When several listed
// messages share a command, the last line decides.
const struct Refusals {
    Refusals()
    {
#define BEHAVIOUR(message, command, answer, reach) enterRefusal(message, command);
#include "runtime/interp/behaviours.def"
    }
} refusals;

}

}

// Statics of one source are initialised in order, so this comes after refusals. Had a listed
// message claimed 129, the assertion in CommandEntry would fail here.
COMMAND(129, interp::MenuItemSelectedCommand)
