// Finds the instructions of a handler that reach beyond its own part of the stack. Only damaged code has any; they
// would change the variables of its caller.

#include "runtime/machine/inner/calls.h"
#include "runtime/machine/inner/code.h"

using namespace pcode;

namespace runtime {
namespace {

constexpr int frameHead = 12;

// Bytes that the instruction writes at its place in the frame.
int bytesWritten(uint8_t op)
{
    switch (op) {
    case OP_STORE_LOCAL8:
    case OP_STORE_LOCAL16:
    case OP_STORE_LOCAL32:
    case OP_STORE_LOCAL_VALUE:
        return 4;
    case OP_STORE_LOCAL64:
        return 8;
    case OP_STORE_LOCAL96:
        return 12;
    case OP_STORE_LOCAL128:
        return 16;
    default:
        return 0;
    }
}

bool isForeign(const uint8_t* instruction, int argumentBytes)
{
    const int written = bytesWritten(*instruction);
    if (!written)
        return false;
    const int from = loadNumber<int16_t>(instruction + 1);
    return from + written > (from < 0 ? 0 : frameHead + argumentBytes) || (from >= 0 && from < frameHead);
}

}

std::vector<uint32_t> findTrespasses(std::span<const uint8_t> code, const CheckedCode& checked)
{
    std::vector<uint32_t> found;
    // A text runs in the frame of its handler.
    if (code[0] != OP_ENTER_ARGS)
        return found;
    // What lies on the stack at a place that only jumps reach is known when one of them stands before it.
    constexpr int unknown = 1 << 24;
    std::vector<int> depths(checked.length(), unknown);
    int depth = 0;
    Literals pushed{};
    for (uint32_t at = 0; code[at] != OP_END; at += opcodes[code[at]].length()) {
        const uint8_t* const here = &code[at];
        const uint8_t op = *here;
        if (checked.marks[at] & CheckedCode::Target)
            depth = std::max(depth, depths[at] == unknown ? depth : depths[at]);
        const Effect effect = effectOf(here, pushed);
        if (depth < effect.takes || isForeign(here, code[1]))
            found.push_back(at);
        if (op == OP_PUSH_BYTE || op == OP_PUSH_WORD || op == OP_PUSH_DWORD)
            pushed = {uint32_t(op == OP_PUSH_BYTE       ? here[1]
                                   : op == OP_PUSH_WORD ? loadNumber<uint16_t>(here + 1)
                                                        : loadNumber<uint32_t>(here + 1)),
                      pushed[0], pushed[1]};
        depth = std::max(depth - effect.takes, 0) + effect.leaves;
        if (opcodes[op].operands == Operands::Label && op != OP_PUSH_CODE_ADDRESS) {
            const size_t target = at + opcodes[op].length() + size_t(int16_t(loadNumber<uint16_t>(here + 1)));
            const int there = depth + (op == OP_JUMP_KEEPING_TRUE ? 4 : 0);
            depths[target] = depths[target] == unknown ? there : std::max(there, depths[target]);
        }
        if (op == OP_JUMP || op == OP_RETURN || op == OP_RETURN_VALUE || op == OP_LEAVE || op == OP_LEAVE_VALUE
            || op == OP_JUMP_TO_OFFSET || op == OP_JUMP_TO_ADDRESS || op == OP_JUMP_THROUGH_ADDRESS) {
            const uint32_t next = at + opcodes[op].length();
            depth = depths[next] == unknown ? unknown / 2 : depths[next];
        }
    }
    return found;
}

}
