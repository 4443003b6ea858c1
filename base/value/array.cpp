// Arrays.
//
// Elements lie in rows: blocks of 8 KB, and the list of their addresses. A fixed
// array is one row, the last index varying fastest, and so is a dynamic one with
// one dimension. Other dynamic arrays have levels: rows of addresses of rows,
// each as long as the largest index written there.
//
// Books keep the blocks of all levels as rings. Loading takes nothing on trust:
// each thing must lie behind the one before it and in front of the next, so that
// a damaged link can neither lead out of the data nor in a circle.

#include "base/value/array.h"

#include "base/value/inner/keywords.h"
#include "base/value/inner/kinds.h"
#include "base/value/simple.h"
#include "common/records.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace value {

namespace {

enum : uint16_t { RealType = 40, IntType = 41, WordType = 42, LongType = 44, DwordType = 45, PlusLongType = 46, LogicalType = 128 };

constexpr uint16_t mostDimensions = 255;
constexpr uint32_t rowHeader = sizeof(ARRAYROW) - sizeof(Addr32);
constexpr uint32_t mostBlocks = (heapObjectLimit - rowHeader) / sizeof(Addr32);
constexpr uint8_t levelShift = 2;           // an address

ARRAYHEAD& headOf(ENVPACKET* packet, VALUE array) { return *reinterpret_cast<ARRAYHEAD*>(inHeap(packet, array)); }
ARRAYROW* rowAt(Addr32 address) { return static_cast<ARRAYROW*>(PtrOf(address)); }

bool areValues(uint16_t type, uint32_t elementSize)
{
    switch (type) {
    case KindColor: case KindLong: case KindPoint: case KindRgbColor: case LongType: case DwordType: case PlusLongType:
        return false;
    default:
        return elementSize == sizeof(VALUE);
    }
}

// An array while it is worked on.
struct Array {
    ENVPACKET* packet;
    uint16_t frame;
    ARRAYHEAD& head;

    Array(ENVPACKET* packet, VALUE value)
        : packet(packet), frame(HeapValueToFrame(packet->heap, value)), head(headOf(packet, value)) {}

    uint32_t levels() const { return head.plainDimensions ? 1 : head.dimensions; }
    bool isLast(uint32_t level) const { return level + 1 == levels(); }
    uint8_t shift(uint32_t level) const { return isLast(level) ? head.shift : levelShift; }
    // Elements that nobody has written yet.
    uint32_t blank(uint32_t level) const { return isLast(level) && head.valueElements ? emptyValue.word : 0; }
    std::byte* root() const { return reinterpret_cast<std::byte*>(&head.row); }
};

std::byte* place(const ARRAYROW* row, uint32_t index, uint8_t shift)
{
    const uint32_t at = index << shift;
    return static_cast<std::byte*>(PtrOf(row->blocks[at / arrayBlockBytes])) + at % arrayBlockBytes;
}

// The elements from one number to another, as far as they lie side by side each time.
template<class Visit> void forEachPiece(const ARRAYROW* row, uint32_t from, uint32_t to, uint8_t shift, Visit visit)
{
    while (from < to) {
        const uint32_t inBlock = arrayBlockBytes >> shift;
        const uint32_t count = std::min(to - from, inBlock - from % inBlock);
        visit(place(row, from, shift), count);
        from += count;
    }
}

void* allocate(const Array& array, uint32_t size)
{
    void* const data = VLHeapAlloc(array.packet->heap, array.frame, KindNone, size);
    if (!data)
        CDBsetPLErr(array.packet, SeverityNumber, array.packet->heap->lastError);
    return data;
}

// Makes the row that this place names list so many blocks.
ARRAYROW* listBlocks(const Array& array, std::byte* slot, uint32_t count)
{
    ARRAYROW* const old = rowAt(loadNumber<Addr32>(slot));
    if (old && old->listed >= count)
        return old;
    if (count > mostBlocks)
        return CDBsetPLErr(array.packet, SeverityNumber, 8058), nullptr;
    if (old)
        count = std::min(std::max(count, 2u * old->listed), mostBlocks);
    auto* const row = static_cast<ARRAYROW*>(allocate(array, rowHeader + count * uint32_t{sizeof(Addr32)}));
    if (!row)
        return nullptr;
    row->count = row->room = 0;
    if (old) {
        std::memcpy(row, old, rowHeader + old->listed * sizeof(Addr32));
        VLHeapFree(array.packet->heap, old);
    }
    row->listed = uint16_t(count);
    storeNumber<Addr32>(slot, AddrOf(row));
    return row;
}

// Gives the row at this place so many elements. A row that grows once will grow again.
bool grow(const Array& array, std::byte* slot, uint32_t count, uint32_t level)
{
    const uint8_t shift = array.shift(level);
    const uint64_t needed = uint64_t{count} << shift;
    if (needed > uint64_t{mostBlocks} * arrayBlockBytes)
        return CDBsetPLErr(array.packet, SeverityNumber, 8058), false;
    ARRAYROW* row = rowAt(loadNumber<Addr32>(slot));
    if (!row || needed > row->room) {
        const uint32_t room = row ? row->room : 0;
        const uint32_t wanted = room == 0 || needed > arrayBlockBytes ? uint32_t(needed)
                              : std::min(std::max(uint32_t(needed), 2 * room + 32), arrayBlockBytes);
        row = listBlocks(array, slot, std::max((wanted + arrayBlockBytes - 1) / arrayBlockBytes, 1u));
        while (row && row->room < wanted) {
            const uint32_t number = row->room / arrayBlockBytes, used = row->room % arrayBlockBytes;
            // Behind the first block only whole ones, unless the size is final.
            const uint32_t size = room && number ? arrayBlockBytes : std::min(wanted - number * arrayBlockBytes, arrayBlockBytes);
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
    const uint32_t blank = array.blank(level);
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

// Visits the rows from the top level down: visit(row, level, address of what names the row).
template<class Visit> void forEachRow(const Array& array, Addr32 address, uint32_t level, Visit& visit)
{
    ARRAYROW* const row = rowAt(address);
    if (!row)
        return;
    if (!array.isLast(level))
        forEachPiece(row, 0, row->count, levelShift, [&](std::byte* elements, uint32_t n) {
            for (uint32_t i = 0; i < n; i++)
                forEachRow(array, loadNumber<Addr32>(elements + i * sizeof(Addr32)), level + 1, visit);
        });
    visit(row, level);
}

void freeRows(const Array& array)
{
    VALUEHEAP* const heap = array.packet->heap;
    auto visit = [&](ARRAYROW* row, uint32_t) {
        for (uint32_t i = 0; i * arrayBlockBytes < row->room; i++)
            VLHeapFree(heap, PtrOf(row->blocks[i]));
        VLHeapFree(heap, row);
    };
    forEachRow(array, array.head.row, 0, visit);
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
    if (!HeapValidateValue(packet->heap, value))
        return 0;
    const Array array(packet, value);
    auto visit = [&](ARRAYROW* row, uint32_t level) {
        if (array.isLast(level) && array.head.valueElements)
            forEachPiece(row, 0, row->count, array.head.shift, [&](std::byte* elements, uint32_t n) {
                for (uint32_t i = 0; i < n; i++)
                    if (const VALUE element{loadNumber<uint32_t>(elements + i * sizeof(VALUE))}; kindOf(element) > KindCPoint)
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

// An array without elements.
VALUE newHead(ENVPACKET* packet, uint16_t frame, uint16_t type, uint32_t elementSize, bool dynamic, std::span<const uint16_t> sizes)
{
    VALUE made;
    const auto size = uint32_t(sizeof(ARRAYHEAD) + (sizes.size() - 1) * sizeof(uint16_t));
    auto* const head = static_cast<ARRAYHEAD*>(newObject(packet, &made, frame, KindArray, size));
    if (!head)
        return noValue;
    head->row = 0;
    head->dimensions = uint8_t(sizes.size());
    head->plainDimensions = !dynamic || sizes.size() == 1 ? head->dimensions : 0;
    head->shift = uint8_t(std::countr_zero(elementSize));
    head->dynamic = dynamic;
    head->valueElements = areValues(type, elementSize);
    head->type = type;
    for (size_t i = 0; i < sizes.size(); i++)
        head->sizes[i] = dynamic ? 0 : sizes[i];
    return made;
}

// Elements that sizes stand for; more than 32 bits when they are too many.
uint64_t product(std::span<const uint16_t> sizes)
{
    uint64_t total = 1;
    for (const uint16_t size : sizes)
        total = std::min<uint64_t>(total * size, uint64_t{1} << 32);
    return total;
}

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
    const VALUE made = newHead(packet, frame, from.head.type, 1u << from.head.shift, from.head.dynamic, sizes);
    if (made == noValue)
        return 0;
    const Array to(packet, made);
    if (!copyRow(from, to, from.head.row, to.root(), 0)) {
        free(packet, made);
        return 0;
    }
    std::copy(sizes.begin(), sizes.end(), to.head.sizes);
    *out = made;
    return 1;
}

int toString(ENVPACKET* packet, VALUE*, VALUE)
{
    return CDBsetPLErr(packet, SeverityNumber, 8385), 0;
}

int fromString(ENVPACKET* packet, VALUE*, VALUE text, uint16_t)
{
    return CDBsetPLErr(packet, SeverityValue, 8267, text), 0;
}

int data(ENVPACKET* packet, CDATUM* out, VALUE value)
{
    out->record = inHeap(packet, value);
    return 1;
}

// The stored form

struct StoredHead {
    uint32_t elementCount = 0;          // of fixed arrays
    uint16_t dynamic = 0;
    uint8_t type = 0;
    uint8_t typeFlags = 0;
    uint16_t elementSize = 0;
    uint16_t valueElements = 0;
    uint32_t head = 0;                  // first and last block of the top level
    uint32_t tail = 0;
    uint16_t dimensions = 0;

    static constexpr uint8_t isKind = 1, isClass = 2;
    static constexpr uint16_t firstClass = 40;

    static constexpr void layout(auto& bytes, auto& h)
    {
        bytes.fields(h.elementCount, h.dynamic, h.type, h.typeFlags, h.elementSize, h.valueElements, h.head, h.tail,
                     h.dimensions);
    }

    void setType(uint16_t code)
    {
        type = uint8_t(code < firstClass ? code : code - firstClass);
        typeFlags = code < firstClass ? isKind : isClass;
    }

    // Books from before the flags numbered the types otherwise.
    uint16_t typeCode() const
    {
        return typeFlags & isKind ? type : typeFlags & isClass ? uint16_t(type + firstClass)
             : type <= KindRgbColor ? type : uint16_t(type + 7);
    }
};
static_assert(storedSize<StoredHead>() == 22);

struct StoredSize {
    uint16_t size = 0;
    uint16_t stride = 0;                // elements from one index to the next, low 16 bits; of no use to us

    static constexpr void layout(auto& bytes, auto& s) { bytes.fields(s.size, s.stride); }
};

struct StoredBlock {
    uint32_t next = 0;                  // a ring
    uint32_t previous = 0;
    uint16_t capacity = 0;
    uint16_t count = 0;

    static constexpr uint32_t mostBytes = 32768;
    static constexpr void layout(auto& bytes, auto& b) { bytes.fields(b.next, b.previous, b.capacity, b.count); }
};
constexpr uint32_t blockHeader = storedSize<StoredBlock>();
static_assert(blockHeader == 12);

// Writes an array into the bytes that it is given, or only measures it.
class Writer {
public:
    Writer(const Array& array, std::span<std::byte> out, bool measure) : array_(array), out_(out), measure_(measure) {}

    // Bytes written; 0: there is an element that can't be stored, or no room.
    uint64_t write()
    {
        const ARRAYHEAD& head = array_.head;
        StoredHead stored;
        stored.elementCount = head.dynamic ? 0 : rowAt(head.row)->count;
        stored.dynamic = head.dynamic;
        stored.setType(head.type);
        stored.elementSize = uint16_t(1 << head.shift);
        stored.valueElements = head.valueElements;
        stored.dimensions = head.dimensions;
        end_ = storedSize<StoredHead>() + head.dimensions * storedSize<StoredSize>();
        const Ring ring = writeRow(rowAt(head.row), 0);
        stored.head = uint32_t(ring.first);
        stored.tail = uint32_t(ring.last);
        put(0, stored);

        uint32_t stride = 1;
        for (uint32_t i = head.dimensions; i-- > 0;) {
            put(storedSize<StoredHead>() + i * storedSize<StoredSize>(),
                StoredSize{head.sizes[i], uint16_t(head.dynamic ? 0 : stride)});
            stride *= head.sizes[i];
        }
        return good_ ? end_ : 0;
    }

private:
    struct Ring { uint64_t first, last; };

    // An empty row is one empty block.
    Ring writeRow(const ARRAYROW* row, uint32_t level)
    {
        const uint8_t shift = array_.shift(level);
        const uint32_t count = row ? row->count : 0, inBlock = StoredBlock::mostBytes >> shift;
        Ring ring{end_, end_};
        std::vector<uint64_t> places;
        uint32_t from = 0;
        do {
            places.push_back(end_);
            writeBlock(row, level, from, std::min(count - from, inBlock));
            from += inBlock;
        } while (good_ && from < count);
        ring.last = places.back();
        for (size_t i = 0; i < places.size(); i++) {
            const uint32_t n = std::min<uint32_t>(count - uint32_t(i) * inBlock, inBlock);
            put(places[i], StoredBlock{uint32_t(places[i + 1 == places.size() ? 0 : i + 1]),
                                       uint32_t(i ? places[i - 1] : places.back()), uint16_t(n), uint16_t(n)});
        }
        return ring;
    }

    void writeBlock(const ARRAYROW* row, uint32_t level, uint32_t from, uint32_t n)
    {
        const uint8_t shift = array_.shift(level);
        uint64_t at = end_ + blockHeader;
        end_ = at + (uint64_t{n} << shift);
        forEachPiece(row, from, from + n, shift, [&](const std::byte* elements, uint32_t pieceCount) {
            if (array_.isLast(level) && !array_.head.valueElements) {
                copyTo(at, {elements, size_t{pieceCount} << shift});
                at += uint64_t{pieceCount} << shift;
                return;
            }
            for (uint32_t i = 0; i < pieceCount && good_; i++, at += sizeof(uint32_t)) {
                const uint32_t word = loadNumber<uint32_t>(elements + i * sizeof word);
                const auto offset = uint32_t(array_.isLast(level) || word ? end_ : 0);
                copyTo(at, std::as_bytes(std::span(&offset, 1)));
                if (array_.isLast(level))
                    writeElement({word});
                else if (word)
                    writeRow(rowAt(word), level + 1);
            }
        });
    }

    void writeElement(VALUE element)
    {
        uint32_t size = VALUEstreamSize(array_.packet, element);
        if (size == 0 && isEmptyText(element)) {
            element = emptyValue;
            size = VALUEstreamSize(array_.packet, element);
        }
        good_ = good_ && size && (measure_ || (end_ + size <= out_.size()
            && VALUEstoreToStream(array_.packet, element, out_.subspan(end_, size))));
        end_ += size;
    }

    // A text without characters has no stored form of its own.
    bool isEmptyText(VALUE element)
    {
        VALUE text;
        if (!VALUEtoSTRING(array_.packet, &text, element))
            return false;
        const bool empty = textOf(array_.packet, text).empty();
        if (text != element)
            VALUEfree(array_.packet, text);
        return empty;
    }

    void copyTo(uint64_t at, std::span<const std::byte> bytes)
    {
        if (measure_)
            return;
        good_ = good_ && at + bytes.size() <= out_.size();
        if (good_)
            std::memcpy(out_.data() + at, bytes.data(), bytes.size());
    }

    template<class Record> void put(uint64_t at, const Record& record)
    {
        if (!measure_)
            copyTo(at, writeRecord(record));
    }

    const Array& array_;
    std::span<std::byte> out_;
    bool measure_;
    bool good_ = true;
    uint64_t end_ = 0;
};

uint32_t streamSize(ENVPACKET* packet, VALUE value)
{
    const Nesting nesting;
    const uint64_t size = nesting.isTooDeep() ? 0 : Writer(Array(packet, value), {}, true).write();
    return size <= UINT32_MAX ? uint32_t(size) : 0;
}

int store(ENVPACKET* packet, VALUE value, std::span<std::byte> body)
{
    const Nesting nesting;
    return !nesting.isTooDeep() && Writer(Array(packet, value), body, false).write() != 0;
}

class Reader {
public:
    Reader(const Array& array, std::span<const std::byte> in) : array_(array), in_(in) {}

    // A row whose ring begins there and ends, with all that hangs on it, in front of the limit.
    bool readRow(std::byte* slot, uint32_t offset, uint32_t limit, uint32_t level)
    {
        const uint8_t shift = array_.shift(level);
        const uint32_t most = array_.head.dynamic ? UINT16_MAX : UINT32_MAX;
        uint32_t count = 0;
        for (uint32_t at = offset;;) {
            if (at > limit || limit - at < blockHeader)
                return false;
            const auto block = readRecord<StoredBlock>(in_.subspan(at, blockHeader));
            const uint32_t elements = at + blockHeader;
            const uint32_t end = block->next == offset ? limit : block->next;
            if (end < elements || end > limit || uint32_t{block->count} << shift > end - elements
                || block->count > most - count)
                return false;
            if (!grow(array_, slot, count + block->count, level)
                || !readElements(rowAt(loadNumber<Addr32>(slot)), count, block->count, elements, end, level))
                return false;
            count += block->count;
            if (block->next == offset)
                break;
            at = block->next;
        }
        if (array_.head.dynamic) {
            ARRAYHEAD& head = array_.head;
            head.sizes[level] = std::max<uint16_t>(head.sizes[level], uint16_t(count));
        }
        return true;
    }

private:
    bool readElements(const ARRAYROW* row, uint32_t first, uint32_t count, uint32_t at, uint32_t end, uint32_t level)
    {
        const uint8_t shift = array_.shift(level);
        if (array_.isLast(level) && !array_.head.valueElements) {
            forEachPiece(row, first, first + count, shift, [&](std::byte* elements, uint32_t n) {
                std::memcpy(elements, in_.data() + at, size_t{n} << shift);
                at += n << shift;
            });
            return true;
        }
        // From the last one back: each ends where the one behind it begins.
        const uint32_t lowest = at + (count << shift);
        for (uint32_t i = count; i-- > 0;) {
            const uint32_t offset = loadNumber<uint32_t>(in_.data() + at + i * sizeof offset);
            if (offset == 0 && !array_.isLast(level))
                continue;
            if (offset < lowest || offset >= end)
                return false;
            std::byte* const element = place(row, first + i, shift);
            if (!array_.isLast(level)) {
                if (!readRow(element, offset, end, level + 1))
                    return false;
            } else if (!readElement(element, in_.subspan(offset, end - offset))) {
                return false;
            }
            end = offset;
        }
        return true;
    }

    bool readElement(std::byte* element, std::span<const std::byte> stream)
    {
        const VALUE value = VALUEloadFromStream(array_.packet, stream);
        if (value == noValue && loadNumber<uint8_t>(stream.data()) != KindConst)
            return false;
        storeNumber<uint32_t>(element, value.word);
        return true;
    }

    const Array& array_;
    std::span<const std::byte> in_;
};

// What is damaged is the empty value.
VALUE load(ENVPACKET* packet, std::span<const std::byte> body)
{
    const Nesting nesting;
    const auto stored = readRecord<StoredHead>(body);
    if (!stored || nesting.isTooDeep() || body.size() > UINT32_MAX)
        return emptyValue;
    RecordReader rest{body.subspan(storedSize<StoredHead>())};
    std::vector<uint16_t> sizes;
    for (uint32_t i = 0; i < stored->dimensions && rest.complete; i++) {
        StoredSize size;
        StoredSize::layout(rest, size);
        sizes.push_back(size.size);
    }
    const bool isSize = std::has_single_bit(stored->elementSize) && stored->elementSize <= 16;
    const uint64_t count = product(sizes);
    if (!rest.complete || sizes.empty() || sizes.size() > mostDimensions || !isSize
        || areValues(stored->typeCode(), stored->elementSize) != (stored->valueElements != 0)
        || (!stored->dynamic && (count == 0 || count * stored->elementSize > body.size())))
        return emptyValue;

    const HeapSection section(packet->heap);
    const VALUE made = newHead(packet, packet->frame, stored->typeCode(), stored->elementSize, stored->dynamic, sizes);
    if (made == noValue)
        return noValue;
    const Array array(packet, made);
    if (Reader(array, body).readRow(array.root(), stored->head, uint32_t(body.size()), 0)
        && (stored->dynamic || rowAt(array.head.row)->count == count))
        return made;
    free(packet, made);
    return emptyValue;
}

// Access

int refuse(ENVPACKET* packet, uint16_t error)
{
    return CDBsetPLErr(packet, SeverityNumber, error), 0;
}

int refuseValue(ENVPACKET* packet, VALUE value)
{
    return CDBsetPLErr(packet, SeverityValue, 8267, value), 0;
}

enum class Missing { Leave, Make };

// An element, or none without an error: what a dynamic array has where nobody has written.
struct Found {
    std::byte* element = nullptr;
    bool good = true;
};

Found reach(ENVPACKET* packet, VALUE value, uint16_t indexCount, const uint16_t* indexes, Missing missing)
{
    if (kindOf(value) != KindArray)
        return {nullptr, refuseValue(packet, value) != 0};
    ARRAYHEAD& head = headOf(packet, value);
    const auto count = uint8_t(indexCount);
    if (std::byte* const element = findArrayElement(packet, value, 1u << head.shift, count, indexes))
        return {element};
    if (count != head.dimensions)
        return {nullptr, refuse(packet, 8312) != 0};
    if (!head.dynamic || std::find(indexes, indexes + count, 0) != indexes + count)
        return {nullptr, refuse(packet, 8272) != 0};

    const Array array(packet, value);
    std::byte* element = array.root();
    for (uint32_t level = 0; level < count; level++) {
        const ARRAYROW* row = rowAt(loadNumber<Addr32>(element));
        if (!row || indexes[level] > row->count) {
            if (missing == Missing::Leave)
                return {nullptr, !(indexCount & arrayElementMustExist) || refuse(packet, 8272) != 0};
            const HeapSection section(packet->heap);
            if (!grow(array, element, indexes[level], level))
                return {nullptr, false};
            row = rowAt(loadNumber<Addr32>(element));
            head.sizes[level] = std::max<uint16_t>(head.sizes[level], indexes[level]);
        }
        element = place(row, indexes[level] - 1u, array.shift(level));
    }
    return {element};
}

VALUE elementAt(const std::byte* element) { return {loadNumber<uint32_t>(element)}; }

// Lists and arrays are copied, so that a change of the copy doesn't reach the element.
int giveElement(ENVPACKET* packet, VALUE* out, const std::byte* element)
{
    const VALUE value = element ? elementAt(element) : emptyValue;
    if (kindOf(value) <= KindColor) {
        *out = value;
        return 1;
    }
    VALUE copy;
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
    return refuse(packet, 8058);
}

int numberValue(ENVPACKET* packet, int done)
{
    return done || refuse(packet, packet->heap->lastError);
}

}

const Kind array = {
    .toString = toString, .fromString = fromString, .data = data, .copy = copy, .validate = validHeapValue,
    .streamSize = streamSize, .load = load, .store = store, .mark = mark, .free = free};

}

using namespace value;

int VALUEnewArray(ENVPACKET* packet, VALUE* out, uint16_t type, uint16_t elementSize, uint16_t dimensions,
                  const uint16_t* sizes)
{
    *out = noValue;
    if (dimensions == 0 || dimensions > mostDimensions || !std::has_single_bit(elementSize) || elementSize > 16)
        return refuse(packet, 8312);
    const std::vector<uint16_t> given = sizes ? std::vector(sizes, sizes + dimensions) : std::vector<uint16_t>(dimensions);
    const uint64_t count = product(given);
    if (count > UINT32_MAX)
        return refuse(packet, 8058);
    const HeapSection section(packet->heap);
    const VALUE made = newHead(packet, packet->frame, type, elementSize, count == 0, given);
    if (made == noValue)
        return 0;
    if (const Array array(packet, made); count && !grow(array, array.root(), uint32_t(count), 0))
        return free(packet, made), 0;
    *out = made;
    return 1;
}

int ValueArrayInfo(ENVPACKET* packet, VALUE array, ARRAYINFO* out)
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
    constexpr int16_t anyType = -1, empties = -2;
    if (kindOf(array) != KindArray)
        return refuseValue(packet, array);
    ARRAYHEAD& head = headOf(packet, array);
    if (type == empties) {
        if (head.dynamic) {
            freeRows(Array(packet, array));
            std::fill_n(head.sizes, head.dimensions, uint16_t{0});
        }
        return 1;
    }
    bool good = dimensions == head.dimensions && (type == anyType || type == head.type);
    if (type != anyType && !head.dynamic)
        for (uint32_t i = 0; good && sizes && i < dimensions; i++)
            good = sizes[i] == 0 || sizes[i] == head.sizes[i];
    return good || refuse(packet, 8312);
}

int ValueArrayGet(ENVPACKET* packet, void* out, VALUE array, uint16_t indexCount, const uint16_t* indexes)
{
    const Found found = reach(packet, array, indexCount, indexes, Missing::Leave);
    if (!found.good)
        return 0;
    const ARRAYHEAD& head = headOf(packet, array);
    if (head.valueElements)
        return giveElement(packet, static_cast<VALUE*>(out), found.element);
    const size_t size = size_t{1} << head.shift;
    if (found.element) {
        std::memcpy(out, found.element, size);
    } else {
        std::memset(out, 0, size);
        if (size == 16)
            storeNumber<uint32_t>(out, 1);      // the whole number 0
    }
    return 1;
}

int ValueArrayGetValue(ENVPACKET* packet, VALUE* out, VALUE array, uint16_t indexCount, const uint16_t* indexes)
{
    alignas(8) std::byte raw[16];
    if (kindOf(array) == KindArray && headOf(packet, array).valueElements)
        return ValueArrayGet(packet, out, array, indexCount, indexes);
    if (!ValueArrayGet(packet, raw, array, indexCount, indexes))
        return 0;
    switch (headOf(packet, array).type) {
    case KindColor:
        return VALUEnewCOLOR(packet, out, loadNumber<COLORREF>(raw), 0);
    case KindRgbColor:
        return VALUEnewCOLOR(packet, out, loadNumber<COLORREF>(raw), 1);
    case KindPoint:
        return VALUEnewPOINT(packet, out, loadNumber<int16_t>(raw), loadNumber<int16_t>(raw + 2));
    case KindLong: case LongType: case PlusLongType:
        return numberValue(packet, VALUEnewFromLong(packet, out, loadNumber<int32_t>(raw)));
    case IntType:
        return ValuenewINTEGER(packet, out, loadNumber<int16_t>(raw));
    case WordType:
        return ValuenewINTEGER(packet, out, loadNumber<uint16_t>(raw));
    case DwordType:
        return numberValue(packet, VALUEnewFromDouble(packet, out, loadNumber<uint32_t>(raw)));
    case KindDouble:
        return numberValue(packet, VALUEnewFromDouble(packet, out, loadNumber<double>(raw)));
    case RealType:
        return numberValue(packet, loadNumber<uint32_t>(raw)
            ? VALUEnewFromLong(packet, out, loadNumber<int32_t>(raw + offsetof(CDATUM, either.integer)))
            : VALUEnewFromDouble(packet, out, loadNumber<double>(raw + offsetof(CDATUM, either.real))));
    case LogicalType:
        *out = makeKeyword(LogicalType, loadNumber<uint16_t>(raw) != 0);
        return 1;
    default:
        *out = emptyValue;
        return 1;
    }
}

int ValueArraySet(ENVPACKET* packet, VALUE array, uint16_t indexCount, const uint16_t* indexes, const void* element)
{
    const bool values = kindOf(array) == KindArray && headOf(packet, array).valueElements;
    VALUE value = values ? VALUE{loadNumber<uint32_t>(element)} : noValue;
    if (kindOf(value) <= KindColor) {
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
    if (!takeElement(packet, HeapValueToFrame(packet->heap, array), &copy, value))
        return 0;
    const Found found = reach(packet, array, indexCount, indexes, Missing::Make);
    if (found.good)
        storeNumber<uint32_t>(found.element, copy.word);
    return found.good;
}
