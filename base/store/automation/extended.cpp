// Values that are C++ objects. The heap can't hold objects with a class of
// their own: its memory is addressed by 4 bytes and is dropped without a word.
// So each has a number there, and stands in a table here.

#include "base/value/extended.h"

#include "base/store/inner/automation.h"
#include "base/value/heap.h"
#include "base/value/heaplayout.h"
#include "base/value/kinds.h"

#include <vector>

namespace base {
namespace {

// Keeps C++ objects for script values of KindExtended and passes operations on such values to
// them. ValExtObjAlloc puts an object into the one static table and writes its number into a
// 4-byte heap block. extendedObject finds the way back from a value, and toString, copy and their
// like call the object that it finds. freeObject ends the object through endExtendedObject, then
// gives up the block. The table owns the objects and serves whatever heap is passed in.
struct Objects {
    std::vector<std::unique_ptr<ExtendedObject>> all;
    std::vector<uint32_t> free;
};

Objects& objects()
{
    static Objects table;
    return table;
}

int toString(ENVPACKET* packet, VALUE* out, VALUE value)
{
    // Without an object the answer is 0 and `out` stays untouched, whereas the base class's own
    // refusal sets it to noValue.
    ExtendedObject* const object = extendedObject(packet->heap, value);
    return object ? object->toString(packet, out, value) : 0;
}

int copy(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE value)
{
    ExtendedObject* const object = extendedObject(packet->heap, value);
    return object ? object->copy(packet, frame, out, value) : 0;
}

int validate(ENVPACKET* packet, VALUE value)
{
    ExtendedObject* const object = extendedObject(packet->heap, value);
    return object ? object->validate(packet, value) : 0;
}

int data(ENVPACKET* packet, CDatum* out, VALUE value)
{
    ExtendedObject* const object = extendedObject(packet->heap, value);
    out->record = object ? object->data(packet->heap, value) : nullptr;
    // Success means that there is an object, even if its data() has answered null.
    return object != nullptr;
}

int freeObject(ENVPACKET* packet, VALUE value)
{
    if (!HeapValidateValue(packet->heap, value))
        return 0;
    void* const data = HeapValueToPointer(packet->heap, value);
    // The order counts: the cleanup list knows the block by its address, and endExtendedObject
    // reads the number out of the block, so both come before the block is freed.
    HeapRemoveFromCleanupList(packet->heap, data);
    endExtendedObject(data);
    return VLHeapFree(packet->heap, data);
}

// In front of the object's own body stands its sub-type.
uint32_t streamSize(ENVPACKET* packet, VALUE value)
{
    ExtendedObject* const object = extendedObject(packet->heap, value);
    const uint32_t size = object ? object->streamSize(packet, value) : 0;
    // Zero means that the object can't be stored, and it stays zero. A body of 10 bytes needs 14.
    return size ? size + 4 : 0;
}

int store(ENVPACKET* packet, VALUE value, std::span<std::byte> body)
{
    const uint32_t size = streamSize(packet, value);
    if (size == 0 || body.size() < size)
        return 0;
    ExtendedObject* const object = extendedObject(packet->heap, value);
    storeNumber<uint32_t>(body.data(), object->subType());
    // The object gets what follows the sub-type, which may be longer than the size it has asked
    // for.
    return object->store(packet, value, body.subspan(4));
}

// An automation object comes back as one that holds nothing; others can't be made without their code.
VALUE load(ENVPACKET* packet, std::span<const std::byte> body)
{
    // A body too short for a sub-type counts as sub-type 0. What follows the sub-type isn't read.
    const uint32_t subType = body.size() >= 4 ? loadNumber<uint32_t>(body.data()) : 0;
    VALUE loaded = emptyValue;
    if (isAutomation(subType))
        VALUEnewEXTENDED(packet, &loaded, uint16_t(subType), nullptr);
    return loaded;
}

int fromString(ENVPACKET* packet, VALUE* out, VALUE text, uint16_t subType)
{
    IDispatch* const object = findAutomationObject(textOf(packet, text));
    return object && VALUEnewEXTENDED(packet, out, subType, &object);
}

int toC(ENVPACKET* packet, CDatum* out, VALUE text, uint16_t subType)
{
    // Unlike fromString this makes no value: the pointer that was found goes out as it is, or
    // null.
    out->record = isAutomation(subType) ? findAutomationObject(textOf(packet, text)) : nullptr;
    return out->record != nullptr;
}

}

// The initializers have to keep the order in which Kind declares its members.
const Kind extended = {.toString = toString,
                       .fromString = fromString,
                       .data = data,
                       .toC = toC,
                       .copy = copy,
                       .validate = validate,
                       .streamSize = streamSize,
                       .load = load,
                       .store = store,
                       .free = freeObject};

void endExtendedObject(void* data)
{
    const uint32_t number = loadNumber<uint32_t>(data);
    Objects& table = objects();
    if (number >= table.all.size() || !table.all[number])
        return;
    // The object moves out first and is destroyed only when this function returns. By then its
    // slot is empty and its number is free, so a destructor that makes or ends other objects finds
    // the table in order.
    const auto object = std::move(table.all[number]);
    table.free.push_back(number);
}

ExtendedObject::~ExtendedObject() = default;

int ExtendedObject::toString(ENVPACKET*, VALUE* out, VALUE)
{
    *out = noValue;
    return 0;
}

int ExtendedObject::copy(ENVPACKET*, uint16_t, VALUE* out, VALUE)
{
    *out = noValue;
    return 0;
}

// With this default the object can't be stored. A class that wants to be stored overrides it
// together with store and subType.
uint32_t ExtendedObject::streamSize(ENVPACKET*, VALUE) { return 0; }

int ExtendedObject::store(ENVPACKET*, VALUE, std::span<std::byte>) { return 0; }

int ExtendedObject::validate(ENVPACKET* packet, VALUE value) { return HeapValidateValue(packet->heap, value); }

const void* ExtendedObject::data(VALUEHEAP*, VALUE) { return this; }

int ExtendedObject::convert(ENVPACKET*, uint16_t, ExtendedObject*, VALUE*, VALUE) { return 0; }

int ExtendedObject::convertToC(ENVPACKET*, uint16_t, ExtendedObject*, CDatum*, VALUE) { return 0; }

uint16_t ExtendedObject::subType() { return 0; }

// Takes over the object in any case: if the heap has no room, the object is destroyed on return
// and the answer is noValue.
VALUE ValExtObjAlloc(std::unique_ptr<ExtendedObject> object, VALUEHEAP* heap, uint16_t frame)
{
    void* const data = VLHeapAlloc(heap, frame, KindExtended, sizeof(uint32_t));
    if (!data)
        return noValue;
    Objects& table = objects();
    uint32_t number = uint32_t(table.all.size());
    if (table.free.empty()) {
        table.all.emplace_back();
    } else {
        // The number freed last is used first. With 0 to 2 given out and 1 freed, the next objects
        // get 1 and then 3.
        number = table.free.back();
        table.free.pop_back();
    }
    object->heap = heap;
    table.all[number] = std::move(object);
    storeNumber<uint32_t>(data, number);
    // The block is entered in the cleanup list of the frame it was allocated in; freeObject takes
    // it off again.
    heapOf(heap).state[frame].cleanup.push_back(AddrOf(data));
    return HeapPointerToValue(heap, data);
}

// The pointer is only lent, as the table keeps the object. Null for another kind, a value the heap
// doesn't accept, or a number whose slot is empty.
ExtendedObject* extendedObject(const VALUEHEAP* heap, VALUE value)
{
    if (kindOf(value) != KindExtended || !HeapValidateValue(heap, value))
        return nullptr;
    const uint32_t number = loadNumber<uint32_t>(HeapValueToPointer(heap, value));
    const Objects& table = objects();
    return number < table.all.size() ? table.all[number].get() : nullptr;
}

}
