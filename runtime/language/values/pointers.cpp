// Memory that scripts reach by address: blocks that they asked for, and those that functions of linked libraries gave
// them.
//
// An address from a script may be anything, so nothing but live blocks is read or written. Everything else that lies in
// the region, such as the script heap, compiled code and books, is out of reach.

#include "common/records.h"
#include "pcode/routinecalls.h"
#include "runtime/machine/plainvalues.h"
#include "runtime/shared/environment.h"

#include <cstring>

namespace runtime {
namespace {

// Null: an error was recorded.
void* placeOf(POINT pointer, uint16_t offset, size_t bytes)
{
    const Addr32 address = MAKELONG(uintptr_t(pointer.y), uintptr_t(pointer.x)) + offset;
    if (InHeapBlock(address, bytes))
        return PtrOf(address);
    raiseError(SeverityNumber, Status::OutOfRange);
    return nullptr;
}

// Parameters as the routines receive them: what to write, the pointer, the bytes behind it, and whether to write at
// all. The result is what was there before.

template<class InMemory, class T> T access(T value, POINT pointer, uint16_t offset, bool writes)
{
    void* const place = placeOf(pointer, offset, sizeof(InMemory));
    if (!place)
        return 0;
    const T before = T(loadNumber<InMemory>(place));
    if (writes)
        storeNumber<InMemory>(place, InMemory(value));
    return before;
}

VALUE accessCharacter(const char* value, POINT pointer, uint16_t offset, bool writes)
{
    auto* const place = static_cast<char*>(placeOf(pointer, offset, 1));
    if (!place)
        return emptyValue;
    const VALUE before = textValue({place, size_t(*place != 0)});
    if (writes)
        *place = value ? *value : char(0);
    return before;
}

VALUE accessText(std::string_view value, POINT pointer, uint16_t offset, bool writes)
{
    const bool fills = writes && value.data();
    auto* const place = static_cast<char*>(placeOf(pointer, offset, fills ? value.size() + 1 : 1));
    if (!place)
        return emptyValue;
    // What was there may be anything, and no text at all.
    const VALUE before = textValue(TextAt(AddrOf(place), slotBytes).value_or(""));
    if (fills)
        std::memmove(place, value.data(), value.size() + 1);
    return before;
}

}

#define POINTERS(name, ...) \
    BUILTIN(name, (__VA_ARGS__)) \
    BUILTIN(name##32, (__VA_ARGS__))
POINTERS(PointerChar, accessCharacter)
POINTERS(PointerByte, access<uint8_t, uint16_t>)
POINTERS(PointerShort, access<int16_t, int16_t>)
POINTERS(PointerWord, access<uint16_t, uint16_t>)
POINTERS(PointerLong, access<int32_t, int32_t>)
POINTERS(PointerDword, access<uint32_t, uint32_t>)
POINTERS(PointerPointer, access<uint32_t, uint32_t>)
POINTERS(PointerDouble, access<double, double>)
POINTERS(PointerFloat, access<float, double>)
POINTERS(PointerString, accessText)
#undef POINTERS
BUILTIN(PointerInt, (access<int32_t, int32_t>))

}
