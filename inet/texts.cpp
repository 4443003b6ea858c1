// Words, messages, and the texts of numbers, flags, dates and lists.

#include "inet/inner/texts.h"

#include "platform/module.h"

namespace inet {
namespace {

// Loads words and message patterns from string resources, and turns numbers, flags, dates and
// lists into text or back. What is loaded comes out of ownModule, which starts as 0, so the texts
// depend on it being set first. The readers of numbers and flags answer nullopt for text they
// can't take and leave the report to their caller. Lists are split by itemsOf and put together by
// joined; withoutAuthorization uses both to mask header lines.
std::string trimmed(std::string_view text)
{
    constexpr std::string_view space = " \t\r\n";
    // In blank text nothing is found, and npos + 1 wraps to 0, so the result is empty.
    text = text.substr(0, text.find_last_not_of(space) + 1);
    return std::string(text.substr(std::min(text.find_first_not_of(space), text.size())));
}

}

HMODULE ownModule = 0;

std::string textOf(Word word) { return LoadString(ownModule, uint32_t(word)); }

bool isWord(std::string_view text, Word word) { return AsciiCompare(text, textOf(word)) == 0; }

std::string patternOf(Message message) { return LoadString(ownModule, uint32_t(message)); }

std::optional<int64_t> numberIn(const std::string& text, int64_t least, int64_t most)
{
    char* end = nullptr;
    // Base 0 reads "0x10" as 16 and "010" as 8. A number too large for int64_t saturates, and the
    // clamp then brings it into range.
    const int64_t number = std::strtoll(text.c_str(), &end, 0);
    if (*end != '\0' && !std::isspace(uint8_t(*end)))
        return std::nullopt;
    return std::clamp(number, least, most);
}

std::optional<bool> flagIn(std::string_view text)
{
    const std::string lower = AsciiLower(text);
    if (lower == "1" || lower == "t" || lower == "true")
        return true;
    if (lower == "0" || lower == "f" || lower == "false")
        return false;
    return std::nullopt;
}

std::string flagText(bool flag) { return flag ? "true" : "false"; }

std::optional<std::string> dateText(FILETIME time)
{
    SYSTEMTIME t;
    if (!FileTimeToSystemTime(&time, &t))
        return std::nullopt;
    return Format("%u/%u/%u %u:%u:%u.%u", t.wMonth, t.wDay, t.wYear, t.wHour, t.wMinute, t.wSecond, t.wMilliseconds);
}

std::string joined(const std::vector<std::string>& items, std::string_view delimiter)
{
    std::string text;
    // Addresses are compared, not texts, so a later item equal to the first still gets its
    // delimiter.
    for (const std::string& item : items)
        text.append(&item == &items.front() ? "" : delimiter).append(item);
    return text;
}

std::vector<std::string> itemsOf(std::string_view text, std::string_view delimiter)
{
    std::vector<std::string> items;
    // An empty delimiter would be found at 0 forever; the check makes the whole text one item
    // instead.
    for (size_t end = 0; !delimiter.empty() && (end = text.find(delimiter)) != text.npos;) {
        items.push_back(trimmed(text.substr(0, end)));
        text.remove_prefix(end + delimiter.size());
    }
    items.push_back(trimmed(text));
    // Only a first item is dropped for being empty: ",a,,b" gives "a", "" and "b", and blank text
    // gives no items.
    if (items.front().empty())
        items.erase(items.begin());
    return items;
}

std::string replaced(std::string text, std::string_view find, std::string_view by)
{
    // The search goes on behind what was put in, so replacing "a" by "aa" ends. The text to find
    // must not be empty.
    for (size_t at = 0; (at = text.find(find, at)) != text.npos; at += by.size())
        text.replace(at, find.size(), by);
    return text;
}

std::string withoutAuthorization(std::string_view headers)
{
    std::vector<std::string> lines = itemsOf(headers, "\r\n");
    // Comparing the end of the name covers "Proxy-Authorization" as well; the name stays and the
    // value becomes "***".
    for (std::string& line : lines)
        if (const std::string name = line.substr(0, line.find(':')); AsciiLower(name).ends_with("authorization"))
            line = name + ": ***";
    return joined(lines, "\r\n");
}

}
