// The transfer stream: the one form in which objects, pages and their resources leave a
// book and enter one, through the clipboard or directly. It lies in a movable global
// block, and is written and read strictly in order.
// The bodies lie in base/store/transfer/ and base/authoring/transfer/.
#pragma once

#include "base/model/resources.h"
#include "common/result.h"
#include "util/numbers.h"

#include <array>
#include <map>

namespace platform {
struct IDataObject;
}

namespace base {

struct ClassMap;
struct LayerCreation;

struct XFERSTREAM {
    HGLOBAL memory = 0;
    RESREMAP* remap = nullptr;  // while reading
    std::byte* data = nullptr;  // the block, locked while the stream is open
    uint32_t position = 0;
    uint32_t limit = 0;                           // writing: the room that there is; reading: the length
    ClassMap* classes = nullptr;                  // while reading
    uint32_t codePage = 0;                        // while reading: of the texts; 0: nobody has said
    std::map<uint32_t, uint32_t> objectIds = {};  // of the objects read so far: the new ones by the old
};

// First argument of SelectCommand::Paste and of the message PasteText.
struct PASTEINFO {
    HWND window = 0;
    uint16_t format = 0;          // of the clipboard; for a text 0 is the best that there is
    bool copyBackground = false;  // of a page, even when the book has it already
    bool madeBackground = false;  // filled
    // Of a drop.
    IDataObject* data = nullptr;  // in place of the clipboard
    POINT16 position = {};        // of an embedded object, in page units
    std::array<uint8_t, 16> classId = {};
    uint16_t viewer = 0;  // filled: the near offset of the last that was pasted
};

// First argument of SelectCommand::Duplicate.
struct DuplicateInfo {
    int16_t offset = 0;  // of copies of objects, in page units both ways
};

#pragma GCC visibility push(default)

// 1, or 0 when the block can't grow; what was written so far stays.
int XferReserve(XFERSTREAM* stream, uint32_t count);
// Into room that was reserved.
void XferPut(XFERSTREAM* stream, const void* bytes, uint32_t count);
int XferWriteWord(XFERSTREAM* stream, uint16_t word);
int XferWriteLong(XFERSTREAM* stream, uint32_t number);
// A count of 32 bits, then the bytes.
int XferWriteBlock(XFERSTREAM* stream, const void* bytes, uint32_t count);

// 0 when the stream ends too soon.
int XferRead(XFERSTREAM* stream, void* buffer, uint32_t count);
// EndOfStream then.
Result<uint16_t> XferReadWord(XFERSTREAM* stream);
Result<uint32_t> XferReadLong(XFERSTREAM* stream);

// What XferWriteBlock has written, as a new block of the segment. 0 for one without bytes.
Result<uint16_t> XferReadNearBlock(XFERSTREAM* stream, ObjectClass tag, OP anyOfSegment);

// A resource with its data. The reader knows type and stored id from what came before, and gets the resource of
// the current book, of which a use has been counted.
Result<void> XferWriteResource(XFERSTREAM* stream, const RESREF* resource);
Result<RESREF> XferReadResource(XFERSTREAM* stream, ResourceType type, uint16_t oldStoredId);

// Makes the page that comes next in the stream, and its background unless the book has that already. They
// take the numbers that `layers` offers; it tells their handles afterwards, also after a failure. The book
// lists or frees them.
Result<void> XferReadPageHeader(XFERSTREAM* stream, LayerCreation* layers, PASTEINFO* paste);

#pragma GCC visibility pop

}
