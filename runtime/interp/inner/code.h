// Compiled code in the form that the machine runs: each instruction with its
// operands in 8 bytes, jumps resolved, frequent sequences joined into one.
//
// Code is translated when the machine meets it for the first time, and checked
// on the way. The original bytes are kept: whoever comes to the same address
// again compares them, so code that was moved, replaced or damaged meanwhile is
// noticed without anybody having to tell.
#pragma once

#include "common/types.h"
#include "compiler/block.h"
#include "platform/memory.h"

#include <cstring>

namespace interp {

// Beyond the instructions of compiled code (compiler/opcodes.def).
enum Joined : uint16_t {
    OP_NOTIFY = 127,            // tells all who want to hear of a message
    OP_PROPERTY_REQUEST,        // the value that the running extension request holds
    joinedEnd
};

struct Instruction {
    uint16_t op = 0;
    int16_t a = 0;
    int32_t value = 0;

    int16_t b() const { return int16_t(value); }
    int16_t c() const { return int16_t(value >> 16); }
    static constexpr int32_t pair(int b, int c) { return int32_t(uint16_t(b) | uint32_t(uint16_t(c)) << 16); }
};
static_assert(sizeof(Instruction) == 8);

struct Code {
    Addr32 address = 0;                 // of the original's first byte
    std::vector<uint8_t> bytes;         // the original, without literals
    std::vector<Instruction> instructions;
    std::vector<uint16_t> places;       // of each instruction in the original
    std::vector<uint16_t> index;        // of the instruction at each byte, or none
    uint64_t lastUse = 0;

    static constexpr uint16_t none = 0xFFFF;

    uint16_t placeOf(const Instruction* instruction) const { return places[size_t(instruction - instructions.data())]; }
    Addr32 addressOf(const Instruction* instruction) const { return address + placeOf(instruction); }
    // Null: no instruction begins there.
    const Instruction* at(uint32_t place) const
    {
        return place < index.size() && index[place] != none ? &instructions[index[place]] : nullptr;
    }
    bool contains(Addr32 where) const { return where - address < bytes.size(); }
};

struct Place {
    Code* code = nullptr;
    const Instruction* next = nullptr;
};

// Null: damaged, or no code at all.
Code* translate(Addr32 address);

inline constexpr size_t recentCodes = 256;
extern Code* recent[recentCodes];

// Code that begins at this address.
inline Code* codeAt(Addr32 address)
{
    Code* const code = recent[(address >> 1) % recentCodes];
    if (code && code->address == address && std::memcmp(PtrOf(address), code->bytes.data(), code->bytes.size()) == 0)
        return code;
    return translate(address);
}

// An address inside of code that is known, as labels are.
Place findPlace(Addr32 address);

// Known code has moved.
void relocateCodes(Addr32 from, Addr32 to, uint32_t length);
void forgetCodes();

// The machine's own code: what system messages do without a script, and the
// ends of runs. It lies in the region, for scripts keep return addresses.
bool makeOwnCode();
extern Code ownCode;
Addr32 behaviourOf(uint16_t message);
inline bool isOwnCode(Addr32 address) { return ownCode.contains(address); }
Addr32 notifyStub();
Addr32 propertyStub();

}
