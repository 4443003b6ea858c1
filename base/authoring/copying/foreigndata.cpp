// What other programs put on the clipboard becomes an object: a bitmap, a metafile, or an object of their own.

#include "base/authoring/inner/newcomers.h"

#include "base/display/pens.h"
#include "base/graphics/clipdata.h"
#include "base/model/attributes.h"
#include "base/model/layer.h"
#include "base/model/picturedata.h"
#include "base/model/root.h"
#include "base/model/shapes.h"
#include "base/model/transfer.h"
#include "base/store/classfacts.h"
#include "base/store/classtable.h"
#include "base/store/insertion.h"
#include "base/store/sources.h"
#include "base/tables/storemessage.h"
#include "util/classregistry.h"

namespace base {
namespace {

// The side of the square that an object from another program gets at first. It also sets how far
// from the upper limit of the coordinates the corner must stay.
constexpr int embeddedSize = 1000;

// Both kinds of bitmap become paint objects. Any other format is read as a METAFILEPICT, so a
// caller must not pass one that is something else.
Result<OH> makePicture(OP layer, ClipData& holder, uint16_t format)
{
    TRY_SET(const HANDLE data, holder.GetFormatData(format));
    if (format == CF_BITMAP)
        return newPaintObjectFromBitmap(layer, data);
    if (format == CF_DIB)
        return NewPaintObject(layer, data);
    // The block comes from another program. Its size is tested before the cast, so that a short
    // one is refused and not read past its end.
    const LockedGlobal block(data);
    if (block.bytes().size() < sizeof(METAFILEPICT))
        return Status::WrongResourceType;
    return NewPictureFromMetaFilePict(layer, reinterpret_cast<const METAFILEPICT*>(block.bytes().data()));
}

// The class is linked to the layer's class table first, because its number and the size of its
// record come from the entry there. The object is made from these two.
Result<OH> OleObjectFromDescriptor(OP layer, const GUID& classId, POINT16 position, Attempt attempt)
{
    const CLASSTABLE* const table = ClassTblOfObject(layer);
    SourceList sources;
    TRY(ClassTblListSources(layer, &sources));
    if (sources.size() >= mostClassSources)
        return Status::TooManyExtensions;
    SourceDescription source{.clsid = std::bit_cast<CLSID>(classId)};
    source.kind = SourceKind(BRIS_DetermineGUIDType(classId));
    // The two attempts differ for an old control alone: the first takes it as what it is, the
    // second as a newer control. Other kinds are handled alike both times.
    if (source.kind == SourceKind::OldControl && attempt == Attempt::Second)
        source.kind = SourceKind::Control;
    // This relies on the order of the enumerators: OldControl must stay the lowest accepted kind
    // and Embedded the highest.
    if (source.kind < SourceKind::OldControl || source.kind > SourceKind::Embedded)
        return Status::CreateObjectFailed;
    TRY(ClassTblLinkSource(layer, source));
    TRY_SET(const uint16_t number, CdbClassFindEntry(layer, source.clsid, source.kind));
    const CLASSROW* const row = table->find(ObjectClass(number));
    // The fields of a GraphicRecord are written below, so a class with a smaller record would have
    // its neighbours in the segment overwritten.
    if (!row || row->constants.instanceSize < sizeof(GraphicRecord))
        return Status::UnknownClass;

    TRY_SET(const uint16_t offset, ask(ObjNewNear, layer, number, row->constants.instanceSize));
    GraphicRecord& record = graphicOf(ObjNearToOP(layer, offset));
    blankStreamedParts(record);
    record.rareData = noNearHandle;
    // The square is pushed back rather than cut at the upper limit. With x = 32000 the sum 33000
    // is held to 32767, which gives left 31767 and right 32767. With x = 200 nothing changes. The
    // sums are made in int and can't wrap.
    const auto left = int16_t(std::min(position.x + embeddedSize, INT16_MAX) - embeddedSize);
    const auto top = int16_t(std::min(position.y + embeddedSize, INT16_MAX) - embeddedSize);
    record.bounds = RECT16{left, top, int16_t(left + embeddedSize), int16_t(top + embeddedSize)};
    (void)RootAddClassUse(&record);
    return OH{offset};
}

// A failure may leave some of the attributes set. That does no harm in makeForeignObject, where
// the object already belongs to the newcomers and goes with them.
Status giveDefaults(OP object, const OBJATTRS& defaults)
{
    GraphicRecord& record = graphicOf(object);
    record.visible = true;
    record.transparent = defaults.transparent;
    record.drawDirect = defaults.drawDirect;
    // The low 24 bits are the colour. The top byte is dropped: 0x02FF8000 is stored as 0x00FF8000.
    record.strokeColor = defaults.strokeColor & 0xFFFFFF;
    record.fillColor = defaults.fillColor & 0xFFFFFF;
    // Both are tested even if the object has neither pen nor pattern, so a bad default fails for a
    // bitmap as well.
    if (!IsValidPenStyle(defaults.lineStyle) || !IsValidPatternIndex(defaults.pattern))
        return Status::BadValue;
    if (ShapePen* const pen = penOf(object))
        pen->style = uint8_t(defaults.lineStyle);
    if (ShapePattern* const brush = patternOf(object))
        brush->pattern = uint8_t(defaults.pattern);
    return Status::Ok;
}

}

// The order guards against leaks. Once the object is in `made`, a failure to get an id or to set
// the defaults leaves it to the destructor of the newcomers.
Status makeForeignObject(Newcomers& made, OP layer, ClipData& data, const PASTEINFO& request, const OBJATTRS& defaults,
                         Attempt attempt)
{
    TRY_SET(const OH handle,
            request.format == objectDescriptorFormat()
                ? OleObjectFromDescriptor(layer, data.classId(), request.position, attempt)
                : makePicture(layer, data, request.format));
    const OP object = ObjNearToOP(layer, LOWORD(handle));
    // Until the layer has given out a number the object carries none, so that it can't be taken
    // for another one if it is discarded before that.
    scriptedOf(object).id = noObjectId;
    made.add(object);
    TRY_SET(const ARG id, sendMessage(layer, StoreMessage::NewObjectId));
    scriptedOf(object).id = uint32_t(id);
    return giveDefaults(object, defaults);
}

}
