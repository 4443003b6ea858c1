// The table of kinds, and the operations that several of them share.

#include "base/value/kinds.h"

#include "base/value/heap.h"
#include "common/records.h"
#include "generated/scripterror.h"

#include <cstring>

namespace base {

// Maps each kind number to its row of operations and supplies the ones that rows share: plain
// words, texts and elements of lists. Immediates go to a stream as their own word; most other
// kinds go as text and come back as strings. The size function and the store function of a pair
// must agree, since the first tells how much room the second will need. This empty row has null
// for every operation, so the defaults noted in the struct apply.
static const Kind none;  // numbers that no value has

// The position is the kind's number, so a row can't be moved or left out: book stands at 20 and
// extended at 34, the numbers that the heap uses too.
const Kind* const kinds[kindCount] = {
    // clang-format off
    &none,          &constant,      &integer,       &color,         &litStr,        // 0
    &litDbl,        &cStr,          &cDbl,          &cPoint,        &string,        // 5
    &doubleNumber,  &longNumber,    &point,         &rect,          &date,          // 10
    &time,          &stack,         &array,         &colorTable,    &icon,          // 15
    &book,          &layer,         &graphic,       &none,          &none,          // 20
    &resource,      &cdbBook,       &cdbLayer,      &cdbGraphic,    &none,          // 25
    &none,          &keyword,       &rgbColor,      &propEnum,      &extended,      // 30
    // clang-format on
};

int copyWord(ENVPACKET*, uint16_t, VALUE* out, VALUE value)
{
    *out = value;
    return 1;
}

int validWord(ENVPACKET*, VALUE) { return 1; }

int validHeapValue(ENVPACKET* packet, VALUE value) { return HeapValidateValue(packet->heap, value); }

int copyElement(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE value)
{
    // VALUEcopy gets globalFrame in place of frame 0, whereas the copy operation of a row takes
    // the plain number.
    const KIND kind = kindOf(value);
    // The machine writes over the fraction that an element holds, so nobody else may hold it.
    if (kind != KindStack && kind != KindArray && kind != KindDouble)
        return VALUEcopy(packet, out, frame ? frame : globalFrame, value);
    *out = noValue;
    if (kind == KindDouble)
        return kinds[kind]->copy(packet, frame, out, value);
    const Nesting nesting;
    // The depth counts this call too, and one more is added for the list around it: at a depth of
    // 199 the copy is still made, at 200 it fails with NoMemory and out stays noValue.
    if (nesting.isTooDeep(1))
        return CDBsetPLErr(packet, SeverityNumber, ScriptError::NoMemory), 0;
    return kinds[kind]->copy(packet, frame, out, value);
}

uint32_t wordStreamSize(ENVPACKET*, VALUE) { return sizeof(VALUE); }

VALUE loadWord(ENVPACKET*, std::span<const std::byte> body)
{
    if (body.size() < sizeof(VALUE))
        return noValue;
    // Damage must not make a word that names a place in the heap.
    const VALUE value{loadNumber<uint32_t>(body.data())};
    // The range is tested before the table is indexed, as a damaged word can hold any number. Only
    // kinds whose row names loadWord itself pass.
    return kindOf(value) < kindCount && kinds[kindOf(value)]->load == loadWord ? value : noValue;
}

int storeWord(ENVPACKET*, VALUE value, std::span<std::byte> body)
{
    if (body.size() < sizeof value)
        return 0;
    storeNumber<uint32_t>(body.data(), value.word);
    return 1;
}

namespace {

// The text form of a value, freed again when it was made for us.
class Text {
public:
    Text(ENVPACKET* packet, VALUE value) : packet_(packet), value_(value), text_(noValue)
    {
        made_ = VALUEtoSTRING(packet, &text_, value);
    }
    ~Text()
    {
        // A value that is its own text may come back as the same word; that one belongs to the
        // caller and must not be freed.
        if (made_ && text_ != value_)
            VALUEfree(packet_, text_);
    }
    Text(const Text&) = delete;
    Text& operator=(const Text&) = delete;

    // The view is good only while this object lives. A failed conversion looks like an empty text.
    std::string_view get() const { return made_ ? textOf(packet_, text_) : std::string_view(); }

private:
    ENVPACKET* packet_;
    VALUE value_, text_;
    bool made_ = false;
};

constexpr size_t textFrame = 3;  // length in front, NUL behind

}

uint32_t textStreamSize(ENVPACKET* packet, VALUE value)
{
    const Text text(packet, value);
    const size_t length = text.get().size();
    // The length must fit its u16 field, and 0 means that the value can't be stored. "abc" needs 6
    // bytes.
    return length == 0 || length > 0xFFFF ? 0 : uint32_t(length + textFrame);
}

VALUE loadText(ENVPACKET* packet, std::span<const std::byte> body)
{
    if (body.size() < textFrame)
        return noValue;
    const size_t length = loadNumber<uint16_t>(body.data());
    // The size was found to be at least 3 above, so the subtraction can't wrap.
    if (length > body.size() - textFrame)
        return noValue;
    VALUE text;
    newString(packet, &text, {reinterpret_cast<const char*>(body.data()) + 2, length});
    return text;
}

int storeText(ENVPACKET* packet, VALUE value, std::span<std::byte> body)
{
    const Text made(packet, value);
    const std::string_view text = made.get();
    // Repeats the limits of textStreamSize, because the text is made anew here and the body may be
    // too small for it.
    if (text.empty() || text.size() > 0xFFFF || body.size() < text.size() + textFrame)
        return 0;
    storeNumber<uint16_t>(body.data(), uint16_t(text.size()));
    std::memcpy(body.data() + 2, text.data(), text.size());
    body[2 + text.size()] = {};
    return 1;
}

}
