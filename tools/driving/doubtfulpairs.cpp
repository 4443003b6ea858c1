// Lines that are right by themselves, and wrong beside another one or without it.

#include "common/types.h"
#include "tools/driving/doubtfulnames.h"
#include "tools/driving/driving.h"
#include "tools/driving/languagewords.h"
#include "tools/driving/scriptwords.h"

#include <algorithm>
#include <map>
#include <regex>
#include <set>

namespace driving {
namespace {

// Lines of this length or more are passed over by the checks that use patterns, so nothing is told
// about them. Only findUnknownObjects still keeps their words, as a place where a name may be
// given.
constexpr size_t longest = 400;  // of lines: patterns need stack for each character

void findOpenBackground(const std::vector<ScriptLine>& lines, std::vector<DoubtfulName>& doubtful)
{
    constexpr size_t none = SIZE_MAX;
    size_t open = none;
    bool isDrawn = false, isLeft = false;  // by "newPage", and more is drawn without a "foreground" behind that
    for (size_t n = 0; n < lines.size(); n++) {
        // Lines with a number belong to a handler. They don't run at this place of the text, so
        // they mustn't change the state kept here.
        if (lines[n].script)
            continue;
        const bool draws = lines[n].text.find("draw ") != std::string::npos;
        // This comes before the sends are looked at, since it needs the state that earlier lines
        // left. Both marks are cleared afterwards, so that one background is reported once and not
        // again for each further drawing.
        if (draws && isLeft) {
            doubtful.push_back({open,
                                "all that is drawn after this is on each page. 'send foreground' belongs behind what"
                                " the pages share."});
            open = none;
            isLeft = false;
        }
        isDrawn |= draws;
        if (lines[n].text.find("send") == std::string::npos)
            continue;
        const std::vector<Word> words = wordsIn(lines[n].text);
        for (size_t at = 1; at < words.size(); at++) {
            if (!words[at].isCode || words[at - 1].name != "send")
                continue;
            // A page that is left while the background is still empty proves nothing, so something
            // must have been drawn since 'send background'.
            if (words[at].name == "newpage")
                isLeft = open != none && isDrawn;
            if (words[at].name == "background") {
                open = n;
                isDrawn = false;
            }
            if (words[at].name == "foreground") {
                open = none;
                isLeft = false;
            }
        }
    }
}

// A "system" variable that gets its value while the book is made is empty once it is opened again. That is of no matter
// where only the texts call a handler: its work is done by then.
void findLostValues(const std::vector<ScriptLine>& lines, std::vector<DoubtfulName>& doubtful)
{
    // Filled in a pass of its own, as the text may use a variable far above the handler that
    // declares it. In 'system int points' a letter follows both "system" and "int", so its words
    // are also in "typed". In 'system points, side' a comma follows "points", and they are not.
    std::set<std::string> shared, typed;  // by handlers
    for (const ScriptLine& line : lines)
        if (line.script && line.text.find("ystem ") != std::string::npos)
            if (const std::vector<Word> words = wordsIn(line.text); words[0].name == "system")
                for (const Word& word : words) {
                    shared.insert(word.name);
                    if (std::isalpha(uint8_t(words[0].behind)) && std::isalpha(uint8_t(words[1].behind)))
                        typed.insert(word.name);
                }
    if (shared.empty())
        return;

    // To lose null or "" changes nothing. 0 and false count as nothing only for a variable with a
    // type; for another one, 'points = 0' is a value that can be lost.
    static const std::regex nothing("= *(null|\"\") *$", std::regex::icase), zero("= *(0|false) *$", std::regex::icase);
    std::map<std::string, std::pair<size_t, std::string>>
        given;                                             // by the text: the line, and the name as it stands there
    std::set<std::string> others;                          // the text reads them, or a handler gives them a value
    std::map<std::string, std::set<std::string>> wordsOf;  // by handlers
    std::string handler;
    for (size_t n = 0; n < lines.size(); n++) {
        const std::vector<Word> words = wordsIn(lines[n].text);
        // A 'system points' line is left out, so that a handler which merely declares the variable
        // doesn't count as one that uses it.
        if (words.empty() || words[0].name == "system" || words[0].name == "end")
            continue;
        // The place is 0 where the line names no handler. The last name then stays, and the words
        // below it are put down for that handler.
        if (const size_t name = placeOfHandlerName(words))
            handler = words[name].name;
        for (size_t at = 0; at < words.size(); at++) {
            const Word& word = words[at];
            if (lines[n].script)
                wordsOf[handler].insert(word.name);
            // The text calls a function of its own, which may read any of these variables while
            // the book is made. This gives up the whole check, also for values found further
            // above.
            if (!lines[n].script && word.isCall && !isOfTheLanguage(word.name))
                return;  // perhaps it is for that function
            if (!word.isCode || !shared.contains(word.name))
                continue;
            // A comparison such as 'if points = 3' is no assignment, because "points" doesn't
            // begin the statement there.
            const bool isSet = word.beginsStatement() && word.behind == '=';
            const bool isAnswer = isSet && at + 1 < words.size() && words[at + 1].isCall;  // a timer's number
            const bool isNothing = lines[n].text.size() < longest
                && (std::regex_search(lines[n].text, nothing)
                    || (typed.contains(word.name) && std::regex_search(lines[n].text, zero)));
            const auto more = words.begin() + ptrdiff_t(at) + 1;
            // Looks from the next word to the beginning of the next statement. 'points = points +
            // 1' needs the old value, so in a handler it doesn't count as giving the variable a
            // new one, while 'points = 5' does and ends the suspicion.
            const bool isMadeOfOld = std::any_of(
                more, std::find_if(more, words.end(), [](const Word& one) { return one.beginsStatement(); }),
                [&](const Word& one) { return one.name == word.name; });
            // The blanks at both ends, and those put around the word before the variable, let
            // whole words match only: "to" is not found within "into".
            constexpr std::string_view setting = " into set fill onto ";
            // try_emplace keeps the first line that gives the value, which is the one to report.
            // An assignment of nothing in the text goes into neither collection: it can't be lost,
            // and it doesn't show that the variable is used otherwise.
            if (!lines[n].script && isSet && !isAnswer && !isNothing)
                given.try_emplace(word.name, n, word.text);
            else if ((!lines[n].script && !isSet) || isAnswer || (isSet && !isMadeOfOld && lines[n].script)
                     || (at > 0 && setting.find(' ' + words[at - 1].name + ' ') != setting.npos))
                others.insert(word.name);
        }
    }

    std::set<std::string> heard;  // handlers that the reader's book calls
    std::vector<std::string> calls;
    for (const auto& [name, words] : wordsOf)
        if (isMessage(name))
            calls.push_back(name);
    // Follows calls from the messages onwards. All words of a handler are pushed, and those that
    // name no handler drop out at the find. A handler is entered once, so two that call each other
    // don't keep this running.
    while (!calls.empty()) {
        const std::string name = calls.back();
        calls.pop_back();
        if (const auto found = wordsOf.find(name); found != wordsOf.end() && heard.insert(name).second)
            calls.insert(calls.end(), found->second.begin(), found->second.end());
    }
    // Three things must meet: the text gives a value, nothing in "others" excuses it, and a
    // handler that can be reached from a message uses the name. Text 'points = 5' with 'points =
    // points + 1' below a message's handler is such a case.
    for (const auto& [name, first] : given)
        if (!others.contains(name)
            && std::ranges::any_of(heard, [&](const std::string& one) { return wordsOf[one].contains(name); }))
            doubtful.push_back({first.first,
                                '\'' + first.second + "' is empty once the book is opened again. Say '" + first.second
                                    + " of this book', or give it its value in 'to handle enterBook'."});
}

// Items of "Paris, Rome" begin with the blank. A variable is known only in its handler.
void findItemsWithBlank(const std::vector<ScriptLine>& lines, std::vector<DoubtfulName>& doubtful)
{
    // In a list each comma must have one blank and a letter behind it, so "1, 2" is left alone.
    // Item 1 is excluded, as no blank stands before it. Both patterns have the name in group 1 and
    // its 'of ...' in group 2, which nameOf relies on.
    static const std::regex list("^\\s*(\\w+( of [^=]*?)?) *= *\"[^\",]+(, [a-z][^\",]*)+\" *$", std::regex::icase),
        item("\\bitem (?!1 of )[^=]*? of (\\w+( of [^=]*?)?) *($|[^\\w \"]|then\\b)", std::regex::icase);
    std::set<std::string> lists;
    std::vector<std::pair<size_t, std::string>> items;
    std::smatch part;
    size_t handler = 0;
    // The key of a plain variable begins with the number of its handler, as in "2 cities", so that
    // equal names of two handlers stay apart. 'cities of this page' has no number, for a property
    // is the same everywhere. It reads "part", so it must be called right after a search that
    // succeeded.
    const auto nameOf = [&] {
        return (part[2].matched ? "" : std::to_string(handler) + ' ') + inSmallLetters(part[1]);
    };
    for (size_t n = 0; n < lines.size(); n++) {
        const std::string& text = lines[n].text;
        // Counted before long lines are skipped, or else the variables behind a long first line
        // would be taken for those of the handler above.
        handler += n > 0 && (lines[n].script != lines[n - 1].script || placeOfHandlerName(wordsIn(text)));
        if (text.size() >= longest)
            continue;
        if (text.find(", ") != text.npos && std::regex_search(text, part, list))
            lists.insert(nameOf());
        if (text.find("tem ") != text.npos && std::regex_search(text, part, item))
            items.emplace_back(n, nameOf());
    }
    // Compared only after all lines are read, because a property may get its list further down
    // than the handler that takes an item from it.
    for (const auto& [n, name] : items)
        if (lists.contains(name))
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
        // "isDrawn" stays as it is after a report, so that 'name = ...' and 'size = ...' below one
        // 'draw' are both told. The first other line of the text ends this, unless it draws or
        // sets something of the selection itself.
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
    // "turning" matches anywhere in a line: whatever may lead to another page, or make it
    // uncertain what runs or still exists, makes the check forget what it knows.
    static const std::regex drawing("^\\s*draw\\s+(\\w+)", std::regex::icase),
        naming("^\\s*name of selection *= *\"([^\"]+)\" *$", std::regex::icase),
        turning("newPage|newBackground|foreground|background|go to|step |viewer|group|else|when|clear|delete",
                std::regex::icase);
    std::set<std::string> names;
    std::string drawn;
    std::smatch part;
    for (size_t n = 0; n < lines.size(); n++) {
        const std::string& text = lines[n].text;
        if (lines[n].script || text.size() >= longest)
            continue;
        // With "drawn" empty, a name is not taken into account until the next 'draw', as the
        // selection may be something else by then.
        if (std::regex_search(text, turning)) {
            names.clear();
            drawn = "";
        } else if (std::regex_search(text, part, drawing)) {
            // The kind is part of the key. Two fields named "a" both give "field a", and the
            // second insert fails; a button named "a" gives "button a" and is no duplicate.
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
        "\\b(button|field|recordField|comboBox|ellipse|rectangle|line|group|stage|page|viewer) \"([^\"%]+)\"",
        std::regex::icase),
        otherBook("\\b(of|to) book\\b|book \"|sysbook");
    std::map<std::string, std::vector<size_t>> places;
    std::string others;
    std::set<std::string> quoted;  // most names are there as they are: a long text is searched for the rest only
    for (size_t n = 0; n < lines.size(); n++) {
        std::string text = inSmallLetters(lines[n].text);
        // Objects may then come from a book that isn't among these texts, so no name can be called
        // unknown and the whole check ends.
        if (text.find("import ") != text.npos || (text.find("book") != text.npos && std::regex_search(text, otherBook)))
            return;
        bool isQuoted = false;
        // Cuts off a comment, so that a name in it is neither a use nor a proof that the object
        // exists. Two hyphens between quotation marks are part of a string and stay.
        for (size_t at = 0; at < text.size(); at++) {
            isQuoted ^= text[at] == '"';
            if (!isQuoted && text.compare(at, 2, "--") == 0)
                text.resize(at);
        }
        if (text.size() < longest && text.find(" \"") != text.npos) {
            for (std::sregex_iterator found(text.begin(), text.end(), object), end; found != end; ++found)
                places[(*found)[2]].push_back(n);
            // The uses are taken out, else each would prove its own name. Of 'show field "clock"'
            // only 'show ' is left, while 'name of selection = "clock"' stays whole.
            text = std::regex_replace(text, object, "");
        }
        others += text + '\n';
        // A quotation mark without a partner takes the rest of the line: "end" becomes the size of
        // the text, and the next search from behind it finds nothing.
        for (size_t begin = text.find('"'), end; begin != text.npos; begin = text.find('"', end + 1)) {
            end = std::min(text.find('"', begin + 1), text.size());
            quoted.insert(text.substr(begin + 1, end - begin - 1));
        }
    }
    // 'name of selection = "box" & side'
    const auto isWorkedOut = [&](const std::string& name) {
        // Pieces need two characters at least. The empty string begins every name, and would
        // excuse them all.
        return std::ranges::any_of(quoted, [&](const std::string& part) {
            return part.size() > 1 && (name.starts_with(part) || name.ends_with(part));
        });
    };
    for (const auto& [name, uses] : places) {
        // "dot 12" becomes "dot". A name of digits alone becomes empty, is therefore found in any
        // text, and isn't reported.
        const std::string beginning =
            name.substr(0, name.find_last_not_of("0123456789 ") + 1);  // of 'name = "dot" & n'
        if (!quoted.contains(name) && others.find(beginning) == others.npos && lines[uses.front()].script
            && !isWorkedOut(name))
            doubtful.push_back({uses.front(), "nothing here is named \"" + toUtf8(name) + "\"."});
    }
}

// Tells only of the first line that reads or writes. One 'openFile' or 'createFile' anywhere, even
// further down, is enough to keep it silent, since the order of lines says little about the order
// in which handlers run.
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

// The findings stand in the order of the checks, not of the lines. A check that gives up early
// ends only itself.
std::vector<DoubtfulName> doubtfulPairs(const std::vector<ScriptLine>& lines)
{
    std::vector<DoubtfulName> doubtful;
    for (const auto find : {findOpenBackground, findItemsWithBlank, findPropertiesOfPage, findSameNames,
                            findUnknownObjects, findClosedFiles, findLostValues})
        find(lines, doubtful);
    return doubtful;
}

}
