// The date, the time and the page number in headers and footers. Each is one character in a run of its
// own, and stands for a text that the printing code sets.

#include "base/text/inner/printing.h"

#include "base/model/layer.h"
#include "base/model/stored.h"
#include "base/tables/objectclass.h"
#include "base/text/inner/editing.h"
#include "base/text/inner/painting.h"

#include <array>

namespace base {
namespace {

std::array<std::string, 3> replacements;

bool isKind(int kind) { return kind >= 1 && kind <= std::ssize(replacements); }

// The page that holds header and footer has no id.
bool isSpecialTextPage(const StoredText& text)
{
    return classOf(text.holder()) == ObjectClass::Page && layerOf(text.holder()).id == noObjectId;
}

}

Status insertSpecialChar(CurrentText& text, int kind, int position)
{
    if (!isKind(kind))
        return Status::BadValue;
    const TextRange range = text.isFocusField() ? selectionRange(text) : unpackRange(text, MAKELONG(position, 0));
    RunFormat format = formatForRange(text, range);
    format.specialKind = uint8_t(kind);
    const char character = char(kind);
    endTyping(text);
    TRY(replaceFormatted(text, range, {&character, 1}, format));
    text.markLayoutStale();
    return showCaretAt(text, range.from + 1);
}

void setSpecialText(int kind, std::string_view replacement)
{
    assert(isKind(kind));
    replacements[size_t(kind - 1)] = replacement;
}

std::string_view specialText(const StoredText& text, int kind)
{
    return isKind(kind) && isSpecialTextPage(text) ? replacements[size_t(kind - 1)] : std::string_view();
}

}
