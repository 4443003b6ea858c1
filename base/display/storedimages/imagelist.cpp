// The list of a layer's stored images, and the way from one of them to the screen.
//
// - An image is good while its layer hasn't changed and the list's stamp is that of now. A page shows its
//   background too, so a change of that counts from the moment that it is marked.
// - Each entry owns its huge data.

#include "base/display/inner/imagelist.h"

#include "base/display/bytepacking.h"
#include "base/display/inner/resources.h"
#include "base/display/view.h"
#include "base/model/arguments.h"
#include "base/model/book.h"
#include "base/model/context.h"
#include "base/model/dib.h"
#include "base/model/instance.h"
#include "base/model/layer.h"
#include "base/model/loaded.h"
#include "base/model/resourcedata.h"
#include "base/model/stored.h"
#include "base/model/userproperties.h"
#include "base/model/walk.h"
#include "base/store/screen.h"
#include "base/tables/storemessage.h"
#include "common/guards.h"
#include "platform/image.h"
#include "platform/time.h"

namespace base {
namespace {

// Keeps ready-made pictures of a layer in one of its user properties: a head with a stamp, then an
// entry for each display format, whose packed bits lie apart as huge data. enterImage writes the
// bits and then the list that names them; LevelImageFromStored checks the entry for the present
// screen, unpacks its bits and draws them. The stamp from imageStamp covers the whole list, so one
// mismatch outdates all its entries. Pointers into the list hold only until the segment changes,
// so the code copies what it needs before it writes.
constexpr char listName[] = ":IMAGELIST";

// The screen's bitmaps have one plane.
int screenBitsPerPixel() { return storeScreen.systemColors ? 32 : 1; }

struct ListHead {
    // With 214 entries the list takes 8 + 214 * 305 = 65278 bytes, and one more would pass 65536.
    static constexpr uint16_t currentVersion = 3, mostEntries = 214;

    Stored<uint16_t> version = currentVersion;
    Stored<uint32_t> stamp;
    Stored<uint16_t> count;
};
static_assert(liesInPlace<ListHead>(8));

// The layout is that of the book, 305 bytes without padding, so fields can't be moved or resized
// without a new list version.
struct Entry {
    Stored<uint16_t> hugeData;  // 0: none
    Stored<uint32_t> hugeSize;
    Stored<uint16_t> width, height, rowWords;
    // Unpacked: the rows from the top down, and maybe a palette, which our screens have no use for.
    Stored<uint32_t> packedLength, unpackedLength, bitsLength, paletteAt;
    uint8_t bitsPerPixel, planes;
    Stored<int16_t> perInchAcross, perInchDown;
    char text[258];
    uint8_t reserved[3];
    uint8_t day, month;
    Stored<uint16_t> year;
    uint8_t unused[2];
    uint8_t hour, minute, second;
    uint8_t unusedByte;

    // Compares the format alone. The size is left to the callers, which treat an entry of another
    // size as out of date.
    bool isForScreen() const
    {
        return bitsPerPixel == screenBitsPerPixel() && planes == 1 && perInchAcross == storeScreen.pixelsPerInchX
            && perInchDown == storeScreen.pixelsPerInchY;
    }
};
static_assert(liesInPlace<Entry>(305));

// Such lists are only walked and discarded.
struct OldListHead {
    static constexpr uint16_t ownVersion = 1;

    Stored<uint16_t> version, count;
};
struct OldEntry {
    Stored<uint16_t> hugeData;
    uint8_t rest[38];
};

// Where it lies, until the segment changes.
std::span<std::byte> listOf(OP layer) { return UserPropGetText(layer, layerOf(layer).userProperties, listName); }

// No more than the list holds; none of another version.
template<class Head, class E> std::span<E> entriesOf(std::span<std::byte> list, uint16_t version)
{
    // A list too short for its head gives no record, and so no entries.
    const Head* const head = recordIn<Head>(list);
    if (!head || head->version != version)
        return {};
    // The count is cut to the whole entries that fit: a list of 718 bytes with a count of 5 gives
    // (718 - 8) / 305 = 2.
    return {reinterpret_cast<E*>(list.data() + sizeof(Head)),
            std::min<size_t>(head->count, (list.size() - sizeof(Head)) / sizeof(E))};
}

std::span<Entry> entriesOf(OP layer) { return entriesOf<ListHead, Entry>(listOf(layer), ListHead::currentVersion); }

// The visit gets each id that there is, and the size of its data where that is known.
Status forHugeData(OP layer, auto visit)
{
    // A list has one version, so at most one of the two loops finds entries. The first visit that
    // fails ends the work.
    for (Entry& entry : entriesOf(layer))
        TRY(entry.hugeData ? visit(entry.hugeData, entry.hugeSize) : Status::Ok);
    for (OldEntry& entry : entriesOf<OldListHead, OldEntry>(listOf(layer), OldListHead::ownVersion))
        TRY(entry.hugeData ? visit(entry.hugeData, 0) : Status::Ok);
    return Status::Ok;
}

const Entry* entryForScreen(OP layer)
{
    const std::span<Entry> entries = entriesOf(layer);
    const auto found = std::ranges::find_if(entries, &Entry::isForScreen);
    return found == entries.end() ? nullptr : &*found;
}

// No bytes: none.
Status setList(OP layer, std::span<const std::byte> list)
{
    const USERPROPREQ request = USERPROPREQ::ofBytes(listName, list.data(), list.size());
    return changeUserProperty(layer, layerOf(layer).userProperties, request).status();
}

// Leaves hugeData at 0, which the caller fills in once the bits are written.
Entry describe(SIZE pixels, size_t packedLength)
{
    Entry entry{};
    entry.hugeSize = entry.packedLength = uint32_t(packedLength);
    entry.width = uint16_t(pixels.cx);
    entry.height = uint16_t(pixels.cy);
    // Rows are padded to whole words, so the division leaves no rest.
    entry.rowWords = uint16_t(imageRowBytes(pixels.cx) / 2);
    entry.unpackedLength = entry.bitsLength = uint32_t(imageRowBytes(pixels.cx) * size_t(pixels.cy));
    entry.bitsPerPixel = uint8_t(screenBitsPerPixel());
    entry.planes = 1;
    entry.perInchAcross = int16_t(storeScreen.pixelsPerInchX);
    entry.perInchDown = int16_t(storeScreen.pixelsPerInchY);
    // The time is UTC, not that of the user's clock.
    SYSTEMTIME now;
    GetSystemTime(&now);
    entry.year = now.wYear;
    entry.month = uint8_t(now.wMonth);
    entry.day = uint8_t(now.wDay);
    entry.hour = uint8_t(now.wHour);
    entry.minute = uint8_t(now.wMinute);
    entry.second = uint8_t(now.wSecond);
    return entry;
}

IMAGEINFO infoOf(const Entry& entry)
{
    IMAGEINFO info{entry.perInchAcross,
                   entry.perInchDown,
                   entry.planes,
                   entry.bitsPerPixel,
                   int16_t(entry.width),
                   int16_t(entry.height),
                   int32_t(entry.unpackedLength),
                   int32_t(entry.packedLength),
                   entry.day,
                   entry.month,
                   entry.year,
                   entry.hour,
                   entry.minute,
                   entry.second};
    // Only the first 8 characters are taken; the ninth byte of the info stays 0 and ends the text.
    std::memcpy(info.text, entry.text, sizeof info.text - 1);
    return info;
}

Result<std::vector<std::byte>> loadBits(ObjFile file, const Entry& entry)
{
    constexpr size_t mostForPalette = 0x10000 + 4 + 256 * sizeof(PALETTEENTRY);
    // Worked out from width and height, so that the stored lengths can be checked against it.
    const size_t bitsLength = imageRowBytes(entry.width) * entry.height;
    // Without a buffer the call only tells the size, which must match the entry before anything is
    // allocated.
    TRY_SET(const uint32_t size, ask(HugeGetData, file, entry.hugeData, nullptr, 0));
    // Fewer bytes than the rows need would let the bitmap be made from too little; the upper limit
    // leaves room for a palette and keeps a damaged length from asking for huge memory.
    if (size != entry.hugeSize || entry.unpackedLength < bitsLength
        || entry.unpackedLength > bitsLength + mostForPalette)
        return Status::Damaged;
    std::vector<std::byte> packed(size);
    TRY(ask(HugeGetData, file, entry.hugeData, packed.data(), size));
    return ImageLzUnpack(packed, entry.unpackedLength);
}

}

// Rounds a row up to whole 16-bit words: 17 pixels take 4 bytes at 1 bit each, and 68 at 32 bits.
size_t imageRowBytes(int width) { return (size_t(width) * size_t(screenBitsPerPixel()) + 15) / 16 * 2; }

// Discards the images of a layer that was marked as changed, then clears the mark. A changed
// background also gets a new imageStamp, which outdates the images of its pages without visiting
// them. When both arguments are the same layer, the second round finds the mark cleared and does
// nothing.
void settleChanges(OP layer, OP background)
{
    for (const OP changed : {background, layer}) {
        if (!layerOf(changed).imagesOutOfDate)
            continue;
        ImageListDiscard(changed, 0);
        if (changed == background)
            ++backgroundOf(background).imageStamp;
        layerOf(changed).imagesOutOfDate = false;
        touchQuietly(changed);
    }
}

// Adds the image for the present screen or replaces the one there. The bits are written before the
// list names them, so a failure on the way leaves no entry without data.
Status enterImage(OP layer, uint32_t stamp, SIZE pixels, std::span<const std::byte> packed)
{
    const ObjFile file = fileOfRecord(layer);
    Entry entry = describe(pixels, packed.size());
    TRY_SET(uint16_t unused, HugeNewData(file, entry.hugeSize));
    // Frees whatever id unused holds at the end: the new data while they aren't in the list, and
    // the replaced data afterwards.
    const AtExit freeUnused([&] {
        if (unused)
            (void)HugeFreeData(file, unused);
    });
    TRY_SET(const uint32_t written, HugePutData(file, unused, packed.data(), entry.hugeSize));
    if (written != entry.hugeSize)
        return Status::WriteFailed;
    entry.hugeData = unused;

    // The head has one stamp for all entries, so those of an older stamp must go before the new
    // one is written. A list of the old version shows no entries here and is discarded as well,
    // which frees its huge data.
    if (entriesOf(layer).empty() || ImageListCheck(layer, pixels.cx, pixels.cy, stamp) == StoredImage::OutOfDate)
        ImageListDiscard(layer, 0);
    const Entry* const replaced = entryForScreen(layer);
    // Read now, because replaced points into the list that setList is about to change.
    const uint16_t replacedData = replaced ? replaced->hugeData.get() : 0;
    std::vector<Entry> entries(entriesOf(layer).begin(), entriesOf(layer).end());
    if (replaced)
        entries[size_t(replaced - entriesOf(layer).data())] = entry;
    else
        entries.push_back(entry);
    // The guard still holds the new data here, so they are freed and the list stays as it was.
    if (entries.size() > ListHead::mostEntries)
        return Status::NoMemory;

    const ListHead head{.stamp = stamp, .count = uint16_t(entries.size())};
    TRY_SET(const GlobalBlock list,
            joinInBlock({std::as_bytes(std::span(&head, 1)), std::as_bytes(std::span(entries))}));
    TRY(setList(layer, list.bytes().first(sizeof head + entries.size() * sizeof entry)));
    // From here the list owns the new data, and the guard frees those of the entry that was
    // replaced, or nothing when that is 0.
    unused = replacedData;
    // In a full segment it has become huge data itself, where no walk would find its entries.
    if (listOf(layer).empty()) {
        // The guard no longer covers the new data, so they are freed by hand.
        setList(layer, {});
        (void)HugeFreeData(file, entry.hugeData);
        return Status::NoMemory;
    }
    return Status::Ok;
}

Result<bool> LevelImageFromStored(HDC image, OP layer, SIZE pixels)
{
    TRY_SET(const RecordLock background, lockBackgroundOf(layer));
    // An image of another size drops the whole list, with the entries for other formats.
    if (const Entry* const entry = entryForScreen(layer); entry && SIZE{entry->width, entry->height} != pixels)
        ImageListDiscard(layer, 0);
    if (ImageListCheck(layer, pixels.cx, pixels.cy, imageStamp(background.op())) != StoredImage::Usable)
        return false;
    // Usable means that entryForScreen finds an entry, so it isn't null. It is copied because
    // loading must not depend on where the list lies.
    TRY_SET(const std::vector<std::byte> bits, loadBits(fileOfRecord(layer), Entry(*entryForScreen(layer))));
    const HBITMAP bitmap = CreateBitmap(pixels.cx, pixels.cy, 1, uint32_t(screenBitsPerPixel()), bits.data());
    if (!bitmap)
        return Status::NoMemory;
    const AtExit free([&] { DeleteObject(bitmap); });
    TRY(drawMaskedBitmap(image, {0, 0, pixels.cx, pixels.cy}, {bitmap}, pixels));
    return true;
}

// Adds up numbers, each times its own factor, and wraps at 32 bits.
uint32_t imageStamp(OP background)
{
    // Each thing has an odd factor of its own, so that no change makes up for another. A new book's looks count 0:
    // images that were stored while only backgrounds counted stay good.
    constexpr uint32_t colouredHotwords = 3;
    constexpr COLORREF red = RGB(255, 0, 0);
    uint32_t looks = 0, factor = 0x9E3779B1;
    // The step is even, so the factor stays odd; the first one used is 0x9E3879B3. A factor
    // depends on the position of its call, so a new call belongs at the end, or later numbers get
    // other factors and stored images go out of date.
    const auto add = [&](uint32_t number) { looks += number * (factor += 0x10002); };
    const ObjFile file = fileOfRecord(background);
    const auto addChangesOf = [&](ResourceType type) {
        const auto changes = sendToTable(file, type, StoreMessage::GetResourceChanges, allResources);
        // A table that gives no answer counts as unchanged.
        add(changes ? uint32_t(*changes) : 0);
    };
    for (const ResourceType type : {ResourceType::Bitmap, ResourceType::Cursor, ResourceType::Icon})
        addChangesOf(type);
    const CDBINSTANCE* const view = storeContext.instance;
    // Without an instance the hotwords count as shown.
    const bool areHidden = view && !view->view->hotwordsShown;
    add(areHidden);
    const OP book = BookRecordOfFile(file);
    if (book && !areHidden) {
        // The usual looks are subtracted, so style 3 and red add 0.
        add(bookOf(book).hotwordStyle - colouredHotwords);
        add(bookOf(book).hotwordColor - red);
    }
    if (book)
        add(MAKELONG(bookOf(book).wordWrapUnitsLow, bookOf(book).wordWrapUnits));
    // Texts may have been drawn in other letters before the book had its fonts.
    addChangesOf(ResourceType::Font);
    // Goes through the fonts by position until none is found. Adding 1 makes the font with id 0
    // count too.
    for (int i = 0;
         const auto font = sendToTable(file, ResourceType::Font, StoreMessage::FindResourceId, ResourceBy::Position, i);
         i++)
        add(uint32_t(*font) + 1);
    return backgroundOf(background).imageStamp + looks;
}

// The marks are tested first, since they make even a matching stamp worthless. A list that only
// has images for other screens answers None, while one for this screen in another size is
// OutOfDate.
StoredImage ImageListCheck(OP layer, int width, int height, uint32_t stamp)
{
    const Result<RecordLock> background = lockBackgroundOf(layer);
    if (layerOf(layer).imagesOutOfDate || !background || layerOf(background->op()).imagesOutOfDate)
        return StoredImage::OutOfDate;
    if (entriesOf(layer).empty())
        return StoredImage::None;
    // The head is there, because entriesOf has just found entries behind it.
    if (recordIn<ListHead>(listOf(layer))->stamp != stamp)
        return StoredImage::OutOfDate;
    const Entry* const entry = entryForScreen(layer);
    if (!entry)
        return StoredImage::None;
    return entry->width == width && entry->height == height ? StoredImage::Usable : StoredImage::OutOfDate;
}

void ImageListDiscard(OP layer, int keepData)
{
    // The ids are collected first, since they can't be read once the list is gone. The data are
    // freed only after the list was removed, so a failure there never leaves entries that name
    // freed data.
    std::vector<uint16_t> owned;
    forHugeData(layer, [&](uint16_t id, uint32_t) { return owned.push_back(id), Status::Ok; });
    if (listOf(layer).empty() || setList(layer, {}) != Status::Ok || keepData)
        return;
    for (const uint16_t id : owned)
        (void)HugeFreeData(fileOfRecord(layer), id);
}

Result<int> ImageListCopy(OP layer, HGLOBAL* block)
{
    *block = 0;
    // Images for the present screen go to the front: of other, screen, other, the second comes
    // first. A caller can thus look at the first one for the best match.
    std::vector<IMAGEINFO> images;
    for (const Entry& entry : entriesOf(layer))
        images.insert(entry.isForScreen() ? images.begin() : images.end(), infoOf(entry));
    // The block stays 0 then, so there is nothing to free.
    if (images.empty())
        return 0;
    TRY_SET(GlobalBlock copy, joinInBlock({std::as_bytes(std::span(images))}));
    *block = copy.release();
    return int(images.size());
}

Status walkImageList(const Walk& whole)
{
    const Walk walk = whole.in("ImageList");
    if (const std::span<std::byte> list = listOf(walk.op()); walk.checks() && !list.empty()) {
        const ListHead* const head = recordIn<ListHead>(list);
        if (!head)
            return walk.fail(WalkFinding::Unreadable);
        TRY(walk.require(head->version == ListHead::currentVersion && head->count <= ListHead::mostEntries));
        // entriesOf cuts the count to what fits, so a difference means that the list is shorter
        // than its head says.
        if (entriesOf(walk.op()).size() != head->count)
            return walk.fail(WalkFinding::BadHugeData);
    }
    // The id is handed on as a reference into the list, not as a copy, and for old lists the size
    // is 0.
    return forHugeData(walk.op(), [&](Stored<uint16_t>& id, uint32_t size) { return walk.hugeData(id, size); });
}

}
