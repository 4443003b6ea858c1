// Writes GIF files: one picture with one colour table.

#include "filter/inner/pixels.h"

#include "common/records.h"

#include <algorithm>
#include <bit>
#include <unordered_map>

namespace filter {
namespace {

// Turns a picture of colour indexes into the bytes of a GIF. gifFileOf writes the head and colour
// table, then has packRows feed the indexes, pass by pass, to a Packer, whose bytes it cuts into
// pieces that each carry their length. Interlacing changes just one flag and the order of the
// rows. A Packer takes its indexes through add and is used up by finish.
constexpr uint8_t hasTable = 0x80, eightBitChannels = 0x70, isInterlaced = 0x40;
constexpr uint8_t pictureMark = ',', endMark = ';';
constexpr size_t longestPiece = 255;
constexpr uint32_t codeLimit = 4096;

struct Pass {
    int firstRow, step;
};
constexpr Pass plainPasses[] = {{0, 1}}, interlacedPasses[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}};

// Each run of indexes that has come before, with one more, gets a code of its own. Codes grow in
// width as they are given out; when none is left, all are forgotten.
class Packer {
public:
    // Codes below clearCode_ stand for single indexes, so an index must lie below it, and
    // clearCode_ + 1 ends the data. With 2 bits these two are 4 and 5, and 6 is the first free
    // code.
    explicit Packer(int indexBits) : clearCode_(1u << indexBits), next_(clearCode_ + 2) { put(clearCode_); }

    void add(uint8_t index)
    {
        if (!run_) {
            run_ = index;
        } else if (const auto [longer, isNew] = codes_.try_emplace(*run_ << 8 | index, next_); !isNew) {
            run_ = longer->second;
        } else {
            // With 2 bits, the indexes 1 1 1 1 go out as 1, 6, 1: code 6, made for the first pair,
            // covers the middle two.
            put(std::exchange(run_, index).value());
            if (++next_ == codeLimit)
                forget();
        }
    }

    std::vector<uint8_t> finish()
    {
        // add must have run at least once, or there is no run to put.
        put(*run_);
        next_++;  // as the reader does
        put(clearCode_ + 1);
        if (waitingBits_ > 0)
            bytes_.push_back(uint8_t(waiting_));
        return std::move(bytes_);
    }

private:
    void put(uint32_t code)
    {
        waiting_ |= code << waitingBits_;
        // A code is as wide as next_ - 1, the highest that can go out now: with next_ at 8 it
        // takes 3 bits, at 9 it takes 4.
        for (waitingBits_ += int(std::bit_width(next_ - 1)); waitingBits_ >= 8; waitingBits_ -= 8) {
            bytes_.push_back(uint8_t(waiting_));
            waiting_ >>= 8;
        }
    }

    void forget()
    {
        // Goes out before next_ falls back, as the reader still expects 12 bits here.
        put(clearCode_);
        codes_.clear();
        next_ = clearCode_ + 2;
    }

    const uint32_t clearCode_;
    uint32_t next_;
    std::unordered_map<uint32_t, uint32_t> codes_;
    std::optional<uint32_t> run_;
    uint32_t waiting_ = 0;
    int waitingBits_ = 0;
    std::vector<uint8_t> bytes_;
};

std::vector<uint8_t> packRows(const IndexedPicture& picture, int indexBits, std::span<const Pass> passes)
{
    Packer packer(indexBits);
    const auto width = size_t(picture.size.cx);
    for (const Pass& pass : passes)
        for (int row = pass.firstRow; row < picture.size.cy; row += pass.step)
            for (const uint8_t index : std::span(picture.indexes).subspan(size_t(row) * width, width))
                packer.add(index);
    return packer.finish();
}

}

std::vector<std::byte> gifFileOf(const IndexedPicture& picture, Interlaced interlaced)
{
    const int indexBits = std::max(2, int(std::bit_width(picture.table.size() - 1)));
    const auto width = uint16_t(picture.size.cx), height = uint16_t(picture.size.cy);
    RecordWriter file;
    file.fields('G', 'I', 'F', '8', '7', 'a', width, height, uint8_t(hasTable | eightBitChannels | (indexBits - 1)));
    file.unused(2);  // colour of the ground, shape of a pixel
    for (const COLORREF color : picture.table)
        file.fields(GetRValue(color), GetGValue(color), GetBValue(color));
    // The head can only tell a power of two as the length of the table: five colours need 3 bits,
    // so three unused entries, 9 bytes, follow.
    file.unused(3 * ((size_t{1} << indexBits) - picture.table.size()));

    file.fields(pictureMark);
    file.unused(4);  // its corner
    file.fields(width, height, uint8_t(interlaced == Interlaced::Yes ? isInterlaced : 0), uint8_t(indexBits));
    const std::vector<uint8_t> packed = packRows(
        picture, indexBits, interlaced == Interlaced::Yes ? std::span<const Pass>(interlacedPasses) : plainPasses);
    for (size_t at = 0; at < packed.size(); at++) {
        // 300 packed bytes become pieces of 255 and 45.
        if (at % longestPiece == 0)
            file.fields(uint8_t(std::min(longestPiece, packed.size() - at)));
        file.fields(packed[at]);
    }
    file.fields(uint8_t{0}, endMark);
    return std::move(file.out);
}

}
