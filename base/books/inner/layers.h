// What the files about layers share.
#pragma once

#include "base/model/classes.h"
#include "base/model/containers.h"
#include "base/model/walk.h"

namespace base {

struct THREADREC;

// tablearrays.cpp: the arrays of both tables, which have near handles.

// Makes, resizes or, for no bytes, frees it.
Status resizeArray(OP table, Stored<uint16_t>& handle, size_t bytes);
// The field holds a near offset, or 0, and gets a handle; and back.
Status arrayToHandle(OP table, Stored<uint16_t>& field, size_t bytes);
Status arrayToNear(OP table, Stored<uint16_t>& field, size_t bytes);

template<class E> std::span<E> arrayOf(OP table, uint16_t handle, size_t count)
{
    const auto array = storedArray<E>(ObjNearHandleToOP(table, handle), count);
    return array ? *array : std::span<E>();
}

// A record of that class in the same segment, or null.
template<class R> R* tableAt(OP anyOfSegment, uint16_t nearOffset, ObjectClass expected)
{
    const auto table = storedNear<R>(anyOfSegment, nearOffset);
    return table && classOf(*table) == expected ? *table : nullptr;
}

// idcheck.cpp

// What an ID table may list: objects and hotwords of a layer, viewers of a window segment. Else null.
OP listedRecordAt(OP table, uint16_t nearOffset);
Status walkIdTable(const Walk& walk);

// objecttable.cpp

Result<uint16_t> newObjectTable(OP layer);
Result<uint32_t> takeObjectId(OP layer);

// grouping.cpp. The thread may be null; else it gets the undo entry and the new selection.

Status groupObjects(OP layer, std::span<const uint16_t> objects, THREADREC* thread);
Status ungroup(OP layer, std::span<const uint16_t> objects, THREADREC* thread);

// viewupdates.cpp

// DamageOptions, for all views that show the layer.
void damageLayer(OP layer, unsigned options);
// Handles of the threads whose selection lies in the layer, and of the instances that show it.
std::vector<CDBTHREAD> threadsSelectingIn(OP layer);
std::vector<CDBID> instancesShowing(OP layer);
// A thread's selection has been changed from outside.
void selectionDisturbed(THREADREC* thread);
Status placeWindows(OP layer, WindowOrder& order, CDBID instance);

// layerextra.cpp

// Null when the layer has none of at least that version.
LayerExtra* findExtra(OP layer, uint16_t version);
Result<LayerExtra*> ensureExtra(OP layer);
uint32_t widgetStamp(OP layer);
Status setWidgetStamp(OP layer, uint32_t stamp);
// False: the layer has no room for new lists, or for the stamp.
Result<bool> checkWidgetLists(OP layer, uint32_t stamp);
Status checkExtra(const Walk& walk);

// backdrop.cpp. The setters answer whether anything shows of it.

Result<ARG> getBackdrop(OP background, RESREF* out);
Result<ARG> setBackdrop(OP background, const RESREF* resource, int forceCopy);
Result<ARG> setBackdropStyle(OP background, uint16_t style);
bool backdropShows(OP background, ResourceType type, uint16_t storedId);

// recordtexts.cpp

Result<uint16_t> newRecordTextList(OP page);
void freeRecordTexts(OP page);
Status recordTextsToHandle(OP page);
Status walkRecordTexts(const Walk& walk);

// layerrecords.cpp

Status initialiseLayer(OP layer, const LayerCreation& creation);
Status layerLoaded(OP layer);
Status freeLayer(OP layer);
Status rebindLayer(OP layer, const RebindRequest& rebind);
Result<RecordLock> lockBookOf(OP layer);

// layercheck.cpp
Status walkLayer(const Walk& walk);

}
