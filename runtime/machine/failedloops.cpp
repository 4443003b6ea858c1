// Finds the ends of loops and branches in compiled code by the shapes that the compiler gives their jumps.

#include "runtime/machine/inner/failedloops.h"

#include "runtime/machine/inner/quickvalues.h"

using namespace pcode;

namespace runtime {
namespace {

// Older books have statements that call a function without a result and leave its word behind.
bool leavesWord(const uint8_t* at)
{
    const Cfun* const routine = *at == OP_CALL_FUNCTION_CALLEE_POPS_B ? getCfun(loadNumber<uint16_t>(at + 1)) : nullptr;
    return routine && routine->result == type::Void && !(routine->flags & CFUN_CONTINUES_IN_TEXT)
        && at[opcodes[*at].length()] != OP_ADJUST_STACK;
}

// The instructions of a handler, one after the other.
struct Reader {
    const Code& code;

    uint8_t op(uint32_t at) const { return code.bytes[at]; }
    const uint8_t* operands(uint32_t at) const { return &code.bytes[at + 1]; }
    uint32_t next(uint32_t at) const { return at + opcodes[op(at)].length(); }
    uint32_t before(uint32_t at) const
    {
        while (at > 0 && !code.checked.startsAt(--at)) {}
        return at;
    }
    bool jumps(uint32_t at) const { return op(at) >= OP_JUMP && op(at) <= OP_JUMP_IF_FALSE; }
    bool tests(uint32_t at) const { return jumps(at) && op(at) != OP_JUMP; }
    uint32_t target(uint32_t jump) const { return next(jump) + uint32_t(loadNumber<int16_t>(operands(jump))); }
    bool leadsOn(uint32_t at) const { return tests(at) && target(at) > next(at); }
    bool calls(uint32_t at, Routine routine) const
    {
        return opcodes[op(at)].operands == Operands::Routine && loadNumber<uint16_t>(operands(at)) == uint16_t(routine);
    }

    uint32_t endOfStatement(uint32_t at) const
    {
        Pushed stack;
        do {
            if (op(at) == OP_END)
                return at;
            stack.pass(&code.bytes[at]);
            at = next(at);
        } while (stack.bytes > 0);
        return at;
    }
};

// Where a variable lies: whatever reads it names the place as the instruction does that writes it. 0: nowhere.
uint64_t cellOf(const Reader& code, uint32_t at)
{
    const auto word = [&](int from) { return uint64_t{loadNumber<uint16_t>(code.operands(at) + from)}; };
    switch (code.op(at)) {
    case OP_LOAD_LOCAL16:
    case OP_LOAD_LOCAL32:
    case OP_LOAD_LOCAL64:
    case OP_LOAD_LOCAL128:
    case OP_STORE_LOCAL16:
    case OP_STORE_LOCAL32:
    case OP_STORE_LOCAL64:
    case OP_STORE_LOCAL128:
    case OP_LOAD_SYSVAR:
    case OP_STORE_SYSVAR:
        return 1 | word(0) << 16;
    case OP_LOAD_OUTER16:
    case OP_LOAD_OUTER32:
    case OP_LOAD_OUTER64:
    case OP_LOAD_OUTER128:
    case OP_STORE_OUTER16:
    case OP_STORE_OUTER32:
    case OP_STORE_OUTER64:
    case OP_STORE_OUTER128:
    case OP_LOAD_SYSVAR_OUTER:
    case OP_STORE_SYSVAR_OUTER:
        return 2 | word(0) << 16 | word(2) << 32;
    default:
        return 0;
    }
}

bool reads(const Reader& code, uint32_t from, uint32_t to, uint64_t cell)
{
    while (from < to && cellOf(code, from) != cell)
        from = code.next(from);
    return from < to;
}

// "until" ends with the last of its parts. Each leads back to the loop's beginning, or on to behind another part.
uint32_t endOfUntil(const Reader& code, uint32_t beginning, uint32_t end)
{
    const auto isPart = [&](uint32_t test) {
        while (code.leadsOn(test))
            test = code.before(code.target(test));
        return code.tests(test) && code.target(test) == beginning;
    };
    for (uint32_t next = code.endOfStatement(end); next > end && isPart(code.before(next));
         next = code.endOfStatement(end))
        end = next;
    return end;
}

// "while" and "until". Parts of a condition that don't decide alone lead behind another part. The last one does: it
// leads back, or behind the jump that does.
uint32_t endOfCondition(const Reader& code, uint32_t statement, uint32_t test)
{
    if (!code.tests(test))
        return 0;
    uint32_t back = test, end = 0;
    while (code.leadsOn(back)) {
        end = code.target(back);
        back = code.before(end);
    }
    if (!code.jumps(back) || code.target(back) > statement)
        return 0;
    if (code.tests(back))
        return endOfUntil(code, code.target(back), code.next(test));
    // A jump between the two that leads further than to that end belongs to the condition of a loop around it, whose
    // "continue" this is.
    for (uint32_t at = code.target(back); at < statement; at = code.next(at))
        if (code.jumps(at) && code.target(at) > end)
            return 0;
    return end;
}

// "step": its test stands in front of the first round, and behind it the jump that ends each round leads back. What
// stands between the failed statement and the test has to make the loop's bounds, each in a cell of its own.
uint32_t endOfStep(const Reader& code, uint32_t statement)
{
    constexpr size_t most = 3;  // from, to, by
    std::array<uint64_t, most> cells{};
    size_t count = 0;
    uint32_t end = code.endOfStatement(statement), last = code.before(end);
    for (; cellOf(code, last); end = code.endOfStatement(statement), last = code.before(end)) {
        const uint64_t cell = cellOf(code, last);
        if (count == most || std::ranges::count(cells, cell))
            return 0;
        cells[count++] = cell;
        statement = end;
    }
    if (code.op(last) != OP_JUMP_IF_FALSE || code.target(last) <= last)
        return 0;
    const uint32_t exit = code.target(last), back = code.before(exit);
    const bool isLoop = code.op(back) == OP_JUMP_IF_TRUE && code.target(back) == end;
    return isLoop
            && std::all_of(cells.begin(), cells.begin() + count,
                           [&](uint64_t cell) { return reads(code, statement, last, cell); })
        ? exit
        : 0;
}

// A key of "sort" has deleted the page that the next one follows. What is left is as it was: its order counted that
// page.
uint32_t endOfSort(const Reader& code, uint32_t statement, uint32_t test)
{
    while (statement < test && !code.calls(statement, Routine::SortNextPage))
        statement = code.next(statement);
    return statement < test && code.op(test) == OP_JUMP_IF_ZERO ? code.endOfStatement(code.target(test)) : 0;
}

// The end of a round, which counts on.
uint32_t endOfRound(const Reader& code, uint32_t statement, uint32_t end)
{
    for (uint32_t at = statement; at < end; at = code.next(at))
        if (code.op(at) == OP_INCREMENT_TOP || code.calls(at, Routine::AddLongs))
            return code.endOfStatement(end);
    return 0;
}

// "if" and "when": where a condition leads that isn't true. A part of it that doesn't decide alone leads behind another
// part.
uint32_t otherBranch(const Reader& code, uint32_t test)
{
    uint32_t branch = 0;
    for (; code.leadsOn(test) && branch != code.target(test); test = code.before(branch))
        branch = code.target(test);
    return branch;
}

const uint8_t* addressOfCell(const Reader& code, uint32_t load, const uint8_t* fp)
{
    const uint8_t* const here = fp + loadNumber<int16_t>(code.operands(load));
    if (code.op(load) == OP_LOAD_LOCAL32 || code.op(load) == OP_LOAD_LOCAL128)
        return here;
    const Addr32 outer = loadNumber<uint32_t>(here) + uint32_t(loadNumber<int16_t>(code.operands(load) + 2));
    return InRegion(outer, sizeof(Number)) ? static_cast<const uint8_t*>(PtrOf(outer)) : nullptr;
}

}

void Pushed::pass(const uint8_t* at)
{
    if (const uint8_t op = *at; op == OP_PUSH_BYTE || op == OP_PUSH_WORD || op == OP_PUSH_DWORD)
        literals = {uint32_t(op == OP_PUSH_BYTE       ? at[1]
                                 : op == OP_PUSH_WORD ? loadNumber<uint16_t>(at + 1)
                                                      : loadNumber<uint32_t>(at + 1)),
                    literals[0], literals[1]};
    const Effect effect = effectOf(at, literals);
    bytes += (leavesWord(at) ? 0 : effect.leaves) - effect.takes;
}

uint32_t behindFailedCondition(const Code& bytes, uint32_t statement, uint32_t end)
{
    const Reader code{bytes};
    if (const uint32_t exit = endOfSort(code, statement, code.before(end)))
        return exit;
    if (const uint32_t exit = endOfCondition(code, statement, code.before(end)))
        return exit;
    if (const uint32_t exit = endOfStep(code, statement))
        return exit;
    if (const uint32_t exit = endOfRound(code, statement, end))
        return exit;
    return otherBranch(code, code.before(end));
}

std::optional<FinishedLoop> finishedLoop(const Code& bytes, uint32_t failed, const uint32_t* sp, const uint8_t* fp)
{
    const Reader code{bytes};
    if (code.op(failed) != OP_CONVERT_NATIVE && code.op(failed) != OP_CONVERT)
        return {};
    uint32_t maker = code.before(failed);
    const bool isValue = code.op(maker) == OP_FROM_NATIVE32 || code.op(maker) == OP_FROM_NUMBER;
    if (isValue)
        maker = code.before(maker);
    // Loops that count in numbers keep the next one for their test.
    const bool inNumbers = code.op(maker) == OP_DUPLICATE;
    if (inNumbers)
        maker = code.before(maker);
    const bool counts = inNumbers ? code.calls(maker, Routine::Increment) || code.calls(maker, Routine::Add)
                                  : code.op(maker) == OP_INCREMENT_TOP || code.calls(maker, Routine::AddLongs);
    if (!counts)
        return {};

    const uint32_t store = code.next(failed);
    uint32_t bound = code.next(store);
    const auto isBound = [&] {
        const uint8_t wide = inNumbers ? OP_LOAD_LOCAL128 : OP_LOAD_LOCAL32;
        const uint8_t wideOuter = inNumbers ? OP_LOAD_OUTER128 : OP_LOAD_OUTER32;
        return (code.op(bound) == wide || code.op(bound) == wideOuter) && cellOf(code, bound) != cellOf(code, store);
    };
    while (code.op(bound) != OP_END && !isBound())
        bound = code.next(bound);
    uint32_t back = bound;
    while (code.op(back) != OP_END && !code.jumps(back))
        back = code.next(back);
    const uint8_t* const cell = code.op(back) == OP_JUMP_IF_TRUE ? addressOfCell(code, bound, fp) : nullptr;
    if (!cell)
        return {};

    const int words = isValue || !inNumbers ? 1 : 4;
    Number next = Number::of(int32_t(*sp)), last = Number::of(loadNumber<int32_t>(cell));
    if (inNumbers) {
        std::memcpy(static_cast<void*>(&next), sp + words, sizeof next);
        std::memcpy(static_cast<void*>(&last), cell, sizeof last);
    } else if (isValue && !numberOf({*sp}, &next)) {
        return {};
    }
    // No type ends at a positive number when one counts down.
    const bool isOver = next.asReal() > 0 ? next.asReal() > last.asReal() : next.asReal() < last.asReal();
    return isOver ? std::optional(FinishedLoop{code.next(back), words + (inNumbers ? 4 : 0)}) : std::nullopt;
}

}
