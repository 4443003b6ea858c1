// The classes of paint objects and pictures. The kind of data decides what one answers.

#include "base/model/builtins.h"

#include "base/display/damage.h"
#include "base/display/pens.h"
#include "base/display/pictures.h"
#include "base/graphics/clipdata.h"
#include "base/graphics/parts.h"
#include "base/graphics/pictures.h"
#include "base/model/attributes.h"
#include "base/model/blocks.h"
#include "base/model/handlers.h"
#include "base/model/prepare.h"
#include "base/model/walk.h"
#include "base/tables/storemessage.h"

namespace base {
namespace {

// The most that checkData accepts: at four bytes each, a table of 65312 bytes.
constexpr uint16_t mostStoredColours = 16328;

// This and the next are both false for a picture of kind None, so the one is not the opposite of
// the other.
bool isMetafile(OP picture) { return pictureOf(picture).kind == PictureKind::Metafile; }
bool isBitmap(OP picture) { return pictureOf(picture).kind == PictureKind::Bitmap; }

// Reading and setting both ask this first, so a metafile answers NotSupported either way and the
// base class never sees the request.
bool isRefused(OP picture, Property property)
{
    return isMetafile(picture) && (property == Property::Transparent || property == Property::UseWindowsColors);
}

// The header block is there; the data follow as a property.
void initialise(OP picture, const OBJATTRS& attributes)
{
    PictureRecord& record = pictureOf(picture);
    const bool holdsMetafile = classOf(picture) == ObjectClass::Picture;
    const std::span<std::byte> block = headerBlockOfPicture(picture);
    // The attributes bring the colour table, and for a bitmap the header in front of it too. With
    // 16 colours, a paint object copies header and 64 bytes from the start of the block, a picture
    // only the 64 bytes behind the header's place.
    const size_t end = sizeof(DibHeader) + size_t{attributes.colorCount} * sizeof(RGBQUAD);
    // A count that would reach beyond the block is treated like missing attributes: nothing is
    // copied, and the kind becomes None.
    const bool isGiven = attributes.bitmapInfo && end <= block.size();
    if (const size_t start = holdsMetafile ? sizeof(DibHeader) : 0; isGiven)
        std::memcpy(block.data() + start, attributes.bitmapInfo, end - start);

    record.kind = !isGiven ? PictureKind::None : holdsMetafile ? PictureKind::Metafile : PictureKind::Bitmap;
    record.format = holdsMetafile ? metafileFormat : bitmapFormat;
    if (holdsMetafile)
        record.mapMode = attributes.mappingMode;
    record.colourCount = uint16_t(attributes.colorCount);
    record.hasColourTable = attributes.hasColorTable;
    record.packed = attributes.runPacked;
    record.showsContents = true;
    record.border = 0;
}

void freePicture(OP picture)
{
    // Data and drawing handles go first, while the record still tells where they are. The header
    // block follows, and then the parts that the base class owns.
    PictureFreeData(picture);
    // The offset comes from the record, so it is freed only if a memory block really lies there.
    // The field is cleared in any case.
    if (const std::span<std::byte> block = headerBlockOfPicture(picture);
        !block.empty() && classOf(block.data()) == ObjectClass::MemoryBlock)
        (void)freeNearBlock(picture, pictureOf(picture).header);
    pictureOf(picture).header = 0;
    GraphicFreeParts(picture);
}

// Builds a bitmap view that has nothing but the stored colours, and leaves it to DIBGetColors to
// put them into the caller's span.
uint32_t collectColours(OP picture, std::span<COLORREF> colours)
{
    const std::span<std::byte> block = headerBlockOfPicture(picture);
    if (block.size() < sizeof(DibHeader))
        return 0;
    const std::span<std::byte> table = block.subspan(sizeof(DibHeader));
    DibView dib;
    // The record's count is only a claim, so the length of the block limits it as well.
    for (size_t i = 0; i < std::min<size_t>(pictureOf(picture).colourCount, table.size() / sizeof(COLORREF)); i++) {
        const auto entry = loadNumber<COLORREF>(&table[i * sizeof(COLORREF)]);
        // A bitmap's entries lie as blue, green, red. The bytes 10 20 30 read as a COLORREF would
        // have red 10, so the ends are exchanged and red becomes 30. A metafile's entries are
        // COLORREFs already.
        dib.colors.push_back(isBitmap(picture) ? RGB(GetBValue(entry), GetGValue(entry), GetRValue(entry)) : entry);
    }
    // A bitmap without a table is still passed on, whereas a metafile without colours answers 0.
    return isBitmap(picture) || !dib.colors.empty() ? DIBGetColors(dib, colours) : 0;
}

Status checkData(const Walk& walk, PictureRecord& record)
{
    const OP header = ObjNearToOP(walk.op(), record.header);
    TRY(walk.block(header, sizeof(DibHeader)));
    if (record.hasColourTable) {
        // The count is tested before it is used to work out the size of the block to check.
        TRY(walk.require(record.colourCount <= mostStoredColours));
        TRY(walk.block(header, sizeof(DibHeader) + record.colourCount * sizeof(RGBQUAD)));
    }
    // What lies in the book is the packed form if there is one, so it is that size which has to be
    // there.
    const uint32_t size = record.packed ? record.packedSize : record.dataSize;
    if (!record.dataIsHuge)
        return walk.block(ObjNearToOP(walk.op(), record.data), size);
    // Missing huge data are mended only if the walk allows it. In the other cases the walk itself
    // decides about them.
    if (!walk.mayRepair() || walk.context().hasHugeData(record.data, size))
        return walk.hugeData(record.data, size);
    // The picture stays in the book but becomes one without data. All fields that speak of data
    // change together, since a size or flag left over would be believed later.
    record.data = 0;
    record.dataSize = record.packedSize = 0;
    record.dataIsHuge = record.packed = false;
    record.kind = PictureKind::None;
    walk.touch();
    return Status::Ok;
}

// What shows it is made anew, if it is shown.
Status remakeShown(OP picture)
{
    // For a metafile this makes the new handle at once. A bitmap is only released, and
    // ensurePictureBitmaps makes it again when it is next called.
    return pictureOf(picture).gdiIndex ? PictureRebuildGDI(picture, PREPARE_FREE_PICTURES) : Status::Ok;
}

Status setData(OP picture, std::span<const std::byte> data)
{
    TRY(replaceStoredBytes(picture, data));
    // The bytes are stored as given, packed or not. If the record says packed, 1200 new bytes set
    // packedSize to 1200 and leave dataSize, the length after unpacking, to PictureDataSize.
    PictureRecord& record = pictureOf(picture);
    (record.packed ? record.packedSize : record.dataSize) = uint32_t(data.size());
    return Status::Ok;
}

// NotSupported: the base class sets it.
Status setOwn(OP picture, Property property, ARG first, ARG second)
{
    PictureRecord& record = pictureOf(picture);
    switch (property) {
    case Property::BorderStyle:
        // A number that is no known border is turned down before the record changes.
        if (StyleMapLookup(pictureBorders, LOWORD(first)) == noStyle)
            return Status::OutOfRange;
        record.border = LOWORD(first);
        return Status::Ok;
    case Property::PictureSize:
        record.width = unpackPoint(first).x;
        record.height = unpackPoint(first).y;
        return remakeShown(picture);
    case Property::PictureData:
        // The first argument points to the bytes, the second is their count.
        TRY(setData(picture, {pointerIn<const std::byte>(first), uint32_t(second)}));
        return remakeShown(picture);
    case Property::PictureDataSize:
        record.dataSize = uint32_t(first);
        return remakeShown(picture);
    case Property::SolidColorsEnabled:
        if (!isMetafile(picture))
            return Status::NotSupported;
        record.solidColours = first != 0;
        return Status::Ok;
    case Property::UseChromakey:
        if (isMetafile(picture))
            return Status::NotSupported;
        // Setting the same value again spares making the bitmaps anew.
        if (record.useChromakey == (first != 0))
            return Status::Ok;
        record.useChromakey = first != 0;
        return remakeShown(picture);
    default:
        return Status::NotSupported;
    }
}

Status setPictureProperty(OP picture, Property property, ARG first, ARG second)
{
    if (isRefused(picture, property))
        return Status::NotSupported;
    // This has to come before the first change to the record, and if it fails nothing is set.
    TRY(ObjPrepareChange(picture, property));
    // Kept in scope to the end, so that it spans this class's change as well as the base class's.
    const ChangeRecorded recorded;
    PictureRecord& record = pictureOf(picture);
    const Status own = setOwn(picture, property, first, second);
    if (own == Status::NotSupported) {
        // The fill is the colour that the key makes transparent. If the base class changes it
        // while the key is in use, the mask no longer fits and has to be remade.
        const COLORREF keyBefore = record.fill();
        TRY(ask(GraphicSetProp, picture, property, first, second));
        // A metafile's frame is in its own units, and tells how one without a window is drawn.
        if (property == Property::PlainBounds && !isMetafile(picture))
            record.source = record.bounds;
        return record.useChromakey && record.fill() != keyBefore ? remakeShown(picture) : Status::Ok;
    }
    // Statuses other than OutOfRange may come from remaking what is shown, after the value has
    // already been set. The object is therefore redrawn and touched even then.
    if (own != Status::OutOfRange) {
        if (record.visible)
            ObjRedrawByFlags(picture, DAMAGE_OVERLAPS);
        touch(picture);
    }
    return own;
}

}

// Serves two kinds of walk: one only visits what the record refers to, the other checks each claim
// of the record and may mend some.
Status walkPicture(const Walk& whole)
{
    TRY_SET(PictureRecord* const found, whole.record<PictureRecord>());
    PictureRecord& record = *found;
    const Walk walk = whole.about(record.id);
    const bool hasData = isBitmap(&record) || isMetafile(&record);
    if (!walk.checks()) {
        // Near data need no visit here, but huge data lie outside the record's own blocks and are
        // named by id.
        if (hasData && record.dataIsHuge)
            TRY(walk.hugeData(record.data, record.packed ? record.packedSize : record.dataSize));
        return GraphicWalkRefs(whole);
    }
    TRY(GraphicWalkRefs(whole));
    // An unknown pen is mended to a thin one, where the walk may do so. An unknown pattern or kind
    // below has no such replacement.
    TRY(walk.requireOrMend(record.pen.style <= PEN_WIDEST, [&] { record.pen.style = PEN_THIN; }));
    TRY(walk.require(IsValidPatternIndex(record.brush.pattern) && record.kind.get() <= PictureKind::Metafile));
    if (hasData)
        TRY(checkData(walk, record));
    const RECT16 source = record.source;
    // The same bounds as makeMetafilePicture and setOwn keep when they write the record. The
    // mapping mode matters for metafiles only.
    return walk.require(source.left <= source.right && source.top <= source.bottom
                        && StyleMapLookup(pictureBorders, record.border) != noStyle
                        && (!isMetafile(&record) || (record.mapMode >= MM_TEXT && record.mapMode <= MM_ANISOTROPIC)));
}

ARG PictureMsgProc(STATUS* status, OP picture, StoreMessage message, ARG first, ARG second)
{
    PictureRecord& record = pictureOf(picture);
    using enum StoreMessage;
    switch (message) {
    case Free:
        // The base class does not get this message. freePicture ends with the call that frees its
        // parts.
        freePicture(picture);
        return 0;
    case Initialise:
        // Without attributes there is nothing to take over. Either way the base class initialises
        // its part afterwards.
        if (first)
            initialise(picture, *pointerIn<const OBJATTRS>(first));
        break;
    case Prepare:
        // The handles are made only if the parts could be brought up to date, and the status is
        // that of the last step run.
        return succeeded(status, GraphicUpgradeParts(picture))
            && succeeded(status, PictureRebuildGDI(picture, LOWORD(first)));
    case Release:
        PictureReleaseGDI(picture);
        answer(status, [&] { return ScriptedObjDowngrade(picture); });
        return 0;
    case MoveBy:
    case StoreMessage::ResizeByHandle:
        // While the object is being dragged its contents are off. EndMove and EndResize switch
        // them on again and have the object redrawn.
        record.showsContents = false;
        break;
    case EndResize:
    case EndMove:
        record.showsContents = true;
        if (record.visible)
            InvalidateObject(picture);
        break;
    case Draw:
        // One that can't be shown has drawn what stands for it.
        if (isBitmap(picture))
            DrawPictureObject(picture, pointerIn<DRAWPASS>(first));
        else
            DrawMetafileObject(picture, pointerIn<DRAWPASS>(first));
        return 0;
    case ConvertToBitmap:
        // A bitmap already is what was asked for and answers true with nothing done. A picture
        // without data answers false.
        return isMetafile(picture) ? succeeded(status, convertToBitmap(picture)) : isBitmap(picture);
    case AddClipboardFormats:
        return succeeded(
            status,
            offerPictureFormats(picture, std::bind_front(&ClipData::SetFormatData, pointerIn<ClipData>(first))));
    case MakeBitmapData:
        return answer(status, [&] { return makeBitmapData(picture); });
    case CollectColors:
        return collectColours(picture, *pointerIn<const std::span<COLORREF>>(first));
    case WalkReferences:
        return answerWalk(status, picture, first, second, walkPicture);
    default:
        break;
    }
    return GraphicMsgProc(status, picture, message, first, second);
}

ARG PictureGetProp(STATUS* status, OP picture, Property property, ARG first, ARG second)
{
    if (isRefused(picture, property))
        return succeeded(status, Status::NotSupported);
    // The two properties divide the kinds between them: solid colours are for metafiles and the
    // key colour for the rest. The kind that lacks one hands the question to the base class.
    if (property == Property::SolidColorsEnabled && isMetafile(picture))
        return pictureOf(picture).solidColours;
    if (property == Property::UseChromakey && !isMetafile(picture))
        return pictureOf(picture).useChromakey;
    return GraphicGetProp(status, picture, property, first, second);
}

ARG PictureSetProp(STATUS* status, OP picture, Property property, ARG first, ARG second)
{
    // Script properties go straight to the base class, without the preparing, redrawing and
    // touching of setPictureProperty.
    if (isScriptedProperty(property))
        return GraphicSetProp(status, picture, property, first, second);
    return succeeded(status, setPictureProperty(picture, property, first, second));
}

}
