// replaceString and isItemInList. Letter case counts in neither.

#include "pcode/routinecalls.h"
#include "platform/text.h"
#include "runtime/language/subject.h"
#include "runtime/machine/routines.h"

namespace runtime {
namespace {

// The second byte of a character may look like another one.
size_t findCharacters(std::string_view text, std::string_view sought, size_t from)
{
    size_t at = text.find(sought, from);
    while (!singleBytes && at != text.npos) {
        while (from < at)
            from += IsDBCSLeadByte(uint8_t(text[from])) ? 2 : 1;
        if (from == at)
            break;
        at = text.find(sought, from);
    }
    return at;
}

VALUE replaceString(std::string_view replacement, std::string_view sought, std::string_view source)
{
    constexpr size_t longest = 65534;
    if (sought.empty() || source.empty())
        return source.empty() ? emptyValue : textValue(source);
    const std::string folded = CharLower(source), pattern = CharLower(sought);
    std::string result;
    size_t from = 0;
    for (size_t at; result.size() <= longest && (at = findCharacters(folded, pattern, from)) != folded.npos;
         from = at + pattern.size())
        result.append(source.substr(from, at - from)).append(replacement);
    result += source.substr(from);
    if (result.size() > longest)
        return raiseError(SeverityNumber, ScriptError::StringTooLong), emptyValue;
    return textValue(result);
}

bool isItemInList(std::string_view list, std::string_view item)
{
    if (list.empty() || item.empty())
        return list.empty() && item.empty();
    return (',' + CharLower(list) + ',').find(',' + CharLower(item) + ',') != std::string::npos;
}

}

BUILTIN(ReplaceString, replaceString)
BUILTIN(IsItemInList, isItemInList)

}
