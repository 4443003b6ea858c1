// Parameters of DDE messages: two values in one, and the blocks that they name on their way to another process.

#include "platform/dde.h"

#include "common/globalblock.h"
#include "common/records.h"
#include "platform/inner/far.h"
#include "platform/process.h"
#include "platform/window.h"

#include <mutex>

namespace platform {
namespace {

// Atoms and handles have at most 32 bits, so both fit without memory of their own.
bool holdsWhole(uint32_t message)
{
    return message == WM_DDE_ADVISE || message == WM_DDE_ACK || message == WM_DDE_DATA || message == WM_DDE_POKE;
}

// What a posted message names.
struct Named {
    // 0: the message names no block.
    HGLOBAL block = 0;
    uintptr_t item = 0;
};

// A command has its block in the upper value, the others have it in the lower one with the item
// above. An answer is left out, because its lower value is a status word and not a handle.
Named namedBy(uint32_t message, LPARAM parameter)
{
    uintptr_t low, high;
    UnpackDDElParam(message, parameter, &low, &high);
    if (message == WM_DDE_EXECUTE)
        return {HGLOBAL(high), 0};
    return holdsWhole(message) && message != WM_DDE_ACK ? Named{HGLOBAL(low), high} : Named();
}

// With this flag the receiver is to free the block. One too short for a head counts as not handed
// over.
bool isHandedOver(uint32_t message, std::string_view block)
{
    const auto head = readRecord<DdeHead>(std::as_bytes(std::span(block)));
    return (message == WM_DDE_DATA || message == WM_DDE_POKE) && head && head->flags & DDE_FRELEASE;
}

// A block that has come from another process.
struct Copy {
    // These are the roles in the message that brought the block. In the answer they are reversed.
    HWND receiver, sender;
    HGLOBAL block;
    // An item is the same in both processes, but the handle of a command is not. So both handles
    // are kept, to turn the one in the answer back into the one that the sender knows.
    uintptr_t namedHere, namedThere;  // by the answer: the block of a command, else the item
    bool mayBeKept;
};

// The list is used by several threads, so each access needs the lock.
struct Copies {
    std::mutex lock;
    std::vector<Copy> all;
};

Copies& copies = *new Copies;  // letters may arrive while the process ends

// Runs in the process that answers. It ends the life of the copy that the answer is about and
// gives back the parameter as the asker understands it. An answer that belongs to no copy, such as
// one to WM_DDE_INITIATE, passes unchanged.
LPARAM settleAnswer(HWND answerer, HWND asker, LPARAM parameter)
{
    uintptr_t word, named;
    UnpackDDElParam(WM_DDE_ACK, parameter, &word, &named);
    const std::lock_guard hold(copies.lock);
    const auto copy = std::ranges::find_if(
        copies.all, [&](const Copy& c) { return c.receiver == answerer && c.sender == asker && c.namedHere == named; });
    if (copy == copies.all.end())
        return parameter;
    // The block stays only if it was handed over and the answer is positive: then it belongs to
    // the receiver. After a refusal it is freed here even if it was handed over.
    if (!copy->mayBeKept || !(word & DDE_FACK))
        GlobalFree(copy->block);
    named = copy->namedThere;
    copies.all.erase(copy);
    return PackDDElParam(WM_DDE_ACK, word, named);
}

}

bool isDdeMessage(uint32_t message) { return message >= WM_DDE_INITIATE && message <= WM_DDE_EXECUTE; }

// Runs in the sender's process. For an answer the sender is the one who once received the block,
// hence the exchanged order of the windows.
DdeParcel wrapDdeMessage(HWND receiver, uint32_t message, HWND sender, LPARAM parameter)
{
    if (message == WM_DDE_ACK)
        return {settleAnswer(sender, receiver, parameter), "", 0};
    const HGLOBAL block = namedBy(message, parameter).block;
    const LockedGlobal locked(block);
    std::string bytes(reinterpret_cast<const char*>(locked.bytes().data()), locked.bytes().size());
    // Not freed yet: PostFar() does that once the letter has been delivered. If that fails, the
    // block still belongs to the caller.
    const HGLOBAL handedOver = isHandedOver(message, bytes) ? block : 0;
    return {parameter, std::move(bytes), handedOver};
}

bool postDdeParcel(HWND receiver, uint32_t message, HWND sender, const DdeParcel& parcel)
{
    // The handle in "original" is valid only in the sender's process. Here it tells whether there
    // is a block and, for a command, what the answer must name.
    const auto [original, item] = namedBy(message, parcel.parameter);
    if (!original)
        return PostMessage(receiver, message, sender, parcel.parameter);
    // At least one byte, so that an empty block gets memory and a handle as well.
    GlobalBlock made(GlobalAlloc(GHND | GMEM_DDESHARE, std::max<size_t>(parcel.block.size(), 1)));
    if (!made)
        return false;
    std::ranges::copy(std::as_bytes(std::span(parcel.block)), made.bytes().begin());
    const HGLOBAL block = made.release();
    const bool isCommand = message == WM_DDE_EXECUTE;
    {
        const std::lock_guard hold(copies.lock);
        // Receivers may have freed blocks themselves. Their entries are dropped here, before new
        // ones join them.
        std::erase_if(copies.all, [](const Copy& c) { return GlobalFlags(c.block) == GMEM_INVALID_HANDLE; });
        // This must come before the message is posted, as the receiver's thread may answer at once
        // and settleAnswer() then looks for the entry. The lock is given up first, because that
        // answer needs it too.
        copies.all.push_back({receiver, sender, block, isCommand ? block : item, isCommand ? original : item,
                              isHandedOver(message, parcel.block)});
    }
    if (PostMessage(receiver, message, sender, isCommand ? LPARAM(block) : PackDDElParam(message, block, item)))
        return true;
    // The entry stays in the list, but its handle is now invalid, so the next parcel clears it
    // away.
    GlobalFree(block);
    return false;
}

// Without its receiver a copy gets no answer any more, and settleAnswer() would never free it.
void forgetDdeCopies(HWND receiver)
{
    const std::lock_guard hold(copies.lock);
    for (const Copy& copy : copies.all)
        if (copy.receiver == receiver)
            GlobalFree(copy.block);
    std::erase_if(copies.all, [&](const Copy& c) { return c.receiver == receiver; });
}

// For WM_DDE_ACK, 0x8000 and 0xC001 become 0x0000C00100008000, with 32 bits for each. Messages
// that don't hold both whole get 16 bits for each: 0xC001 and 0xC002 become 0xC002C001. A command
// has only its upper value, at full width.
LPARAM PackDDElParam(uint32_t message, uintptr_t low, uintptr_t high)
{
    if (message == WM_DDE_EXECUTE)
        return LPARAM(high);
    return holdsWhole(message) ? LPARAM(uint64_t{uint32_t(low)} | uint64_t{uint32_t(high)} << 32)
                               : LPARAM(MAKELONG(low, high));
}

// Must stay the exact reverse of PackDDElParam(). Either pointer may be null if that value isn't
// wanted.
bool UnpackDDElParam(uint32_t message, LPARAM packed, uintptr_t* low, uintptr_t* high)
{
    const auto value = uint64_t(packed);
    const bool whole = holdsWhole(message);
    if (low)
        *low = message == WM_DDE_EXECUTE ? 0 : whole ? uint32_t(value) : LOWORD(value);
    if (high)
        *high = message == WM_DDE_EXECUTE ? value : whole ? uint32_t(value >> 32) : HIWORD(value);
    return true;
}

// Packed parameters have no memory of their own, so there is nothing to free.
bool FreeDDElParam(uint32_t, LPARAM) { return true; }

}
