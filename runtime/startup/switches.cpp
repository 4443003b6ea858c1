// The runtime's own switches in its command line. One counts only at the start of a word
// and outside quotes: the name of a book may come from anywhere, and must not be able to
// end secure mode.

#include "runtime/startup/inner/start.h"

#include "platform/settings.h"
#include "platform/text.h"

#include <charconv>

namespace runtime {
namespace {

// Cuts the command line into words, turns those that begin with -SYS: or /SYS: into Switches, and
// hands on the others with the blanks after them. ParseSystemSwitches walks the line and
// Parse::apply takes one switch at a time, so an earlier switch can influence a later one. Setting
// the tmp or temp variable takes effect at once, and its failure is what ends the parsing without
// a result.
constexpr std::string_view blanks = " \t\n";
constexpr size_t longestValue = 260, longestList = 1024, longestPageName = 31;

bool beginsWith(std::string_view text, std::string_view start)
{
    return AsciiCompare(text.substr(0, start.size()), start) == 0;
}

// Blanks inside quotes belong to the word.
size_t lengthOfWord(std::string_view text)
{
    bool quoted = false;
    for (size_t at = 0; at < text.size(); at++) {
        // Each quote flips the state, so "a b"c is one word of six characters. An unclosed quote
        // runs to the end of the text.
        quoted = quoted != (text[at] == '"');
        if (!quoted && blanks.find(text[at]) != blanks.npos)
            return at;
    }
    return text.size();
}

std::string valueOf(std::string_view word, size_t longest = longestValue)
{
    // Without "=" everything is removed and the value is empty.
    word.remove_prefix(std::min(word.find('='), word.size() - 1) + 1);
    if (word.starts_with('"'))
        word = word.substr(1, word.find('"', 1) - 1);
    return std::string(word.substr(0, longest));
}

uint16_t pagePositionOf(const std::string& number)
{
    const std::string digits = number.substr(0, 5);
    uint32_t value = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), value);
    // Users count pages from 1, positions start at 0: "3" gives 2. The test keeps "0" from
    // wrapping to 65535.
    return uint16_t(value) == 0 ? 0 : uint16_t(value - 1);
}

HWND windowOf(std::string_view number)
{
    constexpr size_t prefix = 2, mostDigits = 8;
    if (!beginsWith(number, "0x") || number.size() > prefix + mostDigits)
        return 0;
    HWND window = 0;
    const char* const end = number.data() + number.size();
    // Anything left after the hexadecimal digits makes the whole number invalid.
    return std::from_chars(number.data() + prefix, end, window, 16).ptr == end ? window : 0;
}

POINT placeOf(const std::string& numbers)
{
    POINT place{CW_USEDEFAULT, CW_USEDEFAULT};
    const char* const end = numbers.data() + numbers.size();
    // "100,200" sets both, "100" leaves y to the system, and ",50" leaves x to it.
    if (const char* const comma = std::from_chars(numbers.data(), end, place.x).ptr; comma != end)
        std::from_chars(comma + 1, end, place.y);
    return place;
}

struct Parse {
    Switches switches;
    // Tells a mode that was asked for from one that only SYS:P brought.
    bool secureGiven = false;

    // The word comes without its dash or slash. A name may begin a longer one, so the order matters.
    bool apply(std::string_view word)
    {
        const auto is = [&](std::string_view name) { return beginsWith(word, name); };
        if (is("SYS:STARTUPSYSBOOK=")) {
            switches.systemBook = valueOf(word, longestList);
        } else if (is("SYS:PG#=")) {
            switches.firstPage = pagePositionOf(valueOf(word));
        } else if (is("SYS:PG=")) {
            switches.firstPage = valueOf(word).substr(0, longestPageName);
        } else if (constexpr std::string_view host = "SYS:HP32"; is(host)) {
            // Skips one separator, so SYS:HP32=0x1A gives window 26. The limit keeps substr in
            // range when nothing follows.
            switches.hostWindow = windowOf(word.substr(std::min(host.size() + 1, word.size())));
        } else if (is("SYS:P")) {
            switches.launched = true;
            switches.secure = switches.secure || !secureGiven;
        } else if (is("SYS:NS") || is("SYS:S")) {
            // A file can be called like a switch, and come by a pattern.
            switches.secure = is("SYS:S") || (secureGiven && switches.secure);
            switches.trusting = !switches.secure;
            // Set last, as the lines above need the old value: after SYS:P, a first SYS:NS still
            // lifts secure mode, but after SYS:S it can't.
            secureGiven = true;
        } else if (is("SYS:AT=")) {
            switches.place = placeOf(valueOf(word));
        } else if (is("SYS:TMP") || is("SYS:TEMP")) {
            return SetEnvironmentVariable(is("SYS:TMP") ? "tmp" : "temp", valueOf(word).c_str());
        }
        // An unknown SYS: switch is dropped without an error.
        return true;
    }
};

}

std::optional<Switches> ParseSystemSwitches(std::string_view commandLine)
{
    Parse parse;
    const auto takeBlanks = [&] {
        const std::string_view taken = commandLine.substr(0, commandLine.find_first_not_of(blanks));
        commandLine.remove_prefix(taken.size());
        return taken;
    };
    takeBlanks();
    while (!commandLine.empty()) {
        const std::string_view word = commandLine.substr(0, lengthOfWord(commandLine));
        commandLine.remove_prefix(word.size());
        // Goes with its word: -SYS:P  a.vlk  b leaves "a.vlk  b" as the rest.
        const std::string_view gap = takeBlanks();
        if (!beginsWith(word, "-SYS:") && !beginsWith(word, "/SYS:"))
            parse.switches.rest.append(word).append(gap);
        else if (!parse.apply(word.substr(1)))
            return std::nullopt;
    }
    return parse.switches;
}

std::string bookNameIn(std::string_view commandLine)
{
    // The text must begin with the name, since a leading blank gives an empty one.
    std::string name(commandLine.substr(0, lengthOfWord(commandLine)));
    std::erase(name, '"');
    return name;
}

}
