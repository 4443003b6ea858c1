// Folders as the dialogs show them.

#include "platform/inner/commondialog.h"

#include "platform/file.h"
#include "platform/inner/control.h"
#include "platform/separators.h"

namespace platform {
namespace {

// Lists folders and drives, and draws them as an indented tree in a list box. FolderList::show
// builds lines_ from the drives, the way down to the folder and its subfolders, then fills the box
// in the same order. The functions selected and draw use the box's index directly in lines_, so
// show has to run first and the box must not sort its entries.
constexpr int lineHeight = 16, indent = 8, iconWidth = 16;

void drawFolder(HDC dc, int x, int y, bool open)
{
    const HPEN pen = CreatePen(PS_SOLID, 1, RGB(0x9A, 0x78, 0x20));
    const HBRUSH brush = CreateSolidBrush(RGB(0xF7, 0xD8, 0x74));
    const HGDIOBJ penBefore = SelectObject(dc, pen), brushBefore = SelectObject(dc, brush);
    const POINT back[] = {{x, y + 2}, {x + 5, y + 2}, {x + 7, y + 4}, {x + 13, y + 4}, {x + 13, y + 13}, {x, y + 13}};
    const POINT flap[] = {{x + 3, y + 7}, {x + 15, y + 7}, {x + 12, y + 13}, {x, y + 13}};
    Polygon(dc, back, std::size(back));
    if (open)
        Polygon(dc, flap, std::size(flap));
    // A pen or brush must not be deleted while it is selected, so the former ones go back first.
    SelectObject(dc, penBefore);
    SelectObject(dc, brushBefore);
    DeleteObject(pen);
    DeleteObject(brush);
}

}

bool isFolder(std::string_view path)
{
    const uint32_t attributes = GetFileAttributes(path);
    // INVALID_FILE_ATTRIBUTES has the directory bit set as well, so it must be ruled out first.
    return attributes != INVALID_FILE_ATTRIBUTES && attributes & FILE_ATTRIBUTE_DIRECTORY;
}

std::string inFolder(std::string_view folder, std::string_view name)
{
    return std::string(folder).append(EndsInSeparator(folder) ? "" : "\\").append(name);
}

std::vector<std::string> namesIn(std::string_view folder, std::string_view pattern, Entries kind)
{
    std::vector<std::string> names;
    FindData found;
    const HANDLE search = FindFirstFile(inFolder(folder, pattern), &found);
    if (search == INVALID_HANDLE_VALUE)
        return names;
    do {
        // The test for a dot also drops "." and "..".
        const bool hidden = found.attributes & FILE_ATTRIBUTE_HIDDEN || found.name.starts_with('.');
        if (!hidden && bool(found.attributes & FILE_ATTRIBUTE_DIRECTORY) == (kind == Entries::Folders))
            names.push_back(found.name);
    } while (FindNextFile(search, &found));
    FindClose(search);
    return names;
}

std::vector<std::string> driveRoots()
{
    std::vector<std::string> roots;
    // Bit 0 stands for A, bit 2 for C.
    for (char letter = 'A'; letter <= 'Z'; letter++)
        if (GetLogicalDrives() >> (letter - 'A') & 1)
            roots.push_back({letter, ':', '\\'});
    return roots;
}

void FolderList::show(HWND list, const std::string& folder, Drives drives)
{
    list_ = list;
    lines_.clear();
    // "C:\" or "\\server\share\".
    const std::string way = inFolder(folder, "");
    // In "C:\Books\" the root ends at the first separator, index 2. In "\\server\share\x\" the
    // search begins at 9, behind the server's name, and ends at 14.
    size_t end = FindSeparator(way, way.starts_with("\\\\") ? FindSeparator(way, 2) + 1 : 0);
    const std::string root = way.substr(0, end + 1);
    const std::vector<std::string> roots = drives == Drives::All ? driveRoots() : std::vector<std::string>();
    for (const std::string& other : roots)
        if (AsciiCompare(other, root) < 0)
            lines_.push_back({other, other, 0, false});

    int depth = 0;
    lines_.push_back({root, root, depth++, true});
    // Each separator closes one folder: "C:\Books\Old\" adds "C:\Books" at depth 1 and
    // "C:\Books\Old" at depth 2. The last is found only because way ends in a separator.
    for (size_t begin = end + 1; (end = FindSeparator(way, begin)) != way.npos; begin = end + 1)
        lines_.push_back({way.substr(0, end), way.substr(begin, end - begin), depth++, true});
    // The last line so far is the folder itself. This must be taken before its subfolders are
    // added.
    const int own = int(lines_.size()) - 1;
    for (const std::string& name : namesIn(folder, "*", Entries::Folders))
        lines_.push_back({way + name, name, depth, false});
    for (const std::string& other : roots)
        if (AsciiCompare(other, root) > 0)
            lines_.push_back({other, other, 0, false});

    SendMessage(list, LB_RESETCONTENT, 0, 0);
    SendMessage(list, LB_SETITEMHEIGHT, 0, lineHeight);
    for (const Line& line : lines_)
        SendMessage(list, LB_ADDSTRING, 0, reinterpret_cast<LPARAM>(line.name.c_str()));
    SendMessage(list, LB_SETCURSEL, WPARAM(own), 0);
    // Leaves up to two lines in view above the selected one.
    SendMessage(list, LB_SETTOPINDEX, WPARAM(std::max(0, own - 2)), 0);
}

std::string FolderList::selected() const
{
    // Without a selection LB_ERR becomes a huge index, which gives an empty path.
    const auto index = size_t(SendMessage(list_, LB_GETCURSEL, 0, 0));
    return index < lines_.size() ? lines_[index].path : "";
}

void FolderList::draw(const DRAWITEMSTRUCT& item) const
{
    if (item.hwndItem != list_ || item.itemID >= lines_.size() || item.itemAction == ODA_FOCUS)
        return;
    const Line& line = lines_[item.itemID];
    const bool lit = item.itemState & ODS_SELECTED;
    RECT r = item.rcItem;
    fill(item.hDC, r, lit ? COLOR_HIGHLIGHT : COLOR_WINDOW);
    // Deep down, the names still need their room.
    const int deepest = std::ranges::max_element(lines_, {}, &Line::depth)->depth;
    // The deepest line may be indented by about a third of the width: 120 pixels and a depth of 10
    // give 4 a level, while a depth of 2 would give 20 and is held to 8.
    r.left += 2 + line.depth * std::clamp((r.right - r.left) / 3 / std::max(1, deepest), 1, indent);
    drawFolder(item.hDC, r.left, r.top, line.open);
    r.left += iconWidth + 3;
    const COLORREF colour = SetTextColor(item.hDC, GetSysColor(lit ? COLOR_HIGHLIGHTTEXT : COLOR_WINDOWTEXT));
    const int mode = SetBkMode(item.hDC, TRANSPARENT);
    DrawText(item.hDC, line.name.c_str(), -1, &r, DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX);
    SetBkMode(item.hDC, mode);
    SetTextColor(item.hDC, colour);
}

}
