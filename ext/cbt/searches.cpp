// Searches in lists and in lines.

#include "ext/cbt/cbt.h"

#include "ext/shared/lists.h"
#include "platform/letters.h"
#include "util/scriptresults.h"

namespace {

bool contains(std::string_view part, std::string_view text)
{
    const ComparedLetters& letters = LettersOfTexts();
    for (size_t at = 0; !text.empty() && at + text.size() <= part.size(); at++)
        if (letters.isSame(part[at], text[0]) && IsSameText(part.substr(at, text.size()), text)
            && !IsSecondByte(part, at))
            return true;
    return false;
}

template<auto split, auto matches> int positionOf(const char* text, const char* collection)
{
    if (!text || orEmpty(collection).empty())
        return 0;
    const std::vector<std::string_view> parts = split(collection);
    const auto found = std::ranges::find_if(parts, [&](std::string_view part) { return matches(part, text); });
    return found == parts.end() ? 0 : int(found - parts.begin()) + 1;
}

}

int ItemOffset(const char* item, const char* list) { return positionOf<ext::itemsOf, IsSameText>(item, list); }

int ItemContains(const char* text, const char* list) { return positionOf<ext::itemsOf, contains>(text, list); }

int TextlineOffset(const char* line, const char* lines) { return positionOf<ext::linesOf, IsSameText>(line, lines); }

int TextlineContains(const char* text, const char* lines) { return positionOf<ext::linesOf, contains>(text, lines); }
