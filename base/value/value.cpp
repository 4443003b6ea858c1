// What can be done with every value, whatever its kind.

#include "base/value/value.h"

#include "base/value/heap.h"
#include "base/value/keywords.h"
#include "base/value/kinds.h"
#include "common/records.h"

#include <cstring>

namespace base {
namespace {

// Carries out operations on script values by finding the kind of a value in the table of kinds and
// calling that kind's function for the task. A kind that has no such function makes the operation
// answer 0 or noValue, except that freeing and marking then fall back on the heap object behind
// the value. Conversions from text start from a type code instead, where the keyword types share
// one kind and are passed on to tell them apart. New objects come from the packet's heap, whose
// last error goes into the packet when there is no room.
const Kind* findKind(uint32_t number) { return number < kindCount ? kinds[number] : nullptr; }

// The kind that a type code names, for conversions from text.
const Kind* kindOfType(uint16_t type) { return findKind(isKeywordType(type) ? uint32_t{KindKeyword} : type); }

// Goes with kindOfType: type 130 becomes kind 31 with keyword type 130, type 9 stays kind 9 with
// 0.
uint16_t keywordTypeOf(uint16_t type) { return isKeywordType(type) ? type : 0; }

// Kind 34 needs its own test, as its words start at 0x88000000, beyond the range of isHeapValue.
bool hasObject(VALUE value) { return isHeapValue(value) || kindOf(value) == KindExtended; }

uint16_t frameOf(ENVPACKET* packet, VALUE value)
{
    const KIND kind = kindOf(value);
    return kind == KindBook || kind == KindLayer || kind == KindGraphic ? HeapCdbValueToFrame(packet->heap, value)
                                                                        : HeapValueToFrame(packet->heap, value);
}

const std::byte* findConstant(const ENVPACKET* packet, VALUE value)
{
    // A payload of 0x30010 in a literal means frame 3, offset 0x10; in the stack kinds the whole
    // number is the distance below the top.
    const uint32_t place = value.word & 0x3FFFFFF;
    // Expects one of the constant kinds, 4 to 8, since the test merely splits them at 6.
    if (kindOf(value) >= KindCStr)
        return place <= packet->stackTop - packet->stackLimit ? regionBase + Addr32(packet->stackTop - place) : nullptr;
    // The frame comes out of the value, so it is held against frameCount before the heap is asked
    // for its handler.
    const auto frame = uint16_t(place >> 16);
    const Addr32 handler = frame < packet->heap->frameCount ? HeapGetHandler(packet->heap, frame) : 0;
    return handler ? regionBase + Addr32(handler + uint16_t(place)) : nullptr;
}

}

void* newObject(ENVPACKET* packet, VALUE* out, uint16_t frame, KIND kind, uint32_t size)
{
    void* const data = VLHeapAlloc(packet->heap, frame, kind, size);
    if (data) {
        *out = HeapPointerToValue(packet->heap, data);
        return data;
    }
    *out = noValue;
    CDBsetPLErr(packet, SeverityNumber, packet->heap->lastError);
    return nullptr;
}

int newObject(ENVPACKET* packet, VALUE* out, uint16_t frame, KIND kind, const void* bytes, uint32_t size)
{
    void* const data = newObject(packet, out, frame, kind, size);
    if (!data)
        return 0;
    // The value in out names the object already; its bytes are undefined for readers until this
    // copy.
    std::memcpy(data, bytes, size);
    return 1;
}

// Passes the answer of a heap call through, so it must come before another heap call replaces
// lastError.
int orHeapError(ENVPACKET* packet, int done)
{
    if (!done)
        CDBsetPLErr(packet, SeverityNumber, packet->heap->lastError);
    return done;
}

// Puts missingObjectOfHeap in place of null; whoever must tell the two apart asks
// validConstantPlace.
const std::byte* constantOf(const ENVPACKET* packet, VALUE value)
{
    const std::byte* const found = findConstant(packet, value);
    return found ? found : static_cast<const std::byte*>(missingObjectOfHeap());
}

int validConstantPlace(ENVPACKET* packet, VALUE value) { return findConstant(packet, value) != nullptr; }

int VALUEinit(ENVPACKET* packet)
{
    packet->intl = nullptr;
    return 1;
}

void* VALUEnew(ENVPACKET* packet, uint32_t size)
{
    // newObject has to write a value somewhere, but the caller gets the pointer alone and gives it
    // back through VALUEdispose.
    VALUE unused;
    return newObject(packet, &unused, packet->frame, KindNone, size);
}

int VALUEdispose(ENVPACKET* packet, void* data) { return VLHeapFree(packet->heap, data); }

int VALUEfree(ENVPACKET* packet, VALUE value)
{
    const Kind* const kind = findKind(kindOf(value));
    // A kind's own function does the whole work: the heap block isn't freed here after it.
    if (kind && kind->free)
        return kind->free(packet, value);
    return hasObject(value) ? VLHeapFree(packet->heap, HeapValueToPointer(packet->heap, value)) : 0;
}

int VALUEmark(ENVPACKET* packet, VALUE value)
{
    const Kind* const kind = findKind(kindOf(value));
    if (kind && kind->mark)
        return kind->mark(packet, value);
    // Nothing to mark, yet the answer is the kind number, such as 2 for an integer, and so counts
    // as success.
    if (!hasObject(value))
        return kindOf(value);
    // Must come before the conversion to a pointer, which is then used for marking.
    if (!HeapValidateValue(packet->heap, value))
        return 0;
    HeapMarkFrame(packet->heap, HeapValueToPointer(packet->heap, value));
    return 1;
}

int VALUEvalidate(ENVPACKET* packet, VALUE value)
{
    const Kind* const kind = findKind(kindOf(value));
    return kind && kind->validate ? kind->validate(packet, value) : 0;
}

int VALUEcopy(ENVPACKET* packet, VALUE* out, uint16_t frame, VALUE value)
{
    // Sharing needs an explicit frame number. With currentFrame the kind's copy function is called
    // even if the value lies in that very frame.
    if (frame < currentFrame && hasObject(value) && frameOf(packet, value) == frame) {
        *out = value;
        return 1;
    }
    // Kinds get real frame numbers: 0xFFFE becomes the packet's frame, 0xFFFF becomes 0.
    if (frame == currentFrame)
        frame = packet->frame;
    else if (frame == globalFrame)
        frame = 0;
    *out = noValue;
    const Kind* const kind = findKind(kindOf(value));
    return kind && kind->copy ? kind->copy(packet, frame, out, value) : 0;
}

int VALUEtoSTRING(ENVPACKET* packet, VALUE* out, VALUE value)
{
    *out = noValue;
    // The value was passed as a copy, so out may point to the variable that it came from.
    const Kind* const kind = findKind(kindOf(value));
    return kind && kind->toString ? kind->toString(packet, out, value) : 0;
}

int VALUEfromSTRING(ENVPACKET* packet, uint16_t type, VALUE* out, VALUE text)
{
    *out = noValue;
    const Kind* const kind = kindOfType(type);
    return kind && kind->fromString ? kind->fromString(packet, out, text, keywordTypeOf(type)) : 0;
}

int VALUEfromSTRINGEx(ENVPACKET* packet, uint16_t number, VALUE* out, VALUE text, uint16_t keywordType)
{
    *out = noValue;
    const Kind* const kind = findKind(number);
    return kind && kind->fromString ? kind->fromString(packet, out, text, keywordType) : 0;
}

int VALUEtoC(ENVPACKET* packet, uint16_t type, CDatum* out, VALUE text)
{
    // Unlike in VALUEfromSTRING, out stays untouched when the kind has no such conversion.
    const Kind* const kind = kindOfType(type);
    return kind && kind->toC ? kind->toC(packet, out, text, keywordTypeOf(type)) : 0;
}

int VALUEtoCEx(ENVPACKET* packet, uint16_t number, CDatum* out, VALUE text, uint16_t keywordType)
{
    const Kind* const kind = findKind(number);
    return kind && kind->toC ? kind->toC(packet, out, text, keywordType) : 0;
}

int VALUEvalue(ENVPACKET* packet, CDatum* out, VALUE value)
{
    const Kind* const kind = findKind(kindOf(value));
    return kind && kind->data ? kind->data(packet, out, value) : 0;
}

uint32_t VALUEstreamSize(ENVPACKET* packet, VALUE value)
{
    const Kind* const kind = findKind(kindOf(value));
    const uint32_t body = kind && kind->streamSize ? kind->streamSize(packet, value) : 0;
    // A body of 6 bytes makes 8 with the kind number; 0 stays 0, so that it still means that
    // nothing can be stored.
    return body ? body + 2 : 0;
}

VALUE VALUEloadFromStream(ENVPACKET* packet, std::span<const std::byte> stream)
{
    if (stream.size() < 2)
        return noValue;
    const Kind* const kind = findKind(loadNumber<uint16_t>(stream.data()));
    return kind && kind->load ? kind->load(packet, stream.subspan(2)) : noValue;
}

int VALUEstoreToStream(ENVPACKET* packet, VALUE value, std::span<std::byte> stream)
{
    const Kind* const kind = findKind(kindOf(value));
    // Makes sure of the two bytes for the kind number; the kind's function gets the length of the
    // rest.
    if (!kind || !kind->store || stream.size() < 2)
        return 0;
    // What stands for a property enumeration is its name, a text like others.
    storeNumber<uint16_t>(stream.data(), kindOf(value) == KindPropEnum ? KindString : kindOf(value));
    // The kind number is written by now, so a failure here leaves the stream changed.
    return kind->store(packet, value, stream.subspan(2));
}

}
