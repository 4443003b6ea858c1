// The lines of a list of resources: a small picture that the resource's filter draws, its type and its name.

#include "runtime/resourcedialogs/inner/resourcechooser.h"

#include "base/display/resourcerequests.h"
#include "base/model/arguments.h"
#include "platform/font.h"
#include "runtime/books/clips.h"
#include "runtime/shared/messagebox.h"
#include "util/language.h"

namespace runtime {
namespace {

// Builds and draws one line of a resource list. A line is either redrawn whole or only has its
// focus frame flipped; a whole line gets its background, then the preview from the resource's
// filter, then a caption cut to the room that is left. The table of types gives both the word for
// a type in captions and the system metric behind the line's height. The ids to list come from the
// resource manager, less the clips that are hidden.
constexpr int itemMargin = 2;
constexpr int dialogFontKind = 1;

constexpr struct TypeRow {
    ResourceType type;
    RuntimeText name;
    int heightMetric;
} typeRows[] = {
    {ResourceType::Cursor, RuntimeText::CursorType, SM_CYCURSOR},
    {ResourceType::Bitmap, RuntimeText::BitmapType, SM_CYICON},
    {ResourceType::Icon, RuntimeText::IconType, SM_CYICON},
    {ResourceType::Menu, RuntimeText::MenuBarType, SM_CYICON},
    {ResourceType::Font, RuntimeText::FontType, SM_CYICON},
    {ResourceType::Palette, RuntimeText::PaletteType, SM_CYICON},
    {ResourceType::Clip, RuntimeText::ClipType, SM_CYCAPTION},
    {ResourceType::SharedScript, RuntimeText::SharedScriptType, SM_CYICON},
};

const TypeRow* findRow(ResourceType type)
{
    // A type without a row ends the search at the end of the table; callers get null and fall back
    // on an empty name or the caption height.
    const TypeRow* const row = std::ranges::find(typeRows, type, &TypeRow::type);
    return row == std::end(typeRows) ? nullptr : row;
}

std::string captionOf(const RESREF& resource)
{
    // Id 0 stands for the entry "no resource", which has neither a type to show nor a name to ask
    // for.
    if (resource.id == 0)
        return runtimeText(RuntimeText::NoResource);
    const std::string type = ResourceTypeName(resource.type), name = nameOfResource(resource);
    return name.empty() ? Format("%s ID %u", type, resource.id) : Format("%s \"%s\"", type, name);
}

SIZE extentOf(HDC context, const std::string& text)
{
    SIZE extent;
    GetTextExtentPoint32(context, text.data(), int(text.size()), &extent);
    return extent;
}

std::string cutTo(int width, HDC context, std::string text)
{
    if (extentOf(context, text).cx <= width)
        return text;
    // The width is measured with the dots each time, since they must fit too. CharPrev steps back
    // a whole character, so a double-byte one isn't split. If there is no room at all, the dots
    // alone remain.
    while (!text.empty() && extentOf(context, text + "...").cx > width)
        text.resize(size_t(CharPrev(text.c_str(), text.c_str() + text.size()) - text.c_str()));
    return text + "...";
}

void drawWhole(const DRAWITEMSTRUCT& item, const RESREF& resource)
{
    const RECT& line = item.rcItem;
    const bool isSelected = item.itemState & ODS_SELECTED;
    const int side = line.bottom - line.top;
    FillRect(item.hDC, &line, GetSysColorBrush(isSelected ? COLOR_HIGHLIGHT : COLOR_WINDOW));
    const RECT square{line.left + itemMargin, line.top + itemMargin, line.left + side - itemMargin,
                      line.bottom - itemMargin};
    if (resource.id != 0)
        (void)sendRequest(requestAbout(resource, ResourceRequest::Preview, item.hDC, toArg(&square), isSelected));

    // The font can be deleted only when no context holds it, so the context is saved before the
    // font is selected and restored before DeleteObject.
    const int before = SaveDC(item.hDC);
    const HFONT font = CreateLocalizedFontFromStockFont(dialogFontKind, ANSI_VAR_FONT);
    SelectObject(item.hDC, font);
    SetBkMode(item.hDC, TRANSPARENT);
    SetTextColor(item.hDC, GetSysColor(isSelected ? COLOR_HIGHLIGHTTEXT : COLOR_WINDOWTEXT));
    const int left = line.left + side + 2 * itemMargin;
    const std::string text = cutTo(line.right - left, item.hDC, captionOf(resource));
    TextOut(item.hDC, left, line.top + (side - extentOf(item.hDC, text).cy) / 2, text.data(), int(text.size()));
    RestoreDC(item.hDC, before);
    DeleteObject(font);
}

}

std::string ResourceTypeName(ResourceType type)
{
    const TypeRow* const row = findRow(type);
    return row ? runtimeText(row->name) : "";
}

std::string nameOfResource(const RESREF& resource)
{
    // Empty from the start, so that a resource without a name, or a failed call that writes
    // nothing, gives an empty string.
    char name[256] = "";
    (void)ask(ResMgrGetName, name, uint32_t{sizeof name}, resource.type, resource.id, resource.book);
    return name;
}

std::vector<uint16_t> listedResources(ResourceType type, uint16_t book)
{
    std::vector<uint16_t> ids;
    // The callback captures nothing, as a plain function pointer requires; the vector reaches it
    // through the untyped argument.
    const ResMgrEnumCallback add = [](const RESREF* resource, void* list, VALUE) {
        static_cast<std::vector<uint16_t>*>(list)->push_back(resource->id);
        return 1;
    };
    (void)ask(ResMgrEnum, type, book, add, &ids, 0);
    std::erase_if(ids, [&](uint16_t id) { return isHiddenClip({type, id, book}); });
    return ids;
}

uint32_t itemHeightOf(ResourceType type)
{
    const TypeRow* const row = findRow(type);
    // The margin counts above and below: a metric of 32 gives a line of 36, from which drawWhole
    // leaves 32 for the picture.
    return uint32_t(GetSystemMetrics(row ? row->heightMetric : SM_CYCAPTION) + 2 * itemMargin);
}

void DrawResourceItem(const DRAWITEMSTRUCT& item, const RESREF& resource)
{
    // UINT32_MAX is the item of an empty list, which has no resource to draw but can still have
    // the focus.
    const bool onlyFocus = item.itemAction == ODA_FOCUS || item.itemID == UINT32_MAX;
    if (!onlyFocus)
        drawWhole(item, resource);
    // DrawFocusRect inverts, so a second call at the same place removes the frame. A mere change
    // of focus therefore needs just this call, while a line painted anew needs it if the focus is
    // there.
    if (onlyFocus || item.itemState & ODS_FOCUS)
        DrawFocusRect(item.hDC, &item.rcItem);
}

}
