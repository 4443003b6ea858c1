// Which pages are printed: a range, perhaps of one background, perhaps where a condition holds.

#include "runtime/printing/inner/printjob.h"

#include "base/value/convert.h"
#include "common/guards.h"
#include "pcode/property.h"
#include "runtime/machine/bridge.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/viewer.h"

#include <algorithm>

namespace runtime {
namespace {

// A condition may name what some pages don't have, or compare a number or a date where a field has none.
constexpr ScriptError meaningNoMatch[] = {ScriptError::NoObjectNamed,  ScriptError::ValueNotValidHere,
                                          ScriptError::IdOfOtherClass, ScriptError::BadObjectReference,
                                          ScriptError::NotANumber,     ScriptError::NotADate};

std::optional<uint32_t> backgroundIdOf(VALUE page)
{
    ObjectFacts query;
    const Result<Reference> background = askReference(CdbCreateBkgndRef, page);
    return background && ask(CdbQueryVALUE, **background, &query) ? std::optional(query.layerId) : std::nullopt;
}

// The value means something only where the error is 0.
struct Outcome {
    VALUE value;
    uint16_t error;
};

// Errors are only recorded meanwhile, and the script that prints keeps its sysErrorNumber.
Result<Outcome> runFor(VALUE page, HGLOBAL code)
{
    TRY_SET(const Reference background, askReference(CdbCreateBkgndRef, page));
    // The condition is about this page, so it has to be the current one, along with its
    // background, while the script runs. Both are put back on leaving.
    const Replaced onPage(environment.currentPage, page), onBackground(environment.currentBackground, *background);
    const Replaced noBoxes(environment.suspend, 0u);
    const Replaced<uint16_t> noError(environment.sysErrorNumber, 0);
    const VALUE value = RunCompiledScript(code);
    // An error raised with a severity comes before the number the script left. The result is built
    // before the guards put the old number back.
    return Outcome{value, environment.severity ? environment.code : environment.sysErrorNumber};
}

}

int pageCount()
{
    const Result<ARG> count = getProperty(0, currentViewer().bookRef, Property::PageCount);
    return count ? LOWORD(*count) : 0;
}

Result<std::unique_ptr<PageSelection>> BeginPageSelection(int mostPages)
{
    // Their condition and range are meant for its pages alone.
    if (settings.book != currentViewer().bookRef)
        return Status::WrongState;
    const PageRange range = settings.range();
    // Relies on the order of PageRange: those from ThisPage to FromTo use the stored page numbers,
    // all others the whole book.
    const bool counted = range >= PageRange::ThisPage && range <= PageRange::FromTo;
    std::unique_ptr<PageSelection> selection(new PageSelection);
    selection->book_ = Reference(CdbRefVALUE(currentViewer().bookRef));
    selection->next_ = counted ? settings.firstPage : 0;
    selection->last_ = counted ? settings.lastPage : pageCount() - 1;
    selection->pagesLeft_ = mostPages;
    // Pages count from 0, so the last of ten is 9. A book without pages has a last page of -1 and
    // is refused here too.
    if (selection->last_ < selection->next_ || selection->last_ >= pageCount())
        return Status::BadValue;
    // Anything other than plain pages keeps to the current page's background, whatever the range.
    if (range == PageRange::Background || !settings.printsPages())
        selection->background_ = backgroundIdOf(currentViewer().pageRef);
    if (range == PageRange::Where && !settings.condition.empty()) {
        // Compiled once for all pages and owned by the selection, whose destructor frees it.
        selection->condition_ = CompileScriptText(settings.condition.c_str(), 1);
        if (!selection->condition_)
            return Status::Failed;
    }
    return selection;
}

PageSelection::~PageSelection() { FreeCompiledScript(condition_); }

Reference PageSelection::NextPageRef()
{
    while (next_ <= last_ && pagesLeft_ > 0) {
        // Scripts run while a job does, and may have taken pages away.
        Result<Reference> page = askReference(CdbCreatePageRef, *book_, PageBy::Index, ARG{next_++});
        if (!page)
            break;
        if (!background_ || backgroundIdOf(**page) == background_) {
            // Counted before the condition is tried, so the limit is on pages tested, not on pages
            // printed.
            pagesLeft_--;
            return std::move(*page);
        }
    }
    return {};
}

Result<bool> PageSelection::PageMatchesCondition(VALUE page) const
{
    if (!condition_)
        return true;
    TRY_SET(const Outcome outcome, runFor(page, condition_));
    // The error was only recorded, and would otherwise still be there for the next page.
    if (outcome.error)
        ResetScriptError();
    // Such a page is passed over and the job goes on; any other error ends it below.
    if (std::ranges::count(meaningNoMatch, ScriptError{outcome.error}))
        return false;
    CDatum holds;
    const bool isLogical = [&] {
        // A value that isn't true or false must not raise an error of its own, as it is reported
        // below.
        const Replaced<uint8_t> quietly(environment.quiet, 1);
        return !outcome.error && VALUEasC(&environment, TypeCode::Logical, &holds, outcome.value);
    }();
    if (isLogical)
        return holds.number != 0;
    tellPrintFailure(Status::BadWhereClause);
    return Status::Failed;
}

Result<Reference> PageSelection::NextSelectedPage()
{
    // An empty reference ends the loop and is also the answer once no page is left, which keeps
    // the end apart from a failed condition.
    while (Reference page = NextPageRef()) {
        TRY_SET(const bool wanted, PageMatchesCondition(*page));
        if (wanted)
            return page;
    }
    return Reference();
}

}
