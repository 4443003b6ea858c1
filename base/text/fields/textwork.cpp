// What is due after any work on a field's text: its lines, the caret, the damage, and
// the views in which it has the focus.

#include "base/text/inner/field.h"

#include "base/model/context.h"
#include "base/model/focus.h"
#include "base/model/handlers.h"
#include "base/model/stored.h"
#include "base/tables/storemessage.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/hotwords.h"
#include "base/text/inner/painting.h"
#include "pcode/property.h"

#include <algorithm>

namespace base {
namespace {

// Runs while the text of workOnText is still open. The lines come first, because the caret and the
// damage are worked out from them; when the layout fails, neither is touched.
Status finish(CurrentText& text, const Outcome& outcome)
{
    // Else the lines wait for whoever needs them: scripts fill fields piece by piece, and on pages that nobody sees.
    if (text.isFocusField() || text.topLine() != 0)
        TRY(text.ensureLayout());

    // The order counts: the caret gets its line before its rectangle is asked for, and the hotword
    // state is taken last, from the selection as ordered.
    if (text.isFocusField()) {
        if (!outcome.keepsCaret)
            text.placeCaret(text.selection().caretLine);
        text.caretRect();
        text.orderSelection();
        text.selection().hotwordState = uint16_t(selectionHotwordState(text));
    }
    // Changed text is damaged even when the work asked for no repaint. A field that isn't shown
    // gets no damage at all.
    if ((outcome.repaint != Outcome::Nothing || outcome.textChanged) && GraphicIsShown(&text.field())) {
        if (outcome.repaint == Outcome::WholeField)
            text.damageObject(outcome.damageOptions);
        else
            text.damageAll();
    }
    return Status::Ok;
}

void refreshFocus(OP field, uint16_t cause, const Outcome& outcome)
{
    const Property property{cause};
    // A selection means nothing once other characters lie under it, or it doesn't show any more.
    constexpr Property replacing[] = {Property::Text, Property::TextRange, Property::RichText, Property::FieldType,
                                      Property::SingleLine};
    const bool replaced = std::ranges::count(replacing, property) != 0;
    if (outcome.textChanged)
        FocusRefreshForText(field, replaced);
    FocusRefreshForObject(field, property, outcome.answer);
}

bool haveSameSize(const RECT16& a, const RECT16& b)
{
    // Only width and height count: from (0, 0, 100, 20) to (50, 10, 150, 30) is a move, and both
    // are 100 by 20.
    return a.right - a.left == b.right - b.left && a.bottom - a.top == b.bottom - b.top;
}

Status layOutInNewSize(CurrentText& text, const RECT16& before)
{
    // One that has scrolled sideways may show more now.
    const bool startsOver = text.scrollsSideways() && text.line(0).first > 0;
    // Starting again from character 0 takes the place of the plain layout; afterwards the text
    // scrolls to the caret again.
    const Status laidOut = startsOver ? text.setFirstVisible(0) : text.layoutLines();
    if (startsOver)
        text.scrollToCaret();
    if (laidOut == Status::Ok)
        return Status::Ok;
    // The lines couldn't be made for the new size, so the old bounds return and the lines are made
    // for those. The caller gets the first failure; how the second layout went is not reported.
    text.field().bounds = before;
    (void)text.layoutLines();
    text.damageObject();
    return laidOut;
}

}

Result<ARG> workOnText(OP field, WithLayout layout, uint16_t cause, const TextWork& work)
{
    // Lives outside the block because the text has to be closed before refreshFocus runs, which
    // still needs the outcome.
    Outcome outcome;
    {
        CurrentText text(field, layout);
        if (!text)
            return text.status();
        TRY_SET(outcome, work(text));
        TRY(finish(text, outcome));
        // For the focus field finish() has already seen to caret and selection, and a focus change
        // must not set off another refresh.
        if (text.isFocusField() || StoreMessage(cause) == StoreMessage::FocusChange)
            return outcome.answer;
    }
    refreshFocus(field, cause, outcome);
    return outcome.answer;
}

ARG followingBounds(STATUS* status, OP field, const std::function<ARG(STATUS*)>& change)
{
    // What the change did is judged by the bounds before and after it, not by its answer.
    const RECT16 before = fieldOf(field).bounds;
    const ARG changed = change(status);
    const RECT16 now = fieldOf(field).bounds;
    const bool resized = !haveSameSize(before, now);
    // Marked before the status is looked at, so that a change that fails after resizing still
    // leaves its lines stale.
    if (resized)
        fieldOf(field).layoutStale = true;
    // Nothing follows a failure or unchanged bounds. A mere move does go through workOnText, but
    // without new lines.
    if (*status || (!resized && now.left == before.left && now.top == before.top))
        return changed;

    return answer(status, [&] {
        return workOnText(field, WithLayout::No, uint16_t(Property::Bounds), [&](CurrentText& text) -> Result<Outcome> {
            if (resized)
                TRY(layOutInNewSize(text, before));
            return Outcome{.answer = changed};
        });
    });
}

bool lacksPage(OP field)
{
    // There are three ways to lack it: the background is being worked on alone, there is no page,
    // or the current background isn't the one that holds this field. Other classes of field never
    // lack it.
    return classOf(field) == ObjectClass::RecordField
        && (storeContext.onBackground || !storeContext.page || storeContext.background != principalOf(field));
}

}
