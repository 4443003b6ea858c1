// The one way in which a text from outside gets into script text.
#pragma once

#include "platform/text.h"

#include <string>
#include <string_view>

// Between quotation marks, so that nothing in it can end the literal or its line. A longer one is cut.
inline std::string scriptLiteral(std::string_view text, size_t longest = 31990)
{
    std::string literal = "\"";
    for (size_t at = 0; at < text.size() && literal.size() < longest; at++) {
        const char c = text[at];
        const bool isQuote = c == '"' || c == '\x93' || c == '\x94';
        if (!platform::IsDBCSLeadByte(uint8_t(c)))
            literal.append(isQuote ? 2 : 1, c == '\r' || c == '\n' || c == '\0' ? ' ' : c);
        else if (at + 1 < text.size() && uint8_t(text[at + 1]) >= ' ')
            literal.append(text, at++, 2);
    }
    return literal + '"';
}
