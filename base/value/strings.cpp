// Texts: in the heap, in the code of a handler, on the machine's stack.

#include "base/value/heap.h"
#include "base/value/heaplayout.h"
#include "base/value/kinds.h"
#include "common/records.h"
#include "generated/scripterror.h"

#include <cstring>

namespace base {
namespace {

// Damaged code names texts in free memory, and the new one may lie there.
void put(char* to, std::string_view text)
{
    // An empty view may have a null pointer, which memmove must not be given even for 0 bytes.
    if (!text.empty())
        std::memmove(to, text.data(), text.size());
}

// The machine opens a handler's frame only when it must. Until then its texts lie in that of a caller.
std::byte* newText(ENVPACKET* packet, VALUE* out, uint32_t size)
{
    Heap& heap = heapOf(packet->heap);
    // With 4 frames open and the packet already at 5, the text goes into frame 3, the newest there
    // is.
    const uint16_t frame = std::min(packet->frame, uint16_t(heap.frameCount - 1));
    std::byte* const object = allocateInSection(heap, frame, KindString, size, out);
    return object ? object : static_cast<std::byte*>(newObject(packet, out, frame, KindString, size));
}

// A text is its own text, so the same value comes back and nothing is made. Whoever frees a
// converted value has to compare the two first.
int toString(ENVPACKET*, VALUE* out, VALUE value)
{
    *out = value;
    return 1;
}

// Gives the place of the characters, not a copy, so the pointer is good no longer than the text
// is.
int toText(ENVPACKET* packet, CDatum* out, VALUE value, uint16_t)
{
    out->text = VALUEstringPOINTER(packet, value);
    return 1;
}

int data(ENVPACKET* packet, CDatum* out, VALUE value) { return toText(packet, out, value, 0); }

// Makes a heap text out of any kind of text, in the frame that the caller names. Five characters
// take lengthWord + 6 bytes, the last being the closing zero.
int copy(ENVPACKET* packet, uint16_t frame, VALUE* out, VALUE value)
{
    const std::string_view text = textOf(packet, value);
    if (text.size() > longestString) {
        CDBsetPLErr(packet, SeverityNumber, ScriptError::StringTooLong);
        return 0;
    }
    auto* const object =
        static_cast<std::byte*>(newObject(packet, out, frame, KindString, uint32_t(text.size()) + lengthWord + 1));
    if (!object)
        return 0;
    storeNumber<uint16_t>(object, uint16_t(text.size()));
    std::memcpy(object + lengthWord, text.data(), text.size());
    object[lengthWord + text.size()] = {};
    return 1;
}

}

const Kind string = {.toString = toString,
                     .data = data,
                     .toC = toText,
                     .copy = copy,
                     .validate = validHeapValue,
                     .streamSize = textStreamSize,
                     .load = loadText,
                     .store = storeText};
// Shared by both kinds of text outside of the heap. They differ from heap texts in how their place
// is validated.
constexpr Kind literal = {.toString = toString,
                          .data = data,
                          .toC = toText,
                          .copy = copy,
                          .validate = validConstantPlace,
                          .streamSize = textStreamSize,
                          .load = loadText,
                          .store = storeText};
const Kind litStr = literal;
const Kind cStr = literal;

int VALUEnewSTRING(ENVPACKET* packet, VALUE* out, const char* text, uint32_t length)
{
    *out = noValue;
    // A length of 0 means that the text is measured up to its closing zero. The cap keeps an
    // enormous length from wrapping to a small one, so that reserveString still refuses it.
    if (length == 0 && text) {
        const size_t measured = std::strlen(text);
        length = uint32_t(std::min<size_t>(measured, 0xFFFFFFFF));
    }
    char* const copy = reserveString(packet, out, length);
    if (!copy)
        return 0;
    if (text)
        put(copy, {text, length});
    else
        std::memset(copy, 0, length);
    return 1;
}

// Writes the length and the closing zero but leaves the characters to the caller, who must fill
// all of them.
char* reserveString(ENVPACKET* packet, VALUE* out, uint32_t length)
{
    *out = noValue;
    // Tested before the size is reckoned below, where a length near 2^32 would wrap to a few
    // bytes.
    if (length > longestString) {
        packet->heap->lastError = ScriptError::StringTooLong;
        CDBsetPLErr(packet, SeverityNumber, ScriptError::StringTooLong);
        return nullptr;
    }
    std::byte* const object = newText(packet, out, length + lengthWord + 1);
    if (!object)
        return nullptr;
    storeNumber<uint16_t>(object, uint16_t(length));
    object[lengthWord + length] = {};
    return reinterpret_cast<char*>(object) + lengthWord;
}

char* appendToString(ENVPACKET* packet, VALUE* text, std::string_view first, std::string_view second, uint32_t spare)
{
    // Null for texts outside of the heap, which can't be extended where they are and so get a new
    // object below.
    std::byte* object = kindOf(*text) == KindString ? inHeap(packet, *text) : nullptr;
    const std::string_view old = object
        ? std::string_view(reinterpret_cast<char*>(object) + lengthWord, loadNumber<uint16_t>(object))
        : textOf(packet, *text);
    const size_t length = old.size() + first.size() + second.size();
    if (length > longestString) {
        packet->heap->lastError = ScriptError::StringTooLong;
        CDBsetPLErr(packet, SeverityNumber, ScriptError::StringTooLong);
        return nullptr;
    }
    const auto size = uint32_t(lengthWord + length + 1);
    // The text is extended in place if its object is marked as growing and has the room. Others
    // are replaced, as further variables may share them. With 10 + 3 + 2 characters and 100 to
    // spare, the new object has room for 115, and later calls write into it until that is used up.
    if (!object || !isGrowing(object) || roomOfObject(object) < size) {
        VALUE larger;
        object = newText(packet, &larger, std::min(size + spare, heapObjectLimit));
        if (!object)
            return nullptr;
        put(reinterpret_cast<char*>(object) + lengthWord, old);
        *text = larger;
        setGrowing(object, spare != 0);
    } else if (spare == 0) {
        // Without spare room the growing is over: the next call will make a new object instead of
        // changing this one.
        setGrowing(object, false);
    }
    // A part may be the old text itself, so the end is written last.
    char* const whole = reinterpret_cast<char*>(object) + lengthWord;
    // The new characters go behind the old ones, so a part that is the old text itself is still
    // whole while it is copied.
    put(whole + old.size(), first);
    put(whole + old.size() + first.size(), second);
    whole[length] = 0;
    storeNumber<uint16_t>(object, uint16_t(length));
    return whole;
}

int ValuenewLITSTR(ENVPACKET* packet, VALUE* out, uint16_t offset)
{
    *out = makeValue(KindLitStr, uint32_t{packet->frame} << 16 | offset);
    return 1;
}

int ValuenewCSTR(ENVPACKET* packet, VALUE* out, const void* onMachineStack)
{
    *out = makeValue(KindCStr, packet->stackTop - AddrOf(onMachineStack));
    return 1;
}

char* VALUEstringPOINTER(ENVPACKET* packet, VALUE text)
{
    switch (kindOf(text)) {
    case KindString:
        return reinterpret_cast<char*>(inHeap(packet, text)) + lengthWord;
    case KindLitStr:
    case KindCStr:
        return const_cast<char*>(reinterpret_cast<const char*>(constantOf(packet, text)));
    default:
        return nullptr;
    }
}

// Heap texts know their length, so zero bytes within them count. Others are measured up to the
// first zero at every call, and what isn't a text has length 0.
uint32_t VALUEstringLENGTHex(ENVPACKET* packet, VALUE text)
{
    if (kindOf(text) == KindString)
        return loadNumber<uint16_t>(inHeap(packet, text));
    const char* const characters = VALUEstringPOINTER(packet, text);
    return characters ? uint32_t(std::strlen(characters)) : 0;
}

uint16_t VALUEstringLENGTH(ENVPACKET* packet, VALUE text)
{
    // Capped, not cut off: 70000 gives 65535, where the bare conversion would give 4464.
    return uint16_t(std::min<uint32_t>(VALUEstringLENGTHex(packet, text), 0xFFFF));
}

}
