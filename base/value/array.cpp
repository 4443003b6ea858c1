// Arrays.
//
// Elements lie in rows: blocks of 8 KB, and the list of their addresses. A fixed
// array is one row, the last index varying fastest, and so is a dynamic one with
// one dimension. Other dynamic arrays have levels: rows of addresses of rows,
// each as long as the largest index written there.

#include "base/value/arraylayout.h"

#include "base/value/keywords.h"
#include "base/value/simple.h"
#include "generated/scripterror.h"

#include <bit>
#include <cstring>

namespace base {
namespace {

// Makes, reads, writes, copies, marks and frees arrays of VALUEs or raw numbers. The head, the
// rows and their blocks are separate heap objects linked by address, so marking and freeing walk
// them through forEachRow, and copying through copyRow. An access first tries findArrayElement;
// what that can't answer goes to reach, which descends from the root slot level by level and calls
// grow where a write needs a row. In a row, room says which blocks exist and count which elements
// are initialised; in a dynamic array the head's sizes follow only after both. Where grow may
// allocate here, its caller holds a HeapSection.
constexpr uint32_t rowHeader = sizeof(ARRAYROW) - sizeof(Addr32);
// The list of block addresses must itself fit into one heap object. This also bounds a row: grow
// refuses more than mostBlocks times 8192 bytes.
constexpr uint32_t mostBlocks = (heapObjectLimit - rowHeader) / sizeof(Addr32);

// Takes whatever the value names for an array head, so callers compare kindOf first or already
// have an element from findArrayElement.
ARRAYHEAD& headOf(ENVPACKET* packet, VALUE array) { return *reinterpret_cast<ARRAYHEAD*>(inHeap(packet, array)); }

void* allocate(const Array& array, uint32_t size)
{
    // Rows and blocks are objects of KindNone that no VALUE names. Only the addresses in the array
    // lead to them, which is why mark has to mark each one.
    void* const data = VLHeapAlloc(array.packet->heap, array.frame, KindNone, size);
    // The heap's error is passed on here, so callers only have to return their failure.
    if (!data)
        CDBsetPLErr(array.packet, SeverityNumber, array.packet->heap->lastError);
    return data;
}

// Makes the row that this place names list so many blocks.
ARRAYROW* listBlocks(const Array& array, std::byte* slot, uint32_t count)
{
    // A slot holds 0 until its row is made; the slot is either the head's row field or an entry in
    // a row one level up.
    ARRAYROW* const old = rowAt(loadNumber<Addr32>(slot));
    if (old && old->listed >= count)
        return old;
    if (count > mostBlocks)
        return CDBsetPLErr(array.packet, SeverityNumber, ScriptError::NoMemory), nullptr;
    // At least doubling keeps the list from being copied for each new block: with 3 listed and 4
    // wanted, the new list has 6.
    if (old)
        count = std::min(std::max(count, 2u * old->listed), mostBlocks);
    auto* const row = static_cast<ARRAYROW*>(allocate(array, rowHeader + count * uint32_t{sizeof(Addr32)}));
    if (!row)
        return nullptr;
    row->count = row->room = 0;
    if (old) {
        // Only the list moves, with count and room in front of it; the blocks stay where they are.
        // Pointers to the old row are dead after this, so callers go on with the returned row or
        // load the slot again.
        std::memcpy(row, old, rowHeader + old->listed * sizeof(Addr32));
        VLHeapFree(array.packet->heap, old);
    }
    // Set after the copy, which brings the old and smaller number along.
    row->listed = uint16_t(count);
    storeNumber<Addr32>(slot, AddrOf(row));
    return row;
}

}

// These types are raw numbers even when they are as wide as a VALUE. The width alone would make
// the collector follow a plain number as if it were a reference.
bool areValues(uint16_t type, uint32_t elementSize)
{
    switch (type) {
    case KindColor:
    case KindLong:
    case KindPoint:
    case KindRgbColor:
    case TypeCode::Long:
    case TypeCode::Dword:
    case TypeCode::PositiveLong:
        return false;
    default:
        return elementSize == sizeof(VALUE);
    }
}

VALUE newArray(ENVPACKET* packet, uint16_t frame, uint16_t type, uint32_t elementSize, bool dynamic,
               std::span<const uint16_t> sizes)
{
    VALUE made;
    // ARRAYHEAD already has room for one size, so sizes must not be empty; three dimensions add 4
    // bytes.
    const auto size = uint32_t(sizeof(ARRAYHEAD) + (sizes.size() - 1) * sizeof(uint16_t));
    auto* const head = static_cast<ARRAYHEAD*>(newObject(packet, &made, frame, KindArray, size));
    if (!head)
        return noValue;
    head->row = 0;
    head->dimensions = uint8_t(sizes.size());
    // Nonzero means that one row holds all elements. A dynamic array with two dimensions gets 0
    // here, and levels() then answers 2.
    head->plainDimensions = !dynamic || sizes.size() == 1 ? head->dimensions : 0;
    head->shift = uint8_t(std::countr_zero(elementSize));
    head->dynamic = dynamic;
    head->valueElements = areValues(type, elementSize);
    head->type = type;
    // A dynamic array starts with sizes of 0, so findArrayElement turns down every index before it
    // follows the row address, which is still 0.
    for (size_t i = 0; i < sizes.size(); i++)
        head->sizes[i] = dynamic ? 0 : sizes[i];
    return made;
}

uint64_t product(std::span<const uint16_t> sizes)
{
    uint64_t total = 1;
    // Capping at 2^32 after each step keeps the next product below 2^48, so 64 bits can't
    // overflow. A size of 0 still makes the result 0, even after the cap was reached.
    for (const uint16_t size : sizes)
        total = std::min<uint64_t>(total * size, uint64_t{1} << 32);
    return total;
}

// Adds blocks up to the needed bytes, then blanks the elements from the old count to the new one.
// It never shrinks: a smaller count changes nothing. When memory runs out midway, room covers just
// the blocks that were made and count is still the old one, so the array can be used and freed as
// before.
bool grow(const Array& array, std::byte* slot, uint32_t count, uint32_t level)
{
    const uint8_t shift = array.shift(level);
    const uint64_t needed = uint64_t{count} << shift;
    if (needed > uint64_t{mostBlocks} * arrayBlockBytes)
        return CDBsetPLErr(array.packet, SeverityNumber, ScriptError::NoMemory), false;
    ARRAYROW* row = rowAt(loadNumber<Addr32>(slot));
    if (!row || needed > row->room) {
        // A row that grows will grow again, so it gets more than it needs.
        const uint32_t room = row ? row->room : 0;
        // The first allocation is exact, so a fixed array wastes nothing. Later ones grow within
        // the first block: with 4-byte elements, 1 element takes 4 bytes, the second raises that
        // to 40, the eleventh to 112, up to 8192.
        const uint32_t wanted = room == 0 || needed > arrayBlockBytes
            ? uint32_t(needed)
            : std::min(std::max(uint32_t(needed), 2 * room + 32), arrayBlockBytes);
        // Even a row for no elements gets a list of one block, so that it exists and has an
        // address.
        row = listBlocks(array, slot, std::max((wanted + arrayBlockBytes - 1) / arrayBlockBytes, 1u));
        // Each turn adds one block or replaces a short last one, and room is updated only when the
        // block is in the list.
        while (row && row->room < wanted) {
            // A nonzero used means that the last block is short and must be replaced by a larger
            // one, since place() counts on all blocks before the last being full.
            const uint32_t number = row->room / arrayBlockBytes, used = row->room % arrayBlockBytes;
            // Behind the first block only whole ones, unless the size is final.
            const uint32_t size =
                room && number ? arrayBlockBytes : std::min(wanted - number * arrayBlockBytes, arrayBlockBytes);
            void* const block = allocate(array, size);
            if (!block)
                return false;
            if (used) {
                void* const small = PtrOf(row->blocks[number]);
                std::memcpy(block, small, used);
                VLHeapFree(array.packet->heap, small);
            }
            row->blocks[number] = AddrOf(block);
            row->room = number * arrayBlockBytes + size;
        }
        if (!row)
            return false;
    }
    // In a level of addresses the blank is 0, which stands for a row that isn't there; for VALUE
    // elements it is emptyValue.
    const uint32_t blank = array.blank(level);
    // Bytes between count and room are left as the heap gave them. They are blanked only when
    // count passes over them, so nothing may read beyond count.
    forEachPiece(row, row->count, count, shift, [&](std::byte* elements, uint32_t n) {
        if (blank == 0)
            std::memset(elements, 0, size_t{n} << shift);
        else
            for (uint32_t i = 0; i < n; i++)
                storeNumber<uint32_t>(elements + i * sizeof blank, blank);
    });
    row->count = std::max<uint32_t>(row->count, count);
    return true;
}

namespace {

// Visits a row behind those that it names.
template<class Visit> void forEachRow(const Array& array, Addr32 address, uint32_t level, Visit& visit)
{
    // Address 0 ends the walk: it is an array without elements, or a gap where no index was
    // written.
    ARRAYROW* const row = rowAt(address);
    if (!row)
        return;
    if (!array.isLast(level))
        forEachPiece(row, 0, row->count, levelShift, [&](std::byte* elements, uint32_t n) {
            for (uint32_t i = 0; i < n; i++)
                forEachRow(array, loadNumber<Addr32>(elements + i * sizeof(Addr32)), level + 1, visit);
        });
    // The rows below come first because their addresses are in this row's blocks, which the
    // visitor may free.
    visit(row, level);
}

void freeRows(const Array& array)
{
    VALUEHEAP* const heap = array.packet->heap;
    auto visit = [&](ARRAYROW* row, uint32_t) {
        // Counts blocks by room, not by listed, since the list may have entries that were never
        // filled. A short last block is included: a room of 10000 gives two turns.
        for (uint32_t i = 0; i * arrayBlockBytes < row->room; i++)
            VLHeapFree(heap, PtrOf(row->blocks[i]));
        VLHeapFree(heap, row);
    };
    forEachRow(array, array.head.row, 0, visit);
    // Without this the head would still name freed rows when ValueArrayChkDims goes on using the
    // array.
    array.head.row = 0;
}

// Elements share texts with variables of their frame, so they are left to the collector.
int free(ENVPACKET* packet, VALUE value)
{
    const Array array(packet, value);
    freeRows(array);
    return VLHeapFree(packet->heap, &array.head);
}

int mark(ENVPACKET* packet, VALUE value)
{
    // A value that the heap doesn't accept is not followed; 0 tells the caller that nothing was
    // marked.
    if (!HeapValidateValue(packet->heap, value))
        return 0;
    const Array array(packet, value);
    auto visit = [&](ARRAYROW* row, uint32_t level) {
        // Only the last level has elements that may refer to other objects. Raw numbers and
        // addresses of rows must not be taken for VALUEs.
        if (array.isLast(level) && array.head.valueElements)
            forEachPiece(row, 0, row->count, array.head.shift, [&](std::byte* elements, uint32_t n) {
                for (uint32_t i = 0; i < n; i++)
                    if (const VALUE element{loadNumber<uint32_t>(elements + i * sizeof(VALUE))}; !isImmediate(element))
                        VALUEmark(packet, element);
            });
        for (uint32_t i = 0; i * arrayBlockBytes < row->room; i++)
            HeapMarkFrame(packet->heap, PtrOf(row->blocks[i]));
        HeapMarkFrame(packet->heap, row);
    };
    forEachRow(array, array.head.row, 0, visit);
    HeapMarkFrame(packet->heap, &array.head);
    return 1;
}

// Gives the copy a row of the same count, then fills it, calling itself for each row below. On
// failure the entries not yet reached are blank from grow, so the unfinished copy can still be
// freed by the same walk.
bool copyRow(const Array& from, const Array& to, Addr32 source, std::byte* slot, uint32_t level)
{
    const ARRAYROW* const row = rowAt(source);
    if (!row)
        return true;
    if (!grow(to, slot, row->count, level))
        return false;
    const ARRAYROW* const copy = rowAt(loadNumber<Addr32>(slot));
    const uint8_t shift = from.shift(level);
    uint32_t done = 0;
    bool good = true;
    forEachPiece(row, 0, row->count, shift, [&](const std::byte* elements, uint32_t n) {
        // Both rows break into blocks at the same element numbers, so the run that lies side by
        // side in the source does so in the copy too.
        std::byte* const target = place(copy, done, shift);
        done += n;
        if (from.isLast(level) && !from.head.valueElements) {
            std::memcpy(target, elements, size_t{n} << shift);
            return;
        }
        for (uint32_t i = 0; i < n && good; i++) {
            const uint32_t word = loadNumber<uint32_t>(elements + i * sizeof word);
            if (from.isLast(level)) {
                VALUE element;
                good = copyElement(to.packet, to.frame, &element, {word});
                if (good)
                    storeNumber<uint32_t>(target + i * sizeof word, element.word);
            } else {
                // The slot inside the copy stays put during the call: its row already has its full
                // count, and the call only makes rows further down.
                good = copyRow(from, to, word, target + i * sizeof word, level + 1);
            }
        }
    });
    return good;
}

int copy(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE value)
{
    const HeapSection section(packet->heap);
    const Array from(packet, value);
    std::vector<uint16_t> sizes(from.head.sizes, from.head.sizes + from.head.dimensions);
    const VALUE made = newArray(packet, frame, from.head.type, 1u << from.head.shift, from.head.dynamic, sizes);
    if (made == noValue)
        return 0;
    const Array to(packet, made);
    if (!copyRow(from, to, from.head.row, to.root(), 0)) {
        free(packet, made);
        return 0;
    }
    // newArray set the sizes of a dynamic array to 0. They are restored only now that the rows
    // exist, because findArrayElement trusts them without looking at the row's count.
    std::copy(sizes.begin(), sizes.end(), to.head.sizes);
    *out = made;
    return 1;
}

int toString(ENVPACKET* packet, VALUE*, VALUE)
{
    return CDBsetPLErr(packet, SeverityNumber, ScriptError::NotForArrays), 0;
}

int fromString(ENVPACKET* packet, VALUE*, VALUE text, uint16_t)
{
    return CDBsetPLErr(packet, SeverityValue, ScriptError::NotAnArray, text), 0;
}

int data(ENVPACKET* packet, CDatum* out, VALUE value)
{
    out->record = inHeap(packet, value);
    return 1;
}

// Access

int refuse(ENVPACKET* packet, ScriptError error) { return CDBsetPLErr(packet, SeverityNumber, error), 0; }

int refuseValue(ENVPACKET* packet, VALUE value)
{
    return CDBsetPLErr(packet, SeverityValue, ScriptError::NotAnArray, value), 0;
}

// Whether reach may extend a dynamic array: reading leaves it as it is, writing makes the rows on
// the way.
enum class Missing { Leave, Make };

// An element, or none without an error: what a dynamic array has where nobody has written.
struct Found {
    std::byte* element = nullptr;
    bool good = true;
};

// Finds an element in any array, with errors reported. The low byte of indexCount is the number of
// indexes; arrayElementMustExist lies above it and matters only for Missing::Leave.
Found reach(ENVPACKET* packet, VALUE value, uint16_t indexCount, const uint16_t* indexes, Missing missing)
{
    // The refusing functions answer 0, so the comparison gives false for good.
    if (kindOf(value) != KindArray)
        return {nullptr, refuseValue(packet, value) != 0};
    ARRAYHEAD& head = headOf(packet, value);
    const auto count = uint8_t(indexCount);
    if (count != head.dimensions)
        return {nullptr, refuse(packet, ScriptError::ArrayDoesNotMatch) != 0};
    const Array array(packet, value);
    if (!head.dynamic) {
        uint32_t number = 0;
        for (uint32_t i = 0; i < count; i++) {
            if (indexes[i] == 0 || indexes[i] > head.sizes[i])
                return {nullptr, refuse(packet, ScriptError::IndexOutOfRange) != 0};
            // The last index varies fastest: with sizes 3 and 4, indexes 2 and 3 give 1, then 1 *
            // 4 + 2 = 6.
            number = number * head.sizes[i] + indexes[i] - 1;
        }
        return {place(rowAt(head.row), number, head.shift)};
    }
    // All indexes are checked before the descent, so that a 0 in a later one can't leave rows made
    // for the earlier ones.
    if (std::find(indexes, indexes + count, 0) != indexes + count)
        return {nullptr, refuse(packet, ScriptError::IndexOutOfRange) != 0};
    std::byte* element = array.root();
    for (uint32_t level = 0; level < count; level++) {
        const ARRAYROW* row = rowAt(loadNumber<Addr32>(element));
        if (!row || indexes[level] > row->count) {
            // Without the flag a gap is a good answer with no element. The error is set only when
            // the flag is there, because || stops before refuse otherwise.
            if (missing == Missing::Leave)
                return {nullptr,
                        !(indexCount & arrayElementMustExist) || refuse(packet, ScriptError::IndexOutOfRange) != 0};
            const HeapSection section(packet->heap);
            if (!grow(array, element, indexes[level], level))
                return {nullptr, false};
            // grow may have replaced the row by one with a longer list, so its address is read
            // again. The slot itself hasn't moved, as it lies in the head or in a block of the
            // level above.
            row = rowAt(loadNumber<Addr32>(element));
            // The largest index at this level in any row, not the length of this one: rows of the
            // same level can differ.
            head.sizes[level] = std::max<uint16_t>(head.sizes[level], indexes[level]);
        }
        element = place(row, indexes[level] - 1u, array.shift(level));
    }
    return {element};
}

// An element that can be read and written where it is, if it is a VALUE.
std::byte* findValue(ENVPACKET* packet, VALUE array, uint16_t indexCount, const uint16_t* indexes)
{
    // The cast drops arrayElementMustExist, which would never match the number of dimensions. Null
    // is no error yet; callers go on to reach for that.
    std::byte* const element = findArrayElement(packet, array, sizeof(VALUE), uint8_t(indexCount), indexes);
    return element && headOf(packet, array).valueElements ? element : nullptr;
}

// Lists and arrays are copied, so that a change of the copy doesn't reach the element.
int giveElement(ENVPACKET* packet, VALUE* out, const std::byte* element)
{
    const VALUE value = element ? VALUE{loadNumber<uint32_t>(element)} : emptyValue;
    if (isImmediate(value)) {
        *out = value;
        return 1;
    }
    VALUE copy;
    // The copy belongs to the running frame, not to the array's. The caller's variable is written
    // only if it succeeds.
    const int done = copyElement(packet, packet->frame, &copy, value);
    if (done)
        *out = copy;
    return done;
}

// What becomes an element of an array in that frame.
int takeElement(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE value)
{
    const KIND kind = kindOf(value);
    if (kind != KindCdbBook && kind != KindCdbLayer && kind != KindCdbGraphic)
        return copyElement(packet, frame, out, value);
    if (HeapFindCDBValue(packet->heap, frame, value, out))
        return 1;
    return refuse(packet, ScriptError::NoMemory);
}

}

// Converting an array to or from text always ends in an error; the other entries do real work.
const Kind array = {.toString = toString,
                    .fromString = fromString,
                    .data = data,
                    .copy = copy,
                    .validate = validHeapValue,
                    .streamSize = arrayStreamSize,
                    .load = loadArray,
                    .store = storeArray,
                    .mark = mark,
                    .free = free};

int VALUEnewArray(ENVPACKET* packet, VALUE* out, uint16_t type, uint16_t elementSize, uint16_t dimensions,
                  const uint16_t* sizes)
{
    *out = noValue;
    // newArray depends on these checks: at least one dimension, a count that fits in 8 bits, and
    // an element size whose logarithm is exact. A size of 0 fails has_single_bit.
    if (dimensions == 0 || dimensions > mostDimensions || !std::has_single_bit(elementSize) || elementSize > 16)
        return refuse(packet, ScriptError::ArrayDoesNotMatch);
    const std::vector<uint16_t> given =
        sizes ? std::vector(sizes, sizes + dimensions) : std::vector<uint16_t>(dimensions);
    const uint64_t count = product(given);
    if (count > UINT32_MAX)
        return refuse(packet, ScriptError::NoMemory);
    const HeapSection section(packet->heap);
    // One size of 0 is enough to make the whole array dynamic: sizes 3 and 0 give two dimensions
    // that both start empty.
    const VALUE made = newArray(packet, packet->frame, type, elementSize, count == 0, given);
    if (made == noValue)
        return 0;
    // A fixed array gets all its elements at once, since reach and findArrayElement use its row
    // without asking whether it exists.
    if (const Array array(packet, made); count && !grow(array, array.root(), uint32_t(count), 0))
        return free(packet, made), 0;
    *out = made;
    return 1;
}

int ValueArrayInfo(ENVPACKET* packet, VALUE array, ArrayInfo* out)
{
    if (kindOf(array) != KindArray)
        return refuseValue(packet, array);
    const ARRAYHEAD& head = headOf(packet, array);
    *out = {head.dynamic, head.valueElements, head.type, uint16_t(1 << head.shift),
            std::vector<uint16_t>(head.sizes, head.sizes + head.dimensions)};
    return 1;
}

int ValueArrayChkDims(ENVPACKET* packet, VALUE array, int16_t type, uint16_t dimensions, const uint16_t* sizes)
{
    constexpr int16_t anyType = -1, clears = -2;
    if (kindOf(array) != KindArray)
        return refuseValue(packet, array);
    ARRAYHEAD& head = headOf(packet, array);
    if (type == clears) {
        const Array whole(packet, array);
        if (!head.dynamic) {
            ARRAYROW* const row = rowAt(head.row);
            const uint32_t count = row->count;
            // With count at 0, grow sees every element as new and blanks it again. The blocks are
            // there already, so this allocates nothing.
            row->count = 0;
            return grow(whole, whole.root(), count, 0);
        }
        freeRows(whole);
        // The sizes must go with the rows; otherwise findArrayElement would accept an old index
        // and follow row address 0.
        std::fill_n(head.sizes, head.dimensions, uint16_t{0});
        return 1;
    }
    bool good = dimensions == head.dimensions && (type == anyType || type == head.type);
    // A size of 0 in the request fits any size. Dynamic arrays aren't compared, since their sizes
    // change with use.
    if (type != anyType && !head.dynamic)
        for (uint32_t i = 0; good && sizes && i < dimensions; i++)
            good = sizes[i] == 0 || sizes[i] == head.sizes[i];
    return good || refuse(packet, ScriptError::ArrayDoesNotMatch);
}

int ValueArrayGet(ENVPACKET* packet, void* out, VALUE array, uint16_t indexCount, const uint16_t* indexes)
{
    if (const std::byte* const element = findValue(packet, array, indexCount, indexes))
        return giveElement(packet, static_cast<VALUE*>(out), element);
    const Found found = reach(packet, array, indexCount, indexes, Missing::Leave);
    if (!found.good)
        return 0;
    const ARRAYHEAD& head = headOf(packet, array);
    if (head.valueElements)
        return giveElement(packet, static_cast<VALUE*>(out), found.element);
    // For raw elements out must have room for the full element size, up to 16 bytes.
    const size_t size = size_t{1} << head.shift;
    if (found.element) {
        std::memcpy(out, found.element, size);
    } else {
        std::memset(out, 0, size);
        if (size == 16)
            storeNumber<uint32_t>(out, 1);  // the whole number 0
    }
    return 1;
}

int ValueArrayGetValue(ENVPACKET* packet, VALUE* out, VALUE array, uint16_t indexCount, const uint16_t* indexes)
{
    // Large enough for the widest element that VALUEnewArray allows.
    alignas(8) std::byte raw[16];
    if (const std::byte* const element = findValue(packet, array, indexCount, indexes))
        return giveElement(packet, out, element);
    if (kindOf(array) == KindArray && headOf(packet, array).valueElements)
        return ValueArrayGet(packet, out, array, indexCount, indexes);
    // This also turns away what is no array, so the head can be read below.
    if (!ValueArrayGet(packet, raw, array, indexCount, indexes))
        return 0;
    switch (headOf(packet, array).type) {
    case KindColor:
        return VALUEnewCOLOR(packet, out, loadNumber<COLORREF>(raw), 0);
    case KindRgbColor:
        return VALUEnewCOLOR(packet, out, loadNumber<COLORREF>(raw), 1);
    case KindPoint:
        return VALUEnewPOINT(packet, out, loadNumber<int16_t>(raw), loadNumber<int16_t>(raw + 2));
    case KindLong:
    case TypeCode::Long:
    case TypeCode::PositiveLong:
        return orHeapError(packet, VALUEnewFromLong(packet, out, loadNumber<int32_t>(raw)));
    case TypeCode::Int:
        return ValuenewINTEGER(packet, out, loadNumber<int16_t>(raw));
    case TypeCode::Word:
        return ValuenewINTEGER(packet, out, loadNumber<uint16_t>(raw));
    case TypeCode::Dword:
        // Goes through a double because the upper half of the range, such as 4000000000, doesn't
        // fit into a signed 32-bit number.
        return orHeapError(packet, VALUEnewFromDouble(packet, out, loadNumber<uint32_t>(raw)));
    case KindDouble:
        return orHeapError(packet, VALUEnewFromDouble(packet, out, loadNumber<double>(raw)));
    case TypeCode::Real:
        return orHeapError(
            packet,
            loadNumber<uint32_t>(raw)
                ? VALUEnewFromLong(packet, out, loadNumber<int32_t>(raw + offsetof(CDatum, either.integer)))
                : VALUEnewFromDouble(packet, out, loadNumber<double>(raw + offsetof(CDatum, either.real))));
    case TypeCode::Logical:
        *out = makeKeyword(TypeCode::Logical, loadNumber<uint16_t>(raw) != 0);
        return 1;
    default:
        *out = emptyValue;
        return 1;
    }
}

// Immediate VALUEs and raw numbers are stored directly; other VALUEs are copied first. A replaced
// element isn't freed here, but left to the collector.
int ValueArraySet(ENVPACKET* packet, VALUE array, uint16_t indexCount, const uint16_t* indexes, const void* element)
{
    std::byte* const quick = findValue(packet, array, indexCount, indexes);
    const bool values = quick || (kindOf(array) == KindArray && headOf(packet, array).valueElements);
    // Raw elements get noValue as a stand-by, which takes them through the immediate branch below,
    // where their bytes are copied from element.
    const VALUE value = values ? VALUE{loadNumber<uint32_t>(element)} : noValue;
    if (quick && isImmediate(value)) {
        storeNumber<uint32_t>(quick, value.word);
        return 1;
    }
    if (isImmediate(value)) {
        const Found found = reach(packet, array, indexCount, indexes, Missing::Make);
        if (!found.good)
            return 0;
        if (values)
            storeNumber<uint32_t>(found.element, value.word);
        else
            std::memcpy(found.element, element, size_t{1} << headOf(packet, array).shift);
        return 1;
    }
    const HeapSection section(packet->heap);
    VALUE copy;
    // The copy comes before the place is sought, so a failed copy leaves the array without new
    // rows, and no element pointer has to last through the allocations.
    if (!takeElement(packet, HeapValueToFrame(packet->heap, array), &copy, value))
        return 0;
    const Found found = reach(packet, array, indexCount, indexes, Missing::Make);
    if (found.good)
        storeNumber<uint32_t>(found.element, copy.word);
    return found.good;
}

}
