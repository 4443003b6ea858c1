// Lines that are right by themselves, and wrong beside another one or without it.

#include "common/types.h"
#include "platform/text.h"
#include "tools/driving/doubtfulnames.h"
#include "tools/driving/languagewords.h"
#include "tools/driving/scriptwords.h"

#include <algorithm>
#include <map>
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
                doubtful.push_back(
                    {open,
                     "all that is drawn after this is on each page. 'send foreground' belongs behind what"
                     " the pages share."});
            if (words[at].name == "background") {
                open = n;
                isDrawn = false;
            }
            if (words[at].name == "foreground" || words[at].name == "newpage")
                open = none;
        }
    }
}

// A "system" variable that gets its value while the book is made is empty once it is opened again.
void findLostValues(const std::vector<ScriptLine>& lines, std::vector<DoubtfulName>& doubtful)
{
    std::set<std::string> shared;  // by handlers
    for (const ScriptLine& line : lines)
        if (line.script && line.text.find("ystem ") != std::string::npos)
            if (const std::vector<Word> words = wordsIn(line.text); words[0].name == "system")
                for (const Word& word : words)
                    shared.insert(word.name);
    if (shared.empty())
        return;

    std::map<std::string, std::pair<size_t, std::string>>
        given;                     // by the text: the line, and the name as it stands there
    std::set<std::string> others;  // the text reads them, or a handler gives them a value
    for (size_t n = 0; n < lines.size(); n++) {
        const std::vector<Word> words = wordsIn(lines[n].text);
        if (words.empty() || words[0].name == "system")
            continue;
        for (size_t at = 0; at < words.size(); at++) {
            const Word& word = words[at];
            if (!lines[n].script && word.isCall && !isOfTheLanguage(word.name))
                return;  // perhaps it is for that function
            if (!word.isCode || !shared.contains(word.name))
                continue;
            const bool isSet = word.beginsStatement() && word.behind == '=';
            const bool isAnswer = isSet && at + 1 < words.size() && words[at + 1].isCall;  // a timer's number
            if (!lines[n].script && isSet && !isAnswer)
                given.try_emplace(word.name, n, word.text);
            else if (!lines[n].script || (isSet && std::ranges::count(words, word.name, &Word::name) == 1)
                     || (at > 0 && words[at - 1].name == "into"))
                others.insert(word.name);
        }
    }
    for (const auto& [name, first] : given)
        if (!others.contains(name))
            doubtful.push_back({first.first,
                                '\'' + first.second + "' is empty once the book is opened again. Say '" + first.second
                                    + " of this book', or give it its value in 'to handle enterBook'."});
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

// "name = ..." below "draw ..." names the page.
void findPropertiesOfPage(const std::vector<ScriptLine>& lines, std::vector<DoubtfulName>& doubtful)
{
    static const std::regex drawing("^\\s*draw\\s|\\bof selection *=", std::regex::icase),
        property("^\\s*(name|script|position|size|bounds) *=", std::regex::icase);
    std::smatch part;
    bool isDrawn = false;
    for (size_t n = 0; n < lines.size(); n++) {
        const std::string& text = lines[n].text;
        if (lines[n].script || text.size() >= longest)
            continue;
        if (isDrawn && std::regex_search(text, part, property))
            doubtful.push_back({n,
                                '\'' + part[1].str() + "' alone is that of the page. Here it is '" + part[1].str()
                                    + " of selection'."});
        else
            isDrawn = std::regex_search(text, drawing);
    }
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

// 'field "clock"' in a script, while nothing else in the texts has that word. Names may come from other books, too.
void findUnknownObjects(const std::vector<ScriptLine>& lines, std::vector<DoubtfulName>& doubtful)
{
    static const std::regex object(
        "\\b(button|field|recordField|comboBox|ellipse|rectangle|line|group|stage|page|viewer) \"([^\"]+)\"",
        std::regex::icase);
    std::map<std::string, std::vector<size_t>> places;
    std::string others;
    std::set<std::string> quoted;  // most names are there as they are: a long text is searched for the rest only
    for (size_t n = 0; n < lines.size(); n++) {
        std::string text = AsciiLower(lines[n].text);
        if (text.find("import ") != text.npos || text.find("book \"") != text.npos || text.find("sysbook") != text.npos)
            return;
        if (text.size() < longest && text.find(" \"") != text.npos) {
            for (std::sregex_iterator found(text.begin(), text.end(), object), end; found != end; ++found)
                places[(*found)[2]].push_back(n);
            text = std::regex_replace(text, object, "");
        }
        others += text + '\n';
        for (size_t begin = text.find('"'), end; begin != text.npos; begin = text.find('"', end + 1)) {
            end = std::min(text.find('"', begin + 1), text.size());
            quoted.insert(text.substr(begin + 1, end - begin - 1));
        }
    }
    for (const auto& [name, uses] : places) {
        const std::string beginning =
            name.substr(0, name.find_last_not_of("0123456789 ") + 1);  // of 'name = "dot" & n'
        if (!quoted.contains(name) && others.find(beginning) == others.npos && lines[uses.front()].script)
            doubtful.push_back({uses.front(), "nothing here is named \"" + name + "\"."});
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
    for (const auto find : {findOpenBackground, findItemsWithBlank, findPropertiesOfPage, findSameNames,
                            findUnknownObjects, findClosedFiles, findLostValues})
        find(lines, doubtful);
    return doubtful;
}

}
