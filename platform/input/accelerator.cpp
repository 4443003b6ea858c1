// Tables of keys that stand for commands.

#include "platform/inner/handle.h"
#include "platform/input.h"
#include "platform/module.h"

namespace platform {
namespace {

// Turns a module's resource into a table of rows behind a handle and compares key messages with
// it. LoadAccelerators builds the table; IsAccelerator walks its rows in their stored order, where
// the first fit wins, and TranslateAccelerator sends that row's command to the window.
constexpr int acceleratorResource = 9;

struct Accelerator {
    uint16_t flags, key, command;
};
using AcceleratorTable = std::vector<Accelerator>;

Table<AcceleratorTable, Kind::Accelerators>& tables() { return Table<AcceleratorTable, Kind::Accelerators>::lasting(); }

// Rows of flags, key, command and an unused word.
HACCEL loadTable(HMODULE module, HRSRC resource)
{
    const auto* bytes = static_cast<const uint8_t*>(LockResource(LoadResource(module, resource)));
    if (!bytes)
        return 0;
    // Low byte first: 0x34 followed by 0x12 gives 0x1234.
    const auto word = [&](size_t at) { return uint16_t(bytes[at] | bytes[at + 1] << 8); };
    auto table = std::make_shared<AcceleratorTable>();
    // A rest shorter than a row is dropped, so 20 bytes give two rows.
    for (size_t at = 0; at + 8 <= SizeofResource(module, resource); at += 8)
        table->push_back({word(at), word(at + 2), word(at + 4)});
    return tables().add(std::move(table));
}

bool fits(const Accelerator& a, const MSG& message)
{
    if (a.key != uint16_t(message.wParam))
        return false;
    // Bit 29 is set while Alt is held.
    const bool alt = message.lParam & 1 << 29;
    // A character already reflects Shift and Ctrl, so only Alt is compared for such rows.
    if (!(a.flags & FVIRTKEY))
        return (message.message == WM_CHAR || message.message == WM_SYSCHAR) && alt == bool(a.flags & FALT);
    // Modifiers must match exactly: a row with FCONTROL alone doesn't fit Ctrl+Shift with the same
    // key.
    return (message.message == WM_KEYDOWN || message.message == WM_SYSKEYDOWN) && alt == bool(a.flags & FALT)
        && (GetKeyState(VK_SHIFT) < 0) == bool(a.flags & FSHIFT)
        && (GetKeyState(VK_CONTROL) < 0) == bool(a.flags & FCONTROL);
}

}

HACCEL LoadAccelerators(HMODULE module, uint32_t id)
{
    return loadTable(module, FindResource(module, int(id), acceleratorResource));
}

bool IsAccelerator(HACCEL table, const MSG* message, uint16_t* command)
{
    const std::shared_ptr<AcceleratorTable> rows = tables().get(table);
    if (!rows)
        return false;
    for (const Accelerator& a : *rows)
        if (fits(a, *message)) {
            if (command)
                *command = a.command;
            return true;
        }
    return false;
}

int TranslateAccelerator(HWND window, HACCEL table, const MSG* message)
{
    uint16_t command = 0;
    if (!IsWindow(window) || !IsAccelerator(table, message, &command))
        return 0;
    // The 1 in the high word marks an accelerator: command 100 arrives as 0x10064.
    SendMessage(window, WM_COMMAND, MAKELONG(command, 1), 0);
    return 1;
}

}
