// The collection of the script heap: what scripts and the runtime still reach is
// marked, the rest goes.
//
// A word on the machine's stack doesn't tell whether it is a value, the address of a
// text or a number, so it is taken for all of them: at worst something lives longer.
// Objects never refer to those of another frame.

#include "runtime/machine/collect.h"

#include "common/guards.h"
#include "common/records.h"
#include "runtime/machine/inner/calls.h"
#include "runtime/machine/protected.h"
#include "runtime/machine/variables.h"
#include "util/config.h"

#include <algorithm>
#include <bitset>

using namespace pcode;

namespace runtime {

uint32_t globalRoom = 1 << 20;
bool collectionIsOff = false;

namespace {

constexpr int noRoomForCode = 3359;

std::vector<void (*)(const KeepValue&)>& allRoots()
{
    static std::vector<void (*)(const KeepValue&)> roots;
    return roots;
}

std::vector<VALUE> keptUntilIdle;

class Marking {
public:
    explicit Marking(uint16_t firstFrame) : first_(firstFrame)
    {
        for (const uint16_t slot : heap_->pageTable)
            isPage_[slot] = slot != 0;
    }

    void add(uint32_t word)
    {
        if (isPage_[word >> 16])
            addresses_.push_back(word);
        const VALUE value{word};
        if (isSlot(value)) {
            markSlot(value);
        } else if (isHeapValue(value) || kindOf(value) == KindPropEnum || kindOf(value) == KindExtended) {
            const uint32_t page = heap_->pageTable[word >> 16 & (heapPages - 1)];
            if (page)
                addresses_.push_back(page << 16 | (word & 0xFFFF));
        }
    }

    // Marks what was added, and all that hangs on it.
    void finish()
    {
        while (!addresses_.empty()) {
            std::ranges::sort(addresses_);
            const std::vector<Addr32> addresses = std::exchange(addresses_, {});
            for (uint16_t frame = first_; frame < heap_->frameCount; frame++) {
                const Replaced own(environment.frame, frame);
                for (const std::span<std::byte> object : markHeapPointers(heap_, frame, addresses))
                    follow(object);
            }
        }
    }

private:
    void follow(std::span<const std::byte> object)
    {
        const VALUE value = HeapPointerToValue(heap_, object.data());
        if (kindOf(value) != KindConst) {
            VALUEmark(&environment, value);
            return;
        }
        // Texts that a handler runs: their code, which names the text to go back to, and
        // their variables.
        for (size_t at = 0; at + sizeof(uint32_t) <= object.size(); at++)
            add(loadNumber<uint32_t>(&object[at]));
    }

    void markSlot(VALUE slot)
    {
        if (!HeapValidateCdbValue(heap_, slot))
            return;
        const uint16_t frame = HeapCdbValueToFrame(heap_, slot);
        if (frame >= first_)
            HeapMarkCdbValue(heap_, slot, frame);
    }

    VALUEHEAP* const heap_ = environment.heap;
    const uint16_t first_;
    std::bitset<65536> isPage_;
    std::vector<Addr32> addresses_;
};

void addRunning(Marking& marking)
{
    const Environment& env = environment;
    // Damaged code may have left the stack; its run ends then.
    if (env.stack && AddrOf(env.stack) < env.stackTop)
        for (const uint32_t word : std::span(env.stack, (env.stackTop - AddrOf(env.stack)) / sizeof(uint32_t)))
            marking.add(word);
    marking.add(env.position);
    for (const SCRIPTCALLREC* record = env.record; record; record = record->previous) {
        marking.add(record->position);
        for (const VALUE argument : std::span(record->arguments, record->argumentCount))
            marking.add(argument.word);
    }
    for (const SharedSlot& slot : sharedSlots)
        marking.add(slot.value.word);
    // A handler whose code moved runs in the heap.
    for (uint16_t frame = 1; frame < env.heap->frameCount; frame++)
        marking.add(HeapGetHandler(env.heap, frame));
}

// From a frame up to that of the newest handler. Those that wait are among them: what
// they get from the handlers that they call is made while these run.
void collect(uint16_t firstFrame)
{
    Environment& env = environment;
    if (collectionIsOff || !env.heap)
        return;
    // The end of an object may make others.
    const Replaced once(collectionIsOff, true);
    {
        Marking marking(firstFrame);
        addRunning(marking);
        for (const auto tell : allRoots())
            tell([&](VALUE value) { marking.add(value.word); });
        marking.finish();
    }
    if (firstFrame == 0) {
        const Replaced global(env.frame, uint16_t{0});
        markVariables();
    }
    for (uint16_t frame = firstFrame; frame < env.heap->frameCount; frame++)
        HeapSweepFrame(env.heap, frame);
}

const Roots environmentRoots([](const KeepValue& keep) {
    const Environment& env = environment;
    for (unsigned number = 0; number < 8; number++)
        keep(specialSlot(number));
    for (const VALUE value :
         {env.text, env.sysError, env.dateFormat, env.timeFormat, env.numberFormat, env.sharedScript, env.currentViewer,
          env.message.searchFrom, env.message.target, env.message.result})
        keep(value);
    std::ranges::for_each(keptUntilIdle, keep);
    if (env.argument.kind == ErrorArgument::Kind::Value)
        keep(env.argument.value);
});

// Its code goes where the caller has put it, or into the handler's own frame. Answers
// the new address.
Addr32 relocateRunningHandler(uint16_t level, uint16_t size, Addr32 destination)
{
    Environment& env = environment;
    const Addr32 entry = HeapGetHandler(env.heap, level) - handlerHeaderBytes;
    if (!destination) {
        void* const copy = VLHeapAlloc(env.heap, level, KindNone, size);
        if (!copy) {
            VellumiaFatal("", noRoomForCode, 1);
            return 0;
        }
        std::memcpy(copy, PtrOf(entry), size);
        destination = AddrOf(copy);
    }
    PcodeRelocate(entry, destination, size);
    return destination + handlerHeaderBytes;
}

}

Roots::Roots(void (*tell)(const KeepValue&)) { allRoots().push_back(tell); }

void keepUntilIdle(VALUE value)
{
    // Whoever frees each result gets the same place again.
    if (keptUntilIdle.empty() || keptUntilIdle.back() != value)
        keptUntilIdle.push_back(value);
}

void CollectRunningFrame()
{
    if (environment.heap && environment.heap->frameCount > 1)
        collect(environment.heap->globalGrowth >= globalRoom ? 0 : 1);
}

void CollectRuntimeGarbage()
{
    keptUntilIdle.clear();
    collect(0);
}

ARG PLcallback(uint32_t operation, ARG first, ARG second)
{
    NamedValues** const variables = &environment.systemVariables;
    switch (operation) {
    case 0:
        CollectRunningFrame();
        return 0;
    case 1:
        return relocateRunningHandler(LOWORD(first), HIWORD(first), Addr32(second));
    case 2:
        return NamedValueGet(variables, reinterpret_cast<const void*>(first), reinterpret_cast<uint32_t*>(second)).word;
    case 5:
        return NamedValueSetByKey(variables, reinterpret_cast<const void*>(first), {uint32_t(second)});
    default:
        return 0;
    }
}

}
