// One pass over the text, which ends with a NUL. Nothing is copied: a token is a
// span of the source.

#include "compiler/inner/scanner.h"

#include "compiler/inner/bindings.h"
#include "compiler/inner/tokens.h"
#include "compiler/inner/vocabulary.h"
#include "platform/letters.h"
#include "platform/text.h"
#include "util/names.h"

#include <array>
#include <cstring>

namespace compiler {
namespace {

// Cuts the source into raw tokens, one per call of ScanToken. The first character after blanks,
// comments and joined lines decides which helper looks for the token's end, and names go on to
// word(), which weighs the vocabulary, the target's own names and what the parser can take at that
// moment. Because of that last part, a token has to be read while the parser stands where the
// token belongs, or with lookAhead off. position_ carries the place from call to call. Pointers
// serve inside a call, and spanOf turns them into the 16-bit spans that leave it.
constexpr ptrdiff_t longestString = 32767;

// Single bits, so that one test can ask for several classes at once, as numberEnd does with Letter
// | Digit.
enum CharacterClass : uint8_t {
    Blank = 1,
    Digit = 2,
    HexDigit = 4,
    Letter = 8,
    NameStart = 16,
    NamePart = 32,
    Quote = 64
};

// The underscore gets the name bits below but not Letter. So 12_ ends the number at 12, while 12a
// fails in numberEnd.
constexpr uint8_t letterClasses = Letter | NameStart | NamePart;

constexpr std::array<uint8_t, 128> classes = [] {
    std::array<uint8_t, 128> all{};
    for (unsigned c = 0; c < all.size(); ++c) {
        const uint8_t flags = characterTable[c].flags;
        if (flags & CharacterInfo::Letter)
            all[c] |= letterClasses;
        // A digit may go on with a name but not begin one: page2 is one name, and 2 starts a
        // number.
        if (flags & CharacterInfo::Decimal)
            all[c] |= Digit | NamePart;
        if (flags & CharacterInfo::Hexadecimal)
            all[c] |= HexDigit;
        // The carriage return counts as blank, and the line feed doesn't because it ends a
        // statement. NUL is left out so that skipping blanks stops at the end of the text.
        if ((c >= 1 && c <= 32 && c != '\n') || c == 127)
            all[c] |= Blank;
    }
    all['_'] |= NameStart | NamePart;
    all['\''] |= NamePart;
    all['"'] |= Quote;
    return all;
}();

// A lead byte right before the closing NUL counts as a single character. Otherwise a step of two
// would jump over the end of the text.
bool isDoubleByte(const char* at) { return uint8_t(*at) >= 0x80 && IsDBCSLeadByte(uint8_t(*at)) && at[1]; }

// Curly quotes have the same bytes wherever those aren't the first of two.
uint8_t classesBeyondAscii(const char* at)
{
    // No class at all, so a lead byte that equals a curly quote can't close a string. nameEnd lets
    // these characters into names by asking isDoubleByte itself.
    if (isDoubleByte(at))
        return 0;
    return *at == '\x93' || *at == '\x94' ? Quote : CharacterOf(*at).flags & CharacterInfo::Letter ? letterClasses : 0;
}

bool is(const char* at, uint8_t which)
{
    return (uint8_t(*at) < classes.size() ? classes[uint8_t(*at)] : classesBeyondAscii(at)) & which;
}

const char* nextCharacter(const char* at) { return at + (isDoubleByte(at) ? 2 : 1); }

const char* skip(const char* at, uint8_t which)
{
    // Steps of one byte are enough, since a character of two bytes has no class and ends the loop.
    while (is(at, which))
        ++at;
    return at;
}

// `at` itself when no name begins there.
const char* nameEnd(const char* at)
{
    if (!is(at, NameStart) && !isDoubleByte(at))
        return at;
    while (is(at, NamePart) || isDoubleByte(at))
        at = nextCharacter(at);
    return at;
}

// Behind a line end that a backslash hides. Null: the backslash hides nothing.
const char* joinedLine(const char* backslash)
{
    // Blanks may stand between the backslash and the line end, and a carriage return is one of
    // them. At the end of the text the result points to the NUL, so the caller sees the end next.
    const char* const at = skip(backslash + 1, Blank);
    return *at == '\n' ? at + 1 : *at ? nullptr : at;
}

int resourceType(std::string_view name)
{
    std::array<char, 16> text{};  // the longest one has 12 letters
    // Fifteen letters and the closing NUL fit. A longer name can't be a resource type and is
    // turned away before the copy, which writes no NUL of its own and relies on the zeroed array.
    if (name.size() >= text.size())
        return -1;
    name.copy(text.data(), name.size());
    const uint32_t number = SymLookupNumber(SYM_RESOURCES, text.data());
    return number == SYM_MISSING ? -1 : int(uint16_t(number));
}

}

int ObjectNames::anyObjectClass(std::string_view name)
{
    // The symbol table wants a closing NUL, which a view into the source doesn't have.
    const uint32_t number = SymLookupNumber(SYM_CLASSES, std::string(name).c_str());
    return number == SYM_MISSING ? -1 : int(uint16_t(number));
}

Span Scanner::spanOf(const char* from, const char* to) const
{
    const auto start = size_t(from - begin()), length = size_t(to - from);
    // Both numbers must fit in 16 bits. In the error they are capped instead of cut: a start of
    // 70000 is reported as 65535, where a plain cast would give 4464.
    if (start + length > longestSource)
        throw CompileError{Mistake::ScriptTooLarge,
                           {uint16_t(std::min<size_t>(start, 65535)), uint16_t(std::min<size_t>(length, 65535))}};
    return {uint16_t(start), uint16_t(length)};
}

void Scanner::fail(Mistake number, const char* from, const char* to) const
{
    // Where the place itself lies beyond the limit, spanOf throws first and the mistake reported
    // is ScriptTooLarge.
    throw CompileError{number, spanOf(from, to)};
}

const char* Scanner::skipBlanks(const char* at) const
{
    // Comments and joined lines can follow each other, so the search starts again after either. A
    // plain line end stays unread, also behind a comment, because ScanToken has to report it.
    for (;;) {
        at = skip(at, Blank);
        if (at[0] == '-' && at[1] == '-') {
            // A comment can hide the end of its line, too.
            while (*at && *at != '\n') {
                // A joined line ends the comment, and the text behind it is code that continues
                // the statement. A backslash that hides nothing is ordinary text here, but a
                // mistake outside a comment.
                const char* const joined = *at == '\\' ? joinedLine(at) : nullptr;
                if (joined) {
                    at = joined;
                    break;
                }
                // Stepping by whole characters keeps the second byte of a pair from being taken
                // for a backslash.
                at = nextCharacter(at);
            }
        } else if (*at == '\\') {
            const char* const joined = joinedLine(at);
            if (!joined)
                fail(Mistake::Syntax, at, at + 1);
            at = joined;
        } else {
            return at;
        }
    }
}

// Two quotes in a row stand for one; any of the three kinds closes.
const char* Scanner::stringEnd(const char* const start) const
{
    const char* at = start + 1;
    for (;;) {
        // In "a""b" the quotes at 2 and 3 are skipped as a pair, the one at 5 has no partner and
        // closes, and the result is 6. An empty string ends at 2.
        if (is(at, Quote)) {
            if (!is(++at, Quote))
                break;
            ++at;
        } else if (*at == '\n' || !*at) {
            fail(Mistake::UnclosedString, start, at);
        } else {
            at = nextCharacter(at);
        }
    }
    // The length counts the quotes at both ends and both halves of a doubled quote.
    if (at - start > longestString)
        fail(Mistake::StringTooLong, start, start + longestString);
    return at;
}

// `start` itself when no number begins there.
const char* Scanner::numberEnd(const char* const start) const
{
    const char* at = start;
    // Without a hexadecimal digit behind the x this is no prefix: the 0 is read as a decimal
    // number, and the x then counts as a letter behind it.
    if (at[0] == '0' && (at[1] == 'x' || at[1] == 'X') && is(at + 2, HexDigit))
        return skip(at + 2, HexDigit);
    at = skip(at, Digit);
    ptrdiff_t digits = at - start;
    if (*at == '.') {
        const char* const end = skip(at + 1, Digit);
        // Digits on both sides of the point count together, so .5 and 5. are numbers, while a lone
        // point has none and is left for the signs.
        digits += end - (at + 1);
        at = end;
    }
    if (!digits)
        return start;
    if (*at == 'e' || *at == 'E') {
        const char* const exponent = at + (at[1] == '+' || at[1] == '-' ? 2 : 1);
        // An e without digits isn't part of the number: 2e gives the number 2, and the next token
        // starts at the e.
        return is(exponent, Digit) ? skip(exponent, Digit) : at;
    }
    if (is(at, Letter))
        fail(Mistake::LettersAfterNumber, start, skip(at, Letter | Digit));
    return at;
}

RawToken Scanner::ScanToken()
{
    countToken();
    const char* from = begin() + position_;
    for (;;) {
        from = skipBlanks(from);
        const char* to = from;
        RawToken token;
        if (!*from) {
            token.kind = RawToken::End;
        } else if (*from == '\n') {
            // The next call starts behind the line feed, but the span is empty and lies in front
            // of the line end, before the carriage return if there is one.
            position_ = size_t(from + 1 - begin());
            if (from > begin() && from[-1] == '\r')
                --from;
            return {RawToken::EndOfLine, -1, spanOf(from, from)};
        } else if (*from == ';') {
            token.kind = RawToken::EndOfLine;
            ++to;
        } else if (is(from, Quote)) {
            token.kind = RawToken::String;
            to = stringEnd(from);
        } else if (*from == '@' && (to = nameEnd(from + 1)) != from + 1) {
            token.kind = RawToken::Word;
            // The mark stays out of the span and the vocabulary isn't asked.
            // TokenMapper::noteAssigned finds the mark again one character before the span.
            ++from;
        } else if ((to = nameEnd(from)) != from) {
            token = word(from, to);
            // A noise word yields no token, so the loop goes on behind it.
            if (token.kind == RawToken::End) {
                from = to;
                continue;
            }
            // word() may have put a mark into the source, which shifts the text. The span it
            // returns already allows for that, and `to` doesn't.
            position_ = size_t{token.span.start} + token.span.length;
            return token;
        } else if ((to = numberEnd(from)) != from) {
            token.kind = RawToken::Number;
        } else {
            // At most three characters are offered, fewer near the end of the text, so findSign
            // sees nothing behind the NUL.
            const Sign sign = findSign({from, strnlen(from, 3)});
            if (!sign.length)
                fail(Mistake::Syntax, from, from + 1);
            token.kind = RawToken::Sign;
            token.value = sign.token;
            // The failed numberEnd has left `to` at the start of the sign.
            to += sign.length;
        }
        token.span = spanOf(from, to);
        position_ = size_t(to - begin());
        return token;
    }
}

// The first table that knows the word decides, and which tables count depends on
// the parser. End: the word is skipped.
RawToken Scanner::word(const char* from, const char* to)
{
    const std::string_view name(from, size_t(to - from));
    const Meanings& known = findWord(name);
    const Span span = spanOf(from, to);
    if (known.noise)
        return {};
    // As long as countdown_ isn't zero, a word keeps no meaning from the tables, apart from being
    // noise.
    if (countdown_)
        return {RawToken::Word, -1, span};
    if (readsDllTypes && known.dllType >= 0)
        return {RawToken::DllType, known.dllType, span};
    if (known.variableType && canTake(token::VariableType))
        return {RawToken::VariableType, known.variableType, span};
    if (known.key >= 0)
        return {RawToken::Key, known.key, span};

    RawToken found{RawToken::Word, known.constant, span};
    // With lookAhead off, the branches for resource types, built-in properties, functions and
    // object classes don't ask the parser, whose state then belongs to an earlier token. With it
    // on, a word that doesn't fit falls through to the next branch and may end as a plain word.
    if (known.systemProperty >= 0) {
        found = {RawToken::SystemProperty, known.systemProperty, span};
    } else if (const int type = resourceType(name);
               type >= 0 && (!lookAhead || (!canTake(token::MenuBar) && canTake(token::ResourceType)))) {
        found = {RawToken::ResourceType, type, span};
    } else if (const int own = propertyOfTarget(name, to);
               own >= 0 || (known.property >= 0 && (!lookAhead || canTake(token::PropertyName)))) {
        // A property the target knows for the object that follows goes before the built-in one of
        // the same name.
        found = {RawToken::Property, own >= 0 ? own : known.property, span};
    } else if (known.function >= 0 && (!lookAhead || canTake(token::FunctionName))) {
        found = {RawToken::Function, known.function, span};
    } else if (known.command >= 0) {
        found = {RawToken::Command, known.command, span};
    } else if (const int number = !lookAhead || canTake(token::ObjectClass) ? objects_.objectClass(name) : -1;
               number >= 0) {
        found = {RawToken::ObjectClass, number, span};
    }

    // The language has grown: in older scripts the word was free, and the mark
    // keeps it so.
    if (known.escaped && compilation_.flags & COMPILE_OLD_NAMES) {
        *compilation_.InsertIntoSource(span.start, 1) = '@';
        // The inserted mark moves the word by one: a word at 10 with 4 letters now has the span
        // 11, 4, and scanning goes on at 15. begin() is asked again because the source has
        // changed.
        return {RawToken::Word, -1, spanOf(begin() + span.start + 1, begin() + span.start + 1 + span.length)};
    }
    return found;
}

// A property that only objects of one class have stands in front of such an
// object: "rate of clock ...".
int Scanner::propertyOfTarget(std::string_view name, const char* behind)
{
    if (!canTake(token::PropertyName))
        return -1;
    const char* const of = skipBlanks(behind);
    const char* const ofEnd = nameEnd(of);
    if (ofEnd == of)
        return -1;
    const char* const word = skipBlanks(ofEnd);
    const char* const wordEnd = nameEnd(word);
    // What the text tells comes first: each look-up asks the book.
    const int objectClass = wordEnd == word ? -1 : objects_.objectClass({word, size_t(wordEnd - word)});
    // A name that is an object class itself isn't looked up as a property.
    if (objectClass < 0 || objects_.objectClass(name) >= 0)
        return -1;
    const int property = objects_.property(objectClass, name);
    // Numbers in this range get an entry with their type before the token is handed out.
    if (property >= 0x9000 && property <= 0x9FFF)
        MakeExtensionPropertyEntry(unsigned(property), unsigned(objects_.propertyType(objectClass, property)));
    return property;
}

}
