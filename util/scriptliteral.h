// The one way in which a text from outside gets into script text.
#pragma once

#include <string>
#include <string_view>

// Between quotation marks, so that nothing in it can end the literal or its line. A longer one is cut.
inline std::string scriptLiteral(std::string_view text)
{
    constexpr size_t longest = 31990;
    std::string literal = "\"";
    for (const char c : text) {
        if (literal.size() >= longest)
            break;
        const bool isQuote = c == '"' || c == '\x93' || c == '\x94';
        literal.append(isQuote ? 2 : 1, c == '\r' || c == '\n' || c == '\0' ? ' ' : c);
    }
    return literal + '"';
}
