// Looking for a text in the objects of a page: those of its background first, each
// layer from the back to the front, groups included. The objects do the searching.

#include "base/model/textrecords.h"

#include "base/model/classes.h"
#include "base/model/containers.h"
#include "base/model/handlers.h"
#include "base/tables/storemessage.h"
#include "base/text/search.h"
#include "platform/endrequest.h"

#include <algorithm>

namespace base {
namespace {

// Objects answer it in 16 bits, the page in all.
constexpr ARG noMatch = -1;

// A search for fields leaves out buttons and combo boxes, and asks which fields.
bool isSearched(OP object, bool onBackground, bool onlyFields, const PageSearch& search)
{
    // Visibility comes before class, so a hidden object is refused even if its id is asked for.
    if (search.visibleOnly && !GraphicIsShown(object))
        return false;
    const bool layerWanted = onBackground ? search.backgroundFields : search.pageFields;
    switch (classOf(object)) {
    case ObjectClass::RecordField:
        // Record fields have their own switch and ignore those of the two layers. An empty list of
        // ids admits all of them.
        return search.recordFields
            && (search.recordFieldIds.empty()
                || std::ranges::count(search.recordFieldIds, scriptedOf(object).id.get()));
    case ObjectClass::Field:
        return layerWanted;
    case ObjectClass::Button:
    case ObjectClass::ComboBox:
        return layerWanted && !onlyFields;
    default:
        return false;
    }
}

// The place identifies an object by value, so a start, a stop or a match can be found again in a
// newly built list.
struct Candidate {
    OP object;
    PageSearch::Place place;
};

// Appends to what is already there, so the order of the calls is the order of the search.
Status addObjects(OP layer, std::vector<Candidate>& all)
{
    const auto add = [&, onBackground = classOf(layer) == ObjectClass::Background](OP object) {
        all.push_back({object, {classOf(object), scriptedOf(object).id, onBackground}});
        return false;
    };
    return forEachObject(layer, {.skipHotwords = true}, add).status();
}

// With the caller's matcher: a walk that has stopped at a match goes on in that object. The members of a group
// follow it among the candidates.
class MatcherWalk {
public:
    MatcherWalk(OP page, std::span<const Candidate> all, SEARCHCTX& context, PageSearch& search)
        : page_(page), all_(all), context_(context), search_(search)
    {
    }

    Result<ARG> run()
    {
        SearchCtxTrackPage(context_, layerOf(page_).id);
        // The start is settled before any object is visited, since a visit changes the object and
        // the flags that it is read from.
        first_ = findStart();
        context_.inListedGroup = false;  // the walk comes down to its place again
        // Only outermost objects are stepped through here. The members of a group are left to
        // visitGroup.
        for (size_t at = 0; at < all_.size() && !stopped_; at = behind(at)) {
            TRY(visit(at));
            if (stopped_)
                SearchCtxSetStop(context_, int(at), SearchStop::Layer);
        }
        if (position_ == noMatch)
            SearchCtxSetStop(context_, 0, SearchStop::Layer);
        return position_;
    }

private:
    // A new search begins at the place asked for, and a resumed one at the object it was in. If
    // that object is gone, or a new pass has wrapped, the remembered stop is used, which is 0
    // without a list mode.
    size_t findStart() const
    {
        const ObjectClass lastClass = SearchCtxCurrentClass(context_);
        // The context doesn't mark record fields as being of the background, but the candidates
        // do, so the mark is put back for the comparison.
        const PageSearch::Place last{lastClass, context_.object.id,
                                     context_.object.onBackground || lastClass == ObjectClass::RecordField};
        const auto found = std::ranges::find(all_, context_.beginsObject ? search_.start : last, &Candidate::place);
        if (found != all_.end() && !(context_.beginsObject && SearchCtxIsWrapped(context_)))
            return size_t(found - all_.begin());
        return size_t(SearchCtxTakeStop(context_, SearchStop::Layer));
    }

    // Behind the object and all that it holds.
    size_t behind(size_t at) const
    {
        // With group A, its member B, its inner group C, C's member D and then E, the index behind
        // A is 4 and the index behind C is also 4. This relies on members directly following their
        // group.
        size_t next = at + 1;
        while (next < all_.size() && findGroupOf(all_[next].object) == all_[at].object)
            next = behind(next);
        return next;
    }

    Status visit(size_t at)
    {
        const auto& [object, place] = all_[at];
        // A group that holds the start ends behind it and is still entered. With the start at 3,
        // an object ending at 2 is passed over, but a group ending at 4 is not.
        if (behind(at) <= first_)
            return Status::Ok;
        stopped_ = SearchCtxAtLastMatch(context_, object);
        const bool isGroup = place.objectClass == ObjectClass::Group;
        // The order matters: the list check may raise inListedGroup, which must not happen for a
        // group that the earlier checks refuse.
        if (!stopped_ && (isGroup || isSearched(object, place.onBackground, false, search_))
            && SearchCtxSkipObject(object, context_) && SearchCtxInObjectList(object, context_)) {
            SearchCtxNoteStart(context_, object);
            TRY(isGroup ? visitGroup(at) : visitControl(at));
        }
        // The stop is inclusive: the object, or the whole group, has been visited by now.
        stopped_ |= place == search_.stop;
        return Status::Ok;
    }

    Status visitGroup(size_t at)
    {
        const OP group = all_[at].object;
        const bool resumes = context_.beginsObject && at == first_;
        SEARCHCTX::ListMode mode{};
        // The stop counts from the group: a match at 8 in a group at 5 is kept as 3, and a new
        // pass starting at 5 moves on to 8.
        if (const int stop = SearchCtxTakeStop(context_, SearchStop::Group, &mode); resumes)
            first_ += size_t(stop);
        SearchCtxEnterGroup(context_, group, true);
        Status status = Status::Ok;
        // An error ends the loop but doesn't return at once, so the group is still left and the
        // list mode restored below.
        for (size_t member = at + 1, end = behind(at); member < end && !stopped_ && status == Status::Ok;
             member = behind(member))
            status = visit(member);
        SearchCtxEnterGroup(context_, group, false);
        SearchCtxSetStop(context_, position_ == noMatch ? 0 : int(matched_ - at), SearchStop::Group, mode);
        // A group counts as visited only after a walk to its end, because a match in it leaves
        // members to be searched.
        if (!stopped_ && status == Status::Ok)
            SearchCtxMarkGroupVisited(context_, group);
        return status;
    }

    Status visitControl(size_t at)
    {
        const auto& [object, place] = all_[at];
        // A record field is searched as part of the page, though it is listed with the background.
        SearchCtxBeginLayer(place.objectClass == ObjectClass::RecordField ? page_ : principalOf(object), context_);
        SearchCtxBeginObject(object, context_);
        // This is worked out before the message, because searching the text can clear wrapped and
        // raise upToWordStart.
        const bool isLast = context_.object == context_.origin && (context_.wrapped || context_.upToWordStart);
        TRY_SET(const ARG position, sendMessage(object, StoreMessage::SearchObject, &context_));
        if (position == noMatchInObject) {
            SearchCtxMarkVisited(context_, object);
        } else {
            search_.match = place;
            position_ = position;
            matched_ = at;
        }
        // The last object ends the walk even without a match, and the position then still says so.
        stopped_ = isLast || position_ != noMatch;
        return Status::Ok;
    }

    OP page_;
    std::span<const Candidate> all_;
    SEARCHCTX& context_;
    PageSearch& search_;
    size_t first_ = 0, matched_ = 0;
    ARG position_ = noMatch;
    bool stopped_ = false;
};

}

Result<ARG> searchPage(OP page, StoreMessage toObjects, SEARCHCTX* context, PageSearch* given)
{
    PageSearch everything;
    everything.backgroundFields = everything.pageFields = everything.recordFields = true;
    PageSearch& search = given ? *given : everything;

    // The lock is held until the function returns, and so covers all use of the background's
    // objects.
    TRY_SET(const RecordLock background, lockBackgroundOf(page));
    TRY(BackgroundSyncRecordFields(background.op(), page, HIWORD(handleOfRecord(page)), 0));
    std::vector<Candidate> all;
    TRY(addObjects(background.op(), all));
    TRY(addObjects(page, all));

    // The walk works on the context itself, so this message needs one that isn't null.
    if (toObjects == StoreMessage::SearchObject)
        return MatcherWalk(page, all, *context, search).run();

    // An object that isn't there is no place to start or to stop.
    const auto start = std::ranges::find(all, search.start, &Candidate::place);
    for (auto next = start == all.end() ? all.begin() : start; next != all.end(); ++next) {
        if (IsBreakAsked())
            return Status::Cancelled;
        if (isSearched(next->object, next->place.onBackground, true, search)) {
            // The offset applies only to the object asked for as the start. If that one is
            // missing, the search begins with the first candidate at 0.
            TRY_SET(const ARG position,
                    sendMessage(next->object, toObjects, context, next == start ? search.startOffset : 0));
            // Only the low halves are compared: an object's 0x0000FFFF and the page's 0xFFFFFFFF
            // both mean no match.
            if (LOWORD(position) != LOWORD(noMatch)) {
                search.match = next->place;
                return position;
            }
        }
        // The stop ends the search even if the object itself was filtered out.
        if (next->place == search.stop)
            break;
    }
    return noMatch;
}

}
