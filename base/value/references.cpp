// References to books, layers, objects and resources.

#include "base/value/inner/heap.h"
#include "base/value/inner/kinds.h"

namespace value {

namespace {

int validSlot(ENVPACKET* packet, VALUE value) { return HeapValidateCdbValue(packet->heap, value); }

int heldReference(ENVPACKET* packet, CDATUM* out, VALUE value)
{
    // Leads from the slot in the packet's heap to the reference that it holds.
    return HeapValueToCdbValue(packet->heap, value, &out->reference);
}

// A slot belongs to a frame, so the copy is not the same word: the held reference is looked up
// again for the new frame. Only a failure of that second step records an error here.
int copySlot(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE value)
{
    VALUE held;
    if (!HeapValueToCdbValue(packet->heap, value, &held))
        return 0;
    if (HeapFindCDBValue(packet->heap, frame, held, out))
        return 1;
    CDBsetPLErr(packet, SeverityNumber, ScriptError::NoMemory);
    return 0;
}

// Marks for the packet's current frame.
int markSlot(ENVPACKET* packet, VALUE value) { return HeapMarkCdbValue(packet->heap, value, packet->frame); }

int freeSlot(ENVPACKET* packet, VALUE value) { return HeapCdbFree(packet->heap, value); }

int freeReference(ENVPACKET*, VALUE value)
{
    // No heap is involved: the value itself is the reference, and its count goes back to the
    // store.
    releaseStoreReference(value);
    return 1;
}

}

// Books, layers and graphics behave alike, so they share this table.
constexpr Kind slot = {.data = heldReference,
                       .copy = copySlot,
                       .validate = validSlot,
                       .streamSize = textStreamSize,
                       .load = loadText,
                       .store = storeText,
                       .mark = markSlot,
                       .free = freeSlot};
const Kind book = slot;
const Kind layer = slot;
const Kind graphic = slot;
// Names no function to copy, mark or free, unlike the slots.
const Kind resource = {.validate = validHeapValue, .streamSize = textStreamSize, .load = loadText, .store = storeText};
// Differs from a slot in what freeing does; it has no check and no mark.
constexpr Kind reference = {.streamSize = textStreamSize, .load = loadText, .store = storeText, .free = freeReference};
const Kind cdbBook = reference;
const Kind cdbLayer = reference;
const Kind cdbGraphic = reference;

}
