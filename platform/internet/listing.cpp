// Reads the directory listings of FTP servers. Times are taken as UTC.

#include "platform/internet/inner/listing.h"

#include "platform/inner/urls.h"

#include <charconv>

namespace platform::internet {
namespace {

// Of the digits that a part of the text begins with.
template<class T = uint16_t> T numberIn(std::string_view text, size_t at = 0, size_t length = std::string_view::npos)
{
    // Clamped because substr throws for a start beyond the end; the piece is then empty and the
    // answer 0.
    text = text.substr(std::min(at, text.size()), length);
    T number = 0;
    // Reading stops at the first other character, so "05PM" gives 5. Without a digit, or with a
    // number too large for T, `number` keeps its 0.
    std::from_chars(text.begin(), text.end(), number);
    return number;
}

// A date that can't be converted gives an all-zero time, so the entry itself isn't lost.
FILETIME fileTimeOf(const SYSTEMTIME& time)
{
    FILETIME result;
    return SystemTimeToFileTime(&time, &result) ? result : FILETIME();
}

// `word` must be a view into `line`, since the distance between their pointers is the offset. This
// keeps the blanks within a name, which the splitting into words drops.
std::string_view restFrom(std::string_view line, std::string_view word)
{
    return line.substr(size_t(word.data() - line.data()));
}

// type=file;size=12;modify=20010203040506; name
std::optional<FindData> entryOfFacts(std::string_view line)
{
    // Only the first blank separates; later ones belong to the name.
    const size_t blank = line.find(' ');
    FindData entry;
    entry.name = line.substr(blank + 1);
    const std::string facts = AsciiLower(line.substr(0, blank));
    for (const std::string_view fact : piecesOf(facts, ";")) {
        // Without "=", npos + 1 wraps to 0 and the value is the whole fact, which no branch below
        // uses.
        const std::string_view value = fact.substr(fact.find('=') + 1);
        // The listed folder and its parent. Servers may give them with a full path as the name, so
        // the type has to tell.
        if (fact == "type=cdir" || fact == "type=pdir")
            return std::nullopt;
        // Other facts are passed over. A time is cut by position: 20010203040506 gives 2001, 2, 3,
        // then 4:05:06. The 0 behind the month fills the weekday.
        if (fact == "type=dir")
            entry.attributes = FILE_ATTRIBUTE_DIRECTORY;
        else if (fact.starts_with("size="))
            entry.size = numberIn<uint64_t>(value);
        else if (fact.starts_with("modify="))
            entry.lastWrite = fileTimeOf({numberIn(value, 0, 4), numberIn(value, 4, 2), 0, numberIn(value, 6, 2),
                                          numberIn(value, 8, 2), numberIn(value, 10, 2), numberIn(value, 12, 2)});
    }
    return entry;
}

// 0 for another word.
uint16_t monthOf(std::string_view word)
{
    constexpr std::string_view months[] = {"jan", "feb", "mar", "apr", "may", "jun",
                                           "jul", "aug", "sep", "oct", "nov", "dec"};
    const auto* const found = std::ranges::find(months, AsciiLower(word));
    return found == std::end(months) ? 0 : uint16_t(found - months + 1);
}

// -rw-r--r-- 1 owner group 12 Feb  3 04:05 name; the year stands in place of the time of an older file.
std::optional<FindData> entryOfLongForm(std::string_view line, const std::vector<std::string_view>& words)
{
    size_t at = 3;  // some servers leave out the group
    // A month counts only with a number other than 0 behind it. In the example `at` goes from 3 to
    // 5, which puts the size at 4, the day at 6, the time at 7 and the name at 8.
    while (at + 3 < words.size() && !(monthOf(words[at]) && numberIn(words[at + 1])))
        at++;
    // Lines such as "total 12" end here. Whatever passes has at least seven words, so the indexes
    // used below are in range.
    if (at + 3 >= words.size())
        return std::nullopt;

    // The first number of the third column goes into the year for now: 2001 is one, but 04:05
    // leaves a 4, which moves to the hour below.
    SYSTEMTIME time{numberIn(words[at + 2]), monthOf(words[at]), 0, numberIn(words[at + 1])};
    if (const size_t colon = words[at + 2].find(':'); colon != std::string_view::npos) {
        SYSTEMTIME now;
        GetSystemTime(&now);
        time.wHour = time.wYear;
        time.wMinute = numberIn(words[at + 2], colon + 1);
        // A month more than one ahead of the present one must be last year's: in March, "Jun" is
        // of last year and "Apr" of this one.
        time.wYear = uint16_t(now.wYear - (time.wMonth > now.wMonth + 1));
    }
    std::string_view name = restFrom(line, words[at + 3]);
    if (line[0] == 'l')
        name = name.substr(0, name.find(" -> "));
    // The third character is the owner's right to write, so "-r--r--r--" is read-only.
    const uint32_t attributes = line[0] == 'd' ? FILE_ATTRIBUTE_DIRECTORY
        : line[2] == '-'                       ? FILE_ATTRIBUTE_READONLY
                                               : 0;
    return FindData{attributes, numberIn<uint64_t>(words[at - 1]), fileTimeOf(time), std::string(name)};
}

// 02-03-01  04:05PM  <DIR> or the size  name
FindData entryOfShortForm(std::string_view line, const std::vector<std::string_view>& words)
{
    const uint16_t year = numberIn(words[0], 6);
    // Month comes before day. Year 01 becomes 2001, 99 becomes 1999, and four digits stay. 04:05PM
    // gives 4 % 12 + 12 = 16, 12:05AM gives 0, and an hour without a final M is taken as it is.
    const SYSTEMTIME time{uint16_t(year
                                   + (year < 70        ? 2000
                                          : year < 100 ? 1900
                                                       : 0)),
                          numberIn(words[0]),
                          0,
                          numberIn(words[0], 3),
                          uint16_t(words[1].ends_with('M') ? numberIn(words[1]) % 12 + 12 * words[1].ends_with("PM")
                                                           : numberIn(words[1])),
                          numberIn(words[1], 3)};
    return {words[2] == "<DIR>" ? FILE_ATTRIBUTE_DIRECTORY : 0, numberIn<uint64_t>(words[2]), fileTimeOf(time),
            std::string(restFrom(line, words[3]))};
}

std::optional<FindData> entryOf(std::string_view line)
{
    const std::vector<std::string_view> words = piecesOf(line, " ");
    // The first word tells the form: facts end in ";", a date begins with a number, and rights
    // such as "-rw-r--r--" do neither.
    if (words.size() >= 2 && words[0].ends_with(';'))
        return entryOfFacts(line);
    if (words.size() >= 4 && numberIn(words[0]))
        return entryOfShortForm(line, words);
    return entryOfLongForm(line, words);
}

}

std::vector<FindData> entriesOfListing(std::string_view listing)
{
    std::vector<FindData> entries;
    for (const std::string_view line : piecesOf(listing, "\r\n")) {
        std::optional<FindData> entry = entryOf(line);
        // A colon in second place would make the name begin with a drive. The length 3 is given
        // because the text would otherwise end before its zero byte.
        if (!entry || entry->name == "." || entry->name == ".." || entry->name.find(':') == 1
            || entry->name.find_first_of(std::string_view("/\\\0", 3)) != std::string::npos)
            continue;
        if (entry->attributes == 0)
            entry->attributes = FILE_ATTRIBUTE_NORMAL;
        if (entry->name.starts_with('.'))
            entry->attributes |= FILE_ATTRIBUTE_HIDDEN;
        entries.push_back(std::move(*entry));
    }
    return entries;
}

}
