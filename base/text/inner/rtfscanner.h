// Rich text as braces, control words and characters. Any bytes may come.
#pragma once

#include "base/text/rtf.h"
#include "platform/text.h"

#include <deque>

namespace base::rtf {

struct Token {
    enum Kind : uint8_t { End, Open, Close, Word, Character };

    Kind kind = End;
    char character = 0;
    bool escaped = false;   // a ";" that ends nothing
    bool isSymbol = false;  // a character of the font "Symbol"
    bool starred = false;   // a word behind \*
    std::string word = {};  // in lower case
    int parameter = 1;

    bool is(std::string_view name) const { return kind == Word && word == name; }
    bool endsGroup() const { return kind == Close || kind == End; }
};

class Scanner {
public:
    explicit Scanner(std::function<int()> getChar) : getChar_(std::move(getChar)) {}

    // After End always End.
    const Token& peek();
    Token take();
    // Of the groups whose "{" has been taken.
    size_t depth() const { return depth_; }
    // Up to and with the "}" of the group at that depth.
    void leaveGroup(size_t depth);
    // The rest counts as missing.
    void stop();

private:
    int peekByte();
    int takeByte();
    void scan();
    Token scanToken();
    Token scanControl();
    int scanParameter();
    void takeOfPage(char byte);
    void spellLetters();

    std::function<int()> getChar_;
    std::optional<int> byte_;
    std::deque<Token> ahead_;
    size_t depth_ = 0;
    // For each open group: how many characters stand behind \u for readers that don't know it.
    std::vector<int> substituteLengths_{1};
    int substitutesLeft_ = 0;
    bool substitutesCount_ = false;  // and not what they stand for
    uint32_t page_ = platform::CP_ACP;
    std::string firstHalf_;  // of a character of two bytes in that page
    // Those beyond ASCII that come next, behind the last other character: what they are spelled like depends on what
    // stands beside them, as in 10⁻⁶ and 1⅔.
    std::u16string letters_ = u" ";
    bool stopped_ = false;
};

// -1 for what is none.
int hexDigit(int byte);

}
