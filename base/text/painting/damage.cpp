// Tells the views which part of a text must be painted again.
//
// Whole lines are damaged, never less: slanted letters lean into their neighbours. The record's
// mark `damaged` says that its picture has changed; `levelMark` alone, that it has only scrolled.

#include "base/text/inner/lines.h"

#include "base/display/damage.h"
#include "base/display/view.h"
#include "base/model/classes.h"
#include "base/model/handlers.h"
#include "base/model/layer.h"
#include "base/model/stored.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/scrolling.h"

namespace base {

// Right and bottom of the rectangle lie inside.
void TextLines::damageText(RECT rect) const
{
    FieldRecord& field = *record_;
    // Equal edges still mean one row or column, as right and bottom lie inside; only crossed edges
    // are empty.
    if (rect.left > rect.right || rect.top > rect.bottom || !GraphicIsShown(&field))
        return;
    rect.right += borderUnit();
    rect.bottom += borderUnit();
    const Plane plane = field.drawTextDirect ? Plane::Direct : ObjectOnUpperLevel(&field);
    // The text of a record field belongs to one page, so only a view of that page is told. If
    // there is none, the layer's images are marked out of date instead. Direct drawing takes the
    // general way even then.
    const bool liesOnPage = classOf(&field) == ObjectClass::RecordField && classOf(holder_) == ObjectClass::Page;
    if (!liesOnPage || plane == Plane::Direct)
        DamageObjectRect(nullptr, ViewLayer::OfObject, plane, 0, &field, &rect);
    else if (CDBINSTANCE* const view = ViewFindByLayerRef(fileOfRecord(&field), holder_))
        DamageObjectRect(view, ViewLayer::Page, plane, DAMAGE_PAGE_TEXT, &field, &rect);
    else
        layerOf(holder_).imagesOutOfDate = true;
}

// What leaves the pixels of the text as they are, or only moves them.
void TextLines::damageKeepingText(const RECT& rect) const
{
    FieldRecord& field = *record_;
    // The mark is borrowed: it is cleared to see whether damageText sets it, the answer goes to
    // levelMark, and the old value is put back. Without that, mere scrolling would count as a
    // changed picture.
    const bool before = field.damaged;
    field.damaged = false;
    damageText(rect);
    field.levelMark |= field.damaged;
    field.damaged = before;
}

void TextLines::damageLines(int firstLine, int lastLine) const
{
    // With a stale layout the line tops no longer fit the text, so everything is damaged.
    if (record_->layoutStale)
        return damageAll();
    const auto [first, last] = std::minmax(firstLine, lastLine);
    RECT rect = textRect();
    // Only a line that exists can cut the rectangle short; otherwise, and in a drop-down field,
    // the damage runs to the bottom of the text. The border unit comes off because the bottom lies
    // inside.
    if (last < lineCount() && !record_->dropDown)
        rect.bottom = std::min(rect.bottom, rect.top + linesHeight(topLine(), last + 1) - borderUnit());
    rect.top += linesHeight(topLine(), first);
    damageText(rect);
}

void TextLines::damageChars(int from, int to) const
{
    // The higher position is exclusive: moving from 5 to 8 damages the lines of characters 5 to 7.
    // An empty range damages nothing.
    if (from != to)
        damageLines(lineOfChar(std::min(from, to)), lineOfChar(std::max(from, to) - 1));
}

void TextLines::damageSelection(int oldAnchor, int oldCaret, int newAnchor, int newCaret) const
{
    // With the same anchor only the characters between the two carets change their look: anchor 2
    // and a caret going from 5 to 9 damage 5 to 8. With a new anchor both selections are damaged
    // whole.
    if (oldAnchor == newAnchor)
        return damageChars(oldCaret, newCaret);
    damageChars(oldAnchor, oldCaret);
    damageChars(newAnchor, newCaret);
}

void TextLines::damageFocusLine(int oldLine, int newLine) const
{
    // Either number may be outside the lines, such as -1 for none, and is then passed over.
    for (const int line : {oldLine, newLine})
        if (line >= 0 && line < lineCount())
            damageLines(line, line);
}

void TextLines::damageScrollLines() const
{
    // Scrolling only moves the pixels, so this leaves the mark for a changed picture as it was.
    damageKeepingText(textRect());
    damageScrollBar();
}

void TextLines::damageScrollBar() const
{
    if (hasScrollBar(*this))
        damageKeepingText(scrollBarRect(*this));
}

void TextLines::damageAll() const
{
    damageText(textRect());
    damageScrollBar();
}

void TextLines::damageObject(unsigned options) const
{
    if (!GraphicIsShown(record_))
        return;
    DamageObject(nullptr, ViewLayer::OfObject, Plane::OfObject, options & ~REDRAW_OBJECT, record_);
    // A shadow leaves two corners to what lies under it.
    if (record_->border == BORDER_SHADOWED)
        DamageObjectIn(nullptr, ViewLayer::OfObject, Plane::OfObject, record_);
}

void FieldOnLayerNotify(OP field, LayerNotice notice)
{
    if (notice != LayerNotice::AuthorMode && notice != LayerNotice::HotwordsShown && notice != LayerNotice::LayoutStale)
        return;
    {
        CurrentText text(field);
        if (notice == LayerNotice::LayoutStale)
            text.markLayoutStale();
        // A list with a single choice gets its caret line back from the chosen line; with nothing
        // chosen it is left alone.
        if (notice == LayerNotice::AuthorMode && text.actsAsList() && !text.field().selectsSeveral)
            if (const int line = text.firstSelectedLine(); line >= 0)
                text.selectCaretLine(line);
        text.damageObject();
    }
    // Sent after the block, when the CurrentText above has already been destroyed.
    if (notice == LayerNotice::AuthorMode && fieldOf(field).dropDown)
        (void)sendMessage(field, StoreMessage::CloseDropDown);
}

}
