// The switches of a view, and telling the objects on show that one was thrown.

#include "base/display/view.h"

#include "base/display/damage.h"
#include "base/display/fontcache.h"
#include "base/display/inner/objects.h"
#include "base/display/inner/views.h"
#include "base/model/context.h"
#include "base/model/engine.h"
#include "base/model/loaded.h"
#include "base/tables/storemessage.h"
#include "platform/window.h"

namespace base {
namespace {

// Turns the switches of a view into the bits of a number and back, and passes on what a change
// means for the objects on show. One table pairs bits and flags, so that reading and setting can't
// drift apart. A request first enters the context of its view, then sets the flags, and only then
// compares old and new state to decide who is told, the background before the page. Changes of
// texts or fonts make the layouts of loaded layers stale and leave the painting to the windows.
constexpr struct {
    DisplayStateBits bit;
    bool View::*flag;
} switches[] = {
    // clang-format off
    {DISPLAY_HOTWORDS_SHOWN, &View::hotwordsShown},   {DISPLAY_PAINTING_HELD, &View::paintingHeld},
    {DISPLAY_AUTHOR_MODE, &View::authorMode},         {DISPLAY_NO_SCROLL_BY_COPY, &View::noScrollByCopy},
    {DISPLAY_FOCUS_INVISIBLE, &View::focusInvisible},
    // clang-format on
};

uint32_t stateOf(const View& view)
{
    uint32_t state = 0;
    for (const auto& [bit, flag] : switches)
        state |= view.*flag ? bit : 0;
    return state;
}

void notifyBothLayers(CDBINSTANCE* view, LayerNotice notice)
{
    LayerNotifyObjects(view, storeContext.background, notice);
    LayerNotifyObjects(view, storeContext.page, notice);
}

Result<uint32_t> displayState(CDBID handle, uint16_t request, uint32_t argument)
{
    // Puts back the caller's context on each way out, also when entering the other one fails.
    const SavedContext saved;
    TRY(enterContext(handle));
    CDBINSTANCE* const instance = storeContext.instance;
    View& view = *instance->view;

    // The screen shows all colours: no layer has a palette.
    if (request & DISPLAY_GET_PALETTE)
        return 0;
    // Damaging everything doesn't end the request; its other bits are still dealt with below.
    if (request & (DISPLAY_SET_TEXT_BYTE | DISPLAY_DAMAGE_ALL))
        DamageWholeLevel(instance, Level::Background);
    if (request & DISPLAY_SET_TEXT_BYTE) {
        view.textByte = LOBYTE(argument);
        return 0;
    }
    // Kept for the whole call: it is the answer to a plain question, the base for setting and
    // clearing, and what the new state is compared with.
    const uint32_t before = stateOf(view);
    if (request & DISPLAY_GET)
        return before;

    // With neither SET nor CLEAR, the request is the whole new state. If only author mode is on,
    // SET with painting held gives both, CLEAR with author mode gives none, and painting held
    // alone turns author mode off.
    uint32_t state = request;
    if (request & DISPLAY_SET)
        state = before | (request & ~DISPLAY_SET);
    else if (request & DISPLAY_CLEAR)
        state = before & ~uint32_t{request};
    // All flags are written before anybody is told, so whoever hears of the change finds the new
    // state in the view.
    for (const auto& [bit, flag] : switches)
        view.*flag = state & bit;

    if ((before ^ state) & DISPLAY_HOTWORDS_SHOWN)
        notifyBothLayers(instance, LayerNotice::HotwordsShown);
    if ((before ^ state) & DISPLAY_AUTHOR_MODE && storeContext.page) {
        notifyBothLayers(instance, LayerNotice::AuthorMode);
        // The page hears of it after its objects. If it fails or answers 0, the caller gets the
        // refusal as an extra bit, while the switch stays as it was set.
        const Result<ARG> agreed = sendMessage(storeContext.page, StoreMessage::AuthorModeChanged, view.authorMode);
        if (!agreed || !*agreed)
            state |= DISPLAY_MODE_REFUSED;
    }
    return state;
}

}

void LayerNotifyObjects(CDBINSTANCE* view, OP layer, LayerNotice notice)
{
    if (!view || !layer)
        return;
    // A change of author mode only redraws an object hidden from readers, even if it is a text;
    // the other visible texts get the notice itself.
    for (const auto& [object, row, shows] : objectsOfLayer(layer)) {
        if (shows && notice == LayerNotice::AuthorMode && scriptedOf(object).hiddenFromReaders)
            InvalidateObject(object);
        else if (shows && row->has(Behaviour::Text))
            FieldOnLayerNotify(object, notice);
    }
}

// A book may be opening or closing just now, so nothing is loaded, let go or painted here:
// the windows ask for that later.
void textsOfViewsChanged(const BookEntry* book)
{
    const SavedContext saved;
    enumerateLayers(book, [](LAYERENTRY& layer) {
        if (!layer.record)
            return true;
        // Each layer becomes the context before its fields are told, and the saved context returns
        // at the end.
        setContextLayer(layer);
        // Hidden texts are told too, as their layout is just as stale when they show again.
        for (const auto& [object, row, shows] : objectsOfLayer(layer.record))
            if (row->has(Behaviour::Text))
                FieldOnLayerNotify(object, LayerNotice::LayoutStale);
        return true;
    });
    for (CDBINSTANCE* const view : allInstances())
        if (showsSomething(view)) {
            // The damage says what to paint, and the call below only asks the window for a later
            // paint message. Nothing is erased first.
            DamageWholeLevel(view, Level::Background);
            InvalidateRect(view->window, nullptr, false);
        }
}

void fontsOfViewsChanged()
{
    // The new measures must be there before any text lays itself out again.
    measureFontsAnew();
    textsOfViewsChanged(nullptr);
}

uint32_t CdbDisplayState(STATUS* status, uint16_t instance, uint16_t request, uint32_t argument)
{
    return answer(status, [&] { return displayState(instance, request, argument); });
}

}
