// "item 2 of x", where x may be a list: its element is read, and the list never becomes a text. Instructions for
// parts of texts take a text first and the number of the item later, so the two that belong together are found here.

#include "runtime/interp/inner/calls.h"

#include "base/value/chunks.h"

using namespace pcode;

namespace interp {

namespace {

// The next instruction runs next.
bool isStraight(uint8_t op)
{
    return !(op >= OP_JUMP && op <= OP_JUMP_IF_NONZERO) && op != OP_JUMP_KEEPING_TRUE && op != OP_JUMP_TO_OFFSET
        && op != OP_JUMP_THROUGH_ADDRESS && op != OP_JUMP_TO_ADDRESS && op != OP_LEAVE && op != OP_LEAVE_VALUE
        && op != OP_RETURN && op != OP_RETURN_VALUE && op != OP_END;
}

// How far down it looks without taking anything.
int reaches(const Instruction& instruction)
{
    return instruction.op == OP_DUPLICATE         ? instruction.value
        : instruction.op == OP_PUSH_STACK_ADDRESS ? instruction.a
        : instruction.op == OP_ADJUST_STACK       ? std::max<int>(instruction.a, 0)
                                                  : 0;
}

}

size_t findTaker(const Code& code, std::span<const Instruction> instructions, std::span<const uint16_t> places,
                 size_t from, uint16_t taker)
{
    const auto isTarget = [&](size_t at) { return (code.checked.marks[places[at]] & CheckedCode::Target) != 0; };
    int above = 0;
    Literals literals{};
    for (size_t at = from; at + 1 < instructions.size() && !isTarget(at) && !isTarget(at + 1); at++) {
        const Instruction& instruction = instructions[at];
        if (above == 4 && instruction.op == taker)
            return at;
        const uint8_t* const bytes = &code.bytes[places[at]];
        if (!isStraight(*bytes) || reaches(instruction) > above)
            return 0;
        if (*bytes == OP_PUSH_BYTE || *bytes == OP_PUSH_WORD || *bytes == OP_PUSH_DWORD)
            literals = {uint32_t(instruction.value), literals[0], literals[1]};
        const Effect effect = effectOf(bytes, literals);
        if (effect.takes > above)
            return 0;
        above += effect.leaves - effect.takes;
    }
    return 0;
}

std::vector<ItemRead> findItemReads(const Code& code, std::span<const Instruction> instructions,
                                    std::span<const uint16_t> places)
{
    std::vector<ItemRead> reads;
    for (size_t at = 0; at + 2 < instructions.size(); at++) {
        if (instructions[at].op != OP_TO_NATIVE || instructions[at + 1].op != OP_TEXT_OF_STRING)
            continue;
        const size_t item = findTaker(code, instructions, places, at + 2, OP_CHUNK);
        size_t last = item;
        while (last && instructions[last + 1].op != OP_STRING_OF_TEXT)
            last = findTaker(code, instructions, places, last + 1, OP_CHUNK);
        if (last && instructions[item].value == ChunkItem)
            reads.push_back({places[at], places[item]});
    }
    return reads;
}

}
