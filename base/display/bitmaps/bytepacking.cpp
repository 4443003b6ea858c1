// Packing bytes, and unpacking what may be damaged.
//
// Behind a block, a reader goes on at the next window of 64 KB when too little is left of this one
// for another block. So a writer ends a block early only where the reader will do so.

#include "base/display/bytepacking.h"

#include "common/records.h"

#include <algorithm>

namespace base {
namespace {

using Bytes = std::span<const std::byte>;
using Buffer = std::vector<std::byte>;

// Of the packed bytes; the data are taken in chunks of the same size, and no code spans two.
constexpr size_t windowSize = 0x10000;
constexpr size_t countBytes = 2;

// What sets the two packings apart for the writer and reader they share. shortestBlock is the
// count and the longest code of fixed size, so such a code fits wherever a block may begin.
struct Format {
    size_t shortestBlock;
    size_t mostLiterals;
    uint8_t firstLiteralCode;  // for one byte
    size_t greatestGain;       // data bytes for each packed one
};

constexpr size_t shortestRun = 3, longestRun = 248;
// First bytes of 0 to 245 are runs of 3 to 248, and 246 to 255 are 1 to 10 literals.
constexpr Format runs{4, 10, 246, longestRun / 2};

constexpr size_t shortestCopy = 4, longestCopy = 2051, farthestCopy = 4096;
constexpr uint8_t copyFlag = 0x80;
// First bytes of 0 to 127 are 1 to 128 literals. A copy's 3 bytes have 23 bits beside the flag, 11
// for the length and 12 for the distance, hence 2051 and 4096.
constexpr Format copies{5, 128, 0, longestCopy / 3 + 1};

size_t roomAt(size_t position) { return windowSize - position % windowSize; }

// Writer and reader must both go by it, or they would look for a count in different places. With
// runs, 65532 has room for 4 bytes and stays, while 65533 moves on to 65536.
size_t nextBlockAt(size_t position, const Format& format)
{
    return roomAt(position) < format.shortestBlock ? position + roomAt(position) : position;
}

class BlockWriter {
public:
    explicit BlockWriter(const Format& format) : format_(format) {}

    void addCode(std::initializer_list<size_t> code)
    {
        makeRoom(code.size());
        for (const size_t byte : code)
            out_.push_back(std::byte(byte));
    }

    // They are cut so that they fill the window.
    void addLiterals(Bytes literals)
    {
        while (!literals.empty()) {
            // Room for a code and one byte, so that count can't come to 0.
            makeRoom(2);
            // The last bound leaves a byte for the code: with 5 bytes left in the window, 4
            // literals go here and the rest into the next block.
            const size_t count = std::min({literals.size(), format_.mostLiterals, end_ - out_.size() - 1});
            out_.push_back(std::byte(format_.firstLiteralCode + count - 1));
            out_.insert(out_.end(), literals.begin(), literals.begin() + ptrdiff_t(count));
            literals = literals.subspan(count);
        }
    }

    // Writes nothing. With end_ at 0 the next code doesn't fit, and makeRoom begins a block for
    // it.
    void endBlock() { end_ = 0; }
    void beginBlock()
    {
        countAt_ = nextBlockAt(out_.size(), format_);
        end_ = countAt_ + roomAt(countAt_);
        // The new bytes are zeros, both those skipped at a window's end and the count, which
        // makeRoom raises code by code.
        out_.resize(countAt_ + countBytes);
    }
    Buffer take() { return std::move(out_); }

private:
    // For one more code.
    void makeRoom(size_t bytes)
    {
        if (out_.size() + bytes > end_)
            beginBlock();
        // A code takes at least 2 bytes, so a window has 32767 at most and the count can't
        // overflow.
        storeNumber<uint16_t>(&out_[countAt_], uint16_t(loadNumber<uint16_t>(&out_[countAt_]) + 1));
    }

    const Format& format_;
    Buffer out_;
    size_t countAt_ = 0;
    size_t end_ = 0;  // of the open block's window; 0 without one
};

class BlockReader {
public:
    BlockReader(Bytes packed, size_t size, const Format& format) : packed_(packed), size_(size), format_(format) {}

    // A code is a function of its first byte, and false when it can't be.
    Result<Buffer> unpack(auto code)
    {
        // Turns down a size that so few bytes can't yield before memory is reserved for it. For 8
        // bytes of runs, 1116 is too much, as 1116 / 124 is 9.
        if (size_ / format_.greatestGain > packed_.size())
            return Status::Damaged;
        out_.reserve(size_);
        // Stops at the full size, so the empty block that ImageLzPack puts last is left unread.
        while (has(countBytes) && out_.size() < size_) {
            // Read on its own because the operands of | have no fixed order. Bytes 2 and 1 make
            // 258 codes.
            const size_t low = next();
            for (size_t count = low | next() << 8; count > 0; count--)
                if (!has(1) || !code(next()))
                    return Status::Damaged;
            at_ = nextBlockAt(at_, format_);
        }
        if (out_.size() != size_)
            return Status::Damaged;
        return std::move(out_);
    }

    bool has(size_t count) const { return at_ + count <= packed_.size(); }
    // Unchecked: the caller has to ask has() first.
    size_t next() { return size_t(packed_[at_++]); }

    bool literals(size_t code)
    {
        const size_t count = code - format_.firstLiteralCode + 1;
        if (!has(count) || !fits(count))
            return false;
        const Bytes bytes = packed_.subspan(std::exchange(at_, at_ + count), count);
        out_.insert(out_.end(), bytes.begin(), bytes.end());
        return true;
    }

    bool run(size_t count)
    {
        if (!has(1) || !fits(count))
            return false;
        out_.resize(out_.size() + count, std::byte(next()));
        return true;
    }

    // It may reach into what it writes itself: each step then has twice as much to copy from.
    bool copy(size_t count, size_t distance)
    {
        // A greater distance would begin before the first byte unpacked. ImageLzUnpack never gives
        // 0, with which nothing would be copied.
        if (distance > out_.size() || !fits(count))
            return false;
        const size_t from = out_.size() - distance;
        size_t to = out_.size();
        out_.resize(to + count);
        // from stays while to moves on, so the step doubles and the two parts never overlap, as
        // memcpy demands. Distance 3 and count 10 go as 3, 6 and 1.
        for (size_t step; (step = std::min(to - from, out_.size() - to)) > 0; to += step)
            std::memcpy(&out_[to], &out_[from], step);
        return true;
    }

private:
    // literals, run and copy ask it before out_ grows, so out_ stays within size_ and the
    // difference can't wrap.
    bool fits(size_t count) const { return count <= size_ - out_.size(); }

    Bytes packed_;
    size_t size_;
    const Format& format_;
    size_t at_ = 0;
    Buffer out_;
};

Bytes chunkAt(Bytes data, size_t start) { return data.subspan(start, std::min(windowSize, data.size() - start)); }

size_t equalBytes(Bytes chunk, size_t earlier, size_t later, size_t most)
{
    const Bytes rest = chunk.subspan(later, std::min(most, chunk.size() - later));
    return size_t(std::mismatch(rest.begin(), rest.end(), chunk.begin() + ptrdiff_t(earlier)).first - rest.begin());
}

// The places of a chunk, chained by their first four bytes from the last to the first.
class CopyFinder {
public:
    struct Copy {
        size_t length = 0, distance = 0;
    };

    explicit CopyFinder(Bytes chunk) : chunk_(chunk), last_(1 << hashBits, none), before_(chunk.size()) {}

    // Places are asked for in rising order.
    Copy longestAt(size_t place)
    {
        Copy best;
        // Four bytes are hashed, so the last three places have no chain. The check also covers the
        // earlier places entered below.
        if (place + shortestCopy > chunk_.size())
            return best;
        // Enters the places passed since the last call, those inside a copy too, but not place
        // itself, which would otherwise find itself at distance 0.
        for (; entered_ < place; entered_++)
            before_[entered_] = std::exchange(chainOf(entered_), uint32_t(entered_));
        int triesLeft = patience;
        // Chains lead to ever smaller places, so behind the first that is too far all others are
        // too.
        for (size_t earlier = chainOf(place);
             earlier != none && place - earlier <= farthestCopy && triesLeft-- > 0 && best.length < longestCopy;
             earlier = before_[earlier]) {
            // Only a longer match wins, so of equal ones the nearest stays. Each gain renews the
            // tries.
            if (const size_t length = equalBytes(chunk_, earlier, place, longestCopy); length > best.length) {
                best = {length, place - earlier};
                triesLeft = patience;
            }
        }
        return best;
    }

private:
    static constexpr int hashBits = 15, patience = 50;
    static constexpr uint32_t none = UINT32_MAX;

    uint32_t& chainOf(size_t place)
    {
        // Different bytes may share a chain, so a match can be shorter than 4; packCopies checks
        // the length.
        return last_[loadNumber<uint32_t>(&chunk_[place]) * 2654435761u >> (32 - hashBits)];
    }

    Bytes chunk_;
    std::vector<uint32_t> last_, before_;
    size_t entered_ = 0;
};

bool packCopies(BlockWriter& out, Bytes chunk, auto goesOn)
{
    CopyFinder finder(chunk);
    size_t written = 0;
    for (size_t place = 0; place < chunk.size();) {
        const auto [length, distance] = finder.longestAt(place);
        if (length >= shortestCopy) {
            const size_t more = length - shortestCopy, back = distance - 1;
            out.addLiterals(chunk.subspan(written, place - written));
            // Length 300 at distance 1000 gives more = 296 and back = 999, written as A8 E7 32 in
            // hex. ImageLzUnpack puts the same bits together again.
            out.addCode({copyFlag | (more & 0x7F), back & 0xFF, back >> 8 << 4 | more >> 7});
            place += length;
        } else if (++place - written == copies.mostLiterals || place == chunk.size()) {
            out.addLiterals(chunk.subspan(written, place - written));
        } else {
            continue;
        }
        // Reached only after something was written; the continue above passes it by while literals
        // gather.
        if (!goesOn(written = place))
            return false;
    }
    return true;
}

}

Buffer PackRunBytes(Bytes data)
{
    BlockWriter out(runs);
    for (size_t start = 0; start < data.size(); start += windowSize) {
        const Bytes chunk = chunkAt(data, start);
        size_t written = 0;
        for (size_t place = 0; place < chunk.size();) {
            // Compares the chunk with itself one byte on, so equal bytes mean a repeated one: AAAB
            // has 2 of them and length 3.
            const size_t length = 1 + equalBytes(chunk, place, place + 1, longestRun - 1);
            if (length >= shortestRun) {
                out.addLiterals(chunk.subspan(written, place - written));
                out.addCode({length - shortestRun, size_t(chunk[place])});
                written = place + length;
            }
            place += length;
        }
        // Literals end with their chunk, but the block stays open for the next, unlike in
        // ImageLzPack.
        out.addLiterals(chunk.subspan(written));
    }
    return out.take();
}

Result<Buffer> UnpackRunBytes(Bytes packed, size_t size)
{
    BlockReader in(packed, size, runs);
    return in.unpack(
        [&](size_t code) { return code >= runs.firstLiteralCode ? in.literals(code) : in.run(code + shortestRun); });
}

Result<Buffer> ImageLzPack(Bytes data, const std::function<bool(size_t)>& goesOn)
{
    BlockWriter out(copies);
    for (size_t start = 0; start < data.size(); start += windowSize) {
        // done counts within the chunk, so start makes it a total. An empty goesOn is never asked.
        if (!packCopies(out, chunkAt(data, start), [&](size_t done) { return !goesOn || goesOn(start + done); }))
            return Status::Cancelled;
        out.endBlock();
    }
    // One without codes ends them all.
    out.beginBlock();
    return out.take();
}

Result<Buffer> ImageLzUnpack(Bytes packed, size_t size)
{
    BlockReader in(packed, size, copies);
    return in.unpack([&](size_t code) {
        if (!(code & copyFlag))
            return in.literals(code);
        if (!in.has(2))
            return false;
        // Separate declarators are evaluated in order, which fixes which byte is low.
        const size_t low = in.next(), high = in.next();
        return in.copy(((high & 0x0F) << 7 | (code & 0x7F)) + shortestCopy, (high >> 4 << 8 | low) + 1);
    });
}

}
