// Compilations and their units: opening, closing, the source text, and what the
// tree asks for before code is generated.

#include "compiler/inner/unit.h"

#include "base/value/heap.h"

namespace compiler {
namespace {

// Kept between compilations, for a fresh page costs more than a small script.
// Frame 1 stays open: those of compilations lie in its page.
struct ValueHeap {
    // ready uses heap, so it must stay declared after it. No compilation releases the frame
    // created here, which keeps the page in place.
    VALUEHEAP* const heap = HeapRegister(nullptr);
    const bool ready = heap && HeapCreateFrame(heap, 0, 0);

    ~ValueHeap()
    {
        if (heap)
            HeapDeregister(heap);
    }
};

}

Compilation::~Compilation()
{
    // Only a compilation that called values() has a frame to release; the heap stays for the next
    // one.
    if (values_)
        HeapReleaseFrame(values_->heap);
}

CompileUnit& Compilation::open(uint32_t mode)
{
    return *new (arena.allocate(sizeof(CompileUnit))) CompileUnit(*this, (flags & ~uint32_t{COMPILE_MODE}) | mode);
}

void Compilation::close() { unit = unit->outer; }

ENVPACKET* Compilation::values()
{
    if (!values_) {
        static const ValueHeap kept;
        if (!kept.ready || !HeapCreateFrame(kept.heap, 0, 0))
            throw std::bad_alloc();
        // Set only after the frame exists, since the destructor takes values_ as the sign that
        // there is one to release.
        values_.emplace();
        VALUEinit(&*values_);
        values_->heap = kept.heap;
        values_->frame = uint16_t(kept.heap->frameCount - 1);
    }
    return &*values_;
}

char* Compilation::InsertIntoSource(uint16_t position, uint16_t count)
{
    if (!copy_ || source.size() + count > room_) {
        // The old text stays where it is: names point into it.
        room_ = source.size() + count + 512;
        char* const grown = arena.array<char>(room_ + 1);
        std::copy(source.begin(), source.end(), grown);
        copy_ = grown;
    }
    // Opens a gap for the caller to fill. With 10 characters, position 4 and count 3, the 7 bytes
    // from 4 on, the one after the text included, move to 7, and the source is then 13 long.
    std::memmove(copy_ + position + count, copy_ + position, source.size() - position + 1);
    source = {copy_, source.size() + count};
    return copy_ + position;
}

CompileUnit::CompileUnit(Compilation& compilation, uint32_t flags)
    : compilation(compilation),
      outer(compilation.unit),
      flags(flags),
      arena(compilation.arena),
      literalWords(!(flags & COMPILE_IN_HANDLER)),
      infersTypes(literalWords),
      variables(arena),
      emitter(*this)
{
    // outer has taken the previous unit by now, so close() can find its way back to it. The import
    // needs variables and emitter, so it comes last.
    compilation.unit = this;
    if (flags & COMPILE_IN_HANDLER)
        importVariables(*this);
}

void CompileUnit::push(Scope* block)
{
    depth++;
    if (block) {
        block->outer = scope;
        scope = block;
    }
}

void CompileUnit::pop(Scope* block)
{
    depth--;
    if (block)
        scope = block->outer;
}

void CompileUnit::requestAllSlots()
{
    literalWords = infersTypes = false;
    emitter.ensureIt();
    emitter.ensureMessageSlots();
    // In a running handler its record serves for this text too.
    runsText = !emitter.inHandler;
    if (const RunningHandler* const running = compilation.running; !runsText && !running->table.empty())
        emitter.setVariableTable({reinterpret_cast<const char*>(running->table.data()), running->table.size()});
}

int CompileUnit::requestScratch(Scratch which)
{
    // 0 stands for not yet given. One cell serves all requests of its kind in the unit.
    if (!scratch_[which])
        scratch_[which] = emitter.allocateBlock(4);
    return scratch_[which];
}

VariableDescriptor& CompileUnit::declareImplicitly(Span name)
{
    const std::string_view text = compilation.text(name);
    if (VariableDescriptor* const known = variables.find(text))
        return *known;
    return variables.add(emitter, {.name = text, .source = name});
}

void CompileUnit::addReference(VariableDescriptor& variable, VariableReference& reference)
{
    ReferenceGroup* group = variable.lastGroup;
    // Only the last group is compared, so references added at depths 1, 2 and 1 make three groups
    // in that order, and the third doesn't join the first.
    if (!group || group->depth != depth) {
        group = arena.make<ReferenceGroup>(depth);
        group->inLoop = scope && scope->isLoop;
        (variable.lastGroup ? variable.lastGroup->next : variable.firstGroup) = group;
        variable.lastGroup = group;
    }
    (group->last ? group->last->next : group->first) = &reference;
    group->last = &reference;
    reference.store ? group->stores++ : group->reads++;
}

}
