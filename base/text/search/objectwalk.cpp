// The search with a caller's matcher: which controls take part, and the walk through the words of one.

#include "base/text/search.h"

#include "base/model/classes.h"
#include "base/model/context.h"
#include "base/model/controls.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "base/text/inner/button.h"
#include "base/text/inner/combo.h"
#include "base/text/inner/storage.h"
#include "pcode/property.h"

#include <algorithm>

namespace base {
namespace {

// Walks the text of one control for a matcher that the caller supplies, and keeps its place in the
// SEARCHCTX so that a later call can go on from there. Before that, the context takes down the
// control's layer, name and visibility, and filters by class and visibility decide whether it
// takes part. SearchObjectText then fetches the text afresh, steps over delimiters and offers the
// places between them to the matcher. A match leaves the state standing, while the end of the text
// resets it for the next control. Visibility depends on groups being entered and left in pairs
// around their members.
constexpr std::string_view delimiters = "\x01\t\n\r /\\";

bool isField(OP control)
{
    return classOf(control) == ObjectClass::Field || classOf(control) == ObjectClass::RecordField;
}

SEARCHCTX::Object describe(OP control)
{
    const bool ofBackground = classOf(principalOf(control)) == ObjectClass::Background;
    // A record field is never marked as being of the background here, even if its principal is
    // one. Code that compares it with a place in a background has to allow for that.
    return {storeContext.book, classOf(control), scriptedOf(control).id,
            ofBackground && classOf(control) != ObjectClass::RecordField};
}

bool isOfWantedClass(OP control, SEARCHCTX& search)
{
    switch (classOf(control)) {
    case ObjectClass::Button:
        return search.buttons;
    case ObjectClass::Field:
        return search.fields;
    case ObjectClass::ComboBox:
        return search.comboBoxes;
    case ObjectClass::RecordField:
        // Without a filter no record field takes part.
        return search.recordFieldFilter && search.recordFieldFilter(search, scriptedOf(control).id);
    default:
        // Groups pass whatever classes are wanted, since the wanted controls may be their members.
        return classOf(control) == ObjectClass::Group;
    }
}

bool isVisible(OP object, const SEARCHCTX& search) { return !search.hiddenGroup && graphicOf(object).visible; }

// Makes the next call start a new object at offset 0. The origin's wordStart and stop and the
// wrapped flag stay, because they belong to the whole search. It returns noMatchInObject so that a
// caller can end with it directly.
ARG SearchCtxResetObject(SEARCHCTX& search, OP control)
{
    search.text.clear();
    search.position = search.resume = search.consumed = 0;
    search.replaceExtra = search.objectFinished = search.skipObjectOnce = false;
    search.upToWordStart = search.resumesAtWord = search.upToStop = false;
    search.beginsObject = true;
    // Sorting that was suspended during the search is switched on again once, and only for a combo
    // box.
    if (std::exchange(search.sortingSuspended, false) && classOf(control) == ObjectClass::ComboBox)
        (void)setProperty(control, Property::SortItems, true);
    return noMatchInObject;
}

std::string textOf(OP control)
{
    if (classOf(control) == ObjectClass::Button)
        return std::string(captionOf(control));
    if (classOf(control) == ObjectClass::ComboBox)
        return itemTextOf(control);
    const StoredText text(control);
    return std::string(text.text());
}

// What the user has selected grows to whole words.
void resumeAtWord(SEARCHCTX& search)
{
    const std::string& text = search.text;
    if (search.wordStart <= 0)
        return;
    // The position lands on the delimiter itself, which the walk then skips. In "one two three"
    // with wordStart 5 and stop 6, the start becomes 3 and the stop 7. A bare caret at 5 gives 3
    // for both.
    const size_t before = text.find_last_of(delimiters, size_t(search.wordStart));
    const bool isCaret = search.stop == search.wordStart;
    search.position = search.wordStart = before == text.npos ? 0 : int(before);
    search.stop =
        isCaret ? search.wordStart : int(std::min(text.find_first_of(delimiters, size_t(search.stop)), text.size()));
}

int lengthToSearch(SEARCHCTX& search, OP control)
{
    const int whole = int(search.text.size());
    // The flag is used up even for a button or combo box, so it can't carry over to a later field.
    const bool resumes = std::exchange(search.resumesAtWord, false);
    if (!isField(control))
        return whole;
    if (resumes)
        resumeAtWord(search);
    // The search is back in the object where it began, so only the part before the original start
    // is still unsearched.
    if (search.position == 0 && search.wrapped && search.object == search.origin) {
        search.wrapped = false;
        search.upToWordStart = true;
    }
    // A stop wins over the word start. The clamp keeps old offsets inside a text that may have
    // become shorter: 40 in a text of 25 bytes gives 25, and -1 gives 0.
    return std::clamp(search.upToStop ? search.stop : search.upToWordStart ? search.wordStart : whole, 0, whole);
}

// The offset is returned as if it were a match, so the walk over the objects stops too. The result
// field tells the two apart.
ARG comeRound(SEARCHCTX& search, int offset)
{
    search.upToStop = false;
    search.wrapped = true;
    search.result = searchCameRound;
    search.consumed = 0;
    return search.position = search.resume = offset;
}

}

ARG SearchObjectText(OP control, SEARCHCTX* context)
{
    SEARCHCTX& search = *context;
    // This flag has to be read first, because the reset that follows it clears the finished flag
    // as well.
    if (SearchCtxTakeFlag(control, search, SearchFlag::SkipOnce))
        return SearchCtxResetObject(search, control);
    if (SearchCtxTakeFlag(control, search, SearchFlag::Finished))
        return noMatchInObject;
    // The begin callback runs once for an object. A resumed call finds beginsObject already
    // cleared, until a reset raises it again.
    if (std::exchange(search.beginsObject, false) && search.begin)
        search.begin(search);
    search.text = textOf(control);
    if (search.text.empty())
        return SearchCtxResetObject(search, control);

    const int length = lengthToSearch(search, control);
    const auto reachesStop = [&](int offset) { return search.upToStop && offset >= search.stop; };
    for (int offset = std::max({search.position, search.resume, 0}); offset < length;) {
        const char* at = search.text.data() + offset;
        if (delimiters.find(*at) != delimiters.npos) {
            offset++;
            continue;
        }
        if (reachesStop(offset))
            return comeRound(search, offset);
        // The loop doesn't set search.position itself, so a matcher that answers true must have
        // left the place of the match there.
        if (search.matcher(&at, search, length - offset))
            return search.position;
        // A matcher may move the pointer and report more bytes as consumed: from offset 10, a
        // pointer at 14 with 2 consumed goes on at 16. One that moves nothing still advances by a
        // byte, so the loop ends.
        offset = std::max(int(at - search.text.data()) + search.consumed, offset + 1);
    }
    return reachesStop(length) ? comeRound(search, length) : SearchCtxResetObject(search, control);
}

void SearchCtxBeginLayer(OP layer, SEARCHCTX& search)
{
    search.layerClass = classOf(layer);
    // Only a page is asked for its number. A background, or a page that fails to answer, counts as
    // 0.
    const Result<ARG> index = classOf(layer) == ObjectClass::Page ? sendMessage(layer, StoreMessage::PageNumber) : 0;
    search.pageNumber = index ? uint16_t(*index) : 0;
}

void SearchCtxTrackPage(SEARCHCTX& search, uint32_t pageId)
{
    // On the first call there is no earlier page, so the page becomes its own previous one.
    if (search.currentPage != pageId)
        search.previousPage = std::exchange(search.currentPage, pageId).value_or(pageId);
}

void SearchCtxBeginObject(OP object, SEARCHCTX& search)
{
    constexpr size_t longestName = 32;
    // The buffer starts empty, so a read that writes nothing gives an empty name.
    char name[longestName + 1] = "";
    (void)getProperty(object, Property::Name, name, sizeof name);
    search.object = describe(object);
    search.objectName = name;
    search.objectVisible = isVisible(object, search);
}

void SearchCtxEnterGroup(SEARCHCTX& search, OP group, bool entering)
{
    const uint32_t id = scriptedOf(group).id;
    // Only the outermost hidden group is remembered. If hidden group 4 holds hidden group 9,
    // leaving 9 changes nothing and leaving 4 makes objects visible again.
    if (entering && !search.hiddenGroup && !graphicOf(group).visible)
        search.hiddenGroup = id;
    else if (!entering && search.hiddenGroup == id)
        search.hiddenGroup.reset();
}

// True means that the object goes on to be searched, false that it is passed over.
bool SearchCtxSkipObject(OP object, SEARCHCTX& search)
{
    if (search.listRestricts && search.searchesRest)
        return false;
    if (!search.skipsInvisible || isVisible(object, search) || classOf(object) == ObjectClass::Group)
        return isOfWantedClass(object, search);
    // It was hidden while it was searched, and has to be left properly.
    const bool isCurrent = !search.beginsObject && describe(object) == search.object;
    // The object is let through once more, so that SearchObjectText meets the flag and resets the
    // state instead of searching. If it was already finished, that flag brings the reset about.
    search.skipObjectOnce |= isCurrent && !search.objectFinished;
    return isCurrent;
}

bool SearchCtxTakeFlag(OP object, SEARCHCTX& search, SearchFlag flag)
{
    const bool raised =
        std::exchange(flag == SearchFlag::SkipOnce ? search.skipObjectOnce : search.objectFinished, false);
    // Only the finished flag resets here. After SkipOnce the caller does it.
    if (raised && flag == SearchFlag::Finished)
        SearchCtxResetObject(search, object);
    return raised;
}

bool SearchCtxAtLastMatch(SEARCHCTX& search, OP object)
{
    // With no place in a text to return to, coming back to the origin after wrapping is enough.
    // Otherwise the position must have reached the original word start.
    const bool ofWholeObject = search.wordStart == -1 && search.stop == -1 && search.wrapped;
    const bool isThere = !search.resumesAtWord && !search.upToStop && describe(object) == search.origin
        && (ofWholeObject || (search.upToWordStart && search.position >= search.wordStart));
    if (isThere)
        SearchCtxResetObject(search, object);
    return isThere;
}

}
