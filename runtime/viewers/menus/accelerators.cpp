// Keys that stand for the commands of menus. The key of a command that can't be used now
// goes on to the window that has the focus, like any other.

#include "runtime/viewers/menus.h"

#include "generated/scriptmessage.h"
#include "platform/input.h"
#include "runtime/shared/state.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/inner/menus.h"

namespace runtime {
namespace {

// Turns a key press and the modifiers held with it into a command. translateMainAccelerators tries
// the fixed editing keys before those of the main viewer's bar, so a bar can't take over Ctrl+C
// while Copy is enabled. TranslateRuntimeAccelerator then sends the command to the preview or
// tells the scripts of the chosen item. editCommandOfKey only names the command and leaves it to
// the caller to carry it out. Both look up the same code, with these bits above the byte of the
// virtual key.
constexpr uint16_t alt = 0x100, shift = 0x200, ctrl = 0x400;

AccelTable::value_type keyFor(ScriptMessage command, int key) { return {uint16_t(key), uint16_t(command)}; }

const AccelTable editKeys = {
    keyFor(ScriptMessage::Clear, VK_DELETE),         keyFor(ScriptMessage::Copy, ctrl | 'C'),
    keyFor(ScriptMessage::Copy, ctrl | VK_INSERT),   keyFor(ScriptMessage::Cut, ctrl | 'X'),
    keyFor(ScriptMessage::Cut, shift | VK_DELETE),   keyFor(ScriptMessage::Paste, ctrl | 'V'),
    keyFor(ScriptMessage::Paste, shift | VK_INSERT), keyFor(ScriptMessage::Undo, ctrl | 'Z'),
    keyFor(ScriptMessage::Undo, alt | VK_BACK),
};
// A bar may give its items any key, and call them what it likes. Everybody knows these.
const AccelTable knownKeys = {
    keyFor(ScriptMessage::Open, ctrl | 'O'),       keyFor(ScriptMessage::Save, ctrl | 'S'),
    keyFor(ScriptMessage::PrintPages, ctrl | 'P'), keyFor(ScriptMessage::Character, VK_F1 + 5),
    keyFor(ScriptMessage::Paragraph, VK_F1 + 6),
};

std::optional<uint16_t> FindAccelEntry(const AccelTable& table, const MSG& message)
{
    // Bit 29 of lParam is set while Alt is down. Such keys arrive as WM_SYSKEYDOWN, so both
    // messages are let through.
    constexpr LPARAM altHeld = 1 << 29;
    if (message.message != WM_KEYDOWN && message.message != WM_SYSKEYDOWN)
        return {};
    const int held = (message.lParam & altHeld ? alt : 0) | (GetKeyState(VK_SHIFT) < 0 ? shift : 0)
        | (GetKeyState(VK_CONTROL) < 0 ? ctrl : 0);
    // The modifiers must match exactly: Ctrl+S is 0x453, and with Shift it becomes 0x653 and
    // doesn't find that entry.
    const auto found = table.find(uint16_t(held | LOBYTE(message.wParam)));
    return found == table.end() ? std::nullopt : std::optional(found->second);
}

void sendToPreview(uint16_t command)
{
    // A 1 in the upper word of WM_COMMAND's wParam marks a command that comes from a key.
    constexpr uint16_t byKey = 1;
    SendMessage(mainViewer().hwndFrame, WM_COMMAND, MAKELONG(command, byKey), 0);
}

bool TranslateRuntimeAccelerator(MENUBAR& menus, const AccelTable& table, const MSG& key)
{
    const std::optional<uint16_t> command = FindAccelEntry(table, key);
    if (!command || !IsMenuCommandEnabled(menus, *command))
        return false;
    if (state.previewed)
        sendToPreview(*command);
    else if (auto chosen = chosenIn(&menus, *command)) {
        chosen->captionName.clear();
        // Whoever presses the key has not read it.
        if (isMenuItemId(*command))
            chosen->isKnown = FindAccelEntry(knownKeys, key) == chosen->symbol;
        tellItemSelected(currentViewer(), currentViewer().viewerRef, *chosen);
    }
    // An enabled command uses up the key even if chosenIn finds no item for it.
    return true;
}

}

bool translateMainAccelerators(const MSG& key)
{
    MENUBAR* const bar = GetMenuBar(mainViewer());
    // Beside a modal viewer the menus rest, but he edits there as anywhere.
    return bar
        && (TranslateRuntimeAccelerator(*bar, editKeys, key)
            || (IsWindowEnabled(mainViewer().hwndFrame) && TranslateRuntimeAccelerator(*bar, bar->keys, key)));
}

std::optional<ScriptMessage> editCommandOfKey(const MSG& key)
{
    using enum ScriptMessage;
    // Of the bar's keys only those for these commands are answered; with any other, the caller
    // gets nothing.
    constexpr ScriptMessage forTexts[] = {Copy,   Cut,       Paste,     Undo,    Redo,         SelectAll, Bold,
                                          Italic, StrikeOut, Underline, Regular, NormalScript, SubScript, SuperScript};
    if (const std::optional<uint16_t> command = FindAccelEntry(editKeys, key))
        return ScriptMessage{*command};
    const MENUBAR* const bar = mainViewer().menuRec;
    const std::optional<uint16_t> id = bar ? FindAccelEntry(bar->keys, key) : std::nullopt;
    if (!id)
        return std::nullopt;
    // A number of an item says nothing by itself, so its record gives the command, while a system
    // command is its own number. Each item in the bar's keys must have a record, or at() throws.
    const ScriptMessage command{isMenuItemId(*id) ? bar->items.at(*id).symbol : *id};
    return std::ranges::count(forTexts, command) ? std::optional(command) : std::nullopt;
}

}
