// "search" and "search again".

#include "runtime/search/search.h"

#include "base/tables/objectclass.h"
#include "common/guards.h"
#include "common/records.h"
#include "pcode/routinecalls.h"
#include "runtime/language/subject.h"
#include "runtime/machine/routines.h"
#include "runtime/search/searchmatch.h"
#include "runtime/shared/endingscripts.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

namespace runtime {
namespace {

// Runs the searches that scripts ask for and tells where a match lies. The three routines at the
// end share runSearch, which either stores a new search in searchState through defineSearch or
// asks mayRepeat whether the stored one can run again, and then calls SearchRun. The outcome is
// reported for the script, and only a search that just locates has its match turned into a list by
// describeMatch. searchState stays after the call, so a repeat depends on what the last defined
// search has left there.
enum Options : uint16_t {
    WholeWord = 1,
    MatchCase = 2,
    RecordsOnly = 4,
    Again = 8,
    ThisPageOnly = 16,
    LocateOnly = 32,
    WithBackground = 64,
};

std::optional<std::vector<uint32_t>> idsOfRecordFields(VALUE given)
{
    // Starts as an empty list, not as nothing: no fields given is a valid search, while a list
    // that elementsOf can't read ends it.
    std::optional<std::vector<VALUE>> fields = std::vector<VALUE>();
    if (kindOf(given) == KindStack)
        fields = elementsOf(given);
    else if (given != emptyValue && given != noValue)
        fields->push_back(given);
    if (!fields)
        return std::nullopt;

    std::vector<uint32_t> ids;
    for (const VALUE element : *fields) {
        const Subject field(element);
        ObjectFacts query;
        // One wrong element ends the whole list: the ids gathered so far are dropped and the error
        // shows that element.
        if (field.objectClass() != ObjectClass::RecordField
            || !CdbSameVALUEP(field.reference, currentViewer().pageRef, Same::Layer)
            || !ask(CdbQueryVALUE, field.reference, &query)) {
            raiseError(SeverityValue, ScriptError::NotARecordFieldOfPage, element);
            return std::nullopt;
        }
        ids.push_back(query.objectId);
    }
    return ids;
}

bool allowsRecordsOnly(bool recordsOnly)
{
    if (recordsOnly && !currentViewer().onPage)
        return raiseError(SeverityNumber, ScriptError::SearchOnBackground), false;
    return true;
}

bool defineSearch(std::string_view text, VALUE fields, uint16_t options)
{
    if (text.empty()) {
        reportOutcome(Outcome::NotFound);
        return false;
    }
    std::optional<std::vector<uint32_t>> ids = idsOfRecordFields(fields);
    // Naming even one record field makes this a search of record fields only, whether or not the
    // option is set.
    const bool recordsOnly = options & RecordsOnly || (ids && !ids->empty());
    // Both checks come before searchState is replaced, so a refused search leaves the earlier one
    // for "search again".
    if (!ids || !allowsRecordsOnly(recordsOnly))
        return false;
    // Members that aren't named here, such as noRepeat and selects, go back to their defaults and
    // keep nothing of the search before.
    searchState = {.withBackground = (options & WithBackground) != 0,
                   .recordsOnly = recordsOnly,
                   .thisPageOnly = (options & ThisPageOnly) != 0,
                   .wholeWord = (options & WholeWord) != 0,
                   .matchCase = (options & MatchCase) != 0,
                   .pattern = std::string(text),
                   .recordIds = std::move(*ids)};
    SearchBegin();
    return true;
}

bool mayRepeat()
{
    if (searchState.noRepeat)
        reportOutcome(Outcome::NoSearchToRepeat);
    return !searchState.noRepeat && allowsRecordsOnly(searchState.recordsOnly);
}

// The field, and the first and the last character.
VALUE describeMatch()
{
    const SearchMatch& match = lastSearchMatch();
    Reference layer = findPage(currentViewer().bookRef, PageBy::Index, match.page);
    // A field on the background is looked up by its id in the page's background, not in the page.
    // If that can't be had, layer is empty and so is the answer.
    if (layer && match.field.objectClass == ObjectClass::Field && match.field.onBackground) {
        VALUE background;
        layer = ZaCdbCreateBkgndRef(&background, *layer) ? Reference(background) : Reference();
    }
    const Reference field =
        layer ? findGraphic(*layer, match.field.objectClass, ObjectBy::Id, match.field.id) : Reference();
    if (!field)
        return emptyValue;
    // With 4 characters before the match, the first character is number 5. lastCharacter goes in
    // unchanged.
    const VALUE parts[] = {scriptValue(*field), integerValue(match.charactersBefore + 1),
                           integerValue(match.lastCharacter)};
    return environment.severity ? emptyValue : listValue(parts);
}

// Nothing: no search has run that only locates.
std::optional<VALUE> runSearch(std::string_view text, VALUE fields, uint16_t options)
{
    // This must come before defineSearch, which would replace searchState under the search that is
    // still running.
    if (isSearching) {
        raiseError(SeverityNumber, ScriptError::SearchInProgress);
        return std::nullopt;
    }
    const bool again = options & Again;
    if (!(again ? mayRepeat() : defineSearch(text, fields, options)))
        return std::nullopt;

    // "search again" can't say how: it does as the search that it repeats.
    const bool select = !(options & LocateOnly) && (!again || searchState.selects);
    // The lambda limits both guards to the run: they are gone before the outcome is reported and
    // the match described.
    const SearchResult result = [&] {
        const Replaced running(isSearching, true);
        const WaitCursor hourglass;
        return SearchRun(0, select);
    }();
    if (result == SearchResult::Stopped)
        endByUser();
    if (result != SearchResult::Failed)
        reportOutcome(result == SearchResult::Found ? Outcome::Answered : Outcome::NotFound);
    if (select)
        return std::nullopt;
    return result == SearchResult::Found ? describeMatch() : emptyValue;
}

void search(std::string_view text, VALUE fields, uint16_t options) { runSearch(text, fields, options); }

VALUE locate(std::string_view text, VALUE fields, uint16_t options)
{
    return runSearch(text, fields, options).value_or(emptyValue);
}

void searchAgain(std::string_view text, VALUE fields, uint16_t options, uint32_t itSlot)
{
    // It lies among the handler's variables; 0: the handler has no use for it.
    const auto slot = int16_t(itSlot);
    // The slot is a signed 16-bit offset. Widened with its sign, -8 wraps around in the addition
    // and gives the address 8 bytes below the frame pointer.
    const Addr32 it = environment.framePointer + uint32_t(slot);
    const std::optional<VALUE> located = runSearch(text, fields, options);
    // Only negative multiples of 4 are written to: -8 is, -6 and 4 are not. A search that selects
    // or never ran leaves the variable as it was.
    if (located && slot < 0 && slot % 4 == 0)
        *static_cast<VALUE*>(PtrOf(it)) = *located;
}

}

BUILTIN(Search, search)
BUILTIN(SearchLocate, locate)
BUILTIN(SearchAgain, searchAgain)

}
