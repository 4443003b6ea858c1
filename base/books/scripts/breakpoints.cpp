// Breakpoints of the script debugger. A handler that has some runs as a copy of its own, in
// which the instruction for a break stands at each of them. Frames that run the handler move
// there with the first breakpoint, and back with the last.

#include "base/model/handlercache.h"

#include "base/books/inner/scripts.h"
#include "base/model/loaded.h"
#include "base/value/heap.h"
#include "util/config.h"

#include <algorithm>
#include <list>

using pcode::handlerHeaderBytes;

namespace base {
namespace {

// Keeps a list of handlers with breakpoints, each with its untouched bytes, a running copy and the
// offsets of its breaks. Setting the first break makes the copy and tells the heap that the
// handler moved; removing the last one moves it back. Between these, breaks are written into the
// copy or lifted from it without moving anything. Each move purges the handler cache, since cached
// answers may name the old place. Script changes, reverted books and the debugger's own calls all
// remove entries through removeIf.
constexpr size_t mostHandlers = 100;
constexpr int unknownMode = 2415;

// Whose handlers: those of a shared script, or else those of an object's own.
struct Script {
    // With a shared script the owner plays no part in comparing: objects that use the same one
    // find the same breakpoints. The owner is still needed to load the handler.
    Reference owner;
    std::optional<RESREF> shared;

    bool is(const RESREF& other) const { return shared && shared->id == other.id && shared->book == other.book; }
    bool is(VALUE otherOwner, const std::optional<RESREF>& other) const
    {
        return other ? is(*other) : !shared && *owner == otherOwner;
    }
};

struct Breakpoints {
    Script script;
    uint16_t sourceStart;
    std::vector<std::byte> handler;  // as it is without them
    GlobalBlock copy;
    std::vector<uint16_t> offsets;

    Addr32 address() const { return AddrOf(copy.bytes().data()); }
    void lift() const { std::ranges::copy(handler, copy.bytes().begin()); }
    // Starts from the untouched bytes, so breaks no longer in the list disappear. Offsets count
    // from behind the header: offset 5 is byte handlerHeaderBytes + 5 of the copy.
    void apply() const
    {
        lift();
        for (const uint16_t offset : offsets)
            copy.bytes()[handlerHeaderBytes + offset] = std::byte{pcode::OP_BREAKPOINT};
    }
};

// A list keeps its elements where they are when others come and go, so the pointers that find and
// make return stay good until their own entry is removed.
std::list<Breakpoints>& all()
{
    // Never destroyed: at the end of the process the store may have gone before it.
    static auto& table = *new std::list<Breakpoints>;
    return table;
}

bool areApplied = false;

// When the shared script is asked for but the object can't be found or has none, the result stands
// for the object's own script.
Script scriptOf(VALUE owner, bool shared)
{
    const OP record = shared ? CdbObjectOfVALUE(owner) : nullptr;
    return {Reference(CdbRefVALUE(owner)), record ? sharedScriptOf(record) : std::nullopt};
}

Breakpoints* find(VALUE owner, const std::optional<RESREF>& shared, uint16_t sourceStart)
{
    const auto found = std::ranges::find_if(all(), [&](const Breakpoints& each) {
        return each.sourceStart == sourceStart && each.script.is(owner, shared);
    });
    return found == all().end() ? nullptr : &*found;
}

Breakpoints* find(const Script& script, uint16_t sourceStart)
{
    return find(*script.owner, script.shared, sourceStart);
}

// Reads the script from the store and not from the running copy, so the bytes never contain
// breaks. They are copied out because the loaded script goes at the return.
Result<std::vector<std::byte>> loadHandler(const Script& script, uint16_t sourceStart)
{
    const OP record = CdbObjectOfVALUE(*script.owner);
    if (!record)
        return Status::NotFound;
    TRY_SET(const StoredScript stored,
            loadScriptToRun(*script.owner, record, script.shared ? sharedScriptPlace : ownScriptOf(record)));
    TRY_SET(const std::vector<Handler> handlers, handlersIn(stored.compiled));
    for (const Handler& handler : handlers)
        if (handler.header.sourceStart == sourceStart)
            return std::vector(handler.bytes.begin(), handler.bytes.end());
    return Status::NotFound;
}

// All that can fail comes before the entry is added. runnableCode gives the address behind the
// header while the heap is told of whole handlers, hence the subtraction.
Result<Breakpoints*> make(Script script, uint16_t sourceStart)
{
    if (all().size() == mostHandlers)
        return Status::TableFull;
    TRY_SET(std::vector<std::byte> handler, loadHandler(script, sourceStart));
    const BookEntry* const book = bookEntryOf(*script.owner);
    TRY_SET(GlobalBlock copy, copyToRun(handler, book));
    TRY_SET(const Addr32 code, runnableCode(handler, book));
    Breakpoints& made = all().emplace_back(std::move(script), sourceStart, std::move(handler), std::move(copy));
    HeapHandlerMoved(code - handlerHeaderBytes, uint16_t(made.handler.size()), made.address());
    HCachePurge();
    return &made;
}

// Entries leave the list before the heap and the cache are called, as those may come back here and
// must not meet them. The iterator steps on before the splice, which would otherwise carry it into
// the other list. The copies are freed with gone at the end, when all frames have been moved.
void removeIf(auto goes)
{
    std::list<Breakpoints> gone;
    for (auto each = all().begin(); each != all().end();)
        if (const auto here = each++; goes(*here))
            gone.splice(gone.end(), all(), here);
    for (const Breakpoints& each : gone) {
        each.lift();
        // Without a place the heap's client finds one.
        const Result<Addr32> code = runnableCode(each.handler, bookEntryOf(*each.script.owner));
        HeapHandlerMoved(each.address(), uint16_t(each.handler.size()), code ? *code - handlerHeaderBytes : 0);
        HCachePurge();
    }
}

// The offsets replace the earlier ones as a whole, and none at all removes the handler's
// breakpoints. If one lies outside the handler, none is taken: an existing entry keeps its old
// ones, and one just made is still empty, so removeIf takes it away again.
Result<void> setBreaks(Script script, uint16_t sourceStart, std::span<const uint16_t> offsets)
{
    Breakpoints* entry = find(script, sourceStart);
    if (!entry && !offsets.empty()) {
        TRY_SET(entry, make(std::move(script), sourceStart));
    }
    // entry may be null only when offsets is empty, and then the test isn't run. With 10 bytes
    // behind the header, offsets 0 to 9 fit.
    const bool fit = std::ranges::all_of(
        offsets, [&](uint16_t offset) { return handlerHeaderBytes + offset < entry->handler.size(); });
    if (entry && fit)
        entry->offsets.assign(offsets.begin(), offsets.end());
    if (fit && !offsets.empty()) {
        entry->apply();
        areApplied = true;
    }
    removeIf([](const Breakpoints& each) { return each.offsets.empty(); });
    return fit ? Status::Ok : Status::BadArgument;
}

}

// Gives the address behind the header, where execution starts, or 0 if the handler has no copy.
Addr32 codeWithBreaks(VALUE owner, const std::optional<RESREF>& sharedScript, uint16_t sourceStart)
{
    const Breakpoints* const entry = find(owner, sharedScript, sourceStart);
    return entry ? entry->address() + handlerHeaderBytes : 0;
}

void forgetBreaksOfOwnScript(OP owner)
{
    removeIf([&](const Breakpoints& each) {
        // An object is deleted before its script is freed.
        const OP record = CdbObjectOfVALUE(*each.script.owner);
        return !each.script.shared && (record == owner || !record);
    });
}

void forgetBreaksOfSharedScript(const RESREF& script)
{
    removeIf([&](const Breakpoints& each) { return each.script.is(script); });
}

// Entries whose book is gone or has no file any more are cleared away too.
void forgetBreaksOfBook(ObjFile file)
{
    removeIf([&](const Breakpoints& each) {
        const BookEntry* const book = bookEntryOf(*each.script.owner);
        return !book || !book->file || book->file == file;
    });
}

uint32_t CDBgetHandlerBreakCount(VALUE owner, uint16_t handler, ENVPACKET* packet)
{
    const Breakpoints* const entry = find(scriptOf(owner, packet->inSharedScript), handler);
    return entry ? uint32_t(entry->offsets.size()) : 0;
}

// Writes all offsets without knowing the size of the array, so the caller must make room for as
// many as CDBgetHandlerBreakCount gives. Without breakpoints nothing is written.
void CDBgetHandlerBreaks(VALUE owner, uint16_t handler, uint16_t* offsets, ENVPACKET* packet)
{
    if (const Breakpoints* const entry = find(scriptOf(owner, packet->inSharedScript), handler))
        std::ranges::copy(entry->offsets, offsets);
}

int CDBsetHandlerBreaks(VALUE owner, uint16_t handler, uint32_t count, const uint16_t* offsets, ENVPACKET* packet)
{
    STATUS status;
    answer(&status, [&] { return setBreaks(scriptOf(owner, packet->inSharedScript), handler, {offsets, count}); });
    return status == 0;
}

// Clearing a shared script's breakpoints clears them for all objects that use it. For an object
// without one, both tests ask for its own script.
void CDBclearObjectBreaks(VALUE owner)
{
    const std::optional<RESREF> shared = scriptOf(owner, true).shared;
    removeIf(
        [&](const Breakpoints& each) { return each.script.is(owner, std::nullopt) || each.script.is(owner, shared); });
}

// Lift takes the breaks out of the copies but keeps their offsets, so Apply can put them back;
// RemoveAll forgets them. The answer is whether breaks are in force afterwards, which is false for
// Apply on an empty list. An unknown mode changes nothing.
int CDBbreakpointState(BreakpointMode mode)
{
    if (mode > BreakpointMode::Lift) {
        VellumiaFatal("", unknownMode, 1);
        return areApplied;
    }
    if (mode == BreakpointMode::RemoveAll)
        removeIf([](const Breakpoints&) { return true; });
    areApplied = mode == BreakpointMode::Apply && !all().empty();
    for (const Breakpoints& each : all())
        areApplied ? each.apply() : each.lift();
    return areApplied;
}

// Gives the instruction that a break covers, by loading the handler afresh. If the handler or the
// offset doesn't exist, the break instruction itself is the answer.
uint8_t CDBgetBreakOpcode(VALUE owner, uint16_t handler, uint16_t offset, ENVPACKET* packet)
{
    const auto bytes = loadHandler(scriptOf(owner, packet->inSharedScript), handler);
    const size_t at = handlerHeaderBytes + offset;
    return bytes && at < bytes->size() ? uint8_t((*bytes)[at]) : uint8_t{pcode::OP_BREAKPOINT};
}

}
