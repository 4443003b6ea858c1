// Reference slots: through them the values of a heap hold things in the store.
// While a slot is filled, the heap holds one count of what it names.

#include "base/value/heaplayout.h"
#include "base/value/value.h"
#include "common/guards.h"
#include "generated/scripterror.h"

#include <cstring>

namespace base {
namespace {

using N = SlotNode;

// Until countReferencesWith is called, references pass through uncounted. A function put here may
// answer noValue to refuse; HeapFindCDBValue then fails.
VALUE (*addReference)(VALUE) = [](VALUE reference) { return reference; };
void (*releaseReference)(VALUE) = [](VALUE) {};

// A node by its place in the heap, page << 16 | offset: what lies in front of
// the slots is the next node's place and a mark for each slot.
class Node {
public:
    Node(const Heap& heap, uint32_t place) : data_(regionBase + addressOfHeapValue(&heap, {place})) {}

    uint32_t next() const { return loadNumber<uint32_t>(data_); }
    void setNext(uint32_t place) { storeNumber<uint32_t>(data_, place); }
    // Bit i stands for slot i, so a node can't have more than 32 slots.
    uint32_t marks() const { return loadNumber<uint32_t>(data_ + 4); }
    void setMarks(uint32_t marks) { storeNumber<uint32_t>(data_ + 4, marks); }
    VALUE slot(uint32_t i) const { return {loadNumber<uint32_t>(data_ + N::slotsAt + 4 * i)}; }
    void setSlot(uint32_t i, VALUE v) { storeNumber<uint32_t>(data_ + N::slotsAt + 4 * i, v.word); }

    // An empty slot is a word of 0. The search stops short of the end marker, which sits where
    // slot number N::slots would be.
    int freeSlot() const
    {
        for (uint32_t i = 0; i < N::slots; i++)
            if (slot(i).word == 0)
                return int(i);
        return -1;
    }

    std::byte* data() const { return data_; }

private:
    std::byte* data_;
};

struct Slot {
    uint32_t node = 0;  // page << 16 | offset; 0: there is no such slot
    uint32_t index = 0;
    uint16_t frame = 0;
};

// Accepts any number, since the place comes from a value that may be stale or wrong: it either
// finds a slot of a live node or returns a Slot whose node is 0.
Slot findSlot(const Heap& heap, uint32_t place)
{
    const uint16_t page = place >> 16 & 1023;
    const uint32_t offset = place & 0xFFFF;
    const std::byte* const base = regionBase + (uint32_t{heap.pageTable[page]} << 16);
    if (heap.pageTable[page] == 0)
        return {};
    // Scripts mostly use the same few.
    if (const uint32_t index = (place - heap.recentNode - N::slotsAt) / 4;
        index < N::slots && place == heap.recentNode + N::slotsAt + 4 * index && heap.recentNodeAt == heap.reuses)
        return {heap.recentNode, index,
                uint16_t(loadNumber<uint16_t>(base + uint16_t(heap.recentNode) - 2) & frameMask)};
    // Looks ahead for the end marker, and its distance gives the index: one word on means the last
    // slot, N::slots words on the first. The bound keeps the reads within the page's committed
    // part.
    for (uint32_t i = 1; i <= N::slots && offset + 4 * i + 4 <= heap.committed[page]; i++) {
        if (peek32(base + offset + 4 * i) != N::end)
            continue;
        const uint32_t start = offset + 4 * i - N::endAt;
        // Other data may contain the marker's value too. So the start must not lie in front of the
        // page, and a live node must begin exactly there.
        if (offset + 4 * i < N::endAt || !isLiveBlock(heap, page, start, slotNodeKind))
            return {};
        const uint16_t frame = loadNumber<uint16_t>(base + start - 2) & frameMask;
        // One whose slots were emptied may be about to go, with `reuses` counted up already.
        if (peek32(base + offset) != 0) {
            // Good until `reuses` changes. The shortcut above compares the two counts before it
            // believes this node.
            heap.recentNode = uint32_t{page} << 16 | start;
            heap.recentNodeAt = heap.reuses;
        }
        return {uint32_t{page} << 16 | start, N::slots - i, frame};
    }
    return {};
}

// Only slots that hold something.
Slot findFilled(const VALUEHEAP* heap, VALUE value)
{
    const Slot slot = findSlot(heapOf(heap), value.word & 0x3FFFFFF);
    return slot.node && Node(heapOf(heap), slot.node).slot(slot.index).word ? slot : Slot();
}

void clear(Heap& heap, const Slot& slot)
{
    Node node(heap, slot.node);
    // The slot is emptied before the reference is released, so the release function finds it
    // already empty. Setting the count back by one makes findSlot's shortcut miss from here on.
    const VALUE held = node.slot(slot.index);
    node.setSlot(slot.index, {});
    heap.recentNodeAt = heap.reuses - 1;
    heap.state[slot.frame].roomyNode = slot.node;
    releaseReference(held);
}

// Kinds 26 to 28 are held by values of kinds 20 to 22.
VALUE slotValue(VALUE held, uint32_t node, uint32_t index)
{
    // Kind 27 becomes 21. The place is the slot's own, not the node's, and findSlot works its way
    // back from there.
    return makeValue(KIND(kindOf(held) - (KindCdbBook - KindBook)), node + N::slotsAt + 4 * index);
}

int keep(Heap& heap, VALUE value, VALUE* out)
{
    // While collecting is held off, the slot's address is protected. The 1 in its lowest bit, free
    // because slots are four bytes apart, tells it from the address of an object.
    if (heap.noCollectDepth && !protect(heap, addressOfHeapValue(&heap, value) | 1)) {
        heap.lastError = ScriptError::NoMemory;
        return 0;
    }
    *out = value;
    return 1;
}

uint32_t makeNode(Heap& heap, uint16_t frame)
{
    // The node lives as long as one of its slots does, section or not.
    const Replaced open(heap.noCollectDepth, uint16_t{0});
    void* const data = VLHeapAlloc(&heap, frame, slotNodeKind, N::bytes);
    if (!data)
        return 0;
    std::memset(data, 0, N::endAt);
    // The first two bytes of each 64K page hold its number: with 5 at 0x7A0000, a node at 0x7A0120
    // has the place 0x50120.
    const uint32_t place =
        uint32_t{loadNumber<uint16_t>(regionBase + (AddrOf(data) & 0xFFFF0000))} << 16 | (AddrOf(data) & 0xFFFF);
    Node node(heap, place);
    node.setSlot(N::slots, {N::end});
    // The list's head is read after the allocation, so that changes made to the list meanwhile
    // aren't lost.
    node.setNext(heap.state[frame].slotNodes);
    heap.state[frame].slotNodes = place;
    return place;
}

}

VALUE addStoreReference(VALUE reference) { return addReference(reference); }

void releaseStoreReference(VALUE reference) { releaseReference(reference); }

// An address of another frame's slot is passed over, as is one that leads to no slot.
void markProtectedSlot(Heap& heap, Addr32 address, uint16_t frame)
{
    const uint32_t page = loadNumber<uint16_t>(regionBase + (address & 0xFFFF0000));
    const Slot slot = findSlot(heap, page << 16 | (address & 0xFFFF));
    if (slot.node && slot.frame == frame) {
        Node node(heap, slot.node);
        node.setMarks(node.marks() | 1u << slot.index);
    }
}

// Runs once the marks are set. With slots 0, 1 and 2 filled and marks 101 in binary, slot 1 is
// released and the node stays. With no marks, every filled slot is released and the node leaves
// the list.
void sweepSlots(Heap& heap, uint16_t frame)
{
    FrameState& state = heap.state[frame];
    uint32_t before = 0, roomy = 0;
    for (uint32_t place = state.slotNodes; place;) {
        Node node(heap, place);
        const uint32_t marks = node.marks(), next = node.next();
        for (uint32_t i = 0; i < N::slots; i++)
            if (!(marks >> i & 1) && node.slot(i).word)
                clear(heap, {place, i, frame});
        node.setMarks(0);
        if (marks) {
            // Keeps the node's own block alive. One that is unlinked below gets no such mark.
            HeapMarkFrame(&heap, node.data());
            before = place;
            if (node.freeSlot() >= 0)
                roomy = place;
        } else if (before) {
            Node(heap, before).setNext(next);
        } else {
            state.slotNodes = next;
        }
        place = next;
    }
    // Must come last: clear has set roomyNode along the way, perhaps to a node that is no longer
    // in the list.
    state.roomyNode = roomy;
}

// Marks don't count here: every reference of the frame is given back.
void releaseSlots(Heap& heap, uint16_t frame)
{
    for (uint32_t place = heap.state[frame].slotNodes; place; place = Node(heap, place).next())
        for (uint32_t i = 0; i < N::slots; i++)
            if (Node(heap, place).slot(i).word)
                clear(heap, {place, i, frame});
    heap.state[frame].slotNodes = heap.state[frame].roomyNode = 0;
}

// Both functions serve all heaps. Set them before any slot is filled, or a reference that was
// never counted would later be released.
void countReferencesWith(VALUE (*add)(VALUE), void (*release)(VALUE))
{
    addReference = add;
    releaseReference = release;
}

int HeapFindCDBValue(VALUEHEAP* clientHeap, uint16_t frame, VALUE reference, VALUE* out)
{
    Heap& heap = heapOf(clientHeap);
    FrameState& state = heap.state[frame];
    *out = noValue;
    // A second slot does no harm; a search through all would, in a handler that meets every page.
    int nodesToSearch = 8;
    // Slots of frame 0 are never shared, because HeapCdbFree empties them one by one: a second
    // holder would lose its reference too.
    if (frame != 0)
        for (uint32_t place = state.slotNodes; place && nodesToSearch-- > 0; place = Node(heap, place).next())
            for (uint32_t i = 0; i < N::slots; i++)
                if (Node(heap, place).slot(i) == reference)
                    return keep(heap, slotValue(reference, place, i), out);

    uint32_t place = 0;
    // Only these two nodes are tried. If both are full, a new node is made, even if one further
    // down the list has room.
    for (const uint32_t roomy : {state.roomyNode, state.slotNodes})
        if (!place && roomy && Node(heap, roomy).freeSlot() >= 0)
            place = roomy;
    if (!place)
        place = makeNode(heap, frame);
    if (!place)
        return 0;
    const VALUE held = addReference(reference);
    // On refusal a new node stays in the list, empty, and serves the next call.
    if (held == noValue)
        return 0;
    const int index = Node(heap, place).freeSlot();
    Node(heap, place).setSlot(uint32_t(index), held);
    return keep(heap, slotValue(held, place, uint32_t(index)), out);
}

int HeapValueToCdbValue(const VALUEHEAP* heap, VALUE slot, VALUE* out)
{
    // No count is added for the caller: the reference still belongs to the slot.
    const Slot found = findFilled(heap, slot);
    *out = found.node ? Node(heapOf(heap), found.node).slot(found.index) : noValue;
    return found.node != 0;
}

uint16_t HeapCdbValueToFrame(const VALUEHEAP* heap, VALUE slot)
{
    // Frame 0 is a real frame, so returning 0 couldn't tell the caller that the slot is missing.
    const Slot found = findFilled(heap, slot);
    if (!found.node)
        missingObjectOfHeap();
    return found.frame;
}

int HeapValidateCdbValue(const VALUEHEAP* heap, VALUE slot) { return findFilled(heap, slot).node != 0; }

int HeapMarkCdbValue(VALUEHEAP* heap, VALUE slot, uint16_t frame)
{
    const Slot found = findFilled(heap, slot);
    if (!found.node || found.frame != frame)
        return 0;
    Node node(heapOf(heap), found.node);
    node.setMarks(node.marks() | 1u << found.index);
    return 1;
}

// Only for frame 0; slots of other frames are emptied by sweepSlots and releaseSlots.
int HeapCdbFree(VALUEHEAP* heap, VALUE slot)
{
    const Slot found = findFilled(heap, slot);
    if (!found.node || found.frame != 0)
        return 0;
    clear(heapOf(heap), found);
    return 1;
}

}
