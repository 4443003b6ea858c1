// The data of pictures in the book, and the bitmaps and metafiles that are made of them.
//
// Short data lie in a near block, longer ones are huge data. What a record claims about
// either is checked before anything is read.

#include "base/model/picturedata.h"

#include "base/display/bytepacking.h"
#include "base/display/dibforms.h"
#include "base/display/endabledrawing.h"
#include "base/display/pictures.h"
#include "base/graphics/pictures.h"
#include "base/model/blocks.h"
#include "base/model/prepare.h"
#include "base/model/stored.h"
#include "base/store/screen.h"
#include "common/globalblock.h"
#include "common/guards.h"
#include "platform/image.h"

namespace base {
namespace {

using Bytes = std::span<const std::byte>;

// Data of exactly this size still go into a near block, and one byte more makes them huge data.
constexpr size_t longestNearData = 1024;

void freeStoredBytes(OP picture)
{
    PictureRecord& record = pictureOf(picture);
    // The field has two meanings: the id of huge data or the offset of a near block, as dataIsHuge
    // tells. Neither must be read without the other, so both are reset together below.
    if (record.data && record.dataIsHuge)
        (void)HugeFreeData(fileOfRecord(picture), record.data);
    else if (const auto block = storedNear<uint8_t>(picture, record.data);
             block && classOf(*block) == ObjectClass::MemoryBlock)
        (void)freeNearBlock(picture, record.data);
    record.data = 0;
    record.dataIsHuge = false;
}

Result<uint16_t> storeHuge(ObjFile file, Bytes bytes)
{
    TRY_SET(const uint16_t id, HugeNewData(file, uint32_t(bytes.size())));
    const Result<uint32_t> written = HugePutData(file, id, bytes.data(), uint32_t(bytes.size()));
    // Writing fewer bytes than asked counts as a failure. The new id is then given back, so
    // nothing half written stays in the file.
    if (written && *written == bytes.size())
        return id;
    (void)HugeFreeData(file, id);
    return written ? Status::WriteFailed : written.status();
}

Result<uint16_t> storeNear(OP picture, Bytes bytes)
{
    // Empty data get a block of one byte, so that they too have an offset.
    TRY_SET(const uint16_t offset, newNearBlock(picture, std::max<size_t>(bytes.size(), 1)));
    std::ranges::copy(bytes, static_cast<std::byte*>(ObjNearToOP(picture, offset)));
    return offset;
}

SIZE imagePixels(const PictureRecord& record)
{
    // Page units are turned back into pixels, rounded by MulDiv. At 15 units to the pixel, 1500
    // give 100, and 7 would give 0, which is raised to 1 so that no image is empty.
    return {std::max(MulDiv(record.width, 1, storeScreen.onePixelX), 1),
            std::max(MulDiv(record.height, 1, storeScreen.onePixelY), 1)};
}

// What an entry of the registry holds of them.
MaskedBitmap bitmapsIn(const GdiRegistry::Entry& entry)
{
    // A bitmap that stands alone has no mask. Image and mask together are kept in a global block,
    // as ensurePictureBitmaps stores them.
    if (entry.kind == GdiKind::Bitmap)
        return {entry.handle};
    const LockedGlobal both(entry.kind == GdiKind::GlobalBlock ? entry.handle : 0);
    return both.bytes().size() < sizeof(MaskedBitmap) ? MaskedBitmap()
                                                      : *reinterpret_cast<const MaskedBitmap*>(both.bytes().data());
}

Status enter(PictureRecord& record, HANDLE handle, GdiKind kind, PictureRoom room)
{
    // An index of 0 means that nothing was entered. The handle is then still the caller's to
    // delete, while on success the registry has it together with its room.
    record.gdiIndex = GdiRegAdd(gdiRegistry, handle, kind, std::move(room));
    return record.gdiIndex ? Status::Ok : Status::NoDrawingMemory;
}

// Images of metafiles can be done without.
Result<PictureRoom> makeRoomFor(int64_t bytes)
{
    PictureRoom room = takePictureRoom(bytes);
    if (!room) {
        // One more try, after giving up images that can be drawn again.
        forgetMetafileImages();
        room = takePictureRoom(bytes);
    }
    if (!room)
        return Status::NoMemory;
    return room;
}

Status makeMetafile(OP picture)
{
    PictureRecord& record = pictureOf(picture);
    record.showsContents = true;
    if (EndableDrawing::isEnded())
        return Status::Cancelled;
    // Room is taken before the metafile is made, so that too little of it costs no handle.
    TRY_SET(PictureRoom room, makeRoomFor(record.dataSize));
    TRY_SET(const HMETAFILE metafile, loadMetafile(picture));
    const Status entered = enter(record, metafile, GdiKind::MetaFile, std::move(room));
    // The registry did not take the handle, so it has to be deleted here.
    if (entered != Status::Ok)
        DeleteMetaFile(metafile);
    return entered;
}

}

Result<LoadedDib> loadDib(OP picture)
{
    LoadedDib dib;
    TRY_SET(dib.bits, loadPictureData(picture));
    // The view refers to the bytes in the same result and to the picture's header block. Moving
    // the result keeps the vector's buffer, but storing new data or a new header in the picture
    // ends the view's use.
    const Result<DibView> view = readDibApart(headerBlockOfPicture(picture), dib.bits);
    if (!view || pictureOf(picture).kind != PictureKind::Bitmap)
        return Status::WrongResourceType;
    dib.view = *view;
    return dib;
}

// Makes a new metafile at each call, and the caller has to delete it.
Result<HMETAFILE> loadMetafile(OP picture)
{
    TRY_SET(const std::vector<std::byte> bytes, loadPictureData(picture));
    const HMETAFILE metafile = SetMetaFileBitsEx(uint32_t(bytes.size()), bytes.data());
    if (!metafile)
        return Status::WrongResourceType;
    return metafile;
}

Status replaceStoredBytes(OP picture, Bytes bytes)
{
    const bool isHuge = bytes.size() > longestNearData;
    // The new bytes are stored before the old ones are freed. A failure therefore leaves the
    // picture as it was, at the price of room for both for a moment.
    TRY_SET(const uint16_t stored, isHuge ? storeHuge(fileOfRecord(picture), bytes) : storeNear(picture, bytes));
    freeStoredBytes(picture);
    pictureOf(picture).data = stored;
    pictureOf(picture).dataIsHuge = isHuge;
    touch(picture);
    return Status::Ok;
}

Status PictureStoreData(OP picture, Bytes data, PackData pack)
{
    const std::vector<std::byte> packed = pack == PackData::Yes ? PackRunBytes(data) : std::vector<std::byte>();
    // The packed form is kept only if it saves something. 5000 bytes that pack to 1200 give a
    // dataSize of 5000 and a packedSize of 1200. If they pack to 5100, they are stored plain and
    // packedSize is 0.
    const bool isShorter = !packed.empty() && packed.size() < data.size();
    TRY(replaceStoredBytes(picture, isShorter ? packed : data));
    PictureRecord& record = pictureOf(picture);
    record.packed = isShorter;
    record.dataSize = uint32_t(data.size());
    record.packedSize = isShorter ? uint32_t(packed.size()) : 0;
    return Status::Ok;
}

Result<std::vector<std::byte>> loadPictureData(OP picture)
{
    const PictureRecord& record = pictureOf(picture);
    const int64_t most = mostForPictures();
    // The record's claim is tested against the limit before it is used as the length to unpack to.
    if (record.dataSize > most)
        return Status::NoMemory;
    EndableDrawing::countUnpacked(record.dataSize, 2 * most);
    TRY_SET(std::vector<std::byte> stored, loadStoredPictureData(picture));
    if (!record.packed)
        return stored;
    auto unpacked = UnpackRunBytes(stored, record.dataSize);
    if (!unpacked)
        return Status::WrongResourceType;
    return unpacked;
}

// Reads the bytes as they lie in the book, still packed if they are.
Result<std::vector<std::byte>> loadStoredPictureData(OP picture)
{
    const PictureRecord& record = pictureOf(picture);
    const uint32_t size = record.packed ? record.packedSize : record.dataSize;
    if (!record.data || size == 0)
        return Status::WrongResourceType;
    if (!record.dataIsHuge) {
        const auto block = storedArray<std::byte>(ObjNearToOP(picture, record.data), size);
        if (!block)
            return Status::WrongResourceType;
        return std::vector(block->begin(), block->end());
    }
    const ObjFile file = fileOfRecord(picture);
    // Called without a buffer, this tells how much is held. A record that claims more than that is
    // refused before memory is taken for it.
    if (const Result<uint32_t> held = ask(HugeGetData, file, record.data, nullptr, 0); !held || *held < size)
        return Status::WrongResourceType;
    std::vector<std::byte> bytes(size);
    TRY(ask(HugeGetData, file, record.data, bytes.data(), size));
    return bytes;
}

// The length is that of the block itself and not what the record claims. Without a block the span
// is empty, so callers test the size before reading.
std::span<std::byte> headerBlockOfPicture(OP picture)
{
    const OP block = ObjNearToOP(picture, pictureOf(picture).header);
    return {static_cast<std::byte*>(block), block ? storedBytesFrom(block) : 0};
}

void PictureFreeData(OP picture)
{
    PictureRecord& record = pictureOf(picture);
    // Kind and dataSize stay as they were. It is the cleared data field that makes a later load
    // fail.
    record.packed = false;
    record.packedSize = 0;
    PictureReleaseGDI(picture);
    freeStoredBytes(picture);
}

Result<HGLOBAL> PictureDIBToGlobal(OP picture)
{
    TRY_SET(const LoadedDib dib, loadDib(picture));
    const std::vector<std::byte> info = plainDibInfo(dib.view);
    GlobalBlock block(GlobalAlloc(GHND | GMEM_DDESHARE, info.size() + dib.view.bits.size()));
    if (!block)
        return Status::NoMemory;
    // The inner copy writes header and colours and answers where it stopped. The bits follow there
    // without a gap, as a packed bitmap requires.
    std::ranges::copy(dib.view.bits, std::ranges::copy(info, block.bytes().begin()).out);
    return block.release();
}

Status PictureRebuildGDI(OP picture, uint16_t options)
{
    PictureRecord& record = pictureOf(picture);
    // The index that came with a loaded record is dropped and not released. This has to precede
    // the next step, which would otherwise free whatever entry happens to have that number.
    if (options & PREPARE_FIRST_LOAD)
        record.gdiIndex = 0;
    if (options & PREPARE_FREE_PICTURES)
        PictureReleaseGDI(picture);
    // Only metafiles are made here. Bitmaps wait until ensurePictureBitmaps is called.
    if (!(options & (PREPARE_FREE_PICTURES | PREPARE_DISPLAY)) || record.gdiIndex
        || record.kind != PictureKind::Metafile)
        return Status::Ok;
    const Status made = makeMetafile(picture);
    // One with damaged data or without room shows as its frame, and the rest of its page can still be read.
    const bool hasFrameOnly =
        made == Status::WrongResourceType || made == Status::NoMemory || made == Status::Cancelled;
    return hasFrameOnly ? Status::Ok : made;
}

Status ensurePictureBitmaps(OP picture)
{
    PictureRecord& record = pictureOf(picture);
    if (record.gdiIndex)
        return Status::Ok;
    // The key colour needs a mask beside the image, so it doubles the estimate: 100 by 50 pixels
    // take 20000 bytes, with a mask 40000.
    const int64_t bytes = bytesOfImage(imagePixels(record)) * (record.useChromakey ? 2 : 1);
    TRY_SET(PictureRoom room, makeRoomFor(std::max(bytes, int64_t{record.dataSize})));
    TRY_SET(const LoadedDib dib, loadDib(picture));
    TRY_SET(const MaskedBitmap made,
            makeMaskedBitmap(dib.view, imagePixels(record),
                             record.useChromakey ? std::optional(record.fill()) : std::nullopt));
    // Until the cancel below, each failure deletes both bitmaps.
    AtExit undo([&] { deleteBitmaps(made); });
    if (made.mask) {
        GlobalBlock both(GlobalAlloc(GHND, sizeof made));
        if (!both)
            return Status::NoMemory;
        std::memcpy(both.bytes().data(), &made, sizeof made);
        TRY(enter(record, both.handle(), GdiKind::GlobalBlock, std::move(room)));
        // The registry now owns the block, so it is let go only after the entry has succeeded.
        // Before that, a failure frees it.
        both.release();
    } else {
        TRY(enter(record, made.image, GdiKind::Bitmap, std::move(room)));
    }
    undo.cancel();
    return Status::Ok;
}

void PictureReleaseGDI(OP picture)
{
    // The field is cleared first, so the record no longer names the entry while it is taken apart.
    // Indices count from 1, and index 1 is the entry at 0.
    const uint16_t index = std::exchange(pictureOf(picture).gdiIndex, 0);
    const HANDLE held = gdiRegistry.handleAt(index);
    switch (held ? gdiRegistry.entries[index - 1u].kind : GdiKind::Free) {
    case GdiKind::GlobalBlock:
        // The block is the only place that names the two bitmaps, so they are deleted before it is
        // freed.
        deleteBitmaps(bitmapsIn(gdiRegistry.entries[index - 1u]));
        GdiRegGlobalFree(gdiRegistry, index);
        break;
    case GdiKind::Bitmap:
        GdiRegDeleteObject(gdiRegistry, index);
        break;
    case GdiKind::MetaFile:
        // The image drawn from this metafile is found by its handle, and has to go before the
        // handle ends.
        forgetMetafileImage(held);
        GdiRegDeleteMetaFile(gdiRegistry, index);
        break;
    default:
        break;
    }
}

// Four bytes for each pixel. The first factor is 64 bits wide, so the whole product is, and large
// sizes don't overflow.
int64_t bytesOfImage(SIZE pixels) { return int64_t{4} * pixels.cx * pixels.cy; }

Result<HBITMAP> PictureBitmapCopy(OP picture)
{
    TRY_SET(const LoadedDib dib, loadDib(picture));
    // The size comes from the record and not from the stored bitmap. The copy is not entered in
    // the registry and belongs to the caller.
    return CreateDDBFromDIB(dib.view, imagePixels(pictureOf(picture)));
}

}
