// What the classes do for a save that closes the gaps in segments (base/books/packing.h),
// and for one that writes a book anew with what a reader needs first in front.
// The bodies lie in the folder of what they copy; base/books/compaction/ calls them.
#pragma once

#include "base/objfile/objfile.h"
#include "common/result.h"

namespace base {

class Packing;
struct CLASSROW;

#pragma GCC visibility push(default)

// The bytes that the front part would have, for each of the three types of cache file.
Result<int> ObjEstimateSaveSize(ObjFile file, HWND progress, uint32_t* sizes);

// ObjStoreHooks::compact.
Result<bool> compactForSave(ObjSegment* segment);
// All that the principal record leads to, which has been copied. UnknownClass: the records of
// such a segment stay where they are.
Status copySegmentRecords(Packing& packing);
// An object or hotword, and what it holds. Nothing happens for one that has been copied.
Status copyObjectRecords(Packing& packing, OP object);
Status copyWidgetLists(Packing& packing, OP layer);
Status copyFieldRecords(Packing& packing, OP field);
Status copyTextRecords(Packing& packing, OP block);

// For an extension that has got StoreMessage::CopyForCompaction, with the row that came with it: copies a
// block of its object, and answers the copy, whose near offset belongs into the object's new record. A block
// that is a record of a class gets the message too. Null: the segment stays as it is.
OP LinkNearCompact(const CLASSROW* row, OP record, uint32_t size);

#pragma GCC visibility pop

}
