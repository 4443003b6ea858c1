// The dialogs in which the user chooses a resource of a book, and names a new one.

#include "resed/inner/manager.h"

#include "base/model/arguments.h"
#include "platform/control.h"
#include "platform/font.h"
#include "platform/input.h"

#include <algorithm>

using namespace resed;

namespace {

// Runs two modal dialogs, one to pick a resource and one to type a name, and makes the text that a
// resource is listed under. A line of the list is known by its data, which packs type and id; its
// name and picture are asked of the store whenever it is drawn. fillList has the store enumerate
// the wanted kinds, and ChooseResDBEnum adds a line for each resource it is given. What a dialog
// works on is a local variable of the function that opens it, reached through DWL_USER from
// WM_INITDIALOG on.
constexpr int chooseDialog = 101, nameDialog = 102, resourceList = 200, nameEdit = 201;
constexpr uint16_t wholeType = 0xFFFF;
constexpr size_t longestDisplayName = 49;
constexpr int entryMargin = 4;

// In the order in which they are listed.
constexpr struct TypeRow {
    EditorKinds bit;
    ResourceType type;
    Text name;
    int heightMetric;
} typeRows[] = {
    {EDITS_BITMAPS, ResourceType::Bitmap, Text::Bitmap, SM_CYICON},
    {EDITS_ICONS, ResourceType::Icon, Text::Icon, SM_CYICON},
    {EDITS_CURSORS, ResourceType::Cursor, Text::Cursor, SM_CYCURSOR},
    {EDITS_MENU_BARS, ResourceType::Menu, Text::MenuBar, SM_CYICON},
    {EDITS_PALETTES, ResourceType::Palette, Text::Palette, SM_CYICON},
};

const TypeRow* findRow(ResourceType type)
{
    const TypeRow* const row = std::ranges::find(typeRows, type, &TypeRow::type);
    return row == std::end(typeRows) ? nullptr : row;
}

struct Choice {
    FileManagerState& manager;
    RESREF resource;

    // Undoes the MAKELONG of ChooseResDBEnum: the high word is the type, the low word the id. The
    // book isn't in the line, as the whole list is from one book.
    RESREF entry(uintptr_t data) const { return {ResourceType(HIWORD(data)), LOWORD(data), resource.book}; }
};

void fillList(HWND dialog, const Choice& choice)
{
    ResourceList list{dialog, resourceList};
    std::string types;
    for (const TypeRow& row : typeRows) {
        if (!(choice.manager.kinds & row.bit))
            continue;
        types += (types.empty() ? "" : textOf(Text::Or)) + textOf(row.name);
        // The callback gets the address of list, a local variable, so it can be used only while
        // this request runs.
        request(choice.manager, {row.type, 0, choice.resource.book}, ClientRequest::Enumerate,
                reinterpret_cast<ARG>(ChooseResDBEnum), toArg(&list));
    }
    // No wanted kind is in the table. The one line added has data 0, thus id 0, which displayName
    // shows as the text for none; OK is disabled, so it can't be chosen.
    if (types.empty()) {
        SendDlgItemMessage(dialog, resourceList, LB_ADDSTRING, 0, 0);
        EnableWindow(GetDlgItem(dialog, IDOK), false);
    } else if (!textOf(Text::Choose).empty() && !textOf(Text::Or).empty()) {
        SetWindowText(dialog, (textOf(Text::Choose) + types).c_str());
    }
    SendDlgItemMessage(dialog, resourceList, LB_SETCURSEL, 0, 0);
    SetFocus(GetDlgItem(dialog, resourceList));
}

void drawEntry(const DRAWITEMSTRUCT& item, const Choice& choice)
{
    const RESREF resource = choice.entry(item.itemData);
    const RECT& line = item.rcItem;
    const bool isSelected = item.itemState & ODS_SELECTED;
    const int height = line.bottom - line.top, before = SaveDC(item.hDC);
    SelectObject(item.hDC, GetStockObject(ANSI_VAR_FONT));
    SetBkColor(item.hDC, GetSysColor(isSelected ? COLOR_HIGHLIGHT : COLOR_WINDOW));
    SetTextColor(item.hDC, GetSysColor(isSelected ? COLOR_HIGHLIGHTTEXT : COLOR_WINDOWTEXT));
    SIZE letter;
    GetTextExtentPoint32(item.hDC, "X", 1, &letter);
    const std::string text = displayName(choice.manager, resource);
    ExtTextOut(item.hDC, line.left + letter.cx + height, line.top + (height - letter.cy) / 2, ETO_OPAQUE, &line,
               text.data(), uint32_t(text.size()), nullptr);
    // The store draws with the font and colours that the device context came with, not with those
    // of the text.
    RestoreDC(item.hDC, before);

    // In a line narrower than it is high, the width limits the square.
    const int side = std::min<int>(height, line.right - line.left);
    const RECT square{line.left, line.top, line.left + side, line.top + side};
    if (resource.id != 0)
        request(choice.manager, resource, ClientRequest::Render, item.hDC, toArg(&square));
}

intptr_t chooseProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        SetWindowLong(dialog, DWL_USER, lParam);
        fillList(dialog, *pointerIn<Choice>(lParam));
        // 0 leaves the focus where fillList has put it; with 1 the dialog would choose a control
        // itself.
        return 0;
    }
    // Stored by WM_INITDIALOG and not before. Measuring takes nothing from it.
    Choice* const choice = pointerIn<Choice>(GetWindowLong(dialog, DWL_USER));
    if (message == WM_MEASUREITEM) {
        auto& item = *pointerIn<MEASUREITEMSTRUCT>(lParam);
        const TypeRow* const row = findRow(ResourceType(HIWORD(item.itemData)));
        // An icon 32 high makes a line of 36. Data with a type that isn't in the table, such as
        // the 0 of the line for none, gets the height of a caption.
        item.itemHeight = uint32_t(GetSystemMetrics(row ? row->heightMetric : SM_CYCAPTION) + entryMargin);
    } else if (message == WM_DRAWITEM) {
        const auto& item = *pointerIn<const DRAWITEMSTRUCT>(lParam);
        // An empty list asks for its focus to be drawn with an itemID of -1, and then there is no
        // resource to draw.
        if (item.itemAction != ODA_FOCUS && item.itemID != UINT32_MAX)
            drawEntry(item, *choice);
        // DrawFocusRect inverts, so a second call takes the frame away. A mere change of focus
        // must therefore not paint the line, while a line painted anew needs its frame again.
        if (item.itemAction == ODA_FOCUS || item.itemState & ODS_FOCUS)
            DrawFocusRect(item.hDC, &item.rcItem);
    } else if (message == WM_COMMAND && (LOWORD(wParam) == IDOK || LOWORD(wParam) == IDCANCEL)) {
        // Cancel stores the line as well, but chooseResource drops it. Without a selection the
        // resource stays as it came, with nothing but its book set.
        if (const LRESULT line = SendDlgItemMessage(dialog, resourceList, LB_GETCURSEL, 0, 0); line != LB_ERR)
            choice->resource =
                choice->entry(uintptr_t(SendDlgItemMessage(dialog, resourceList, LB_GETITEMDATA, WPARAM(line), 0)));
        EndDialog(dialog, LOWORD(wParam));
    } else {
        return 0;
    }
    return 1;
}

intptr_t nameProc(HWND dialog, uint32_t message, WPARAM wParam, LPARAM lParam)
{
    if (message == WM_INITDIALOG) {
        SetWindowLong(dialog, DWL_USER, lParam);
        // One less than the buffers for names in this program's requests, which need room for the
        // NUL.
        SendDlgItemMessage(dialog, nameEdit, EM_LIMITTEXT, clientNameSize - 1, 0);
        return 1;
    }
    if (message != WM_COMMAND || (LOWORD(wParam) != IDOK && LOWORD(wParam) != IDCANCEL))
        return 0;
    *pointerIn<std::string>(GetWindowLong(dialog, DWL_USER)) = GetDlgItemText(dialog, nameEdit);
    return EndDialog(dialog, LOWORD(wParam));
}

}

std::string resed::displayName(FileManagerState& manager, const RESREF& resource)
{
    const TypeRow* const row = findRow(resource.type);
    const std::string type = row ? textOf(row->name) : "";
    // Two ids aren't single resources: 0 is none, whatever the type, and 0xFFFF is the type as a
    // whole, shown by its name alone.
    if (resource.id == 0 || resource.id == wholeType)
        return resource.id == 0 ? textOf(Text::None) : type;
    // Starts out empty, so if the request fails or there is no name, the text is made from the id.
    char name[clientNameSize] = "";
    request(manager, resource, ClientRequest::GetName, toArg(name));
    return (*name ? Format(textOf(Text::TypeAndName), type, +name) : Format(textOf(Text::TypeAndId), type, resource.id))
        .substr(0, longestDisplayName);
}

std::optional<RESREF> resed::chooseResource(FileManagerState& manager, uint16_t book)
{
    Choice choice{manager, {.book = book}};
    const intptr_t button = DialogBoxParam(thisModule(), chooseDialog, manager.owner, chooseProc, toArg(&choice));
    // DialogBoxParam gives -1 when the dialog can't be made, which ends up like Cancel.
    return button == IDOK ? std::optional(choice.resource) : std::nullopt;
}

std::optional<std::string> resed::askForName(const FileManagerState& manager)
{
    std::string name;
    const intptr_t button = DialogBoxParam(thisModule(), nameDialog, manager.owner, nameProc, toArg(&name));
    return button == IDOK ? std::optional(name) : std::nullopt;
}

int ChooseResDBEnum(const RESREF* resource, void* list, VALUE)
{
    ResourceList& lines = *static_cast<ResourceList*>(list);
    // The type goes into the high word and the id into the low one, as Choice::entry expects them.
    // The index of the new line is kept in the caller's ResourceList.
    lines.lastLine = uint16_t(SendDlgItemMessage(lines.dialog, lines.list, LB_ADDSTRING, 0,
                                                 MAKELONG(resource->id, uint16_t(resource->type))));
    return 1;
}
