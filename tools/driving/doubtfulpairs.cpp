// Lines that are right by themselves, and wrong beside another one or without it.

#include "tools/driving/doubtfulnames.h"
#include "tools/driving/scriptwords.h"

#include <algorithm>
#include <regex>
#include <set>

namespace driving {
namespace {

constexpr size_t longest = 400;  // of lines: patterns need stack for each character

void findOpenBackground(const std::vector<ScriptLine>& lines, std::vector<DoubtfulName>& doubtful)
{
    constexpr size_t none = SIZE_MAX;
    size_t open = none;
    bool isDrawn = false;
    for (size_t n = 0; n < lines.size(); n++) {
        if (lines[n].script)
            continue;
        isDrawn |= lines[n].text.find("draw ") != std::string::npos;
        if (lines[n].text.find("send") == std::string::npos)
            continue;
        const std::vector<Word> words = wordsIn(lines[n].text);
        for (size_t at = 1; at < words.size(); at++) {
            if (!words[at].isCode || words[at - 1].name != "send")
                continue;
            if (words[at].name == "newpage" && open != none && isDrawn)
                doubtful.push_back({open,
                                    "what is drawn after this lies on the background, also that for one page alone, as"
                                    " 'send foreground' is missing before 'send newPage'."});
            if (words[at].name == "background") {
                open = n;
                isDrawn = false;
            }
            if (words[at].name == "foreground" || words[at].name == "newpage")
                open = none;
        }
    }
}

// Items of "Paris, Rome" begin with the blank.
void findItemsWithBlank(const std::vector<ScriptLine>& lines, std::vector<DoubtfulName>& doubtful)
{
    static const std::regex list("(\\w+)( of [^=]*)? *= *\"[^\",]+(, [a-z][^\",]*)+\" *$", std::regex::icase),
        item("\\bitem [^=]*? of (\\w+)", std::regex::icase);
    std::set<std::string> lists;
    std::smatch part;
    for (const ScriptLine& line : lines)
        if (line.text.find(", ") != std::string::npos && line.text.size() < longest
            && std::regex_search(line.text, part, list))
            lists.insert(inSmallLetters(part[1]));
    for (size_t n = 0; n < lines.size() && !lists.empty(); n++)
        if (lines[n].text.size() < longest && std::regex_search(lines[n].text, part, item)
            && lists.contains(inSmallLetters(part[1])))
            doubtful.push_back({n,
                                "this item begins with a blank. The list is '\"Paris,Rome\"', without blanks behind"
                                " its commas."});
}

// Scripts find only the first of two.
void findSameNames(const std::vector<ScriptLine>& lines, std::vector<DoubtfulName>& doubtful)
{
    static const std::regex drawing("^\\s*draw\\s+(\\w+)", std::regex::icase),
        naming("^\\s*name of selection *= *\"([^\"]+)\" *$", std::regex::icase),
        turning("newPage|newBackground|foreground|background|go to|step |viewer", std::regex::icase);
    std::set<std::string> names;
    std::string drawn;
    std::smatch part;
    for (size_t n = 0; n < lines.size(); n++) {
        const std::string& text = lines[n].text;
        if (lines[n].script || text.size() >= longest)
            continue;
        if (std::regex_search(text, turning)) {
            names.clear();
            drawn = "";
        } else if (std::regex_search(text, part, drawing)) {
            drawn = inSmallLetters(part[1]);
        } else if (!drawn.empty() && std::regex_search(text, part, naming)
                   && !names.insert(drawn + ' ' + inSmallLetters(part[1])).second) {
            doubtful.push_back({n, "this page has another " + drawn + " of that name, which scripts find first."});
        }
    }
}

void findClosedFiles(const std::vector<ScriptLine>& lines, std::vector<DoubtfulName>& doubtful)
{
    static const std::regex use("(^|[^a-z])(readFile|writeFile) ", std::regex::icase),
        opening("(openFile|createFile) ", std::regex::icase);
    const auto has = [](const std::regex& pattern) {
        return [&pattern](const ScriptLine& line) {
            return line.text.find("ile ") != std::string::npos && line.text.size() < longest
                && std::regex_search(line.text, pattern);
        };
    };
    if (const auto line = std::ranges::find_if(lines, has(use));
        line != lines.end() && line->isScript && std::ranges::none_of(lines, has(opening)))
        doubtful.push_back({size_t(line - lines.begin()),
                            "no file is open: 'createFile \"a.txt\"' or 'openFile \"a.txt\"' comes first."});
}

}

std::vector<DoubtfulName> doubtfulPairs(const std::vector<ScriptLine>& lines)
{
    std::vector<DoubtfulName> doubtful;
    for (const auto find : {findOpenBackground, findItemsWithBlank, findSameNames, findClosedFiles})
        find(lines, doubtful);
    return doubtful;
}

}
