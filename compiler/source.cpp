// Compresses and expands the text of scripts.

#include "compiler/inner/source.h"

#include "common/records.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace compiler {
namespace {

// Turns the text of a script into a byte stream and back. Compressor walks the text once and picks
// a code by the character at hand: line end, blank, beginning of a word or anything else. Expander
// reads codes until a zero byte ends the stream. Both rely on the same code values and the same
// table of words, so changing either changes what existing streams say. References reach back into
// the compressed bytes, not into the text, and copy those bytes as they stand. Each object moves
// its result out at the end and so serves one call.
constexpr size_t mostBytes = 65535;
constexpr uint8_t mark = 0xF8;

// The high four bits choose the form and the low four carry a number that is added to it.
// LongNumber is no form of its own but a bit added to the two word forms: one more byte then
// follows. Run takes the last value of the Blanks group, which therefore ends at 0xFE, 16 blanks.
// Bytes from 1 to 127 stand for themselves.
enum Code : uint8_t {
    WordAndBlank = 0x80,
    Word = 0xA0,
    LongNumber = 0x10,
    Near = 0xC0,
    Far = 0xD0,
    LineEnd = 0xE0,
    Blanks = 0xF0,
    Run = 0xFF,
};
constexpr size_t shortNumbers = 16;

// A word's index is its code in the stream, so inserting or moving a word alters the meaning of
// existing streams. Former words count here too: they can still be expanded, though WrittenWords
// never yields them.
constexpr auto words = std::to_array<std::string_view>({
#define SOURCEWORDS(...) __VA_ARGS__,
#define FORMERWORDS(...) __VA_ARGS__,
#include "compiler/sourcewords.def"
#undef SOURCEWORDS
#undef FORMERWORDS
});
// A long number has 12 bits, four in the first byte and eight in the second, so no code may go
// beyond 4095.
static_assert(words.size() == 994);

// Codes of words, in the slot that a word's hash tells or behind it.
class WrittenWords {
public:
    static constexpr uint16_t none = 0xFFFF;

    WrittenWords()
    {
        slots_.fill(none);
        uint16_t code = 0;
        // Of two equal words the first one is written.
        const auto add = [&](std::initializer_list<std::string_view> each) {
            for (const std::string_view word : each) {
                size_t slot = hash(word);
                while (slots_[slot] != none && words[slots_[slot]] != word)
                    slot = next(slot);
                if (slots_[slot] == none)
                    slots_[slot] = code;
                // A repeated word keeps its first slot but still uses up a code, just as it uses
                // up an index in words.
                code++;
            }
        };
#define SOURCEWORDS(...) add({__VA_ARGS__});
// Former words only move the count on, so that the words behind them get codes equal to their
// indexes.
#define FORMERWORDS(...) code = uint16_t(code + std::initializer_list<std::string_view>{__VA_ARGS__}.size());
#include "compiler/sourcewords.def"
#undef SOURCEWORDS
#undef FORMERWORDS
    }

    uint16_t find(std::string_view word) const
    {
        size_t slot = hash(word);
        while (slots_[slot] != none && words[slots_[slot]] != word)
            slot = next(slot);
        return slots_[slot];
    }

private:
    // Far more slots than words: a search for an unknown word must meet an empty slot, or it would
    // never end.
    static constexpr size_t size = 4096;

    static size_t next(size_t slot) { return (slot + 1) % size; }
    static size_t hash(std::string_view word)
    {
        uint32_t hash = 0;
        for (const char c : word)
            hash = hash * 31 + uint8_t(c);
        return hash % size;
    }

    std::array<uint16_t, size> slots_;
};

constexpr bool startsWord(char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_'; }
constexpr bool isInWord(char c) { return startsWord(c) || (c >= '0' && c <= '9'); }

size_t runOf(char c, std::string_view text, size_t from, size_t most)
{
    size_t end = from;
    while (end < text.size() && end - from < most && text[end] == c)
        end++;
    return end - from;
}

class Compressor {
public:
    explicit Compressor(std::string_view text) : text_(text)
    {
        out_.reserve(text.size() / 2 + 16);
        before_.reserve(text.size() / 2 + 16);
    }

    std::optional<std::vector<uint8_t>> compress(bool marked)
    {
        if (marked)
            out_.push_back(mark);
        // The limit also keeps positions within the 16 bits that pieces_ and far references have.
        // If it stops the loop early, the closing zero lifts the size above mostBytes and the
        // answer is nothing, never a text cut short.
        while (at_ < text_.size() && out_.size() < mostBytes) {
            const char c = text_[at_];
            // The code of a line end has room for 15 blanks of indentation, and the next round
            // takes the rest. A line end with 20 blanks becomes 0xEF, then 0xF3 for the other
            // five.
            if (c == '\r' && text_.substr(at_ + 1).starts_with('\n')) {
                const size_t blanks = runOf(' ', text_, at_ + 2, 15);
                put(LineEnd + blanks);
                at_ += 2 + blanks;
            } else if (c == ' ') {
                putBlanks();
            } else if (startsWord(c)) {
                putWord();
            } else {
                putRun(c);
            }
        }
        put(0);
        if (out_.size() > mostBytes)
            return std::nullopt;
        return std::move(out_);
    }

private:
    void put(size_t byte) { out_.push_back(uint8_t(byte)); }

    void putBlanks()
    {
        const size_t blanks = runOf(' ', text_, at_, 16);
        at_ += blanks;
        // Ten blanks would give 0xF0 + 8, which is the mark. At the very beginning they are
        // written as nine, 0xF7, and a single one. Behind a real mark out_ isn't empty, and the
        // code can stand.
        if (blanks == 1) {
            put(' ');
        } else if (out_.empty() && Blanks + blanks - 2 == mark) {
            // At the beginning this code would say something else.
            put(mark - 1);
            put(' ');
        } else {
            put(Blanks + blanks - 2);
        }
    }

    void putRun(char c)
    {
        const size_t count = runOf(c, text_, at_, 256);
        // A byte from 0x80 up would be read as a code, so even a single one is written as a run:
        // 0xE4 becomes 0xFF, 0xE4, 0. Below that a run takes three bytes and pays from four
        // characters on.
        if (uint8_t(c) < 0x80 && count <= 3) {
            put(uint8_t(c));
            at_++;
            return;
        }
        put(Run);
        put(uint8_t(c));
        put(count - 1);
        at_ += count;
    }

    void putWord()
    {
        size_t end = at_ + 1;
        while (end < text_.size() && isInWord(text_[end]))
            end++;
        const std::string_view word = text_.substr(at_, end - at_);
        static const WrittenWords written;
        if (const uint16_t code = written.find(word); code != WrittenWords::none) {
            at_ = end;
            // One blank behind the word is part of its code and takes no byte; further blanks are
            // left to putBlanks.
            const bool blank = at_ < text_.size() && text_[at_] == ' ';
            at_ += blank;
            const uint8_t form = blank ? WordAndBlank : Word;
            if (code < shortNumbers) {
                put(form + code);
            } else {
                // Code 300 with a blank behind the word becomes 0x91, 44, since 300 is 1 * 256 +
                // 44.
                put(form + LongNumber + code / 256u);
                put(code % 256u);
            }
        } else if (word.size() < shortest || !putReference(word.size())) {
            out_.insert(out_.end(), word.begin(), word.end());
            at_ = end;
        }
    }

    // The longest piece that the word and what follows it begin with, as far as a
    // reference can tell; of equal ones the last. It must cover the whole word.
    bool putReference(size_t word)
    {
        constexpr size_t longestNear = 18, longestFar = 19, reach = 258;
        const size_t written = out_.size();
        enterPieces();
        size_t near = 0, far = 0, nearAt = 0, farAt = 0;
        // The chain leads from the newest piece to older ones, so pieces within near reach come
        // first, and a later one of equal length doesn't replace the best.
        for (uint16_t piece = pieces_[hash(&text_[at_])]; piece && far < longestFar; piece = before_[piece - 1u]) {
            const size_t from = piece - 1u;
            const bool isNear = written - from <= reach;
            // A piece must end before the reference that is about to be written, hence written -
            // from.
            const size_t most = std::min({isNear ? longestNear : longestFar, written - from, text_.size() - at_});
            size_t& best = isNear ? near : far;
            // A longer match must also agree at the byte just behind the best one, so a difference
            // there spares the full comparison.
            if (best >= most || out_[from + best] != uint8_t(text_[at_ + best]))
                continue;
            size_t length = 0;
            while (length < most && out_[from + length] == uint8_t(text_[at_ + length]))
                length++;
            if (length >= shortest && length > best) {
                best = length;
                (isNear ? nearAt : farAt) = from;
            }
        }
        // At equal length the near form wins, with two bytes instead of three. A piece of 7 bytes
        // that begins 40 back becomes 0xC4, 37. A word longer than a reference can tell passes
        // with the greatest length, and the main loop goes on with its rest.
        if (near >= far && near >= std::min(word, longestNear)) {
            put(Near + near - 3);
            put(written - nearAt - 3);
            at_ += near;
        } else if (far >= 4 && far >= std::min(word, longestFar)) {
            put(Far + far - 4);
            // Low byte first, in the order in which distance() loads it.
            put((written - farAt) % 256);
            put((written - farAt) / 256);
            at_ += far;
        } else {
            return false;
        }
        return true;
    }

    // Pieces of three bytes are found by a hash: the last one, and from each the one
    // before it. Positions count from 1.
    static size_t hash(const auto* bytes)
    {
        // Without the casts equal letters could hash differently, as the text has char and out_
        // has uint8_t.
        return (uint8_t(bytes[0]) * 961u + uint8_t(bytes[1]) * 31u + uint8_t(bytes[2]))
            % std::tuple_size_v<decltype(pieces_)>;
    }
    void enterPieces()
    {
        // Catches up with out_ right before a search. The last two bytes wait, since they don't
        // begin a full piece yet. Each position adds one entry to before_, so piece - 1 is its
        // index there, and 0 ends a chain.
        for (; entered_ + shortest <= out_.size(); entered_++) {
            uint16_t& last = pieces_[hash(&out_[entered_])];
            before_.push_back(last);
            last = uint16_t(entered_ + 1);
        }
    }

    static constexpr size_t shortest = 3;

    std::string_view text_;
    size_t at_ = 0;
    std::vector<uint8_t> out_;
    std::array<uint16_t, 4096> pieces_{};
    std::vector<uint16_t> before_;
    size_t entered_ = 0;
};

// Each code says how far it reaches back; a reference to a reference goes on from
// there. The compressor makes none.
constexpr int mostSteps = 16;

class Expander {
public:
    explicit Expander(std::span<const uint8_t> stream) : stream_(stream)
    {
        script_.text.reserve(std::min(stream.size() * 2, mostBytes));
    }

    std::optional<ExpandedScript> expand()
    {
        // Only the first byte can be the mark; anywhere else 0xF8 means ten blanks.
        if (!stream_.empty() && stream_[0] == mark) {
            script_.marked = true;
            at_ = 1;
        }
        // The closing zero must be read while the text is below the limit, so the longest result
        // has 65534 bytes.
        while (script_.text.size() < mostBytes) {
            const std::optional<uint8_t> code = next();
            if (!code)
                return std::nullopt;
            if (*code == 0)
                return std::move(script_);
            if (!take(*code))
                return std::nullopt;
        }
        return std::nullopt;
    }

private:
    std::optional<uint8_t> next() { return at_ < stream_.size() ? std::optional(stream_[at_++]) : std::nullopt; }

    bool take(uint8_t code)
    {
        std::string& text = script_.text;
        const size_t low = code & 15;
        switch (code & 0xF0) {
        case WordAndBlank:
        case WordAndBlank + LongNumber:
        case Word:
        case Word + LongNumber: {
            size_t number = low;
            if (code & LongNumber) {
                const std::optional<uint8_t> rest = next();
                // If the second byte is missing, the number becomes one that the test below
                // rejects.
                number = rest ? low * 256 + *rest : words.size();
            }
            if (number >= words.size())
                return false;
            text += words[number];
            // This bit is set in Word and clear in WordAndBlank.
            if (!(code & 0x20))
                text += ' ';
            return true;
        }
        case Near:
        case Far:
            return copy(code);
        case LineEnd:
            text += "\r\n";
            text.append(low, ' ');
            return true;
        case Blanks: {
            if (code != Run) {
                text.append(low + 2, ' ');
                return true;
            }
            const std::optional<uint8_t> character = next(), count = next();
            if (!character || !count || *character == 0)
                return false;
            text.append(*count + 1u, char(*character));
            return true;
        }
        default:
            text += char(code);
            return true;
        }
    }

    // How far the reference at this place reaches back; 0: damaged.
    size_t distance(size_t place) const
    {
        // The 3 added here keeps a near distance from being 0, which leaves 0 free to report
        // damage. A far distance stored as 0 counts as damage too.
        if (stream_[place] < Far)
            return place + 1 < stream_.size() ? stream_[place + 1] + 3u : 0;
        return place + 2 < stream_.size() ? loadNumber<uint16_t>(&stream_[place + 1]) : 0u;
    }

    bool copy(uint8_t code)
    {
        const size_t start = at_ - 1;
        size_t from = start;
        int steps = 0;
        // Distances count from the first byte of the reference that holds them, so from only moves
        // towards the beginning.
        do {
            const size_t back = distance(from);
            if (back == 0 || back > from || steps++ == mostSteps)
                return false;
            from -= back;
        } while (stream_[from] >= Near && stream_[from] < LineEnd);

        // Length and size come from the code that was read, whatever references were followed on
        // the way.
        const size_t length = (code & 15) + (code < Far ? 3u : 4u);
        at_ = start + (code < Far ? 2 : 3);
        // The piece may not run into the reference itself. If that leaves too few bytes, or a zero
        // is among them, the stream is damaged.
        const auto piece = stream_.subspan(from, std::min(length, start - from));
        if (piece.size() < length || std::ranges::find(piece, 0) != piece.end())
            return false;
        script_.text.append(piece.begin(), piece.end());
        return true;
    }

    std::span<const uint8_t> stream_;
    size_t at_ = 0;
    ExpandedScript script_;
};

}

// Answers nothing if the stream, mark and closing zero included, would exceed 65535 bytes.
std::optional<std::vector<uint8_t>> CompressScript(std::string_view text, bool marked)
{
    return Compressor(text).compress(marked);
}

// Answers nothing for a damaged stream or a text that is too long; bytes behind the closing zero
// are ignored.
std::optional<ExpandedScript> ExpandScript(std::span<const uint8_t> stream) { return Expander(stream).expand(); }

}
