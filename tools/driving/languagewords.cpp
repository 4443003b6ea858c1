// Each table of the language has a part of them.

#include "tools/driving/languagewords.h"

#include "common/types.h"
#include "pcode/propertyrows.h"
#include "pcode/routines.h"
#include "platform/text.h"
#include "tools/driving/reference.h"
#include "util/names.h"

#include <algorithm>

namespace driving {
namespace {

// The .def files are included with macros that keep only the spelling of an entry; those defined
// as nothing drop theirs. COMMAND passes on all that follows its token, so one entry can add
// several words.
constexpr const char* otherWords[] = {
#define COMMAND(token, ...) __VA_ARGS__,
#define OPERATOR(...)
#define CONSTANTWORD(token, word, ...) word,
#include "compiler/tokens.def"
#define SYSTEMPROPERTY(number, name, ...) #name,
#include "pcode/systemproperties.def"
#define NOISEWORD(word) word,
#define KEYNAME(...)
#define DLLTYPE(...)
#define VARIABLETYPE(number, name) name,
#define FUNCTIONWORD(routine, word) word,
#define ESCAPEDWORDS(...)
#include "compiler/words.def"
};

// "": the table hasn't got it.
std::string symbolIn(int table, const std::string& name)
{
    // The number is narrowed to 16 bits only after the test for SYM_MISSING; on a miss `written`
    // stays empty.
    const uint32_t number = SymLookupNumber(table, name.c_str());
    char written[256] = "";
    if (number != SYM_MISSING)
        SymLookupName(table, uint16_t(number), written, sizeof written);
    return written;
}

}

// The first table that has the word decides its spelling: symbol tables, then otherWords,
// properties, routines. Only the table's side is lowered by isThis, so a name with capitals would
// miss there.
std::string wordOfLanguage(const std::string& name)
{
    const auto isThis = [&](std::string_view word) { return AsciiLower(word) == name; };
    for (int table = SYM_MESSAGES; table <= SYM_KEYWORDS; table++)
        if (table == SYM_TYPES)
            continue;  // of functions in libraries
        else if (const std::string written = symbolIn(table, name); !written.empty())
            return written;
    if (const auto* const word = std::ranges::find_if(otherWords, isThis); word != std::end(otherWords))
        return *word;
    // Rows without access don't count, just as in isProperty and propertyLike: the three must
    // agree on what a property is.
    for (const auto& row : pcode::propertyRows)
        if (row.access != pcode::Access::None && isThis(row.name.data()))
            return row.name.data();
    for (const pcode::Cfun& routine : pcode::routines)
        if (routine.flags & pcode::CFUN_BY_NAME && isThis(routine.name))
            return routine.name;
    return "";
}

bool isOfTheLanguage(const std::string& name) { return !wordOfLanguage(name).empty(); }

bool isMessage(const std::string& name) { return !systemMessage(name).empty(); }

std::string commandLike(const std::string& name)
{
    constexpr std::string_view commands[] = {
#define COMMAND(token, ...) __VA_ARGS__,
#define OPERATOR(...)
#define CONSTANTWORD(...)
#include "compiler/tokens.def"
    };
    const std::vector<std::string> others = isOfTheLanguage(name) ? std::vector<std::string>() : neighboursOf(name, 2);
    // A neighbour differs by one letter at most in length, so a longer one means that the name
    // lacks a letter. Such a class goes before any command.
    for (const std::string& other : others)
        if (other.size() > name.size() && isClass(other))
            return other;
    for (const std::string& other : others)
        if (std::ranges::find(commands, other) != std::end(commands))
            return other;
    return "";
}

std::string wordLike(const std::string& name)
{
    // Holds for the name and for the word found: a name of five letters can't lead to one of four.
    constexpr size_t shortest = 5;
    if (isOfTheLanguage(name) || !calledHere(name).empty())
        return "";
    std::string like;
    for (const std::string& other : neighboursOf(name, shortest)) {
        const bool isOne = isClass(other);
        std::string word = wordOfLanguage(other);
        // The test of size also drops neighbours that are no words, as "" is short, and so word[0]
        // below exists. "fields" isn't taken for a misspelt "field", and a message counts only if
        // it is a class too.
        if (word.size() < shortest || name == other + 's' || name == other + 'r' || (!isOne && isMessage(other)))
            continue;
        word[0] = AsciiLower(word[0]);
        if (isOne)
            return word;
        // The first word found is the likeliest, but the search goes on, since a class further
        // back still wins.
        if (like.empty())
            like = word;
    }
    return like;
}

std::string systemMessage(const std::string& name)
{
    std::string message = symbolIn(SYM_MESSAGES, name);
    // Without such a message this is the terminating null, which may be overwritten by nothing but
    // a null.
    message[0] = AsciiLower(message[0]);
    return message;
}

bool isConstant(const std::string& name) { return !symbolIn(SYM_VALUES, name).empty(); }

bool isClass(const std::string& name) { return SymLookupNumber(SYM_CLASSES, name.c_str()) != SYM_MISSING; }

bool isObject(const std::string& name)
{
    // The spaces at both ends let whole words match only: "his" isn't found in "this".
    constexpr std::string_view others = " self selection target this ";
    return isClass(name) || others.find(' ' + name + ' ') != others.npos;
}

bool isProperty(const std::string& name)
{
    return std::ranges::any_of(pcode::propertyRows, [&](const auto& row) {
        return row.access != pcode::Access::None && AsciiLower(row.name.data()) == name;
    });
}

// Callers take the first neighbour that fits, so the order of the four loops is the ranking.
// "text" gets 3 swaps, 130 insertions, 4 removals and 104 replacements; 4 of these give "text"
// again and go, which leaves 237. Doubles may remain.
std::vector<std::string> neighboursOf(const std::string& name, size_t shortest)
{
    constexpr std::string_view letters = "abcdefghijklmnopqrstuvwxyz";
    std::vector<std::string> all;
    if (name.size() < shortest)
        return all;
    // "part1" and "part2" are alike on purpose.
    const auto isLetter = [&](size_t at) { return at < name.size() && !std::isdigit(uint8_t(name[at])); };
    for (size_t at = 0; at + 1 < name.size(); at++)
        if (isLetter(at) && isLetter(at + 1)) {
            all.push_back(name);
            std::swap(all.back()[at], all.back()[at + 1]);
        }
    for (size_t at = 0; at <= name.size(); at++)
        for (const char letter : letters)
            all.push_back(std::string(name).insert(at, 1, letter));
    for (size_t at = 0; at < name.size(); at++)
        if (isLetter(at))
            all.push_back(std::string(name).erase(at, 1));
    // Beside `letters` the "" becomes an empty view, so a digit gets no round at all; looping over
    // the bare literal would yield its null.
    for (size_t at = 0; at < name.size(); at++)
        for (const char letter : isLetter(at) ? letters : "")
            all.push_back(std::string(name).replace(at, 1, 1, letter));
    // Swapping two equal letters, or replacing one by itself, gives the name back.
    std::erase(all, name);
    return all;
}

std::string propertyLike(const std::string& name)
{
    // A misspelling goes before a part of a longer name.
    for (const std::string& other : neighboursOf(name))
        if (isProperty(other))
            return wordOfLanguage(other);
    // Without a least length, "" would begin every property and the first row would be the answer.
    constexpr size_t shortest = 4;
    for (const auto& row : pcode::propertyRows)
        if (const std::string property = AsciiLower(row.name.data()); row.access != pcode::Access::None
            && name.size() >= shortest && (property.starts_with(name) || property.ends_with(name)))
            return row.name.data();
    return "";
}

}
