// Cuts rich text into tokens. Line ends mean nothing in it; binary data are skipped by their length. All
// characters arrive in the system code page, whichever the text names as its own. What that doesn't have is taken from
// the font "Symbol", and is "?" if that hasn't it either.

#include "base/text/inner/rtfscanner.h"

#include "base/text/inner/rtfwords.h"
#include "platform/codepage.h"
#include "platform/symbolfont.h"
#include "platform/text.h"

#include <algorithm>
#include <utility>

using namespace platform;

namespace base::rtf {
namespace {

constexpr size_t longestWord = 17;
constexpr int largestParameter = 999'999'999;  // two of them can be added

bool isDigit(int byte) { return byte >= '0' && byte <= '9'; }
bool isLetter(int byte) { return (byte | 0x20) >= 'a' && (byte | 0x20) <= 'z'; }

// A character of the font that the text is in, whatever it shows there. So word processors write those of "Symbol".
constexpr char16_t firstOfFont = 0xF000, lastOfFont = 0xF0FF;

Token escapedCharacter(int byte) { return {.kind = Token::Character, .character = char(byte), .escaped = true}; }

// Nothing: the code page has the letter or spells it out, or the font "Symbol" doesn't have it.
std::optional<Token> characterOfFont(char16_t letter)
{
    // U+F0B7 becomes byte 0xB7 of the current font. Those below U+F020 would be control characters
    // and go on to the lookup.
    if (letter >= firstOfFont + ' ' && letter <= lastOfFont)
        return escapedCharacter(letter - firstOfFont);
    // "?" is the sign below that the code page lacks a letter, so a real question mark must be
    // kept out of that test.
    const char symbol = letter == '?' ? '\0' : characterOfSymbol(letter);
    if (!symbol || InCodePage(std::u16string_view(&letter, 1)) != "?")
        return {};
    Token token = escapedCharacter(symbol);
    token.isSymbol = true;
    return token;
}

}

int hexDigit(int byte)
{
    return isDigit(byte) ? byte - '0' : (byte | 0x20) >= 'a' && (byte | 0x20) <= 'f' ? (byte | 0x20) - 'a' + 10 : -1;
}

const Token& Scanner::peek()
{
    while (ahead_.empty())
        scan();
    return ahead_.front();
}

Token Scanner::take()
{
    // A copy, since peek() refers to the front of the queue, which the next line removes.
    Token token = peek();
    ahead_.pop_front();
    if (token.kind == Token::Open)
        depth_++;
    else if (token.kind == Token::Close && depth_ > 0)
        depth_--;
    return token;
}

void Scanner::leaveGroup(size_t depth)
{
    // From depth_ 4, leaving depth 3 takes tokens until depth_ is 2. Depth 0 counts as 1, for
    // depth_ doesn't fall below 0 and the loop would run to the end of the text.
    while (depth_ >= std::max<size_t>(depth, 1) && take().kind != Token::End) {}
}

void Scanner::stop()
{
    stopped_ = true;
    ahead_.clear();
    depth_ = 0;
}

int Scanner::peekByte()
{
    if (!byte_)
        byte_ = getChar_();
    return *byte_;
}

int Scanner::takeByte()
{
    const int byte = peekByte();
    // The end of input stays in byte_, so getChar_ isn't asked again behind it.
    if (byte != RTFCTX::endOfInput)
        byte_.reset();
    return byte;
}

// Adds any number of tokens.
void Scanner::scan()
{
    Token token = scanToken();
    if (token.kind == Token::Character && substitutesLeft_ > 0) {
        substitutesLeft_--;
        // After symbolWord the substitute counts and not the letter: 0xB7 replaces it by U+F0B7,
        // which characterOfFont() turns back into that byte.
        if (substitutesCount_)
            letters_.back() = char16_t(firstOfFont + uint8_t(token.character));
        return;
    }
    substitutesLeft_ = 0;
    // The second byte of a pair may be below 0x80, so a waiting first half sends any character
    // this way.
    if (token.kind == Token::Character && (uint8_t(token.character) >= 0x80 || !firstHalf_.empty()))
        return takeOfPage(token.character);
    firstHalf_.clear();
    if (token.is("u")) {
        // Large letters come as negative numbers: -3913 becomes 61623, which is U+F0B7.
        letters_ += char16_t(token.parameter);
        substitutesLeft_ = substituteLengths_.back();
        return;
    }
    if (token.is(symbolWord)) {
        substitutesCount_ = token.parameter != 0;
        return;
    }
    if (const Word<char16_t>* const mark = findWord(marks, token.word)) {
        letters_ += mark->value;
        return;
    }
    spellLetters();
    if (token.kind == Token::Character)
        letters_ = char16_t(token.character);
    else if (token.kind == Token::Open)
        substituteLengths_.push_back(substituteLengths_.back());
    else if (token.kind == Token::Close && substituteLengths_.size() > 1)
        substituteLengths_.pop_back();
    else if (token.is("bin"))
        for (int left = token.parameter; left > 0 && takeByte() != RTFCTX::endOfInput; left--) {}
    else if (token.is("uc"))
        substituteLengths_.back() = token.parameter;
    else if (token.is("ansicpg") && page_ == CP_ACP && uint32_t(token.parameter) != GetACP())
        page_ = uint32_t(token.parameter);  // another that is named later changes nothing
    ahead_.push_back(std::move(token));
}

void Scanner::takeOfPage(char byte)
{
    const std::string bytes = firstHalf_ + byte;
    char16_t wide[2] = {};
    // With any other behind it, the first byte of two makes one character.
    if (firstHalf_.empty() && MultiByteToWideChar(page_, 0, (bytes + '@').data(), 2, wide, 2) == 1) {
        // In code page 932, 0x83 waits here until 0x41 comes, and both make U+30A2.
        firstHalf_ = bytes;
        return;
    }
    firstHalf_.clear();
    MultiByteToWideChar(page_, 0, bytes.data(), int(bytes.size()), wide, 2);
    letters_ += wide[0];
}

void Scanner::spellLetters()
{
    for (size_t from = 1; from < letters_.size();) {
        size_t to = from;
        std::optional<Token> character;
        while (to < letters_.size() && !(character = characterOfFont(letters_[to])))
            to++;
        // The letter before the run goes along as context, and substr(1) cuts off its byte again.
        if (to > from)
            for (const char byte : InCodePage(letters_.substr(from - 1, to - from + 1)).substr(1))
                ahead_.push_back(escapedCharacter(byte));
        if (character)
            ahead_.push_back(*character);
        from = to + 1;
    }
    letters_.resize(1);
}

Token Scanner::scanToken()
{
    while (!stopped_) {
        const int byte = takeByte();
        stopped_ = byte == RTFCTX::endOfInput || byte == 0;
        if (byte == '{' || byte == '}')
            return {.kind = byte == '{' ? Token::Open : Token::Close};
        if (byte == '\\')
            return scanControl();
        if (byte >= ' ' || byte == '\t')
            return {.kind = Token::Character, .character = char(byte)};
    }
    return {};
}

// Behind the backslash.
Token Scanner::scanControl()
{
    Token token{.kind = Token::Word};
    while (peekByte() == '*') {
        takeByte();
        token.starred = true;
        while (peekByte() > 0 && peekByte() <= ' ')
            takeByte();
        // A star without a control word behind it gives an empty word, and the byte stays for the
        // next token.
        if (peekByte() != '\\')
            return token;
        takeByte();
    }

    const int first = peekByte();
    if (first == '\\' || first == '{' || first == '}')
        return escapedCharacter(takeByte());
    if (first == '\'') {
        takeByte();
        int byte = 0;
        for (int digits = 0; digits < 2 && hexDigit(peekByte()) >= 0; digits++)
            byte = byte * 16 + hexDigit(takeByte());
        return escapedCharacter(byte);
    }
    if (std::string_view("~_-|:").find(char(first)) != std::string_view::npos) {
        token.word.push_back(char(takeByte()));
        return token;
    }

    // Longer words are read to their end though cut to 17 letters, or the rest would turn up as
    // text.
    while (isLetter(peekByte()))
        if (const int letter = takeByte(); token.word.size() < longestWord)
            token.word += char(letter | 0x20);
    token.parameter = scanParameter();
    // One blank or line end belongs to the word; a second blank is text.
    if (peekByte() > 0 && peekByte() <= ' ')
        takeByte();
    return token;
}

int Scanner::scanParameter()
{
    const bool negative = peekByte() == '-' && takeByte();
    // Without a number a word counts as switched on: \b gives 1, \b0 gives 0.
    if (!isDigit(peekByte()))
        return 1;
    int64_t number = 0;
    // Limiting at each step keeps the number far from overflow, however many digits follow.
    while (isDigit(peekByte()))
        number = std::min<int64_t>(number * 10 + (takeByte() - '0'), largestParameter);
    return int(negative ? -number : number);
}

}
