// Variables: their slots, the code that uses them, and the tables in which a
// handler names them to texts that it executes.

#include "compiler/inner/symbols.h"

#include "base/value/heap.h"
#include "compiler/inner/conversions.h"
#include "compiler/inner/unit.h"
#include "pcode/routines.h"
#include "platform/letters.h"

namespace compiler {
namespace {

// What reads an element of an array, by the size of a native one.
uint16_t elementRoutine(int elementType)
{
    // A type of zero or more stands for script values, which share the general routine; a negative
    // one is native and chosen by its size. ElementReference::emitSet calls the routine numbered
    // one above this one, so in Routine each reader must be followed directly by its writer.
    if (elementType >= 0)
        return uint16_t(Routine::ArrayGetValue);
    switch (valueType(elementType).bytes) {
    case 2:
        return uint16_t(Routine::ArrayGetWord);
    case 4:
        return uint16_t(Routine::ArrayGetDword);
    case 16:
        return uint16_t(Routine::ArrayGetNumber);
    default:
        return 0;
    }
}

// The range must be tested first, for readVariables passes numbers straight from a stored table,
// and valueType may only be asked for one that has an entry.
bool isType(int id) { return size_t(std::abs(id)) < valueTypes.size() && valueType(id).name; }

bool isNewValue(const VariableDescriptor& v) { return !v.imported && v.isLocal() && v.type >= 0; }
bool isNewBlock(const VariableDescriptor& v) { return !v.imported && (v.isSystem() || (v.isLocal() && v.type < 0)); }

StoredVariable recordOf(const VariableDescriptor& v)
{
    // The flags hold the storage in bits 0 and 1, outer in bit 2 and imported in bit 3: storage 1
    // of an outer variable gives 1 | 4 = 5. Storage must therefore stay below 4. nameOffset isn't
    // set here; writeVariables fills it in.
    return {
        .type = v.type,
        .nativeBytes = v.nativeBytes,
        .stackBytes = v.stackBytes,
        .flags = uint8_t(int(v.storage) | v.outer << 2 | v.imported << 3),
        .slot = v.slot,
        .elementType = v.elementType,
        .dimensionCount = v.dimensionCount,
        .extra = v.extra,
    };
}

LiteralEntry& systemKey(EmitContext& emitter, VariableDescriptor& v)
{
    if (!v.key)
        v.key = &emitter.literal(systemVariableKey(v.type, v.name), false);
    return *v.key;
}

void emitSystem(EmitContext& emitter, VariableDescriptor& v, Opcode local, Opcode outer)
{
    if (v.outer)
        emitter.emitNamed(outer, EmitContext::pair(emitter.textRecordSlot(), v.slot), systemKey(emitter, v));
    else
        emitter.emitNamed(local, uint16_t(v.slot), systemKey(emitter, v));
}

struct Access {
    Opcode local, outer;
};

void emitAccess(EmitContext& emitter, const VariableDescriptor& v, Access access)
{
    // An outer variable doesn't lie in this code's own frame, so its instruction carries two
    // numbers: the slot of the text record and the variable's slot within what that record leads
    // to.
    if (v.outer)
        emitter.emit(access.outer, EmitContext::pair(emitter.textRecordSlot(), v.slot));
    else
        emitter.emit(access.local, uint16_t(v.slot));
}

Access loadOf(unsigned bytes)
{
    return bytes == 2 ? Access{OP_LOAD_LOCAL16, OP_LOAD_OUTER16}
        : bytes == 8  ? Access{OP_LOAD_LOCAL64, OP_LOAD_OUTER64}
        : bytes == 16 ? Access{OP_LOAD_LOCAL128, OP_LOAD_OUTER128}
                      : Access{OP_LOAD_LOCAL32, OP_LOAD_OUTER32};
}

Access storeOf(unsigned bytes)
{
    return bytes == 2 ? Access{OP_STORE_LOCAL16, OP_STORE_OUTER16}
        : bytes == 8  ? Access{OP_STORE_LOCAL64, OP_STORE_OUTER64}
        : bytes == 16 ? Access{OP_STORE_LOCAL128, OP_STORE_OUTER128}
                      : Access{OP_STORE_LOCAL32, OP_STORE_OUTER32};
}

void initialise(EmitContext& emitter, VariableDescriptor& v)
{
    if (v.isSystem()) {
        emitter.emit(OP_PUSH_DWORD, 0xFFFFFFFF);
        emitAccess(emitter, v, storeOf(4));
        return;
    }
    // An undeclared script variable begins as its own name: one called abc reads as the text "abc"
    // until something else is stored. Native and declared ones begin with the first value of their
    // type.
    if (v.type < 0 || v.declared) {
        pushFirstValue(emitter, v.type);
    } else if (v.outer) {
        // The code goes before the variable does.
        emitter.emit(OP_PUSH_POOL_ADDRESS, emitter.literal(v.name, true));
        emitter.convert(-type::String, type::String);
    } else {
        emitter.emit(OP_PUSH_CODE_ADDRESS, emitter.literal(v.name, true));
        emitter.emit(OP_LITERAL_STRING);
    }
    if (v.type == type::Stack && !v.declared)
        emitter.convert(type::String, type::Stack);
    storeVariable(emitter, v, Store::Plain);
}

// As nameHash, for the order of the variables in a script comes from it; but by the letters of the code page.
uint32_t hashOf(std::string_view name)
{
    // The sum of the squares of the folded letters. A letter is taken as signed, so 0xE4 counts as
    // -28 and adds 784. The order of the letters doesn't matter, so names made of the same ones
    // collide, and VariableTable::find must still compare the names.
    uint32_t sum = 0;
    for (const char c : name) {
        const int folded = int8_t(CharacterOf(c).folded);
        sum += uint32_t(folded * folded);
    }
    return sum;
}

}

std::string systemVariableKey(int type, std::string_view name)
{
    const int id = std::abs(type);
    const int kind = id == type::Color ? 4
        : id == type::RgbColor         ? 5
        : valueType(id).numeric()      ? 1
        : id == type::Bool             ? 2
        : id == type::Point            ? 3
                                       : 0;
    // Byte 0 is the kind, byte 1 stays zero, bytes 2 to 5 hold the hash with its upper half first,
    // and the name follows. A hash of 0x12345678 puts 0x1234 at 2 and 0x5678 at 4.
    std::string key(6, '\0');
    const uint32_t hash = variableNameHash(name);
    key[0] = char(kind);
    storeNumber<uint16_t>(&key[2], uint16_t(hash >> 16));
    storeNumber<uint16_t>(&key[4], uint16_t(hash));
    // The machine copies one byte more than the name needs.
    return key.append(name).append(2, '\0');
}

// --- The table

VariableDescriptor* VariableTable::find(std::string_view name) const
{
    return slots_.find(hashOf(name), [&](const VariableDescriptor& v) { return IsSameName(v.name, name); });
}

VariableDescriptor& VariableTable::add(EmitContext& emitter, const VariableDescriptor& variable)
{
    // The table keeps a copy in the arena, not the caller's descriptor. An imported variable skips
    // the checks and the choice of a slot below, since its record already gives these; only the
    // array routine is worked out anew.
    auto* const added = emitter.unit.arena.make<VariableDescriptor>(variable);
    if (added->isArray()) {
        if (!added->imported && (!added->elementType || !(added->dimensions || added->dimensionCount)))
            throw CompileError{Mistake::IncompleteArray, added->source};
        added->arrayRoutine = elementRoutine(added->elementType);
    }
    if (added->storage == Storage::Parameter && !added->imported) {
        if (emitter.parameterCount() == mostHandlerArguments)
            throw CompileError{Mistake::TooManyArguments, added->source};
        added->type = int16_t(std::abs(added->type));
        added->slot = int16_t(emitter.nextParameter());
    } else if (!added->imported) {
        // A variable that a text creates inside a running handler lies in that handler's record,
        // so that it can outlast the text, and is marked outer.
        added->outer = emitter.inHandler;
        setType(*added, added->type);
    }
    slots_.insert(hashOf(added->name), added);
    return *added;
}

void VariableTable::putFirst(VariableDescriptor& parameter)
{
    // Makes an existing parameter the first one. Those below it move up by one 4-byte slot and
    // those above stay: with parameters at 12, 16 and 20, moving the last sends 12 to 16 and 16 to
    // 20, and it takes 12 itself.
    for (VariableDescriptor& other : *this)
        if (other.storage == Storage::Parameter && other.slot < parameter.slot)
            other.slot += 4;
    parameter.slot = 12;
}

void setType(VariableDescriptor& variable, int type)
{
    variable.type = int16_t(type);
    variable.nativeBytes = type < 0 ? valueType(type).bytes : 4;
    variable.stackBytes = type < 0 ? uint8_t(valueType(type).stackBytes()) : 4;
}

// --- Slots and code

void allocateVariables(CompileUnit& unit)
{
    // Script values get their slots in a first pass and blocks in a second; keepVariables appends
    // its records in the same order. Imported variables have slots already. The table below copies
    // the slots, so it has to wait for both passes.
    EmitContext& emitter = unit.emitter;
    for (VariableDescriptor& v : unit.variables)
        if (isNewValue(v))
            v.slot = int16_t(emitter.allocateScalar());
    for (VariableDescriptor& v : unit.variables)
        if (isNewBlock(v))
            v.slot = int16_t(emitter.allocateBlock(v.isSystem() ? 4 : v.stackBytes));
    if (unit.runsText) {
        emitter.ensureVariablesRecord();
        if (unit.variables.count()) {
            const std::vector<std::byte> table = storeVariables(unit.variables);
            emitter.setVariableTable({reinterpret_cast<const char*>(table.data()), table.size()});
        }
    }
}

void initialiseVariables(CompileUnit& unit)
{
    // Arguments and imported variables hold live values already; giving them a first value would
    // destroy these.
    for (VariableDescriptor& v : unit.variables)
        if (!v.imported && v.storage != Storage::Parameter)
            initialise(unit.emitter, v);
}

void loadVariable(EmitContext& emitter, VariableDescriptor& v, int wanted)
{
    int type = v.type;
    if (v.isSystem()) {
        emitSystem(emitter, v, OP_LOAD_SYSVAR, OP_LOAD_SYSVAR_OUTER);
        // The machine hands out a script value, which has to be brought to the variable's type. An
        // array, or a type that may begin as null, is left as it came; the latter counts as a
        // plain Value below.
        if (!v.isArray() && !beginsAsNull(type))
            emitter.convert(type::Value, type);
    } else {
        emitAccess(emitter, v, loadOf(v.nativeBytes));
    }
    if (beginsAsNull(type))
        type = type::Value;
    if (wanted != type::Void)
        emitter.convert(type, wanted);
}

void storeVariable(EmitContext& emitter, VariableDescriptor& v, Store how)
{
    if (v.isSystem()) {
        // The machine keeps script values.
        if (v.type < 0)
            emitter.convert(v.type, type::Value);
        emitSystem(emitter, v, OP_STORE_SYSVAR, OP_STORE_SYSVAR_OUTER);
    } else if (how == Store::Own && v.type >= 0) {
        emitAccess(emitter, v, {OP_STORE_LOCAL_VALUE, OP_STORE_OUTER_VALUE});
    } else {
        emitAccess(emitter, v, storeOf(v.nativeBytes));
    }
}

void incrementVariable(EmitContext& emitter, VariableDescriptor& v)
{
    // Only a native Long in the code's own frame has an instruction that changes it in place. Any
    // other variable goes over the stack as a native Long and is converted back, so its type stays
    // as it was.
    if (v.isLocal() && v.type == -type::Long && !v.outer) {
        emitter.emit(OP_INCREMENT_LOCAL, uint16_t(v.slot));
        return;
    }
    loadVariable(emitter, v, -type::Long);
    emitter.emit(OP_INCREMENT_TOP);
    emitter.convert(-type::Long, v.type);
    storeVariable(emitter, v, Store::Plain);
}

// --- Stored tables

std::vector<NamedVariable> readVariables(std::span<const std::byte> table)
{
    std::vector<NamedVariable> variables;
    if (table.size() < 4)
        return variables;
    // The table is a word with its whole size, a word with the count, the records, then the names,
    // each ending in a zero. A size beyond the span, or records that reach past that size, yield
    // no variables.
    const size_t total = loadNumber<uint16_t>(&table[0]);
    const size_t names = 4 + storedSize<StoredVariable>() * loadNumber<uint16_t>(&table[2]);
    if (total > table.size() || names > total)
        return variables;
    const std::string_view texts(reinterpret_cast<const char*>(&table[0]) + names, total - names);
    for (size_t at = 4; at < names; at += storedSize<StoredVariable>()) {
        const StoredVariable record = *readRecord<StoredVariable>(table.subspan(at));
        const size_t end = texts.find('\0', record.nameOffset);
        if (end == texts.npos || !isType(record.type) || !isType(record.elementType)
            || record.storage() > Storage::System)
            break;
        // The name points into the table, so the caller must keep the table until it has copied
        // the name.
        variables.push_back({record, texts.substr(record.nameOffset, end - record.nameOffset)});
    }
    return variables;
}

std::vector<std::byte> writeVariables(std::span<const NamedVariable> variables)
{
    RecordWriter writer;
    // The size isn't known yet and stays 0 until the end. Name offsets count from the first name,
    // not from the start of the table: the names ab and c get 0 and 3.
    uint16_t words[] = {0, uint16_t(variables.size())};
    writer.fields(words);
    size_t names = 0;
    for (const NamedVariable& v : variables) {
        StoredVariable record = v.record;
        record.nameOffset = uint16_t(names);
        StoredVariable::layout(writer, record);
        names += v.name.size() + 1;
    }
    for (const NamedVariable& v : variables) {
        const auto* const name = reinterpret_cast<const std::byte*>(v.name.data());
        writer.out.insert(writer.out.end(), name, name + v.name.size());
        writer.out.push_back({});
    }
    if (writer.out.size() > 0xFFFF)
        throw CompileError{Mistake::ScriptTooLarge};
    storeNumber<uint16_t>(writer.out.data(), uint16_t(writer.out.size()));
    return std::move(writer.out);
}

std::vector<std::byte> storeVariables(const VariableTable& table)
{
    std::vector<NamedVariable> variables;
    for (const VariableDescriptor& v : table)
        if (!v.outer)
            variables.push_back({recordOf(v), v.name});
    return writeVariables(variables);
}

// --- Texts in a running handler

std::span<const std::byte> variableTable(Addr32 address)
{
    if (!address || !InRegion(address, 4))
        return {};
    const auto* const table = static_cast<const std::byte*>(PtrOf(address));
    const size_t size = loadNumber<uint16_t>(table);
    return InRegion(address, size) ? std::span(table, size) : std::span<const std::byte>();
}

void importVariables(CompileUnit& unit)
{
    const RunningHandler& running = *unit.compilation.running;
    // The handler's own table comes first and the record's, with the variables of earlier texts,
    // second. The first to bring a name wins.
    for (const std::span<const std::byte> table : {running.table, variableTable(running.variables->table)}) {
        for (const auto& [record, name] : readVariables(table)) {
            // Room is kept before the test for a known name, so that even the bytes of a skipped
            // variable aren't given out again. One at slot 8 with 4 bytes keeps 12.
            if (record.outer())
                unit.emitter.keepRoom(record.slot + record.stackBytes);
            if (unit.variables.find(name))
                continue;
            unit.variables.add(unit.emitter,
                               {
                                   .name = unit.arena.keep(name),
                                   .type = record.type,
                                   .storage = record.storage(),
                                   .outer = record.outer(),
                                   .imported = true,
                                   .typed = true,
                                   .declared = true,
                                   .nativeBytes = record.nativeBytes,
                                   .stackBytes = record.stackBytes,
                                   .slot = record.slot,
                                   .elementType = record.elementType,
                                   .dimensionCount = record.dimensionCount,
                                   .extra = record.extra,
                               });
        }
    }
}

namespace {

// Code from a damaged book may have left anything in the record.
bool isBlockOf(const VALUEHEAP* heap, Addr32 address)
{
    // The page must be readable from its start up to the address before the heap is asked:
    // 0x00120010 needs 0x11 bytes from 0x00120000. The way from pointer to value and back must
    // then end at the same address.
    if (!InRegion(address & 0xFFFF0000, (address & 0xFFFF) + size_t{1}) || (address & 0xFFFF) < 8)
        return false;
    const VALUE value = HeapPointerToValue(heap, PtrOf(address));
    return HeapValidateValue(heap, value) && HeapValueToPointer(heap, value) == PtrOf(address);
}

}

void keepVariables(CompileUnit& unit)
{
    const RunningHandler& running = *unit.compilation.running;
    VariablesRecord& record = *running.variables;
    VALUEHEAP* const heap = running.packet->heap;
    // A record with a doubtful address is emptied without freeing anything, since VLHeapFree may
    // only get blocks of this heap. Later texts then no longer find the variables it named.
    if ((record.values && !(isBlockOf(heap, record.values) && InRegion(record.values, record.bytes)))
        || (record.table && !isBlockOf(heap, record.table)))
        record = {};
    const HeapSection section(heap);
    // A copy with room for more; the old block goes.
    const auto replace = [&](Addr32& address, std::span<const std::byte> contents, size_t size) {
        auto* const block =
            static_cast<std::byte*>(VLHeapAlloc(heap, running.packet->frame, KindConst, uint32_t(size)));
        if (!block)
            throw std::bad_alloc();
        std::fill(std::copy(contents.begin(), contents.end(), block), block + size, std::byte{});
        if (address)
            VLHeapFree(heap, PtrOf(address));
        address = AddrOf(block);
    };

    std::vector<NamedVariable> variables = readVariables(variableTable(record.table));
    const size_t before = variables.size();
    for (const VariableDescriptor& v : unit.variables)
        if (isNewValue(v))
            variables.push_back({recordOf(v), v.name});
    for (const VariableDescriptor& v : unit.variables)
        if (isNewBlock(v))
            variables.push_back({recordOf(v), v.name});
    // Stays empty when this text brought no new variable, and the old table is then kept. The
    // names read above still point into that old table, so the new one must be complete before
    // replace frees it.
    const std::vector<std::byte> table =
        variables.size() > before ? writeVariables(variables) : std::vector<std::byte>();

    // The values first: a table must never name one that has no room.
    if (const unsigned bytes = unit.emitter.frameBytes(); bytes > record.bytes && (bytes > 4 || !table.empty())) {
        // The values only grow: going from 12 to 20 bytes copies 12 and clears 8, so the slots of
        // earlier variables stay valid.
        const auto* const old = static_cast<const std::byte*>(record.values ? PtrOf(record.values) : nullptr);
        replace(record.values, {old, record.values ? record.bytes : size_t{0}}, bytes);
        record.bytes = uint16_t(bytes);
    }
    if (!table.empty())
        replace(record.table, table, table.size());
}

}
