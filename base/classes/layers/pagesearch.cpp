// Looking for a text in the objects of a page: those of its background first, each
// layer from the back to the front, groups included. The objects do the searching.

#include "base/classes/inner/layers.h"

#include "base/graphics/handlers.h"
#include "base/text/search.h"

#include <algorithm>

using namespace layers;

namespace {

// Objects answer it in 16 bits, the page in all.
constexpr ARG noMatch = -1;

// A search for fields leaves out buttons and combo boxes, and asks which fields.
bool isSearched(OP object, bool onBackground, bool onlyFields, const PageSearch& search)
{
    if (search.visibleOnly && !GraphicIsShown(object))
        return false;
    const bool layerWanted = onBackground ? search.backgroundFields : search.pageFields;
    switch (classOf(object)) {
    case ObjectClass::RecordField:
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

struct Candidate {
    OP object;
    PageSearch::Place place;
};

Status addObjects(OP layer, std::vector<Candidate>& all)
{
    STATUS status = 0;
    forEachObject(&status, layer, {.skipHotwords = true}, [&](OP object) {
        all.push_back({object, {classOf(object), scriptedOf(object).id, classOf(layer) == ObjectClass::Background}});
        return false;
    });
    return Status(status);
}

// With the caller's matcher: a walk that has stopped at a match goes on in that object.
Result<ARG> walkObjects(OP page, std::span<const Candidate> all, SEARCHCTX& context, PageSearch& search)
{
    const SEARCHCTX::Object& last = context.object;
    const PageSearch::Place ofLast{last.objectClass, last.id,
                                   last.onBackground || last.objectClass == ObjectClass::RecordField};
    auto next = std::ranges::find(all, context.beginsObject ? search.start : ofLast, &Candidate::place);
    for (next = next == all.end() ? all.begin() : next; next != all.end(); ++next) {
        const OP object = next->object;
        if (SearchCtxAtLastMatch(context, object))
            break;
        if (isSearched(object, next->place.onBackground, false, search) && SearchCtxWantsObject(object, context)) {
            SearchCtxBeginLayer(classOf(object) == ObjectClass::RecordField ? page : principalOf(object), context);
            SearchCtxBeginObject(object, context);
            const bool isLast = context.object == context.origin && (context.wrapped || context.upToWordStart);
            TRY_SET(const ARG position, sendMessage(object, StoreMessage::SearchObject, &context));
            if (position != noMatchInObject) {
                search.match = next->place;
                return position;
            }
            SearchCtxMarkVisited(context, object);
            if (isLast)
                break;
        }
        if (next->place == search.stop)
            break;
    }
    return noMatch;
}

}

Result<ARG> layers::searchPage(OP page, StoreMessage toObjects, SEARCHCTX* context, PageSearch* given)
{
    PageSearch everything;
    everything.backgroundFields = everything.pageFields = everything.recordFields = true;
    PageSearch& search = given ? *given : everything;

    TRY_SET(const RecordLock background, lockBackgroundOf(page));
    TRY(ask(BackgroundSyncRecordFields, background.op(), page, HIWORD(handleOfRecord(page)), 0));
    std::vector<Candidate> all;
    TRY(addObjects(background.op(), all));
    TRY(addObjects(page, all));

    if (toObjects == StoreMessage::SearchObject)
        return walkObjects(page, all, *context, search);

    // An object that isn't there is no place to start or to stop.
    const auto start = std::ranges::find(all, search.start, &Candidate::place);
    for (auto next = start == all.end() ? all.begin() : start; next != all.end(); ++next) {
        if (isSearched(next->object, next->place.onBackground, true, search)) {
            TRY_SET(const ARG position,
                    sendMessage(next->object, toObjects, context, next == start ? search.startOffset : 0));
            if (LOWORD(position) != LOWORD(noMatch)) {
                search.match = next->place;
                return position;
            }
        }
        if (next->place == search.stop)
            break;
    }
    return noMatch;
}
