// Objects, viewers and pages as transfer streams (base/model/transfer.h) hold them. A record goes out without
// what it points at; all that follows it, and is made anew in the book that reads it.
//
// Writers and readers work in the current book. A stream may come from another program: nothing
// in it is believed, and a read that fails leaves nothing behind.
// The bodies lie in base/authoring/transfer/.
#pragma once

#include "base/model/graphic.h"
#include "common/globalblock.h"
#include "common/result.h"

#include <vector>

namespace base {

struct PASTEINFO;
struct XFERSTREAM;

// What objects are read for. Only those that come with their layer keep their ids.
enum class Arrival : uint8_t { Pasted, WithLayer, InPlaceOfAnother };
enum class PageAlone : bool { No, Yes };

#pragma GCC visibility push(default)

// From the back to the front.
Result<GlobalBlock> XferWriteSelection(std::span<const OP> objects);
// Their contents are in the layer's ID table. They themselves are in no list, and not prepared.
Result<std::vector<OP>> XferReadObjects(OP layer, HGLOBAL block, Arrival arrival);
// With its contents, whether its layer lists it or not.
void discardStreamedObject(OP object);

Result<GlobalBlock> XferWriteViewers(std::span<const OP> viewers);
// The book lists them.
Result<std::vector<OP>> XferReadViewers(HGLOBAL block);

// The current page.
Result<GlobalBlock> XferWritePage(PageAlone alone);
// Behind a page of the current book; answers the number of the new one. The paste record may be null.
Result<uint32_t> PageInsertFromBlock(OP page, HGLOBAL block, PASTEINFO* paste);

// Name, script, user properties and rare data, which follow the record of whatever is scripted.
void blankStreamedParts(ScriptedRecord& copy);
Status writeStreamedParts(XFERSTREAM* stream, OP object);
// For an object that has none. `stored` is its record as it stood in the stream.
Status readStreamedParts(XFERSTREAM* stream, OP object, const ScriptedRecord& stored);
// Once all of them and their contents are read: they name each other in their user properties, and no longer
// what they were copied from.
void settleStreamedReferences(const XFERSTREAM& stream, const std::vector<OP>& objects);

#pragma GCC visibility pop

}
