// The list of objects that a search with a caller's matcher keeps to, or leaves out, and its place among them.

#include "base/text/search.h"

#include "base/model/graphic.h"
#include "base/model/stored.h"
#include "base/tables/objectclass.h"

#include <algorithm>

namespace base {
namespace {

using ListMode = SEARCHCTX::ListMode;

// The list limits the search either by its mode or by its restriction, and only then are visited
// marks set and heeded.
bool isInForce(const SEARCHCTX& search) { return search.listMode == ListMode::Listed || search.listRestricts; }

SEARCHCTX::Listed* findListed(SEARCHCTX& search, OP object)
{
    const auto found = std::ranges::find_if(search.objectList, [&](const SEARCHCTX::Listed& entry) {
        return entry.id == scriptedOf(object).id && entry.objectClass == classOf(object);
    });
    return found == search.objectList.end() ? nullptr : &*found;
}

}

bool SearchCtxInObjectList(OP object, SEARCHCTX& search)
{
    if (!search.listRestricts && !search.searchesRest && search.listMode == ListMode::None)
        return true;
    const SEARCHCTX::Listed* const entry = findListed(search, object);
    // A group gets through even if it isn't listed, because a listed object may lie in it. If it
    // is listed and not yet visited, the flag later admits its unlisted members.
    if (classOf(object) == ObjectClass::Group && search.listRestricts && !search.searchesRest) {
        search.inListedGroup |= entry && !entry->visited;
        return true;
    }
    // A listed object is left out when the list isn't in force, as when only the rest is searched.
    if (entry)
        return isInForce(search) && !entry->visited;
    return search.inListedGroup || search.searchesRest || SearchCtxIsWrapped(search);
}

void SearchCtxNoteStart(SEARCHCTX& search, OP object)
{
    // MemoryBlock stands for a start not yet noted, so later objects don't replace the first.
    if (isInForce(search) && search.firstListed.objectClass == ObjectClass::MemoryBlock)
        search.firstListed = {scriptedOf(object).id, classOf(object)};
}

void SearchCtxMarkVisited(SEARCHCTX& search, OP object)
{
    if (SEARCHCTX::Listed* const entry = findListed(search, object); entry && isInForce(search))
        entry->visited = true;
}

void SearchCtxMarkGroupVisited(SEARCHCTX& search, OP group)
{
    // An unlisted inner group leaves the flag up for the remaining members of a listed outer one.
    if (findListed(search, group))
        search.inListedGroup = false;
    SearchCtxMarkVisited(search, group);
}

// For a group the mode is put aside until SearchCtxSetStop gives it back. Groups nested inside
// meanwhile get 0 and store no stop of their own.
int SearchCtxTakeStop(SEARCHCTX& search, SearchStop kind, ListMode* putAside)
{
    if (search.listMode == ListMode::None)
        return 0;
    if (kind == SearchStop::Layer)
        return search.layerStop;
    *putAside = std::exchange(search.listMode, ListMode::None);
    return search.groupStop;
}

void SearchCtxSetStop(SEARCHCTX& search, int stop, SearchStop kind, ListMode putAside)
{
    if (search.listMode == ListMode::None && putAside == ListMode::None)
        return;
    (kind == SearchStop::Layer ? search.layerStop : search.groupStop) = stop;
    if (kind == SearchStop::Group)
        search.listMode = putAside;
}

}
