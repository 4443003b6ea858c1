// The language doesn't know the name, and no other place in the texts does either.

#include "tools/driving/doubtfulnames.h"

#include "pcode/propertyrows.h"
#include "pcode/routines.h"
#include "platform/text.h"
#include "util/names.h"

#include <algorithm>
#include <map>
#include <optional>

namespace driving {
namespace {

constexpr const char* otherWords[] = {
#define COMMAND(token, ...) __VA_ARGS__,
#define OPERATOR(...)
#define CONSTANTWORD(token, word, ...) word,
#include "compiler/tokens.def"
#define SYSTEMPROPERTY(number, name, ...) #name,
#include "pcode/systemproperties.def"
#define NOISEWORD(word) word,
#define KEYNAME(...)
#define DLLTYPE(number, name) name,
#define VARIABLETYPE(number, name) name,
#define FUNCTIONWORD(routine, word) word,
#define ESCAPEDWORDS(...)
#include "compiler/words.def"
};

bool isOfTheLanguage(const std::string& name)
{
    const auto isThis = [&](std::string_view word) { return AsciiLower(word) == name; };
    for (int table = SYM_MESSAGES; table <= SYM_KEYWORDS; table++)
        if (SymLookupNumber(table, name.c_str()) != SYM_MISSING)
            return true;
    return std::ranges::any_of(otherWords, isThis)
        || std::ranges::any_of(pcode::propertyRows, [&](const auto& row) { return isThis(row.name.data()); })
        || std::ranges::any_of(pcode::routines, [&](const pcode::Cfun& routine) {
               return routine.flags & pcode::CFUN_BY_NAME && isThis(routine.name);
           });
}

struct Word {
    std::string text;
    bool isCode = true;   // neither quoted nor in a comment
    bool isCall = false;  // like "total(3)"
};

bool isOfName(char c) { return std::isalnum(uint8_t(c)) || c == '_' || c & 0x80; }

// What has more than one letter.
std::vector<Word> wordsIn(const std::string& line)
{
    std::vector<Word> words;
    bool isQuoted = false, isComment = false;
    for (size_t at = 0; at < line.size();) {
        size_t end = at;
        while (end < line.size() && isOfName(line[end]))
            end++;
        if (end == at) {
            isQuoted ^= line[at] == '"';
            isComment |= !isQuoted && line.compare(at, 2, "--") == 0;
            at++;
            continue;
        }
        if (end - at > 1 && !std::isdigit(uint8_t(line[at])))
            words.push_back({line.substr(at, end - at), !isQuoted && !isComment, line[end] == '('});
        at = end;
    }
    return words;
}

// "to get total", "notifyAfter enterPage".
bool declares(const std::string& firstWord)
{
    constexpr std::string_view beginnings[] = {"to", "notifybefore", "notifyafter"};
    return std::ranges::find(beginnings, firstWord) != std::end(beginnings);
}

struct Uses {
    size_t all = 0, calls = 0, sends = 0;
    std::optional<size_t> line;  // of the first that can be a mistake
    std::string word;            // ... as it is written there
};

}

std::vector<DoubtfulName> doubtfulNames(const std::vector<ScriptLine>& lines)
{
    std::map<std::string, Uses> names;
    bool isOfLibrary = false, hasOtherBooks = false;
    for (size_t n = 0; n < lines.size(); n++) {
        const std::vector<Word> words = wordsIn(lines[n].text);
        const std::string first = words.empty() ? "" : AsciiLower(words.front().text);
        isOfLibrary = first.starts_with("linkdll") || (isOfLibrary && first != "end");
        hasOtherBooks |= AsciiLower(lines[n].text).find("book \"") != std::string::npos;
        std::string before;
        for (const Word& word : words) {
            Uses& uses = names[AsciiLower(word.text)];
            uses.all++;
            uses.calls += word.isCall && !isOfLibrary;
            uses.sends += before == "send";
            before = AsciiLower(word.text);
            if (!uses.line && lines[n].isScript && word.isCode && !declares(first) && !isOfLibrary) {
                uses.line = n;
                uses.word = word.text;
            }
        }
    }

    std::vector<DoubtfulName> doubtful;
    hasOtherBooks |= names.contains("sysbook") || names.contains("sysbooks");
    for (const auto& [name, uses] : names) {
        const bool isUnknownFunction = uses.calls == uses.all;
        const bool mayBeElsewhere = hasOtherBooks && uses.calls + uses.sends == uses.all;
        if (!uses.line || mayBeElsewhere || (!isUnknownFunction && uses.all > 1) || isOfTheLanguage(name))
            continue;
        doubtful.push_back({*uses.line,
                            '\'' + uses.word
                                + (isUnknownFunction ? "' is a function that no script here has, and answers null."
                                                     : "' stands nowhere else. Is it misspelt?")});
    }
    std::ranges::stable_sort(doubtful, {}, &DoubtfulName::line);
    return doubtful;
}

}
