// The one entry through which 16-bit callers reach the functions. Their addresses of 16:16
// bits are those of the address region.

#include "inet/inet.h"

#include "inet/inner/task.h"
#include "platform/memory.h"

#include <cstring>

namespace {

struct Head {
    uint32_t code, count;
};

struct Entry {
    Addr32 address;  // 0: the value is all
    uint32_t value, size;
};

struct BadAddress {
    size_t entry;
    Addr32 address;
};

template<class T> T recordAt(uint64_t address, size_t entry)
{
    if (address > UINT32_MAX || !InRegion(Addr32(address), sizeof(T)))
        throw BadAddress{entry, Addr32(address)};
    T record;
    std::memcpy(&record, PtrOf(Addr32(address)), sizeof record);
    return record;
}

template<class T> T argumentIn(Addr32 block, size_t index)
{
    if (index >= recordAt<Head>(block, index).count)
        throw BadAddress{index, 0};
    const auto entry = recordAt<Entry>(uint64_t{block} + sizeof(Head) + index * sizeof(Entry), index);
    if (entry.address && !InRegion(entry.address, entry.size))
        throw BadAddress{index, entry.address};
    const uint32_t word = entry.address ? entry.address : entry.value;
    if constexpr (std::is_pointer_v<T>) {
        if (word && !TextAt(word, entry.address ? entry.size : slotBytes))
            throw BadAddress{index, word};
        return static_cast<T>(PtrOf(word));
    } else {
        return T(word);
    }
}

template<class... A> OSSTRING32 callWith(OSSTRING32 (*function)(A...), [[maybe_unused]] Addr32 block)
{
    return [&]<size_t... index>(std::index_sequence<index...>) {
        return function(argumentIn<A>(block, index)...);
    }(std::index_sequence_for<A...>());
}

template<auto function> OSSTRING32 call(Addr32 block) { return callWith(function, block); }

OSSTRING32 seekByDistance(const char* alias, int32_t distance, const char* origin)
{
    return INetSeek(alias, origin, distance);
}

// By the caller's number.
constexpr OSSTRING32 (*functions[])(Addr32) = {
    call<INetNewObject>,  // 0
    call<INetDestroyObject>,
    call<INetGetProperty>,
    call<INetSetProperty>,
    call<INetGetDirectoryList>,
    call<INetCreateDirectory>,  // 5
    call<INetRemoveDirectory>,
    call<INetPutFile>,
    call<INetPutCurrentFile>,
    call<INetGetFile>,
    call<INetGetCurrentFile>,  // 10
    call<INetIsFileCurrent>,
    call<INetSetListDelimiter>,
    nullptr,
    call<INetRead>,
    call<seekByDistance>,  // 15
    call<INetWrite>,
    call<INetClose>,
    call<INetGetSessionList>,
    call<INetSetUrlFromParts>,
    call<INetGetRelativeUrl>,  // 20
    call<INetSetRelativeUrl>,
    call<INetGetLastErrorCode>,
    call<INetGetLastErrorText>,
    call<INetGetSystemErrorCode>,
    call<INetGetRemoteErrorCode>,  // 25
};

}

OSSTRING32 CallINetAPI16(Addr32 block)
{
    try {
        const uint32_t code = recordAt<Head>(block, 0).code;
        return code < std::size(functions) && functions[code] ? functions[code](block) : 0;
    } catch (const BadAddress& bad) {
        return inet::refuseAddress(int(bad.entry + 1), bad.address);
    }
}
