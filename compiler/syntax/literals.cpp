// Constants of a script. Most are texts and numbers, which need no script value:
// that is made only where a conversion asks for one.

#include "compiler/inner/literals.h"

#include "base/value/convert.h"
#include "base/value/simple.h"
#include "platform/text.h"

#include <charconv>
#include <cmath>
#include <numbers>

namespace compiler {
namespace {

// Places in namedTexts, both included: "0,100,0" is entry 10 and "0,75.3125,0" is entry 19. They
// must move along when an entry is put in before them.
constexpr int firstColor = 10, lastColor = 19;

// Of the named constants that are texts or colours; the others have none.
constexpr std::string_view namedTexts[] = {
    "\f",         {},           {},           "\"",         "\r",          "\n",          "\r\n",
    " ",          "\t",         ",",          "0,100,0",    "0,0,0",       "0,50,100",    "60,50,100",
    "120,50,100", "180,50,100", "240,50,100", "300,50,100", "0,50.1875,0", "0,75.3125,0", "\xAB",
    "\xBB",       "\x1A",
};
// The size is also a border: makeValue() and asDouble() take constants from 23 upwards for
// numbers, so one more entry would turn a number into a text.
static_assert(std::size(namedTexts) == 23);

// Two of these side by side count as a doubled quote, even when they are different ones.
constexpr bool isQuote(char c) { return c == '"' || c == '\x93' || c == '\x94'; }

VALUE checked(int made, VALUE value)
{
    // Zero from the function that makes a value is taken as lack of memory.
    if (!made)
        throw std::bad_alloc();
    return value;
}

bool readNumber(Compilation& compilation, std::string_view text, double* out)
{
    // Most numbers are nothing but digits, with a point perhaps.
    const char* const end = text.data() + text.size();
    // An empty text gets through this test too, but from_chars refuses it. "1.2.3" stops at the
    // second point, so it isn't accepted here either and goes to the general conversion.
    if (text.find_first_not_of("0123456789.") == text.npos) {
        const auto [stop, error] = std::from_chars(text.data(), end, *out, std::chars_format::fixed);
        if (error == std::errc() && stop == end)
            return true;
    }
    // The view has no closing zero, hence the copy.
    return LPSTRtoDOUBLE(compilation.values(), out, std::string(text).c_str(), 0);
}

}

Literal textLiteral(Arena& arena, std::string_view quoted, Span source)
{
    // The first and the last byte go without being looked at. Anything shorter than two bytes
    // becomes an empty text.
    quoted = quoted.size() < 2 ? std::string_view() : quoted.substr(1, quoted.size() - 2);
    const auto isPair = [&](size_t i) { return i + 1 < quoted.size() && isQuote(quoted[i]) && isQuote(quoted[i + 1]); };
    // Without a doubled quote the literal only points into the text it was given, which must
    // therefore live as long as the literal does.
    Literal literal{.kind = Literal::Kind::Text, .source = source, .text = quoted};
    for (size_t i = 0; i < quoted.size(); i++) {
        // This search knows nothing of double-byte letters and may find a pair that is none. That
        // costs a copy but does no harm, as the loop below decides again for each letter.
        if (!isPair(i))
            continue;
        // Seldom: only now a copy is needed.
        char* const text = arena.array<char>(quoted.size());
        size_t length = 0;
        // Of a pair the second quote is kept: a""b skips byte 1, copies byte 2 and shrinks from
        // four bytes to three. The result can't be longer than the source, so the array is large
        // enough.
        for (size_t from = 0; from < quoted.size(); from++) {
            // The second byte of a letter may look like a quote, and so may the first of the next one.
            if (from + 1 < quoted.size() && IsDBCSLeadByte(uint8_t(quoted[from])))
                text[length++] = quoted[from++];
            else
                from += isPair(from);
            text[length++] = quoted[from];
        }
        literal.text = {text, length};
        break;
    }
    return literal;
}

std::string_view namedText(int constant)
{
    // Gives an empty text both for a number outside the table and for an entry without a text.
    return constant >= 0 && size_t(constant) < std::size(namedTexts) ? namedTexts[constant] : std::string_view();
}

VALUE makeValue(Compilation& compilation, const Literal& literal)
{
    const auto newText = [&](std::string_view text) {
        VALUE value;
        ENVPACKET* const packet = compilation.values();
        return checked(newString(packet, &value, text), value);
    };
    const auto newInteger = [&](int32_t number) {
        VALUE value = ::makeValue(KindInteger, uint32_t(number));
        // Not every integer fits into the packed form. Reading it back shows whether it did; if
        // not, the environment has to make a value for it.
        return integerOf(value) == number ? value
                                          : checked(VALUEnewFromLong(compilation.values(), &value, number), value);
    };

    if (literal.isNull())
        return emptyValue;
    switch (literal.kind) {
    case Literal::Kind::Text:
    case Literal::Kind::SmallNumber:
    case Literal::Kind::Number:
    case Literal::Kind::Word:
        return newText(literal.text);
    case Literal::Kind::Integer:
        return newInteger(literal.number);
    case Literal::Kind::Point: {
        VALUE point;
        ENVPACKET* const packet = compilation.values();
        // Two signed halves share the number, the first coordinate in the low one: 131071 is
        // 0x1FFFF and gives -1 and 1.
        return checked(VALUEnewPOINT(packet, &point, int16_t(literal.number), int16_t(literal.number >> 16)), point);
    }
    case Literal::Kind::Keyword:
        return ::makeValue(KindKeyword, uint32_t(literal.number));
    case Literal::Kind::Named:
        break;
    }
    // Has to be asked before the table, whose rules would make a text or an integer of it.
    if (literal.number == piConstant) {
        VALUE value;
        ENVPACKET* const packet = compilation.values();
        return checked(VALUEnewFromDouble(packet, &value, std::numbers::pi), value);
    }
    // Such constants count down from 65536: 65526 stands for 10. The cast to size_t sends negative
    // numbers this way too, so -1 becomes 65535 and gives 1.
    if (size_t(literal.number) >= std::size(namedTexts))
        return newInteger(65536 - uint16_t(literal.number));
    const VALUE text = newText(namedText(literal.number));
    if (literal.number < firstColor || literal.number > lastColor)
        return text;
    VALUE color;
    return checked(VALUEas(compilation.values(), KindColor, &color, text), color);
}

bool asDouble(Compilation& compilation, Literal& literal, double* out)
{
    switch (literal.kind) {
    case Literal::Kind::Integer:
        *out = literal.number;
        return true;
    case Literal::Kind::Text:
    case Literal::Kind::SmallNumber:
    case Literal::Kind::Number:
    case Literal::Kind::Word:
        return readNumber(compilation, literal.text, out);
    case Literal::Kind::Named:
        *out = literal.number == piConstant ? std::numbers::pi : 65536 - uint16_t(literal.number);
        // The result must be looked at before the number: for the constant 5, a line feed, out
        // holds 65531 although the answer is false.
        return literal.number == piConstant || size_t(literal.number) >= std::size(namedTexts);
    default:
        return false;
    }
}

bool isLong(double number)
{
    using Limits = std::numeric_limits<int32_t>;
    // NaN fails both comparisons and so counts as out of range.
    return number >= Limits::min() && number <= Limits::max();
}

bool asNumberRecord(Compilation& compilation, Literal& literal, NumberRecord* out)
{
    *out = {};
    if (!asDouble(compilation, literal, &out->real))
        return false;
    // The range is tested first, since converting a double that doesn't fit into int32_t is
    // undefined. 3.0 becomes an integer; 3.5 and 3000000000 stay in real alone.
    if (isLong(out->real) && out->real == std::trunc(out->real)) {
        out->isInteger = true;
        out->integer = int32_t(out->real);
        // A text keeps its digits as they are written.
        if (literal.isNumber()) {
            // Changes the literal of the caller: from now on asDouble() and makeValue() use the
            // integer and no longer read the text.
            literal.number = out->integer;
            literal.kind = Literal::Kind::Integer;
        }
    }
    return true;
}

bool asInteger(Compilation& compilation, Literal& literal, int32_t* out)
{
    NumberRecord record;
    if (!asNumberRecord(compilation, literal, &record))
        return false;
    *out = record.integer;
    if (record.isInteger)
        return true;
    // The literal keeps its fraction: somebody else may want it.
    const double rounded = std::floor(record.real + 0.5);
    // Asked after rounding, because that decides at the edge: 2147483647.4 still fits,
    // 2147483647.6 becomes 2147483648 and is refused.
    if (!isLong(rounded))
        return false;
    *out = int32_t(rounded);
    return true;
}

}
