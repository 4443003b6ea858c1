// What the status bar says about a menu item: its own help text, or the system's sentence
// for its command.

#include "runtime/viewers/inner/menus.h"

#include "generated/scriptmessage.h"
#include "platform/menu.h"
#include "platform/window.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/menus.h"
#include "util/language.h"

namespace runtime {
namespace {

using enum ScriptMessage;

// The text is one of the language library's.
template<class Key> struct Prompt {
    Key key;
    uint16_t text;
};

constexpr uint16_t systemMenuPrompt = 10110, exitPreviewPrompt = 10300;
constexpr uint32_t taskListCommand = 0xF130;

// clang-format off
constexpr Prompt<ScriptMessage> ofCommands[] = {
    {None, 10133}, {Reserved41, 10134}, {SizeToPage, 10135}, {Reserved43, 10136},
    {Reserved44, 10137}, {Reserved45, 10138}, {Reserved46, 10139}, {Reserved47, 10140},
    {Align, 10141}, {DrawCentered, 10142}, {DrawDirect, 10143}, {Reshape, 10144}, {Transparent, 10145},
    {UseWindowsColors, 10146}, {Author, 10147}, {Clear, 10148}, {Copy, 10149}, {Cut, 10150}, {NewPage, 10151},
    {NewBackground, 10152}, {Paste, 10153}, {Redo, 10154}, {Reader, 10155}, {SelectAll, 10156}, {Undo, 10157},
    {AboutVellumia, 10158}, {Exit, 10159}, {New, 10160}, {Open, 10161}, {PrintPages, 10162}, {PrintReport, 10163},
    {Save, 10164}, {SaveAs, 10165}, {Back, 10166}, {History, 10167}, {Background, 10168}, {Command, 10169},
    {Reserved124, 10170}, {First, 10171}, {Foreground, 10172}, {Last, 10173}, {Next, 10174}, {Previous, 10175},
    {Search, 10176}, {Replace, 10177}, {Sort, 10179}, {ShowHotWords, 10180}, {HowToUseHelp, 10182}, {Contents, 10183},
    {BringCloser, 10184}, {BringToFront, 10185}, {Properties, 10186}, {BackgroundProperties, 10187},
    {BookProperties, 10188}, {PageProperties, 10189}, {Group, 10190}, {SendFarther, 10191}, {SendToBack, 10192},
    {Ungroup, 10193}, {Bold, 10194}, {NormalScript, 10195}, {SubScript, 10196}, {SuperScript, 10197},
    {Character, 10198}, {Grid, 10199}, {Italic, 10201}, {Paragraph, 10202}, {Rulers, 10203}, {StrikeOut, 10204},
    {Underline, 10205}, {Draft, 10206}, {Run, 10207}, {Zoom, 10208}, {Margins, 10209}, {Border, 10210},
    {Cliptext, 10211}, {Header, 10212}, {Footer, 10213}, {DoHelp, 10214}, {CreateHotword, 10215},
    {RemoveHotword, 10216}, {StartRecording, 10217}, {StopRecording, 10218}, {SelectPage, 10219}, {Import, 10220},
    {Export, 10221}, {ImportGraphic, 10222}, {Commands, 10223}, {SearchForHelpOn, 10224}, {FlipHorizontal, 10225},
    {FlipVertical, 10226}, {RotateLeft, 10227}, {RotateRight, 10228}, {PasteSpecial, 10229}, {InsertOleObject, 10230},
    {OleLinks, 10231}, {OleAction, 10232}, {StatusBar, 10233}, {ToolBar, 10234}, {Resources, 10235}, {Clips, 10236},
    {SaveOptimize, 10237}, {SaveAsExe, 10238}, {Viewers, 10240}, {DebugScript, 10241}, {Tutorial, 10242},
    {KeyboardShortcuts, 10243}, {MenuCommands, 10244}, {LexoraReference, 10245}, {Stepbystep, 10246},
    {LearningVellumia, 10247}, {TechnicalSupport, 10248}, {CustomEdit, 10249}, {PrintSetup, 10250},
    {SpectrumPalette, 10251}, {Color, 10252}, {Line, 10253}, {Pattern, 10254}, {Polygon, 10255}, {LineEnds, 10256},
    {ImportPhotoCD, 10257}, {SendMail, 10258}, {AddExtension, 10259}, {RemoveExtension, 10260}, {AddSysbook, 10261},
    {RemoveSysbook, 10262}, {ShowGrid, 10263}, {SnapGrid, 10264}, {EditScript, 10265}, {EditBookScript, 10266},
    {DebugBookScript, 10267}, {Regular, 10268}, {Tool, 10269}, {AlignLeft, 10270}, {AlignRight, 10271},
    {AlignTop, 10272}, {AlignBottom, 10273}, {AlignHorizontal, 10274}, {AlignVertical, 10275}, {Duplicate, 10276},
    {Procedures, 10277}, {File1, 10278}, {NewViewer, 10279}, {CustomViewer, 10280}, {ViewerTemplate1, 10281},
    {InsertGraphic, 10282}, {Graphic, 10283}, {ReaderRightClick, 10284}, {AuthorRightClick, 10285},
    {CloseWindow, 10286}, {Options, 10287}, {DragDrop, 10288}, {PreviewHelp, 10289}, {BRIS_Actions, 10291},
    {BRISA_WidProperties, 10292},
};

// By the number of the menu's name.
constexpr Prompt<uint16_t> ofPopups[] = {
    {1, 10100}, {2, 10101}, {3, 10108}, {4, 10103}, {5, 10104}, {6, 10105}, {7, 10102}, {8, 10106}, {9, 10107},
    {10, 10109}, {11, 10110}, {12, 10111}, {14, 10112}, {15, 10113}, {16, 10114}, {17, 10115}, {18, 10116}, {19, 10129},
    {20, 10118}, {21, 10119}, {22, 10120}, {23, 10121}, {24, 10122}, {26, 10124}, {27, 10125}, {28, 10126}, {29, 10127},
    {30, 10128}, {31, 10117}, {32, 10130}, {33, 10131},
};

constexpr Prompt<uint32_t> ofSystemMenu[] = {
    {SC_CLOSE, 10293}, {SC_MAXIMIZE, 10294}, {SC_MINIMIZE, 10295}, {SC_MOVE, 10296}, {SC_RESTORE, 10297},
    {SC_SIZE, 10298}, {taskListCommand, 10299},
};
// clang-format on

// Numbered commands that share one sentence.
constexpr struct {
    ScriptMessage first, last, group;
} families[] = {
    {ViewerTemplate2, ViewerTemplate8, ViewerTemplate1},
    {File2, File4, File1},
    {File5, File10, File1},
    {FirstOleVerb, LastOleVerb, OleAction},
};

template<class Key, size_t count> std::string promptIn(const Prompt<Key> (&prompts)[count], Key key)
{
    const auto found = std::ranges::find(prompts, key, &Prompt<Key>::key);
    return found == std::end(prompts) ? "" : localizedString(found->text);
}

ScriptMessage PromptGroup(ScriptMessage command)
{
    for (const auto& family : families)
        if (command >= family.first && command <= family.last)
            return family.group;
    return ScriptMessage{ToggleCommandAlternate(uint16_t(command))};
}

std::string promptOfCommand(uint16_t number)
{
    const ScriptMessage command{number};
    return command == Exit && state.previewed ? localizedString(exitPreviewPrompt)
                                              : promptIn(ofCommands, PromptGroup(command));
}

}

std::string GetMenuPromptText(const VIEWER& viewer, HMENU menu, uint16_t item, uint16_t flags)
{
    const bool isPopup = flags & MF_POPUP;
    if (flags & MF_SEPARATOR)
        return "";
    if (flags & MF_SYSMENU)
        return isPopup ? localizedString(systemMenuPrompt) : promptIn(ofSystemMenu, uint32_t{item});
    if (!isPopup && !isMenuItemId(item))
        return promptOfCommand(item);

    MENUBAR* const bar = GetMenuBar(viewer);
    const std::optional<MenuPlace> place = isPopup ? MenuPlace{menu, item} : findMenuItemById(menu, item);
    const MENUITEMREC* const record = bar && place ? findMenuItemRecord(*bar, *place) : nullptr;
    if (!record)
        return "";
    if (!record->help.empty() || !record->symbol)
        return record->help;
    return isPopup ? promptIn(ofPopups, record->symbol) : promptOfCommand(record->symbol);
}

}
