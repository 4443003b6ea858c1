// Searches in lists and in lines.

#include "ext/cbt/cbt.h"

#include "ext/shared/lists.h"
#include "platform/text.h"
#include "util/scriptresults.h"

namespace {

bool equals(std::string_view part, std::string_view text) { return lstrcmpi(part, text) == 0; }

bool contains(std::string_view part, std::string_view text)
{
    return !text.empty() && CharLower(part).find(CharLower(text)) != std::string::npos;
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

int ItemOffset(const char* item, const char* list) { return positionOf<ext::itemsOf, equals>(item, list); }

int ItemContains(const char* text, const char* list) { return positionOf<ext::itemsOf, contains>(text, list); }

int TextlineOffset(const char* line, const char* lines) { return positionOf<ext::linesOf, equals>(line, lines); }

int TextlineContains(const char* text, const char* lines) { return positionOf<ext::linesOf, contains>(text, lines); }
