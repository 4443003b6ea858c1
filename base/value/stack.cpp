// Lists of values.
//
// A stack is a chain of blocks, the oldest element in the first one. New blocks
// are as large as all before them together, so that an element is found in a few
// steps however many there are. Elements leave a block at both ends: those it
// has lie between begin and end.
//
// Elements share texts with variables of their frame, so freeing a stack leaves
// them to the collector. Lists among them are copied: what a script changes is
// only the one it names, and no list can come to hold itself.

#include "base/value/stack.h"

#include "base/value/convert.h"
#include "base/value/heaplayout.h"
#include "base/value/inner/chunks.h"
#include "base/value/kinds.h"
#include "base/value/numbers.h"
#include "base/value/quicklists.h"
#include "base/value/simple.h"
#include "common/guards.h"
#include "common/records.h"
#include "generated/scripterror.h"
#include "util/config.h"

#include <cassert>
#include <cmath>
#include <string>
#include <vector>

namespace base {
namespace {

// Block sizes are clamped between these two, though a new stack's first block may hold as few as
// one element. From an empty stack the blocks come to 25, 25, 50, 100 and so on. At 16000 elements
// a block takes 14 + 64000 = 64014 bytes, and its positions still fit the 16-bit fields.
constexpr uint16_t smallBlock = 25, largestBlock = 16000;

// Heap objects lie at even addresses, not at multiples of 4.
struct [[gnu::packed, gnu::aligned(2)]] Stack {
    // The sum of end - begin over all blocks. Whoever moves a begin or an end must change it too,
    // as find chooses its direction by it.
    uint32_t count;
    Addr32 first;
    Addr32 last;
};

struct [[gnu::packed, gnu::aligned(2)]] Block {
    // Towards the newer blocks, 0 in the last one. The loops over the chain end on that 0, so it
    // must be kept when blocks are linked or cut off.
    Addr32 next;
    Addr32 previous;
    uint16_t capacity;
    // The first element in use; end is one behind the last. Words outside of this range hold
    // nothing that may be read.
    uint16_t begin;
    uint16_t end;
    uint32_t words[1];  // as many as capacity says

    // The 14 bytes are two links of 4 and three numbers of 2, so a block for 25 elements takes
    // 114.
    static constexpr uint32_t bytes(uint32_t capacity) { return 14 + 4 * capacity; }
};
// Without the packing the words would start at 16 instead of 14, and every size reckoned by
// bytes() would be too small.
static_assert(sizeof(Block) == Block::bytes(1));

Block* blockAt(Addr32 address) { return static_cast<Block*>(PtrOf(address)); }

Stack& stackOf(ENVPACKET* packet, VALUE value) { return *reinterpret_cast<Stack*>(inHeap(packet, value)); }

uint16_t frameOf(const Stack& stack) { return frameOfObject(&stack); }

bool isStack(VALUE value) { return kindOf(value) == KindStack; }

// The block comes back empty and unlinked, with begin and end at 0, ready to be filled upwards.
// Its first word is written in any case, so the capacity must be at least 1; the callers' clamping
// sees to that and to the upper limit.
Block* newBlock(ENVPACKET* packet, uint16_t frame, uint32_t capacity)
{
    auto* const block = static_cast<Block*>(VLHeapAlloc(packet->heap, frame, KindNone, Block::bytes(capacity)));
    if (block)
        *block = {0, 0, uint16_t(capacity), 0, 0, {0}};
    else
        CDBsetPLErr(packet, SeverityNumber, packet->heap->lastError);
    return block;
}

Stack* newStack(ENVPACKET* packet, VALUE* out, uint16_t frame, uint32_t capacity)
{
    // Whoever calls this must hold a HeapSection until the new stack is complete.
    assert(packet->heap->noCollectDepth);
    *out = noValue;
    // The block first: a collection between the two must not find half a stack.
    Block* const block = newBlock(packet, frame, std::clamp<uint32_t>(capacity, 1, largestBlock));
    if (!block)
        return nullptr;
    // The quick way comes first; newObject is the fallback for when it has no place to give.
    void* const object = allocateInSection(heapOf(packet->heap), frame, KindStack, sizeof(Stack), out);
    auto* const stack = static_cast<Stack*>(object ? object : newObject(packet, out, frame, KindStack, sizeof(Stack)));
    if (!stack) {
        // No stack refers to the block yet, so nobody else could give it back.
        VLHeapFree(packet->heap, block);
        return nullptr;
    }
    *stack = {0, AddrOf(block), AddrOf(block)};
    return stack;
}

// The last block, with room for one more element. Null: no memory.
Block* roomAtTop(ENVPACKET* packet, Stack& stack)
{
    Block* const last = blockAt(stack.last);
    // Room that takeBottom has left at the beginning of a block isn't used again here; what counts
    // is the space behind end.
    if (last->end < last->capacity)
        return last;
    // The block goes into the frame of the stack, which need not be that of the running handler:
    // the chain must last as long as the stack does.
    Block* const added = newBlock(packet, frameOf(stack), std::clamp<uint32_t>(stack.count, smallBlock, largestBlock));
    if (added) {
        added->previous = stack.last;
        // This sets both the old block's link and the stack's, so it has to follow the line above,
        // which still needs the old last block.
        last->next = stack.last = AddrOf(added);
    }
    return added;
}

// The first block, with room for one more element in front.
Block* roomAtBottom(ENVPACKET* packet, Stack& stack)
{
    Block* const first = blockAt(stack.first);
    if (first->begin > 0)
        return first;
    Block* const added = newBlock(packet, frameOf(stack), std::clamp<uint32_t>(stack.count, smallBlock, largestBlock));
    if (added) {
        // Empty, but with both positions at the far end, because this block is filled downwards:
        // with a capacity of 25 its first element goes to place 24.
        added->begin = added->end = added->capacity;
        added->next = stack.first;
        first->previous = stack.first = AddrOf(added);
    }
    return added;
}

// Tests nothing: the block must be the last one and have room, as roomAtTop provides it.
void putOnTop(Stack& stack, Block* block, VALUE value)
{
    block->words[block->end++] = value.word;
    stack.count++;
}

// A slot within a block, for reading or overwriting an element where it lies. It holds a bare
// pointer, so it is used up at once and not kept across changes to the stack.
struct Place {
    Block* block;
    uint32_t index;

    VALUE get() const { return {block->words[index]}; }
    void set(VALUE value) { block->words[index] = value.word; }
};

// Of an element that the stack has, counted from the top.
Place find(const Stack& stack, uint32_t index)
{
    const auto size = [](const Block* block) { return uint32_t(block->end - block->begin); };
    // Starts from the nearer end. With blocks of 25, 25 and 10 elements, index 55 isn't below 30
    // and becomes 60 - 55 - 1 = 4 from the bottom, place 4 of the first block. Index 12 stays
    // counted from the top: less the 10 of the last block it is 2, which is place 25 - 2 - 1 = 22
    // of the middle one.
    const bool fromTop = index < stack.count / 2;
    if (!fromTop)
        index = stack.count - index - 1;
    Block* block = blockAt(fromTop ? stack.last : stack.first);
    for (; block && index >= size(block); block = blockAt(fromTop ? block->previous : block->next))
        index -= size(block);
    // Damaged code has written over the links.
    if (!block)
        return {static_cast<Block*>(missingObjectOfHeap()), 0};
    return {block, fromTop ? block->end - index - 1 : block->begin + index};
}

// An element is gone from a block at the end of the chain.
void trim(ENVPACKET* packet, Stack& stack, Block* block)
{
    stack.count--;
    if (block->begin < block->end)
        return;
    // The one remaining block is kept, so that first and last name a block even in an empty stack.
    // Starting again at 0 gives back its whole capacity, including what takeBottom had used up.
    if (stack.first == stack.last) {
        block->begin = block->end = 0;
        return;
    }
    // There are at least two blocks here, so the neighbour exists. Its link back is cleared before
    // the block is freed, or a walk along the chain would run into freed memory.
    if (AddrOf(block) == stack.last) {
        stack.last = block->previous;
        blockAt(stack.last)->next = 0;
    } else {
        stack.first = block->next;
        blockAt(stack.first)->previous = 0;
    }
    VLHeapFree(packet->heap, block);
}

// The stack must not be empty. The value is read before trim, which may free the block it lay in.
VALUE takeTop(ENVPACKET* packet, Stack& stack)
{
    Block* const block = blockAt(stack.last);
    const VALUE value{block->words[--block->end]};
    trim(packet, stack, block);
    return value;
}

VALUE takeBottom(ENVPACKET* packet, Stack& stack)
{
    Block* const block = blockAt(stack.first);
    const VALUE value{block->words[block->begin++]};
    trim(packet, stack, block);
    return value;
}

// Hands on the frame of the stack, not that of the running handler, so that what is made for an
// element belongs where the stack is.
int elementOf(ENVPACKET* packet, const Stack& stack, VALUE* out, VALUE value)
{
    return copyElement(packet, frameOf(stack), out, value);
}

// Adds the value as a single element, whatever it consists of. Taking values apart is the work of
// push, which ends up here for the parts.
int pushOn(ENVPACKET* packet, Stack& stack, VALUE value)
{
    Block* const block = roomAtTop(packet, stack);
    VALUE element = value;  // up to KindColor the word is all there is
    if (!block || (kindOf(value) > KindColor && !elementOf(packet, stack, &element, value)))
        return 0;
    putOnTop(stack, block, element);
    return 1;
}

// From the oldest to the newest, until one fails.
template<class Visit> bool forEach(const Stack& stack, Visit visit)
{
    // The end and the link are read anew at every step, so elements that the visitor adds on the
    // top are visited as well. pushStack has to allow for that.
    for (const Block* block = blockAt(stack.first); block; block = blockAt(block->next))
        for (uint32_t i = block->begin; i < block->end; i++)
            if (!visit(VALUE{block->words[i]}))
                return false;
    return true;
}

template<class Visit> bool forEachFromTop(const Stack& stack, Visit visit)
{
    for (const Block* block = blockAt(stack.last); block; block = blockAt(block->previous))
        for (uint32_t i = block->end; i > block->begin; i--)
            if (!visit(VALUE{block->words[i - 1]}))
                return false;
    return true;
}

// Items of 1 to 16 bytes are written straight into a place from allocateInSection: the length, the
// characters and a closing zero. Others, and short ones for which there is no such place, go
// through newString.
int newItem(ENVPACKET* packet, VALUE* out, std::string_view text)
{
    constexpr size_t shortEnough = 16;
    std::byte* const object = !text.empty() && text.size() <= shortEnough
        ? allocateInSection(heapOf(packet->heap), packet->frame, KindString, uint32_t(lengthWord + text.size() + 1),
                            out)
        : nullptr;
    if (!object)
        return newString(packet, out, text);
    storeNumber<uint16_t>(object, uint16_t(text.size()));
    std::byte* to = object + lengthWord;
    for (const char c : text)
        *to++ = std::byte(c);
    *to = {};
    return 1;
}

// The last item first, so that the first one ends on the top.
int pushItems(ENVPACKET* packet, Stack& stack, VALUE value)
{
    static std::vector<uint16_t> ends;  // kept for its memory
    const std::string_view text = textOf(packet, value);
    // An empty text counts as one empty element, so the stack grows by one. fromString tests for
    // it beforehand, as it wants no element then.
    if (text.empty())
        return pushOn(packet, stack, emptyValue);
    // Must come before the search for items, whose ends are kept as 16-bit offsets.
    if (text.size() > heapObjectLimit)
        return CDBsetPLErr(packet, SeverityNumber, ScriptError::StringTooLong), 0;
    // For "a,bc" the ends are 1 and 4. The loop below first cuts from 1 + 1 to 4, "bc", then from
    // 0 to 1, "a", which so ends on the top. The buffer is shared by all calls, so nothing called
    // from that loop may come back to this function.
    findItemEnds(text, ends);
    // A single item is the whole text, so the value itself is pushed and nothing is cut out.
    if (ends.size() == 1)
        return pushOn(packet, stack, value);
    // newItem takes its frame from the packet. For the rest of this function that is the frame of
    // the stack, where the items belong.
    const Replaced own(packet->frame, frameOf(stack));
    for (size_t i = ends.size(); i-- > 0;) {
        const size_t start = i ? ends[i - 1] + 1u : 0;
        Block* const block = roomAtTop(packet, stack);
        VALUE item;
        // Items pushed before a failure stay on the stack; the caller decides what becomes of
        // them.
        if (!block || !newItem(packet, &item, text.substr(start, ends[i] - start)))
            return 0;
        putOnTop(stack, block, item);
    }
    return 1;
}

// The last number ends on the top, so callers name them backwards: y before x gives a point whose
// x is element 0.
int pushNumbers(ENVPACKET* packet, Stack& stack, std::initializer_list<int32_t> numbers)
{
    for (const int32_t number : numbers) {
        VALUE value;
        ValuenewINTEGER(packet, &value, number);
        if (!pushOn(packet, stack, value))
            return 0;
    }
    return 1;
}

int pushStack(ENVPACKET* packet, Stack& stack, const Stack& other)
{
    // It may be the same one, which grows meanwhile.
    uint32_t left = other.count;
    return forEach(other, [&](VALUE element) {
        // Pushing a stack of 3 onto itself makes 6: the new ones are visited too, but passed over.
        // The answer is still true, since false would mean a failure.
        if (left == 0)
            return true;
        left--;
        return pushOn(packet, stack, element) != 0;
    });
}

int push(ENVPACKET* packet, Stack& stack, VALUE value)
{
    CDatum datum;
    switch (kindOf(value)) {
    case KindConst:
    case KindInteger:
    case KindLitDbl:
    case KindCDbl:
    case KindDouble:
    case KindLong:
    case KindBook:
    case KindLayer:
    case KindGraphic:
        return pushOn(packet, stack, value);
    case KindCPoint:
    case KindPoint:
        VALUEvalue(packet, &datum, value);
        return pushNumbers(packet, stack, {datum.point.y, datum.point.x});
    case KindRect:
        VALUEvalue(packet, &datum, value);
        return pushNumbers(packet, stack, {datum.rect.bottom, datum.rect.right, datum.rect.top, datum.rect.left});
    case KindStack:
        return pushStack(packet, stack, stackOf(packet, value));
    case KindString:
    case KindLitStr:
    case KindCStr:
        return pushItems(packet, stack, value);
    // Everything else is turned into text and pushed by its items. The section keeps the collector
    // from the new text until it has been cut up.
    default: {
        const HeapSection section(packet->heap);
        VALUE text;
        return VALUEtoSTRING(packet, &text, value) && pushItems(packet, stack, text);
    }
    }
}

int toString(ENVPACKET* packet, VALUE* out, VALUE value)
{
    std::string text;
    // A guess of 8 bytes for an element, with the count capped, so that a huge list doesn't
    // reserve more than 128000 bytes beforehand.
    text.reserve(8 * std::min<size_t>(stackOf(packet, value).count, largestBlock));
    const bool done = forEachFromTop(stackOf(packet, value), [&](VALUE element) {
        if (kindOf(element) == KindString) {
            const auto* const object = static_cast<const char*>(HeapValueToPointer(packet->heap, element));
            text.append(object + 2, loadNumber<uint16_t>(object));
        } else if (isNumber(element)) {
            NumberText buffer;
            text += numberText(packet, element, buffer);
        } else if (isString(element)) {
            text += textOf(packet, element);
        } else if (element != emptyValue) {
            VALUE made;
            if (!VALUEtoSTRING(packet, &made, element))
                return false;
            text += textOf(packet, made);
            // The conversion may hand back the element itself, which still belongs to the stack
            // and must not be freed.
            if (made != element)
                VALUEfree(packet, made);
        }
        // A comma follows each element, the last one being dropped at the end. The elements 1,
        // empty and 2 give "1,,2,", then "1,,2".
        text += ',';
        return text.size() <= heapObjectLimit;
    });
    // The walk stops for two reasons. With the text still within the limit a conversion has
    // failed; a text grown too long goes on to newString, whose result then decides.
    if (!done && text.size() <= heapObjectLimit)
        return 0;
    if (!text.empty())
        text.pop_back();
    return newString(packet, out, text);
}

int fromString(ENVPACKET* packet, VALUE* out, VALUE text, uint16_t)
{
    const HeapSection section(packet->heap);
    VALUE made;
    Stack* const stack = newStack(packet, &made, packet->frame, smallBlock);
    // An empty text makes a stack without elements. On failure the result isn't written, and the
    // half-filled stack is left to the collector.
    if (!stack || (!textOf(packet, text).empty() && !pushItems(packet, *stack, text)))
        return 0;
    *out = made;
    return 1;
}

int data(ENVPACKET* packet, CDatum* out, VALUE value)
{
    out->record = inHeap(packet, value);
    return 1;
}

int copy(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE value)
{
    const HeapSection section(packet->heap);
    const Stack& from = stackOf(packet, value);
    VALUE made;
    // One block is enough for up to 16000 elements. Of 40000, the first two blocks take 16000 each
    // and the third the rest.
    Stack* const stack = newStack(packet, &made, frame, from.count ? from.count : smallBlock);
    const auto add = [&](VALUE element) {
        Block* const block = blockAt(stack->last);
        // Plain values go straight into the last block. Those that may need a copy of their own,
        // and those that find the block full, take the way through pushOn.
        if (kindOf(element) > KindColor || block->end == block->capacity)
            return pushOn(packet, *stack, element) != 0;
        putOnTop(*stack, block, element);
        return true;
    };
    // The stack is tested first, because add uses it without asking.
    if (!stack || !forEach(from, add))
        return 0;
    *out = made;
    return 1;
}

int mark(ENVPACKET* packet, VALUE value)
{
    if (!HeapValidateValue(packet->heap, value))
        return 0;
    Stack& stack = stackOf(packet, value);
    // Results are ignored on purpose: an element that can't be marked must not keep the others
    // from being marked.
    forEach(stack, [&](VALUE element) { return VALUEmark(packet, element), true; });
    // Blocks are heap objects of their own, known by nothing but these links. Left unmarked, they
    // would be collected from under a living stack.
    for (Block* block = blockAt(stack.first); block; block = blockAt(block->next))
        HeapMarkFrame(packet->heap, block);
    HeapMarkFrame(packet->heap, &stack);
    return 1;
}

int free(ENVPACKET* packet, VALUE value)
{
    Stack& stack = stackOf(packet, value);
    for (Block* block = blockAt(stack.last); block;) {
        // Read before the block is freed, as its link is gone afterwards. The stack itself goes
        // last, because the chain is found through it.
        Block* const previous = blockAt(block->previous);
        VLHeapFree(packet->heap, block);
        block = previous;
    }
    return VLHeapFree(packet->heap, &stack);
}

// Takes an element out of the stack, which no longer holds it then.
template<VALUE (*take)(ENVPACKET*, Stack&)> int takeOut(ENVPACKET* packet, VALUE stack, VALUE* out)
{
    *out = noValue;
    // The size of what isn't a stack is 0, so such a value ends in the same error and never
    // reaches stackOf.
    if (STACKgetSize(packet, stack) == 0)
        return CDBsetPLErr(packet, SeverityNumber, ScriptError::EmptyStack), 0;
    *out = take(packet, stackOf(packet, stack));
    return 1;
}

}

const Kind stack = {.toString = toString,
                    .fromString = fromString,
                    .data = data,
                    .copy = copy,
                    .validate = validHeapValue,
                    .streamSize = textStreamSize,
                    .load = loadReferences<true>,
                    .store = storeText,
                    .mark = mark,
                    .free = free};

// The new stack holds as many empty elements as asked for. With 0 it has none, but room for 25.
int VALUEnewSTACK(ENVPACKET* packet, VALUE* out, uint16_t count)
{
    const HeapSection section(packet->heap);
    VALUE made;
    Stack* const stack = newStack(packet, &made, packet->frame, count ? count : smallBlock);
    *out = noValue;
    for (uint32_t i = 0; stack && i < count; i++) {
        // Needed although the capacity was given: the first block ends at 16000, so a count of
        // 20000 takes a second one.
        Block* const block = roomAtTop(packet, *stack);
        if (!block)
            return 0;
        putOnTop(*stack, block, emptyValue);
    }
    if (stack)
        *out = made;
    return stack != nullptr;
}

uint32_t STACKgetSize(ENVPACKET* packet, VALUE stack) { return isStack(stack) ? stackOf(packet, stack).count : 0; }

// Answers -1 when no object is found, to tell that from an empty list, and sets no error.
int32_t findListSize(const VALUEHEAP* heap, VALUE list)
{
    const auto* const stack = static_cast<const Stack*>(HeapFindObject(heap, list));
    return stack ? int32_t(stack->count) : -1;
}

[[gnu::flatten]] VALUE findListElement(const VALUEHEAP* heap, VALUE list, uint32_t index)
{
    const auto* const stack = static_cast<const Stack*>(HeapFindObject(heap, list));
    return stack && index < stack->count ? find(*stack, index).get() : emptyValue;
}

// Succeeds while the last block has room, and allocates nothing; on false the caller has to push
// the ordinary way. The word is stored as it is, without the copy that pushOn has made for kinds
// above KindColor.
bool pushQuickly(const VALUEHEAP* heap, VALUE list, VALUE element)
{
    auto* const stack = static_cast<Stack*>(HeapFindObject(heap, list));
    Block* const last = stack ? blockAt(stack->last) : nullptr;
    if (!last || last->end >= last->capacity)
        return false;
    putOnTop(*stack, last, element);
    return true;
}

VALUE popQuickly(const VALUEHEAP* heap, VALUE list)
{
    auto* const stack = static_cast<Stack*>(HeapFindObject(heap, list));
    Block* const last = stack ? blockAt(stack->last) : nullptr;
    // With two elements in the block one remains, so nothing has to be trimmed. Otherwise the
    // empty result sends the caller to the ordinary way, which can free the block.
    if (!last || last->end - last->begin < 2)
        return {};
    stack->count--;
    return {last->words[--last->end]};
}

int STACKelement(ENVPACKET* packet, VALUE* out, VALUE stack, uint32_t index)
{
    *out = noValue;
    if (index >= STACKgetSize(packet, stack))
        return CDBsetPLErr(packet, SeverityNumber, Status::OutOfRange), 0;
    *out = find(stackOf(packet, stack), index).get();
    return 1;
}

int STACKsetElement(ENVPACKET* packet, VALUE stack, uint32_t index, VALUE value)
{
    if (index >= STACKgetSize(packet, stack))
        return CDBsetPLErr(packet, SeverityNumber, Status::OutOfRange), 0;
    VALUE element;
    // The new element is made first, so a failure leaves the old one in place. The old one isn't
    // freed, since variables may share it.
    if (!elementOf(packet, stackOf(packet, stack), &element, value))
        return 0;
    find(stackOf(packet, stack), index).set(element);
    return 1;
}

int STACKpush(ENVPACKET* packet, VALUE stack, VALUE value)
{
    return isStack(stack) && push(packet, stackOf(packet, stack), value);
}

// Unlike STACKpush this adds exactly one element: a text with commas stays whole, and a list
// becomes an element of the list.
int STACKpushOne(ENVPACKET* packet, VALUE stack, VALUE value)
{
    return isStack(stack) && pushOn(packet, stackOf(packet, stack), value);
}

int STACKpushFront(ENVPACKET* packet, VALUE stack, VALUE value)
{
    if (!isStack(stack))
        return 0;
    // On the top first, where their kind tells how many there are, then down.
    Stack& list = stackOf(packet, stack);
    const uint32_t before = list.count;
    bool done = push(packet, list, value);
    // The new elements move from the top to the bottom one by one and keep their order: "a,b"
    // pushed before x, y gives a, b, x, y and then x, y, a, b. An empty list is in order already.
    // Moving its sole element would also make trim set begin to 0, with no place left below it.
    for (uint32_t left = list.count - before; done && before > 0 && left > 0; left--) {
        // Room is found before the element is taken, so that a failure here doesn't lose it.
        Block* const block = roomAtBottom(packet, list);
        done = block != nullptr;
        if (done) {
            const VALUE element = takeTop(packet, list);
            block->words[--block->begin] = element.word;
            list.count++;
        }
    }
    while (!done && list.count > before)
        takeTop(packet, list);
    return done;
}

int STACKpop(ENVPACKET* packet, VALUE stack, VALUE* out) { return takeOut<takeTop>(packet, stack, out); }

int STACKslip(ENVPACKET* packet, VALUE stack, VALUE* out) { return takeOut<takeBottom>(packet, stack, out); }

int STACKfree(ENVPACKET* packet, VALUE stack) { return isStack(stack) ? free(packet, stack) : 0; }

int VALUEstackFromIntegerArray(ENVPACKET* packet, VALUE* out, const void* array, uint16_t count, uint16_t size,
                               int isSigned)
{
    *out = count ? noValue : emptyValue;
    // No entries give the empty value, not a list without elements, and count as success.
    if (count == 0)
        return 1;
    if (!array || (size != 1 && size != 4))
        return 0;
    const HeapSection section(packet->heap);
    VALUE made;
    Stack* const stack = newStack(packet, &made, packet->frame, count);
    if (!stack)
        return 0;
    // From the last entry to the first, so that entry 0 becomes element 0, on the top.
    for (uint32_t i = count; i-- > 0;) {
        const auto* const entry = static_cast<const std::byte*>(array) + i * size;
        // 64 bits hold every case: the byte 0xFF is -1 or 255, and four of them are -1 or
        // 4294967295. That last number doesn't fit a 32-bit integer and becomes a double below.
        const int64_t number = size == 4
            ? (isSigned ? int64_t{loadNumber<int32_t>(entry)} : loadNumber<uint32_t>(entry))
            : (isSigned ? int64_t{loadNumber<int8_t>(entry)} : loadNumber<uint8_t>(entry));
        Block* const block = roomAtTop(packet, *stack);
        VALUE element;
        if (!block
            || !orHeapError(packet,
                            number <= INT32_MAX ? VALUEnewLONG(packet, &element, int32_t(number))
                                                : VALUEnewDOUBLE(packet, &element, double(number))))
            return 0;
        putOnTop(*stack, block, element);
    }
    *out = made;
    return 1;
}

int VALUEstackToIntegerArray(ENVPACKET* packet, VALUE stack, void* array, uint16_t size, int isSigned,
                             uint16_t capacity)
{
    if (stack == noValue || stack == emptyValue)
        return 1;
    if (!isStack(stack))
        return internalError(1837), 0;
    if (size != 1 && size != 4)
        return internalError(1889), 0;
    // Reported, but not the end: the elements from the top are still written, as many as the
    // capacity allows.
    if (STACKgetSize(packet, stack) > capacity)
        internalError(1848);
    auto* entry = static_cast<std::byte*>(array);
    uint32_t left = capacity;
    return forEachFromTop(stackOf(packet, stack), [&](VALUE element) {
        if (left == 0)
            return true;
        left--;
        CDatum datum;
        // Unsigned 32-bit numbers are fetched as doubles, since they go beyond what a long holds.
        // Entries written before a failed conversion stay in the array.
        if (!VALUEasC(packet, size == 4 && !isSigned ? KindDouble : KindLong, &datum, element))
            return false;
        if (size == 1)
            storeNumber<uint8_t>(entry, uint8_t(datum.number));
        else
            storeNumber<uint32_t>(
                entry, isSigned ? uint32_t(datum.number) : uint32_t(int64_t(std::fmod(datum.real, 4294967296.0))));
        entry += size;
        return true;
    });
}

}
