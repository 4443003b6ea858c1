// Drawn objects in a transfer stream: the class, the record, the parts that all have, and then what
// a button, a text, a picture or a group adds.
//
// A record is cleared of all that it points at twice: on its way out, and on its way in before
// anything can fail. So one that is half read can be freed like any other.

#include "base/authoring/inner/elements.h"

#include "base/graphics/parts.h"
#include "base/model/blocks.h"
#include "base/model/builtins.h"
#include "base/model/button.h"
#include "base/model/containers.h"
#include "base/model/group.h"
#include "base/model/hostedcontrol.h"
#include "base/model/picture.h"
#include "base/model/root.h"
#include "base/model/textrecords.h"
#include "base/store/classfacts.h"
#include "base/store/classmap.h"
#include "base/tables/classkinds.h"
#include "base/tables/storemessage.h"
#include "base/text/textstreams.h"
#include "common/guards.h"

namespace base {
namespace {

using RecordBytes = std::vector<std::byte>;

// A placeholder doesn't know what else the object has in its book. A copy would own the same.
Result<ClassConstants> layoutOf(OP anyOfBook, ObjectClass kind)
{
    const CLASSROW* const row = ClassTblOfObject(anyOfBook)->find(kind);
    // The lower limit on the size matters to code that views the bytes as a GraphicRecord, as the
    // reader does when it takes the bounds from them.
    if (!row || !(row->has(Behaviour::Graphic) || row->linked) || row->constants.instanceSize < sizeof(GraphicRecord))
        return Status::Damaged;
    TRY_SET(const SourceKind source, CdbLinkedClassIndex(anyOfBook, kind));
    // This leans on the order of SourceKind. From OldControl on, a class that isn't a control is a
    // placeholder; for a Library it is one whose messages go to LinkDefSend.
    const bool isPlaceholder = source >= SourceKind::OldControl
        ? !row->isControl
        : source == SourceKind::Library && row->handlers.message == LinkDefSend;
    if (isPlaceholder)
        return Status::CannotCopyObject;
    return row->constants;
}

// Leaves what tells the reader which elements follow.
void blankReferences(OP copy, ObjectClass kind, const ClassConstants& layout)
{
    blankStreamedParts(scriptedOf(copy));
    scriptedOf(copy).owner = 0;
    if (ShapePen* const pen = partAt<ShapePen>(copy, layout.penStyle))
        pen->index = 0;
    if (ShapePattern* const brush = partAt<ShapePattern>(copy, layout.pattern))
        brush->index = 0;
    // Only the handle goes. The vertex count, a button's pictures and a group's memberCount keep
    // their values, because the reader looks at them in the stored bytes. In the new record
    // makeRecord clears these three as well.
    if (VertexList* const vertices = partAt<VertexList>(copy, layout.vertices))
        vertices->block = 0;
    if (kind == ObjectClass::Button)
        buttonOf(copy).caption = buttonOf(copy).font = 0;
    if (kind == ObjectClass::Group)
        groupOf(copy).members = 0;
    if (isPicture(kind) || kind == ObjectClass::Stage)
        blankPicture(copy, kind);
    if (isTextClass(kind)) {
        FieldRecord& field = fieldOf(copy);
        field.font = field.text = field.lineTable = field.hotwordCount = field.hotwordList = 0;
    }
    if (kind == ObjectClass::ComboBox) {
        ComboBoxRecord& box = comboBoxOf(copy);
        box.items = box.popup = 0;
        box.popupOpen = false;
    }
}

Status XferWriteRecord(XFERSTREAM* stream, OP object, const ClassConstants& layout)
{
    TRY_SET(const auto stored, storedArray<std::byte>(object, layout.instanceSize));
    // The blanking is done on a copy of the bytes, since the object itself lives on in its book.
    RecordBytes copy(stored.begin(), stored.end());
    blankReferences(copy.data(), classOf(object), layout);
    TRY(written(XferWriteBlock(stream, copy.data(), layout.instanceSize)));
    TRY(writeStreamedParts(stream, object));
    // An empty list adds no block, not even one of size 0. The reader finds the count in the
    // record and skips it in the same way.
    if (const VertexList* const list = vertexListOf(object); list && list->count != 0) {
        TRY_SET(const auto points, storedArray<Stored<POINT16>>(ObjNearToOP(object, list->block), list->count));
        TRY(written(XferWriteBlock(stream, points.data(), uint32_t(points.size_bytes()))));
    }
    // The order is fixed for both sides: record, name, script and properties, rare data, vertices,
    // extra data, and last what the class adds.
    return sendMessage(object, StoreMessage::WriteExtraData, stream).status();
}

Status writeButton(XFERSTREAM* stream, OP object)
{
    const ButtonRecord& button = buttonOf(object);
    TRY(writeNearString(stream, object, button.caption));
    TRY(writeFont(stream, button.font));
    if (button.pictures == 0)
        return Status::Ok;
    TRY_SET(const ButtonPictures* const pictures, storedNear<ButtonPictures>(object, button.pictures));
    // The slots are written with the ids they have in the source. The reader takes from them which
    // resources follow and in which order.
    TRY(written(XferWriteBlock(stream, pictures, sizeof *pictures)));
    for (const RESSLOT& slot : pictures->slots)
        TRY(writeHeldResource(stream, slot.type, slot.storedId));
    return Status::Ok;
}

Status writeTexts(XFERSTREAM* stream, OP field)
{
    TRY(writeFont(stream, fieldOf(field).font));
    // A RecordField has only its font in the stream. A ComboBox has two texts, its own and then
    // its items.
    if (classOf(field) != ObjectClass::RecordField)
        TRY(writeTextElement(stream, field, WhichText::Own));
    return classOf(field) == ObjectClass::ComboBox ? writeTextElement(stream, field, WhichText::Items) : Status::Ok;
}

Status writeMembers(XFERSTREAM* stream, OP group)
{
    // XferWriteObject comes back to this function for a group within a group, and the status of
    // this object decides whether that may go on.
    const GroupNesting nesting;
    TRY(nesting.status());
    // The reader counts its members by memberCount from the record. If the list had another
    // length, everything after the group would be read from the wrong place.
    if (membersOfGroup(group).size() != groupOf(group).memberCount)
        return Status::Damaged;
    for (const GroupMember& member : membersOfGroup(group)) {
        const OP object = objectAt(group, member.object);
        if (!object)
            return Status::Damaged;
        TRY(writeBytes(stream, &member.bounds, sizeof member.bounds));
        TRY(XferWriteObject(stream, object));
    }
    return Status::Ok;
}

// The members of a group are in the layer's ID table from the moment that the group lists them.
class ObjectReader {
public:
    ObjectReader(XFERSTREAM* stream, OP layer, Arrival arrival) : stream_(stream), layer_(layer), arrival_(arrival) {}

    Result<OP> read(int groupsAround)
    {
        TRY_SET(const uint16_t number, XferReadWord(stream_));
        TRY_SET(const ObjectClass kind, ClassMapResolve(stream_->classes, ObjectClass(number)));
        TRY_SET(const ClassConstants layout, layoutOf(layer_, kind));
        RecordBytes stored(layout.instanceSize);
        // The size must be exactly that of the class in this book. A record from a class of the
        // same number but another size is refused here.
        TRY(readBlock(stream_, stored.data(), layout.instanceSize));
        const RECT16 bounds = graphicOf(stored.data()).bounds;
        // Equal edges are allowed: left 10 with right 10 passes, left 11 with right 10 doesn't.
        if (bounds.left > bounds.right || bounds.top > bounds.bottom)
            return Status::Damaged;

        TRY_SET(const OP object, makeRecord(kind, layout, stored));
        AtExit giveUp([&] { discardStreamedObject(object); });
        // A group waits for its id until its members have theirs; until then it carries
        // noObjectId.
        if (kind != ObjectClass::Group)
            TRY(giveId(object, stored, groupsAround));
        TRY(readStreamedParts(stream_, object, scriptedOf(stored.data())));
        // The count comes from the stored bytes, because makeRecord has set the one in the new
        // record to 0.
        if (VertexList* const list = vertexListOf(object))
            TRY(readVertices(object, *list, partAt<VertexList>(stored.data(), layout.vertices)->count));
        TRY(readExtraData(stream_, object));
        if (isPicture(kind))
            TRY(readPicture(stream_, object));
        if (kind == ObjectClass::Button)
            TRY(readButton(object, buttonOf(stored.data()).pictures != 0));
        if (isTextClass(kind))
            TRY(readTexts(object, kind));
        if (kind == ObjectClass::Group) {
            TRY(readMembers(object, groupOf(stored.data()).memberCount, groupsAround + 1));
            TRY(giveId(object, stored, groupsAround));
        }
        giveUp.cancel();
        return object;
    }

private:
    Result<OP> makeRecord(ObjectClass kind, const ClassConstants& layout, const RecordBytes& stored) const
    {
        // Only the new record becomes a Field. Its size and layout remain those of the stored
        // class, and the caller goes on with that class too, since it decides what is still to
        // come in the stream.
        if (kind == ObjectClass::RecordField && classOf(layer_) == ObjectClass::Page)
            kind = ObjectClass::Field;
        TRY_SET(const uint16_t offset, ask(ObjNewNear, layer_, uint16_t(kind), layout.instanceSize));
        const OP object = ObjNearToOP(layer_, offset);
        std::ranges::copy(stored, static_cast<std::byte*>(object));
        blankReferences(object, kind, layout);
        if (ClassRowOfObject(object).isControl)
            controlDataOf(object).forgetImage();
        // The old id may belong to another object of this layer, so the record doesn't carry it
        // before giveId has decided.
        scriptedOf(object).id = noObjectId;
        scriptedOf(object).rareData = noNearHandle;
        // The numbers go together with their handles. An object that is freed half read then
        // claims no vertices, pictures or members that haven't been made.
        if (VertexList* const list = vertexListOf(object))
            list->count = 0;
        if (kind == ObjectClass::Button)
            buttonOf(object).pictures = 0;
        if (kind == ObjectClass::Group)
            groupOf(object).memberCount = 0;
        (void)RootAddClassUse(object);
        return object;
    }

    Status giveId(OP object, RecordBytes& stored, int groupsAround) const
    {
        // Objects that come with their layer keep their ids. Pasted ones, and members of a group
        // in every other case, get new ones: if stored id 12 becomes 40, objectIds[12] is 40,
        // which settleStreamedReferences uses later. A single object that arrives in another way
        // still has noObjectId afterwards.
        if (arrival_ == Arrival::WithLayer) {
            scriptedOf(object).id = scriptedOf(stored.data()).id;
        } else if (arrival_ == Arrival::Pasted || groupsAround > 0) {
            TRY_SET(const ARG id, sendMessage(layer_, StoreMessage::NewObjectId));
            scriptedOf(object).id = uint32_t(id);
            stream_->objectIds[scriptedOf(stored.data()).id] = uint32_t(id);
        }
        return Status::Ok;
    }

    Status readVertices(OP object, VertexList& list, uint16_t count) const
    {
        if (count == 0)
            return Status::Ok;
        const auto size = uint32_t(count * sizeof(POINT16));
        // Held against what is left of the stream before any memory is taken, so a count that is
        // too high costs no allocation.
        if (size > stream_->limit - stream_->position)
            return Status::EndOfStream;
        TRY_SET(list.block, newNearBlock(object, size));
        list.count = count;
        return readBlock(stream_, ObjNearToOP(object, list.block), size);
    }

    Status readButton(OP object, bool hasPictures) const
    {
        ButtonRecord& button = buttonOf(object);
        TRY(readNearString(stream_, object, button.caption));
        TRY_SET(button.font, readFont(stream_));
        if (!hasPictures)
            return Status::Ok;
        ButtonPictures given;
        TRY(readBlock(stream_, &given, sizeof given));
        TRY_SET(button.pictures, newNearBlock(object, sizeof given));
        auto& pictures = *static_cast<ButtonPictures*>(ObjNearToOP(object, button.pictures));
        // Not copied as a whole, because the ids in the given slots are the source's. A slot is
        // entered only when readHeldResource has supplied an id for it.
        pictures.version = given.version;
        pictures.stretches = given.stretches;
        for (int state = 0; state < ButtonPictures::stateCount; state++) {
            RESSLOT slot = given.slots[state];
            // This relies on the order of ResourceType: Icon is the last that a button may show.
            // An empty slot may name any type, as nothing is read for it.
            if (slot.storedId != 0 && slot.type > ResourceType::Icon)
                return Status::Damaged;
            TRY_SET(slot.storedId, readHeldResource(stream_, slot.type, slot.storedId));
            slot.held = 0;
            pictures.slots[state] = slot;
        }
        return Status::Ok;
    }

    Status readTexts(OP object, ObjectClass storedKind) const
    {
        FieldRecord& field = fieldOf(object);
        // The flag and the class have to say the same. A Field with dropDown set is Damaged, and
        // so is a ComboBox without it.
        if (field.dropDown != (storedKind == ObjectClass::ComboBox))
            return Status::Damaged;
        TRY_SET(field.font, readFont(stream_));
        fitDistances(object);
        // The line table was blanked along with the other handles, so the layout has to be worked
        // out again.
        field.layoutStale = true;
        field.layoutComplete = false;
        // As with one that is drawn there, readers don't type into what all pages share.
        if (arrival_ == Arrival::Pasted && storedKind == ObjectClass::Field
            && classOf(layer_) == ObjectClass::Background && !field.selectsLines)
            field.activated = true;
        // Asks for the stored class, not the object's. A RecordField that was read into a page is
        // a Field by now, but the stream has no text for it.
        if (storedKind != ObjectClass::RecordField)
            TRY(readText(object, WhichText::Own));
        return storedKind == ObjectClass::ComboBox ? readText(object, WhichText::Items) : Status::Ok;
    }

    Status readText(OP field, WhichText which) const
    {
        TRY(readTextOwner(stream_));
        return readTextElement(stream_, field, which,
                               arrival_ == Arrival::WithLayer ? HotwordIds::Kept : HotwordIds::New);
    }

    Status readMembers(OP group, uint16_t count, int groupsAround)
    {
        // The number includes this group: the outermost one arrives with 1, since reading starts
        // at 0. If deepestGroup were 3, a group inside three others would come with 4 and be
        // refused.
        if (groupsAround > deepestGroup)
            return Status::GroupsTooDeep;
        std::vector<GroupMember> members;
        while (members.size() < count) {
            GroupMember& member = members.emplace_back();
            if (!XferRead(stream_, &member.bounds, sizeof member.bounds))
                return Status::EndOfStream;
            TRY_SET(const OP object, read(groupsAround));
            AtExit giveUp([&] { discardStreamedObject(object); });
            member.object = nearOffsetOf(object);
            // Has to pass before the group lists the object, since the ID table must not get a
            // second entry for the same id.
            TRY(checkIdIsFree(object));
            // The list is set anew after each member, so the group lists exactly those that are
            // complete. If the third fails, the first two go with the group and the third is
            // discarded here.
            TRY(setMembersOfGroup(group, members));
            // From here on the group answers for the object. Were the guard still active when the
            // insertion below fails, the object would be discarded twice, once by itself and once
            // with its group.
            giveUp.cancel();
            scriptedOf(object).owner = nearOffsetOf(group);
            TRY(ask(IdTableInsert, member.object, scriptedOf(object).id, layer_, nullptr, 1));
        }
        return Status::Ok;
    }

    XFERSTREAM* stream_;
    OP layer_;
    Arrival arrival_;
};

}

Status XferWriteObject(XFERSTREAM* stream, OP object)
{
    const ObjectClass kind = classOf(object);
    TRY_SET(const ClassConstants layout, layoutOf(object, kind));
    // A metafile goes out under the number of Picture, whichever picture class it has. Its record
    // is still laid out by its own class, while the reader will expect the size of a Picture.
    const bool isMetafile = isPicture(kind) && pictureOf(object).kind == PictureKind::Metafile;
    TRY(written(XferWriteWord(stream, uint16_t(isMetafile ? ObjectClass::Picture : kind))));
    TRY(XferWriteRecord(stream, object, layout));
    if (isPicture(kind))
        return writePicture(stream, object);
    if (kind == ObjectClass::Button)
        return writeButton(stream, object);
    if (kind == ObjectClass::Group)
        return writeMembers(stream, object);
    return isTextClass(kind) ? writeTexts(stream, object) : Status::Ok;
}

Result<OP> XferReadObject(XFERSTREAM* stream, OP layer, Arrival arrival)
{
    return ObjectReader(stream, layer, arrival).read(0);
}

Status checkIdIsFree(OP object)
{
    const OP layer = principalOf(object);
    const uint32_t id = scriptedOf(object).id;
    // The id must have been given out already and be unused now. With nextId 40, a free 39 passes,
    // but 40 is Damaged although no object has it, because the layer has yet to reach it.
    return id < objectTableOfLayer(layer)->nextId && !findObjectOfLayer(layer, id) ? Status::Ok : Status::Damaged;
}

Result<GlobalBlock> XferWriteSelection(std::span<const OP> objects)
{
    return writeStream([&](XFERSTREAM* stream) {
        TRY(written(XferWriteWord(stream, uint16_t(objects.size()))));
        for (const OP object : objects)
            TRY(XferWriteObject(stream, object));
        return Status::Ok;
    });
}

Result<std::vector<OP>> XferReadObjects(OP layer, HGLOBAL block, Arrival arrival)
{
    std::vector<OP> objects;
    // Covers the objects that are complete. The one being read when something fails isn't in the
    // list yet, and is discarded by its own reader.
    AtExit giveUp([&] { std::ranges::for_each(objects, discardStreamedObject); });
    TRY(readStream(block, [&](XFERSTREAM* stream) {
        TRY_SET(const uint16_t count, XferReadWord(stream));
        objects.reserve(count);
        while (objects.size() < count) {
            TRY_SET(const OP object, XferReadObject(stream, layer, arrival));
            objects.push_back(object);
        }
        // Done while the stream is still open, because the map from old ids to new ones lives in
        // it and goes with it.
        settleStreamedReferences(*stream, objects);
        return Status::Ok;
    }));
    giveUp.cancel();
    return objects;
}

void discardStreamedObject(OP object)
{
    const OP layer = principalOf(object);
    // The id alone isn't enough. An object refused because its id 12 is taken would find the other
    // one here, and removing that would harm the layer. One that was never entered is only emptied
    // and freed.
    if (findObjectOfLayer(layer, scriptedOf(object).id) == object)
        (void)sendMessage(layer, StoreMessage::RemoveObject, nearOffsetOf(object));
    // The contents go first, as they can be found only through the record that is freed next.
    removeContentsOfObject(object);
    (void)ask(ObjFreeNear, layer, nearOffsetOf(object));
}

}
