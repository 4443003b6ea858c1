// The script compiler: from the text of a script to what the machine runs
// (pcode/block.h), and to the form in which books keep the text.
//
//     COMPILECTX context;
//     if (CompilerCompileText(&context, book, text, COMPILE_BLOCK))
//         ... context.block, context.source
//     else
//         ... context.errorText
//
// VLUTIL offers the same functions and loads the compiler when one is called.
// They belong to the user-interface thread.
#pragma once

#include "base/value/value.h"
#include "pcode/block.h"

namespace compiler {

using namespace pcode;

enum CompileFlag : uint32_t {
    COMPILE_MODE = 3,           // 0, 1 handler definitions, 2 statements, 3 an expression
    COMPILE_VARIABLES = 0x04,   // hand out the variable table
    COMPILE_IN_HANDLER = 0x08,  // the text runs inside a handler and uses its variables
    COMPILE_COMMAND_WINDOW = 0x10,
    COMPILE_BLOCK = 0x20,       // else the text is only checked
    COMPILE_DEBUG = 0x40,       // hand out the debugger's table
    COMPILE_WRAP = 0x80,        // make a handler of the body
    COMPILE_OLD_NAMES = 0x100,  // words that are new in the language are names in this text
};

// The handler in whose frame a compiled text will run.
struct RunningHandler {
    ENVPACKET* packet = nullptr;           // what the text leaves behind lives in its heap
    VariablesRecord* variables = nullptr;  // in the handler's frame
    int16_t variablesSlot = 0;             // where it lies there
    int16_t itSlot = 0;
    int16_t messageSlot = 0;
    std::span<const std::byte> table = {};  // the handler's own variables, as stored; may be empty
    uint32_t resume = 0;                    // where the handler goes on
    uint16_t frameExtent = 0;               // of the variables block: what a text around this one uses
};

// A part of the source text. Length 0: made by the compiler.
struct Span {
    uint16_t start = 0;
    uint16_t length = 0;

    friend constexpr bool operator==(Span, Span) = default;
};

enum class DebugKind : uint8_t { Statement = 0, Expression = 1, HandlerHeader = 3, HandlerEnd = 4 };

// In the debugger's table: from that place on the code does what this part of the text says.
struct DebugRecord {
    DebugKind kind = DebugKind::Statement;
    uint8_t reserved = 0;
    uint16_t codeOffset = 0;
    Span source = {};
};
static_assert(sizeof(DebugRecord) == 8);

enum class CompileState : uint16_t { Good, Mistake, NoMemory, TooLarge };

}

// Blocks are movable global ones, 0 when none was made. The caller frees them.
struct COMPILECTX {
    HGLOBAL block = 0;  // the compiled script
    uint16_t blockSize = 0;
    HGLOBAL source = 0;  // its text, compressed
    uint16_t sourceSize = 0;
    HGLOBAL debugTable = 0;
    uint16_t debugTableSize = 0;
    void* variableTable = nullptr;  // locked

    // Of a text that doesn't compile: where the mistake lies, and what it is.
    compiler::CompileState errorState = {};
    uint16_t errorNumber = 0;
    uint16_t errorPosition = 0;
    uint16_t errorLength = 0;
    char errorText[90] = "";

    // Of one that does: the name of its first function that nobody can call, for the language has one of that name.
    uint16_t hiddenPosition = 0;
    uint16_t hiddenLength = 0;  // 0: there is none

    // From the caller.
    ENVPACKET* packet = nullptr;                        // of the running scripts; may be null
    const compiler::RunningHandler* handler = nullptr;  // with COMPILE_IN_HANDLER
};

// A script's text as it was written.
struct ExpandedText {
    HGLOBAL text = 0;
    uint16_t size = 0;    // with the NUL
    uint32_t marked = 0;  // 1: it was stored with COMPILE_OLD_NAMES
};

struct PropertyInfo {
    char name[34] = "";
    uint16_t type = 0;  // code of the value's type, 0 for any
};

#pragma GCC visibility push(default)

// 1, or 0 and the mistake. The target is the object that the script belongs to;
// for noValue and emptyValue it is the target of the running scripts.
int CompilerCompileText(COMPILECTX* context, VALUE target, const char* text, uint32_t flags);
// Stores a text that may not compile. Flag COMPILE_OLD_NAMES marks it.
int CompilerJustSetText(COMPILECTX* context, const char* text, uint32_t flags);
// The compressed text lies in the address region. 0: damaged, or no memory.
int CompilerExpandText(ExpandedText* result, const void* compressed);

// Compile a text that the running handler executes, and answer its code, which
// lies in the heap of the scripts. The variables are the record in the handler's
// frame; see RunningHandler for the others. 0: the script error is recorded.
Addr32 CFUNexecute(ENVPACKET* packet, const char* text, pcode::VariablesRecord* variables, uint32_t frameExtent,
                   const void* variableTable, uint32_t resume);
Addr32 CFUNevaluate(ENVPACKET* packet, const char* text, pcode::VariablesRecord* variables, uint32_t frameExtent,
                    const void* variableTable, uint32_t resume);

// Of variables in compiled code: primary hash in the high half, step in the low one.
uint32_t CompilerHashVarName(const char* name);
int CompilerPropInfoFromIndex(uint32_t property, PropertyInfo* result);

// For the script debugger. The tables are those that a compilation has handed
// out; an entry is a DebugRecord.
// The index is where in the handler's entries the search has ended; it may be null.
const void* CompilerDebugEntryFromPCoffset(const void* table, uint32_t codeOffset, uint32_t handlerPosition,
                                           uint32_t* index);
const void* CompilerDebugEntryFromText(const void* table, uint32_t position);
// Of a suspended handler: its header and its frame on the machine's stack.
uint32_t CompilerGetVariables(ENVPACKET* packet, const void* handler, Addr32 frame, HWND list,
                              const void* variableTable);
int CompilerSetVariable(ENVPACKET* packet, const void* handler, Addr32 frame, const void* variableTable,
                        const char* name, VALUE value);

// For those who work on the compiler: bit 7 traces the parser. Answers whether it is set.
uint32_t CompilerDebug(uint32_t mask);
uint32_t CompilerSetInternalTestState(const uint32_t* state);

#pragma GCC visibility pop
