// Functions of outside libraries: the table that a handler links them with, and the
// code that calls each of them.
//
// The table is a literal. Its places are counted from its first byte:
//
//     u16 number of functions
//     10 bytes for each: its name (bit 15: it is found by that name, else by the
//         ordinal), the script's name for it, the ordinal, its code: u16; the code's
//         length and where in it the function goes: u8
//     then, for each, the names and the code
//
// The code is that of a handler. It calls the function by a number that the runtime
// fills in when it has linked the library.

#include "compiler/inner/generate.h"

namespace compiler {
namespace {

enum DllType : uint16_t { Float = 6, Double = 7, String = 9, Nothing = 10 };

// By the number of the word in words.def: how scripts see such a value.
constexpr int16_t scriptTypes[] = {
    // clang-format off
    -type::Long,  -type::Dword,  -type::Long,    -type::Dword,  -type::Long, -type::Dword,
    -type::Float, -type::Double, -type::Pointer, -type::String, type::Void,  -type::Pointer,
    // clang-format on
};

constexpr size_t entryBytes = 10;
constexpr uint16_t byName = 0x8000;

uint8_t codeOf(uint16_t dllType) { return uint8_t(valueType(scriptTypes[dllType]).code); }

struct Stub {
    std::string code = {};
    uint8_t functionAt = 0;

    explicit Stub(std::span<const uint16_t> parameters, uint16_t result)
    {
        emit(OP_ENTER_ARGS, 4 * unsigned(parameters.size()));
        for (size_t n = parameters.size(); n--;) {
            emit(OP_LOAD_LOCAL32, 12 + 4 * unsigned(n));
            emit(OP_TO_NATIVE, codeOf(parameters[n]));
        }
        functionAt = uint8_t(code.size() + 1);
        // Until the function's number stands there: how wide its result is, which nothing else in the code tells. 0
        // in older books.
        emit(OP_CALL_NATIVE32, result == Float ? codeOf(result) : result + 1u);
        switch (result) {
        case Nothing:
            emit(OP_PUSH_DWORD, emptyValue.word);
            break;
        case Float:
        case Double:
            emit(OP_ADJUST_STACK, 4);
            emit(OP_NATIVE_FLOAT_RESULT, 0);
            break;
        case String:
            emit(OP_STRING_RESULT, codeOf(result));
            break;
        default:
            emit(OP_FROM_NATIVE32, codeOf(result));
        }
        emit(OP_RETURN_VALUE, 0);
        emit(OP_END, unsigned(code.size()) + 3);
    }

private:
    void emit(Opcode op, uint32_t operand)
    {
        char bytes[5] = {char(op)};
        storeNumber<uint32_t>(bytes + 1, operand);
        code.append(bytes, opcodes[op].length());
    }
};

// Room for the code by a rule of its own, which for some results is more than it takes.
size_t roomFor(const DllFunctionDecl& function)
{
    const size_t names = function.name.size() + 1 + (function.alias.empty() ? 0 : function.alias.size() + 1);
    const size_t result = function.returnType == Float || function.returnType == Double ? 8
        : function.returnType == Nothing                                                ? 3
                                                                                        : 0;
    return names + 13 + 5 * function.parameters.size() + result;
}

std::string linkTable(const DllFunctionDecl* functions)
{
    size_t count = 0, room = 0;
    for (const DllFunctionDecl* each = functions; each; each = each->nextDeclaration()) {
        count++;
        room += roomFor(*each);
    }
    size_t next = 2 + entryBytes * count;
    if (next + room >= byName)
        throw CompileError{Mistake::ScriptTooLarge, functions->source};
    std::string table(next + room, '\0');
    storeNumber<uint16_t>(&table[0], uint16_t(count));
    const auto put = [&](std::string_view bytes) {
        std::copy(bytes.begin(), bytes.end(), &table[next]);
        return uint16_t(std::exchange(next, next + bytes.size()));
    };
    size_t entry = 2;
    for (const DllFunctionDecl* each = functions; each; each = each->nextDeclaration(), entry += entryBytes) {
        const uint16_t name = put(each->name);
        next++;
        uint16_t alias = name;
        if (!each->alias.empty()) {
            alias = put(each->alias);
            next++;
        }
        const Stub stub(each->parameters, each->returnType);
        const uint16_t code = put(stub.code);
        uint16_t words[] = {uint16_t(name | (each->byOrdinal ? 0 : byName)), alias, each->ordinal, code};
        for (size_t n = 0; n < std::size(words); n++)
            storeNumber<uint16_t>(&table[entry + 2 * n], words[n]);
        table[entry + 8] = char(stub.code.size());
        table[entry + 9] = char(stub.functionAt);
    }
    return table;
}

}

void LinkDllStatement::generate(EmitContext& emitter)
{
    LiteralEntry& table = emitter.literal(linkTable(declarations), false);
    emitter.recordStatement(source);
    library->generate(emitter);
    emitter.emit(OP_PUSH_POOL_ADDRESS, table);
    callRoutine(emitter, Routine::LinkLibrary);
}

}
