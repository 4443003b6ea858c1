// Turning pages for show: flipping through them, and going to one with a special effect.

#include "base/tables/objectclass.h"
#include "base/value/convert.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "runtime/books/transitions.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/needs.h"

namespace runtime {
namespace {

// One step for flip and flipAll. False ends their loops: there was no next page, going there
// failed, or a script error is set.
bool goToNextPage()
{
    // Both calls come before each step, so that a long flip can still be ended between two pages.
    endIfUserWants();
    hearLogout();
    const Reference next = findPage(noValue, PageBy::NextUnskipped, environment.currentPage);
    return next && ViewerGoToObject(*next, currentViewer()) && !environment.severity;
}

// A failed query counts as 0 pages, and then nothing is flipped.
ARG pageCount() { return storeGet(environment.currentBook, Property::PageCount).value_or(0); }

void flip(uint16_t pages)
{
    // With a single page there is nothing to flip to. Otherwise flip(3) takes at most three steps.
    if (pageCount() >= 2)
        while (pages-- && goToNextPage()) {}
}

void flipAll()
{
    const Reference first(CdbRefVALUE(environment.currentPage));
    // Stops when the starting page is back on show. With five pages, one of them skipped, that is
    // after four steps. The count is a limit for the case that the starting page doesn't come up
    // again, as when it is itself one to skip.
    if (ARG pages = pageCount(); pages >= 2)
        while (pages-- && goToNextPage() && environment.currentPage != *first) {}
}

// The words of an effect's statement, as the compiler packs them.
struct EffectOptions {
    // Bits 0 and 1 are the speed, 2 and 3 a colour or the mark of a destination, 4 and 5 the
    // direction, 6 tells whether there is a position. So 0x6D means slow, with a destination, from
    // the left and with a position.
    uint16_t bits;

    Transition::Speed speed() const
    {
        using enum Transition::Speed;
        // Two bits can also be 3, so the table needs a fourth entry.
        return std::array{Normal, Slow, Fast, Normal}[bits & 3];
    }
    Transition::Direction direction() const
    {
        using enum Transition::Direction;
        return std::array{Top, Bottom, Left, Right}[bits >> 4 & 3];
    }
    bool hasDestination() const { return (bits >> 2 & 3) == 3; }
    // The last entry only keeps the index in range: 3 marks a destination, and show asks for no
    // colour then.
    COLORREF color() const { return std::array<COLORREF, 4>{0, 0xC0C0C0, 0xFFFFFF, 0}[bits >> 2 & 3]; }
    bool hasPosition() const { return bits & 0x40; }
};

Transition at(Transition effect, POINT point, EffectOptions options)
{
    effect.hasPosition = options.hasPosition();
    // The point is converted to client coordinates of the current viewer even if the flag says
    // that none was given.
    effect.position = clientPointOf(currentViewer(), point);
    return effect;
}

void showInPlace(Transition effect, COLORREF color)
{
    effect.kind = Transition::Kind::InPlace;
    effect.color = color;
    // Declared before shown, so that it is destroyed after it: the wanted effect stays in the
    // shared transition until shown has ended.
    const Replaced wanted(transition, effect);
    const ShownByTransition shown(currentViewer().hwndClient);
}

void goWith(Transition effect, VALUE page)
{
    effect.kind = Transition::Kind::ToPage;
    // The page change finds the effect in the shared transition, so the replacement has to last
    // until ViewerGoToObject returns.
    const Replaced shown(transition, effect);
    ViewerGoToObject(referenceToName(page), currentViewer());
}

void show(Transition effect, VALUE page, EffectOptions options)
{
    effect.speed = options.speed();
    // Without a destination the page argument isn't looked at.
    if (!options.hasDestination())
        showInPlace(effect, options.color());
    else if (kindOf(referenceToName(page)) == KindCdbLayer)
        goWith(effect, page);
    else
        raiseError(SeverityValue, ScriptError::NotAPage, page);
}

template<Transition::Effect effect> void showFromSide(VALUE page, uint16_t options)
{
    show({.effect = effect, .direction = EffectOptions{options}.direction()}, page, {options});
}

void zoom(POINT point, VALUE page, uint16_t options)
{
    // The direction is fixed here, so the direction bits of the options have no say.
    show(at({.effect = Transition::Zoom, .direction = Transition::Direction::FromPoint}, point, {options}), page,
         {options});
}

// Nothing: it is none.
std::optional<VALUE> quietlyAs(TypeCode type, VALUE value)
{
    // showDescribed tries a destination as a page and then as a colour. A failed try must not
    // leave an error, since the next may succeed.
    const ErrorsOff off;
    VALUE converted;
    return VALUEas(&environment, type, &converted, value) ? std::optional(converted) : std::nullopt;
}

// The effect is checked first, then whether there is a destination. Of the options only the
// position flag and the destination bits are read.
void showDescribed(POINT point, VALUE destination, uint16_t options, const char* description)
{
    const Transition effect = at({.effect = findEffect(description ? description : "")}, point, {options});
    CDatum color;
    if (!effect.effect)
        raiseError(SeverityText, ScriptError::NotASpecialEffect, description ? description : "");
    else if (!EffectOptions{options}.hasDestination())
        showInPlace(effect, 0);
    else if (const std::optional<VALUE> page = quietlyAs(KindLayer, destination))
        goWith(effect, *page);
    else if (const auto value = quietlyAs(KindColor, destination); value && VALUEvalue(&environment, &color, *value))
        showInPlace(effect, COLORREF(color.number));
    else
        raiseError(SeverityValue, ScriptError::NotATransitionDestination, destination);
}

}

BUILTIN(Flip, flip)
BUILTIN(FlipAll, flipAll)
BUILTIN(FxDissolve, showFromSide<Transition::Dissolve>)
BUILTIN(FxWipe, showFromSide<Transition::Wipe>)
BUILTIN(FxZoom, zoom)
BUILTIN(Transition, showDescribed)

}
