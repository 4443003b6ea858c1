// Compiled code in the form that the machine runs: each instruction with its
// operands in 8 bytes, jumps resolved, frequent sequences joined into one.
//
// Code is translated when the machine meets it for the first time, and checked
// on the way. The original bytes are kept: whoever comes to the same address
// again compares them, so code that was moved, replaced or damaged meanwhile is
// noticed without anybody having to tell. Known translations never overlap: new
// code pushes out whatever was translated from its place before, so an address
// inside of code that runs leads to that code and to no other.
#pragma once

#include "base/model/handlercache.h"
#include "common/poison.h"
#include "common/types.h"
#include "pcode/block.h"
#include "platform/memory.h"
#include "runtime/machine/inner/instructions.h"

#include <cstring>
#include <memory>

namespace runtime {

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
    // From which its names count (folderOfCode); null: of no book.
    const std::string* folder = nullptr;
    Addr32 address = 0;          // of the original's first byte
    std::vector<uint8_t> bytes;  // the original, without literals
    std::vector<uint8_t> named;  // ... and on to the end of the last name that it uses
    pcode::CheckedCode checked;
    std::vector<Instruction> instructions;
    std::vector<uint16_t> places;  // of each instruction in the original
    std::vector<uint16_t> index;   // of the instruction at each byte, or none
    uint64_t lastUse = 0;

    // The same without joined instructions, made when it is needed; and from
    // there back.
    std::unique_ptr<Code> plain;
    Code* joined = nullptr;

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

// Off, scripts do the same more slowly, by the routines and the general conversions. Tests compare the two.
extern bool joinsInstructions;

// Null: damaged, or no code at all.
Code* translate(Addr32 address);

// Places of instructions that would reach beyond the handler's own part of the stack, which only damaged code has.
std::vector<uint32_t> findTrespasses(std::span<const uint8_t> code, const pcode::CheckedCode& checked);

// Where the original has an instruction, also when it is part of a joined one.
Place placeIn(Code& code, uint32_t place);
// ... without joined instructions.
Place plainPlace(Code& code, uint32_t place);

inline constexpr size_t recentCodes = 256;
extern Code* recent[recentCodes];

// What lay at an address may have been freed since: it can still be read, but the sanitizer must not look.
#ifdef VELLUMIA_ASAN
bool liesAt(Addr32 address, std::span<const uint8_t> bytes);
#else
inline bool liesAt(Addr32 address, std::span<const uint8_t> bytes)
{
    return std::memcmp(PtrOf(address), bytes.data(), bytes.size()) == 0;
}
#endif

// Code that begins at this address.
inline Code* codeAt(Addr32 address)
{
    Code* const code = recent[(address >> 1) % recentCodes];
    if (code && code->address == address && liesAt(address, code->named))
        return code;
    return translate(address);
}

// An address inside of code that is known, as labels are.
Place findPlace(Addr32 address);

// The running code goes into a text that was just compiled. False, with the script error recorded: texts are
// nested too deeply, or it is no code.
bool enterText(Addr32 address);

// Known code has moved.
void relocateCodes(Addr32 from, Addr32 to, uint32_t length);
void forgetCodes();

// The machine's own code: what system messages do without a script, and the
// ends of runs. It lies in the region, for scripts keep return addresses.
bool makeOwnCode();
extern Code ownCode;
Addr32 behaviourOf(uint16_t message);
inline bool isOwnCode(Addr32 address) { return ownCode.contains(address); }
// Texts of numbers that are joined at once, used in turn.
constexpr uint32_t briefTextsAt = 8192, briefTexts = 64, briefTextBytes = 16;
Addr32 notifyStub();
Addr32 propertyStub();

}
