// The table of what the system does, with the commands that a reader doesn't have.

#include "runtime/machine/commands.h"

#include "generated/scriptmessage.h"
#include "runtime/language/inner/editing.h"

#include <array>
#include <utility>

namespace runtime {
namespace {

using enum ScriptMessage;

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
// Kept apart from the list above because the script is told something else: NotSupported, not
// OnlyForAuthors.
constexpr ScriptMessage ofOtherVersions[] = {
    Align, Reserved124, SpectrumPalette, OleAction, Reserved255, Reserved263, Reserved269, Reserved270, Reserved294,
    Reserved299,
};
// Help, going to reader level, the switches of an editor that a reader doesn't have, and the items of the print
// preview, which carries them out itself.
constexpr ScriptMessage withoutEffect[] = {
    Reader, UsingHelp, Contents, KeyboardShortcuts, DoHelp, Commands, SearchForHelpOn, Procedures, MenuCommands,
    LexoraReference, Stepbystep, LearningVellumia, TechnicalSupport, PreviewHelp, BRIS_SIM_ShowSimEditor,
    BRIS_SIM_InsertSimulation, Draft, Zoom, Margins, Header, Footer, Options,
};
// clang-format on

uint32_t refuseToReader(const CommandCall&) { return refuse(ScriptError::OnlyForAuthors); }
uint32_t refuseInThisVersion(const CommandCall&) { return refuse(ScriptError::NotSupported); }
// The 1 is what commands here return when they have done their work, and no error is raised, so
// the sender sees a command that succeeded.
uint32_t doNothing(const CommandCall&) { return 1; }

// A message's number is its index in both arrays. They end with LastOleVerb, whose own number must
// be an index too, hence the + 1.
struct Table {
    std::array<Behaviour, size_t(LastOleVerb) + 1> rows;
    // With the sanitizers a function's address is no constant that could tell.
    std::array<bool, size_t(LastOleVerb) + 1> isEntered{};
};

// Worked out while compiling, so a message entered twice or a number past LastOleVerb stops the
// build and not the reader. Rows of behaviours.def go in first, then the three lists; a message
// may stand in one of these four places only.
constexpr Table table = [] {
    Table all;
    const auto enter = [&](ScriptMessage message, const Behaviour& behaviour) {
        // exchange hands back the old flag: false at the first entry, true at a second one for the
        // same message. The throw is then reached, and as that is no constant expression, the
        // compiler stops here.
        if (std::exchange(all.isEntered[size_t(message)], true))
            throw "the message is refused, or has a row, already";
        all.rows[size_t(message)] = behaviour;
    };
    // Just for the macro: the second column of a row is pasted behind Result::, so it must read
    // None or Value. It becomes the bool of the row.
    enum class Result { None, Value };
#define BEHAVIOUR(message, result, reach) \
    enter(message, {commands::message, Result::result == Result::Value, pcode::Reach::reach});
#include "runtime/machine/behaviours.def"
    // These rows give the function alone; the other members of Behaviour keep their defaults.
    for (const ScriptMessage message : forAuthors)
        enter(message, {refuseToReader});
    for (const ScriptMessage message : ofOtherVersions)
        enter(message, {refuseInThisVersion});
    for (const ScriptMessage message : withoutEffect)
        enter(message, {doNothing});
    return all;
}();

// Expanded for each item of menuitems.h. A row from one of the three lists satisfies it as well,
// for enter sets isEntered for them too.
#define MENUITEM(item, message) \
    static_assert(table.isEntered[message], "menus.txt: the message of " #item " needs a row in behaviours.def");
#include "generated/menuitems.h"

}

// The table itself is seen in this file only; others use this copy, where place n still belongs to
// message n. It is filled as the program starts, so initializers of other globals can't count on
// it.
std::vector<Behaviour> behaviours(table.rows.begin(), table.rows.end());

}
