// What extensions do with their records, huge data and resources. They know no files: a book
// is named by any of its objects.

#include "base/model/extension.h"

#include "base/model/book.h"
#include "base/model/context.h"
#include "base/model/loaded.h"
#include "base/model/transfer.h"
#include "base/store/classmap.h"
#include "base/store/core.h"
#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "platform/draw.h"
#include "platform/image.h"
#include "util/palette.h"

namespace base {
namespace {

// Carries out what extensions ask for their records, messages, huge data, streams, resources and
// palettes. The file or book comes from an object that the caller passes or, where there is none,
// from storeContext. Records are handled by their offset near another object, and ObjNearToOP
// turns that offset back into a pointer. LinkStreamOut and LinkStreamIn mirror each other: the
// class number, then the block, then what the record's own handler adds, so a change to one needs
// the same change in the other.
uint16_t currentBookNumber()
{
    const BookEntry* const book = BookFindByNumber(storeContext.file);
    return book ? book->number : 0;
}

// Keeps the list free of duplicates and at most 256 long. The top byte is masked off first, so
// 0x02FF0000 and 0x00FF0000 count as one colour. Once the list is full, further colours are
// dropped silently, which makes the order of the calls matter.
void addColor(std::vector<COLORREF>& colors, COLORREF color)
{
    constexpr size_t mostColors = 256;
    if (colors.size() < mostColors && !std::ranges::count(colors, color & 0xFFFFFF))
        colors.push_back(color & 0xFFFFFF);
}

void addColorsOfPalette(std::vector<COLORREF>& colors, ObjFile file, uint16_t storedId)
{
    RESREF palette;
    if (storedId == 0 || !ResMgrMakeRef(file, ResourceType::Palette, storedId, &palette))
        return;
    const auto made = ask(ResMgrExtractGDI, palette.type, palette.id, palette.book);
    if (!made)
        return;
    PALETTEENTRY entries[256];
    // The entries are copied out before the palette is deleted. If the call fails it returns 0,
    // and the loop below adds nothing.
    const uint32_t count = GetPaletteEntries(HPALETTE(*made), 0, std::size(entries), entries);
    DeleteObject(*made);
    for (const PALETTEENTRY& entry : std::span(entries, count))
        addColor(colors, RGB(entry.peRed, entry.peGreen, entry.peBlue));
}

}

OP LinkNearAlloc(STATUS* status, OP object, uint32_t size, const char* className, const char* source)
{
    return answer(status, [&]() -> Result<OP> {
        uint16_t number = 0;
        if (className) {
            TRY_SET(number, ask(LinkGetClassID, object, className, source));
            // A size of 0 asks for the instance size of the named class. Without a class name the
            // number stays 0 and the size is used just as given.
            if (const CLASSROW* const row = ClassTblOfObject(object)->find(ObjectClass(number)); row && size == 0)
                size = row->constants.instanceSize;
        }
        TRY_SET(const uint16_t offset, ask(ObjNewNear, object, number, size));
        return ObjNearToOP(object, offset);
    });
}

OP LinkNearRealloc(STATUS* status, OP record, uint32_t size)
{
    // The record may have moved, so the pointer is made anew from the offset that comes back.
    // Callers must go on with the result and drop the old pointer.
    return ObjNearToOP(record, ObjReallocNear(status, record, nearOffsetOf(record), size));
}

int LinkNearFree(OP record)
{
    STATUS ignored;
    return ObjFreeNear(&ignored, record, nearOffsetOf(record));
}

ARG LinkSend(STATUS* status, OP object, StoreMessage message, ARG first, ARG second)
{
    return ObjSendMsgOP(status, Slot::Message, object, uint16_t(message), first, second);
}

ARG LinkGet(STATUS* status, OP object, Property property, ARG first, ARG second)
{
    return ObjSendMsgOP(status, Slot::Get, object, uint16_t(property), first, second);
}

ARG LinkSet(STATUS* status, OP object, Property property, ARG first, ARG second)
{
    return ObjSendMsgOP(status, Slot::Set, object, uint16_t(property), first, second);
}

ARG LinkSendByParts(STATUS* status, OP anyOfSegment, uint16_t nearOffset, StoreMessage message, ARG first, ARG second)
{
    return ObjSendMsgNear(status, Slot::Message, anyOfSegment, nearOffset, uint16_t(message), first, second);
}

OP LinkObjTouch(OP object) { return ObjTouch(object, 1); }

uint16_t LinkHugeAlloc(STATUS* status, OP object, uint32_t size)
{
    return answer(status, [&] { return HugeNewData(fileOfRecord(object), size); });
}

int LinkHugeFree(STATUS* status, OP object, uint16_t id)
{
    // The outcome is read from the status alone, so the caller must pass one.
    answer(status, [&] { return HugeFreeData(fileOfRecord(object), id); });
    return *status == 0;
}

uint32_t LinkHugeSetData(STATUS* status, OP object, uint16_t id, const void* bytes, uint32_t count)
{
    return answer(status, [&] { return HugePutData(fileOfRecord(object), id, bytes, count); });
}

uint32_t LinkHugeGetData(STATUS* status, OP object, uint16_t id, void* buffer, uint32_t count)
{
    return HugeGetData(status, fileOfRecord(object), id, buffer, count);
}

int LinkStreamOut(STATUS* status, XFERSTREAM* stream, OP record, uint32_t size)
{
    return answer(status, [&]() -> Result<int> {
        // A null record is written as class 0 with an empty block. For a real record, size 0
        // stands for the instance size of its class.
        size = !record ? 0 : size != 0 ? size : ClassRowOfObject(record).constants.instanceSize;
        // A size given by the caller may exceed what is stored from this address on; checking it
        // here keeps the write from running past the record.
        if (record && storedBytesFrom(record) < size)
            return Status::Damaged;
        if (!XferWriteWord(stream, record ? uint16_t(classOf(record)) : 0) || !XferWriteBlock(stream, record, size))
            return Status::NoMemory;
        // Nothing follows the block of a null record or a plain memory block, so there is no
        // handler to ask.
        if (!record || classOf(record) == ObjectClass::MemoryBlock)
            return 1;
        TRY_SET(const ARG added, sendMessage(record, StoreMessage::WriteExtraData, stream));
        return added != 0;
    });
}

OP LinkStreamIn(STATUS* status, XFERSTREAM* stream, OP anyOfSegment)
{
    return answer(status, [&]() -> Result<OP> {
        TRY_SET(const uint16_t written, XferReadWord(stream));
        ObjectClass number{written};
        // With a class map in the stream, the number that was written is translated into the one
        // that is valid here. The number of a memory block is kept as it is.
        if (stream->classes && number != ObjectClass::MemoryBlock) {
            TRY_SET(number, ClassMapResolve(stream->classes, number));
        }
        TRY_SET(const uint16_t offset, XferReadNearBlock(stream, number, anyOfSegment));
        const OP record = ObjNearToOP(anyOfSegment, offset);
        // No record means no extra data to read; null is then returned with a good status, so
        // callers must tell it from a failure by the status.
        const Status read = record ? sendMessage(record, StoreMessage::ReadExtraData, stream).status() : Status::Ok;
        if (read == Status::Ok)
            return record;
        // What it names may not be its own yet.
        ObjSetNearTag(record, uint16_t(ObjectClass::MemoryBlock));
        // After a failed read the half-built record is freed here, and the caller gets only the
        // status.
        LinkNearFree(record);
        return read;
    });
}

int LinkRdStreamBuff(XFERSTREAM* stream, void* buffer, uint32_t count)
{
    // A long stands before the bytes and has to be taken off the stream first. The count alone
    // decides how much is copied, so the buffer must hold that many bytes.
    return XferReadLong(stream) && XferRead(stream, buffer, count);
}

int LinkResMgrAddResource(STATUS* status, RESREF* out, ResourceType type, const char* name, ResourceSource kind,
                          ARG source)
{
    return ResMgrAddResource(status, out, currentBookNumber(), type, name, kind, source);
}

void LinkResMgrAddRef(STATUS* status, ResourceType type, uint16_t storedId)
{
    ResMgrAddRef(status, storeContext.file, type, storedId);
}

void LinkResMgrReleaseRef(STATUS* status, ResourceType type, uint16_t storedId, int deleteWhenUnused)
{
    ResMgrReleaseRef(status, storeContext.file, type, storedId, deleteWhenUnused);
}

HPALETTE LinkBuildBookPalette(ARG, OP object)
{
    const OP book = object ? BookRecordOfFile(fileOfRecord(object)) : storeContext.book;
    if (!book)
        return 0;
    std::vector<COLORREF> colors;
    // The base colours are added only for a book that has custom colours of its own. They come
    // first, then the custom ones, then those of the book's palette, so when 256 is reached it is
    // the palette's colours that are left out.
    if (const auto own = storedNear<CustomColors>(book, bookOf(book).customColors)) {
        COLORREF base[32];
        ClrMgrGetBaseColors(base);
        for (const COLORREF color : base)
            addColor(colors, color);
        for (const COLORREF color : **own)
            addColor(colors, color);
    }
    addColorsOfPalette(colors, fileOfRecord(book), bookOf(book).palette);
    // The cast loses nothing, as addColor stops at 256 colours.
    return ClrMgrBuildPalette(colors.data(), uint16_t(colors.size()));
}

}
