// The variables of a handler: parameters, locals and system variables.
//
// While the tree is read, variables are found by name or declared, and each node
// that uses one adds a VariableReference. Then the locals get their types
// (setType), all variables their slots (allocateVariables), and code can use them
// with the functions below.
#pragma once

#include "common/characters.h"
#include "common/records.h"
#include "common/types.h"
#include "compiler/inner/emit.h"
#include "pcode/block.h"

#include <string>

namespace compiler {

struct Node;
struct VariableDescriptor;

constexpr unsigned mostHandlerArguments = 63;  // the machine counts their bytes in 8 bits

enum class Storage : uint8_t { Parameter = 0, Local = 1, System = 2 };

// A node that uses a variable holds one of these.
struct VariableReference {
    VariableReference* next = nullptr;  // in the same group
    Node* node = nullptr;
    const VariableDescriptor* copied = nullptr;  // stored as it is, and has no type yet
    int16_t type = 0;                            // asked for; -String when parts of the text are
    bool store = false;                          // writes the variable
    bool forcesValue = false;                    // an argument of a handler or user property
    bool readsListItem = false;                  // one item, nothing else
};

// References that follow each other in the same block.
struct ReferenceGroup {
    int depth = 0;
    VariableReference* first = nullptr;
    VariableReference* last = nullptr;
    int stores = 0;
    int reads = 0;
    ReferenceGroup* next = nullptr;
    int16_t type = 0;
    bool inLoop = false;
};

struct VariableDescriptor {
    std::string_view name = {};
    Span source = {};
    int16_t type = 0;
    Storage storage = Storage::Local;
    bool outer = false;         // lives in the variables block of a running handler
    bool imported = false;      // exists already: is never initialised
    bool typed = false;         // the declaration named a type
    bool declared = false;      // begins as "no value"; else as its own name
    uint16_t arrayRoutine = 0;  // reads an element; the next one writes it
    uint8_t nativeBytes = 4;    // of loads and stores
    uint8_t stackBytes = 4;     // of the slot
    int16_t slot = 0;
    ReferenceGroup* firstGroup = nullptr;
    ReferenceGroup* lastGroup = nullptr;
    int16_t storedType = 0;   // of all that a local without a type can get
    int16_t elementType = 0;  // of arrays
    Node* dimensions = nullptr;
    uint16_t dimensionCount = 0;
    uint32_t extra = 0;           // of arrays: not 0 for fixed ones
    LiteralEntry* key = nullptr;  // of a system variable, once it was used

    bool isArray() const { return type == type::Array; }
    bool isSystem() const { return storage == Storage::System; }
    bool isLocal() const { return storage == Storage::Local; }
};

class VariableTable {
public:
    explicit VariableTable(Arena& arena) : slots_(arena) {}

    VariableDescriptor* find(std::string_view name) const;
    // Parameters get their place in the frame. Raises TooManyArguments at the
    // 64th, IncompleteArray for an array without element type or dimensions.
    VariableDescriptor& add(EmitContext& emitter, const VariableDescriptor& variable);
    // The new value of a property is declared behind the other parameters of its
    // handler and lies in front of them.
    void putFirst(VariableDescriptor& parameter);

    uint32_t count() const { return slots_.count(); }
    auto begin() const { return slots_.begin(); }
    auto end() const { return slots_.end(); }

private:
    SlotTable<VariableDescriptor> slots_;
};

// Type of a variable and the sizes that follow from it.
void setType(VariableDescriptor& variable, int type);

// Slots of all variables: script values first, then the others. A handler that
// executes texts also gets the table that tells them its variables.
void allocateVariables(CompileUnit& unit);
// What they hold when the handler begins.
void initialiseVariables(CompileUnit& unit);

// The value comes on the stack in the wanted type (0: as it is).
void loadVariable(EmitContext& emitter, VariableDescriptor& variable, int wanted);
// Own: a list is copied, so that the variable doesn't share it.
enum class Store : uint8_t { Plain, Own };
void storeVariable(EmitContext& emitter, VariableDescriptor& variable, Store how);
void incrementVariable(EmitContext& emitter, VariableDescriptor& variable);

// Primary hash in the high half, step in the low one.
constexpr uint32_t variableNameHash(std::string_view name)
{
    uint32_t hash = 0;
    // Unlike other names, those of variables fold the Z with a caron too.
    for (const char c : name)
        hash = ((c == '\x8E' ? 0x9E : characterTable[uint8_t(c)].folded) + hash * 128) % 8123;
    return hash << 16 | (8121 - hash % 8121);
}

// How the machine finds a system variable. Its first byte tells what a new one holds: 1 a number, 2 false, 3 a point,
// 4 and 5 a colour, 0 "no value".
std::string systemVariableKey(int type, std::string_view name);

// --- Variable tables as they are stored with a handler: u16 size, u16 count, the
// records, then the names.

struct StoredVariable {
    int16_t type = 0;
    uint8_t nativeBytes = 0;
    uint8_t stackBytes = 0;
    uint8_t flags = 0;  // bits 0 and 1 storage, 2 outer, 3 imported
    int16_t slot = 0;
    uint16_t nameOffset = 0;
    int16_t elementType = 0;
    uint16_t dimensionCount = 0;
    uint32_t extra = 0;

    Storage storage() const { return Storage(flags & 3); }
    bool outer() const { return flags & 4; }

    static constexpr void layout(auto& bytes, auto& v)
    {
        bytes.fields(v.type, v.nativeBytes, v.stackBytes, v.flags);
        bytes.unused(1);
        bytes.fields(v.slot, v.nameOffset, v.elementType, v.dimensionCount);
        bytes.unused(2);
        bytes.fields(v.extra);
    }
};
static_assert(storedSize<StoredVariable>() == 20);

struct NamedVariable {
    StoredVariable record;
    std::string_view name = {};
};

// What a damaged table holds up to the damage.
std::vector<NamedVariable> readVariables(std::span<const std::byte> table);
std::vector<std::byte> writeVariables(std::span<const NamedVariable> variables);
// All but those of a running handler's block.
std::vector<std::byte> storeVariables(const VariableTable& variables);

// The table that lies at an address; empty when there is none.
std::span<const std::byte> variableTable(Addr32 address);

// Those of a running handler and of the texts that it has executed before.
void importVariables(CompileUnit& unit);
// Brings the record up to the new variables of a text that compiled well.
void keepVariables(CompileUnit& unit);

}
