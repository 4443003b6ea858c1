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

#include "common/types.h"
#include "pcode/block.h"
#include "platform/memory.h"

#include <cstring>
#include <memory>

namespace interp {

// Beyond the instructions of compiled code (pcode/opcodes.def).
//
// Joined instructions report no errors: whatever isn't simple (a division by zero,
// a text that is a number) is left to the instructions that they were made of,
// which Code::plain has.
// clang-format off
#define JOINED_INSTRUCTIONS(X) \
    X(NOTIFY)               /* tells all who want to hear of a message */ \
    X(PROPERTY_REQUEST)     /* the value that the running request holds */ \
    X(REJOIN)               /* in plain code: on in the joined code */ \
    X(ADD) X(SUBTRACT) X(MULTIPLY)                          /* routines, on the stack */ \
    X(DIVIDE) X(INTEGER_DIVIDE) X(MODULO) X(NEXT_NUMBER) X(PREVIOUS_NUMBER) \
    X(LESS) X(NOT_GREATER) X(EQUAL) X(ADD_LONGS) X(NOT) X(LONG_REACHES) X(NUMBER_REACHES) \
    X(TEXTS_EQUAL) X(TEXTS_DIFFER) \
    X(GET_WORD) X(GET_DWORD) X(GET_NUMBER) X(GET_VALUE)     /* elements of arrays */ \
    X(SET_WORD) X(SET_DWORD) X(SET_NUMBER) X(SET_VALUE) \
    X(WHOLE_CONSTANT) X(REAL_CONSTANT) X(NUMBER_OF_LONG)    /* of formulas: into the number a */ \
    X(SYSTEM_NUMBER) X(TWO_INDEXES) \
    X(ELEMENT_VALUE) X(ELEMENT_WORD) X(CELL_VALUE)          /* ... array b at index c, or at two */ \
    X(SET_SYSTEM_NUMBER) X(RETURN_NUMBER)                   /* the number a, as a script value */ \
    X(STORE_CONSTANT) X(PUSH_LITERAL) X(MOVE_VALUE)         /* a = b */ \
    X(TOP_ADD) X(TOP_SUBTRACT) X(TOP_MULTIPLY)              /* on the stack; as a script value if a */ \
    X(UNLESS_WORD_EQUAL)                                    /* on the stack, with a sign if a */ \
    X(STEP_LONG) X(STEP_BY) X(STEP_WHOLE) X(STEP_NUMBER) X(STEP_NUMBER_BY)    /* count a up to b, jump by c */ \
    X(INDEX_LONG) X(INDEX_NUMBER)                           /* push index a, its array b goes to c */ \
    X(GET_WORD_LONG) X(GET_DWORD_LONG) X(GET_VALUE_LONG)    /* push element a of array b */ \
    X(GET_WORD_NUMBER) X(GET_DWORD_NUMBER) X(GET_VALUE_NUMBER) \
    X(SET_WORD_IN) X(SET_DWORD_IN) X(SET_VALUE_IN)          /* array a */ \
    X(PUT_WORD_LONG) X(PUT_DWORD_LONG) X(PUT_WORD_NUMBER) X(PUT_DWORD_NUMBER)   /* b[a] = c */ \
    X(BEGIN)                                                /* a handler: a declared bytes, b of variables */ \
    X(KEEP_OBJECTS)                                         /* self in a, target in b */ \
    X(STORE_AS)                                             /* as a value of a kind, into a */ \
    X(ASK)                                                  /* the object in a for a value */ \
    X(TELL)                                                 /* the object in a, with b bytes of arguments */ \
    X(PROPERTY) X(COPY_OF_PROPERTY)                         /* of the object in a, or without one on top */ \
    X(ITEM_OF_POINT) X(ITEM_OF_RECT)                        /* ... property b, item c / 2; a number if c is odd */ \
    X(OBJECT_NAMED)                                         /* see NamedInPlace */ \
    X(LOAD_OBJECT_TWICE) X(MOVE_OBJECT)                     /* a as a value of type b; into c */ \
    X(LOAD_TWICE)                                           /* the script value a */ \
    X(TEXT_OF_VALUE)                                        /* a script value as a text with its length */ \
    X(NATIVE_TEXT)                                          /* a part of a text by itself */ \
    X(RESULT_TO_NUMBER)                                     /* of a function */ \
    X(JOIN_TEXTS)                                           /* of two native texts */ \
    X(APPEND)                                               /* b texts to that in a; see findAppends */ \
    X(LOAD_SHARED)                                          /* the text a, which others will hold too */ \
    X(NOTHING) \
    X(BRIEF_TEXT)                                           /* a native text that is soon joined */ \
    X(PART_TO_NUMBER)                                       /* a part of a text */ \
    X(PART_LENGTH) X(VALUE_LENGTH)                          /* characters; as a number if a */ \
    X(PART_IS)                                              /* ... is the literal at this place */ \
    X(VALUE_IS)                                             /* a script value */ \
    X(VALUES_EQUAL) X(VALUES_DIFFER)
// clang-format on

enum Joined : uint16_t {
    firstJoined = 126,
#define X(name) OP_##name,
    JOINED_INSTRUCTIONS(X)
#undef X
        firstComputing
};

// The instructions of formulas come in all combinations of these.
enum class Operator { Add, Subtract, Multiply, Divide, IntegerDivide, Modulo };
enum class Comparison { Less, NotGreater, Equal };
enum class OperandKind { Number, Value, Small };  // in the frame, or in the instruction; the first is never Small
enum class Destination { Number, Value, Stack };  // in the frame at a, or pushed as a script value

// a = b op c
constexpr uint16_t computing(Operator op, OperandKind first, OperandKind second, Destination to)
{
    return uint16_t(firstComputing + ((int(op) * 2 + int(first)) * 3 + int(second)) * 3 + int(to));
}
constexpr uint16_t firstJumping =
    computing(Operator::Modulo, OperandKind::Value, OperandKind::Small, Destination::Stack) + 1;
// If a compared with b is that, by c.
constexpr uint16_t jumping(Comparison comparison, OperandKind first, OperandKind second, bool whenTrue)
{
    return uint16_t(firstJumping + ((int(comparison) * 2 + int(first)) * 3 + int(second)) * 2 + whenTrue);
}
constexpr uint16_t joinedEnd = jumping(Comparison::Equal, OperandKind::Value, OperandKind::Small, true) + 1;
constexpr bool isComputing(uint16_t op) { return op >= firstComputing && op < firstJumping; }

// Operands of conversions.
constexpr int textType = 9, realType = 40, longType = 44, dwordType = 45;
constexpr int signedCheck = 0x83, unsignedCheck = 3, positiveCheck = 0x82;
constexpr int numberToLong = 13, longToNumber = 7, numberToWord = 12, longToWord = 4, wordToNumber = 3;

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
    Addr32 address = 0;          // of the original's first byte
    std::vector<uint8_t> bytes;  // the original, without literals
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

// Off, scripts do the same more slowly. Tests compare the two.
extern bool joinsInstructions;

// Null: damaged, or no code at all.
Code* translate(Addr32 address);

// Where the original has an instruction, also when it is part of a joined one.
Place placeIn(Code& code, uint32_t place);
// ... without joined instructions.
Place plainPlace(Code& code, uint32_t place);

inline constexpr size_t recentCodes = 256;
extern Code* recent[recentCodes];

// What lay at an address may have been freed since: it can still be read, but the sanitizer must not look.
#ifdef __SANITIZE_ADDRESS__
bool isUnchanged(const Code& code);
#else
inline bool isUnchanged(const Code& code)
{
    return std::memcmp(PtrOf(code.address), code.bytes.data(), code.bytes.size()) == 0;
}
#endif

// Code that begins at this address.
inline Code* codeAt(Addr32 address)
{
    Code* const code = recent[(address >> 1) % recentCodes];
    if (code && code->address == address && isUnchanged(*code))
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
// Texts of one character each.
constexpr uint32_t lettersAt = 4096;
// Texts of numbers that are joined at once, used in turn.
constexpr uint32_t briefTextsAt = 8192, briefTexts = 64, briefTextBytes = 16;
inline Addr32 textOfLetter(uint8_t letter) { return ownCode.address + lettersAt + 2u * letter; }
Addr32 notifyStub();
Addr32 propertyStub();

}
