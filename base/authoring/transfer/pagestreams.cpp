// A page in a transfer stream: its background, unless it travels alone, then the page, then its
// texts for the record fields. What a reader may pass over begins with the position of its end.
//
// A layer that is read starts as a new, empty one. So it can be freed at any point, which is the
// business of the book that has asked for it.

#include "base/authoring/inner/elements.h"

#include "base/model/classes.h"
#include "base/model/containers.h"
#include "base/model/context.h"
#include "base/model/loaded.h"
#include "base/model/pagerequests.h"
#include "base/model/textrecords.h"
#include "base/tables/storemessage.h"
#include "base/text/textstreams.h"
#include "common/guards.h"
#include "pcode/property.h"

#include <algorithm>

namespace base {
namespace {

// One for each text of a page that travels alone: by these it finds the record fields of another background.
struct RecordFieldName {
    // Together with the name and the padding this makes up the 40 bytes that the assertion below
    // fixes: 4 for the id, 32 for the name, 4 unused.
    Stored<uint32_t> id;
    // A name of 32 bytes or more fills the field with no closing zero, so whoever reads it must
    // bound the length, as matchRecordFields does.
    char name[32] = {};
    uint8_t unused[4] = {};
};
static_assert(liesInPlace<RecordFieldName>(40));

// Reserves a long, lets the given writer run, and then stores in that long the position reached.
// With the long at 100 and 50 bytes written behind it, the long holds 154, which is where a reader
// goes on.
Status writeWithEnd(XFERSTREAM* stream, auto write)
{
    // Kept as an offset and not as a pointer: the block of a stream starts with one byte and may
    // move as it grows.
    const uint32_t place = stream->position;
    TRY(written(XferWriteLong(stream, UINT32_MAX)));
    TRY(write());
    storeNumber<uint32_t>(stream->data + place, stream->position);
    return Status::Ok;
}

// Moves forward or not at all. The end comes from the stream itself, so both bounds are checked
// before the position is set.
Status skipTo(XFERSTREAM* stream, uint32_t end)
{
    // Reading has gone past the end that was stored, or that number is wrong.
    if (end < stream->position)
        return Status::Damaged;
    if (end > stream->limit)
        return Status::EndOfStream;
    stream->position = end;
    return Status::Ok;
}

// Clears what has a meaning only beside the stored layer: its book and the places of its parts.
// The parts themselves follow the record in the stream. The shared script is left as it is,
// because readLayer learns from it whether one follows.
void blankLayer(LAYERREC& copy)
{
    copy.book = 0;
    copy.script = copy.objectTable = copy.idTable = copy.extra = copy.widgetLists[0] = copy.widgetLists[1] = 0;
    copy.scriptForm = 0;
    // The empty value here is noNearHandle and not 0.
    copy.userProperties = noNearHandle;
}

// Takes the record by value, so the layer in the book keeps its parts. Writer and reader both use
// it: nothing that a stream says about places gets into a new layer.
PageRecord withoutParts(PageRecord page)
{
    blankLayer(page);
    page.background = 0;
    page.recordTexts = 0;
    return page;
}

BackgroundRecord withoutParts(BackgroundRecord background)
{
    blankLayer(background);
    background.patternBrush = 0;
    return background;
}

Status writeExtra(XFERSTREAM* stream, OP layer)
{
    // Set by the call below, and smaller than LayerExtra for a block that ends early. It goes into
    // the stream first, so that a reader knows how many bytes to take.
    uint16_t size = 0;
    const bool isPage = classOf(layer) == ObjectClass::Page;
    TRY_SET(const LayerExtra* const extra, isPage ? PageGetExtra(layer, &size) : BackgroundGetExtra(layer, &size));
    TRY(written(XferWriteWord(stream, size)));
    TRY(writeBytes(stream, extra, size));
    // The backdrop goes along only with a block of full size.
    return size == sizeof(LayerExtra)
        ? writeHeldResource(stream, ResourceType(extra->backdropType.get()), extra->backdropId)
        : Status::Ok;
}

// The order here is the format, and readLayer takes the parts in the same order: bare record,
// script and properties, objects, extra block, shared script, extra data. A change to one needs
// the same change to the other.
template<class Record> Status writeLayer(XFERSTREAM* stream, Record& layer)
{
    const Record bare = withoutParts(layer);
    TRY(written(XferWriteBlock(stream, &bare, sizeof bare)));
    TRY(writeScriptAndProperties<LAYERREC>(stream, layer));
    // Checked before the count is written, as the table gives the next id.
    const OBJTABLE* const table = objectTableOfLayer(&layer);
    if (!table)
        return Status::Damaged;
    TRY_SET(const auto objects, objectsOfContainer(&layer));
    // The next id goes along with the objects, so that ids given later in the new layer go on from
    // where this one stood.
    TRY(written(XferWriteWord(stream, uint16_t(objects.size())) && XferWriteLong(stream, table->nextId)));
    for (const OP object : objects)
        TRY(XferWriteObject(stream, object));
    TRY(writeExtra(stream, &layer));
    // No flag is written for this: the record above still has its sharedScript, and a reader goes
    // by that.
    if (layer.sharedScript != 0)
        TRY(writeSharedScript(stream, &layer, layer.sharedScript));
    return sendMessage(&layer, StoreMessage::WriteExtraData, stream).status();
}

// Of the current background; null when it has none with that id.
OP findRecordField(uint32_t id)
{
    const OP object = findObjectOfLayer(storeContext.background, id);
    // The class is checked because the id may by now belong to an object of another kind.
    return object && classOf(object) == ObjectClass::RecordField ? object : nullptr;
}

// Works in two passes. The first collects the texts whose record field still exists, so that the
// count written is the number of texts that follow; the second writes them in the same order. For
// a page alone the names come before the count, and their order is what ties a name to its text.
Status writeRecordTexts(XFERSTREAM* stream, PageAlone alone)
{
    std::vector<RecordFieldName> fields;
    for (const uint16_t offset : recordTextsOfPage(storeContext.page)) {
        TRY_SET(const RecordTextBlock* const text, storedNear<RecordTextBlock>(storeContext.page, offset));
        // A text whose record field is gone is left out here, and so from both the names and the
        // count.
        if (const OP field = findRecordField(text->recordFieldId)) {
            TRY_SET(const std::string_view name, storedText(ObjNearHandleToOP(field, scriptedOf(field).name)));
            fields.push_back({.id = text->recordFieldId});
            // Copies 32 bytes at most; the rest of a longer name is dropped, and a shorter one is
            // followed by the zeros of the new entry.
            name.copy(fields.back().name, sizeof fields.back().name);
        }
    }
    if (alone == PageAlone::Yes)
        TRY(written(XferWriteBlock(stream, fields.data(), uint32_t(std::span(fields).size_bytes()))));
    TRY(written(XferWriteWord(stream, uint16_t(fields.size()))));
    // With its end in front, a text can be passed over by a reader that has no record field for
    // it.
    for (const RecordFieldName& field : fields)
        TRY(writeWithEnd(stream, [&] { return writeTextElement(stream, findRecordField(field.id), WhichText::Own); }));
    return Status::Ok;
}

// What ties the new layer to its book stays.
void keepTies(PageRecord& copy, const PageRecord& made)
{
    // Both were set when the page was made. Those in the stream belong to the book that the page
    // came from.
    copy.background = made.background;
    copy.recordTexts = made.recordTexts;
}

void keepTies(BackgroundRecord& copy, const BackgroundRecord& made)
{
    // The stored counts tell of the background as it was in its own book, so they aren't taken
    // over.
    copy.pageCount = copy.recordFieldCount = 0;
    copy.heldPage = made.heldPage;
}

// Makes the objects one after another in the new layer. An error ends the reading and leaves those
// already added in the layer, which goes as a whole with them.
Status readObjectTable(XFERSTREAM* stream, OP layer)
{
    TRY_SET(const uint16_t count, XferReadWord(stream));
    TRY_SET(objectTableOfLayer(layer)->nextId, XferReadLong(stream));
    for (int i = 0; i < count; i++) {
        TRY_SET(const OP object, XferReadObject(stream, layer, Arrival::WithLayer));
        // Until the object has passed every step below, leaving the loop by an error discards it.
        AtExit giveUp([&] { discardStreamedObject(object); });
        // Objects keep the ids they had in the stream, so a damaged stream could bring one id
        // twice.
        TRY(checkIdIsFree(object));
        // Goes in front of those that came before, so the order in the stream becomes the order
        // from back to front.
        TRY(sendMessage(layer, StoreMessage::AddObject, inFrontOfAll, nearOffsetOf(object)));
        TRY(inspect(object));
        giveUp.cancel();
    }
    return Status::Ok;
}

Status readExtra(XFERSTREAM* stream, OP layer)
{
    // Starts as zeros, so that what a shorter block doesn't give reads as none.
    LayerExtra given{};
    TRY_SET(const uint16_t size, XferReadWord(stream));
    // A page may bring no more than the first version of the block, a background the full one. The
    // check also keeps the read below within the structure.
    if (size > (classOf(layer) == ObjectClass::Page ? LayerExtra::firstVersionSize : sizeof given))
        return Status::Damaged;
    if (!XferRead(stream, &given, size))
        return Status::EndOfStream;
    const ResourceType type{given.backdropType.get()};
    // An id of 0 means no backdrop, and then the type doesn't matter.
    if (given.backdropId != 0 && type != ResourceType::Bitmap)
        return Status::Damaged;

    // The block may exist already, so the fields are set one by one below instead of copying the
    // whole of it.
    TRY(LayerExtraEnsure(layer));
    TRY_SET(LayerExtra* const extra, storedNear<LayerExtra>(layer, layerOf(layer).extra));
    // Its widget lists were made as the objects came.
    TRY_SET(const ARG stamp, getProperty(storeContext.book, Property::WidgetStamp));
    // Taken from this book and not from the stream.
    extra->widgetStamp = uint32_t(stamp);
    extra->backdropStyle = given.backdropStyle;
    extra->backdropType = given.backdropType;
    // The id in the stream is that of the other book. What is kept is the one that the resource
    // has here.
    TRY_SET(extra->backdropId, readHeldResource(stream, type, given.backdropId));
    return Status::Ok;
}

// Lays the stored record over the new one but keeps what the new layer got when it was made, then
// reads the parts in the order of writeLayer. The stored record stays at hand, as it tells whether
// a shared script follows.
template<class Record> Status readLayer(XFERSTREAM* stream, Record& layer)
{
    Record stored;
    TRY(readBlock(stream, &stored, sizeof stored));
    Record copy = withoutParts(stored);
    // From here to keepTies the copy gets back the identity of the new layer. With the stored
    // values it would claim an id and tables of another book.
    copy.version = layer.version;
    copy.id = layer.id;
    copy.book = layer.book;
    copy.objectTable = layer.objectTable;
    copy.idTable = layer.idTable;
    copy.recordFieldChanges = 0;
    // Stays 0 until readSharedScript has set it: a layer given up before that must not name a
    // script it doesn't hold.
    copy.sharedScript = 0;
    keepTies(copy, layer);
    layer = copy;
    touchQuietly(&layer);

    TRY(readScriptAndProperties<LAYERREC>(stream, layer));
    TRY(readObjectTable(stream, &layer));
    TRY(readExtra(stream, &layer));
    if (stored.sharedScript != 0)
        TRY(readSharedScript(stream, &layer, layer.sharedScript));
    return readExtraData(stream, &layer);
}

// The record field for each text, by the first rule that fits them all: the same name, the same id, the
// same place among the record fields. Null for a text that is left over.
Result<std::vector<OP>> matchRecordFields(XFERSTREAM* stream)
{
    TRY_SET(const uint32_t size, XferReadLong(stream));
    // Compared with what is left before the list is made, so a wrong size can't ask for more
    // memory than the stream has bytes.
    if (size > stream->limit - stream->position)
        return Status::EndOfStream;
    // Rounds down: 80 bytes give 2 entries, and so do 100, but those are refused by the remainder
    // of 20 below.
    std::vector<RecordFieldName> stored(size / sizeof(RecordFieldName));
    if (size % sizeof(RecordFieldName) != 0 || !XferRead(stream, stored.data(), size))
        return Status::Damaged;

    const OP background = storeContext.background;
    std::vector<OP> byName, byId, byPlace;
    for (const RecordFieldName& field : stored) {
        const std::string name(field.name, strnlen(field.name, sizeof field.name));
        // A text without a name finds nothing by name, which rules out the first rule for all of
        // them.
        const auto handle = name.empty()
            ? Result<ARG>(Status::NotFound)
            : sendMessage(background, StoreMessage::FindMember, FindBy::Name, name.c_str());
        const OP named = handle ? objectAt(background, LOWORD(*handle)) : nullptr;
        // The member with that name may be an object of another kind, so it is looked up once more
        // as a record field.
        byName.push_back(named ? findRecordField(scriptedOf(named).id) : nullptr);
        byId.push_back(findRecordField(field.id));
        // The length of the list so far is the place of this text: 0 for the first, 1 for the
        // second.
        const auto id = sendMessage(background, StoreMessage::GetRecordFieldId, byPlace.size());
        byPlace.push_back(id ? findRecordField(uint32_t(*id)) : nullptr);
    }
    const auto fitsAll = [](const std::vector<OP>& fields) { return std::ranges::count(fields, nullptr) == 0; };
    // A rule counts as a whole. If the names find two of three fields and the ids find all three,
    // the ids are used for each text. Places are the last resort and may leave nulls. An empty
    // list fits at once.
    return fitsAll(byName) ? byName : fitsAll(byId) ? byId : byPlace;
}

// Needs storeContext to name the new page and its background, since record fields are looked up
// there.
Status readRecordTexts(XFERSTREAM* stream, PageAlone alone)
{
    std::vector<OP> matched, filled;
    if (alone == PageAlone::Yes) {
        TRY_SET(matched, matchRecordFields(stream));
    }
    TRY_SET(const uint16_t count, XferReadWord(stream));
    for (size_t i = 0; i < count; i++) {
        TRY_SET(const uint32_t end, XferReadLong(stream));
        TRY_SET(const uint32_t id, readTextOwner(stream));
        // The list is empty unless the page travelled alone, and then the stored ids decide. A
        // null in the list stays null: it isn't tried again by id.
        const OP field = i < matched.size() ? matched[i] : findRecordField(id);
        // Two texts may match the same record field, as when two names are alike. The first one
        // fills it and later ones are passed over.
        if (field && std::ranges::count(filled, field) == 0) {
            filled.push_back(field);
            TRY(readTextElement(stream, field, WhichText::Own, HotwordIds::Kept));
        }
        // Applies to texts that were read too, so one that ran past its end is reported as
        // damaged.
        TRY(skipTo(stream, end));
    }
    return Status::Ok;
}

// 0 when no page has it any more.
OH findBackground(ObjFile file, uint32_t number)
{
    // Asks for a page that has the background, since it is the page's record that gives the
    // handle.
    const auto handle = sendMessage(storeContext.book, StoreMessage::FindPage, PageBy::BackgroundId, number);
    const auto page = handle && *handle ? lockRecord(file, OH(*handle), ObjectClass::Page) : Status::NotFound;
    return page ? pageOf(page->op()).background.get() : 0;
}

// Takes the background that the book has already, or makes a new one from the stream. The first
// way needs three things: the stream comes from this book, the paste doesn't ask for a copy, and
// some page still has that background.
Status readBackground(XFERSTREAM* stream, LayerCreation& made, PASTEINFO* paste, bool& isNew)
{
    TRY_SET(const bool sameBook, comesFrom(stream, *BookFindByNumber(made.file)));
    TRY_SET(const uint32_t number, XferReadLong(stream));
    TRY_SET(const uint32_t end, XferReadLong(stream));
    if (const OH own = sameBook && !(paste && paste->copyBackground) ? findBackground(made.file, number) : 0) {
        made.background = own;
        made.backgroundNumber = number;
        // Passes over the whole stored background, so that the page comes next.
        return skipTo(stream, end);
    }
    TRY(newBackgroundRecord(made));
    TRY_SET(const RecordLock background, lockRecord(made.file, made.background));
    if (paste)
        paste->madeBackground = true;
    isNew = true;
    return readLayer(stream, backgroundOf(background.op()));
}

// Reads the background first, then the page, then the texts, which need both. What was made is
// entered in the LayerCreation at once, so that whoever holds it can free it after an error.
Result<void> readPage(XFERSTREAM* stream, LayerCreation& made, PASTEINFO* paste)
{
    TRY_SET(const uint16_t flag, XferReadWord(stream));
    const PageAlone alone{flag != 0};
    // Puts the context back on every way out, as it is changed here and again below.
    const SavedContext saved;
    storeContext.thread = nullptr;
    bool isNewBackground = false;
    if (alone == PageAlone::No) {
        TRY(readBackground(stream, made, paste, isNewBackground));
    } else if (storeContext.background) {
        // A page alone goes onto the background that is current at this moment.
        made.background = handleOfRecord(storeContext.background);
        made.backgroundNumber = layerOf(storeContext.background).id;
    } else {
        return Status::NoSuchLayer;
    }
    TRY_SET(const RecordLock background, lockRecord(made.file, made.background, ObjectClass::Background));
    TRY(newPageRecord(made));
    TRY_SET(const RecordLock page, lockRecord(made.file, made.page));
    TRY(readLayer(stream, pageOf(page.op())));
    made.skipped = pageOf(page.op()).skipNavigation;

    // A record field's text is that of the current page, which has no entry yet.
    storeContext.layer = nullptr;
    storeContext.onBackground = false;
    storeContext.page = page.op();
    storeContext.background = background.op();
    // Declared after the two locks, so it runs while both records are still locked, also when a
    // text can't be read.
    const AtExit letGo([&] { (void)BackgroundSyncRecordFields(background.op(), nullptr, 0, 1); });
    TRY(readRecordTexts(stream, alone));
    // References wait until both layers and the texts are there, as they may lead from one layer
    // to the other. A background that the book had already is left alone.
    if (isNewBackground)
        settleReferences(background.op(), page.op());
    settleReferences(page.op(), isNewBackground ? background.op() : nullptr);
    return {};
}

}

Result<GlobalBlock> XferWritePage(PageAlone alone)
{
    LayerSyncRecordFields();
    return writeStream([&](XFERSTREAM* stream) {
        TRY(written(XferWriteWord(stream, alone == PageAlone::Yes)));
        // The book, the number and the end come before the background, so that a reader can decide
        // whether it needs the background and pass over it if not.
        if (alone == PageAlone::No) {
            BackgroundRecord& background = backgroundOf(storeContext.background);
            TRY(writeBook(stream, *BookFindByNumber(storeContext.file)));
            TRY(written(XferWriteLong(stream, background.id)));
            TRY(writeWithEnd(stream, [&] { return writeLayer(stream, background); }));
        }
        TRY(writeLayer(stream, pageOf(storeContext.page)));
        return writeRecordTexts(stream, alone);
    });
}

// Reads all of it: background, page and texts. The paste may be null.
Result<void> XferReadPageHeader(XFERSTREAM* stream, LayerCreation* layers, PASTEINFO* paste)
{
    return readPage(stream, *layers, paste);
}

Result<uint32_t> PageInsertFromBlock(OP page, HGLOBAL block, PASTEINFO* paste)
{
    TRY_SET(const ARG position, sendMessage(page, StoreMessage::PageNumber));
    // The place after the given page: behind page 3 the new one becomes page 4.
    PagePlace place{.pagePosition = uint16_t(position + 1), .paste = paste};
    TRY(readStream(block, [&](XFERSTREAM* stream) {
        return sendMessage(storeContext.book, StoreMessage::InsertTransferredPage, stream, &place).status();
    }));
    return place.page.number.get();
}

}
