// Tells the views which part of the current text must be painted again.
//
// Whole lines are damaged, never less: slanted letters lean into their neighbours. The record's
// mark `damaged` says that its picture has changed; `levelMark` alone, that it has only scrolled.

#include "base/text/inner/painting.h"

#include "base/classes/layer.h"
#include "base/display/damage.h"
#include "base/display/view.h"
#include "base/graphics/handlers.h"
#include "base/store/classes.h"
#include "base/store/stored.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/linetable.h"
#include "base/text/inner/scrolling.h"

namespace text {

namespace {

// Right and bottom of the rectangle lie inside.
void wwDamageText(RECT rect)
{
    FieldRecord& field = wwField();
    if (rect.left > rect.right || rect.top > rect.bottom || wwContext().addressesItems || !GraphicIsShown(&field))
        return;
    rect.right += borderUnit();
    rect.bottom += borderUnit();
    const Plane plane = field.drawTextDirect ? Plane::Direct : ObjectOnUpperLevel(&field);
    const bool liesOnPage = classOf(&field) == ObjectClass::RecordField && classOf(wwHolder()) == ObjectClass::Page;
    if (!liesOnPage || plane == Plane::Direct)
        DamageObjectRect(nullptr, ViewLayer::OfObject, plane, 0, &field, &rect);
    else if (CDBINSTANCE* const view = ViewFindByLayerRef(fileOfRecord(&field), wwHolder()))
        DamageObjectRect(view, ViewLayer::Page, plane, DAMAGE_PAGE_TEXT, &field, &rect);
    else
        layerOf(wwHolder()).imagesOutOfDate = true;
}

// What leaves the pixels of the text as they are, or only moves them.
void damageKeepingText(const RECT& rect)
{
    FieldRecord& field = wwField();
    const bool before = field.damaged;
    field.damaged = false;
    wwDamageText(rect);
    field.levelMark |= field.damaged;
    field.damaged = before;
}

}

void wwDamageLines(int firstLine, int lastLine)
{
    if (wwField().layoutStale)
        return wwDamageAll();
    const auto [first, last] = std::minmax(firstLine, lastLine);
    const int topLine = wwField().topLine;
    RECT rect = wwTextRect();
    if (last < wwLineCount() && !wwField().dropDown)
        rect.bottom = std::min(rect.bottom, rect.top + wwLinesHeight(topLine, last + 1) - borderUnit());
    rect.top += wwLinesHeight(topLine, first);
    wwDamageText(rect);
}

void wwDamageChars(int from, int to)
{
    if (from != to)
        wwDamageLines(wwLineOfChar(std::min(from, to)), wwLineOfChar(std::max(from, to) - 1));
}

void wwDamageSelection(int oldAnchor, int oldCaret, int newAnchor, int newCaret)
{
    if (oldAnchor == newAnchor)
        return wwDamageChars(oldCaret, newCaret);
    wwDamageChars(oldAnchor, oldCaret);
    wwDamageChars(newAnchor, newCaret);
}

void wwDamageFocusLine(int oldLine, int newLine)
{
    for (const int line : {oldLine, newLine})
        if (line >= 0 && line < wwLineCount())
            wwDamageLines(line, line);
}

void wwDamageScrollLines()
{
    damageKeepingText(wwTextRect());
    wwDamageScrollBar();
}

void wwDamageScrollBar()
{
    if (wwHasScrollBar())
        damageKeepingText(wwScrollBarRect());
}

void wwDamageAll()
{
    wwDamageText(wwTextRect());
    wwDamageScrollBar();
}

void wwDamageObject(unsigned options)
{
    if (!GraphicIsShown(&wwField()))
        return;
    DamageObject(nullptr, ViewLayer::OfObject, Plane::OfObject, options & ~REDRAW_OBJECT, &wwField());
    // A shadow leaves two corners to what lies under it.
    if (wwField().border == BORDER_SHADOWED)
        DamageObjectIn(nullptr, ViewLayer::OfObject, Plane::OfObject, &wwField());
}

}

void FieldOnLayerNotify(OP field, LayerNotice notice)
{
    using namespace text;
    if (notice != LayerNotice::AuthorMode && notice != LayerNotice::HotwordsShown && notice != LayerNotice::LayoutStale)
        return;
    {
        const CurrentText current(field);
        if (notice == LayerNotice::LayoutStale)
            wwMarkLayoutStale();
        if (notice == LayerNotice::AuthorMode && wwActsAsList() && !wwField().selectsSeveral)
            if (const int line = wwFirstSelectedLine(); line >= 0)
                wwSelectCaretLine(line);
        wwDamageObject();
    }
    if (notice == LayerNotice::AuthorMode && fieldOf(field).dropDown)
        (void)sendMessage(field, StoreMessage::CloseDropDown);
}
