// The words of the tables in one hash table, made when the first script is
// compiled. All words are plain ASCII, so folding only concerns A to Z.

#include "compiler/inner/vocabulary.h"

#include "compiler/inner/numbers.h"
#include "pcode/propertyrows.h"
#include "pcode/routines.h"

#include <algorithm>
#include <array>
#include <initializer_list>
#include <string>
#include <unordered_map>

namespace compiler {

using namespace pcode;

namespace {

// Collects what the tables say about a word in a single record, so that one look-up shows the
// scanner the word's possible meanings side by side. The first findWord builds the hash table and
// later ones share it. Signs and constant words have small arrays of their own, made from the same
// token list with other macros, and are searched by findSign and constantWord. Hash and SameWord
// both go through fold and have to keep doing so, because words that are equal must also hash
// alike.
constexpr char fold(char c) { return c >= 'A' && c <= 'Z' ? char(c + 32) : c; }

struct Hash {
    using is_transparent = void;
    size_t operator()(std::string_view word) const
    {
        uint32_t hash = 2166136261;
        for (const char c : word)
            hash = (hash ^ uint8_t(fold(c))) * 16777619;
        return hash;
    }
};

struct SameWord {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const { return std::ranges::equal(a, b, {}, fold, fold); }
};

using Words = std::unordered_map<std::string_view, Meanings, Hash, SameWord>;

Words makeWords()
{
    using namespace type;
    // The keys are views and own no text, so what they point to has to last as long as the table,
    // as string literals do.
    Words all;
    all.reserve(2500);
    // Sets one member and leaves the others, so a word that is both a command and a property keeps
    // both. If two rows set the same member, the later one wins.
    const auto each = [&](std::initializer_list<std::string_view> words, auto member, auto value) {
        for (const auto word : words)
            all[word].*member = value;
    };
#define COMMAND(token, ...) each({__VA_ARGS__}, &Meanings::command, token);
// Signs aren't words, so their rows add nothing here.
#define OPERATOR(token, sign)
#define CONSTANTWORD(token, word, otherwise, number) each({word}, &Meanings::constant, token);
#include "compiler/tokens.def"
#define SYSTEMPROPERTY(number, name, ...) each({#name}, &Meanings::systemProperty, number);
#include "pcode/systemproperties.def"
    for (const Cfun& routine : routines)
        if (routine.flags & CFUN_BY_NAME)
            all[routine.name].function = int16_t(routine.id);
    // A property's number is its place in the rows plus firstProperty, so moving a row changes
    // numbers. Rows without access and those marked as keywords are left out.
    for (size_t i = 0; i < propertyRows.size(); i++)
        if (const PropertyRow& row = propertyRows[i]; row.access != Access::None && !row.has(Keyword))
            all[row.name.data()].property = int(firstProperty + i);
#define NOISEWORD(word) each({word}, &Meanings::noise, true);
#define KEYNAME(code, word) each({word}, &Meanings::key, code);
#define DLLTYPE(code, word) each({word}, &Meanings::dllType, code);
#define VARIABLETYPE(type, word) each({word}, &Meanings::variableType, type);
#define FUNCTIONWORD(routine, word) each({word}, &Meanings::function, numberOf(Routine::routine));
#define ESCAPEDWORDS(...) each({__VA_ARGS__}, &Meanings::escaped, true);
#include "compiler/words.def"
    return all;
}

struct SignRow {
    int token;
    std::string_view text;
};

constexpr SignRow signs[] = {
#define COMMAND(token, ...)
#define OPERATOR(token, sign) {token, sign},
#define CONSTANTWORD(token, word, otherwise, number)
#include "compiler/tokens.def"
};

struct ConstantRow {
    int token;
    ConstantWord word;
};

constexpr ConstantRow constants[] = {
#define COMMAND(token, ...)
#define OPERATOR(token, sign)
#define CONSTANTWORD(token, word, otherwise, number) {token, {ConstantWord::otherwise, number}},
#include "compiler/tokens.def"
};
// constantWord searches by halves, which needs rising token numbers. A list in another order
// doesn't compile.
static_assert(std::ranges::is_sorted(constants, {}, &ConstantRow::token));

}

const Meanings& findWord(std::string_view name)
{
    // Both live until the program ends, so callers may keep the reference.
    static const Words words = makeWords();
    static const Meanings unknown;
    const auto found = words.find(name);
    return found == words.end() ? unknown : found->second;
}

Sign findSign(std::string_view text)
{
    Sign longest;
    for (const SignRow& sign : signs) {
        // The longest match wins whatever the order of the rows, so a sign that begins another one
        // doesn't cut it short. Without a match the length stays 0, which the scanner reports as a
        // mistake.
        if (text.starts_with(sign.text.front()) && text.starts_with(sign.text) && sign.text.size() > longest.length)
            longest = {sign.token, sign.text.size()};
    }
    return longest;
}

ConstantWord constantWord(int token)
{
    const auto row = std::ranges::lower_bound(constants, token, {}, &ConstantRow::token);
    // lower_bound gives the first row that isn't smaller, which may belong to another token, so
    // the number is compared again.
    return row != std::end(constants) && row->token == token ? row->word : ConstantWord{};
}

}
