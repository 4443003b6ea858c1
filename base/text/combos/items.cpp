// The items of a combo box, and which of them its line shows.

#include "base/text/inner/combo.h"

#include "base/model/context.h"
#include "base/model/controls.h"
#include "base/model/instance.h"
#include "base/model/loaded.h"
#include "base/model/stored.h"
#include "base/tables/notice.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/ranges.h"
#include "generated/scriptmessage.h"
#include "pcode/property.h"
#include "platform/letters.h"
#include "platform/text.h"

namespace base {
namespace {

constexpr std::string_view separator = "\r\n";

std::vector<std::string> split(std::string_view text)
{
    std::vector<std::string> items;
    // Those of a file of this platform have no CR between them.
    while (!text.empty()) {
        const size_t length = std::min(text.find('\n'), text.size());
        std::string_view item = text.substr(0, length);
        item.remove_suffix(item.ends_with('\r'));
        items.emplace_back(item);
        text.remove_prefix(std::min(length + 1, text.size()));
    }
    return items;
}

std::string sorted(std::string_view text)
{
    const std::vector<std::string> items = split(text);
    std::vector<const char*> order;
    for (const std::string& item : items)
        order.push_back(item.c_str());
    SortStringPtrList(order.data(), uint16_t(order.size()));

    std::string joined;
    for (const char* item : order)
        joined.append(item).append(separator);
    if (!joined.empty() && !text.ends_with(separator))
        joined.resize(joined.size() - separator.size());
    return joined;
}

// False: it is that already.
bool noteItem(OP box, int item)
{
    if (std::exchange(comboBoxOf(box).selectedItem, int16_t(item)) == item)
        return false;
    touch(box);
    return true;
}

}

std::string itemTextOf(OP box)
{
    StoredText items(box, WhichText::Items);
    return std::string(items.text());
}

std::vector<std::string> itemsOf(OP box) { return split(itemTextOf(box)); }

Status storeItems(OP box, std::string_view text)
{
    if (text.size() > longestText)
        return Status::ListTooLong;
    StoredText items(box, WhichText::Items);
    TRY(items.newTextBlock());
    return replaceRange(items, wholeText(items), comboBoxOf(box).sortItems ? sorted(text) : std::string(text));
}

int findItem(OP box, std::string_view pattern)
{
    const std::vector<std::string> items = itemsOf(box);
    const auto begins = [](std::string_view text, std::string_view part) {
        return text.size() >= part.size() && IsSameText(text.substr(0, part.size()), part);
    };
    int found = noItem;
    for (int index = 0; index < std::ssize(items) && !pattern.empty(); index++) {
        const std::string& item = items[size_t(index)];
        if (IsSameText(item, pattern))
            return index;
        if (found == noItem && !item.empty() && (begins(item, pattern) || begins(pattern, item)))
            found = index;
    }
    return found;
}

std::string lineTextOf(OP box)
{
    const CurrentText current(box);
    return std::string(current.text());
}

Status showInLine(OP box, const std::string& text)
{
    if (text == lineTextOf(box))
        return Status::Ok;
    const bool highlighted = [&] {
        const CurrentText current(box);
        return current.line(0).selected;
    }();
    TRY(ask(FieldSetProp, box, Property::Text, toArg(text.c_str()), 0));
    if (highlighted)
        highlightLine(box, true);
    return Status::Ok;
}

void selectItemOfLine(OP box) { noteItem(box, findItem(box, lineTextOf(box))); }

void followLine(OP box)
{
    const std::string line = lineTextOf(box);
    const std::vector<std::string> items = itemsOf(box);
    const size_t selected = size_t(comboBoxOf(box).selectedItem.get());
    if (selected < items.size() && items[selected] == line)
        return;
    const int item = findItem(box, line);
    noteItem(box, item != noItem && items[size_t(item)].size() == line.size() ? item : noItem);
}

void announceItem(OP box, int item, const std::string& text)
{
    if (!noteItem(box, item))
        return;
    noteWorkOfUser(box);
    ObjectEvent event{uint16_t(ScriptMessage::SelectChange), {}, toArg(text.c_str()), std::ssize(text)};
    InstNotifyClient(storeContext.instance, Notice::ObjectEvent, box, &event);
}

}
