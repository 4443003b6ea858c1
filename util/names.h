// Names and their numbers: the built-in tables of messages, values, classes,
// keys and keywords, and tables that a caller builds while the program runs.
// Letter case never counts. The hashes stand in books and compiled scripts.
#pragma once

#include "common/characters.h"
#include "common/types.h"

#include <cstddef>

// A table of names as it lies in memory and in resources: the number of entries,
// the entries (hash, place of the name, number), then the names. A table that is
// built at run time also holds the place behind its last name.
struct SymTable;

// The built-in tables.
enum SymSelector : int {
    SYM_MESSAGES = 0,
    SYM_VALUES = 1,
    SYM_SPECIAL = 2,
    SYM_CLASSES = 3,
    SYM_KEYS = 4,
    SYM_RESOURCES = 5,
    SYM_TYPES = 6,
    SYM_TOOLS = 7,
    SYM_MENUS = 8,
    SYM_KEYWORDS = 9,
};

constexpr uint16_t SYM_MISSING = 0xFFFF;  // an index or a number that there is not
constexpr uint32_t SYM_FOUND = 0x10000;   // added to a number, so that 0 is not "missing"

#pragma GCC visibility push(default)

// Lengths: 0 stands for "up to the NUL".

const CharacterInfo* GetCharInfo();
// Tables keep the low 16 bits.
uint32_t SymHash(uint16_t length, const char* name);
// Hash of variables and handlers in compiled scripts.
uint32_t CompilerHashName(const char* name, uint32_t seed);
int SymCompare(const char* name1, uint16_t length1, const char* name2, uint16_t length2);

// Built-in tables. The number comes with SYM_FOUND; SYM_MISSING when there is no
// such name.
uint32_t SymLookupNumber(int selector, const char* name);
// 0 when the number has no name or the buffer can't hold it.
int SymLookupName(int selector, uint16_t number, char* buffer, size_t size);
// The same for a table of the caller's, which may be null.
uint32_t findSymbolNumberIn(const SymTable* table, const char* name);
int findSymbolNameIn(const SymTable* table, uint16_t number, char* buffer, size_t size);
// Of a message that can travel as a number. SYM_MISSING also for a second name, like "search" of "find": the system does
// the same about both, but each has handlers of its own.
uint32_t SymLookupMessage(const char* name);

// By hash: only in built-in tables and after SymFinishTable.
uint16_t SymLookupIndex(const SymTable* table, uint16_t hash, uint16_t length, const char* name);
uint32_t SymLookupData(const SymTable* table, uint16_t hash, uint16_t length, const char* name);
// The entry with the longest name that the text begins with.
uint16_t SymLookupPrefix(const SymTable* table, const char* text);

const char* SymGetName(const SymTable* table, uint16_t index);
uint32_t SymGetData(const SymTable* table, uint16_t index);
int SymSetData(SymTable* table, uint16_t index, uint16_t data);
int SymGetIndex(const SymTable* table, uint16_t data, uint16_t* index);

// Calls back for each entry until an answer is not 0, and answers that.
using SymEnumCallback = ARG (*)(const SymTable* table, void* context, uint16_t index, const char* name, uint32_t data);
ARG SymEnum(const SymTable* table, SymEnumCallback callback, void* context);

// A table lies in global memory; GlobalFree(GlobalHandle(table)) gives it back.
SymTable* SymCreateTablePtr();
// May move the table. 0 added, 1 no table, 2 no room, 3 there already, 4 not a
// name.
int SymAppendTable(SymTable** table, uint16_t length, const char* name, uint16_t data);
int SymRemoveTable(SymTable* table, uint16_t length, const char* name);
// Sorts the table for look-ups by hash and answers its size.
uint16_t SymFinishTable(SymTable* table);

#pragma GCC visibility pop
