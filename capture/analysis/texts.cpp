// Changes the code pages of captured texts, and makes them fit for XML.

#include "capture/inner/texts.h"

#include "common/types.h"
#include "platform/text.h"

#include <algorithm>

namespace capture {
namespace {

// Converts texts between code pages by way of UTF-16, and prepares them for XML in two stages.
// escaped turns a captured text into plain characters, entities and numbers, with codeOf choosing
// the number for characters beyond the first 256. wellFormed comes later, when the writer puts out
// an element; it changes only what would break the XML and leaves finished entities alone.
// StyleHas is the test for style bits that the rest of the analysis shares.
constexpr uint32_t westernPage = 1252;

constexpr std::pair<char, std::string_view> entities[] = {
    {'"', "&quot;"}, {'&', "&amp;"}, {'\'', "&apos;"}, {'<', "&lt;"}, {'>', "&gt;"}};

std::u16string widened(uint32_t page, std::string_view text)
{
    std::u16string wide(text.size(), 0);
    // One unit for each byte is room enough. The call returns 0 for an empty text or a failure,
    // and both give an empty result.
    wide.resize(size_t(MultiByteToWideChar(page, 0, text.data(), int(text.size()), wide.data(), int(wide.size()))));
    return wide;
}

std::string narrowed(uint32_t page, std::u16string_view wide)
{
    // UTF-8 needs at most three bytes for one unit; a surrogate pair takes four for its two.
    std::string text(wide.size() * 3, 0);
    text.resize(size_t(WideCharToMultiByte(page, 0, wide.data(), int(wide.size()), text.data(), int(text.size()))));
    return text;
}

// For a character above U+0100; 0 when it has none.
int codeOf(char16_t character)
{
    constexpr char16_t smallTilde = 0x2DC, firstMark = 0x2015, lastMark = 0x2099;
    if (character == smallTilde)
        return '~';
    // The conversion may put a substitute for what the page lacks, so the byte counts only if it
    // leads back to the same character. The euro sign does, and gives 128.
    if (const std::string byte = narrowed(westernPage, {&character, 1});
        widened(westernPage, byte) == std::u16string{character})
        return uint8_t(byte[0]);
    // '{' is 123, so the marks run from 123 for U+2015 to 255 for U+2099, the last number that
    // fits a byte.
    return character >= firstMark && character <= lastMark ? '{' + character - firstMark : 0;
}

bool staysAsItIs(char16_t c)
{
    return (c >= '0' && c <= ':') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == ' ' || c == '!'
        || c == '\t' || c == '\n' || c == '\r';
}

bool beginsWithEntity(std::string_view text)
{
    if (!text.starts_with("&#"))
        return std::ranges::any_of(entities, [&](const auto& entity) { return text.starts_with(entity.second); });
    const bool isHex = text.starts_with("&#x");
    text.remove_prefix(isHex ? 3 : 2);
    const size_t end = text.find_first_not_of(isHex ? "0123456789abcdefABCDEF" : "0123456789");
    const int32_t code = IntegerOfText(text.substr(0, end), isHex ? 16 : 10);
    // These are the characters XML 1.0 allows. A reference to 0 or to a surrogate is no entity
    // here, so wellFormed escapes its ampersand.
    const bool isCharacter = code == '\t' || code == '\n' || code == '\r' || (code >= ' ' && code < 0xD800)
        || (code >= 0xE000 && code < 0xFFFE) || (code >= 0x10000 && code <= 0x10FFFF);
    return end != text.npos && text[end] == ';' && isCharacter;
}

}

std::u16string wideOf(std::string_view utf8) { return widened(CP_UTF8, utf8); }

std::string utf8OfSystemText(std::string_view text) { return narrowed(CP_UTF8, widened(CP_ACP, text)); }

std::string systemTextOf(std::string_view utf8) { return narrowed(CP_ACP, wideOf(utf8)); }

bool StyleHas(std::string_view style, uint32_t mask)
{
    // All bits of the mask must be set: a style of 6 has the mask 2 but not the mask 3. The style
    // is read as a decimal number.
    return (uint32_t(IntegerOfText(style, 10, nullptr, Excess::LowBits)) & mask) == mask;
}

std::string escaped(std::string_view text)
{
    constexpr char16_t lastOwnCode = 0xFF, lastUnchanged = 0x100;
    std::string result;
    // This goes by UTF-16 units. One without a code, such as half of a surrogate pair, becomes a
    // space, and control characters other than tab and line ends are dropped.
    for (const char16_t c : wideOf(text)) {
        const auto* const entity = std::ranges::find(entities, c, [](const auto& e) { return char16_t(e.first); });
        if (staysAsItIs(c))
            result += char(c);
        else if (entity != std::end(entities))
            result += entity->second;
        else if (c == lastUnchanged)
            result += narrowed(CP_UTF8, {&c, 1});
        else if (const int code = c <= lastOwnCode ? c : codeOf(c); c >= ' ')
            result += code ? Format("&#%d;", code) : " ";
    }
    return result;
}

std::string wellFormed(std::string_view text)
{
    std::string result;
    for (size_t at = 0; at < text.size(); at++) {
        const char c = text[at];
        // XML forbids "]]>" in a text, so a '>' is escaped only after two such brackets.
        if (c == '<' || (c == '&' && !beginsWithEntity(text.substr(at))) || (c == '>' && result.ends_with("]]")))
            result += std::ranges::find(entities, c, [](const auto& e) { return e.first; })->second;
        else
            result += c;
    }
    return result;
}

}
