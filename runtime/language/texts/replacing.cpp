// replaceString and isItemInList. Letter case counts in neither.

#include "base/value/textcompare.h"
#include "pcode/routinecalls.h"
#include "runtime/language/subject.h"
#include "runtime/machine/routines.h"

namespace runtime {
namespace {

// Searches texts without regard to letter case, either to replace the finds or to look for an item
// between commas. Replacing copies the stretches between finds and goes on behind each find, so a
// replacement is not searched again.
VALUE replaceString(std::string_view replacement, std::string_view sought, std::string_view source)
{
    constexpr size_t longest = 65534;
    if (sought.empty() || source.empty())
        return source.empty() ? emptyValue : textValue(source);
    const std::string text(source), pattern(sought);
    std::string result;
    const char* from = text.c_str();
    for (const char* at; result.size() <= longest && (at = VALUEstrstri(from, pattern.c_str()));
         from = at + pattern.size())
        result.append(from, at).append(replacement);
    result += from;
    if (result.size() > longest)
        return raiseError(SeverityNumber, ScriptError::StringTooLong), emptyValue;
    return textValue(result);
}

bool isItemInList(std::string_view list, std::string_view item)
{
    if (list.empty() || item.empty())
        return list.empty() && item.empty();
    // Commas around both sides let only whole items match: "b" is not found in "ab,c", as ",ab,c,"
    // has no ",b,".
    const std::string items = ',' + std::string(list) + ',';
    return VALUEstrstri(items.c_str(), (',' + std::string(item) + ',').c_str());
}

}

BUILTIN(ReplaceString, replaceString)
BUILTIN(IsItemInList, isItemInList)

}
