// Line by line: texts in quotes and comments are told from code, nothing else.

#include "tools/driving/scriptwords.h"

#include "common/types.h"
#include "platform/letters.h"
#include "platform/text.h"
#include "tools/driving/driving.h"

#include <algorithm>
#include <cctype>

namespace driving {
namespace {

constexpr const char* blanks = " \t";

// Bytes from 0x80 up count as letters, so words with accents stay whole. The cast keeps isalnum
// from getting a negative value.
bool isOfName(char c) { return std::isalnum(uint8_t(c)) || c == '_' || c & 0x80; }

}

std::string inSmallLetters(const std::string& word)
{
    std::string name = fromUtf8(word);
    std::ranges::transform(name, name.begin(), [](char c) { return char(CharacterOf(c).folded); });
    return name;
}

std::vector<Word> wordsIn(const std::string& line)
{
    std::vector<Word> words;
    bool isQuoted = false, isComment = false;
    char before = ';';
    for (size_t at = 0; at < line.size();) {
        size_t end = at;
        while (end < line.size() && isOfName(line[end]))
            end++;
        if (end == at) {
            // A comment begins only outside of quotes and lasts to the end of the line, so the
            // dashes in a quoted "a -- b" are plain text.
            isQuoted ^= line[at] == '"';
            isComment |= !isQuoted && line.compare(at, 2, "--") == 0;
            if (line[at] != ' ' && line[at] != '\t')
                before = line[at];
            at++;
            continue;
        }
        // What begins with a digit is no word but still sets `before`: in 'item 2 of t' the 'of'
        // has '2' before it.
        if (!std::isdigit(uint8_t(line[at]))) {
            const std::string text = line.substr(at, end - at);
            const size_t next = line.find_first_not_of(blanks, end);
            const bool isCall = next == end && next < line.size() && line[next] == '(';
            const char behind = next == line.npos ? ';' : line[next];
            words.push_back(
                {text, inSmallLetters(text), !isQuoted && !isComment, isQuoted && !isComment, isCall, before, behind});
        }
        before = line[end - 1];
        at = end;
    }
    return words;
}

std::vector<std::string> partsOfName(const std::string& word)
{
    std::vector<std::string> parts;
    for (size_t at = 0; at < word.size(); at++) {
        // Capitals in a row stay together, and '_' separates parts without belonging to one:
        // 'my_URLText' gives 'my' and 'urltext'.
        const bool begins =
            at == 0 || word[at - 1] == '_' || (std::isupper(uint8_t(word[at])) && !std::isupper(uint8_t(word[at - 1])));
        if (begins && word[at] != '_')
            parts.emplace_back();
        if (word[at] != '_' && !parts.empty())
            parts.back() += AsciiLower(word[at]);
    }
    return parts;
}

bool countsParts(const std::vector<Word>& words, size_t at)
{
    constexpr std::string_view parts[] = {"item",  "items",     "word",       "words",    "char",
                                          "chars", "character", "characters", "textline", "textlines"};
    const auto isPart = [&](const Word& word) { return std::ranges::find(parts, word.name) != std::end(parts); };
    // Digits are no words, so 'items 2 to last' arrives as items, to, last. The test below then
    // finds 'to' right in front and 'items' further on.
    if (at == 0 || words[at].before == '(')
        return false;
    // "items 2 to last of ...", but not "move box to home of box"
    return isPart(words[at - 1])
        || (words[at - 1].name == "to" && std::any_of(words.begin(), words.begin() + ptrdiff_t(at), isPart));
}

size_t placeOfHandlerName(const std::vector<Word>& words)
{
    if (words.size() < 2 || !words[0].isCode)
        return 0;
    if (words[0].name == "notifybefore" || words[0].name == "notifyafter")
        return 1;
    // 'to get total' has its name in the third word, and a 'to' with only one word behind it gives
    // 0. That can mean none because the first word is never the name.
    return words[0].name == "to" && words.size() > 2 ? 2 : 0;
}

}
