// Putting another text in the place of a match.

#include "base/text/search.h"

#include "base/model/classes.h"
#include "base/model/controls.h"
#include "base/text/inner/button.h"
#include "base/text/inner/combo.h"
#include "base/text/inner/editing.h"
#include "base/text/inner/fieldsearch.h"
#include "base/text/inner/snapshots.h"
#include "base/text/replacement.h"
#include "pcode/property.h"

namespace base {
namespace {

// Replaces a match in one of two ways. For buttons and combo boxes the whole text is read, changed
// at the position in the SEARCHCTX and set again as a property. In a field that has the focus, the
// selection is the match and is edited in place with undo.
Result<ARG> setWithReplacement(OP control, Property property, std::string text, const SEARCHCTX& search)
{
    // A negative position turns into a huge one and is refused too.
    if (size_t(search.position) > text.size())
        return Status::OutOfRange;
    text.replace(size_t(search.position), search.pattern.size() + search.replaceExtra, search.replacement);
    return setProperty(control, property, text.c_str());
}

}

Result<int> replaceMatch(CurrentText& text, const Replacement& replacement)
{
    if (!text.isFocusField())
        return Status::NoFocus;
    // The selection is the match, so it must still be as the search left it.
    const TextRange match = selectionRange(text);
    endTyping(text);
    // The snapshot comes before the change, and if it fails the text stays as it was.
    TRY(undoSnapshot(text, TextStep::Replace));
    TRY(replaceRange(text, match, replacement.text));
    // A match at 10 replaced by 4 bytes leaves 10 to 14 selected and returns 14.
    const int caret = match.from + int(replacement.text.size());
    TRY(text.setSelection(MAKELONG(match.from, caret)));
    return caret;
}

Result<ARG> replaceInItems(OP box, const SEARCHCTX& search)
{
    return setWithReplacement(box, Property::DropDownItems, itemTextOf(box), search);
}

Result<ARG> replaceMatchInButton(OP button, SEARCHCTX* search)
{
    return setWithReplacement(button, Property::Caption, std::string(captionOf(button)), *search);
}

}
