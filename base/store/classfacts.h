// What a book knows about its classes. The book is named by any locked record of
// it; Failed when it has no class table, UnknownClass when it has no such class.
// Texts that are answered are good while the book is open.
#pragma once

#include "base/model/classes.h"

constexpr uint16_t noSuchClass = 0xFFFF;
constexpr size_t clsidTextSize = 261;

#pragma GCC visibility push(default)

// Properties, searched from a class (0: the record's own) up through its parents;
// NotSupported when none has it. Those that make a value answer emptyValue then.

Property CdbClassFindPropByName(STATUS* status, OP record, ObjectClass from, const char* name);
uint16_t CdbClassPropType(STATUS* status, OP record, ObjectClass from, Property property);
VALUE CdbClassPropNameVALUE(STATUS* status, OP record, ENVPACKET* packet, ObjectClass from, Property property);
VALUE CdbClassPropInfo(STATUS* status, OP record, ENVPACKET* packet, const char* name);
VALUE CdbClassPropEnumPairs(STATUS* status, OP record, ENVPACKET* packet, Property property);
VALUE CdbClassPropEnumNames(STATUS* status, OP record, ENVPACKET* packet, Property property);
VALUE CdbClassPropEnumValues(STATUS* status, OP record, ENVPACKET* packet, Property property);
VALUE CdbClassPropRange(STATUS* status, OP record, ENVPACKET* packet, Property property);
// The integer that a value stands for among the pairs of CdbClassPropEnumPairs, or noValue.
VALUE CdbClassPropEnumValue(STATUS* status, ENVPACKET* packet, VALUE pairs, VALUE value);
// All names, the ancestors' first. `except` is null or ends with a 0.
VALUE CdbClassPropList(STATUS* status, OP record, ENVPACKET* packet, const Property* except);

// The messages that the record's class sends. NotFound: no such number.
const char* CdbClassMsgName(STATUS* status, OP record, uint16_t message);
uint16_t CdbClassMsgArgs(STATUS* status, OP record, uint16_t message, const VLXARGINFO** arguments);
VALUE CdbGetEventList(STATUS* status, ENVPACKET* packet, VALUE reference);

// Numbers; noSuchClass with a status.
uint16_t CdbClassNumberFromName(STATUS* status, OP record, const char* uniqueName);
uint16_t CdbClassTblFind(STATUS* status, OP record, const char* name, const char* source, SourceKind kind);
uint16_t CdbClassFindEntry(STATUS* status, OP record, const CLSID& clsid, SourceKind kind);
uint16_t CdbHighestClass(STATUS* status, OP record);

// As it was registered; made unique in this book; the file it comes from, or null.
const char* CdbClassStoredName(STATUS* status, OP record, ObjectClass number);
const char* CdbClassUniqueName(STATUS* status, OP record, ObjectClass number);
const char* CdbClassSource(STATUS* status, OP record, ObjectClass number);
// Any for a built-in class.
SourceKind CdbLinkedClassIndex(STATUS* status, OP record, ObjectClass number);
// BuiltIn for a built-in class, Any when the reference names nothing.
SourceKind CdbSourceKindOfVALUE(STATUS* status, VALUE reference);

// The objects that the book has of a class.
uint32_t CdbClassObjectCount(STATUS* status, OP record, ObjectClass number);
void ClassEntryAddUse(STATUS* status, OP record, ObjectClass number);
void ClassEntryRelease(STATUS* status, OP record, ObjectClass number);

// Controls. Null or 0 for other classes.
const CLSID* CdbClassClsid(STATUS* status, OP record, ObjectClass number);
int CdbClassClsidText(STATUS* status, OP record, ObjectClass number, char* buffer);
const char* CdbClassNameOfClsid(STATUS* status, OP record, const CLSID& clsid);

// The tables of util/names.h, with the classes of the current book among the classes and tools.
int CdbLookupName(int selector, uint16_t number, char* buffer, size_t size);
uint16_t CdbLookupNumber(int selector, const char* name);

#pragma GCC visibility pop
