// A name that stands at one place only is misspelt there. Handlers may be called by other books, and other books have
// handlers: there a name counts as misspelt if it differs by a letter from one that would fit.

#include "tools/driving/doubtfulnames.h"

#include "pcode/propertyrows.h"
#include "pcode/routines.h"
#include "platform/text.h"
#include "tools/driving/scriptwords.h"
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

// Names in the texts, by their small letters.
struct Uses {
    size_t all = 0, calls = 0, sends = 0, handlers = 0;
    std::string word;            // as it is written where it comes first
    std::optional<size_t> line;  // of the first that can be a mistake

    bool isCalled() const { return all > handlers; }
};
using Names = std::map<std::string, Uses>;

// "": the table hasn't got it.
std::string symbolIn(int table, const std::string& name)
{
    const uint32_t number = SymLookupNumber(table, name.c_str());
    char written[256] = "";
    if (number != SYM_MISSING)
        SymLookupName(table, uint16_t(number), written, sizeof written);
    return written;
}

// As scripts write it.
std::string systemMessage(const std::string& name)
{
    std::string message = symbolIn(SYM_MESSAGES, name);
    message[0] = AsciiLower(message[0]);
    return message;
}

// "": the language hasn't got it.
std::string wordOfLanguage(const std::string& name)
{
    const auto isThis = [&](std::string_view word) { return AsciiLower(word) == name; };
    for (int table = SYM_MESSAGES; table <= SYM_KEYWORDS; table++)
        if (const std::string written = symbolIn(table, name); !written.empty())
            return written;
    if (const auto* const word = std::ranges::find_if(otherWords, isThis); word != std::end(otherWords))
        return *word;
    for (const auto& row : pcode::propertyRows)
        if (isThis(row.name.data()))
            return row.name.data();
    for (const pcode::Cfun& routine : pcode::routines)
        if (routine.flags & pcode::CFUN_BY_NAME && isThis(routine.name))
            return routine.name;
    return "";
}

// All that one gets by a letter too much, one too few, another one, or two in the wrong order.
std::vector<std::string> neighboursOf(const std::string& name)
{
    constexpr std::string_view letters = "abcdefghijklmnopqrstuvwxyz";
    constexpr size_t shortest = 4;  // shorter ones are alike by chance
    std::vector<std::string> all;
    for (size_t at = 0; name.size() >= shortest && at <= name.size(); at++) {
        // "part1" and "part2" are alike on purpose.
        if (at < name.size() && std::isdigit(uint8_t(name[at])))
            continue;
        for (const char letter : letters) {
            all.push_back(std::string(name).insert(at, 1, letter));
            if (at < name.size())
                all.push_back(std::string(name).replace(at, 1, 1, letter));
        }
        if (at < name.size())
            all.push_back(std::string(name).erase(at, 1));
        if (at + 1 < name.size()) {
            all.push_back(name);
            std::swap(all.back()[at], all.back()[at + 1]);
        }
    }
    std::erase(all, name);
    return all;
}

// What a handler may have been meant to answer: a message of the system, or what is called here and nobody answers.
std::string messageLike(const std::string& handler, const Names& names)
{
    for (const std::string& other : neighboursOf(handler)) {
        if (const std::string message = systemMessage(other); !message.empty())
            return message;
        if (const auto found = names.find(other); found != names.end() && !found->second.handlers
            && found->second.calls + found->second.sends && !isOfTheLanguage(other))
            return found->second.word;
    }
    return "";
}

// Properties and events of automation objects: "extMapFile", but not "extra".
bool isOfAnotherProgram(const std::string& written)
{
    return written.size() > 3 && AsciiLower(written).starts_with("ext") && std::isupper(uint8_t(written[3]));
}

std::string nameLike(const std::string& name, const Names& names)
{
    constexpr size_t shortestOfLanguage = 5;  // it has many short ones
    const bool isSent = names.at(name).sends > 0;
    for (const std::string& other : neighboursOf(name)) {
        const auto found = names.find(other);
        if (found != names.end() && (isSent ? found->second.handlers > 0 : found->second.line.has_value()))
            return found->second.word;
        std::string word = isSent ? systemMessage(other) : wordOfLanguage(other);
        word[0] = AsciiLower(word[0]);
        if (!word.empty() && name.size() >= shortestOfLanguage && (isSent || systemMessage(other).empty()))
            return word;
    }
    return "";
}

}

bool isOfTheLanguage(const std::string& name) { return !wordOfLanguage(name).empty(); }

std::vector<DoubtfulName> doubtfulNames(const std::vector<ScriptLine>& lines)
{
    Names names;
    bool isOfLibrary = false, hasOtherBooks = false;
    for (size_t n = 0; n < lines.size(); n++) {
        const std::vector<Word> words = wordsIn(lines[n].text);
        const std::string first = words.empty() ? "" : words.front().name;
        isOfLibrary = first.starts_with("linkdll") || (isOfLibrary && first != "end");
        hasOtherBooks |= AsciiLower(lines[n].text).find("book \"") != std::string::npos;
        const size_t handler = placeOfHandlerName(words);
        bool isOfHead = handler > 0;  // the parameters are what they are
        for (size_t at = 0; at < words.size(); at++) {
            const Word& word = words[at];
            isOfHead &= at == 0 || !word.beginsStatement();
            if (word.text.size() == 1)
                continue;
            const bool isHandler = handler > 0 && at == handler;
            Uses& uses = names[word.name];
            uses.all++;
            uses.handlers += isHandler;
            uses.calls += word.isCall && !isOfLibrary;
            uses.sends += at > 0 && (words[at - 1].name == "send" || words[at - 1].name == "alias");
            if (uses.word.empty())
                uses.word = word.text;
            if (!uses.line && lines[n].isScript && word.isCode && (!isOfHead || isHandler) && !isOfLibrary)
                uses.line = n;
        }
    }
    hasOtherBooks |= names.contains("sysbook") || names.contains("sysbooks");

    std::vector<DoubtfulName> doubtful;
    for (const auto& [name, uses] : names) {
        const bool isUnknownFunction = uses.calls == uses.all;
        if (!uses.line || (uses.isCalled() && !isUnknownFunction && uses.all > 1) || isOfTheLanguage(name)
            || isOfAnotherProgram(uses.word))
            continue;
        const bool mayBeElsewhere = !uses.isCalled() || (hasOtherBooks && uses.calls + uses.sends == uses.all);
        const std::string other = uses.isCalled() ? nameLike(name, names) : messageLike(name, names);
        if (mayBeElsewhere && other.empty())
            continue;
        const std::string reason = isUnknownFunction ? "' is a function that no script here has, and answers null."
            : other.empty()                          ? "' stands nowhere else. Is it misspelt?"
                                                     : "' stands nowhere else.";
        doubtful.push_back({*uses.line, '\'' + uses.word + reason + (other.empty() ? "" : " Is it '" + other + "'?")});
    }
    std::ranges::stable_sort(doubtful, {}, &DoubtfulName::line);
    return doubtful;
}

}
