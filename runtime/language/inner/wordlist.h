// The short texts in which scripts name classes and kinds of handlers: words, with commas between the items.
#pragma once

#include "generated/scripterror.h"
#include "runtime/shared/environment.h"

#include <algorithm>
#include <string>

namespace runtime {

class WordList {
public:
    enum class After { End, Comma, Word };

    explicit WordList(std::string_view text) : rest_(text) { skipBlanks(); }

    bool atEnd() const { return rest_.empty(); }

    // Empty where there is none, and for one that is too long.
    std::string next()
    {
        constexpr size_t longest = 64;
        fromWord_ = rest_;
        const std::string_view word = take(rest_.find_first_of(", \t\r\n"));
        after_ = rest_.empty() ? After::End : rest_.starts_with(',') ? After::Comma : After::Word;
        take(after_ == After::Comma);
        return std::string(word.size() <= longest ? word : "");
    }

    // What follows the word that was read last.
    After after() const { return after_; }

    void skipComments()
    {
        while (rest_.starts_with("--"))
            take(rest_.find_first_of("\r\n"));
    }

    // The script error, with the text from that word on.
    std::nullopt_t refuse() const
    {
        raiseError(SeverityText, ScriptError::InvalidParameter, std::string(fromWord_).c_str());
        return std::nullopt;
    }

private:
    void skipBlanks() { rest_.remove_prefix(std::min(rest_.find_first_not_of(" \t\r\n"), rest_.size())); }

    std::string_view take(size_t length)
    {
        const std::string_view taken = rest_.substr(0, length);
        rest_.remove_prefix(taken.size());
        skipBlanks();
        return taken;
    }

    std::string_view rest_, fromWord_;
    After after_ = After::End;
};

}
