// Texts taken apart into items and lines, and put together again.

#include "ext/shared/lists.h"

#include <algorithm>

namespace ext {

// The parts given out are views into the caller's text, which must outlive them; joined makes a
// new string. itemsOf flips a flag at each double quote, so a,"b,c",d gives three items, and after
// an unclosed quote the rest is one item.
std::vector<std::string_view> itemsOf(std::string_view list)
{
    std::vector<std::string_view> items;
    bool quoted = false;
    size_t start = 0;
    for (size_t at = 0; at < list.size(); at++) {
        quoted ^= list[at] == '"';
        if (list[at] == ',' && !quoted) {
            items.push_back(list.substr(start, at - start));
            start = at + 1;
        }
    }
    items.push_back(list.substr(start));
    return items;
}

std::vector<std::string_view> partsOf(std::string_view text, std::string_view separator)
{
    std::vector<std::string_view> parts;
    // The separator must not be empty: it would be found at 0 without end.
    for (size_t end; (end = text.find(separator)) != text.npos; text.remove_prefix(end + separator.size()))
        parts.push_back(text.substr(0, end));
    parts.push_back(text);
    return parts;
}

std::vector<std::string_view> namesOf(std::string_view block)
{
    std::vector<std::string_view> names = partsOf(block, {"", 1});
    names.erase(std::ranges::find(names, ""), names.end());
    return names;
}

std::string joined(std::span<const std::string_view> parts, std::string_view separator)
{
    std::string text;
    // The first part is known by its address, not by being empty, so the parts "" and "a" give
    // ",a". The loop needs references for this.
    for (const std::string_view& part : parts)
        text.append(&part == parts.data() ? "" : separator).append(part);
    return text;
}

}
