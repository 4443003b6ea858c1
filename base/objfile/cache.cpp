// The segments of open books that are in memory.

#include "base/objfile/inner/cache.h"

#include "common/guards.h"
#include "platform/memory.h"

#include <algorithm>
#include <climits>
#include <map>
#include <vector>

namespace base {

uint64_t useClock;

namespace {

BlockOwner* owner;
size_t blocksAtMost = 100;
uint64_t budget = UINT64_MAX, charged;

// By BlockSlot::listedUse. A use doesn't move a block here: that is caught up with when room is looked for.
std::map<uint64_t, BlockSlot*> entered;
std::vector<uint16_t> stillRead;  // memory to free later
bool isPurging;

void freeUnread()
{
    std::erase_if(stillRead, [](uint16_t memory) {
        if (owner->isRead(memory))
            return false;
        ObjPoolFree(memory);
        return true;
    });
}

enum class Changed : bool { Stay, Go };
enum class Preferred : bool { Stay, Go };

// Answers how many went. A status other than "disk full" ends it.
template<class Enough> int dropSome(STATUS* status, Changed changed, Preferred preferred, Enough enough)
{
    // Nearly all may have been changed since the last save. No new one is worth a look at all of them.
    int looks = changed == Changed::Stay ? 64 : INT_MAX;
    const uint64_t begun = useClock;
    int dropped = 0;
    for (auto next = entered.begin(); next != entered.end() && next->first <= begun && looks-- > 0 && !enough();) {
        const auto [listedUse, block] = *next;
        if (!owner->mayDrop(*block))
            ObjPoolTouch(*block);  // somebody uses it right now
        if (block->lastUse != listedUse) {
            auto node = entered.extract(next);
            node.key() = block->listedUse = block->lastUse;
            entered.insert(std::move(node));
            next = entered.upper_bound(listedUse);
            continue;
        }
        ++next;
        const bool stays = (changed == Changed::Stay && block->flags & BLOCK_DIRTY)
            || (preferred == Preferred::Stay && owner->isPreferred(*block));
        if (stays)
            continue;
        owner->drop(status, *block);
        dropped += block->memory == 0;
        next = entered.upper_bound(listedUse);  // others may have come and gone meanwhile
        if (*status && *status != STATUS(Status::DiskFull))
            break;
        *status = 0;
    }
    return dropped;
}

template<class Enough> void purge(Enough enough)
{
    const Replaced purging(isPurging, true);
    STATUS status = 0;
    freeUnread();
    const int clean = dropSome(&status, Changed::Stay, Preferred::Stay, enough);
    if (!status && clean == 0)
        dropSome(&status, Changed::Go, Preferred::Stay, enough);
    for (const Changed changed : {Changed::Stay, Changed::Go})
        if (!status)
            dropSome(&status, changed, Preferred::Go, enough);
}

}

void startPool(BlockOwner* blockOwner, uint64_t available)
{
    owner = blockOwner;
    if (available <= 0x3FFFF)
        blocksAtMost = 15, budget = 71680;
    else if (available <= 0xFFFFF)
        blocksAtMost = 50, budget = 512000;
    else
        // 100 segments are 6 MB: where that is nothing, a whole book may stay in memory. Most have a second place in the
        // region for records with handles, and a quarter of it stays for scripts.
        blocksAtMost = available < (64 << 20) ? 100 : 24576, budget = available / 4 * 3;
}

Result<uint16_t> ObjPoolAlloc()
{
    uint16_t memory = 0;
    // While a block is written out, a message may ask for another: that one waits for nobody.
    const bool isNested = isPurging;
    const auto isDone = [&] {
        const bool fits = isNested || (entered.size() < blocksAtMost && charged + slotBytes < budget);
        if (!memory && fits)
            memory = SlotAlloc(slotBytes);
        return memory != 0;
    };
    // Twice, with the help of others between.
    for (int round = 0; !isDone() && owner && !isNested && round < 2; round++) {
        if (round > 0)
            owner->memoryIsShort();
        purge(isDone);
    }
    if (!memory)
        return Status::NoMemory;
    charged += slotBytes;
    return memory;
}

void ObjPoolFreeBlock(BlockSlot& block)
{
    if (owner && block.memory && owner->isRead(block.memory))
        stillRead.push_back(block.memory);
    else
        ObjPoolFree(block.memory);
    block.memory = 0;
}

void ObjPoolFree(uint16_t memory)
{
    if (!memory)
        return;
    charged -= slotBytes;
    SlotFree(memory);
}

void ObjPoolEnter(BlockSlot& block)
{
    ObjPoolTouch(block);
    block.listedUse = block.lastUse;
    entered.emplace(block.listedUse, &block);
}

void ObjPoolLeave(BlockSlot& block) { entered.erase(std::exchange(block.listedUse, 0)); }

PassingThrough::PassingThrough() : limitBefore_(blocksAtMost)
{
    constexpr size_t roomToWork = 100;
    blocksAtMost = std::min(blocksAtMost, entered.size() + roomToWork);
}

PassingThrough::~PassingThrough() { blocksAtMost = limitBefore_; }

}
