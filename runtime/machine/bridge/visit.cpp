// What books from URLs have to themselves, and the end of that.

#include "runtime/shared/visit.h"

#include "base/model/store.h"
#include "base/value/value.h"
#include "runtime/machine/collect.h"
#include "runtime/machine/errors.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/machine/variables.h"
#include "runtime/shared/reach.h"
#include "runtime/shared/viewer.h"

#include <optional>

namespace runtime {

namespace {

std::vector<void (*)()>& allEnds()
{
    static std::vector<void (*)()> ends;
    return ends;
}

// Its scripts have run since the last one ended.
bool hasBegun = false;
Reference ownCopy;

INTLPACKET& country()
{
    if (!environment.intl)
        VALUELoadIntlPkt(&environment);
    return const_cast<INTLPACKET&>(*environment.intl);
}

// All settings, as they are when this is made.
struct Settings {
    ScriptSettings ofScripts = environment;
    ReaderSettings ofReader = state;
    INTLPACKET ofCountry = country();
    VALUE dateFormat = environment.dateFormat, timeFormat = environment.timeFormat;

    void swapWithThoseInForce()
    {
        std::swap<ScriptSettings>(ofScripts, environment);
        std::swap<ReaderSettings>(ofReader, state);
        std::swap(ofCountry, country());
        std::swap(dateFormat, environment.dateFormat);
        std::swap(timeFormat, environment.timeFormat);
    }
};

// Those of the side whose turn it isn't. None: both have the same.
std::optional<Settings> others;

const Roots ofOthers([](const KeepValue& keep) {
    if (others)
        for (const VALUE format : {others->dateFormat, others->timeFormat, others->ofScripts.numberFormat})
            keep(format);
});

}

bool isTurnOfVisit = false;
unsigned visitsEnded = 0;

EndOfVisit::EndOfVisit(void (*end)()) { allEnds().push_back(end); }

bool isVisited()
{
    bool isOn = isOfVisit(mainViewer().bookRef);
    for (const VIEWER& viewer : Viewers(ViewersVisible))
        isOn = isOn || isOfVisit(viewer.bookRef);
    if (!isOn && hasBegun)
        endVisit();
    return isOn;
}

void endVisit()
{
    giveTurnTo(false);
    hasBegun = false;
    visitsEnded++;
    ownCopy = {};
    if (others) {
        // Only the formats lie in the heap.
        for (VALUE* const format : {&others->dateFormat, &others->timeFormat, &others->ofScripts.numberFormat})
            replaceKept(*format, emptyValue);
        others.reset();
    }
    NamedValueClear(environment.variablesFromAfar);
    for (const auto end : allEnds())
        end();
}

void continueVisitFor(VALUE book) { ownCopy = Reference(CdbRefVALUE(book)); }

bool isOfVisit(VALUE object)
{
    return CdbIsBookRemote(object) || (ownCopy && CdbSameVALUEP(object, *ownCopy, Same::Book));
}

void keepSettingsApart()
{
    if (others || !isTurnOfVisit)
        return;
    others.emplace();
    for (VALUE* const format : {&environment.dateFormat, &environment.timeFormat, &environment.numberFormat})
        if (!VALUEcopy(&environment, format, globalFrame, *format))
            *format = emptyValue;
}

const ReaderSettings& settingsOf(bool visit) { return others && visit != isTurnOfVisit ? others->ofReader : state; }

void changeTurn()
{
    if (trustsBooksFromAfar())
        return;
    isTurnOfVisit = !isTurnOfVisit;
    ownCode.isFromAfar = isTurnOfVisit;
    hasBegun |= isTurnOfVisit;
    if (others)
        others->swapWithThoseInForce();
}

}
