// What the files of the class table share.
#pragma once

#include "base/store/classtable.h"
#include "base/store/core.h"

namespace base {

inline ClassTableRecord& storedTable(const CLASSTABLE& table) { return *static_cast<ClassTableRecord*>(table.record); }

// Without regard to case; null is the empty name.
bool isSameName(const char* a, const char* b);
// Failed when the record's book has none.
Result<CLASSTABLE*> tableOf(const void* record);
// The row of the class above; null for the topmost.
const CLASSROW* parentOf(const CLASSTABLE& table, const CLASSROW& row);
// The class and all above it; none when it is not in use.
std::vector<const CLASSROW*> lineageOf(const CLASSTABLE& table, ObjectClass number);

// A list for scripts, in this order.
Result<VALUE> listOfNames(ENVPACKET* packet, const std::vector<std::string>& names);

// Whether the stored table can be relied on.
Result<void> checkStoredTable(OP record);
ARG classTableMessage(STATUS* status, OP record, StoreMessage message, ARG first, ARG second);

// An entry at the end of the chain. A failure leaves nothing behind.
Result<CLASSENTRY*> makeEntry(CLASSTABLE& table, const CLASSINFO& info, const CLASSDESC& desc);
Result<void> setOwnData(CLASSENTRY& entry, std::span<const std::byte> data);
void tellRemoved(const CLASSROW& row);
void freeRow(CLASSROW& row);

// All that every book has.
Result<void> registerStandardClasses(CLASSTABLE& table);
// What the stored table says it is linked to.
Result<void> linkAgain(CLASSTABLE& table);

}
