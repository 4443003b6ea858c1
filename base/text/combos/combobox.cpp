// The messages that a combo box answers itself: its life, and its height, which is always that of one line.
// The rest is a field's.
//
// While a handle is dragged the saved bounds follow the mouse and the box is one line of them. At all other
// times both are the same.

#include "base/text/inner/combo.h"

#include "base/display/damage.h"
#include "base/display/fontcache.h"
#include "base/model/context.h"
#include "base/model/controls.h"
#include "base/model/handlers.h"
#include "base/model/prepare.h"
#include "base/model/requests.h"
#include "base/model/stored.h"
#include "base/model/walk.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "base/text/inner/caret.h"
#include "base/text/inner/field.h"
#include "base/text/inner/fieldsearch.h"
#include "base/text/inner/formats.h"
#include "pcode/property.h"

namespace base {
namespace {

using Message = StoreMessage;

constexpr uint16_t defaultLineCount = 5;

// The greater of the drop button's height and what the font needs. With an ascent of 12, a descent
// of 3 and a border unit of 1 the font needs 18, which wins over a button of 16. A box without a
// font gets the height of the button.
int lineHeightOf(OP box)
{
    const CurrentText text(box);
    const uint16_t font = fieldOf(box).font ? text.fontSlot(defaultFont) : 0;
    return std::max<int>(dropButtonSizeOf(box).cy, font ? FontAscent(font) + FontDescent(font) + 3 * borderUnit() : 0);
}

void damage(OP box)
{
    if (graphicOf(box).visible)
        ObjRedrawByFlags(box, REDRAW_OBJECT | DAMAGE_OVERLAPS);
}

// Changes only top and bottom. The top is limited so that the bottom still fits into 16 bits: with
// a height of 300 it is at most 32467, which puts the bottom at 32767.
void placeLine(OP box, int top)
{
    const int height = lineHeightOf(box);
    top = std::clamp<int>(top, INT16_MIN, INT16_MAX - height);
    const RECT16 before = graphicOf(box).bounds;
    graphicOf(box).bounds = RECT16{before.left, int16_t(top), before.right, int16_t(top + height)};
}

// Null stands both for a box without items and for a reference that can't be resolved; callers
// treat the two alike.
OP itemBlockOf(OP box)
{
    const Result<TEXTBLOCK*> block = storedNear<TEXTBLOCK>(box, comboBoxOf(box).items);
    return block ? *block : nullptr;
}

// Turns the items to the form with handles, the opposite of what release does. Having no items is
// a success.
Status upgradeItems(OP box)
{
    const OP block = itemBlockOf(box);
    return block ? wwTextBlockToHandle(block).status() : Status::Ok;
}

void dropList(OP box)
{
    closeList(box, TellFocus::No);
    destroyHiddenList(box);
}

// The store sends this again once the box has its font.
Result<ARG> initialise(OP object, ARG attributes, ARG corners)
{
    ComboBoxRecord& box = comboBoxOf(object);
    fitDistances(object);
    box.scrollsSideways = box.singleLine = box.layoutStale = box.overlapUnknown = true;
    box.disabled = false;
    box.lineCount = defaultLineCount;
    // The height must be that of a line before the bounds are copied, or the two would differ from
    // the start.
    placeLine(object, box.bounds->top);
    box.savedBounds = box.bounds;
    return ask(GraphicMsgProc, object, Message::Initialise, attributes, corners);
}

// The list goes first, while the items and the field's text are still there.
void freeComboBox(OP box)
{
    dropList(box);
    // Asked while the record still names the block, as the next line clears that reference whether
    // or not there is a block to free.
    const bool hasItems = itemBlockOf(box);
    if (const uint16_t block = std::exchange(comboBoxOf(box).items, 0); hasItems)
        (void)wwFreeTextBlock(principalOf(box), block);
    freeField(box);
}

Result<ARG> prepare(OP object, uint16_t options)
{
    ComboBoxRecord& box = comboBoxOf(object);
    TRY(prepareField(object, options));
    TRY(upgradeItems(object));
    // No list can be open for a record that has only just been loaded, so what it carries about
    // one is dropped.
    if (options & PREPARE_FIRST_LOAD) {
        box.popup = 0;
        box.popupOpen = false;
    }
    box.savedBounds = box.bounds;
    // walkComboBox lets a count of 0 pass, so it is replaced here.
    if (box.lineCount == 0)
        box.lineCount = defaultLineCount;
    return 1;
}

// The reverse of prepare: the list is closed, the field released and the items turned back to
// their near form. A failure of the field leaves the items as they are.
Result<ARG> release(OP box)
{
    dropList(box);
    TRY(releaseField(box));
    if (const OP block = itemBlockOf(box))
        TRY(wwTextBlockToNear(block));
    return 1;
}

// The general dragging code works on the bounds, so it is lent the saved ones, and its result is
// saved before the box shrinks to a line again. With a line of 300 and saved bounds from 1000 to
// 1300, dragging the top to 800 saves 800 to 1300, while the line stays at 1300 - 300 = 1000.
Result<ARG> dragHandle(OP object, Message message, ARG first, ARG second)
{
    ComboBoxRecord& box = comboBoxOf(object);
    const RECT16 shown = box.bounds, before = box.savedBounds;
    // The old place is invalidated before the bounds change; damage at the end sees to the new
    // one.
    if (box.visible)
        InvalidateObject(object);
    box.bounds = before;
    const Result<ARG> held = ask(GraphicMsgProc, object, message, first, second);
    const RECT16 now = box.savedBounds = box.bounds;
    // The side that isn't dragged stays.
    placeLine(object,
              now.top != before.top             ? now.bottom - lineHeightOf(object)
                  : now.bottom != before.bottom ? now.top
                                                : shown.top);
    damage(object);
    return held;
}

// The field's part is walked first, then the box's own values are checked, and the text block of
// the items comes last, if the record names one.
Status walkComboBox(const Walk& whole)
{
    TRY_SET(const ComboBoxRecord* const box, whole.record<ComboBoxRecord>());
    const Walk walk = whole.about(box->id);
    TRY(walkField(whole));
    if (walk.checks()) {
        const RECT16 saved = box->savedBounds;
        TRY(walk.require(classOf(box) == ObjectClass::ComboBox && box->lineCount <= mostListLines));
        TRY(walk.require(saved.left <= saved.right && saved.top <= saved.bottom));
    }
    if (!box->items)
        return Status::Ok;
    return wwWalkTextBlock(principalOf(box), box->items, 0, walk.mode(), &walk.context()).status();
}

Result<ARG> answerMessage(OP object, Message message, ARG first, ARG second)
{
    ComboBoxRecord& box = comboBoxOf(object);
    const auto asField = [&] { return ask(FieldMsgProc, object, message, first, second); };

    using enum StoreMessage;
    switch (message) {
    case Initialise:
        return initialise(object, first, second);
    case Free:
        freeComboBox(object);
        return 0;
    case Loaded: {
        TRY_SET(const ARG upgraded, asField());
        TRY(upgradeItems(object));
        return upgraded;
    }
    case Prepare:
        return prepare(object, LOWORD(first));
    case Release:
        return release(object);
    // The items of this box and of its copy must both have handles before the field rebinds them.
    case RebindToBook:
        if (upgradeItems(object) != Status::Ok
            || upgradeItems(pointerIn<const RebindRequest>(first)->copy) != Status::Ok)
            return Status::Failed;
        return asField();

    case MoveBy: {
        const Result<ARG> moved = asField();
        // Done even if the move failed, so that the two bounds agree again.
        box.savedBounds = box.bounds;
        return moved;
    }
    case DragNewStart:
    case DragNew:
    case DragNewCentred:
    case ResizeByHandle:
        return dragHandle(object, message, first, second);
    case EndResize:
        // The drag may have changed the width, so the text is laid out anew before the steps
        // shared with EndMove.
        TRY(layOutAgain(object));
        [[fallthrough]];
    case EndMove:
        // The drag is over: the height that the mouse had reached is forgotten and the line's
        // remains.
        box.savedBounds = box.bounds;
        damage(object);
        return asField();
    case Transform:
        // Never reaches the field, so the box keeps its shape.
        return 0;
    case ReplaceMatch:
        return replaceInItems(object, *pointerIn<const SEARCHCTX>(first));
    case InsertGraphic:
        return Status::NotSupported;
    case CutText:
    case ClearText:
    case PasteText:
    case PlayTextUndo: {
        const Result<ARG> done = asField();
        // The edited line may belong to another item now. This runs even when the field reports a
        // failure.
        followLine(object);
        return done;
    }

    case FocusChange:
        return changeComboBoxFocus(object, first, second);
    case MouseDown:
    case DoubleClick:
        return pressComboBox(object, message, first, second);
    case MouseMove:
    case MouseUp:
        // An open list has the mouse to itself.
        return isListOpen(object) || (box.disabled && !isInEditState()) ? 0 : asField();
    case Character:
    case KeyDown:
        return keyToComboBox(object, message, first, second);
    case OpenDropDown:
        TRY(enterContext(CDBID(first), HandleKind::Instance));
        // While popupOpen is set the answer is 0 and no second list is opened.
        return !box.popupOpen && openList(object, MouseHeld::Yes);
    case CloseDropDown:
        closeList(object, TellFocus::Yes);
        destroyHiddenList(object);
        return 0;
    default:
        return asField();
    }
}

}

// For changes of font or size made outside of a drag. The old place is invalidated first, and the
// group hears of the bounds only when they are final.
void fitToLine(OP object)
{
    ComboBoxRecord& box = comboBoxOf(object);
    if (box.visible)
        InvalidateObject(object);
    placeLine(object, box.bounds->top);
    box.savedBounds = box.bounds;
    damage(object);
    NotifyParentGroupBounds(object);
}

// Only marks the layout as stale and asks for the whole field to be repainted. WithLayout::No
// avoids laying out text whose layout is about to be dropped.
Status layOutAgain(OP box)
{
    const auto relayOut = [](CurrentText& text) {
        text.markLayoutStale();
        return Outcome{.repaint = Outcome::WholeField};
    };
    return workOnText(box, WithLayout::No, uint16_t(Property::Bounds), relayOut).status();
}

ARG ComboBoxMsgProc(STATUS* status, OP record, StoreMessage message, ARG first, ARG second)
{
    // Kept out of answerMessage, as a walk has its own way of answering and reads the record
    // through the Walk.
    if (message == Message::WalkReferences)
        return answerWalk(status, record, first, second, walkComboBox);
    return answer(status, [&] { return answerMessage(record, message, first, second); });
}

}
