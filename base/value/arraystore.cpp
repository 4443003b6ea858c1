// Arrays as books keep them: the blocks of each level are a ring, and behind a
// block lies what its elements name.
//
// Loading takes nothing on trust: each thing must lie behind the one before it and
// in front of the next, so that a damaged link can neither lead out of the data nor
// in a circle.

#include "base/value/arraylayout.h"

#include "base/value/typecodes.h"

#include <bit>
#include <cstring>
#include <vector>

namespace base {
namespace {

// Stands at the very front of a stored array; the StoredSize records follow, one for each
// dimension, and then the blocks. Places in it and in the blocks are byte offsets from the start
// of this record.
struct StoredHead {
    uint32_t elementCount = 0;  // of fixed arrays
    uint16_t dynamic = 0;
    uint8_t type = 0;
    uint8_t typeFlags = 0;
    uint16_t elementSize = 0;
    uint16_t valueElements = 0;
    uint32_t head = 0;  // first and last block of the top level
    uint32_t tail = 0;
    uint16_t dimensions = 0;

    static constexpr uint8_t isKind = 1, isClass = 2;
    static constexpr uint16_t firstClass = TypeCode::Real;

    static constexpr void layout(auto& bytes, auto& h)
    {
        bytes.fields(h.elementCount, h.dynamic, h.type, h.typeFlags, h.elementSize, h.valueElements, h.head, h.tail,
                     h.dimensions);
    }

    // Exactly one flag is set, so that typeCode() can turn the byte back into the code: codes
    // below firstClass are kept as they are, the others as their distance from firstClass.
    void setType(uint16_t code)
    {
        type = uint8_t(code < firstClass ? code : code - firstClass);
        typeFlags = code < firstClass ? isKind : isClass;
    }

    // Books from before the flags numbered the types otherwise.
    uint16_t typeCode() const
    {
        // With neither flag set, a type up to KindRgbColor stands for itself and a higher one is
        // moved up by 7.
        return typeFlags & isKind  ? type
            : typeFlags & isClass  ? uint16_t(type + firstClass)
            : type <= KindRgbColor ? type
                                   : uint16_t(type + 7);
    }
};
static_assert(storedSize<StoredHead>() == 22);

struct StoredSize {
    uint16_t size = 0;
    uint16_t stride = 0;  // elements from one index to the next, low 16 bits; of no use to us

    static constexpr void layout(auto& bytes, auto& s) { bytes.fields(s.size, s.stride); }
};

// Header of a block. Its elements follow at once; behind them comes what they name, up to the next
// block of the ring. The last block's next is the first block, and a lone block names itself.
struct StoredBlock {
    uint32_t next = 0;  // a ring
    uint32_t previous = 0;
    uint16_t capacity = 0;
    uint16_t count = 0;

    // Counts elements only, without the header. Even with elements of one byte a full block has
    // 32768 of them, which still fits the 16 bits of count.
    static constexpr uint32_t mostBytes = 32768;
    static constexpr void layout(auto& bytes, auto& b) { bytes.fields(b.next, b.previous, b.capacity, b.count); }
};
constexpr uint32_t blockHeader = storedSize<StoredBlock>();
static_assert(blockHeader == 12);

// Writes an array into the bytes that it is given, or only measures it.
class Writer {
public:
    // The measuring pass takes the same path as the writing one and moves end_ alike, so both
    // arrive at the same size. It never touches out, which may then be empty.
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
        // Room for the head and the sizes is left free here. The head can only be put after the
        // rows, when the places of the first and last block are known.
        end_ = storedSize<StoredHead>() + head.dimensions * storedSize<StoredSize>();
        const Ring ring = writeRow(rowAt(head.row), 0);
        stored.head = uint32_t(ring.first);
        stored.tail = uint32_t(ring.last);
        put(0, stored);

        uint32_t stride = 1;
        // Goes from the last dimension to the first, as a stride is the product of the sizes
        // behind it: sizes 3 and 4 get the strides 4 and 1. Dynamic arrays get 0.
        for (uint32_t i = head.dimensions; i-- > 0;) {
            put(storedSize<StoredHead>() + i * storedSize<StoredSize>(),
                StoredSize{head.sizes[i], uint16_t(head.dynamic ? 0 : stride)});
            stride *= head.sizes[i];
        }
        return good_ ? end_ : 0;
    }

private:
    struct Ring {
        uint64_t first, last;
    };

    // An empty row is one empty block.
    Ring writeRow(const ARRAYROW* row, uint32_t level)
    {
        const uint8_t shift = array_.shift(level);
        const uint32_t count = row ? row->count : 0, inBlock = StoredBlock::mostBytes >> shift;
        Ring ring{end_, end_};
        std::vector<uint64_t> places;
        uint32_t from = 0;
        // Runs at least once, so that a row with no elements, or no row at all, still gets a block
        // with count 0 to which the level above can point.
        do {
            places.push_back(end_);
            writeBlock(row, level, from, std::min(count - from, inBlock));
            from += inBlock;
        } while (good_ && from < count);
        ring.last = places.back();
        // The headers come last: where the next block begins is known only when all that hangs on
        // this one has been written. The counts are worked out again from the index, just as in
        // the loop above.
        for (size_t i = 0; i < places.size(); i++) {
            const uint32_t n = std::min<uint32_t>(count - uint32_t(i) * inBlock, inBlock);
            put(places[i],
                StoredBlock{uint32_t(places[i + 1 == places.size() ? 0 : i + 1]),
                            uint32_t(i ? places[i - 1] : places.back()), uint16_t(n), uint16_t(n)});
        }
        return ring;
    }

    void writeBlock(const ARRAYROW* row, uint32_t level, uint32_t from, uint32_t n)
    {
        const uint8_t shift = array_.shift(level);
        uint64_t at = end_ + blockHeader;
        // The place of the elements is set aside before anything they name is written. Texts and
        // lower rows therefore land behind the whole block, in the order of the elements, which is
        // what Reader and Rewriter demand.
        end_ = at + (uint64_t{n} << shift);
        forEachPiece(row, from, from + n, shift, [&](const std::byte* elements, uint32_t pieceCount) {
            // Plain numbers have nothing behind the block and are copied in whole pieces.
            if (array_.isLast(level) && !array_.head.valueElements) {
                copyTo(at, {elements, size_t{pieceCount} << shift});
                at += uint64_t{pieceCount} << shift;
                return;
            }
            for (uint32_t i = 0; i < pieceCount && good_; i++, at += sizeof(uint32_t)) {
                const uint32_t word = loadNumber<uint32_t>(elements + i * sizeof word);
                // Taken before the call below moves end_, since that is where the named thing will
                // begin. 0 marks a missing row; on the last level there is no such mark, and each
                // element gets a stored form.
                const auto offset = uint32_t(array_.isLast(level) || word ? end_ : 0);
                copyTo(at, std::as_bytes(std::span(&offset, 1)));
                if (array_.isLast(level))
                    writeElement({word});
                else if (word)
                    writeRow(rowAt(word), level + 1);
            }
        });
    }

    // Appends the stored form of one element at end_. An empty text, which has size 0, is stored
    // as emptyValue; anything else of size 0 makes the whole array fail.
    void writeElement(VALUE element)
    {
        uint32_t size = VALUEstreamSize(array_.packet, element);
        if (size == 0 && isEmptyText(element)) {
            element = emptyValue;
            size = VALUEstreamSize(array_.packet, element);
        }
        // Once good_ is false it stays so and nothing more is stored. Room is checked before the
        // subspan is taken, because a subspan beyond the end is undefined.
        good_ = good_ && size
            && (measure_
                || (end_ + size <= out_.size()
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
        // The conversion may answer the element itself, which still belongs to the array; only a
        // text made for this question is freed.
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
        // Spares the measuring pass from building the record at all.
        if (!measure_)
            copyTo(at, writeRecord(record));
    }

    const Array& array_;
    std::span<std::byte> out_;
    bool measure_;
    bool good_ = true;
    // In 64 bits, so that an array too large for 32-bit offsets shows its true size to
    // arrayStreamSize() instead of wrapping round to a small one.
    uint64_t end_ = 0;
};

// Fills an array that newArray() has made from its stored form. What it stored before a failure
// stays in the array, which loadArray() then frees.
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
            // Compared by subtraction, after at > limit is ruled out, so that a large offset can't
            // wrap round in an addition.
            if (at > limit || limit - at < blockHeader)
                return false;
            const auto block = readRecord<StoredBlock>(in_.subspan(at, blockHeader));
            const uint32_t elements = at + blockHeader;
            // The stretch of a block ends at the next block, that of the last one at the limit. As
            // end must not lie in front of the elements, next is at least 12 bytes further on than
            // at, and the loop must come to an end.
            const uint32_t end = block->next == offset ? limit : block->next;
            if (end < elements || end > limit || uint32_t{block->count} << shift > end - elements
                || block->count > most - count)
                return false;
            // The row is looked up from the slot only after grow() has run, so that the elements
            // go into the row that the slot names by then.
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
            // Rows of a dynamic array may differ in length; the size of the level is raised to the
            // longest one. Rows of 3 and then 5 elements give at least 5.
            head.sizes[level] = std::max<uint16_t>(head.sizes[level], uint16_t(count));
        }
        return true;
    }

private:
    // Relies on readRow() having checked that count elements fit between at and end. Plain numbers
    // are copied; otherwise the elements are offsets of values or of lower rows.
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
        // With offsets 40, 60 and 75 and an end of 90, the last element gets bytes 75 to 90, then
        // the middle one 60 to 75, then the first 40 to 60. A missing row leaves end as it is, so
        // its neighbour in front reaches across it.
        for (uint32_t i = count; i-- > 0;) {
            const uint32_t offset = loadNumber<uint32_t>(in_.data() + at + i * sizeof offset);
            if (offset == 0 && !array_.isLast(level))
                continue;
            // As offset must be less than end, at least one byte is left, which readElement()
            // needs to look at the kind.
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
        // noValue is also what a stored constant can load as, so it counts as a failure only if
        // the first byte names another kind.
        if (value == noValue && loadNumber<uint8_t>(stream.data()) != KindConst)
            return false;
        storeNumber<uint32_t>(element, value.word);
        return true;
    }

    const Array& array_;
    std::span<const std::byte> in_;
};

// Writes a stored array again, with other elements.
class Rewriter {
public:
    Rewriter(std::span<const std::byte> in, const StoredHead& head, const EditStored& edit)
        : in_(in), head_(head), edit_(edit)
    {
    }

    // Empty: it is damaged.
    std::vector<std::byte> write()
    {
        const size_t start = storedSize<StoredHead>() + head_.dimensions * storedSize<StoredSize>();
        if (in_.size() < start)
            return {};
        // The sizes are kept as they were. The head is copied too, mainly to hold its place until
        // the new ring is known.
        out_.assign(in_.begin(), in_.begin() + ptrdiff_t(start));
        const Ring ring = copyRow(head_.head, uint32_t(in_.size()), 0);
        StoredHead head = head_;
        head.head = ring.first;
        head.tail = ring.last;
        std::ranges::copy(writeRecord(head), out_.begin());
        return good_ ? std::move(out_) : std::vector<std::byte>();
    }

private:
    struct Ring {
        uint32_t first = 0, last = 0;
    };

    // A fixed array has all its elements in one level, whatever its number of dimensions; a
    // dynamic one has a level for each dimension.
    bool isLast(uint32_t level) const { return !head_.dynamic || level + 1 == head_.dimensions; }

    // Copies a ring with all that hangs on it to the end of out_ and answers its new first and
    // last block. Blocks are remembered by offset, not by address, because out_ moves in memory as
    // it grows.
    Ring copyRow(uint32_t offset, uint32_t limit, uint32_t level)
    {
        std::vector<uint32_t> places;
        std::vector<StoredBlock> blocks;
        for (uint32_t at = offset; good_;) {
            if (at > limit || limit - at < blockHeader) {
                good_ = false;
                break;
            }
            const StoredBlock block = *readRecord<StoredBlock>(in_.subspan(at, blockHeader));
            const uint32_t end = block.next == offset ? limit : block.next;
            places.push_back(uint32_t(out_.size()));
            blocks.push_back(block);
            // Also checks that end doesn't lie in front of the elements. A link that leads
            // backwards thus clears good_, and the loop stops instead of going in a circle.
            copyBlock(at + blockHeader, block.count, end, level);
            if (block.next == offset)
                break;
            at = block.next;
        }
        // Count and capacity stay; only the links change, and they are known once all blocks have
        // been placed.
        for (size_t i = 0; good_ && i < blocks.size(); i++) {
            blocks[i].next = places[i + 1 == places.size() ? 0 : i + 1];
            blocks[i].previous = i ? places[i - 1] : places.back();
            std::ranges::copy(writeRecord(blocks[i]), out_.begin() + places[i]);
        }
        return places.empty() ? Ring() : Ring{places.front(), places.back()};
    }

    void copyBlock(uint32_t elements, uint32_t count, uint32_t end, uint32_t level)
    {
        const uint32_t bytes = count * (isLast(level) ? head_.elementSize : sizeof(uint32_t));
        if (end < elements || end > in_.size() || bytes > end - elements) {
            good_ = false;
            return;
        }
        // The gap of one header in front of the elements is filled by copyRow() at its end.
        const size_t copied = out_.size() + blockHeader;
        const auto from = in_.begin() + elements;
        out_.resize(copied);
        out_.insert(out_.end(), from, from + bytes);
        std::vector<uint32_t> offsets(count);
        std::ranges::copy(in_.subspan(elements, bytes), std::as_writable_bytes(std::span(offsets)).begin());
        for (size_t i = 0; i < count && good_; i++) {
            // A missing row stays 0, as the elements were copied with their old offsets and only
            // the others are overwritten.
            if (offsets[i] == 0)
                continue;
            // Each ends where the next one begins.
            const auto next = std::find_if(offsets.begin() + ptrdiff_t(i) + 1, offsets.end(), std::identity());
            const uint32_t limit = next == offsets.end() ? end : *next;
            good_ = offsets[i] >= elements + bytes && offsets[i] <= limit && limit <= end;
            if (!good_)
                return;
            auto place = uint32_t(out_.size());
            if (isLast(level))
                std::ranges::copy(edit_(in_.subspan(offsets[i], limit - offsets[i])), std::back_inserter(out_));
            else
                place = copyRow(offsets[i], limit, level + 1).first;
            // Stored by index after the copying, since the appending above may have moved the
            // bytes of out_.
            storeNumber<uint32_t>(&out_[copied + i * sizeof place], place);
        }
    }

    std::span<const std::byte> in_;
    const StoredHead head_;
    const EditStored& edit_;
    std::vector<std::byte> out_;
    bool good_ = true;
};

}

// Hands the stored form of each element to edit and puts the answer in its place. Arrays of plain
// numbers, those nested too deeply and damaged ones come back as an unchanged copy, so the answer
// is never a half-edited array.
std::vector<std::byte> editArrayElements(std::span<const std::byte> body, const EditStored& edit)
{
    const auto head = readRecord<StoredHead>(body);
    const Nesting nesting;
    const bool holdsValues = head && head->valueElements && head->elementSize == sizeof(uint32_t)
        && head->dimensions > 0 && head->dimensions <= mostDimensions && !nesting.isTooDeep();
    std::vector<std::byte> edited = holdsValues ? Rewriter(body, *head, edit).write() : std::vector<std::byte>();
    return edited.empty() ? std::vector(body.begin(), body.end()) : edited;
}

// Bytes that storeArray() needs for this array. 0 means that it can't be stored: it is nested too
// deeply, has an element without a stored form, or exceeds what 32-bit offsets reach.
uint32_t arrayStreamSize(ENVPACKET* packet, VALUE value)
{
    const Nesting nesting;
    const uint64_t size = nesting.isTooDeep() ? 0 : Writer(Array(packet, value), {}, true).write();
    return size <= UINT32_MAX ? uint32_t(size) : 0;
}

// Answers 1 or 0, not the size. The body should have the bytes that arrayStreamSize() asks for;
// with fewer it fails and may leave part of the array written.
int storeArray(ENVPACKET* packet, VALUE value, std::span<std::byte> body)
{
    const Nesting nesting;
    return !nesting.isTooDeep() && Writer(Array(packet, value), body, false).write() != 0;
}

// What is damaged is the empty value.
VALUE loadArray(ENVPACKET* packet, std::span<const std::byte> body)
{
    const Nesting nesting;
    const auto stored = readRecord<StoredHead>(body);
    // Offsets and limits are 32 bits wide, so a longer body couldn't be addressed.
    if (!stored || nesting.isTooDeep() || body.size() > UINT32_MAX)
        return emptyValue;
    RecordReader rest{body.subspan(storedSize<StoredHead>())};
    std::vector<uint16_t> sizes;
    // Stops as soon as the body has run out, so a wrong number of dimensions costs no more than
    // the bytes that are there.
    for (uint32_t i = 0; i < stored->dimensions && rest.complete; i++) {
        StoredSize size;
        StoredSize::layout(rest, size);
        sizes.push_back(size.size);
    }
    const bool isSize = std::has_single_bit(stored->elementSize) && stored->elementSize <= 16;
    const uint64_t count = product(sizes);
    // All of this is settled before memory is asked for. A fixed array has to bring all its
    // elements: 100 by 100 of 8 bytes are 80000, so a body of 500 bytes is turned down here. Type
    // and valueElements must agree, because Reader chooses by the latter whether it copies numbers
    // or follows offsets.
    if (!rest.complete || sizes.empty() || sizes.size() > mostDimensions || !isSize
        || areValues(stored->typeCode(), stored->elementSize) != (stored->valueElements != 0)
        || (!stored->dynamic && (count == 0 || count * stored->elementSize > body.size())))
        return emptyValue;

    const HeapSection section(packet->heap);
    const VALUE made = newArray(packet, packet->frame, stored->typeCode(), stored->elementSize, stored->dynamic, sizes);
    // Unlike damaged data, a failure to make the array is passed on as noValue.
    if (made == noValue)
        return noValue;
    const Array array(packet, made);
    // The top row may use the whole body. In a fixed array the blocks must add up to exactly the
    // product of the sizes, so 3 by 4 needs 12 elements; a dynamic one takes its lengths from the
    // blocks.
    if (Reader(array, body).readRow(array.root(), stored->head, uint32_t(body.size()), 0)
        && (stored->dynamic || rowAt(array.head.row)->count == count))
        return made;
    VALUEfree(packet, made);
    return emptyValue;
}

}
