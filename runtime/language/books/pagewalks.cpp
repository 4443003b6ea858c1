// Going through the pages of a book without showing them. Unlike "next page", none of these goes round.

#include "base/books/layerrange.h"
#include "base/tables/objectclass.h"
#include "pcode/property.h"
#include "pcode/routinecalls.h"
#include "runtime/language/inner/references.h"
#include "runtime/language/subject.h"
#include "runtime/machine/routines.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"

namespace runtime {
namespace {

// The first counts from 1.
template<Property list> VALUE listLayers(uint16_t count, uint16_t first, VALUE book)
{
    const LayerRange range{.count = count, .start = first ? first - 1u : 0};
    return valueOr(Subject(book).get(list, &environment, &range));
}

// The store answers a page that is skipped when all are.
VALUE unlessSkipped(const Reference& page)
{
    return page && quietlyGet(*page, Property::SkipNavigation) == 0 ? scriptValue(*page) : emptyValue;
}

// Nothing: see the script error.
std::optional<uint16_t> indexOf(VALUE page)
{
    ObjectFacts facts;
    return succeeded(ask(CdbQueryVALUE, page, &facts).status()) ? std::optional(facts.layerIndex) : std::nullopt;
}

template<PageBy end, PageBy unskipped> VALUE outermostPage(VALUE value)
{
    const Subject book(value);
    if (!book.isBook())
        return refuseArgument(value), emptyValue;
    const Reference from = findPage(book.reference, end);
    return from ? unlessSkipped(findPage(book.reference, unskipped, *from)) : emptyValue;
}

template<PageBy by> VALUE neighbourPage(VALUE value)
{
    const Subject page(value);
    if (page.objectClass() != ObjectClass::Page)
        return refuseArgument(value), emptyValue;
    const Result<Reference> book = askReference(CdbBookOfVALUE, page.reference);
    if (!book)
        return raiseError(SeverityValue, book.status(), value), emptyValue;
    const auto from = indexOf(page.reference);
    const Reference found = from ? findPage(**book, by, page.reference) : Reference();
    const auto to = found ? indexOf(*found) : std::nullopt;
    return to && (by == PageBy::NextUnskipped ? to > from : to < from) ? unlessSkipped(found) : emptyValue;
}

// The page that "sort" looks at next, the word 0 at the end. It begins with a book in the place of the page before.
// Without a last position the pages are those of the current background.
VALUE sortNextPage(uint16_t last, uint16_t position, VALUE value)
{
    constexpr VALUE end{0};
    const Subject before(value);
    if (before.isBook())
        return pageInContainer(position, last ? environment.currentBook : environment.currentBackground);
    const auto index = last && position > last ? std::nullopt : indexOf(before.reference);
    VALUE page;
    if (index
        && VALUEnewLAYER(&environment, &page, environment.currentBook, ObjectClass::Page, PageBy::NextOfBackground,
                         *index))
        return page;
    if (environment.code == ScriptError::NoPageNumber)
        CDBresetPLErr(&environment);
    return end;
}

}

BUILTIN(PageList, listLayers<Property::Pages>)
BUILTIN(BackgroundList, listLayers<Property::Backgrounds>)
BUILTIN(FirstPage, (outermostPage<PageBy::First, PageBy::FirstUnskipped>))
BUILTIN(LastPage, (outermostPage<PageBy::Last, PageBy::LastUnskipped>))
BUILTIN(NextPage, neighbourPage<PageBy::NextUnskipped>)
BUILTIN(PreviousPage, neighbourPage<PageBy::PreviousUnskipped>)
BUILTIN(SortNextPage, sortNextPage)

}
