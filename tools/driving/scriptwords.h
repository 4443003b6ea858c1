// The words of script texts, as far as one can tell them without compiling.
#pragma once

#include <string>
#include <vector>

namespace driving {

struct Word {
    std::string text;
    std::string name;    // the text in small letters of the code page
    bool isCode = true;  // neither quoted nor in a comment
    bool isQuoted = false;
    bool isCall = false;          // like "total(3)"
    char before = 0, behind = 0;  // what stands next to it but for blanks; ';' where a line begins or ends

    bool beginsStatement() const { return isCode && before == ';'; }
};

std::string inSmallLetters(const std::string& word);  // as scripts compare names

std::vector<Word> wordsIn(const std::string& line);

// "insert" and "picture" of "insertPicture".
std::vector<std::string> partsOfName(const std::string& word);

// "item n of list", "chars 1 to n of name": whether the word there is such a number.
bool countsParts(const std::vector<Word>& words, size_t at);

// Of "to get total a, b" and "notifyAfter enterPage": which word the handler's name is. 0: the line begins no handler.
size_t placeOfHandlerName(const std::vector<Word>& words);

}
