// Which of the system's commands can be used now, and which are checked. Nothing is kept:
// the rules look at the viewer of the command whenever a pop-up opens, a key is pressed or a
// script asks. Items of other commands stay as scripts have left them.
//
// A reader has no tool that selects objects for the user, so the commands that need one
// are always gray.

#include "runtime/viewers/inner/menus.h"

#include "base/store/textsteps.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "base/value/stack.h"
#include "common/guards.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "platform/clipboard.h"
#include "platform/menu.h"
#include "platform/settings.h"
#include "runtime/machine/dispatch.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/state.h"
#include "runtime/viewers/characterformat.h"
#include "runtime/viewers/menus.h"
#include "runtime/viewers/preview.h"
#include "runtime/viewers/selection.h"
#include "runtime/viewers/viewerwindows.h"
#include "util/language.h"
#include "util/names.h"

using enum ScriptMessage;

namespace runtime {
namespace {

// Works out from the command in an item's record whether the item is gray, checked or captioned
// anew, and writes that into the Windows menu. InitMenuPopupState does so for a whole pop-up as it
// opens, and isItemEnabled for one item before its gray flag is read. Both go through
// UpdateMenuItemState, which gets the answer from stateOf. IsMenuCommandEnabled first tries the
// commands that need no item and then looks for one in the bar. The rules depend on the current
// viewer, so that has to be set before they are asked.
constexpr uint32_t alignCaptionText = 11000, paletteCaptionText = 11001;
constexpr uint16_t oneHotword = 3;

// True while InitMenuPopupState runs, its message to scripts included.
bool entering = false;

// What a rule says of an item. An empty caption leaves the text as it is, but an unset check mark
// is taken away from the item.
struct ItemState {
    bool enabled = true;
    bool checked = false;
    std::optional<RuntimeText> caption = {};
};

// A question that fails counts as 0, so the rules read it as "no" and the command turns gray.
ARG quietly(const Result<ARG>& answer) { return answer ? *answer : 0; }

// The low word of undoState is the kind of step, and a high word other than 0 says that the step
// was undone and can be redone. 0x00010002 is a step of kind 2 waiting for redo.
bool asksForRedo(const VIEWER& viewer) { return HIWORD(viewer.selection.undoState) != 0; }

// A picture in a text is one character.
bool isGraphicSelected(const FocusInfo& focus) { return focus.selectionLength == 1; }

bool mayHoldText(ObjectClass kind) { return kind != ObjectClass::MemoryBlock && kind != ObjectClass::Button; }

bool hasTextFocus(const FocusInfo& focus)
{
    return mayHoldText(focus.objectClass) && focus.level != FocusLevel::Inactive;
}

// The editor of headers and footers, which belongs to a print run, works on a text that would be locked.
bool isTextLocked(const VIEWER& viewer)
{
    const FocusInfo& focus = viewer.focus;
    // A field of the background cannot be edited from the page in front of it, only when the
    // viewer shows the background itself.
    const bool liesBehindPage =
        focus.objectClass == ObjectClass::Field && focus.layerClass == ObjectClass::Background && viewer.onPage;
    return !state.printing && (focus.textLocked || liesBehindPage);
}

bool isTextBlocked(const VIEWER& viewer)
{
    // In a field that selects lines, a selection is a choice of the reader and not a stretch of
    // text to work on.
    return isTextLocked(viewer) || (viewer.focus.selectsLines && isField(viewer.focus.objectClass));
}

bool isTextEditable(const VIEWER& viewer)
{
    const ObjectClass kind = viewer.focus.objectClass;
    // Only a combo box has to be asked whether it can be edited; if the question fails, it cannot.
    // For the rest, being a field that is not blocked is enough.
    return !isTextBlocked(viewer)
        && (kind == ObjectClass::ComboBox
                ? quietly(ask(CdbGetFocusProp, viewer.instance, Property::Editable, 0, 0)) != 0
                : isField(kind));
}

bool mayTakeText(const VIEWER& viewer, ScriptMessage command)
{
    // What Find has selected in a text for reading can be quoted.
    const bool isReadable = command == Copy && isField(viewer.focus.objectClass) && !viewer.focus.selectsLines;
    // Clear needs no selection, the other commands do. With five characters selected in a locked
    // field, Copy is allowed, while Cut and Clear are not.
    return (isReadable || isTextEditable(viewer)) && (command == Clear || viewer.focus.selectionLength != 0);
}

// Clear, Copy and Cut.
bool mayTake(const VIEWER& viewer, ScriptMessage command)
{
    if (hasTextFocus(viewer.focus))
        return mayTakeText(viewer, command);
    // A book keeps its only page.
    return isLayerSelected(viewer.selection)
        && (command == Copy || quietly(getProperty(viewer.instance, viewer.bookRef, Property::PageCount)) > 1);
}

bool clipboardHas(std::initializer_list<uint32_t> formats)
{
    return std::ranges::any_of(formats, IsClipboardFormatAvailable);
}

bool mayPaste(const VIEWER& viewer)
{
    const ClipboardFormats& own = state.formats;
    // Once the clipboard has something that a text can take, the text alone decides: a locked
    // field refuses even if a page lies on the clipboard too. The page formats count only when
    // this test fails.
    if (mayHoldText(viewer.focus.objectClass)
        && clipboardHas({own.text, CF_DIB, CF_BITMAP, CF_METAFILEPICT, own.richText, CF_TEXT}))
        return !isTextBlocked(viewer);
    return clipboardHas({own.pageAndBackground, own.page});
}

ItemState undoState(const VIEWER& viewer)
{
    // A step in a text can be taken back only while that text can still be edited. Steps of other
    // kinds do not depend on the focus.
    const bool changesText = isTextStep(UndoType(LOWORD(viewer.selection.undoState)));
    if (!viewer.selection.undoState || (changesText && !isTextEditable(viewer)))
        return {.enabled = false, .caption = RuntimeText::CannotUndoItem};
    return {.caption = asksForRedo(viewer) ? RuntimeText::RedoItem : RuntimeText::UndoItem};
}

// Checked when those bits of the font's style are as wanted.
ItemState styleState(const VIEWER& viewer, uint8_t bits, uint8_t wanted)
{
    if (isTextBlocked(viewer))
        return {.enabled = false};
    const ErrorsOff silent;
    CharFormat format;
    // The format may be read only after the request has succeeded. If it fails, the item stays
    // usable and is just not checked. Comparing under a mask lets Regular ask for 0, that is, for
    // none of the emphasis and script position bits.
    return {.checked = ScriptRequestFocusProps(&format, emptyValue) && (format.font.style & bits) == wanted};
}

ItemState graphicState(const VIEWER& viewer, ScriptMessage command)
{
    // The same test makes ToggleCommandAlternate turn InsertGraphic into Graphic, so the caption
    // set here agrees with the command that is carried out.
    const bool onGraphic = isGraphicSelected(viewer.focus);
    if (state.printing || isTextLocked(viewer) || viewer.focus.objectClass == ObjectClass::ComboBox
        || !IsScriptCommandContext() || (command == Graphic && !onGraphic))
        return {.enabled = false};
    return {.caption = onGraphic ? RuntimeText::GraphicItem : RuntimeText::InsertGraphicItem};
}

bool hasRecordFields(const VIEWER& viewer)
{
    return quietly(sendMessage(viewer.instance, viewer.bkgndRef, StoreMessage::CountOfClass, ObjectClass::RecordField));
}

bool hasExtensions(const VIEWER& viewer)
{
    const HeapSection kept(environment.heap);
    ENVPACKET* const packet = &environment;
    const VALUE list = valueIn(quietly(getProperty(viewer.instance, viewer.bookRef, Property::ClassSources, packet)));
    // The kind is tested before the size, because a failed question gives a value that need not be
    // a stack.
    return kindOf(list) == KindStack && STACKgetSize(packet, list) != 0;
}

// Nothing: the command has no rule.
std::optional<ItemState> stateOf(ScriptMessage command, bool isEnabledNow)
{
    // The rules for fonts and graphics call functions that are given no viewer, so the viewer of
    // the command has to be the current one while they run. The reference is taken after the
    // switch for the same reason.
    const CurrentViewerKept before;
    SetCurrentViewer(&viewerOfCommand(command, currentViewer()));
    const VIEWER& viewer = currentViewer();
    const PreviewState& preview = PrintPreviewState;
    switch (command) {
    case Clear:
    case Copy:
    case Cut:
        return ItemState{mayTake(viewer, command)};
    case Paste:
    case PasteSpecial:
        return ItemState{mayPaste(viewer)};
    case Undo:
    case Redo:
        return undoState(viewer);
    case SelectAll:
        return ItemState{hasTextFocus(viewer.focus) && !isTextBlocked(viewer)};
    case SelectPage:
        return ItemState{viewer.onPage};
    case Duplicate:
        return ItemState{false};
    case InsertGraphic:
    case Graphic:
        return graphicState(viewer, command);

    case Save:
    case SaveAs:
    case SaveOptimize:
        return ItemState{!state.launched};
    case SaveAsExe:
        // This rule can take the item away but not give it back: an item that is already gray
        // stays gray.
        return ItemState{isEnabledNow && !state.launched};
    case PrintPages:
        return ItemState{!state.printing};
    case PrintReport:
        return ItemState{hasRecordFields(viewer)};
    case SendMail:
        // Reads the MAPI entry in the MAIL section of WIN.INI; a missing entry counts as 0 and
        // leaves the item gray.
        return ItemState{GetProfileInt("MAIL", "MAPI", 0) != 0};
    case RemoveExtension:
        return ItemState{hasExtensions(viewer)};
    case ShowHotWords:
        return ItemState{.checked = state.hotwordsShown};

    case Bold:
        return styleState(viewer, FDESC::Bold, FDESC::Bold);
    case Italic:
        return styleState(viewer, FDESC::Italic, FDESC::Italic);
    case Underline:
        return styleState(viewer, FDESC::Underline, FDESC::Underline);
    case StrikeOut:
        return styleState(viewer, FDESC::Strikeout, FDESC::Strikeout);
    case Regular:
        return styleState(viewer, FDESC::Emphasis | FDESC::ScriptPosition, 0);
    case NormalScript:
        return styleState(viewer, FDESC::ScriptPosition, 0);
    case SubScript:
        return styleState(viewer, FDESC::ScriptPosition, FDESC::Subscript);
    case SuperScript:
        return styleState(viewer, FDESC::ScriptPosition, FDESC::Superscript);
    case Character:
        return ItemState{!isTextBlocked(viewer)};
    case Paragraph:
        return ItemState{!isTextBlocked(viewer) && viewer.focus.objectClass != ObjectClass::ComboBox};

    case Draft:
        return ItemState{state.previewed != nullptr, preview.draft};
    case Zoom:
        return ItemState{true, preview.zoomed};
    case Margins:
        // Gray only in a preview whose margins are fixed. Outside a preview the item stays usable
        // and shows the setting.
        return state.previewed && preview.marginsFixed ? ItemState{false} : ItemState{true, preview.adjustsMargins};
    case Border:
        return ItemState{state.previewed != nullptr, preview.border};
    case Cliptext:
        return ItemState{!state.previewed, preview.clipText};
    case Header:
    case Footer:
        // Not the same as having no rule: the item is enabled and unchecked each time, whatever a
        // script has made of it.
        return ItemState{};
    default:
        return {};
    }
}

// The system shows no help, but a book may.
bool answersHelp(const VIEWER& viewer, ScriptMessage command)
{
    // Only looks for a handler and sends nothing. The packet points into the local name, which
    // therefore has to live until the lookup is done.
    const auto answers = [](ScriptMessage message, VALUE object) {
        const std::string name = nameOfCommand(uint16_t(message));
        MSGPACKET packet{.mode = SearchUpward, .name = name.c_str(), .searchFrom = object, .target = object};
        packet.nameHash = uint16_t(CompilerHashName(packet.name, packet.category));
        return MsgLookupHandler(packet);
    };
    // A handler of MenuItemSelected counts as well, since the choice of any item can reach the
    // book that way.
    return answers(command, viewer.pageRef) || answers(MenuItemSelected, viewer.viewerRef);
}

// The commands that work by key even when the bar has no item for them.
bool QuickCommandCheck(ScriptMessage command)
{
    const VIEWER& viewer = currentViewer();
    // False here does not yet mean disabled. When a redo is due, IsMenuCommandEnabled goes on to
    // the items of the bar, where Undo is exchanged for Redo.
    if (command == Undo || command == Redo)
        return undoState(viewer).enabled && !asksForRedo(viewer);
    if (command == Paste || command == PasteSpecial)
        return mayPaste(viewer);
    return (command == Clear || command == Copy || command == Cut) && mayTake(viewer, command);
}

void enable(MenuPlace place, bool enabled)
{
    EnableMenuItem(place.menu, place.position, MF_BYPOSITION | (enabled ? MF_ENABLED : MF_GRAYED));
}

void updatePopupState(MenuPlace place)
{
    // These two pop-ups are known by their exact localized caption, so one that has been renamed
    // is left alone, like every other pop-up.
    if (const std::string caption = place.caption(); caption == localizedString(alignCaptionText))
        enable(place, false);
    else if (caption == localizedString(paletteCaptionText))
        enable(place, true);
}

void tellOfEntering(VIEWER& viewer, MENUBAR& bar, HMENU popup)
{
    // The caption belongs to the entry in the menu above, not to the pop-up's handle, so that
    // entry has to be found first.
    const std::optional<MenuPlace> place = findPlaceOfPopup(bar.menu, popup);
    const MENUITEMREC* const record = place ? findMenuItemRecord(bar, *place) : nullptr;
    if (!record)
        return;
    const Replaced fromOutside(environment.idleLevel, environment.frame);
    const HeapSection kept(environment.heap);
    VALUE captionName = emptyValue, commandName = emptyValue;
    newString(&environment, &captionName, MakeMenuItemName(place->caption()));
    newString(&environment, &commandName, record->name);
    tellObject(viewer, viewer.viewerRef, EnterMenu, {captionName, commandName});
}

}

// Gives the other half of a command when the viewer's state calls for it: Undo becomes Redo while
// a redo is due, and Group becomes Ungroup when exactly one object is selected. It works one way
// only, so Redo stays Redo. Entries for windows fall together, 0xF405 becoming 0xF400, and any
// other number comes back unchanged.
uint16_t ToggleCommandAlternate(uint16_t command)
{
    // The entries of the system menu that switch to other windows.
    constexpr uint16_t firstWindowEntry = 0xF400, lastWindowEntry = 0xF4FF;
    const VIEWER& viewer = currentViewer();
    const struct {
        ScriptMessage command, alternate;
        bool holds;
    } pairs[] = {
        {Undo, Redo, asksForRedo(viewer)},
        {Background, Foreground, !viewer.onPage},
        {Group, Ungroup, viewer.selection.count == 1},
        {CreateHotword, RemoveHotword, viewer.focus.hotwordState == oneHotword},
        {InsertGraphic, Graphic, isGraphicSelected(viewer.focus)},
    };
    for (const auto& pair : pairs)
        if (pair.holds && pair.command == ScriptMessage{command})
            return uint16_t(pair.alternate);
    return command >= firstWindowEntry && command <= lastWindowEntry ? firstWindowEntry : command;
}

bool isItemEnabled(MENUBAR& bar, std::optional<MenuPlace> item)
{
    // The flag in the menu may be old, as its pop-up need not have been opened since the state
    // changed. Asking therefore also renews the caption and check mark; a missing item counts as
    // disabled.
    if (item)
        UpdateMenuItemState(bar, *item);
    return item && !(item->flags() & MF_GRAYED);
}

bool isCommandOfText(ScriptMessage command)
{
    // InsertGraphic and Graphic are not in this list, so viewerOfCommand leaves them with the
    // viewer of the menu.
    constexpr ScriptMessage ofText[] = {
        Undo,   Redo,      Cut,       Copy,    Paste,        PasteSpecial, Clear,       SelectAll, Bold,
        Italic, Underline, StrikeOut, Regular, NormalScript, SubScript,    SuperScript, Character, Paragraph,
    };
    return std::ranges::count(ofText, command) != 0;
}

VIEWER& viewerOfCommand(ScriptMessage command, VIEWER& ofMenu)
{
    VIEWER* const active = isCommandOfText(command) ? lastActiveViewer() : nullptr;
    // The last active viewer gets a text command only if it has a text in focus or objects
    // selected. Otherwise the command stays with the viewer of the menu, so there is always one to
    // return.
    const bool hasSelected = active && (isTextClass(active->focus.objectClass) || active->selection.count > 0);
    return hasSelected ? *active : ofMenu;
}

bool IsMenuCommandEnabled(MENUBAR& bar, uint16_t command)
{
    // Numbers from firstMenuItemId up are ids of items in this bar; those below are commands, for
    // which an item has yet to be found.
    if (command >= firstMenuItemId)
        return isItemEnabled(bar, findMenuItemById(bar.menu, command));
    if (ScriptMessage{command} == Exit || QuickCommandCheck(ScriptMessage{command}))
        return true;
    // One item may stand for both halves of a command, as Undo does.
    const auto alternate = findMenuItemOfCommand(bar, ScriptMessage{ToggleCommandAlternate(command)});
    return isItemEnabled(bar, alternate ? alternate : findMenuItemOfCommand(bar, ScriptMessage{command}));
}

void UpdateMenuItemState(MENUBAR& bar, MenuPlace item)
{
    MENUITEMREC* const record = findMenuItemRecord(bar, item);
    // The field unanswered remembers whether the item was last made gray here. If it agrees with
    // the flag, nobody has interfered and the handlers are looked up again. If a script has
    // enabled an item that was gray for want of an answer, the two differ and the item is left to
    // the script.
    const bool isHelp = record && (record->symbol == uint16_t(Contents) || record->symbol == uint16_t(PreviewHelp));
    // Else a script has made it gray, or not.
    if (isHelp && record->unanswered == ((item.flags() & MF_GRAYED) != 0)) {
        record->unanswered = !answersHelp(currentViewer(), ScriptMessage{record->symbol});
        enable(item, !record->unanswered);
    }
    // The present flag goes along because SaveAsExe builds on it. Commands without a rule, the two
    // for help among them, end here.
    const auto now = record ? stateOf(ScriptMessage{record->symbol}, !(item.flags() & MF_GRAYED)) : std::nullopt;
    if (!now)
        return;
    if (now->caption)
        item.setCaption(runtimeText(*now->caption));
    CheckMenuItem(item.menu, item.position, MF_BYPOSITION | (now->checked ? MF_CHECKED : MF_UNCHECKED));
    enable(item, now->enabled);
}

bool isEnteringMenu() { return entering; }

void InitMenuPopupState(HWND frame, HMENU popup)
{
    VIEWER* const viewer = ViewerFromWindow(frame);
    MENUBAR* const bar = viewer ? GetMenuBar(*viewer) : nullptr;
    // An object that is edited in place has menus of its own among ours.
    if (!bar || !bar->popups.contains(popup))
        return;
    const CurrentViewerKept before;
    // UpdateMenuItemState starts from the current viewer, which need not be the one whose menu
    // opens.
    SetCurrentViewer(viewer);
    const Replaced guard(entering, true);
    for (MenuPlace place{popup}; int(place.position) < GetMenuItemCount(popup); place.position++)
        if (place.popup())
            updatePopupState(place);
        else
            UpdateMenuItemState(*bar, place);
    // Sent last, so that what a script changes in its handler is not overwritten by the rules
    // during this opening. In a preview no message is sent.
    if (!state.previewed)
        tellOfEntering(*viewer, *bar, popup);
}

}
