// Constants as they stand in a script: texts, numbers, points, keywords and the
// named ones (pi, quote, red ...). A literal node of the tree holds one Literal.
#pragma once

#include "compiler/inner/unit.h"

namespace compiler {

// Named ones, by their numbers in tokens.def. The others are texts; keys are below 0.
constexpr int32_t nullConstant = 1, piConstant = 2;

struct Literal {
    enum class Kind : uint8_t {
        Text = 0,  // in quotes
        SmallNumber = 1,
        Number = 2,
        Integer = 3,  // `number`
        Word = 4,     // a word that stands for itself
        Point = 5,    // `number`: x in the low half, y in the high one
        Keyword,      // `number`: its value in the low half, its type in the high one
        Named,        // `number`
    };

    Kind kind = Kind::Text;
    Span source = {};
    std::string_view text = {};  // Text: without the quotes; numbers and words: as written
    int32_t number = 0;

    bool isNumber() const { return kind == Kind::SmallNumber || kind == Kind::Number || kind == Kind::Integer; }
    // "", or the constant null.
    bool isEmpty() const { return (kind == Kind::Text && source.length == 2) || isNullWord(); }
    // The value of an omitted argument, or null.
    bool isNull() const { return (kind == Kind::Keyword && number == 0x10001) || isNullWord(); }

private:
    bool isNullWord() const { return kind == Kind::Named && number == nullConstant; }
};

// A text in quotes becomes a literal; two quotes in it stand for the second.
Literal textLiteral(Arena& arena, std::string_view quoted, Span source);
constexpr int32_t packPoint(int x, int y)
{
    const auto clamp = [](int n) { return uint32_t(uint16_t(n < -32768 ? -32768 : n > 32767 ? 32767 : n)); };
    return int32_t(clamp(x) | clamp(y) << 16);
}

// As script value. Throws std::bad_alloc when there is no memory for it.
VALUE makeValue(Compilation& compilation, const Literal& literal);

// The text of a named constant; empty for those that are numbers, and for null.
std::string_view namedText(int constant);

// Whether the literal is such a number; out is valid then. A whole number becomes
// Kind::Integer, so that asking again costs nothing.
struct NumberRecord {
    bool isInteger = false;
    int32_t integer = 0;
    double real = 0;
};
bool asInteger(Compilation& compilation, Literal& literal, int32_t* out);
bool asDouble(Compilation& compilation, Literal& literal, double* out);
bool asNumberRecord(Compilation& compilation, Literal& literal, NumberRecord* out);

}
