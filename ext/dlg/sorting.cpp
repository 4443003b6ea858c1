// Lists and lines sorted, and turned into each other.

#include "ext/dlg/dlg.h"

#include "ext/shared/lists.h"
#include "platform/text.h"
#include "util/scriptresults.h"

using namespace ext;

namespace {

OSSTRING32 sorted(std::vector<std::string_view> parts, std::string_view separator)
{
    constexpr size_t mostParts = 5000;
    constexpr int tooMany = -2;
    // A separator at the very end doesn't make it one too many.
    if (parts.size() - parts.back().empty() > mostParts)
        return codeResult(tooMany);
    std::ranges::sort(parts, [](std::string_view a, std::string_view b) { return lstrcmp(a, b) < 0; });
    return textResult(joined(parts, separator));
}

}

OSSTRING32 SortList(const char* list) { return sorted(itemsOf(orEmpty(list)), ","); }

OSSTRING32 SortTextlines(const char* lines) { return sorted(linesOf(orEmpty(lines)), lineEnd); }

OSSTRING32 listToTextline(const char* list) { return textResult(joined(itemsOf(orEmpty(list)), lineEnd)); }

OSSTRING32 TextlineToList(const char* lines) { return textResult(joined(linesOf(orEmpty(lines)), ",")); }
