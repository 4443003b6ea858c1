// Texts and error numbers as results for scripts.

#include "util/resultblocks.h"

#include "platform/memory.h"

#include <cstring>

namespace {

// Lies in the process heap, as do its texts: others free them too.
struct ResultRecord {
    uint32_t size;
    Addr32 first, second;
    uint16_t error, unused;
};
static_assert(sizeof(ResultRecord) == 16);

ResultRecord* recordOf(OSSTRING32 value)
{
    return value < 0x10000 || !InRegion(value, sizeof(ResultRecord)) ? nullptr
                                                                     : static_cast<ResultRecord*>(PtrOf(value));
}

// False without memory.
bool copyText(const char* text, Addr32& copy)
{
    if (!text)
        return true;
    const size_t bytes = std::strlen(text) + 1;
    void* const block = HeapAlloc(GetProcessHeap(), 0, bytes);
    if (block)
        std::memcpy(block, text, bytes);
    copy = AddrOf(block);
    return block != nullptr;
}

ThunkingLayersErrorFunc errorFunction = nullptr;

}

OSSTRING32 OSSTRING32_Create(const char* first, uint16_t error, const char* second)
{
    if (!first && !second)
        return error;
    auto* const record =
        static_cast<ResultRecord*>(HeapAlloc(GetProcessHeap(), HEAP_ZERO_MEMORY, sizeof(ResultRecord)));
    if (!record)
        return resultWithoutMemory;
    record->size = sizeof *record;
    record->error = error;
    if ((!copyText(first, record->first) || !copyText(second, record->second)) && record->error == 0)
        record->error = resultWithoutMemory;
    return AddrOf(record);
}

OSSTRING32 OSSTRING32_CreateHandle(HGLOBAL text, uint16_t error)
{
    if (!text)
        return error;
    const auto* const characters = static_cast<const char*>(GlobalLock(text));
    if (!characters)
        return blockNotLocked;
    // The block may be full to its last byte.
    const std::string copy(characters, strnlen(characters, GlobalSize(text)));
    GlobalUnlock(text);
    return OSSTRING32_Create(copy.c_str(), 0, nullptr);
}

const char* OSSTRING32_GetString(OSSTRING32 value)
{
    const ResultRecord* const record = recordOf(value);
    return record ? static_cast<const char*>(PtrOf(record->first)) : nullptr;
}

uint16_t OSSTRING32_GetError(OSSTRING32 value)
{
    const ResultRecord* const record = recordOf(value);
    return record ? record->error : uint16_t(value);
}

void OSSTRING32_Free(OSSTRING32 value)
{
    ResultRecord* const record = recordOf(value);
    if (!record)
        return;
    HeapFree(GetProcessHeap(), 0, PtrOf(record->first));
    HeapFree(GetProcessHeap(), 0, PtrOf(record->second));
    HeapFree(GetProcessHeap(), 0, record);
}

int SetThunkingLayersErrorFunc(ThunkingLayersErrorFunc function)
{
    errorFunction = function;
    return 1;
}

ThunkingLayersErrorFunc GetThunkingLayersErrorFunc() { return errorFunction; }
