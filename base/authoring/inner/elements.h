// What the writers and readers of transfer streams are put together from (transfer/elements.cpp).
#pragma once

#include "base/model/fonts.h"
#include "base/model/objectstreams.h"
#include "base/model/transfer.h"

#include <functional>
#include <string>

namespace base {

// A whole stream: opened, filled or read by `work`, and closed.
Result<GlobalBlock> writeStream(const std::function<Status(XFERSTREAM*)>& work);
Status readStream(HGLOBAL block, const std::function<Status(XFERSTREAM*)>& work);

constexpr Status written(int done) { return done ? Status::Ok : Status::NoMemory; }

Status writeBytes(XFERSTREAM* stream, const void* bytes, uint32_t count);
Status writeString(XFERSTREAM* stream, std::string_view text);
Result<std::string> readCharacters(XFERSTREAM* stream, uint16_t length);
Result<std::string> readString(XFERSTREAM* stream);
// A counted block whose size is known: any other is damage.
Status readBlock(XFERSTREAM* stream, void* bytes, uint32_t count);

// A text in a near block; 0 is none.
Status writeNearString(XFERSTREAM* stream, OP record, uint16_t text);
Status readNearString(XFERSTREAM* stream, OP record, Stored<uint16_t>& text);

Status writeFont(XFERSTREAM* stream, FontId font);
// Counts a use.
Result<FontId> readFont(XFERSTREAM* stream);

// Nothing for the stored id 0. The reader counts a use, and answers the stored id in its own book.
Status writeHeldResource(XFERSTREAM* stream, ResourceType type, uint16_t storedId);
Result<uint16_t> readHeldResource(XFERSTREAM* stream, ResourceType type, uint16_t oldStoredId);

// What is written now comes without.
extern bool areScriptsLeftBehind;

// Of a layer or viewer that has the block for one.
Status writeSharedScript(XFERSTREAM* stream, OP record, uint16_t block);
Status readSharedScript(XFERSTREAM* stream, OP record, Stored<uint16_t>& block);

// Of an object, a layer or a viewer, in which these are called alike.
template<class Record> Status writeScriptAndProperties(XFERSTREAM* stream, Record& record);
template<class Record> Status readScriptAndProperties(XFERSTREAM* stream, Record& record);

// Lets the class read what it has added. The record counts among those of its class already.
Status readExtraData(XFERSTREAM* stream, OP record);

// Which book the data come from, and whether that is this one (transfer/resources.cpp).
Status writeBook(XFERSTREAM* stream, const BookEntry& book);
Result<bool> comesFrom(XFERSTREAM* stream, const BookEntry& book);

// A stage has a picture's record too, but nothing follows it (transfer/pictures.cpp).
void blankPicture(OP copy, ObjectClass kind);
Status writePicture(XFERSTREAM* stream, OP picture);
Status readPicture(XFERSTREAM* stream, OP picture);

// One object with its class (transfer/objectstreams.cpp).
Status XferWriteObject(XFERSTREAM* stream, OP object);
Result<OP> XferReadObject(XFERSTREAM* stream, OP layer, Arrival arrival);

// What settleStreamedReferences does, of a whole layer. The other copy is that of its page or background, null when it
// has come alone.
void settleReferences(OP layer, OP otherCopy);
// Damaged unless an object that was read and listed passes the check of its class (transfer/inspection.cpp).
Status inspect(OP object);
// Before an object that was read is listed: Damaged unless its layer has given out that id, and to no other.
Status checkIdIsFree(OP object);

}
