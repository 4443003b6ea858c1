// The search from page to page: from where the reader is to the end of the book, and from its beginning to
// there again. The store searches each page.

#include "runtime/search/search.h"

#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "base/text/search.h"
#include "pcode/property.h"
#include "platform/commondialogs.h"
#include "platform/endrequest.h"
#include "runtime/books/navigation.h"
#include "runtime/search/searchmatch.h"
#include "runtime/shared/messagebox.h"
#include "runtime/shared/mouse.h"
#include "runtime/shared/needs.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"
#include "runtime/viewers/geometry.h"
#include "runtime/viewers/needs.h"
#include "runtime/viewers/viewerwindows.h"

namespace runtime {
namespace {

// Finds the next match and brings the reader to it. SearchRun takes up the place kept in the
// shared progress and lets a PageWalk send page after page to the store, first to the end, then
// from the beginning back to the origin. A match stores where the next run continues and where the
// text lies; showMatch uses this to turn the page, set the focus and select. SearchBegin sets
// origin, next place and reader's place alike, and a later difference in the reader's place shows
// that he has moved.
constexpr size_t longestPattern = 256;

using Position = SearchPosition;

constexpr SearchProgress& progress = state.search.progress;
SearchMatch lastMatch;

// The class MemoryBlock marks a position that names a page but no field on it.
bool hasField(const Position& position) { return position.field.objectClass != ObjectClass::MemoryBlock; }

PageSearch::Place focusedField(const VIEWER& viewer)
{
    const FocusInfo& focus = viewer.focus;
    if (!isField(focus.objectClass))
        return {};
    return {focus.objectClass, focus.id, focus.layerClass == ObjectClass::Background};
}

Position positionOfReader(const VIEWER& viewer)
{
    Position position{viewer.pageIndex, focusedField(viewer)};
    // The caret may stand before or after the anchor, so the larger offset is the end of the
    // selection: 12 and 5 give 12. Without a focused field the offset keeps its default.
    if (const auto selection = ask(CdbGetFocusProp, viewer.instance, Property::CaretAndAnchor, ARG{0}, ARG{0});
        selection && hasField(position))
        position.offset = std::max(LOWORD(*selection), HIWORD(*selection));
    return position;
}

// One run. Only a match moves the search on.
class PageWalk {
public:
    PageWalk(VIEWER& viewer, bool select) : viewer_(viewer)
    {
        context_.pattern = searchState.pattern.substr(0, longestPattern);
        context_.wholeWord = searchState.wholeWord;
        context_.matchCase = searchState.matchCase;
        // Called once the pattern and both options are in the context.
        CdbSearchInit(&context_);
        // With the reader on a page, its own and its record fields are searched, and background
        // fields if wanted; recordsOnly leaves just the record fields. While the background is
        // edited, its fields alone are searched.
        which_.backgroundFields = !viewer.onPage || (searchState.withBackground && !searchState.recordsOnly);
        which_.pageFields = viewer.onPage && !searchState.recordsOnly;
        which_.recordFields = viewer.onPage;
        if (searchState.recordsOnly)
            which_.recordFieldIds = recordIds_;
        // A match that is to be selected must be in a field that the reader can see.
        which_.visibleOnly = select;
    }

    SearchResult walk()
    {
        const std::optional<ARG> pageCount = storeGet(viewer_.bookRef, Property::PageCount);
        if (!pageCount)
            return SearchResult::Failed;
        // The last index to search. With 10 pages a first pass runs to 9; after wrapping with the
        // origin on page 4 it ends at 4; a search of one page ends where it stands. The page count
        // caps all three, in case the book has become shorter.
        const int last = std::min(wrapped_            ? progress.origin.page
                                      : staysOnPage() ? at_.page
                                                      : INT_MAX,
                                  int(*pageCount) - 1);
        while (at_.page <= last) {
            if (IsBreakAsked())
                return SearchResult::Stopped;
            if (const SearchResult walked = searchPage(); walked != SearchResult::NotFound)
                return walked;
            const std::optional<int> next = NextSearchPage();
            if (!next)
                break;
            // The empty field makes the store search the next page from its start; field and
            // offset apply just to the page where the walk set out.
            at_ = {*next, {}};
        }
        return SearchResult::NotFound;
    }

    // False: nothing lies before the place where the search began, or that has been searched too.
    bool wrap()
    {
        // Record fields belong to one background, so the second pass starts at the page found for
        // it, not at page 0.
        const int first = staysOnPage() ? progress.origin.page
            : searchState.recordsOnly   ? StepPage(PageBy::BackgroundId, viewer_.bkgndQuery).value_or(0)
                                        : 0;
        at_ = {first, {}};
        // exchange refuses a second wrap. An origin at the very start of the first page leaves
        // nothing before it, so there is no second pass then either.
        return !std::exchange(wrapped_, true) && at_ != progress.origin;
    }

private:
    bool staysOnPage() const { return searchState.thisPageOnly || !viewer_.onPage; }

    // The index of the page that it reaches. That there is none is no error.
    std::optional<int> StepPage(PageBy by, Argument key) const
    {
        const Reference page = findPage(viewer_.bookRef, by, key);
        if (ObjectFacts query; page && ask(CdbQueryVALUE, *page, &query))
            return query.layerIndex;
        // The failed lookup is the normal end of the walk; its error must not stay behind for a
        // script to see.
        ResetScriptError();
        return std::nullopt;
    }

    std::optional<int> NextSearchPage() const
    {
        return searchState.recordsOnly ? StepPage(PageBy::NextOfBackground, at_.page) : at_.page + 1;
    }

    SearchResult searchPage()
    {
        const Position& origin = progress.origin;
        const bool isLast = wrapped_ && at_.page == origin.page;
        // An origin without a field means that the first pass took in this whole page.
        if (isLast && !hasField(origin))
            return SearchResult::NotFound;
        which_.start = at_.field;
        which_.startOffset = uint16_t(at_.offset);
        // On the page of the origin the store is to stop at the field where the search began;
        // elsewhere an empty place sets no such bound.
        which_.stop = isLast ? origin.field : PageSearch::Place();

        const Reference page = findPage(viewer_.bookRef, PageBy::Index, at_.page);
        const std::optional<ARG> found =
            page ? storeSend(*page, StoreMessage::SearchPage, &context_, &which_) : std::nullopt;
        // The user's break isn't a failure: the error is cleared and the run ends as stopped.
        // Other errors stay in the environment.
        if (!found && environment.code == uint16_t(Status::Cancelled))
            return ResetScriptError(), SearchResult::Stopped;
        if (!found)
            return SearchResult::Failed;
        // The last field was searched from the origin's offset in the first pass. With an origin
        // at 20, a match at 12 is new, while one at 20 or later has been met before.
        if (LOWORD(*found) == noMatchInObject
            || (isLast && which_.match == origin.field && context_.matchStart >= origin.offset))
            return SearchResult::NotFound;

        // Reached with a match only, so a run that finds nothing leaves the place for the next one
        // untouched. That place is the end of the match, which keeps it from being found twice.
        progress.next = {at_.page, which_.match, context_.matchEnd};
        progress.wrapped = wrapped_;
        // This also empties the place of the previous match; showMatch fills it in when the new
        // one comes into view.
        lastMatch = {at_.page, which_.match, context_.matchStart, context_.matchStartCharacters,
                     context_.matchEndCharacters};
        return SearchResult::Found;
    }

    VIEWER& viewer_;
    SEARCHCTX context_;
    PageSearch which_;
    const std::vector<uint32_t> recordIds_ = searchState.recordIds;  // scripts may change the settings amid a run
    Position at_ = progress.next;
    bool wrapped_ = progress.wrapped;
};

// False: a script has failed. One that turns the page again leaves nothing to select.
bool showMatch(VIEWER& viewer)
{
    const SearchProgress reached = progress;  // the page may have settings of its own
    const PageSearch::Place field = lastMatch.field;
    const bool moves = viewer.pageIndex != lastMatch.page;
    if (moves && !ViewerNavigate(PageBy::Index, lastMatch.page, viewer))
        return false;
    // Turning the page can run scripts, which may have closed the viewer, changed its book or gone
    // to another page. The match still counts, but nothing is selected.
    if (viewer.closed || viewer.bookRef != reached.book || viewer.pageIndex != lastMatch.page)
        return true;

    const bool takesFocus = focusedField(viewer) != field;
    // A field that is disabled refuses.
    if (takesFocus)
        (void)ask(CdbSetFocus, viewer.instance, field.onBackground ? FocusMode::OnBackground : FocusMode::OnPage,
                  ARG{field.id}, uint16_t(FocusLevel::Shown));
    // Checked again after the request, because the selection would otherwise be set in whatever
    // field has the focus.
    if (focusedField(viewer) != field)
        return true;
    const auto select = [&](int start, int end) {
        (void)ask(CdbSetFocusProp, viewer.instance, Property::CaretAndAnchor, ARG{MAKELONG(start, end)}, ARG{0});
        return viewer.focus.place;  // of its end
    };
    viewer.leads++;
    // An empty selection at the start gives the rectangle there, then the whole one gives that of
    // its end; together they span the match. The order matters, as the second selection is the one
    // that stays.
    const RECT start = select(lastMatch.start, lastMatch.start), end = select(lastMatch.start, reached.next.offset);
    if (moves || takesFocus)
        PageMouseDispatch(viewer, MouseRefreshFocus);
    // UnionRect gives false when both rectangles are empty, and then there is nothing to scroll
    // to.
    if (!viewer.closed && focusedField(viewer) == field && UnionRect(&lastMatch.place, &start, &end))
        ScrollIntoView(viewer, lastMatch.place);
    return true;
}

}

bool isSearching = false;

const SearchMatch& lastSearchMatch() { return lastMatch; }

void SearchBegin()
{
    const VIEWER& viewer = currentViewer();
    const Position here = positionOfReader(viewer);
    progress = {viewer.bookRef, here, here, here};
}

SearchResult SearchRun(HWND dialog, bool select)
{
    VIEWER& viewer = currentViewer();
    // The stored positions are of another book and mean nothing in this one.
    if (viewer.bookRef != progress.book)
        SearchBegin();
    // He has gone elsewhere since the last match: the search goes on from there.
    if (const Position here = positionOfReader(viewer); select && here != progress.reader)
        progress.next = progress.reader = here;
    searchState.noRepeat = false;
    searchState.selects = select;

    // Made after the corrections above, for it copies the next place and the wrapped mark as it is
    // built.
    PageWalk pages(viewer, select);
    SearchResult walked = pages.walk();
    if (walked == SearchResult::NotFound && pages.wrap()) {
        // A search without a dialog goes on from the beginning without asking.
        if (dialog && RuntimeMessageBox(ScriptError::ContinueSearchQuestion, MB_YESNO | MB_ICONQUESTION) != IDYES)
            return SearchResult::Stopped;
        walked = pages.walk();
    }
    if (walked != SearchResult::Found)
        return walked;
    if (select && !showMatch(viewer))
        return SearchResult::Failed;
    // Taken after the match is shown, so that the next run doesn't mistake the move to it for one
    // of the reader's own.
    if (!viewer.closed)
        progress.reader = positionOfReader(viewer);
    return SearchResult::Found;
}

void continueSearchAt(uint16_t offset)
{
    Position &origin = progress.origin, &next = progress.next;
    // The place where the search ends moves with the text before it.
    if (progress.wrapped && origin.page == next.page && origin.field == next.field)
        origin.offset += offset - next.offset;
    next.offset = offset;
    // The replacement has moved the caret; without this the next run would believe that the reader
    // had gone elsewhere.
    progress.reader = positionOfReader(currentViewer());
}

}
