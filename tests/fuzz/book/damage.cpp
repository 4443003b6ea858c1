// Damage that knows the shape of a book's file (base/objfile/format.h). Blind bytes would mostly hit unused entries of
// the directory, or links of an arena, and be refused at the door. So a place is chosen by its record, and gets a
// number that could stand there: a limit, a neighbour of the old one, the offset or handle or class of another record.

#include "tests/fuzz/book/book.h"

#include "base/objfile/format.h"
#include "base/tables/objectclass.h"

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

using namespace base;

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maxSize);

namespace fuzz {
namespace {

// Of a block in an arena: the link to the next one, and the record's class.
constexpr uint32_t linkBytes = 2, blockHead = 4, firstBlock = 16;

struct Piece {
    size_t start, size;
    size_t arena = 0;      // of a record: where place 0 of its arena would lie in the file
    uint16_t segment = 0;  // ... and the number of its segment

    bool isRecord() const { return arena != 0; }
    uint16_t nearOffset() const { return uint16_t(start - arena); }
};

// Finds the pieces of a file that may be damaged already.
class Shape {
public:
    explicit Shape(std::span<const uint8_t> book) : book_(book)
    {
        constexpr uint8_t magic[] = {3, 'J', 'B', 'O'};
        const size_t start = size_t(std::ranges::search(book, magic).begin() - book.begin());
        const auto header = recordAt<ObjFileHeader>(start);
        if (!header)
            return;
        add({0, start});
        add({start, headerBytes});
        add({header->freePos, header->freeSize});
        addHugeData(header->hugePos, header->hugeSize);
        addDirectory(header->rootPos, 0);
    }

    std::vector<Piece> pieces;

private:
    static constexpr size_t piecesAtMost = 2000;

    template<class R> Result<R> recordAt(size_t at) const
    {
        return readRecord<R>(std::as_bytes(book_.subspan(std::min(at, book_.size()))));
    }
    uint32_t wordAt(size_t at) const { return at + 2 <= book_.size() ? loadNumber<uint16_t>(&book_[at]) : 0; }

    bool add(const Piece& piece)
    {
        const bool isGood = piece.size > 0 && piece.start + piece.size <= book_.size() && pieces.size() < piecesAtMost;
        if (isGood)
            pieces.push_back(piece);
        return isGood;
    }

    void addHugeData(size_t page, size_t size)
    {
        constexpr size_t entryBytes = storedSize<HugeDataEntry>();
        if (!add({page, size}))
            return;
        for (size_t at = page + storedSize<HugePageHeader>(); at + entryBytes <= page + size; at += entryBytes) {
            const HugeDataEntry entry = *recordAt<HugeDataEntry>(at);
            add({entry.bookPos, entry.size});
        }
    }

    void addDirectory(size_t block, int level)
    {
        constexpr int leafLevel = 3;
        const size_t entryBytes = level == leafLevel ? storedSize<SegmentEntry>() : storedSize<DirEntry>();
        for (size_t at = block; at < block + entriesOfBlock * entryBytes; at += entryBytes) {
            const auto entry = recordAt<DirEntry>(at);
            if (!entry || entry->bookPos == 0 || !add({at, entryBytes}))
                continue;
            if (level == leafLevel)
                addSegment(*recordAt<SegmentEntry>(at));
            else
                addDirectory(entry->bookPos, level + 1);
        }
    }

    void addSegment(const SegmentEntry& entry)
    {
        addArena(entry.bookPos, entry.size(), entry.number);
        if (!(entry.flags & storedWithTables))
            return;
        // base/objfile/banks.h has the form of the tables.
        constexpr size_t listHead = 4, bankBytes = 12, stateBytes = 4, handleBytes = 8;
        const size_t list = size_t{entry.bookPos} + entry.size(), banks = wordAt(list + 2);
        size_t at = list + listHead + banks * bankBytes;
        if (!add({list, at - list}))
            return;
        for (size_t i = 0; i < banks; i++) {
            const size_t bytes = loadNumber<uint32_t>(&book_[list + listHead + i * bankBytes + 4]);
            addArena(at, bytes, entry.number);
            at += bytes;
        }
        const size_t states = listHead + wordAt(at + 2) * stateBytes;
        add({at, states + 2 + wordAt(at + states) * handleBytes});
    }

    // What has no chain of blocks is one piece.
    void addArena(size_t image, size_t size, uint16_t segment)
    {
        if (image <= imageStart || !add({image, std::min<size_t>(size, firstBlock - imageStart)}))
            return;
        const size_t arena = image - imageStart, end = imageStart + size;
        for (size_t block = firstBlock, next; block + blockHead < end; block = next) {
            const uint32_t link = wordAt(arena + block);
            next = (link & ~1u) > block + blockHead ? std::min<size_t>(link & ~1u, end) : end;
            if (link & 1 || next == end)
                add({arena + block + blockHead, next - block - blockHead, arena, segment});
        }
    }

    std::span<const uint8_t> book_;
};

class Damage {
public:
    Damage(std::span<uint8_t> book, unsigned seed) : book_(book), pieces_(Shape(book).pieces), random_(seed)
    {
        std::vector<double> weights;
        for (const Piece& piece : pieces_)  // long ones are mostly pixels and letters
            weights.push_back(std::sqrt(double(std::min<size_t>(piece.size, 400))) * (piece.isRecord() ? 1 : 0.3));
        choice_ = {weights.begin(), weights.end()};
    }

    void apply()
    {
        if (pieces_.empty())
            return;
        // Fields that belong together must often be wrong together.
        const Piece* piece = &anyPiece();
        for (size_t count = 1 + any(2) * any(4); count > 0; count--) {
            change(*piece);
            piece = any(2) ? piece : &anyPiece();
        }
    }

private:
    size_t any(size_t count) { return random_() % count; }
    const Piece& anyPiece() { return pieces_[choice_(random_)]; }
    const Piece& anyNeighbourOf(const Piece& piece)
    {
        for (int tries = 0; tries < 30; tries++)
            if (const Piece& other = anyPiece(); other.arena == piece.arena)
                return other;
        return piece;
    }

    // The lowest byte first, as far as it lies in the file.
    void put(size_t at, size_t bytes, uint32_t number)
    {
        for (size_t i = 0; i < bytes && at + i < book_.size(); i++)
            book_[at + i] = uint8_t(number >> 8 * i);
    }
    uint32_t get(size_t at) const { return at + 4 <= book_.size() ? loadNumber<uint32_t>(&book_[at]) : 0; }

    void change(const Piece& piece)
    {
        constexpr uint32_t limits[] = {0,      1,      0x7F,       0x80,       0xFF,       0x100,     0x4000,
                                       0x7FFF, 0x8000, 0xFFF0,     0xFFFE,     0xFFFF,     0x10000,   0x1000000,
                                       32000,  0xFF80, 0x7FFFFFFF, 0x80000000, 0xFFFFFFF0, 0xFFFFFFFF};
        constexpr size_t widths[] = {1, 2, 2, 2, 4};
        const size_t at = piece.start + any(any(2) ? piece.size : std::min<size_t>(piece.size, 64));
        const size_t width = widths[any(std::size(widths))];
        const Piece &other = anyPiece(), &neighbour = anyNeighbourOf(piece);
        switch (any(piece.isRecord() ? 16 : 12)) {
        case 0:
        case 1:
        case 2:
            return put(at, width, limits[any(std::size(limits))]);
        case 3:
            return put(at, width, get(at) + uint32_t(any(9)) - 4);
        case 4:
            return put(at, width, uint32_t(any(40)));
        case 5:
            return put(at, 1, get(at) ^ 1u << any(8));
        case 6:
            return put(at, width, uint32_t(random_()));
        case 7:
            return put(at, width, get(neighbour.start + any(neighbour.size)));
        case 8:
            return put(at, 4, any(2) ? uint32_t{other.segment} << 16 | other.nearOffset() : uint32_t(other.start));
        case 9:  // a text without its end
            return void(std::fill_n(&book_[at], any(piece.start + piece.size - at) + 1, any(2) ? 'x' : 0xFF));
        case 10:
        case 11:  // it knows what the code has compared
            return void(LLVMFuzzerMutate(&book_[piece.start], piece.size, piece.size));
        case 12:
        case 13:
            return put(linkAt(piece).value_or(at), 2, any(4) ? neighbour.nearOffset() : piece.nearOffset());
        case 14:
            return put(piece.start - 2, 2, uint32_t(any(size_t(ObjectClass::ClassEntry) + 3)));
        default:
            return shorten(piece);
        }
    }

    // A field that names a record of the same arena, or seems to.
    std::optional<size_t> linkAt(const Piece& record)
    {
        for (int tries = 0; tries < 60; tries++) {
            const size_t at = record.start + any(record.size), target = record.arena + uint16_t(get(at));
            if (std::ranges::find(pieces_, target, &Piece::start) != pieces_.end())
                return at;
        }
        return {};
    }

    // Its end becomes a block of its own, in an arena that stays sound.
    void shorten(const Piece& record)
    {
        constexpr size_t lastBlockAt = 12, blocksInUseAt = 14, shortestBlock = 8;
        if (record.size < 2 * shortestBlock)
            return;
        const size_t link = record.start - blockHead;
        const size_t rest = record.start + blockHead + any(record.size - shortestBlock - blockHead) / 2 * 2;
        const uint32_t restInUse = uint32_t(rest - record.arena) | 1;
        if (uint16_t(get(link)) == 1)
            put(record.arena + lastBlockAt, 2, restInUse);
        put(rest, blockHead, uint16_t(get(link)));
        put(link, linkBytes, restInUse);
        put(record.arena + blocksInUseAt, 2, get(record.arena + blocksInUseAt) + 1);
    }

    std::span<uint8_t> book_;
    std::vector<Piece> pieces_;
    std::mt19937 random_;
    std::discrete_distribution<size_t> choice_;
};

}

void damageBook(std::span<uint8_t> book, unsigned seed) { Damage(book, seed).apply(); }

}
