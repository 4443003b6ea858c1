// Two sets of settings, of which one is in force.

#include "runtime/shared/visitsettings.h"

#include "base/value/value.h"
#include "runtime/machine/collect.h"
#include "runtime/machine/errors.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/shared/reach.h"

#include <array>
#include <optional>

namespace runtime {
namespace {

IntlPacket& country()
{
    if (!environment.intl)
        VALUELoadIntlPkt(&environment);
    return const_cast<IntlPacket&>(*environment.intl);
}

// All settings, as they are when this is made.
struct Settings {
    ScriptSettings ofScripts = environment;
    ReaderSettings ofReader = state;
    IntlPacket ofCountry = country();
    VALUE dateFormat = environment.dateFormat, timeFormat = environment.timeFormat;

    void swapWithThoseInForce()
    {
        std::swap<ScriptSettings>(ofScripts, environment);
        std::swap<ReaderSettings>(ofReader, state);
        std::swap(ofCountry, country());
        std::swap(dateFormat, environment.dateFormat);
        std::swap(timeFormat, environment.timeFormat);
    }

    // These lie in the heap.
    std::array<VALUE*, 3> formats() { return {&dateFormat, &timeFormat, &ofScripts.numberFormat}; }
};

// Those of the side whose turn it isn't. None: both have the same.
std::optional<Settings> others;

const Roots ofOthers([](const KeepValue& keep) {
    if (others)
        for (const VALUE* const format : others->formats())
            keep(*format);
});

}

bool isTurnOfVisit = false, hasVisitBegun = false;

void changeTurn()
{
    if (trustsBooksFromAfar())
        return;
    isTurnOfVisit = !isTurnOfVisit;
    ownCode.isFromAfar = isTurnOfVisit;
    hasVisitBegun |= isTurnOfVisit;
    if (others)
        others->swapWithThoseInForce();
}

void keepSettingsApart()
{
    if (others || !isTurnOfVisit)
        return;
    // The script gets the copy: a format that finds no memory is lost there, and not to the user.
    Settings copy = others.emplace();
    for (VALUE* const format : copy.formats())
        if (!VALUEcopy(&environment, format, globalFrame, *format))
            *format = emptyValue;
    copy.swapWithThoseInForce();
}

const ReaderSettings& settingsOf(bool visit) { return others && visit != isTurnOfVisit ? others->ofReader : state; }

void dropSettingsOfVisit()
{
    giveTurnTo(false);
    hasVisitBegun = false;
    if (others)
        for (VALUE* const format : others->formats())
            replaceKept(*format, emptyValue);
    others.reset();
}

}
