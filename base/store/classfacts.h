// What a book knows about its classes. The book is named by any locked record of
// it; Failed when it has no class table, UnknownClass when it has no such class.
// Texts that are answered are good while the book is open.
#pragma once

#include "base/model/classes.h"
#include "common/result.h"

namespace base {

constexpr uint16_t noSuchClass = 0xFFFF;
constexpr size_t clsidTextSize = 261;

#pragma GCC visibility push(default)

// Properties, searched from a class (0: the record's own) up through its parents;
// NotSupported when none has it.

Result<Property> CdbClassFindPropByName(OP record, ObjectClass from, const char* name);
Result<uint16_t> CdbClassPropType(OP record, ObjectClass from, Property property);
Result<VALUE> CdbClassPropNameVALUE(OP record, ENVPACKET* packet, ObjectClass from, Property property);
Result<VALUE> CdbClassPropInfo(OP record, ENVPACKET* packet, const char* name);
Result<VALUE> CdbClassPropEnumPairs(OP record, ENVPACKET* packet, Property property);
Result<VALUE> CdbClassPropEnumNames(OP record, ENVPACKET* packet, Property property);
Result<VALUE> CdbClassPropEnumValues(OP record, ENVPACKET* packet, Property property);
Result<VALUE> CdbClassPropRange(OP record, ENVPACKET* packet, Property property);
// The integer that a value stands for among the pairs of CdbClassPropEnumPairs, or noValue.
VALUE CdbClassPropEnumValue(ENVPACKET* packet, VALUE pairs, VALUE value);
// All names, the ancestors' first. `except` is null or ends with a 0.
Result<VALUE> CdbClassPropList(OP record, ENVPACKET* packet, const Property* except);

// The messages that the record's class sends. NotFound: no such number.
Result<const char*> CdbClassMsgName(OP record, uint16_t message);
Result<uint16_t> CdbClassMsgArgs(OP record, uint16_t message, const VLXARGINFO** arguments);
VALUE CdbGetEventList(STATUS* status, ENVPACKET* packet, VALUE reference);

// Numbers.
Result<uint16_t> CdbClassNumberFromName(OP record, const char* uniqueName);
Result<uint16_t> CdbClassTblFind(OP record, const char* name, const char* source, SourceKind kind);
Result<uint16_t> CdbClassFindEntry(OP record, const CLSID& clsid, SourceKind kind);
Result<uint16_t> highestClass(OP record);

// As it was registered; made unique in this book; the file it comes from, or null.
Result<const char*> storedNameOfClass(OP record, ObjectClass number);
Result<const char*> uniqueNameOfClass(OP record, ObjectClass number);
Result<const char*> CdbClassSource(OP record, ObjectClass number);
// Any for a built-in class.
Result<SourceKind> CdbLinkedClassIndex(OP record, ObjectClass number);
// BuiltIn for a built-in class, Any when the reference names nothing.
Result<SourceKind> sourceKindOf(VALUE reference);

// The objects that the book has of a class.
Result<uint32_t> countObjectsOfClass(OP record, ObjectClass number);
Result<void> ClassEntryAddUse(OP record, ObjectClass number);
Result<void> ClassEntryRelease(OP record, ObjectClass number);

// Controls. Null or 0 for other classes.
Result<const CLSID*> clsidOfClass(OP record, ObjectClass number);
Result<int> writeClsidOfClass(OP record, ObjectClass number, char* buffer);
Result<const char*> classNameOfClsid(OP record, const CLSID& clsid);

// The tables of util/names.h, with the classes of the current book among the classes and tools.
int CdbLookupName(int selector, uint16_t number, char* buffer, size_t size);
uint16_t CdbLookupNumber(int selector, const char* name);

#pragma GCC visibility pop

}
